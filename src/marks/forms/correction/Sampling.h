// Bilinear sampling of a gray or RGB page, for the rotation and the warp.
#pragma once

#include "image/Page.h"

namespace omr
{
constexpr int STRETCH = 256; // pixels that are sampled in one go

struct Sampling {
    ConstPage page;        // of 2 x 2 pixels at least
    double dLastX, dLastY; // the last positions that are sampled, less than a pixel beyond the page's last
    int nFractionBits;     // of a position, 12 at most
};

struct Positions {
    double adX[STRETCH], adY[STRETCH];
};

// A pixel for each position. Those whose position lies outside stay as they are.
void SampleStretch(const Sampling &sampling, const Positions &positions, int nCount, std::uint8_t *pDst);
} // namespace omr
