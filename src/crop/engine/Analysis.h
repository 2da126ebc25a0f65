// The analysis of one page of one side: all that is done before the read-out.
#pragma once

#include "crop/engine/Records.h"

namespace crop
{
constexpr int CDC_LEAST_RESOLUTION = 50;
constexpr int CDC_RESOLUTION_UNIT = 300; // lengths whose names begin with "l" are in these units per inch

struct CDCContSettings {
    std::uint16_t wVID = 0, wPID = 0;
    bool nIsFirstDoc = false; // the page begins a run
    bool IsPageMode = false;  // the page is whole: nothing of it comes before or after
    bool DisableCropWithCornersT = false, DisableCropWithCornersB = false;
    bool DoUseBackgroundLum = false, DoUseBackgroundChr = false;
    bool DoDetectBGOnBottomOnly = false;
    bool doGetBackgroundRegionEdge = false;
    CDCPageOptions options;
    int lEOPGap = 0; // between two sheets
    CDCPadding padding;
    int lOrientationAngle = 0; // the output is turned by the nearest right angle
    int lExtraCropDarkBorder = 0;
    PerBorder<int> lExtraCrop = {}; // positive widens
    int lExtraCropCompensationDocMax = 0, lExtraCropCompensation = 0;
    bool DoRoughCrop = false, DoRoughCropForCS = false;
    PerBorder<int> lEdgeFill = {}; // how deep dark borders are eroded
};

struct CDCContSideSettings {
    bool nIsRearSide = false;
    bool nDisableUseBackground = false; // the backing is too uneven to go by
    PerBorder<int> lShadow = {};        // 0 has it measured
    int lDetectSideRange = 0;
    bool nIsDummyImage = false; // all its rows count as scanned
    int nSheet = 0;             // a rear refers only to a front with the same number
};

struct CDCContResult {
    int nMessage = MSG_SUCCESS; // or CDC_NOEDGE: the output is the whole page
    int nBadPixels = 0;         // groups of bad columns
    float fSkewedAngle = 0;
    int nRequestLines = 0;             // the rows after the page that its lowest corner reaches into
    CDCPoint origin;                   // of the crop window, turned back into the source
    int nOutWidth = 0, nOutHeight = 0; // after a failure those of the page
};

// Leaves what it finds in the engine's selected bank. The rows are gray or colour.
CDCContResult QMCropDeskewCont_2D(const CDCContSettings &settings, const CDCContSideSettings &side,
                                  const SourceRows &rows, Resolution resolution);

// Whether such a page goes on with its side's run, if its settings do not make it a first one.
bool cdcContinuesRun(const CDCStateBank &bank, bool IsRearSide, int nWidth, Format format, Resolution resolution);

// ---- Some of its steps, for a page whose window is set anew

// Whether the crop is to stay within the scan. That is refused where a card is sought, with a warning in the log under
// the name szEntry.
bool cdcCropsWithinImage(const CDCContSettings &settings, const char *szEntry);

// Called before the window is set, with the border points in source pixels. Adds the margin that the card finder needs
// round the document, or switches the finder off for a document too large to be a card.
void cdcPrepareCardSearch(CDCStateBank &bank);

// Called after the window is set: its top left corner, turned back by the skew into source pixels.
CDCPoint cdcOriginInSource(const CDCStateBank &bank);
} // namespace crop
