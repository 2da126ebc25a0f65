// Peaks of a histogram and their widths. The histogram is walked once, and a level is a peak when enough lower ones
// follow it. A peak reaches to where the counts fall below a share of the total.
#include "image/levels/ProfilePeaks.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>

namespace
{
constexpr int LEVELS = 256;

struct Peak {
    int nLevel = 0;
    std::int32_t lCount = 0;
};

// The peaks that stand out, by level, and the highest of all. That is level 0 where none is higher.
struct MainPeaks {
    Peak peaks[LEVELS / 10];
    int nPeaks = 0;
    Peak highest;

    const Peak *begin() const { return peaks; }
    const Peak *end() const { return peaks + nPeaks; }
};

// A level stands out once ten levels after it have been lower, in a row or not, before any has been higher.
MainPeaks FindMainPeaks(const std::int32_t *plHist)
{
    MainPeaks found;
    found.highest = {0, plHist[0]};
    Peak candidate = found.highest;
    int nLower = 0;
    bool bRisen = false, bPassed = false;
    for (int i = 0; i < LEVELS; ++i) {
        if (bPassed && plHist[i] > plHist[i - 1] && candidate.lCount > plHist[i - 1]) { // up again after a peak
            candidate = {i, plHist[i]};
            bRisen = true;
            bPassed = false;
        } else if (plHist[i] > candidate.lCount) {
            candidate = {i, plHist[i]};
            bRisen = true;
        } else if (bRisen && plHist[i] < candidate.lCount && ++nLower == 10) {
            found.peaks[found.nPeaks++] = candidate;
            if (candidate.lCount > found.highest.lCount)
                found.highest = candidate;
            candidate.lCount = plHist[i];
            nLower = 0;
            bRisen = false;
            bPassed = true;
        }
    }
    return found;
}

// Levels to the first that is lower than the peak and lower than lLow, or to the end. The left side counts one more.
int ReachRight(const std::int32_t *plHist, const Peak &peak, std::int32_t lLow)
{
    int i = peak.nLevel + 1;
    while (i < LEVELS && plHist[i] >= std::min(peak.lCount, lLow))
        ++i;
    return std::min(i, LEVELS - 1) - peak.nLevel;
}

int ReachLeft(const std::int32_t *plHist, const Peak &peak, std::int32_t lLow)
{
    if (peak.nLevel == 0)
        return 0;
    int i = peak.nLevel - 1;
    while (i > 0 && plHist[i] >= std::min(peak.lCount, lLow))
        --i;
    return peak.nLevel - i + 1;
}

// Beyond its ends a histogram is empty.
std::int32_t CountAt(const std::int32_t *plHist, int nLevel)
{
    return nLevel >= 0 && nLevel < LEVELS ? plHist[nLevel] : 0;
}

// Levels from the peak, by nStep, to the first that is lower than the peak and than lLow; 0 when there is none. From
// nOther on the side is that of another peak.
int SideWidth(const std::int32_t *plHist, const Peak &peak, int nStep, std::int32_t lLow, int nOther)
{
    constexpr int MERGED = 100;
    for (int k = 1; k < LEVELS; ++k) {
        const int nLevel = peak.nLevel + k * nStep;
        if ((nLevel - nOther) * nStep > 0)
            return MERGED;
        if (CountAt(plHist, nLevel) < std::min(peak.lCount, lLow))
            return nStep < 0 ? k + 1 : k;
    }
    return 0;
}

// The highest of the levels from nFrom to nTo that tops the six on either side of it and stays below lBelow.
Peak LocalPeak(const std::int32_t *plHist, int nFrom, int nTo, std::int32_t lBelow)
{
    Peak best;
    for (int i = nFrom, nStep = nFrom < nTo ? 1 : -1; i != nTo + nStep; i += nStep) {
        bool bTop = plHist[i] > best.lCount && plHist[i] < lBelow;
        for (int k = 1; k <= 6; ++k)
            bTop = bTop && plHist[i] > CountAt(plHist, i - k) && plHist[i] > CountAt(plHist, i + k);
        if (bTop)
            best = {i, plHist[i]};
    }
    return best;
}
} // namespace

void FindProfilePeaks(const std::int32_t *plHist, std::int32_t lTotal, std::uint32_t *punSymmetric,
                      std::uint32_t *punRight, std::uint32_t *punLeft)
{
    const std::int32_t lLow = std::int32_t(lTotal * 0.0027);
    const Peak peak = FindMainPeaks(plHist).highest;
    *punRight = std::uint32_t(ReachRight(plHist, peak, lLow));
    if (peak.nLevel > 0)
        *punLeft = std::uint32_t(ReachLeft(plHist, peak, lLow));
    *punSymmetric = std::abs(std::int64_t(*punRight) - std::int64_t(*punLeft)) <= 6;
}

void MeasureTwoPeakWidths(const std::int32_t *plHist, std::int32_t lTotal, std::int32_t lFirstLevel,
                          std::int32_t lFirstCount, std::int32_t lSecondLevel, std::int32_t lSecondCount,
                          std::int32_t *plFirstWidth, std::int32_t *plSecondWidth)
{
    const std::int32_t lLow = std::int32_t(lTotal * 0.0025);
    const Peak first{lFirstLevel, lFirstCount}, second{lSecondLevel, lSecondCount};
    int nFirst = 0, nSecond = 0;
    if (first.nLevel != 0) { // this one ends at lLow itself, the second only below it
        const int nLeft = SideWidth(plHist, first, -1, lLow + 1, -LEVELS);
        const int nRight = SideWidth(plHist, first, 1, lLow + 1, second.nLevel);
        if (nLeft == 0 || nRight == 0)
            return;
        nFirst = nLeft + nRight;
    }
    if (second.nLevel != 0) {
        const int nLeft = SideWidth(plHist, second, -1, lLow, first.nLevel);
        const int nRight = SideWidth(plHist, second, 1, lLow, 2 * LEVELS);
        if (nLeft == 0 || nRight == 0)
            return;
        nSecond = nLeft + nRight;
    }
    *plFirstWidth = nFirst;
    *plSecondWidth = nSecond;
}

void DetectTwoPeakHistogram(const std::int32_t *plHist, std::int32_t lTotal, std::uint32_t *punTwoPeaks)
{
    const MainPeaks found = FindMainPeaks(plHist);
    const Peak first = found.highest;
    Peak second;
    for (const Peak &peak : found)
        if (peak.nLevel != first.nLevel && peak.lCount > second.lCount)
            second = peak;

    const std::int32_t lMinor = std::int32_t(first.lCount * 0.15);
    const bool bSecond = second.lCount > lMinor;
    const bool bThird = bSecond && found.nPeaks >= 3 && std::any_of(found.begin(), found.end(), [&](const Peak &peak) {
                            return (peak.lCount > second.lCount / 2 || peak.lCount > lMinor) &&
                                   std::abs(peak.nLevel - first.nLevel) > 20 &&
                                   std::abs(peak.nLevel - second.nLevel) > 20;
                        });
    const bool bMidGray = first.nLevel >= 46 && first.nLevel <= 139;
    const bool bHeights = bMidGray ? bSecond : second.lCount < first.lCount / 2.0;

    const std::int32_t lLow = std::max(1, std::int32_t(lTotal * 0.0037));
    const int nRight1 = ReachRight(plHist, first, lLow), nLeft1 = ReachLeft(plHist, first, lLow);
    const int nRight2 = second.lCount > 0 ? ReachRight(plHist, second, lLow) : 0;
    const int nLeft2 = ReachLeft(plHist, second, lLow);
    const int nWidth1 = nLeft1 + nRight1, nWidth2 = nLeft2 + nRight2;
    const bool bNarrow = nWidth1 < 52 && nWidth2 < 52 && nWidth2 - 10 < nWidth1;
    const bool bEven = std::abs(nRight1 - nLeft1) < 25 && std::abs(nRight2 - nLeft2) < 25;
    *punTwoPeaks = bHeights && bNarrow && bEven && !bThird;
}

void RegionHistogramPeaks(const ConstPage &rect, std::int32_t *plHist, std::int32_t *plPixels,
                          std::int32_t *plDarkLevel, std::int32_t *plDarkCount, std::int32_t *plBrightLevel,
                          std::int32_t *plBrightCount)
{
    constexpr int LAST_DARK = 128;
    Peak dark, bright;
    for (int y = 0; y < rect.nHeight; ++y) {
        const std::uint8_t *const pRow = rect.Row(y);
        for (int x = 0; x < rect.nWidth; ++x) {
            const int nLevel = pRow[x];
            const std::int32_t lCount = ++plHist[nLevel];
            Peak &peak = nLevel <= LAST_DARK ? dark : bright;
            if (lCount >= peak.lCount)
                peak = {nLevel, lCount};
        }
        *plPixels += std::max(rect.nWidth, 0);
    }
    if (bright.lCount == 0)
        bright = LocalPeak(plHist, 122, 6, dark.lCount);
    if (dark.lCount == 0)
        dark = LocalPeak(plHist, 122, LEVELS - 1, bright.lCount);
    *plDarkLevel = dark.nLevel;
    *plDarkCount = dark.lCount;
    *plBrightLevel = bright.nLevel;
    *plBrightCount = bright.lCount;
}
