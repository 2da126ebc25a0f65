// The sums of the threshold's window come from sums of columns that move down with it. The test is in whole numbers,
// and gives just what the mean would.
#include "mrz/page/MRDInk.h"

#include "base/Threads.h"
#include "mrz/MRDRecords.h"
#include "platform/Vectors.h"

#include <algorithm>

namespace mrz
{
namespace
{
constexpr int REACH = 50; // of the window up and to the left; down and to the right it is one less
constexpr int CONTRAST = 25;

VECTOR_FORMS void AddRow(std::uint32_t *punColumns, const std::uint8_t *pRow, int nSign, int nWidth)
{
#pragma omp simd
    for (int x = 0; x < nWidth; ++x)
        punColumns[x] += std::uint32_t(nSign * pRow[x]);
}

// punLeftOf[x] becomes the sum of the columns left of x - REACH. It may wrap; the differences are right all the same.
VECTOR_FORMS void ThresholdRow(std::uint8_t *pMap, const std::uint8_t *pGray, const std::uint32_t *punColumns,
                               std::uint32_t *punLeftOf, int nWidth, int nWindowRows)
{
    std::uint32_t unSum = 0;
    std::fill_n(punLeftOf, REACH + 1, 0);
    for (int x = 0; x < nWidth; ++x)
        punLeftOf[x + REACH + 1] = unSum += punColumns[x];
    std::fill_n(punLeftOf + nWidth + REACH + 1, REACH - 1, unSum);
#pragma omp simd
    for (int x = 0; x < nWidth; ++x) {
        const int nRight = x + REACH < nWidth ? x + REACH : nWidth, nLeft = x > REACH ? x - REACH : 0;
        const int nSum = int(punLeftOf[x + 2 * REACH] - punLeftOf[x]);
        pMap[x] = nSum > (pGray[x] + CONTRAST) * (nRight - nLeft) * nWindowRows ? MAP_INK : MAP_PAPER;
    }
}

void ThresholdRows(const ConstPage &gray, const Page &map, int yFrom, int yTo, std::uint32_t *punColumns)
{
    int yTop = std::max(yFrom - REACH, 0), yBelow = yTop; // the rows that the columns hold
    for (int y = yFrom; y < yTo; ++y) {
        for (; yBelow < std::min(y + REACH, gray.nHeight); ++yBelow)
            AddRow(punColumns, gray.Row(yBelow), +1, gray.nWidth);
        for (; yTop < y - REACH; ++yTop)
            AddRow(punColumns, gray.Row(yTop), -1, gray.nWidth);
        ThresholdRow(map.Row(y), gray.Row(y), punColumns, punColumns + gray.nWidth, gray.nWidth, yBelow - yTop);
    }
}

// A pixel becomes byGrowing when it or one of its four neighbours is.
VECTOR_FORMS void GrowRow(std::uint8_t *pDst, const std::uint8_t *pUp, const std::uint8_t *pMid,
                          const std::uint8_t *pLow, int nWidth, std::uint8_t byGrowing)
{
    const std::uint8_t byOther = ~byGrowing;
#pragma omp simd
    for (int x = 1; x < nWidth - 1; ++x)
        pDst[x] = byOther ^ ((pUp[x] ^ byOther) | (pLow[x] ^ byOther) | (pMid[x - 1] ^ byOther) | (pMid[x] ^ byOther) |
                             (pMid[x + 1] ^ byOther));
    pDst[0] = pMid[0];
    pDst[nWidth - 1] = pMid[nWidth - 1];
}

void Grow(const ConstPage &src, const Page &dst, std::uint8_t byGrowing)
{
    ForRows(src.nHeight, [&](int y) {
        if (y == 0 || y == src.nHeight - 1)
            std::copy_n(src.Row(y), src.nWidth, dst.Row(y));
        else
            GrowRow(dst.Row(y), src.Row(y - 1), src.Row(y), src.Row(y + 1), src.nWidth, byGrowing);
    });
}
} // namespace

int MRDBWPreprocess(const ConstPage &gray, const Page &map)
{
    const int nParts = std::clamp(gray.nHeight / (2 * REACH), 1, TeamSize());
    const std::int64_t llSumsOfPart = 2 * (std::int64_t(gray.nWidth) + REACH);
    const Buffer<std::uint32_t> sums = MakeRows<std::uint32_t>(nParts, llSumsOfPart, ZERO_FILLED);
    if (!sums)
        return LogNoMemory(LOG_HERE);
    const auto firstRow = [&](int nPart) { return int(std::int64_t(gray.nHeight) * nPart / nParts); };
    ForRows(nParts, [&](int i) { ThresholdRows(gray, map, firstRow(i), firstRow(i + 1), &sums[i * llSumsOfPart]); });
    return 0;
}

void OpenInk(const Page &map, const Page &scratch)
{
    Grow(map, scratch, MAP_PAPER);
    Grow(scratch, map, MAP_INK);
}
} // namespace mrz
