/*
 * Works on arrays of counts that belong to the caller and keeps nothing between calls. The
 * smoothers rewrite the array from a wider copy. The threshold search and the peak walk only read
 * it, from the lowest level up, and keep the first of equal results.
 */
#include "image/levels/Histogram.h"

#include <algorithm>

namespace
{
constexpr int LEVELS = 256;
}

void SmoothHistogram(std::int32_t *plHist)
{
    for (int nPass = 0; nPass < 10; ++nPass) {
        // Each pass reads this copy, so a level already smoothed does not leak into the next. The
        // weighted sums could overflow 32 bits.
        std::int64_t h[LEVELS];
        std::copy_n(plHist, LEVELS, h);
        // An end has one neighbour, so its weights add up to 3: 9 beside 3 gives 21 / 3 = 7.
        plHist[0] = std::int32_t((2 * h[0] + h[1]) / 3);
        for (int i = 1; i < LEVELS - 1; ++i)
            plHist[i] = std::int32_t((h[i - 1] + 2 * h[i] + h[i + 1]) >> 2);
        plHist[LEVELS - 1] = std::int32_t((h[LEVELS - 2] + 2 * h[LEVELS - 1]) / 3);
    }
}

void SmoothHistogram5(std::int32_t *plHist)
{
    // A lone 16 at level 0 becomes 6, 4, 1; the other 5 are lost in the padding.
    std::int64_t h[LEVELS + 4] = {}; // two empty levels on each side
    std::copy_n(plHist, LEVELS, h + 2);
    for (int i = 0; i < LEVELS; ++i)
        plHist[i] = std::int32_t((h[i] + 4 * h[i + 1] + 6 * h[i + 2] + 4 * h[i + 3] + h[i + 4]) >> 4);
}

int HistogramStatistics(const std::int32_t *plHist, double *pdLowerMean, double *pdUpperMean)
{
    const auto count = [=](int nLevel) { return std::uint64_t(std::uint32_t(plHist[nLevel])); };
    std::uint64_t ullPixels = 0, ullSum = 0;
    for (int i = 0; i < LEVELS; ++i) {
        ullPixels += count(i);
        ullSum += i * count(i);
    }
    const double dShare = 1.0 / double(ullPixels);
    std::uint64_t ullLower = 0, ullLowerSum = 0;
    double dBest = 0.0;
    int nThreshold = 0;
    for (int i = 0; i < LEVELS; ++i) {
        ullLower += count(i);
        ullLowerSum += i * count(i);
        if (ullLower == 0)
            continue;
        const std::uint64_t ullUpper = ullPixels - ullLower;
        // The upper mean would be a division by zero from here on.
        if (ullUpper == 0)
            break;
        const double dLowerMean = double(ullLowerSum) / double(ullLower);
        const double dUpperMean = double(ullSum - ullLowerSum) / double(ullUpper);
        const double dApart = dLowerMean - dUpperMean;
        // Two pixels at level 10 and two at 20 give 100 * 2 * 2 / 16 = 25 for each level from 10
        // to 19, and the strict test keeps 10.
        const double dVariance = dApart * dApart * double(ullLower) * (double(ullUpper) * dShare * dShare);
        if (dVariance > dBest) {
            dBest = dVariance;
            nThreshold = i;
            *pdLowerMean = dLowerMean;
            *pdUpperMean = dUpperMean;
        }
    }
    return nThreshold;
}

void FindHistogramPeaks(const std::int32_t *plHist, std::uint32_t *punPeaks, std::uint32_t *punCount,
                        std::uint32_t *punHighest, std::uint32_t unLevels)
{
    std::uint32_t unCount = 0, unTop = 0; // unTop: where the last rise ended
    std::int32_t lPrevious = 0, lHighest = 0;
    bool bRising = false;
    // Has to run before lPrevious moves on, while that is still the count of the top.
    const auto add = [&](std::uint32_t unLevel) {
        punPeaks[unCount++] = unLevel;
        if (punHighest && lPrevious > lHighest) {
            lHighest = lPrevious;
            *punHighest = unTop;
        }
    };
    for (std::uint32_t i = 0; i < unLevels; ++i) {
        if (plHist[i] > lPrevious) {
            unTop = i;
            bRising = true;
        } else if (plHist[i] < lPrevious && bRising) {
            // Counts 0, 5, 5, 5, 2 fall at i = 4 and give (1 + 4 - 1) >> 1 = 2.
            add((unTop + i - 1) >> 1);
            bRising = false;
        }
        lPrevious = plHist[i];
    }
    if (bRising) {
        unTop = unLevels - 1;
        add(unTop);
    }
    *punCount = unCount;
}

void AccumulateHistogram(const std::int32_t *plHist, std::int32_t lPixels, std::int32_t *plSum, std::int32_t *plTotal)
{
    for (int i = 0; i < LEVELS; ++i)
        plSum[i] += plHist[i];
    *plTotal += lPixels;
}
