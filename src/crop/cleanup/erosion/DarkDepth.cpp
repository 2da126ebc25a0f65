// How far a shadow or the backing reaches into the page at one position: dark, even and without colour. The pixels are
// walked inwards from the edge until one is coloured, or light for longer than a thin line.
#include "crop/cleanup/erosion/SideErosion.h"

namespace crop
{
namespace
{
constexpr int NEVER_DARK_FROM = 192;
constexpr int DARK_MARGIN = 8;   // levels above the darkest paper that may still be shadow
constexpr int LARGEST_STEP = 28; // within a shadow

// Judged with the two neighbours along the side, since single dark pixels have much colour noise.
bool IsColored(const SideErosion &side, int i, int k, int nLevel)
{
    const PixelChroma before = ChromaOfPixel(side.view.ColorAt(std::max(i - 1, 0), k));
    const PixelChroma own = ChromaOfPixel(side.view.ColorAt(i, k));
    const PixelChroma after = ChromaOfPixel(side.view.ColorAt(std::min(i + 1, side.view.nLength - 1), k));
    const auto weighed = [](int nBefore, int nOwn, int nAfter) { return (nBefore + 2 * nOwn + nAfter) >> 2; };
    const int nMeanSize = weighed(std::abs(before.nBlue), std::abs(own.nBlue), std::abs(after.nBlue)) +
                          weighed(std::abs(before.nRed), std::abs(own.nRed), std::abs(after.nRed));
    const PixelChroma mean{weighed(before.nBlue, own.nBlue, after.nBlue), weighed(before.nRed, own.nRed, after.nRed)};
    const int nSize = std::max(nMeanSize, mean.Sum());

    const ChromaLimits limits = ChromaLimitsAt(nLevel, side.bStrong);
    const bool bTinted =
        std::abs(mean.nBlue) >= (limits.nSingle + 1) / 2 || std::abs(mean.nRed) >= rd(limits.nSingle * 0.65);
    if (bTinted && nSize >= rd(limits.nSum * 0.65))
        return true;
    if (nLevel < DEEP_DARK_BELOW)
        return std::max({before.Greater(), own.Greater(), after.Greater()}) >= limits.nSingle;
    return nSize >= limits.nSum || mean.Greater() >= limits.nSingle;
}

bool IsPaperBehind(const SideErosion &side, int i, int k, int nCount)
{
    for (int n = 1; n <= nCount; ++n)
        if (LevelAt(side.view, i, k + n) < side.nThreshold)
            return false;
    return true;
}
} // namespace

int MeasureDarkDepth(const SideErosion &side, int i, int nLimit)
{
    const int nAhead = side.Inward(0.01);
    // One thin light line may lie in a border: the lit edge of the paper, or the fibres of a tear.
    const int nLightLine = side.bStrong ? 2 * std::max(side.Inward(0.008), 1) + 1 : nAhead;
    const int nDeepest = nLimit + (side.bStrong ? nLightLine : side.Inward(0.12));
    const int nReadable = side.view.nDepth - nAhead - nLightLine - (side.bStrong ? 0 : 1);
    const auto depthAt = [&](int k) { return k > 0 ? std::min(nAhead + k, side.view.nDepth) : 0; };

    int nLightFrom = -1, nStepsToLight = 0;
    bool bAfterDark = false;
    for (int k = 0; k < std::min(nDeepest, nReadable); ++k) {
        const int nLevel = LevelAt(side.view, i, k), nLevelAhead = LevelAt(side.view, i, k + nAhead);
        const bool bDark = nLevel < NEVER_DARK_FROM && std::min(nLevel, nLevelAhead) < side.nThreshold + DARK_MARGIN &&
                           std::abs(nLevelAhead - nLevel) < LARGEST_STEP;
        if (bDark) {
            if (side.view.IsColor() && IsColored(side, i, k, nLevel))
                return depthAt(k);
        } else {
            if (bAfterDark || nLightFrom < 0)
                nLightFrom = k;
            nStepsToLight += bAfterDark;
            if (k - nLightFrom > nLightLine || nStepsToLight > 1 || IsPaperBehind(side, i, k, nLightLine))
                return depthAt(k);
        }
        bAfterDark = bDark;
    }
    return depthAt(nDeepest);
}
} // namespace crop
