// Edges in an infrared sample, where the backing is bright and the document dark. Steps between two bright pixels are
// the backing's own unevenness and do not count.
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

// Finds edges and dark areas in an infrared sample, and uses the result to filter another map.
// Gradients are marked first, then the dark areas; only then can the noise filter run, since it
// judges an edge by the dark marks around it. Merging is a separate, later step, which clears each
// cell that the infrared map leaves empty.
constexpr int IR_GRADIENT = 77;

struct IRRows {
    CellRows rows;
    std::uint8_t byDark;

    std::int16_t Step(std::uint8_t byFrom, std::uint8_t byTo) const
    {
        // One dark pixel of the two is enough. With byDark at 100, a step from 180 to 90 counts as
        // 90, but one from 180 to 110 as 0.
        return std::int16_t(std::min(byFrom, byTo) < byDark ? byFrom - byTo : 0);
    }
    std::int16_t RowStep(int x) const { return Step(rows.pUp[x], rows.pDown[x]); }
    std::int16_t Vertical(int xLeft, int x, int xRight) const { return RowStep(xLeft) + RowStep(x) + RowStep(xRight); }
    std::int16_t Horizontal(int x) const
    {
        return Step(rows.pUp[x + 1], rows.pUp[x - 1]) + Step(rows.pMid[x + 1], rows.pMid[x - 1]) +
               Step(rows.pDown[x + 1], rows.pDown[x - 1]);
    }
};

inline std::uint8_t MarkOf(std::int16_t nGradient)
{
    // Both signs count, and exactly 77 is not yet an edge. The single | avoids a branch in the
    // vector loop.
    return (nGradient > IR_GRADIENT) | (nGradient < -IR_GRADIENT) ? CELL_ANY_EDGE : 0;
}

VECTOR_FORMS void MarkGradients(IRRows ir, std::uint8_t *pCells, int nWidth)
{
    // These columns get row-to-row steps only. The column index is clamped to the row, so at x = 0
    // column 0 counts twice.
    for (const int x : {0, 1, nWidth - 2, nWidth - 1})
        pCells[x] |= MarkOf(ir.Vertical(std::max(x - 1, 0), x, std::min(x + 1, nWidth - 1)));
#pragma omp simd
    for (int x = OUTER_COLUMNS; x < nWidth - OUTER_COLUMNS; ++x)
        pCells[x] |= MarkOf(ir.Vertical(x - 1, x, x + 1)) | MarkOf(ir.Horizontal(x));
}

VECTOR_FORMS void KeepEdgesOfDarkAreas(CellRows before, std::uint8_t *pCells, int nWidth)
{
#pragma omp simd
    for (int x = 0; x < nWidth; ++x) {
        const std::uint8_t byCell = pCells[x];
        // The dark bit survives the & only if it is set both above or below and at a side. At x =
        // 0 and in the last column this reads one cell outside the map, which the frame provides.
        const std::uint8_t byBothWays = (before.pUp[x] | before.pDown[x]) & (before.pMid[x - 1] | before.pMid[x + 1]);
        // A rejected edge loses the whole cell, its CELL_OFF_BACKING included. Cells without an
        // edge mark pass unchanged.
        pCells[x] = ((byCell & CELL_ANY_EDGE) == 0) | ((byBothWays & CELL_OFF_BACKING) != 0) ? byCell : 0;
    }
}

// An edge is noise unless a dark area touches it from above or below, and from a side.
int RemoveNoise(const Page &irMap)
{
    const PageBuffer framed = MakePageRetry(irMap.nWidth + 2, irMap.nHeight + 2);
    if (!framed)
        return cdcNoMemory(LOG_HERE, std::uint64_t(irMap.nWidth + 2) * (irMap.nHeight + 2));
    // The zeroed rim of one cell counts as not dark. The filter reads this copy because irMap
    // changes as it goes, and a row must not see neighbours that are already filtered. Without
    // memory for it, irMap keeps its unfiltered marks.
    std::fill_n(framed.pPixels, framed.Extent(), 0);
    const Page before = framed.Region(1, 1, irMap.nWidth, irMap.nHeight);
    CopyPixels(irMap, before);
    ForRows(irMap.nHeight, [&](int y) {
        KeepEdgesOfDarkAreas({before.Row(y - 1), before.Row(y), before.Row(y + 1)}, irMap.Row(y), irMap.nWidth);
    });
    return MSG_SUCCESS;
}

VECTOR_FORMS void MergeRow(const std::uint8_t *pIR, std::uint8_t *pCells, int nWidth)
{
#pragma omp simd
    for (int x = 0; x < nWidth; ++x) {
        const std::uint8_t byBoth = pCells[x] | pIR[x];
        // 0x80 with an infrared 0x20 becomes 0xA0; with an infrared 0 it becomes 0. So marks that
        // are to be filtered must be in the map before this.
        pCells[x] = pIR[x] ? byBoth : 0;
    }
}

} // namespace

int cdcGetDocIREdges(const ConstPage &sample, const Page &irMap, int nThreshold)
{
    LogScope scope(LOG_HELPERS, LOG_HERE, MESSAGES);
    if (!HasRoomForDetector(sample))
        return scope.Out(MSG_SUCCESS);

    const auto byDark = std::uint8_t(nThreshold);
    ForRows(sample.nHeight - 2, [&](int nRow) {
        MarkGradients({CellRowsRound(sample, nRow + 1), byDark}, irMap.Row(nRow + 1), sample.nWidth);
    });
    // Must come before RemoveNoise, which would otherwise find no dark areas and drop the edges.
    MarkOffBacking(sample, irMap, MiddleBand(sample.nWidth, 0),
                   {{byDark, 255}, {6 * byDark, 6 * 255}, CELL_OFF_BACKING});
    return scope.Out(RemoveNoise(irMap));
}

void cdcMergeIREdges(const ConstPage &irMap, const Page &map)
{
    LogScope scope(LOG_HELPERS, LOG_HERE);
    ForRows(map.nHeight, [&](int y) { MergeRow(irMap.Row(y), map.Row(y), map.nWidth); });
}
} // namespace crop
