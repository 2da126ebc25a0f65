/*
 * Lays a grid of square blocks over the page, side by side or overlapping by half, and puts them
 * in the order in which they are to be read. The corners of the whole grid are reordered in place
 * first, so that early blocks come from places far apart. Only then are the blocks without a part
 * of the search area dropped, which keeps the order of the rest.
 */
#include "analysis/orientation/blocks/Tiling.h"

#include "base/Log.h"

#include <algorithm>
#include <span>

namespace orientation
{
namespace
{
// Places on the page, in sixths of its size. They take turns, and each takes the nearest block that is left.
constexpr struct {
    int nX, nY;
} AIMS[] = {{3, 3}, {3, 1}, {3, 5}, {1, 3}, {5, 3}, {1, 1}, {5, 5}, {5, 1}, {1, 5}};

struct Corner {
    int x, y;
};

// The square overflows on pages several metres long, which only changes the order of their blocks.
std::int32_t SquaredDistance(Corner first, Corner second)
{
    // Unsigned, because there an overflow wraps, while in signed numbers it would be undefined.
    const auto unX = std::uint32_t(first.x - second.x), unY = std::uint32_t(first.y - second.y);
    return std::int32_t(unX * unX + unY * unY);
}

void SpreadOverPage(std::span<Corner> corners, int nWidth, int nHeight, int nSide)
{
    for (std::size_t i = 0; i < corners.size(); ++i) {
        const auto sixths = AIMS[i % std::size(AIMS)];
        // Corners are compared, so half a side is taken off to bring the middle of the block to
        // the aim.
        const Corner aim{sixths.nX * nWidth / 6 - nSide / 2, sixths.nY * nHeight / 6 - nSide / 2};
        const auto distance = [=](Corner corner) { return SquaredDistance(corner, aim); };
        // What lies before i is settled; the swap keeps every corner in the list exactly once.
        std::swap(corners[i], *std::ranges::min_element(corners.subspan(i), {}, distance));
    }
}

bool HasPartOfArea(Corner corner, int nSide, const AOPSearchArea &area)
{
    const int nRight = corner.x + nSide - 1, nBottom = corner.y + nSide - 1;
    const OrientationArea &in = area.within, &out = area.excluded;
    return corner.x <= in.nRight && nRight >= in.nLeft && corner.y <= in.nBottom && nBottom >= in.nTop &&
           (corner.x < out.nLeft || nRight > out.nRight || corner.y < out.nTop || nBottom > out.nBottom);
}
} // namespace

AOPTiling AOPTileBlocks(int nWidth, int nHeight, int nScale, const AOPSearchArea &area, bool bOverlapping)
{
    const int nSide = PLANE_SIDE * nScale, nStep = bOverlapping ? nSide / 2 : nSide;
    // Counts steps up to the last plain block: 1000 pixels with a side of 600 give 2 blocks, or 3
    // at 0, 300 and 600 when they overlap.
    const auto blocksAlong = [=](int nPixels) { return (nPixels - 1) / nSide * nSide / nStep + 1; };
    const int nColumns = blocksAlong(nWidth), nRows = blocksAlong(nHeight);
    const Buffer<Corner> buffer = MakeRows<Corner>(nRows, nColumns);
    AOPTiling tiling{MakeRows<AOPBlock>(nRows, nColumns)};
    if (!buffer || !tiling.blocks) {
        QM_LOG_AT(LOG_API, "Error! Allocate memory failed.\n");
        return {};
    }
    const std::span corners(buffer.get(), std::size_t(nRows) * nColumns);
    for (int i = 0; i < nRows * nColumns; ++i)
        corners[i] = {i % nColumns * nStep, i / nColumns * nStep};
    SpreadOverPage(corners, nWidth, nHeight, nSide);
    for (const Corner corner : corners)
        if (HasPartOfArea(corner, nSide, area))
            tiling.blocks[tiling.nCount++] = {corner.x, corner.y, corner.x % nSide != 0, corner.y % nSide != 0};
    return tiling;
}
} // namespace orientation
