// Keeps the edges that bound an area which differs from the backing, and drops those of dust, streaks and texture
// within the backing.
#include "base/Threads.h"
#include "crop/edges/Edges.h"
#include "crop/engine/Common.h"

#include <cstddef>

namespace crop
{
namespace
{

constexpr int RUN_CELLS = 51;   // from the edge outwards
constexpr int NEAR_CELLS = 8;   // one of the first so many must carry a region mark
constexpr int LEAST_MARKS = 35; // and so many of all

// Running counts of the region marks along a row or column, one for each cell and one for its end. The bytes may wrap:
// only differences over fewer than 256 cells are taken.
struct MarksBefore {
    const std::uint8_t *pCounts;
    std::ptrdiff_t nStep;
    int nCells;

    std::uint8_t Between(int nFrom, int nTo) const
    {
        return std::uint8_t(pCounts[std::min(nTo, nCells) * nStep] - pCounts[std::max(nFrom, 0) * nStep]);
    }
    bool HasRunAt(int i) const
    {
        return (Between(i, i + NEAR_CELLS) && Between(i, i + RUN_CELLS) >= LEAST_MARKS) ||
               (Between(i + 1 - NEAR_CELLS, i + 1) && Between(i + 1 - RUN_CELLS, i + 1) >= LEAST_MARKS);
    }
};

void CountMarks(const ConstPage &map, const Page &toTheLeft, const Page &above)
{
    const int nWidth = map.nWidth;
    std::fill_n(above.Row(0), nWidth, 0);
    for (int y = 0; y < map.nHeight; ++y) {
        const std::uint8_t *pCells = map.Row(y), *pAbove = above.Row(y);
        std::uint8_t *pLeft = toTheLeft.Row(y), *pBelow = above.Row(y + 1);
        std::uint8_t byInRow = pLeft[0] = 0;
        for (int x = 0; x < nWidth; ++x) {
            const bool bMarked = pCells[x] & CELL_ANY_REGION;
            pLeft[x + 1] = byInRow += bMarked;
            pBelow[x] = pAbove[x] + bMarked;
        }
    }
}

} // namespace

int cdcGetDocBGRegionEdgesOnly(const Page &map)
{
    LogScope scope(LOG_HELPERS, LOG_HERE, MESSAGES);
    if (map.IsEmpty())
        return scope.Out(MSG_SUCCESS);
    const PageBuffer toTheLeft = MakePage(map.nWidth + 1, map.nHeight), above = MakePage(map.nWidth, map.nHeight + 1);
    if (!toTheLeft || !above)
        return scope.Out(cdcNoMemory(LOG_HERE, std::uint64_t(map.nWidth + 1) * (map.nHeight + 1)));

    CountMarks(map, toTheLeft, above);
    ForRows(map.nHeight, [&](int y) {
        const MarksBefore row = {toTheLeft.Row(y), 1, map.nWidth};
        std::uint8_t *pCells = map.Row(y);
        for (int x = 0; x < map.nWidth; ++x)
            if ((pCells[x] & CELL_ANY_EDGE) && !row.HasRunAt(x) &&
                !MarksBefore{above.pPixels + x, above.nBytesPerLine, map.nHeight}.HasRunAt(y))
                pCells[x] &= ~CELL_ANY_EDGE;
    });
    return scope.Out(MSG_SUCCESS);
}
} // namespace crop
