/*
 * Counts samples by level and reads the peak of one colour out of a narrow band of those counts.
 * Bands of rows are counted in tables of their own and then added atomically to one total. For the
 * pairs, bgpGetHistogram_2D comes first; bgpGetCOIInfo2D then sums a band of its tables, blurs it
 * and looks for the peak with lowered limits.
 */
#include "color/detection/Histograms.h"

#include "base/Threads.h"

#include <algorithm>
#include <cstring>

namespace bgp
{
namespace
{
// memchr jumps to the next run of byMark and the inner loop counts that run to its end. At the end
// of the row the search covers 0 bytes, finds nothing and stops the loop.
void CountRow(const PlaneTriple &planes, const ConstPage &mask, int y, std::uint8_t byMark, ChannelCounts *pEvenAndOdd)
{
    const std::uint8_t *pFirst = planes[0].Row(y), *pSecond = planes[1].Row(y), *pThird = planes[2].Row(y);
    const std::uint8_t *pMask = mask.Row(y);
    const int nWidth = mask.nWidth;
    int x = 0;
    while (const void *pRun = std::memchr(pMask + x, byMark, nWidth - x))
        for (x = int(static_cast<const std::uint8_t *>(pRun) - pMask); x < nWidth && pMask[x] == byMark; ++x) {
            ChannelCounts &counts = pEvenAndOdd[x & 1];
            ++counts[0][pFirst[x]];
            ++counts[1][pSecond[x]];
            ++counts[2][pThird[x]];
        }
}

// Both tables have C1 as first index, so the band of L and C2 runs over the first index and that
// of C1 over the second. Partners off the scale are cut: 3 with a band of 8 sums 0 to 11.
LevelHistogram CountsInBand(const PairCounts &pairs, int k, int nFrom, int nTo)
{
    const PairCounts::Table &table = k == LCC_L ? pairs.withL : pairs.withC2;
    LevelHistogram counts = {};
    for (int nPartner = std::max(nFrom, 0); nPartner <= std::min(nTo, LEVEL_COUNT - 1); ++nPartner)
        for (int nLevel = 0; nLevel < LEVEL_COUNT; ++nLevel)
            counts[nLevel] += k == LCC_C1 ? table[nLevel][nPartner] : table[nPartner][nLevel];
    return counts;
}

// A band holds only a part of a colour's samples, so the limits for its peaks are lowered to 60 %.
std::int64_t ShareInBand(std::int64_t llCount)
{
    // The 0.5 rounds to the nearest count, so a smallest area of 1 stays 1.
    return std::int64_t(float(llCount) * 0.6f + 0.5f);
}
} // namespace

ChannelCounts bgpGetImageHistogram(const PlaneTriple &planes, const ConstPage &mask, std::uint8_t byMark)
{
    const LogScope scope(LOG_COM, LOG_HERE, MESSAGES);
    ChannelCounts total = {};
    ForBands(mask.nHeight, [&](int yFrom, int yTo) {
        ChannelCounts counts[2] = {}; // neighbours are mostly equal, and would wait for each other in one table
        for (int y = yFrom; y < yTo; ++y)
            CountRow(planes, mask, y, byMark, counts);
        for (int k = 0; k < 3; ++k) {
            std::ranges::transform(counts[0][k], counts[1][k], counts[0][k].begin(), std::plus());
            AddBandCounts(total[k], counts[0][k]);
        }
    });
    return total;
}

ChannelCounts BlurChannels(const ChannelCounts &counts, const Triple &radii)
{
    return {bgpGaussianBlur(counts[0], radii[0]), bgpGaussianBlur(counts[1], radii[1]),
            bgpGaussianBlur(counts[2], radii[2])};
}

Buffer<PairCounts> bgpGetHistogram_2D(const ColorPlanes &planes)
{
    LogScope scope(LOG_COM, LOG_HERE, MESSAGES);
    Buffer<PairCounts> pairs = MakeBufferRetry<PairCounts>(1, ZERO_FILLED);
    if (!pairs) {
        LogNoMemory(LOG_HERE, sizeof(PairCounts));
        scope.Out(MSG_LOWMEMORY);
        return pairs;
    }
    const std::uint64_t unSamples = planes.map.Extent();
    // Each call fills a table of its own, so the plain increments cannot collide when both run at
    // once.
    ForRows(2, [&](int nTable) {
        PairCounts::Table &table = nTable == 0 ? pairs[0].withL : pairs[0].withC2;
        const std::uint8_t *pMap = planes.map.pPixels, *pC1 = planes.lcc[LCC_C1].pPixels;
        const std::uint8_t *pOther = planes.lcc[nTable == 0 ? LCC_L : LCC_C2].pPixels;
        for (std::uint64_t i = 0; i < unSamples; ++i)
            if (pMap[i] == MASK_IN)
                ++table[pC1[i]][pOther[i]];
    });
    return pairs;
}

std::optional<LevelPeak> bgpGetCOIInfo2D(const PairCounts &pairs, const Triple &lcc, int k, int nBand,
                                         const PeakRule &rule)
{
    const LogScope scope(LOG_COM, LOG_HERE, MESSAGES);
    constexpr Triple BLUR_RADII = {5, 2, 2};
    const int nPartner = lcc[PartnerChannel(k)];
    const LevelHistogram counts =
        bgpGaussianBlur(CountsInBand(pairs, k, nPartner - nBand, nPartner + nBand), BLUR_RADII[k]);
    const PeakRule inBand = {ShareInBand(rule.llPeakHeight), ShareInBand(rule.llFootHeight),
                             ShareInBand(rule.llSmallestArea)};
    // Without enough samples at the colour's own level, a peak nearby is not taken for it.
    if (counts[lcc[k]] < inBand.llFootHeight)
        return {};
    std::optional<LevelPeak> peak = PeakAround(counts, inBand, lcc[k]);
    if (peak) {
        // The valleys stay where they are while the level moves. A peak at 100 with 10 below and
        // 12 above, seen from 103, gets 13 and 9.
        peak->nBelow += lcc[k] - peak->nLevel;
        peak->nAbove -= lcc[k] - peak->nLevel;
        peak->nLevel = lcc[k];
    }
    return peak;
}
} // namespace bgp
