// Colourful cells. A thin upright line of colour is the fringe of a sensor and no part of the document, so the cells
// above and below count as one neighbour.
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

// Marks cells whose chroma lies above a limit and that have enough colourful neighbours, and also
// tests RGB pixels one by one for colour, brightness or a leading channel. The chroma detectors
// bundle three rows with the limit, count colourful cells column by column and OR the outcome into
// the map, so marks that are already there survive. One of them covers the outer rows and columns
// too, the other leaves them out.
struct ChromaRows {
    CellRows rows;
    std::uint8_t byLimit;

    std::uint8_t High(std::uint8_t byChroma) const { return byChroma > byLimit; }
    std::uint8_t Column(int x) const { return High(rows.pUp[x]) + High(rows.pMid[x]) + High(rows.pDown[x]); }
    // With byBeside colourful cells in the columns beside it.
    std::uint8_t Mark(int x, std::uint8_t byBeside, std::uint8_t byLeast) const
    {
        // The cells above and below add 1 together, not 2. In an upright line one cell wide the
        // columns beside add 0, so the sum of 1 misses both limits in use, 2 and 3. In a line two
        // cells wide they add 3, and 4 is enough.
        const std::uint8_t byNeighbours = byBeside + (High(rows.pUp[x]) | High(rows.pDown[x]));
        return High(rows.pMid[x]) & (byNeighbours >= byLeast) ? CELL_COLORFUL : 0;
    }
};

ChromaRows ChromaRound(const ConstPage &chroma, int y, int nChrDiff)
{
    // Clamped before the cast, or a limit of 256 would wrap to 0. At 255 no cell counts as
    // colourful.
    return {CellRowsRound(chroma, y), std::uint8_t(std::clamp(nChrDiff, 0, 255))};
}

VECTOR_FORMS void MarkInnerColumns(ChromaRows chroma, std::uint8_t *pCells, int nWidth)
{
#pragma omp simd
    for (int x = 1; x < nWidth - 1; ++x)
        pCells[x] |= chroma.Mark(x, chroma.Column(x - 1) + chroma.Column(x + 1), 3);
}

bool IsColorfulOrBright(const std::uint8_t *pRGB, int nThreshold, std::uint8_t byBrightLimit)
{
    const auto [byLeast, byMost] = std::minmax({pRGB[0], pRGB[1], pRGB[2]});
    // For 200, 150 and 120 the differences 50, 30 and 80 add up to 160, twice the span of 80. A
    // bright limit of 0 is met by every pixel.
    return 2 * (byMost - byLeast) >= nThreshold || byMost >= byBrightLimit; // the three differences together
}

bool Dominates(const std::uint8_t *pRGB, int nIndex, int nThreshold)
{
    const int nOverFirst = pRGB[nIndex] - pRGB[(nIndex + 1) % 3], nOverSecond = pRGB[nIndex] - pRGB[(nIndex + 2) % 3];
    // With 120 against 80 and 100 the sum is 40 + 20 = 60. Both differences must be 0 or more, so
    // a large lead over one channel cannot hide a deficit against the other.
    return nOverFirst >= 0 && nOverSecond >= 0 && nOverFirst + nOverSecond >= nThreshold;
}

} // namespace

void cdcGetDocEdgesChrominance(const ConstPage &chroma, const Page &map, int nChrDiff)
{
    LogScope scope(LOG_HELPERS, LOG_HERE);
    if (!HasRoomForDetector(chroma))
        return;
    const int xLast = chroma.nWidth - 1;
    ForRows(chroma.nHeight, [&](int y) {
        const ChromaRows rows = ChromaRound(chroma, y, nChrDiff);
        std::uint8_t *pCells = map.Row(y);
        // An outer column has neighbours on one side only, so 2 of at most 4 suffice, where an
        // inner one needs 3 of 7.
        pCells[0] |= rows.Mark(0, rows.Column(1), 2);
        MarkInnerColumns(rows, pCells, chroma.nWidth);
        pCells[xLast] |= rows.Mark(xLast, rows.Column(xLast - 1), 2);
    });
}

void cdcGetEdgesChrominance(const ConstPage &chroma, const Page &map, int nChrDiff)
{
    LogScope scope(LOG_HELPERS, LOG_HERE);
    for (int y = 1; y < chroma.nHeight - 1; ++y)
        MarkInnerColumns(ChromaRound(chroma, y, nChrDiff), map.Row(y), chroma.nWidth);
}

void cdcGetRGBChEdges(const ConstPage &rgb, const Page &map, int nChannel, std::uint8_t byCode, int nThreshold,
                      std::uint8_t byBrightLimit)
{
    LogScope scope(LOG_MASK, LOG_HERE);
    for (int y = 0; y < rgb.nHeight; ++y)
        for (int x = 0; x < rgb.nWidth; ++x) {
            const std::uint8_t *pRGB = rgb.Row(y) + 3 * x;
            // nChannel must be 0 to 3: less one, it is an index into the three bytes of the pixel.
            if (nChannel ? Dominates(pRGB, nChannel - 1, nThreshold)
                         : IsColorfulOrBright(pRGB, nThreshold, byBrightLimit))
                map.Row(y)[x] |= byCode;
        }
}
} // namespace crop
