// The threshold of one region of print, from the levels of its cells. Its first peak is print, the second paper; the
// threshold lies in the valley between them or at a set distance above the print. The result lies between 16 and 116,
// unless the histogram is too thin to read and the region keeps its cell value. Below, P0 and P1 are the first two
// peaks, V0 and V1 the valleys after them, and T is the sensitivity.
#include "bilevel/regions/Steps.h"

#include <algorithm>

namespace bilevel
{
namespace
{
constexpr int HIGHEST = 163; // what is brighter is paper
constexpr int MAX_PAIRS = 10;

struct RegionLevels {
    int h[256]; // smoothed histogram
    int nTop;   // its highest count
    int nPercent, nAverage;
    int nNoise = 1; // smaller bumps are no peaks

    int peak[MAX_PAIRS]{}, valley[MAX_PAIRS]{}; // the valley after each peak; 0: none
    int nPairs = 0;                             // one less when the last peak had no valley
    int nTallest = 0;
    int nDark = 0; // up to here there is next to nothing

    explicit RegionLevels(const std::uint32_t (&counts)[256]);
    void FindPeaks();

    // Whether the levels below nLevel hold nCount cells.
    bool AreBelow(int nCount, int nLevel) const
    {
        for (int i = 0; i < nLevel && nCount > 0; ++i)
            nCount -= h[i];
        return nCount <= 0;
    }
};

RegionLevels::RegionLevels(const std::uint32_t (&counts)[256])
{
    const auto count = [&](int i) { return int(counts[i]); };
    h[0] = count(1) + 2 * count(0);
    for (int i = 1; i < 255; ++i)
        h[i] = count(i - 1) + count(i) + count(i + 1);
    h[255] = h[254] + 2 * count(255);

    int nSum = 0, nLevels = 0;
    for (int i = 1; i <= HIGHEST; ++i) {
        nSum += h[i];
        nLevels += h[i] != 0;
    }
    nTop = *std::max_element(h, h + 255);
    nPercent = nSum / 100;
    nAverage = nLevels == 0 ? 2 : nSum / nLevels + 1;
}

void RegionLevels::FindPeaks()
{
    nNoise = std::max(std::min({nTop / 14, nAverage, 36, nPercent / 2}), 1);
    int nLeft = std::max(nPercent, nAverage + 1); // until the dark levels are over
    int k = 0, nFoot = 0;
    bool bDown = false; // from a peak, looking for its valley
    for (int i = 1; i <= HIGHEST && k < MAX_PAIRS; ++i) {
        if (nDark == 0) {
            nLeft -= h[i];
            if (nLeft < 0)
                nDark = i - 1;
        }
        int *const pLastValley = k > 0 ? &valley[k - 1] : nullptr;
        if (!bDown) {
            if (h[i] < nNoise || h[i] <= h[i + 1] || h[i] <= h[i + 2]) {
                if (pLastValley && h[i] < h[*pLastValley])
                    *pLastValley = i;
            } else if (!pLastValley || h[i] >= h[*pLastValley] + nNoise) {
                peak[k] = i;
                nFoot = std::min(nNoise, h[i] / 4);
                bDown = true;
            }
            continue;
        }
        const int nPeak = h[peak[k]];
        const bool bLow = (h[i] < h[i + 1] && h[i] < h[i + 2]) || h[i] == 0;
        if (!bLow || h[i + 1] > h[i + 2] || nDark == 0) {
            bDown = h[i] <= nPeak;
        } else if (nPeak < h[i] || (nPeak <= nFoot + h[i] && nPeak < h[i + 1])) {
            bDown = false;
        } else if (i > peak[k] + 3 && h[i] - 1 + nNoise <= nPeak) {
            bDown = false;
            if (pLastValley && peak[k] < *pLastValley + 3 && h[*pLastValley + 1] < h[*pLastValley - 1]) {
                *pLastValley = i;
                peak[k] = 0;
            } else {
                valley[k++] = i;
            }
        }
    }
    nPairs = k;
    if (k < MAX_PAIRS && peak[k] != 0) {
        peak[k] = 0;
        --nPairs;
    }
    for (int i = 1; i < nPairs; ++i)
        if (h[peak[i]] > h[peak[nTallest]])
            nTallest = i;
}

// What a threshold is chosen from.
struct Choice {
    const RegionLevels &levels;
    const int T, nHalf, nDouble; // sensitivity
    const int nLowest;           // value of the region's cells
    const int nBlank;            // cells of the blank region that belongs to it
    const int P0 = levels.peak[0], P1 = levels.peak[1], V0 = levels.valley[0], V1 = levels.valley[1];
    const int nDark = levels.nDark, nPairs = levels.nPairs;
    const bool bFirstTallest = levels.nTallest == 0;

    int OnePeak() const;
    int TwoPeaks() const;
    int TwoPeaksFarFromDark() const;
};

int Choice::OnePeak() const
{
    if (V0 == 0) {
        if (nBlank > 1)
            return 0;
        return P0 > nDouble + nLowest ? nLowest : std::min(std::max(nHalf + P0, nLowest), T);
    }
    if (nLowest == 127) {
        if (nDark + T < P0)
            return nDark;
        if (nBlank > 1)
            return nDark + 30 < V0 ? V0 : std::min(V0 + T, 126);
        return std::min(V0 + nHalf, 126);
    }
    if (P0 < 17)
        return P0 + nHalf;
    if (nDark + T >= P0 && nDark > 16) {
        const int nAbove = nHalf + nDark;
        if (nBlank <= 1)
            return nAbove < P0 ? std::min(V0, nLowest) : V0;
        if (nAbove > P0)
            return nPairs == 1 ? P0 + T : std::max(V0, std::min(nDouble + V0, nLowest));
        return levels.AreBelow(8 * levels.nNoise, P0) ? std::min(V0, nLowest) : V0;
    }
    const int nAbove = nDouble + nDark;
    if (nAbove <= P0)
        return nDark;
    if (nLowest < P0 && nDark <= 16 && nDark + T < nLowest)
        return nHalf + nDark > P0 ? std::min(V0, T + P0) : nDark + T;
    if (nAbove <= nLowest && nLowest > P0 && nLowest < V0)
        return nDark + T;
    return std::min({nLowest, V0, P0 + T});
}

int Choice::TwoPeaksFarFromDark() const
{
    const int nMiddle = (P0 + P1) / 2, nAbovePeak = std::min(P0 + nDouble, V0);
    if (nMiddle > nLowest) {
        if (nBlank <= levels.nNoise && P0 <= nLowest) {
            if (levels.h[V0] == 0 && nLowest < 20)
                return V1;
            return T + nDark < P0 ? nDark : V0;
        }
        const bool bFew = !levels.AreBelow(4 * levels.nPercent, nLowest);
        return bFew && (nDark + T > P0 || nLowest + T > P0) ? nAbovePeak : std::min(nLowest, nAbovePeak);
    }
    if (nBlank >= levels.nNoise && T + V0 > nLowest && nLowest != 127) {
        if (nDouble + P1 < nLowest)
            return P1 + T;
        return levels.AreBelow(8 * levels.nPercent, P0) ? std::min(nLowest, nAbovePeak) : nAbovePeak;
    }
    if (nLowest == 127)
        return bFirstTallest && nPairs > 2 ? nMiddle : std::min(V0, nLowest);
    if (nPairs > 2)
        return V0;
    if (nDark >= V0 || (nDouble + nDark <= V0 && nDark + T < P0))
        return nDark + T;
    if (nLowest < T + 46 && nLowest > P1 && nHalf / 2 + nHalf + P0 > P1)
        return std::min(T + P1, nLowest);
    return V0;
}

int Choice::TwoPeaks() const
{
    if ((!bFirstTallest || nPairs > 2) && nDark + nHalf <= P0 && nDark > 16)
        return TwoPeaksFarFromDark();
    if ((nDark <= 16 || P0 <= 16) && (!bFirstTallest || (nDark <= 16 && (P0 <= 16 || nLowest <= 16)))) {
        const bool bClose = nPairs == 2 && P1 < P0 + T && V1 < P1 + T && V0 < P0 + nHalf;
        return bClose && levels.h[P0] > 2 * levels.h[P1] ? std::max(V1, nDark + T) : std::min(nDark + T, V0);
    }
    const int nWide = T - T / 4;
    if ((bFirstTallest || P1 - P0 < nWide) && nDark + T >= P0 && V0 - P0 < nWide)
        return std::min({V1, std::max(nLowest, V0), V0 + T});
    return nDark <= 16 && nLowest < P0 && bFirstTallest ? std::min(nDark + T, nLowest) : V0;
}
} // namespace

std::uint8_t PrintThreshold(const std::uint32_t (&counts)[256], int nCells, int nLowest, int nBlankCells,
                            const ThresholdContext &context)
{
    RegionLevels levels(counts);
    if (levels.nAverage < 4 && nCells > 144)
        return std::uint8_t(nLowest);
    levels.FindPeaks();
    const Choice choice{levels,  context.nSensitivity, context.nSensitivityHalf, context.nSensitivityDouble,
                        nLowest, nBlankCells};
    return std::uint8_t(std::clamp(levels.peak[1] == 0 ? choice.OnePeak() : choice.TwoPeaks(), 16, 116));
}
} // namespace bilevel
