// Edges in a luminance sample: the difference between the rows above and below a cell, or the columns beside it, summed
// over three neighbours. A weak gradient counts only when the neighbours two cells away confirm it, which keeps the
// faint edge of white paper on a light backing and drops noise. Where the backing's level can be trusted, cells that
// differ from it are marked as well. The thresholds follow from the steps measured on the backing.
#include "base/Threads.h"
#include "crop/edges/Edges.h"
#include "crop/edges/OffBacking.h"
#include "crop/engine/Common.h"
#include "platform/Vectors.h"

#include <cstdlib>

namespace crop
{
namespace
{

// Gradients are 765 at most. In 16 bits twice as many fit into a vector.
using Gradient = std::int16_t;

// Turns brightness steps in a sample into graded edge marks, and marks cells that stray from a
// known backing level. The main detector derives three limits from the measured step, grades
// gradients row by row, and then, if the backing's level may be used, compares the cells with
// either a pair of line levels or one even level. A simpler detector looks at single columns, and
// a third one tests strips of backing. Marks are ORed into the map, and a gradient pass writes
// only the map row it is working on.
struct Thresholds {
    Gradient nWeak, nMedium, nStrong;
};

Gradient Threshold(int nLevels, double dFactor)
{
    // The clamp keeps a small step from giving a negative limit and a large one from overflowing
    // 16 bits.
    return Gradient(std::clamp(rd(nLevels * dFactor), 0, int(INT16_MAX)));
}

Thresholds ThresholdsOf(int nLumDiff, double dFactor)
{
    // A step of 14 at a factor of 1.8 gives 18, 27 and 36; at 2.6 it gives 26, 39 and 52. Below 4
    // the weak limit is 0.
    return {Threshold(nLumDiff - 4, dFactor), Threshold(nLumDiff + 1, dFactor), Threshold(nLumDiff + 6, dFactor)};
}

inline Gradient Magnitude(Gradient nSum)
{
    // Sums stay within 765 either way, so the negation cannot overflow.
    return std::max(nSum, Gradient(-nSum));
}

inline Gradient RowStep(CellRows rows, int x)
{
    return Gradient(rows.pUp[x] - rows.pDown[x]);
}

// From row to row, in this column and the two nReach away.
inline Gradient Vertical(CellRows rows, int x, int nReach)
{
    return Magnitude(Gradient(RowStep(rows, x - nReach) + RowStep(rows, x) + RowStep(rows, x + nReach)));
}

inline Gradient Horizontal(CellRows rows, int x, int nReach)
{
    // Reads nReach columns to either side, so callers must keep x that far from the ends of the
    // row.
    return Magnitude(Gradient(rows.ColumnSum(x + nReach) - rows.ColumnSum(x - nReach)));
}

inline std::uint8_t Grade(Gradient nNear, Gradient nSpread, Thresholds limits)
{
    // With limits of 18, 27 and 36, a near gradient of 20 is an edge if the wide one is 30, but
    // not if it is 25. A near gradient of 28 needs no confirmation.
    const bool bEdge = (nNear > limits.nMedium) | ((nNear > limits.nWeak) & (nSpread > limits.nMedium));
    const std::uint8_t byPlain = bEdge ? CELL_EDGE : 0;
    // A strong edge gets CELL_STRONG_EDGE instead of CELL_EDGE, not both.
    return nNear > limits.nStrong ? CELL_STRONG_EDGE : byPlain;
}

VECTOR_FORMS void MarkVertical(CellRows rows, std::uint8_t *pCells, CellColumns columns, Thresholds vertical)
{
#pragma omp simd
    for (int x = columns.nFrom; x < columns.nTo; ++x)
        pCells[x] |= Grade(Vertical(rows, x, 1), Vertical(rows, x, 2), vertical);
}

VECTOR_FORMS void MarkBothWays(CellRows rows, std::uint8_t *pCells, CellColumns columns, Thresholds vertical,
                               Thresholds horizontal)
{
#pragma omp simd
    for (int x = columns.nFrom; x < columns.nTo; ++x) {
        const std::uint8_t byVertical = Grade(Vertical(rows, x, 1), Vertical(rows, x, 2), vertical);
        const std::uint8_t byHorizontal = Grade(Horizontal(rows, x, 1), Horizontal(rows, x, 2), horizontal);
        // The row-to-row grade wins whenever there is one, even a plain one over a strong
        // column-to-column grade.
        pCells[x] |= byVertical ? byVertical : byHorizontal;
    }
}

void MarkOuterColumns(CellRows rows, std::uint8_t *pCells, int nWidth, Gradient nStrong)
{
    for (const int x : {0, 1, nWidth - 2, nWidth - 1}) {
        // Neighbours are clamped to the row, as the wide gradient would read outside it here.
        // Without that confirmation only a strong sum is accepted.
        const int nSum =
            RowStep(rows, std::max(x - 1, 0)) + RowStep(rows, x) + RowStep(rows, std::min(x + 1, nWidth - 1));
        if (std::abs(nSum) > nStrong)
            pCells[x] |= CELL_STRONG_EDGE;
    }
}

void MarkGradients(const ConstPage &sample, const Page &map, const EdgeSearch &search)
{
    const Thresholds vertical = ThresholdsOf(search.nLumDiff, 1.8), horizontal = ThresholdsOf(search.nLumVDiff, 2.6);
    const CellColumns inner = MiddleBand(sample.nWidth, 0), middle = MiddleBand(sample.nWidth, search.nSideRange);
    // If the side ranges leave no middle, all inner columns get row-to-row edges only. Otherwise
    // the three calls below cover the inner band without gap or overlap.
    const bool bBothWays = search.bDetectHorizontal && middle.nFrom < middle.nTo;
    ForRows(sample.nHeight - 2, [&](int nRow) {
        const CellRows rows = CellRowsRound(sample, nRow + 1);
        std::uint8_t *pCells = map.Row(nRow + 1);
        MarkOuterColumns(rows, pCells, sample.nWidth, vertical.nStrong);
        if (bBothWays) {
            MarkVertical(rows, pCells, {inner.nFrom, middle.nFrom}, vertical);
            MarkBothWays(rows, pCells, middle, vertical, horizontal);
            MarkVertical(rows, pCells, {middle.nTo, inner.nTo}, vertical);
        } else
            MarkVertical(rows, pCells, inner, vertical);
    });
}

// A pair of rows is off the backing only when it differs from both lines: the stripes may have moved, or not.
VECTOR_FORMS void MarkOffLines(const std::uint8_t *pFirst, const std::uint8_t *pSecond, const int *pnLine,
                               const int *pnComLine, std::uint8_t *pCells, int nWidth, int nTolerance)
{
#pragma omp simd
    for (int x = 0; x < nWidth; ++x) {
        const int nPair = pFirst[x] + pSecond[x];
        // The pair is a sum of two pixels, hence the doubled levels. With levels of 100 and 120 a
        // pair of 290 is 90 and 50 away, so 50 counts; at a tolerance of 48 that is marked, while
        // a pair of 280, 40 away, is not.
        const int nNearest = std::min(std::abs(nPair - 2 * pnLine[x]), std::abs(nPair - 2 * pnComLine[x]));
        pCells[x] |= nNearest > nTolerance ? CELL_OFF_BACKING : 0;
    }
}

void MarkOffLinePairs(const ConstPage &sample, const Page &map, const EdgeSearch &search)
{
    // Doubled like the pair sums, and so 112 at most.
    const int nTolerance = 2 * std::min(search.nLumDiff + 4, 56);
    ForRows(sample.nHeight, [&](int y) {
        // Row 0 has no row above it and is paired with row 1.
        MarkOffLines(sample.Row(y), sample.Row(y ? y - 1 : 1), search.pnLineBg, search.pnLineComBg, map.Row(y),
                     sample.nWidth, nTolerance);
    });
}

void MarkOffEvenBacking(const ConstPage &sample, const Page &map, const EdgeSearch &search)
{
    // The second range is for sums of six cells, so level and step are both multiplied by 6. For a
    // step of 10 this gives 40 on a backing of 80 and 36 on one of 200; the cap of 48 takes over
    // for larger steps.
    const int nEndRowStep = std::min(search.nLumDiff + (search.nBacking <= 91 ? 30 : 26), 48);
    MarkOffBacking(sample, map, MiddleBand(sample.nWidth, search.nSideRange),
                   {BackingRangeRound(search.nBacking, std::min(search.nLumDiff + 24, 56)),
                    BackingRangeRound(6 * search.nBacking, 6 * nEndRowStep), CELL_OFF_BACKING});
}

VECTOR_FORMS void MarkSingleColumns(CellRows rows, std::uint8_t *pCells, int nWidth, Thresholds limits,
                                    Gradient nBright)
{
#pragma omp simd
    // No neighbouring column is read, so the loop can run the full width. A wide gradient of 0
    // never exceeds the medium limit, which leaves only the medium and the strong one in effect.
    for (int x = 0; x < nWidth; ++x)
        pCells[x] |= Grade(Magnitude(RowStep(rows, x)), 0, limits) | (rows.pMid[x] > nBright ? CELL_OFF_BACKING : 0);
}

void MarkBackingRow(CellRows rows, std::uint8_t *pCells, int nWidth, const BackingEdgeSearch &search)
{
    // For a step of 10 the limits are 12 and 22: a near gradient of 15 then needs a wide one above
    // 22.
    const int nWeak = 2 * (search.nLumDiff - 4), nStrong = 2 * (search.nLumDiff + 1);
    const auto gradient = [&](int x, int nReach) {
        return std::max(Vertical(rows, x, nReach),
                        search.bDetectHorizontal ? Horizontal(rows, x, nReach) : Gradient(0));
    };
    for (int x = 1; x < nWidth - 1; ++x) {
        const int nNear = gradient(x, 1);
        const bool bInner = x >= OUTER_COLUMNS && x < nWidth - OUTER_COLUMNS;
        // bInner must be tested before gradient(x, 2), which would read outside the row near its
        // ends.
        if (nNear > nStrong || (nNear > nWeak && bInner && gradient(x, 2) > nStrong))
            pCells[x] |= CELL_EDGE;
    }
    if (!search.bCheckEnds)
        return;

    // Two columns of three rows make six cells. At a level of 100 and a step of 10, their sum is
    // compared with 600, with a tolerance of 6 * 22 = 132.
    const int nTolerance = 6 * std::min(search.nLumDiff + 12, 84);
    if (BackingRangeRound(6 * search.nLeft, nTolerance).Excludes(rows.ColumnSum(0) + rows.ColumnSum(1)))
        pCells[0] |= CELL_OFF_BACKING;
    if (BackingRangeRound(6 * search.nRight, nTolerance)
            .Excludes(rows.ColumnSum(nWidth - 2) + rows.ColumnSum(nWidth - 1)))
        pCells[nWidth - 1] |= CELL_OFF_BACKING;
}

} // namespace

void cdcGetDocEdges(const ConstPage &sample, const Page &map, const EdgeSearch &search)
{
    LogScope scope(LOG_HELPERS, LOG_HERE);
    if (!HasRoomForDetector(sample))
        return;
    MarkGradients(sample, map, search);
    // Gradients are marked in any case; the level test needs both flags.
    if (!search.bUseBackingLevel || !search.bBackingKnown)
        return;
    // With pnLineBg set, pnLineComBg must be valid too, and both need an entry for each column of
    // the sample.
    if (search.pnLineBg)
        MarkOffLinePairs(sample, map, search);
    else
        MarkOffEvenBacking(sample, map, search);
}

void cdcGetDocEdgesV(const ConstPage &sample, const Page &map, const EdgeSearch &search)
{
    LogScope scope(LOG_HELPERS, LOG_HERE);
    if (!HasRoomForDetector(sample))
        return;
    // Half the factor of the main detector, because a single column is measured here instead of a
    // sum of three.
    const Thresholds limits = ThresholdsOf(search.nLumDiff, 0.9);
    const bool bEvenBacking = search.bBackingKnown && !search.pnLineBg;
    // A backing of 100 and a step of 10 give 142 + 6 = 148, and only brighter cells are marked.
    // Without an even backing the limit is 255, which no pixel exceeds, so only edges are marked.
    const auto nBright = Gradient(bEvenBacking ? std::clamp(search.nBacking + search.nLumDiff + 32, 72, 255) + 6 : 255);
    ForRows(sample.nHeight - 2, [&](int nRow) {
        MarkSingleColumns(CellRowsRound(sample, nRow + 1), map.Row(nRow + 1), sample.nWidth, limits, nBright);
    });
}

void cdcGetEdges(const ConstPage &sample, const Page &map, const BackingEdgeSearch &search)
{
    LogScope scope(LOG_HELPERS, LOG_HERE);
    if (!HasRoomForDetector(sample))
        return;
    // The first and the last row are left out, as they lack a neighbour on one side.
    for (int y = 1; y < sample.nHeight - 1; ++y)
        MarkBackingRow(CellRowsRound(sample, y), map.Row(y), sample.nWidth, search);
}
} // namespace crop
