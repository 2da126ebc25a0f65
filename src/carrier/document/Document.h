// From the outline of a carrier sheet to the borders at which the document in it is cut. Both steps work on the side in
// hand of a bank that holds the engine's analysis, and keep nothing elsewhere.
#pragma once

#include "carrier/recognition/Recognition.h"

namespace carrier
{
constexpr int LIGHTEST_BLACK_BACKING = 23;

struct SheetCrop {
    bool nIsDuplex = false;          // the ends below were seen from the front, and are mirrored for a rear
    double dEdgeGap = 0;             // inches along each side of the scan in which the backing is not trusted
    bool nDoBlackBGPassCrop = false; // with nIsDarkBacking the sides of the outline are those of the document
    bool nIsDarkBacking = false;
    bool nIsA5Sheet = false;
    int IsCarrierSheet = SHEET_TYPE_1; // its type
    bool nIsBlackSheet = false;        // type 6 with dark marks on a light band
    bool nIsNotTopAlignedDoc = false;
    SamplePoint left = {}, right = {}; // the ends of the sheet's top edge, in samples
    int nCSMirrorOffset = 0;           // added to their mirrored columns
    double CSPtnHeight = USUAL_PATTERN_HEIGHT;
    bool bMerged = false; // the document may be one half of a folded page
};

struct DocumentInSheet {
    int nMessage = MSG_SUCCESS; // or CDC_TOOSMALL, CDC_WRONGORDER without an edge map, MSG_LOWMEMORY
    double dExtraLength = 0;    // inches of the sheet that lie below the border found at its bottom
};

// Moves the border points, which are samples, onto the document. With any other message than MSG_SUCCESS they stay, and
// the side gets its error flag. The edge map is left as it was.
DocumentInSheet cdcsCSCropDeskew(CDCStateBank &bank, const SheetCrop &sheet);

struct CropParameters {
    int nMessage = MSG_SUCCESS; // or CDC_TOOSMALL, and the side has its error flag
    int nRequestHeight = 0;     // the rows below the page into which the lowest corner reaches
};

// For every page, in a sheet or not: adds the extra crops and a margin of so many inches, and turns the border points
// into the lines at which a source of this size is cut.
CropParameters cdcsSetCSParameters(CDCStateBank &bank, int IsCarrierSheet, int lSrcWidth, int lSrcHeight,
                                   double dMergeMargin);
} // namespace carrier
