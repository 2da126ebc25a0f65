// A page is read in square blocks, the most promising first. Each is brought to the same size, at about 300 dpi.
#pragma once

#include "analysis/orientation/Orientation.h"

#include <array>

namespace orientation
{
constexpr int PLANE_SIDE = 600;

// Pixels of the page from one pixel of a block's plane to the next.
constexpr int ScaleOfResolution(int nDpi)
{
    return nDpi <= 300 ? 1 : nDpi / 300;
}

// Where characters count: within the one and clear of the other.
struct AOPSearchArea {
    OrientationArea within, excluded;
};

// The gray levels between the two, without them, are ink; inverted, all others are.
struct InkBand {
    int nLower = -1, nUpper = -1;
    bool bInverted = false;

    bool operator==(const InkBand &) const = default;
};

struct AOPBlock {
    int nLeft, nTop; // its other sides may lie beyond the page
    // It lies across the seam between two blocks of the plain grid, and is there for the characters which that cuts.
    bool bOnVerticalSeam, bOnHorizontalSeam;
    // From AOPBlockThresholds.
    InkBand band = {};
    std::array<std::int32_t, 256> histogram = {};
};

struct AOPTiling {
    Buffer<AOPBlock> blocks; // false when there was no memory
    int nCount = 0;
};

// The blocks that have a part of the area, from the middle of the page outwards to all sides. The page is not empty.
AOPTiling AOPTileBlocks(int nWidth, int nHeight, int nScale, const AOPSearchArea &area, bool bOverlapping);
} // namespace orientation
