// Cells that differ from the backing. A document without a visible edge, such as one that the scan cuts off, still
// shows in these marks.
#include "crop/edges/OffBacking.h"

#include "base/Threads.h"
#include "crop/edges/Edges.h"
#include "crop/engine/Common.h"
#include "platform/Vectors.h"

namespace crop
{
namespace
{

constexpr int LEAST_VOTES = 5; // of nine

// Levels of the backing: from the first one up no search is made, and below the second the
// tolerance is wider.
constexpr int DARK_BACKING_BELOW = 70, BLACK_BACKING_BELOW = 24;

// A null row stands for no restriction, which is what both users of this pointer test for.
const std::uint8_t *RoiRow(const OffBackingTest &test, int y)
{
    return test.roi ? test.roi.Row(y) : nullptr;
}

// Marks a pixel that is off the backing itself and has at least five such in its block of nine,
// itself included. A speck of 2 x 2 gets four votes at most and leaves no mark. The columns x - 1
// and x + 1 are read, so the range must leave out the first and the last column.
template <class Inside>
[[gnu::always_inline]] inline void Vote(CellRows rows, std::uint8_t *pCells, CellColumns columns, BackingRange range,
                                        std::uint8_t byCode, Inside inside)
{
    // Clamped before the cast, since a low end of -10 would otherwise wrap to 246 and put nearly
    // every level off the backing.
    const auto byLow = std::uint8_t(std::clamp(range.nLow, 0, 255));
    const auto byHigh = std::uint8_t(std::clamp(range.nHigh, 0, 255));
    const auto off = [=](std::uint8_t byLevel) -> std::uint8_t { return (byLevel < byLow) | (byLevel > byHigh); };
    const auto column = [=](int x) -> std::uint8_t {
        return off(rows.pUp[x]) + off(rows.pMid[x]) + off(rows.pDown[x]);
    };
#pragma omp simd
    for (int x = columns.nFrom; x < columns.nTo; ++x) {
        // Nine votes at most, so a byte is enough.
        const std::uint8_t byVotes = column(x - 1) + column(x) + column(x + 1);
        pCells[x] |= off(rows.pMid[x]) & (byVotes >= LEAST_VOTES) & inside(x) ? byCode : 0;
    }
}

// The test for a region is made once per row, and the loop is built separately for either case.
VECTOR_FORMS void VoteRow(CellRows rows, const std::uint8_t *pRoi, std::uint8_t *pCells, CellColumns columns,
                          BackingRange range, std::uint8_t byCode)
{
    if (pRoi)
        Vote(rows, pCells, columns, range, byCode, [=](int x) { return pRoi[x] != 0; });
    else
        Vote(rows, pCells, columns, range, byCode, [](int) { return true; });
}

// Judges a cell by the sum of six pixels, so the range in sixPixels is for sums and not for single
// levels. The code is added to the marks that the cell already has.
template <class Sum>
void MarkBySixPixels(const Page &map, int y, CellColumns columns, const OffBackingTest &test, Sum sumAt)
{
    const std::uint8_t *pRoi = RoiRow(test, y);
    for (int x = columns.nFrom; x < columns.nTo; ++x)
        if ((!pRoi || pRoi[x]) && test.sixPixels.Excludes(sumAt(x)))
            map.Row(y)[x] |= test.byCode;
}

// An end row has a neighbour on one side only, yNext, which gives three columns of two pixels.
void MarkEndRow(const ConstPage &sample, const Page &map, int y, int yNext, CellColumns columns,
                const OffBackingTest &test)
{
    const auto pair = [&](int x) { return sample.Row(y)[x] + sample.Row(yNext)[x]; };
    MarkBySixPixels(map, y, columns, test, [&](int x) { return pair(x - 1) + pair(x) + pair(x + 1); });
}

} // namespace

// Needs two rows at least. With exactly two, ForRows gets a count of 0 and the end rows do all the
// work. Each call in between writes to its own row of the map, so the calls do not depend on one
// another.
void MarkOffBacking(const ConstPage &sample, const Page &map, CellColumns columns, const OffBackingTest &test)
{
    const int yLast = sample.nHeight - 1;
    MarkEndRow(sample, map, 0, 1, columns, test);
    ForRows(yLast - 1, [&](int nRow) {
        const int y = nRow + 1;
        VoteRow(CellRowsRound(sample, y), RoiRow(test, y), map.Row(y), columns, test.pixel, test.byCode);
    });
    MarkEndRow(sample, map, yLast, yLast - 1, columns, test);
}

void cdcGetBlackBackgroundEdge(const ConstPage &sample, const ConstPage &roi, const Page &map, const EdgeSearch &search,
                               std::uint8_t byCode)
{
    LogScope scope(LOG_HELPERS, LOG_HERE);
    if (search.nBacking >= DARK_BACKING_BELOW || !HasRoomForDetector(sample))
        return;

    // With a backing of 20 and nLumDiff of 10 the step is 30. Single pixels may then lie from -10
    // to 50, and sums of six from -84 to 324, which is 120 give or take 6 * 34.
    const int nStep = search.nLumDiff + (search.nBacking < BLACK_BACKING_BELOW ? 20 : 12);
    const OffBackingTest test = {BackingRangeRound(search.nBacking, std::min(nStep, 56)),
                                 BackingRangeRound(6 * search.nBacking, 6 * std::min(nStep + 4, 48)), byCode, roi};
    const int nWidth = sample.nWidth;
    const CellColumns middle = MiddleBand(nWidth, search.nSideRange);
    MarkOffBacking(sample, map, middle, test);

    // The side bands look inwards only, so a document is found up to the first and the last column.
    const CellColumns left = {0, std::min(middle.nFrom, nWidth - 1)}, right = {std::max(middle.nTo, 1), nWidth};
    for (int y = 1; y < sample.nHeight - 1; ++y) {
        const CellRows rows = CellRowsRound(sample, y);
        // Two columns of three pixels make the six. The limits of left and right keep x + 1 and x
        // - 1 inside the row even in a very narrow sample, where the bands may overlap; marking a
        // cell twice changes nothing.
        MarkBySixPixels(map, y, left, test, [&](int x) { return rows.ColumnSum(x) + rows.ColumnSum(x + 1); });
        MarkBySixPixels(map, y, right, test, [&](int x) { return rows.ColumnSum(x - 1) + rows.ColumnSum(x); });
    }
}
} // namespace crop
