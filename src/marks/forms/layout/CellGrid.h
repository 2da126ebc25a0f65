// A gray page as a coarse grid of mean levels.
#pragma once

#include "image/Page.h"

#include <algorithm>

namespace omr
{
constexpr int GRID_CELLS = 200;

struct GridAxis {
    int nCells;
    double dCellSize; // pixels; callers round it differently

    // A cell has the pixels after its own bound, up to and with the next. Where that is none it takes the bound's.
    int Last(int nCell) const { return int((nCell + 1) * dCellSize); }
    int First(int nCell) const { return std::min(int(nCell * dCellSize) + 1, Last(nCell)); }
};

// Empty when there is no memory.
PageBuffer CellMeans(const ConstPage &gray, const GridAxis &across, const GridAxis &down);

// 255 from the threshold on, else 0.
void SplitCells(const Page &grid, int nThreshold);
} // namespace omr
