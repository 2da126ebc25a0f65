// The threshold between paper and a dark border, and whether the page is plain enough for one threshold to work. Unless
// the caller gives it, the threshold comes from the page's main colour (in adaptive mode), else from the level that
// separates print from paper, else it is USUAL_THRESHOLD.
#include "crop/cleanup/erosion/PageSurvey.h"

#include "color/ColorDetection.h"
#include "color/DocumentThreshold.h"
#include "crop/cleanup/EdgeView.h"
#include "image/scale/ScaleRGB.h"

#include <cmath>
#include <optional>

namespace crop
{
namespace
{
constexpr char EROSION[] = "cdcErodeDarkBorder"; // in the log

// InBounds holds every threshold that SurveyPage returns between 24 and 192, also one the caller
// gave: with a factor of 1, a given 255 comes out as 192.
constexpr int USUAL_THRESHOLD = 104, LOWEST_THRESHOLD = 24, HIGHEST_THRESHOLD = 192;
constexpr int BRIGHT_FROM = 192, DARK_BELOW = 96, BLACK_BELOW = 64;
constexpr int COLOR_DPI = 50, MOST_COLORS = 10;

// Sizes are judged in inches. The class decides whether a page is refused, how wide a margin
// InteriorOf drops, and how strict IsMixed is.
enum class SizeClass { CARD, SMALL, LARGE };

SizeClass SizeClassOf(const ConstPage &page, Resolution resolution)
{
    // Both sides and the area count: 3.4 x 3.4 inches (11.6) is a card, but a 2 x 5 slip is SMALL
    // because one side reaches 4. Likewise 6 x 6 (36) is still SMALL, while 6 x 7 (42) is LARGE.
    const double dWidth = double(page.nWidth) / resolution.nX, dHeight = double(page.nHeight) / resolution.nY;
    if (dWidth < 4 && dHeight < 4 && dWidth * dHeight < 12)
        return SizeClass::CARD;
    return dWidth >= 6 && dHeight >= 6 && dWidth * dHeight >= 40 ? SizeClass::LARGE : SizeClass::SMALL;
}

// Without the margins in which the borders lie.
ConstPage InteriorOf(const ConstPage &page, Resolution resolution, SizeClass size)
{
    const double dMargin = size == SizeClass::LARGE ? 0.8 : size == SizeClass::SMALL ? 0.4 : 0;
    // A margin that would use up the whole extent is dropped, so the region keeps at least one
    // pixel. A SMALL page 160 pixels wide at 200 dpi has margins of 80; 2 * 80 is not below 160,
    // so its full width is kept.
    const auto margin = [&](int nDpi, int nExtent) {
        return 2 * rd(nDpi * dMargin) < nExtent ? rd(nDpi * dMargin) : 0;
    };
    const int x = margin(resolution.nX, page.nWidth), y = margin(resolution.nY, page.nHeight);
    return page.Region(x, y, page.nWidth - 2 * x, page.nHeight - 2 * y);
}

// The colour detection is told a resolution at which the page is about as large as a letter: it then has enough
// samples of a small page, and not too many of a large one.
Resolution ResolutionForColors(const ConstPage &page, Resolution resolution, SizeClass size)
{
    // Captures the resolution by reference, so each call scales the value the loops below have
    // reached, not the one first passed in.
    const auto scaled = [&](double dBy) { return Resolution{rd(resolution.nX * dBy), rd(resolution.nY * dBy)}; };
    if (size == SizeClass::LARGE) {
        // A higher told resolution makes the page look smaller. 12 x 12 inches at 200 dpi becomes
        // 9.6 at 250 dpi and about 7.7 after the next step. Both sides must be too long, so a page
        // of 8.5 x 14 stays as it is.
        while (double(page.nWidth) / resolution.nX >= 8.6 && double(page.nHeight) / resolution.nY >= 8.6)
            resolution = scaled(1.25);
        return resolution;
    }
    // Here the told resolution falls until the page counts as LARGE, but not below COLOR_DPI. 4 x
    // 6 inches at 200 dpi looks like 5.3 x 8 at 150 dpi, still SMALL, and like about 7 x 10.6 one
    // step later.
    while (SizeClassOf(page, resolution) != SizeClass::LARGE && std::min(scaled(0.75).nX, scaled(0.75).nY) >= COLOR_DPI)
        resolution = scaled(0.75);
    return resolution;
}

BGPColors DetectColors(const ConstPage &page, Resolution resolution, SizeClass size, bool bAdaptive)
{
    const Resolution told = ResolutionForColors(page, resolution, size);
    QM_LOG_AS(LOG_VALUES, EROSION,
              "nAdaptiveMode=%d. Run QMBGPColorDetection with nBGPResolutionX=%d, nBGPResolutionY=%d.\n", bAdaptive,
              told.nX, told.nY);
    const ColorSearch search{.nMaxColorCount = MOST_COLORS,
                             .nDetectResolution = COLOR_DPI,
                             .lRegionSize100In2 = size == SizeClass::SMALL ? 10 : 40};
    BGPColors colors;
    const int nMessage = QMBGPColorDetection(InteriorOf(page, resolution, size), told, search, colors);
    if (nMessage >= MSG_SUCCESS)
        return colors;
    QM_LOG_AS(LOG_API, EROSION, "Warning!! QMBGPColorDetection failed!! Using the fixed threshold, Msg=%d.\n",
              nMessage);
    // A failure yields an empty list, not whatever the detection had filled in. SurveyPage tests
    // nCount and then falls back on print or the fixed threshold.
    return {};
}

int LevelOf(const BGPColorInfo &color)
{
    return cdcLevelOfPaper(color.R, color.G, color.B);
}

// How many of the colours pass a test, and how much of the page they cover.
struct Share {
    int nCount = 0, nPercent = 0;
};

template <class Test> Share ShareOf(const BGPColors &colors, Test passes)
{
    Share share;
    for (const BGPColorInfo &color : colors)
        if (passes(color)) {
            ++share.nCount;
            share.nPercent += color.lRegionSizeRatio;
        }
    return share;
}

Share ShareBelow(const BGPColors &colors, int nLevel)
{
    return ShareOf(colors, [&](const BGPColorInfo &color) { return LevelOf(color) < nLevel; });
}

bool IsNeutral(const BGPColorInfo &color)
{
    // Ratios from 89 to 111 are neutral.
    return std::abs(color.lC1C2Ratio - 100) < 12;
}

bool IsColorful(const BGPColorInfo &color)
{
    // Because of the integer division, the excess reaches 12 when the larger of the two values is
    // 144: 14400 / 128 = 112. This lets a dark colour count as colourful although its ratio is
    // neutral.
    const int nExcess = std::max(color.LCC[LCC_C1], color.LCC[LCC_C2]) * 100 / 128 - 100;
    return !IsNeutral(color) || (LevelOf(color) < DARK_BELOW && nExcess >= 12);
}

bool IsMixed(const BGPColors &colors, bool bSmall)
{
    const Share bright = ShareOf(colors, [](const BGPColorInfo &c) { return LevelOf(c) >= BRIGHT_FROM; });
    const Share black = ShareOf(colors, [](const BGPColorInfo &c) { return LevelOf(c) < BLACK_BELOW && IsNeutral(c); });
    const Share dark = ShareBelow(colors, DARK_BELOW), colorful = ShareOf(colors, IsColorful);
    // Whatever is neither bright nor neutral black, which includes dark tinted colours and any
    // part of the page that no listed colour covers.
    const Share between{colors.nCount - black.nCount - bright.nCount, 100 - black.nPercent - bright.nPercent};
    // The shares overlap, since a dark tinted colour is in both colorful and dark, so the sums are
    // scores rather than areas. On a small page two colourful colours with 12 percent plus 15
    // percent dark reach 27 and suffice; a large page needs four colours and 60.
    return (dark.nCount >= 4 && dark.nPercent >= 50 && black.nPercent >= 30) || black.nPercent >= 40 ||
           (colorful.nCount >= (bSmall ? 3 : 6) && colorful.nPercent >= (bSmall ? 15 : 25)) ||
           (colorful.nCount >= (bSmall ? 2 : 4) && colorful.nPercent + dark.nPercent >= (bSmall ? 25 : 60)) ||
           (between.nCount >= 5 && between.nPercent >= 35) || colorful.nPercent + black.nPercent >= 60;
}

// A threshold that lies in the noise of a gray backing is raised above it, where the paper leaves room.
int ClearOfBacking(int nThreshold, int nPaper, int nBacking)
{
    // With a backing of 120, paper of 200 and a threshold of 130, the result is 138. The gap of 32
    // keeps the raised value at least 14 below the paper. A negative backing, meaning none is
    // known, fails the first test.
    const bool bInNoise = nBacking >= DARK_BELOW && nPaper - nBacking >= 32 && std::abs(nThreshold - nBacking) < 18;
    return bInNoise ? nBacking + 18 : nThreshold;
}

int InBounds(int nThreshold)
{
    return std::clamp(nThreshold, LOWEST_THRESHOLD, HIGHEST_THRESHOLD);
}

// From the page's main colour: well below its level, and below the darkest that it gets.
std::optional<int> ThresholdOfColor(const BGPColorInfo &paper, int nBacking)
{
    const int nL = paper.lLCCRangeL[LCC_L], nC1 = paper.lLCCRangeL[LCC_C1] - 128, nC2 = paper.lLCCRangeL[LCC_C2] - 128;
    // The weights of nL, 601 and 423, add up to 1024, so a neutral colour gives back nL itself.
    // Strong colour can push the sum out of range, hence the clamp.
    const int nDarkest = std::clamp((601 * (nL + 4 * nC2 / 3) + 189 * nC1 + 423 * (nL - 2 * nC2 / 3)) >> 10, 0, 255);
    const int nLevel = LevelOf(paper);
    std::optional<int> threshold;
    if (nDarkest >= BLACK_BELOW)
        threshold = rd(nDarkest * 0.95);
    // The lower candidate wins: level 220 gives 143, but if the darkest is 120, its 114 is taken.
    // The 255 stands for no candidate from the darkest. If neither test passes, the result is
    // empty and SurveyPage turns to the print.
    if (nLevel >= DARK_BELOW)
        threshold = ClearOfBacking(std::min(rd(nLevel * 0.65), threshold.value_or(255)), nLevel, nBacking);
    return threshold ? InBounds(*threshold) : threshold;
}

// From the level that parts print from paper: first without the darkest pixels, then with them.
std::optional<int> ThresholdOfPrint(const ConstPage &page, Resolution resolution, int nBacking)
{
    for (const std::optional<int> floor : {std::optional<int>(BLACK_BELOW), std::optional<int>()}) {
        const DocumentThreshold print = QMBGPAutoThreshold(page, resolution, floor);
        if (print.nMessage < MSG_SUCCESS) {
            QM_LOG_AS(LOG_API, EROSION, "Warning!! QMBGPAutoThreshold failed!! Using the fixed threshold, Msg=%d.\n",
                      print.nMessage);
            break;
        }
        // Only levels from 91 to 162 are believed; others lead to the second try, without a floor.
        // A failed call, in contrast, ends the search.
        if (!print.bFound || print.nThreshold + 5 < 96 || print.nThreshold - 3 >= 160)
            continue;
        const int nPaper = print.nThreshold + 20;
        // A print level of 140 puts the paper at 160 and the threshold at 104. With a backing of
        // 100 that is too close, and it becomes 118.
        const int nThreshold = InBounds(ClearOfBacking(rd(nPaper * 0.65), nPaper, nBacking));
        QM_LOG_AS(LOG_VALUES, EROSION,
                  "QMBGPAutoThreshold. Set background threshold of cdcErodeDarkBorder, BGThreshold=%d.\n", nThreshold);
        return nThreshold;
    }
    return {};
}

// The largest colour that is paper, or else the largest.
Rgb MainColor(const BGPColors &colors, int nThreshold)
{
    // The list must not be empty, because the fallback reads its first entry; SurveyPage checks
    // nCount before calling.
    for (const BGPColorInfo &color : colors)
        if (color.lRegionSizeRatio >= 15 && GrayOfPaint({color.R, color.G, color.B}) >= nThreshold)
            return {color.R, color.G, color.B};
    return {colors[0].R, colors[0].G, colors[0].B};
}

Rgb MeanOfPaper(const ConstPage &interior, int nThreshold)
{
    const ColorSum paper = SumOfPixels(interior, nThreshold);
    if (paper.llCount > 0)
        return paper.Mean();
    QM_LOG_AS(LOG_API, EROSION, "Warning!! Can't detect document color. Use white color.\n");
    return {255, 255, 255};
}

// The colour detection cannot work on a long thin strip. This is the size in pixels to scale the strip to, so that it
// looks like a small page of a few inches each way.
std::array<int, 2> SizeForColors(const ConstPage &strip, Resolution resolution)
{
    // The long side is read as if scanned at 50 dpi and the short one at its true resolution, so
    // the proportions are not kept. A strip of 1700 x 56 pixels at 200 dpi starts as 34 x 0.28
    // inches.
    const int anDpi[] = {strip.nWidth >= strip.nHeight ? COLOR_DPI : resolution.nX,
                         strip.nWidth <= strip.nHeight ? COLOR_DPI : resolution.nY};
    double adInches[] = {double(strip.nWidth) / anDpi[0], double(strip.nHeight) / anDpi[1]};
    for (const int n : {0, 1}) {
        while (adInches[n] >= 6)
            adInches[n] *= 0.75;
        // Stops at one inch or at 100 pixels, whichever comes first. In the example 34 has shrunk
        // to 4.54, and 0.28 grows to 0.55, which is 109 pixels.
        while (adInches[n] < 1 && anDpi[n] * adInches[n] / COLOR_DPI < 2)
            adInches[n] *= 1.25;
    }
    // Growing the shorter side brings the example to 4.54 x 1.07 inches, so 227 x 214 pixels. Both
    // extents must be above zero or this would not end; cdcDetectDarkBorder turns thinner strips
    // away first.
    while (adInches[0] * adInches[1] < 4)
        adInches[adInches[0] < adInches[1] ? 0 : 1] *= 1.25;
    return {rd(anDpi[0] * adInches[0]), rd(anDpi[1] * adInches[1])};
}
} // namespace

int BendThreshold(int nThreshold, double dFactor)
{
    // A gamma curve: a factor of 1 changes nothing, a larger one raises the threshold and a
    // smaller one lowers it. 104 becomes 163 with a factor of 2 and 42 with 0.5. The factor must
    // be positive.
    const int nBent = InBounds(rd(std::pow(nThreshold / 256.0, 1 / dFactor) * 256));
    QM_LOG_AS(LOG_VALUES, EROSION, "Add a scaling factor, cdcGetEdgeFillBGFactorScale()=%f, BGThreshold=%d.\n", dFactor,
              nBent);
    return nBent;
}

PageSurvey SurveyPage(const ConstPage &page, Resolution resolution, const BorderErosion &erosion)
{
    const SizeClass size = SizeClassOf(page, resolution);
    if (size == SizeClass::CARD && !erosion.bUnlimited) {
        QM_LOG_AS(LOG_API, EROSION, "Warning!!Don't process card size docs, finish. nIsCardDoc=1\n");
        QM_LOG_AS(LOG_API, EROSION, "Warning!! Too small document.\n");
        return {CDC_TOOSMALL};
    }
    const bool bWary = size == SizeClass::SMALL && !erosion.bUnlimited;
    if (bWary && !erosion.bAdaptive)
        QM_LOG_AS(LOG_API, EROSION,
                  "Warning!!Enable adaptive mode on the small doc, nIsSmallDoc=1. Set nAdaptiveMode=1\n");
    const bool bAdaptive = erosion.bAdaptive || bWary, bOwnColor = erosion.paint == BorderPaint::DOCUMENT_COLOR;
    // Colours found only for the sake of the paint do not influence the threshold or bMixed; that
    // takes bAdaptive.
    const BGPColors colors = bAdaptive || bOwnColor ? DetectColors(page, resolution, size, bAdaptive) : BGPColors();

    const bool bGiven = erosion.nThreshold >= 0;
    bool bMixed = false;
    std::optional<int> found;
    if (bAdaptive && colors.nCount > 0) {
        bMixed = IsMixed(colors, size == SizeClass::SMALL);
        QM_LOG_AS(LOG_VALUES, EROSION, "nAdaptiveMode=1. Check if it is mixed doc. nIsMixedDoc=%d.\n", bMixed);
        // The assignment inside the condition is intended: found stays empty when the caller gave
        // a threshold or the main colour is too dark to yield one.
        if (!bGiven && (found = ThresholdOfColor(colors[0], erosion.nBacking)))
            QM_LOG_AS(LOG_VALUES, EROSION,
                      "nAdaptiveMode=1. Set background threshold of cdcErodeDarkBorder, BGThreshold=%d.\n", *found);
    }
    // Only a bright main colour saves a small mixed page: level 218 gives rd(141.7) = 142, unless
    // its darkest pulls that down. With a given threshold found is empty, counts as 0, and the
    // page is refused.
    if (bWary && bMixed && found.value_or(0) < 142) {
        QM_LOG_AS(LOG_API, EROSION,
                  "Warning!!Don't process small size docs with mixed texture, finish. nIsSmallDoc=1, nIsMixedDoc=1\n");
        QM_LOG_AS(LOG_API, EROSION, "Warning!! Small document with mixed texture.\n");
        return {CDC_TOOSMALL};
    }
    if (!found && !bGiven)
        found = ThresholdOfPrint(page, resolution, erosion.nBacking);

    const int nFirstThreshold = bGiven ? erosion.nThreshold : USUAL_THRESHOLD;
    const int nThreshold = BendThreshold(found.value_or(nFirstThreshold), erosion.dFactor);
    if (!bOwnColor)
        return {MSG_SUCCESS, nThreshold, bMixed, erosion.color};
    // MainColor compares with the threshold before any detection or bending, MeanOfPaper with the
    // final one.
    return {MSG_SUCCESS, nThreshold, bMixed,
            colors.nCount > 0 ? MainColor(colors, nFirstThreshold)
                              : MeanOfPaper(InteriorOf(page, resolution, size), nThreshold)};
}

DarkStrip cdcDetectDarkBorder(const ConstPage &strip, Resolution resolution)
{
    const LogScope scope(LOG_INNER, LOG_HERE);
    // At 200 dpi a strip needs 32 pixels each way. IsDarkStrip adds 0.16 inches to the border
    // depth, which meets this unless the page itself is too shallow.
    if (strip.nWidth < rd(resolution.nX * 0.16) || strip.nHeight < rd(resolution.nY * 0.16)) {
        QM_LOG(LOG_API, "Warning!! Too small document.\n");
        return {CDC_TOOSMALL};
    }
    const auto [nWidth, nHeight] = SizeForColors(strip, resolution);
    QM_LOG(LOG_VALUES, "Run QMBGPColorDetection with nScaledWidth=%d, nScaledHeight=%d.\n", nWidth, nHeight);
    const PageBuffer scaled = MakePageRetry(nWidth, nHeight, strip.IsColor() ? Format::RGB : Format::GRAY);
    if (!scaled || comScaleRGB(strip, scaled) != 0) {
        QM_LOG(LOG_API, "Error!! - Memory allocated. Continue. AllocatedSize=%u\n",
               (strip.IsColor() ? 3u : 1u) * nWidth * nHeight);
        return {MSG_LOWMEMORY};
    }

    const ColorSearch search{.nMaxColorCount = MOST_COLORS, .nDetectResolution = COLOR_DPI, .lRegionSize100In2 = 10};
    BGPColors colors;
    if (const int nMessage = QMBGPColorDetection(scaled, {COLOR_DPI, COLOR_DPI}, search, colors);
        nMessage != MSG_SUCCESS)
        return {nMessage};
    if (colors.nCount == 0)
        QM_LOG(LOG_HELPERS, "Detect no color. Continue.\n");
    // Unlike in IsMixed, tinted colours count as black here too, and black is part of dark.
    // Without any colours both shares are 0, so the side is not dark and its border is still
    // sought.
    const Share dark = ShareBelow(colors, DARK_BELOW), black = ShareBelow(colors, BLACK_BELOW);
    const bool bDark = (dark.nCount >= 4 && dark.nPercent >= 60 && black.nPercent >= 30) || black.nPercent >= 70;
    QM_LOG(LOG_VALUES, "pnIsDarkBorder[0]=%d\n", bDark);
    return {MSG_SUCCESS, bDark};
}
} // namespace crop
