// The two large steps of the analysis, each in a file of its own.
#pragma once

#include "crop/backing/Backing.h"
#include "crop/engine/Analysis.h"
#include "crop/engine/Models.h"

namespace crop
{
constexpr char DRIVER[] = "QMCropDeskewCont_2D"; // in the log

// The page in hand, and what is asked for it.
struct CDCPage {
    const CDCContSettings &settings;
    const CDCContSideSettings &side;
    SourceRows rows;
    Resolution resolution;
    ScanArea area = {};
    CDCTuning tuning = {};
    CDCTunedOptions options = {};

    SourceRows ScannedRows() const { return rows.Rows(area.nTop, area.nBottom - area.nTop); }
};

// MSG_SUCCESS for what can be analysed, else CDC_TOOSMALL or MSG_NOTSUPPORT.
int cdcCheckPageSize(const SourceRows &scanned, Resolution resolution);

// Forgets the side's last run, and measures the backing on the first page of the next. May change the page's options.
int cdcStartRun(CDCStateBank &bank, CDCPage &page);

// After cdcSetScanInfo: the column maps, the samples, the edge map and a first guess at where the document lies.
// MSG_SUCCESS, CDC_NOEDGE, or CDC_TOOSMALL and no samples.
int cdcPreprocessing(CDCStateBank &bank, const CDCPage &page, int *pnBadPixels);

// One of its steps, which the read-out repeats on the rows that follow the page: with the detector that suits the
// backing. nSideRange is that of an EdgeSearch. MSG_SUCCESS or MSG_LOWMEMORY.
int cdcMarkLuminanceEdges(const CDCStateBank &bank, const ConstPage &samples, const Page &map, int nSideRange,
                          bool bLinePairs);

// On a non-uniform black backing: below this level of the inverted sample lies the document.
int InfraredThreshold(const CDCBacking &backing);
} // namespace crop
