/*
 * Shrinks a gray page to one mean level per cell, and can then split that grid in place into 0 and
 * 255.
 */
#include "marks/forms/layout/CellGrid.h"

#include "base/Threads.h"

#include <span>

namespace omr
{
PageBuffer CellMeans(const ConstPage &gray, const GridAxis &across, const GridAxis &down)
{
    PageBuffer grid = MakePage(across.nCells, down.nCells);
    if (!grid)
        return {};
    ForRows(grid.nHeight, [&](int nRow) {
        const int nTop = down.First(nRow), nBottom = down.Last(nRow);
        for (int nColumn = 0; nColumn < grid.nWidth; ++nColumn) {
            const int nLeft = across.First(nColumn), nRight = across.Last(nColumn);
            std::int64_t llSum = 0;
            for (int y = nTop; y <= nBottom; ++y)
                for (int x = nLeft; x <= nRight; ++x)
                    llSum += gray.Row(y)[x];
            // Both bounds are inclusive, and First never exceeds Last, so the divisor is at least
            // 1. With cells of 2.5 pixels, cell 0 averages pixels 1 and 2, and cell 1 pixels 3 to
            // 5. The axes must end inside the page.
            grid.Row(nRow)[nColumn] = std::uint8_t(llSum / ((nBottom - nTop + 1) * (nRight - nLeft + 1)));
        }
    });
    return grid;
}

void SplitCells(const Page &grid, int nThreshold)
{
    for (int y = 0; y < grid.nHeight; ++y)
        for (std::uint8_t &byCell : std::span(grid.Row(y), grid.nWidth))
            byCell = byCell >= nThreshold ? 255 : 0;
}
} // namespace omr
