// Growing, shrinking and trimming of one bit of a map, with which the card finder shapes its masks.
#include "crop/edges/Edges.h"
#include "crop/edges/OffBacking.h"
#include "crop/engine/Common.h"

#include <cstddef>
#include <functional>

namespace crop
{
namespace
{

// Each cell's bit becomes the combination of the nine round it: of three in a column first, then of three such.
template <class Combine>
int Morph(const ConstPage &src, const Page &dst, std::uint8_t byMask, int nTimes, Combine combine)
{
    // Nothing is written and nothing allocated for an empty dst, which counts as success.
    if (dst.IsEmpty())
        return MSG_SUCCESS;
    // The passes work within dst, so the other bits of src have to be there before the first one.
    // When both are the same page there is nothing to copy.
    if (src.pPixels != dst.pPixels)
        CopyPixels(src, dst);
    const int nWidth = dst.nWidth;
    // Two spare columns, one at either end, let the second step read x - 1 and x + 1 without
    // testing for the rim.
    const PageBuffer columns = MakePage(nWidth + 2, dst.nHeight);
    if (!columns) {
        QM_LOG(LOG_API, "Error!! Memory allocation failed.\n");
        return MSG_LOWMEMORY;
    }

    // A pass reaches one cell further, so two passes act like a block of 5 x 5. With nTimes at 0,
    // dst stays a plain copy.
    for (int nPass = 0; nPass < nTimes; ++nPass) {
        // This loop has to finish before the next one writes to dst, or the rows below would be
        // combined with cells that have already changed.
        for (int y = 0; y < dst.nHeight; ++y) {
            const CellRows rows = CellRowsRound(dst, y);
            std::uint8_t *pColumns = columns.Row(y) + 1;
            for (int x = 0; x < nWidth; ++x)
                pColumns[x] = combine(combine(rows.pUp[x], rows.pMid[x]), rows.pDown[x]) & byMask;
            // The rim is repeated outwards, as CellRowsRound does at the top and bottom. Zeros
            // here would make an erosion eat into areas that touch the side of the map.
            pColumns[-1] = pColumns[0];
            pColumns[nWidth] = pColumns[nWidth - 1];
        }
        for (int y = 0; y < dst.nHeight; ++y) {
            const std::uint8_t *pColumns = columns.Row(y) + 1;
            std::uint8_t *pCells = dst.Row(y);
            // The bits outside byMask are kept. The columns hold no others, so the result can
            // simply be joined in.
            for (int x = 0; x < nWidth; ++x)
                pCells[x] = (pCells[x] & ~byMask) | combine(combine(pColumns[x - 1], pColumns[x]), pColumns[x + 1]);
        }
    }
    return MSG_SUCCESS;
}

// nStep is 1 along a row and the length of a line down a column. A marked cell loses its whole
// value, not just the strong edge. If the whole line is marked, the first loop clears it and the
// second stops at once.
void ClearRunsAtBothEnds(std::uint8_t *pFirst, std::ptrdiff_t nStep, int nCells)
{
    for (int i = 0; i < nCells && (pFirst[i * nStep] & CELL_STRONG_EDGE); ++i)
        pFirst[i * nStep] = 0;
    for (int i = nCells - 1; i >= 0 && (pFirst[i * nStep] & CELL_STRONG_EDGE); --i)
        pFirst[i * nStep] = 0;
}

} // namespace

int cdcDilateMask(const ConstPage &src, const Page &dst, std::uint8_t byMask, int nTimes)
{
    LogScope scope(LOG_MASK, LOG_HERE, MESSAGES);
    return scope.Out(Morph(src, dst, byMask, nTimes, std::bit_or<std::uint8_t>()));
}

int cdcErodeMask(const ConstPage &src, const Page &dst, std::uint8_t byMask, int nTimes)
{
    LogScope scope(LOG_MASK, LOG_HERE, MESSAGES);
    return scope.Out(Morph(src, dst, byMask, nTimes, std::bit_and<std::uint8_t>()));
}

// The columns go first, and the rows then see what is left. A row whose end cell was cleared by
// its column stops there, even if marked cells follow further in.
void cdcRemoveImageBorder(const Page &map)
{
    LogScope scope(LOG_COM, LOG_HERE);
    for (int x = 0; x < map.nWidth; ++x)
        ClearRunsAtBothEnds(map.pPixels + x, map.nBytesPerLine, map.nHeight);
    for (int y = 0; y < map.nHeight; ++y)
        ClearRunsAtBothEnds(map.Row(y), 1, map.nWidth);
}
} // namespace crop
