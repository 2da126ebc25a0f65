// The backing is what the scanner sees where there is no paper. It is measured in the rows above the first sheet of a
// run, and its level and roughness decide what counts as an edge. Images are gray or colour; results are the crop
// engine's messages.
#pragma once

#include "crop/engine/Records.h"
#include "crop/engine/State.h"

namespace crop
{
// Writes the warning and gives the message back, as cdcNoMemory does.
inline int cdcNoBackground(const LogPlace &place)
{
    QM_LOG_FROM(LOG_API, place, "Warning!! No background.\n");
    return CDC_NOBACKGROUND;
}

// ---- Which rows were scanned

struct ScanArea {
    int nTop = 0, nBottom = 0; // the first row, and the one after the last
};

// The page without the even bands that were added above and below it. At least one row. nNamedBacking is the level that
// the caller has named, or 255.
ScanArea cdcDetectScanArea(const SourceRows &rows, Resolution resolution, int nNamedBacking);

// ---- Which rows are backing

// Whether the rows show the fine vertical stripes of a line-pair backing. False also for too few rows to tell.
bool cdcIsLinePairsBGImage(const SourceRows &rows, Resolution resolution);

struct BackingBand {
    int nMessage = CDC_NOBACKGROUND;
    int nHeight = 0;
    bool bBlackDocument = false; // there is no band, and the first rows are dark
};

// Copies the band at the top of src that shows nothing but backing, about nBgMemHeight rows at most, into dst, with
// stray columns repaired. The two have the same size.
BackingBand cdcGetBackground(const ConstPage &src, const Page &dst, Resolution resolution, int nBgMemHeight,
                             int nLumDiff);

// ---- What the backing is like

struct BackingRequest {
    bool IsRearSide = false;
    ConstPage firstRows; // of the page, in full width, and at least as many as the band has
    ConstPage backing;   // the band: of all columns or of a window. With line pairs the first rows themselves.
    bool IsLinePair = false;
    Resolution resolution;
    bool bUseChroma = false; // the step in chroma is to be measured too
    CDCDefaultBacking defaults;
    CDCPadding padding;
};

// Measures the backing and stores it for the side; with any result but MSG_SUCCESS nothing is stored. *pbUseLuminance,
// which must not be null, says whether edges may be found by the backing's level: on entry what the caller wishes, on
// return what the measurement allows.
int cdcFindBackgroundColor(CDCStateBank &bank, const BackingRequest &request, bool *pbUseLuminance);

// ---- Line pairs

// The mean luminance of each column. CDC_NOBACKGROUND, and the line untouched, for too few rows.
int cdcGetLinePairsBackground(const SourceRows &rows, Resolution resolution, int *pnLine);

// The stripes drift sideways during a run. If enough columns of this page's first rows are steady and differ from
// pnRefLine by nDiff, pnOutLine gets their new levels; otherwise it gets a copy of pnRefLine.
int cdcCompensateLinePairsBg(const int *pnRefLine, int *pnOutLine, const SourceRows &rows, Resolution resolution,
                             int nDiff);

// ---- Infrared

struct IRThreshold {
    int nMessage = MSG_SUCCESS;
    bool bMeasured = false;
    int nThreshold = 176;
};

// The level below which an infrared sample shows the document: the lower end of its bright clusters.
IRThreshold cdcGetIRThreshold(const ConstPage &sample);
} // namespace crop
