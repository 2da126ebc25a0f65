// From the points that the searches found to the borders at which the page is cut.
#pragma once

#include "crop/borders/Borders.h"
#include "crop/borders/search/BorderSearch.h"

namespace crop
{
// All that the geometry of one page works on.
struct PageGeometry {
    CDCStateBank &bank;
    const GeometryRequest &request;
    BorderSearch search;
    int RequestHeightLast = 0;
    bool bEndsFinished = false, bSidesFinished = false; // these points stand, whatever fails afterwards

    // Inches: the least that a document measures. In a carrier sheet it is a little more.
    double LeastWidth() const { return request.nCDCUseCSBank ? 1.0f : CDC_LEAST_SIDE; }
    double LeastHeight() const { return request.nCDCUseCSBank ? 0.9f : CDC_LEAST_SIDE; }
};

// After all four searches. MSG_SUCCESS, CDC_TOOSMALL or MSG_LOWMEMORY.
int FinishOwnBorders(PageGeometry &page);

// After the searches for the left and the top: the front's borders as seen from behind, moved to the rear's own corner.
void MirrorFrontBorders(PageGeometry &page);

// The first guess, for the borders that are not finished.
void FallBackToGuess(PageGeometry &page);
} // namespace crop
