// Draws a form cell by cell.
#pragma once

#include "image/Page.h"

#include <array>

namespace omr
{
using Quad = std::array<OMRPoint, 4>; // top left, top right, bottom left, bottom right

struct Cell {
    int nLeft, nTop, nRight, nBottom; // in the form, not negative; it shares these lines with its neighbours
    Quad inScan;
};

// Draws what lies in the rows of the form from yFrom to before yTo. The pages have one format, gray or RGB. Pixels that
// would come from outside the scan or from its last row stay as they are.
void OMRWarpCell(const ConstPage &scan, const Cell &cell, const Page &form, int yFrom, int yTo);
} // namespace omr
