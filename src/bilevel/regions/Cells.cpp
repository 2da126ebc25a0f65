// The cells of the page as a map of what they are: outside the paper, bright, or print of one of a few levels.
#include "bilevel/regions/Steps.h"

#include "base/Threads.h"
#include "bilevel/Wording.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace bilevel
{
namespace
{
// The level of a cell is the mean of the darker pixels of its two rows.
constexpr std::uint8_t LevelOf(std::uint8_t byUpper, std::uint8_t byLower)
{
    const std::uint16_t unLevel = std::uint16_t((byUpper + byLower) / 2);
    return std::uint8_t(unLevel + (unLevel == CELL_OUTSIDE));
}

VECTOR_FORMS void MakeLevelRow(std::uint8_t *__restrict pCells, const std::uint8_t *__restrict pUpper,
                               const std::uint8_t *__restrict pLower, int nCells)
{
    for (int x = 0; x < nCells; ++x) {
        const std::uint8_t byLevel =
            LevelOf(std::min(pUpper[2 * x], pUpper[2 * x + 1]), std::min(pLower[2 * x], pLower[2 * x + 1]));
        pCells[x] = pCells[x] == CELL_OUTSIDE ? CELL_OUTSIDE : byLevel;
    }
}

// Whether any of the cells is backing with at most one other backing cell among its eight neighbours.
VECTOR_FORMS bool HasSingles(const std::uint8_t *pCells, int nCount, std::int64_t llStride)
{
    std::uint8_t bySingles = 0;
    for (int x = 0; x < nCount; ++x) {
        const std::uint8_t *const pCell = pCells + x, *const pUp = pCell - llStride, *const pDown = pCell + llStride;
        const auto isOutside = [](std::uint8_t byCell) { return std::uint8_t(byCell == CELL_OUTSIDE); };
        const std::uint8_t byOthers =
            std::uint8_t(isOutside(pUp[-1]) + isOutside(pUp[0]) + isOutside(pUp[1]) + isOutside(pCell[-1]) +
                         isOutside(pCell[1]) + isOutside(pDown[-1]) + isOutside(pDown[0]) + isOutside(pDown[1]));
        bySingles |= std::uint8_t(isOutside(*pCell) & (byOthers < 2));
    }
    return bySingles != 0;
}

// The area map becomes the level map. Single cells of the backing inside the paper are print. At the ends of a row the
// neighbours are taken from the other end of the rows above and below.
void MakeLevelMap(PageStudy &page)
{
    const int nColumns = page.hor, nRows = page.ver - 1;
    std::uint8_t *const pMap = page.LevelMap();
    const auto makeLevels = [&](int y, int x, int nCount) {
        const std::uint8_t *const pUpper =
            page.thumbnail.get() + page.ThumbnailPlace(page.nMargin + 2 * y, page.nMargin + 2 * x);
        MakeLevelRow(pMap + std::int64_t(y) * nColumns + x, pUpper, pUpper + page.nThumbnailWidth, nCount);
    };
    ForRows(nRows, [&](int y) { InVectors(nColumns, [&](int x, int nCount) { makeLevels(y, x, nCount); }); });

    for (int y = 1; y < nRows - 1; ++y) {
        std::uint8_t *const pRow = pMap + std::int64_t(y) * nColumns;
        bool bSingles = false;
        InVectors(nColumns, [&](int x, int nCount) { bSingles |= HasSingles(pRow + x, nCount, nColumns); });
        for (int x = 0; bSingles && x < nColumns; ++x)
            if (HasSingles(pRow + x, 1, nColumns)) {
                pRow[x] = 0;
                makeLevels(y, x, 1);
            }
    }
}

// The levels that the print is told apart by, each with the peak below it.
struct Levels {
    int nLast = 0;
    int peak[PAPER_PEAKS + 1]{};
    int valley[PAPER_PEAKS]{};
    bool bDarkOnly = false; // only peaks below 128 count

    std::uint8_t CellOf(int nLevel) const;
};

Levels ChooseLevels(const PageStudy &page)
{
    const ThresholdContext &context = page.context;
    Levels levels;
    int nUsable = 0;
    for (; nUsable < PAPER_PEAKS; ++nUsable) {
        levels.peak[nUsable] = context.peak[nUsable];
        levels.valley[nUsable] = context.valley[nUsable];
        if (context.valley[nUsable] >= 128)
            break;
    }
    const int nParting = nUsable < PAPER_PEAKS ? context.valley[9] : 0;
    const int nCeiling = nUsable < PAPER_PEAKS ? context.valley[8] : 0;
    levels.bDarkOnly = (nParting == 128 || nParting <= nCeiling) && levels.peak[0] >= 15 && levels.peak[0] <= 128;

    int(&valley)[PAPER_PEAKS] = levels.valley;
    valley[0] = std::max(valley[0], 15);
    if (nUsable == 0) {
        valley[0] = levels.peak[0] < 64 ? 127 : page.byBlack;
        return levels;
    }
    // Between dark print and paper there is room for one more level.
    const int i = int(std::find_if(levels.peak, levels.peak + nUsable, [](int n) { return n > 128; }) - levels.peak);
    if (i > 0 && i < PAPER_PEAKS && valley[i] < 256 && valley[i - 1] < 96 && levels.peak[i] > 163) {
        valley[std::min(i + 1, PAPER_PEAKS - 1)] = valley[i];
        valley[i] = 116 - context.nSensitivity;
        ++nUsable;
    }
    levels.nLast = std::min(nUsable, PAPER_PEAKS) - 1;
    return levels;
}

std::uint8_t Levels::CellOf(int nLevel) const
{
    if (nLevel == CELL_OUTSIDE)
        return CELL_OUTSIDE;
    if (nLevel >= valley[nLast] || nLevel > CELL_OUTSIDE)
        return CELL_BRIGHT;
    if (!bDarkOnly && nLevel <= valley[0])
        return std::uint8_t(valley[0]);
    for (int i = bDarkOnly ? 0 : 1; i <= std::min(nLast, 4); ++i)
        if (nLevel <= valley[i] && peak[i + 1] <= (bDarkOnly ? 127 : 254))
            return std::uint8_t(valley[i]);
    return CELL_BRIGHT;
}

// CellOf as a step function, from the highest level down. cells[i] is the value for the levels from lasts[i] down to
// just above lasts[i + 1].
struct Steps {
    int nCount = 0;
    std::uint8_t lasts[256], cells[256];

    explicit Steps(const Levels &levels)
    {
        for (int i = 255; i >= 0; --i)
            if (i == 255 || levels.CellOf(i) != levels.CellOf(i + 1)) {
                lasts[nCount] = std::uint8_t(i);
                cells[nCount++] = levels.CellOf(i);
            }
    }
};

VECTOR_FORMS void FindCells(std::uint8_t *__restrict pCells, const std::uint8_t *__restrict pLevels, int nCount,
                            const Steps &steps)
{
    for (int i = 0; i < steps.nCount; ++i) {
        const std::uint8_t byLast = steps.lasts[i], byCell = steps.cells[i];
        for (int x = 0; x < nCount; ++x)
            pCells[x] = pLevels[x] <= byLast ? byCell : pCells[x];
    }
}

// Cuts the backing off one end of a row, with up to two cells of its shadow on the paper. Returns the cells cut off.
int CutEnd(const PageStudy &page, const std::uint8_t *pLevels, int nCount, int nStep, int nDarker)
{
    const int nBlack = page.context.peak[0], nBacking = page.byBacking;
    int n = 0;
    while (n < nCount && pLevels[n * nStep] == CELL_OUTSIDE)
        ++n;
    const auto level = [&] { return n < nCount ? pLevels[n * nStep] : 0; };
    if (nBacking < 128 && nBlack < nBacking && nBlack < level() && level() + nDarker < nBacking) {
        ++n;
        if (nBlack < level() && level() < 128)
            ++n;
    }
    return n;
}

// Masks are all ones or all zeros.
using Mask = std::uint8_t;

constexpr Mask IsPrint(std::uint8_t byCell)
{
    return Mask(-(byCell != CELL_BRIGHT));
}
constexpr std::uint8_t Pick(Mask mask, std::uint8_t byIfSet, std::uint8_t byElse)
{
    return std::uint8_t((byIfSet & mask) | (byElse & ~mask));
}

// Print on three sides of a cell encloses it when it also stands at both corners of the fourth side, or at none of
// these but at the two others.
constexpr Mask IsClosed(Mask sides, Mask corner1, Mask corner2, Mask other1, Mask other2)
{
    return Mask(sides & ((corner1 & corner2) | (other1 & other2 & ~(corner1 | corner2))));
}

// The neighbours that may fill a cell: those on the frame do not.
struct Fillers {
    Mask above, left, right, below;
};

// Bright cells that print does not enclose are open paper, and so is print with nothing above or beside it. An enclosed
// cell is filled by the first neighbour, in reading order, that has print at a corner of the two.
constexpr std::uint8_t ConnectCell(const std::uint8_t *pUp, const std::uint8_t *pCell, const std::uint8_t *pDown,
                                   Fillers fillers)
{
    const Mask aboveLeft = IsPrint(pUp[-1]), above = IsPrint(pUp[0]), aboveRight = IsPrint(pUp[1]);
    const Mask left = IsPrint(pCell[-1]), right = IsPrint(pCell[1]);
    const Mask belowLeft = IsPrint(pDown[-1]), below = IsPrint(pDown[0]), belowRight = IsPrint(pDown[1]);

    const Mask enclosed = Mask((above & left & right & below) |
                               IsClosed(left & right & below, aboveLeft, aboveRight, belowLeft, belowRight) |
                               IsClosed(above & left & right, belowLeft, belowRight, aboveLeft, aboveRight) |
                               IsClosed(above & right & below, aboveLeft, belowLeft, aboveRight, belowRight) |
                               IsClosed(above & left & below, aboveRight, belowRight, aboveLeft, belowLeft));
    std::uint8_t byFilled = Pick(below & (left | right) & fillers.below, pDown[0], CELL_BRIGHT);
    byFilled = Pick(right & (above | below) & fillers.right, pCell[1], byFilled);
    byFilled = Pick(left & (above | below) & fillers.left, pCell[-1], byFilled);
    byFilled = Pick(above & (left | right) & fillers.above, pUp[0], byFilled);

    const Mask alone = Mask(~(aboveLeft | above | aboveRight | left | right));
    return Pick(IsPrint(pCell[0]), Pick(alone, CELL_BLANK, pCell[0]), Pick(enclosed, byFilled, CELL_BLANK));
}

VECTOR_FORMS void ConnectRow(std::uint8_t *__restrict pDst, const std::uint8_t *__restrict pUp,
                             const std::uint8_t *__restrict pRow, const std::uint8_t *__restrict pDown, int nCount,
                             Fillers fillers)
{
    for (int x = 0; x < nCount; ++x)
        pDst[x] = ConnectCell(pUp + x, pRow + x, pDown + x, fillers);
}
} // namespace

void BackgroundSeparation(PageStudy &page)
{
    const int nColumns = page.hor, nRows = page.ver - 1;
    std::memcpy(page.CellMap(), page.LevelMap(), std::size_t(nColumns) * std::size_t(nRows));
    MakeLevelMap(page);
    const Steps steps(ChooseLevels(page));

    ForRows(nRows, [&](int y) {
        const std::uint8_t *pLevels = page.LevelMap() + std::int64_t(y) * nColumns;
        std::uint8_t *const pCells = page.CellMap() + std::int64_t(y) * nColumns;
        const int nDarker = y == 0 || y == nRows - 1 ? page.context.nSensitivityHalf : 5;
        const int nLeft = CutEnd(page, pLevels, nColumns, 1, nDarker);
        const int nRight = CutEnd(page, pLevels + nColumns - 1, nColumns - nLeft, -1, nDarker);
        std::memset(pCells, CELL_OUTSIDE, std::size_t(nColumns));
        InVectors(nColumns - nLeft - nRight,
                  [&](int x, int nCount) { FindCells(pCells + nLeft + x, pLevels + nLeft + x, nCount, steps); });
    });
}

void Connect2(std::uint8_t *pMap, std::uint8_t *pScratch, int nWidth, int nHeight)
{
    const LogScope scope(LOG_PLAIN, LOG_HERE, DASHED_STEP);
    std::memset(pScratch, CELL_OUTSIDE, std::size_t(nWidth));
    ForRows(nHeight - 2, [&](int i) {
        const int y = i + 1, nLast = nWidth - 2;
        const std::uint8_t *const pRow = pMap + std::int64_t(y) * nWidth, *const pUp = pRow - nWidth;
        const std::uint8_t *const pDown = pRow + nWidth;
        std::uint8_t *const pDst = pScratch + std::int64_t(y) * nWidth;
        const Fillers fillers{Mask(-(y > 1)), 255, 255, Mask(-(y < nHeight - 2))};
        InVectors(nWidth - 2, [&](int x, int nCount) {
            ConnectRow(pDst + x + 1, pUp + x + 1, pRow + x + 1, pDown + x + 1, nCount, fillers);
        });
        for (int x : {1, nLast}) // beside the frame
            if (x >= 1 && x <= nLast)
                pDst[x] = ConnectCell(pUp + x, pRow + x, pDown + x,
                                      {fillers.above, Mask(-(x > 1)), Mask(-(x < nLast)), fillers.below});
        pDst[0] = pDst[nWidth - 1] = CELL_OUTSIDE;
    });
    std::memcpy(pMap, pScratch, std::size_t(nWidth) * std::size_t(nHeight - 1));
    std::memset(pMap + std::int64_t(nHeight - 1) * nWidth, CELL_OUTSIDE, std::size_t(nWidth));
}
} // namespace bilevel
