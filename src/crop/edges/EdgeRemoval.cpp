// In a run of sheets the map of one shows the end of the sheet before and the beginning of the next. Their marks are
// cleared along slanted lines before the borders are searched.
#include "crop/borders/Slant.h"
#include "crop/edges/Edges.h"

namespace crop
{
namespace
{

constexpr double LEVEL_BELOW = 1, STEEP_FROM = 25; // degrees

// The gap between two sheets is sought in blocks of columns. A row of a block is busy with more than so many marks.
constexpr int BLOCK_WIDTH = 12, QUIET_MARKS = 4;
constexpr int CUT_ABOVE_GAP = 8; // rows

double Tangent(double dAngle)
{
    return std::tan(dAngle * CDC_RADIANS);
}

// Clears a rectangle, as far as it lies in the map. xTo and yTo are excluded.
void Clear(const Page &map, int xFrom, int xTo, int yFrom, int yTo)
{
    xFrom = std::max(xFrom, 0);
    xTo = std::min(xTo, map.nWidth);
    yTo = std::min(yTo, map.nHeight);
    for (int y = std::max(yFrom, 0); y < yTo && xFrom < xTo; ++y)
        std::fill(map.Row(y) + xFrom, map.Row(y) + xTo, 0);
}

// The bottom edge of the sheet before, with the margin below it.
struct LastBottom {
    double dAngle;
    int nLeftRow, nLimitRow;
    LineShift slope{Tangent(-dAngle)};

    int RowAt(int x) const { return std::min(nLeftRow + slope(x), nLimitRow); }
};

// Under a steep sheet the next one begins beside its lowest corner, so no more is cleared than lies within its side.
void ClearSteepSheet(const Page &map, const LastBottom &bottom)
{
    const int xCorner = tr((bottom.nLimitRow - bottom.nLeftRow) / Tangent(-bottom.dAngle));
    const double dCosine = std::cos(std::abs(bottom.dAngle) * CDC_RADIANS);
    const LineShift widening(1 / (dCosine * dCosine));
    if (bottom.dAngle > 0) {
        for (int x = 1; x < map.nWidth; ++x)
            Clear(map, x - widening(x - xCorner), x, bottom.RowAt(x), bottom.RowAt(x - 1));
        Clear(map, 0, map.nWidth, 0, bottom.RowAt(map.nWidth - 1));
    } else {
        Clear(map, 0, map.nWidth, 0, bottom.RowAt(0));
        for (int x = 0; x < map.nWidth; ++x)
            Clear(map, x, x + widening(xCorner - x), x ? bottom.RowAt(x - 1) + 1 : bottom.RowAt(0),
                  bottom.RowAt(x) + 1);
    }
}

// The largest number of busy rows in any block of the band that begins in row y. The count stops once it is too large.
int BusiestBlock(const ConstPage &map, const GapSearch &search, LineShift slope, int y)
{
    const int nBlocks = (map.nWidth - BLOCK_WIDTH + 1) / BLOCK_WIDTH;
    int nMost = 0;
    for (int x = 0; x < nBlocks * BLOCK_WIDTH && nMost <= search.nMaxBusyRows; x += BLOCK_WIDTH) {
        const int yTop = y + slope(x - search.nCentreX);
        int nBusy = 0;
        for (int yRow = std::max(yTop, 0); yRow < std::min(yTop + search.nWindowRows, map.nHeight); ++yRow) {
            const std::uint8_t *pBlock = map.Row(yRow) + x;
            nBusy += std::count_if(pBlock, pBlock + BLOCK_WIDTH, [](int nCell) { return nCell & CELL_ANY_MARK; }) >
                     QUIET_MARKS;
        }
        nMost = std::max(nMost, nBusy);
    }
    return nMost;
}

int FindCutRow(const ConstPage &map, const GapSearch &search, LineShift slope)
{
    if (map.nWidth < 2 * BLOCK_WIDTH - 1)
        return search.nFallbackRow;
    for (int y = map.nHeight - search.nWindowRows - 1; y >= std::max(map.nHeight - search.nSearchRows, 0); --y)
        if (const int nBusy = BusiestBlock(map, search, slope, y); nBusy <= search.nMaxBusyRows)
            return std::max(y - nBusy - CUT_ABOVE_GAP, 0);
    return search.nFallbackRow;
}

} // namespace

void cdcRemoveLastEdgeBottom(const Page &map, double dAngle, int nLeftBottomRow, int nBottomRow, double dMargin)
{
    LogScope scope(LOG_VALUES, LOG_HERE);
    const int nMargin = tr(CDC_SAMPLE_RESOLUTION * dMargin);
    const LastBottom bottom = {dAngle, nLeftBottomRow + nMargin, std::min(nBottomRow + nMargin, map.nHeight)};
    if (std::abs(dAngle) < LEVEL_BELOW)
        Clear(map, 0, map.nWidth, 0, bottom.RowAt(0));
    else if (std::abs(dAngle) >= STEEP_FROM)
        ClearSteepSheet(map, bottom);
    else {
        // Also beyond its lowest corner: its side edge lies there, and would pass for the top of this sheet.
        const int yEnd = bottom.nLimitRow + (dAngle < 0);
        for (int x = 0; x < map.nWidth; ++x)
            Clear(map, x, x + 1, 0, std::min(bottom.RowAt(x) + 1, yEnd));
    }
}

void cdcSeekAndRemoveEdgeBottom(const Page &map, const GapSearch &search)
{
    LogScope scope(LOG_VALUES, LOG_HERE);
    if (search.nSearchRows <= search.nWindowRows)
        return;
    const LineShift slope(Tangent(-search.dAngle));
    const int nCutRow = FindCutRow(map, search, slope);
    for (int x = 0; x < map.nWidth; ++x) {
        const int nDrop = x < search.nCentreX ? -slope(search.nCentreX - x) : slope(x - search.nCentreX);
        Clear(map, x, x + 1, std::min(nCutRow + nDrop, map.nHeight - 1), map.nHeight);
    }
}

void cdcRemoveEdgeSide(const Page &map, double dAngle, int nPosX, int nPosY)
{
    LogScope scope(LOG_HELPERS, LOG_HERE);
    const LineShift slope(Tangent(dAngle));
    const int xTop = rd(nPosX - nPosY * Tangent(dAngle));
    for (int y = 0; y < map.nHeight; ++y) {
        const int x = xTop + slope(y);
        Clear(map, dAngle > 0 ? 0 : x, dAngle > 0 ? x : map.nWidth, y, y + 1);
    }
}
} // namespace crop
