// Peaks and valleys of a page's gray histogram.
#include "bilevel/blocks/PaperArea.h"

#include <algorithm>

namespace bilevel
{
namespace
{
constexpr int NONE = 256;

struct PeakSearch {
    const std::uint32_t (&hist)[PEAK_HISTOGRAM];
    const std::uint32_t unNoise;
    std::uint8_t byValley; // the deepest level on the way up
    std::uint32_t unLimit; // a count from here on can be a peak

    int Climb(int nLevel);
    bool Descend(int nFrom, std::uint32_t unTop, std::uint32_t unTolerance, int *pnEnd) const;
};

// Walks up to the next level that stands out.
int PeakSearch::Climb(int nLevel)
{
    const std::uint32_t unFloor = hist[byValley] > 2 * unNoise ? hist[byValley] - 2 * unNoise : 0;
    for (; nLevel < NONE; ++nLevel) {
        const std::uint32_t unCount = hist[nLevel];
        if (unCount >= unLimit) {
            if (hist[nLevel + 1] < unCount && hist[nLevel + 2] < unCount && hist[nLevel + 1] != 0)
                break;
        } else if (unCount < unFloor) {
            byValley = std::uint8_t(nLevel);
            unLimit = unCount + 2 * unNoise;
        }
    }
    return nLevel;
}

// Walks from a peak to the valley after it. False: it goes up again before it is deep enough, from *pnEnd on.
bool PeakSearch::Descend(int nFrom, std::uint32_t unTop, std::uint32_t unTolerance, int *pnEnd) const
{
    for (int i = nFrom + 1; i < NONE; ++i) {
        const std::uint32_t unCount = hist[i];
        const bool bLowest = unCount == 0 || (unCount < hist[i + 1] && unCount < hist[i + 2]);
        if (bLowest || hist[nFrom] < unCount) {
            *pnEnd = i;
            return bLowest && unCount + unTolerance <= unTop;
        }
    }
    *pnEnd = NONE;
    return true;
}
} // namespace

void FindHistogramPeak(const std::uint32_t (&hist)[PEAK_HISTOGRAM], std::int32_t *pnPeak, std::int32_t *pnValley,
                       std::uint8_t byValley, std::int32_t nStart, std::uint32_t unLimit, std::uint32_t unNoise)
{
    if (nStart < byValley)
        nStart = byValley + 1;
    *pnPeak = *pnValley = NONE;
    if (nStart >= NONE)
        return;

    PeakSearch search{hist, unNoise, byValley, unLimit};
    int nPeak = nStart, nValley = nStart, i = nStart;
    while (true) {
        i = search.Climb(i);
        if (hist[nPeak] < hist[i] || i == NONE)
            nPeak = i;
        const std::uint32_t unTolerance = std::min(hist[nPeak] / 4, unNoise / 2);
        if (i == NONE && hist[nStart] < hist[nStart + 1]) { // nothing stands out, but it does rise at the start
            nStart += 2;
            i = nStart;
        }
        if (!search.Descend(i, hist[nPeak], unTolerance, &nValley)) {
            i = nValley;
            continue;
        }
        if (nValley - nPeak > 2 || hist[nValley + 1] + unTolerance <= hist[nPeak])
            break;
        // A notch in the peak: on from behind it.
        const std::uint32_t unDeep = hist[nValley], unNext = hist[nValley + 1];
        search.unLimit = unDeep > unNoise ? unDeep / 2 : std::max(std::min((unNext + unDeep) / 2, 2 * unDeep), unNoise);
        i = nValley + 1;
    }
    *pnPeak = nPeak;
    *pnValley = nValley;
}
} // namespace bilevel
