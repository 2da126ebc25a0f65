// A page needs colour when enough pixels stand out from its paper and lie together. A pixel beside dark print does not
// count, which keeps the coloured fringes of black letters out, and one in a patch scores far more than one alone.
//
// The paper's colour comes from the page's histograms (PaperColor.cpp). Tinted paper is itself colour unless the caller
// sets AUTOCOLOR_BACKGROUND. Real colour within one column or two rows of dark print is taken for a fringe too.
#include "analysis/kind/AutoColor.h"

#include "analysis/kind/PaperColor.h"
#include "base/ProductData.h"
#include "base/Threads.h"
#include "image/DebugImage.h"
#include "platform/Vectors.h"

#include <cstdlib>
#include <cstring>

using namespace pagekind;

namespace
{
constexpr int REACH = 2;        // rows above and below a pixel that have a say in whether it counts
constexpr int STRIP_ROWS = 128; // rows tested at a time: most colour pages are decided long before their end

int EffectiveThreshold(int nAsked)
{
    if (nAsked >= 1 && nAsked <= 99)
        return nAsked;
    ProductRecord product = ProductData();
    if (product.acVendor[0] == 0) // before the library has started it is all 0, and every page would have colour
        SetProductDataDefaults(&product);
    return std::min<int>(product.byColorThreshold, 117);
}

// What a pixel must exceed to stand out.
struct ColorLimits {
    int nPaperHue, nHueTolerance;
    int nFloor; // of saturation and value, for hues other than the paper's
    int nLowerSaturation, nUpperSaturation;
    int nLowerValue, nUpperValue;
};

bool IsLightAndNeutral(const Hsv &paper)
{
    return (paper.nValue >= 70 && paper.nSaturation <= 6) || (paper.nValue >= 80 && paper.nSaturation < 10);
}

ColorLimits LimitsFor(const Hsv &paper, int nThreshold, bool bBackgroundAware)
{
    const int nFloor = std::max(nThreshold - 12, 10);
    if (!bBackgroundAware || IsLightAndNeutral(paper)) {
        const int nLower = std::max(nThreshold - (paper.nValue > 60 ? 22 : 17), 10);
        const int nUpper = std::min(nThreshold + 13, 100);
        return {paper.nHue, 0, nFloor, nLower, nUpper, nLower, nUpper};
    }
    const int nSaturation = std::max(paper.nSaturation, 15), nValue = std::max(paper.nValue, 20);
    const int nMargin = nThreshold / 2;
    return {.nPaperHue = paper.nHue,
            .nHueTolerance = std::max(nThreshold - 17, 5),
            .nFloor = nFloor,
            .nLowerSaturation = std::clamp(nSaturation - nMargin, 15, 100),
            .nUpperSaturation = std::clamp(nSaturation + nMargin, 16, 100),
            .nLowerValue = std::clamp(nValue - nMargin, 15, 100),
            .nUpperValue = std::clamp(nValue + nMargin, 16, 100)};
}

// What the test says of a pixel.
constexpr std::uint8_t STANDS_OUT = 1;
constexpr std::uint8_t GOOD_NEIGHBOUR = 2; // light, or standing out too; for that, hues do not wrap round at 360

VECTOR_FORMS void TestRow(std::uint8_t *pVerdicts, const std::uint8_t *pRGB, int nWidth, const ColorLimits limits)
{
    constexpr int LIGHT_ABOVE = 70;
#pragma omp simd
    for (int x = 0; x < nWidth; ++x) {
        const auto [nHue, nSaturation, nValue] = PercentHsv(pRGB[3 * x], pRGB[3 * x + 1], pRGB[3 * x + 2]);
        const bool bBright = (nValue > limits.nUpperValue) & (nSaturation > limits.nLowerSaturation);
        const bool bDeep = (nSaturation > limits.nUpperSaturation) & (nValue > limits.nLowerValue);
        const bool bAboveFloor = (nSaturation > limits.nFloor) & (nValue > limits.nFloor);
        const int nApart = std::abs(limits.nPaperHue - nHue);
        const bool bNear = nApart <= limits.nHueTolerance,
                   bNearWrapped = bNear | (360 - nApart <= limits.nHueTolerance);
        const bool bStandsOut = bBright | (bNearWrapped & bDeep) | (!bNearWrapped & bAboveFloor);
        const bool bGoodNeighbour = (nValue > LIGHT_ABOVE) | bBright | (bNear & bDeep) | (!bNear & bAboveFloor);
        pVerdicts[x] = std::uint8_t(bStandsOut * STANDS_OUT + bGoodNeighbour * GOOD_NEIGHBOUR);
    }
}

// Non-zero for a pixel that stands out among six good neighbours.
inline std::uint8_t Counts(const std::uint8_t *pVerdict, std::ptrdiff_t nLine)
{
    const std::uint8_t byAround =
        pVerdict[-2 * nLine] & pVerdict[-nLine] & pVerdict[nLine] & pVerdict[2 * nLine] & pVerdict[-1] & pVerdict[1];
    return *pVerdict & STANDS_OUT & byAround / GOOD_NEIGHBOUR;
}

VECTOR_FORMS bool AnyCounts(const std::uint8_t *pVerdicts, int nWidth)
{
    std::uint8_t byAny = 0;
#pragma omp simd reduction(| : byAny)
    for (int x = 1; x < nWidth - 1; ++x)
        byAny |= Counts(pVerdicts + x, nWidth);
    return byAny != 0;
}

// Returns the score of a row. The weight of a pixel that counts is 1, plus the weight of its left neighbour, plus half
// that of the pixel above; weights of 2 and more add to the score. On entry pWeights holds the weights of the row
// above. pMarked is null, or a row in which the pixels that score turn green.
std::uint64_t ScoreRow(std::uint16_t *pWeights, const std::uint8_t *pVerdicts, int nWidth, std::uint8_t *pMarked)
{
    constexpr std::uint8_t GREEN[] = {0, 255, 0};
    if (!AnyCounts(pVerdicts, nWidth)) {
        std::fill_n(pWeights, nWidth, 0);
        return 0;
    }
    std::uint64_t ullScore = 0;
    for (int x = 1; x < nWidth - 1; ++x) {
        pWeights[x] = Counts(pVerdicts + x, nWidth) ? std::uint16_t(pWeights[x] / 2 + 1 + pWeights[x - 1]) : 0;
        if (pWeights[x] <= 1)
            continue;
        ullScore += pWeights[x];
        if (pMarked)
            std::memcpy(pMarked + 3 * x, GREEN, sizeof GREEN);
    }
    return ullScore;
}

Outcome SearchColor(const ConstPage &rgb, int nThreshold, bool bBackgroundAware, const Page &marked)
{
    const int nWidth = rgb.nWidth, yEnd = rgb.nHeight - REACH;
    if (nWidth < 3 || yEnd <= REACH)
        return {0, SS_BWPAGE};
    const PageBuffer verdicts = MakePage(nWidth, std::min(STRIP_ROWS + 2 * REACH, rgb.nHeight));
    const Buffer<std::uint16_t> weights = MakeBuffer<std::uint16_t>(nWidth, ZERO_FILLED);
    if (!verdicts || !weights)
        return NO_MEMORY;

    const ColorLimits limits = LimitsFor(AutoColorHSVHistograms(rgb), nThreshold, bBackgroundAware);
    const auto ullEnough = std::min<std::uint64_t>(std::uint64_t(nWidth) * rgb.nHeight / 4, 64 * nThreshold);
    std::uint64_t ullScore = 0;
    for (int yStrip = REACH; yStrip < yEnd; yStrip += STRIP_ROWS) {
        const int nRows = std::min(STRIP_ROWS, yEnd - yStrip);
        ForRows(nRows + 2 * REACH,
                [&](int i) { TestRow(verdicts.Row(i), rgb.Row(yStrip - REACH + i), nWidth, limits); });
        for (int i = 0; i < nRows; ++i) {
            ullScore +=
                ScoreRow(weights.get(), verdicts.Row(REACH + i), nWidth, marked ? marked.Row(yStrip + i) : nullptr);
            if (ullScore >= ullEnough)
                return {0, SS_COLORPAGE};
        }
    }
    return {0, SS_BWPAGE};
}
} // namespace

Outcome AutoColor(const ConstPage &rgb, const NIDATA &ni)
{
    const NIOUTIMAGE &out = ni.OutImage;
    QM_LOG(AUTOCOLOR_LINE, "AutoColor In - colorthreshold=%d, pNi->OutImage.OutMode=%X\n", out.ACThreshold,
           out.OutMode);
    SaveDebugImage(0, rgb, ResolutionOf(ni), "autocolor_in.tif");
    const PageBuffer marked = DebugLevel & DEBUG_IMAGES ? CopyOfPage(rgb) : PageBuffer();
    const Outcome verdict =
        SearchColor(rgb, EffectiveThreshold(out.ACThreshold), out.OutMode & AUTOCOLOR_BACKGROUND, marked);
    if (verdict.Failed())
        QM_LOG(AUTOCOLOR_LINE, "AutoColor out - Allocate Failed\n");
    else if (marked)
        SaveDebugImage(0, marked, ResolutionOf(ni), "autocolor_out.tif");
    return verdict;
}
