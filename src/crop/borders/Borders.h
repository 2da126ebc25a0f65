// Where the document lies on a page whose samples and edge map are made: its skew, and a point on each of its borders.
#pragma once

#include "crop/engine/Records.h"

namespace crop
{
// What the geometry cannot read from the bank.
struct GeometryRequest {
    int nWidth = 0, nHeight = 0;                             // of the source, down to the end of the scanned area
    bool nCropWithCornersT = true, nCropWithCornersB = true; // these corners may move the left and right borders out
    bool nCDCUseCSBank = false; // a carrier sheet's bank: the document within is looked for later
};

struct GeometryResult {
    int nMessage = MSG_SUCCESS; // or CDC_TOOSMALL, MSG_LOWMEMORY
    int RequestHeightLast = 0;  // the rows below the page into which its lowest corner reaches
};

// For the side in hand: sets nCutPos, or in a carrier sheet's bank nBorderPos, and dBottomGap, dSkewAngle and
// nErrorFlag, and shapes the region plane where the backing is to be switched. Without a result the points are those of
// the first guess. A page without samples is too small.
GeometryResult cdcCropDeskew(CDCStateBank &bank, const GeometryRequest &request);

// Moves the borders out to keep print that lies outside them. In a carrier sheet's bank they are left as they are until
// it is known that there is no such sheet, whose pattern would pass for print; then this is to be called.
void cdcKeepPrint(CDCStateBank &bank);

// The rows that the lowest corner needs below a source of this size.
int cdcFindBottomCorner(const PerBorder<CDCPoint> &points, double dAngle, Resolution resolution, int nWidth,
                        int nHeight);
} // namespace crop
