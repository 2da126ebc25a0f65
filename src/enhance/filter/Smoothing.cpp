// Every tap of the convolution is rounded by itself, so the kernel cannot be split into two passes. But its rows are
// mirrored: what a source row gives to the result so many rows above, it also gives to the one as far below.
#include "enhance/filter/Smoothing.h"

#include "base/EngineLog.h"
#include "base/Threads.h"
#include "image/maps/Neighbours.h"
#include "platform/Vectors.h"

#include <algorithm>

namespace filtering
{
namespace
{

// ---- Radius 1: the weights are powers of two, and no tap loses anything ----

VECTOR_FORMS void SmoothRow121(std::uint8_t *pDst, const std::uint8_t *pUp, const std::uint8_t *pMid,
                               const std::uint8_t *pLow, int nWidth)
{
    const auto column = [=](int x) { return pUp[x] + 2 * pMid[x] + pLow[x]; };
    ForNeighbours(nWidth, [=](int xLeft, int x, int xRight) {
        pDst[x] = std::uint8_t(std::uint16_t(column(xLeft) + 2 * column(x) + column(xRight) + 8) >> 4);
    });
}

void Smooth121(const ConstPage &src, const Page &dst)
{
    ForRows(src.nHeight, [&](int y) {
        SmoothRow121(dst.Row(y), src.Row(std::max(y - 1, 0)), src.Row(y), src.Row(std::min(y + 1, src.nHeight - 1)),
                     src.nWidth);
    });
}

// ---- Wider kernels ----

constexpr int STRIP = 512; // columns at a time, so that the open sums stay in the nearest cache
constexpr int SAMPLE_SHIFT = 7, WEIGHT_SHIFT = 6;
constexpr int SUM_BITS = FILTER_BITS - 2;

// (level * weight + 2) >> 2 for weights up to 511, in the shape that becomes one rounding multiply of 16 bits.
inline std::int16_t Tap(std::int16_t nSample, std::int16_t nWeight)
{
    return std::int16_t((((nSample * nWeight) >> 14) + 1) >> 1);
}

// The levels of nCount columns from xFrom on, which may reach beyond both ends of the row.
VECTOR_FORMS void LoadSamples(std::int16_t *pSamples, const std::uint8_t *pRow, int nWidth, int xFrom, int nCount)
{
    const int nBefore = std::max(-xFrom, 0), nInside = std::min(nCount, nWidth - xFrom);
    std::fill_n(pSamples, nBefore, std::int16_t(pRow[0] << SAMPLE_SHIFT));
#pragma omp simd
    for (int i = nBefore; i < nInside; ++i)
        pSamples[i] = std::int16_t(pRow[xFrom + i] << SAMPLE_SHIFT);
    std::fill(pSamples + nInside, pSamples + nCount, std::int16_t(pRow[nWidth - 1] << SAMPLE_SHIFT));
}

// One row of the kernel over the samples, added to two rows of sums. Half a row of taps fits 16 bits, a whole does not.
template <int RADIUS>
VECTOR_FORMS void AddKernelRow(std::uint32_t *pAbove, std::uint32_t *pBelow, const std::int16_t *pSamples,
                               const int *pnWeights, int nCount)
{
    std::int16_t anWeights[RADIUS + 1];
    for (int i = 0; i <= RADIUS; ++i)
        anWeights[i] = std::int16_t(pnWeights[i] << WEIGHT_SHIFT);
#pragma omp simd
    for (int x = 0; x < nCount; ++x) {
        std::uint16_t unLeft = Tap(pSamples[x + RADIUS], anWeights[RADIUS]), unRight = 0;
#pragma GCC unroll 7
        for (int i = 0; i < RADIUS; ++i) {
            unLeft += Tap(pSamples[x + i], anWeights[i]);
            unRight += Tap(pSamples[x + 2 * RADIUS - i], anWeights[i]);
        }
        pAbove[x] += unLeft + unRight;
        pBelow[x] += unLeft + unRight;
    }
}

VECTOR_FORMS void RoundSums(std::uint8_t *pDst, const std::uint32_t *pSums, int nCount)
{
#pragma omp simd
    for (int x = 0; x < nCount; ++x)
        pDst[x] = std::uint8_t(std::min((pSums[x] + (1 << (SUM_BITS - 1))) >> SUM_BITS, 255u));
}

template <int RADIUS> void SmoothStrip(const ConstPage &src, const Page &dst, int xFrom, int yFrom, int yTo)
{
    static constexpr FilterKernel KERNEL = fGetFixedFilter(RADIUS);
    constexpr int SIDE = 2 * RADIUS + 1;
    const int nCount = std::min(STRIP, src.nWidth - xFrom);
    alignas(64) std::int16_t anSamples[STRIP + 2 * RADIUS];
    alignas(64) std::uint32_t anSums[SIDE][STRIP] = {}; // of the rows that are open, in a ring
    alignas(64) std::uint32_t anUnused[STRIP] = {};     // the middle row of the kernel has no twin
    const auto sums = [&](int y) { return anSums[(y + SIDE) % SIDE]; };

    for (int y = yFrom - RADIUS; y < yTo + RADIUS; ++y) {
        LoadSamples(anSamples, src.Row(std::clamp(y, 0, src.nHeight - 1)), src.nWidth, xFrom - RADIUS,
                    nCount + 2 * RADIUS);
        for (int nAway = 0; nAway <= RADIUS; ++nAway)
            AddKernelRow<RADIUS>(sums(y - nAway), nAway ? sums(y + nAway) : anUnused, anSamples,
                                 KERNEL[RADIUS - nAway].data(), nCount);
        const int yDone = y - RADIUS;
        if (yDone >= yFrom)
            RoundSums(dst.Row(yDone) + xFrom, sums(yDone), nCount);
        std::fill_n(sums(yDone), nCount, 0);
    }
}
} // namespace

void fConvolveAtCenter_8u(const ConstPage &src, const Page &dst, int nRadius)
{
    const LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    if (nRadius == 1)
        return Smooth121(src, dst);
    constexpr decltype(&SmoothStrip<3>) FROM_RADIUS_3[] = {SmoothStrip<3>, SmoothStrip<4>, SmoothStrip<5>,
                                                           SmoothStrip<6>, SmoothStrip<7>};
    const auto pfnSmoothStrip = FROM_RADIUS_3[nRadius - 3];
    ForBands(src.nHeight, [&](int yFrom, int yTo) {
        for (int x = 0; x < src.nWidth; x += STRIP)
            pfnSmoothStrip(src, dst, x, yFrom, yTo);
    });
}
} // namespace filtering
