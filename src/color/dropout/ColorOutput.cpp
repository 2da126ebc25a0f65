// The dropped pixels are painted over, and black and white point are read off the histogram of what is left.
#include "color/dropout/ColorOutput.h"

#include "color/dropout/Dropout.h"
#include "color/dropout/HsvRange.h"
#include "color/dropout/Pixels.h"
#include "color/dropout/RequestLog.h"

#include <functional>
#include <optional>

namespace dropout
{
namespace
{
// By how much a channel must be ahead, for each DropThreshold.
constexpr int THRESHOLDS = 21;
// clang-format off
constexpr std::uint8_t LEADS[3][THRESHOLDS] = {
    {15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 30, 35, 38, 40, 45, 50, 55, 60, 65, 70}, // red
    { 5,  6,  6,  6,  7,  7,  8,  8,  9,  9, 10, 13, 18, 22, 25, 28, 32, 36, 42, 45, 50}, // green
    {10, 11, 12, 13, 15, 16, 17, 18, 20, 23, 25, 27, 30, 33, 37, 40, 45, 50, 60, 65, 70}, // blue
};
// clang-format on

// ---- Painting over ----

template <class Test>
VECTOR_FORMS void ReplaceInRow(const std::uint8_t *pSrc, std::uint8_t *pDst, int nWidth, std::uint8_t byFill,
                               Test isDropped)
{
#pragma omp simd
    for (int x = 0; x < nWidth; ++x) {
        const std::uint8_t byRed = pSrc[3 * x], byGreen = pSrc[3 * x + 1], byBlue = pSrc[3 * x + 2];
        const std::uint8_t byDropped = std::uint8_t(WhiteIf(isDropped(byRed, byGreen, byBlue)));
        pDst[3 * x] = (byRed & ~byDropped) | (byFill & byDropped);
        pDst[3 * x + 1] = (byGreen & ~byDropped) | (byFill & byDropped);
        pDst[3 * x + 2] = (byBlue & ~byDropped) | (byFill & byDropped);
    }
}

template <class Test> void Replace(const ConstPage &src, const Page &dst, std::uint8_t byFill, Test isDropped)
{
    ForRows(dst.nHeight, [&](int y) { ReplaceInRow(src.Row(y), dst.Row(y), dst.nWidth, byFill, isDropped); });
}

void WhitenChannel(const ConstPage &src, const Page &dst, int nFilter, int nThreshold)
{
    const int nOverBoth = LEADS[std::min(nFilter, COLORFILTER_BLUE) - 1][std::min(nThreshold, THRESHOLDS - 1)];
    const int nOverOne = nFilter == COLORFILTER_RED ? 2 * nOverBoth : nOverBoth;
    Replace(src, dst, WHITE, [=](int nRed, int nGreen, int nBlue) {
        const ChannelLead lead = LeadOf(nFilter, nRed, nGreen, nBlue);
        const Hsv pixel = RGBToHSV(nRed, nGreen, nBlue);
        const bool bAhead = (lead.nLeast > nOverBoth) | ((lead.nMost > nOverOne) & (lead.nLeast > 0));
        return bAhead & ((pixel.nSaturation >= 140) | (pixel.nValue >= 60)); // else it is dark print with a cast
    });
}

// ---- The stretch ----

constexpr int BELOW_WHITE = 254; // white itself is mostly what was dropped
constexpr int SLOPE = 4;         // steps in one direction that make a slope

int PaperPeak(const Counts &counts)
{
    int nPeak = 0;
    std::int64_t llMost = 0;
    for (int nLevel = BELOW_WHITE; nLevel > 90; --nLevel)
        if (counts[nLevel] > llMost) {
            nPeak = nLevel;
            llMost = counts[nLevel];
        }
    return nPeak;
}

// Searches down from nFrom for the start of a slope: a level whose count passes ahead(count, llLimit), after which the
// counts keep rising (std::greater) or falling (std::less) for SLOPE levels.
template <class Order> std::optional<int> FindSlope(const Counts &counts, int nFrom, std::int64_t llLimit, Order ahead)
{
    for (int nLevel = nFrom; nLevel >= SLOPE; --nLevel) {
        bool bSlope = ahead(counts[nLevel], llLimit);
        for (int i = 0; i < SLOPE; ++i)
            bSlope = bSlope && ahead(counts[nLevel - i - 1], counts[nLevel - i]);
        if (bSlope)
            return nLevel;
    }
    return {};
}

struct Tones {
    int nLow, nHigh;
};

// The levels beyond which such shares of all that is not white lie.
Tones OuterTones(const Counts &counts, const ConstPage &page, double dDarkShare, double dBrightShare)
{
    const std::int64_t llAll = std::int64_t(page.RowBytes()) * page.nHeight - counts[WHITE];
    const int nHigh = BinBeyond(counts, BELOW_WHITE, 0, ShareOf(llAll, dBrightShare), 220);
    const int nLow = BinBeyond(counts, 0, BELOW_WHITE, ShareOf(llAll, dDarkShare), 10);
    return {nLow <= nHigh ? nLow : nHigh - 5, nHigh};
}

// White lies as far below the paper's peak as its bright flank lies above it.
LevelTable StretchAfterRange(const ConstPage &page, int nThreshold)
{
    const Counts counts = CountBytes(page);
    const int nPeak = PaperPeak(counts);
    const int nFlank = FindSlope(counts, BELOW_WHITE, 1000, std::greater()).value_or(SLOPE) - SLOPE;
    return StretchTable(OuterTones(counts, page, 0.015, 0.3).nLow + nThreshold - 10,
                        nPeak - std::abs(nFlank - nPeak) - nThreshold + 10);
}

// The white point lies half as far below the paper's peak as the bright flank lies above it, provided the peak has both
// its flanks.
LevelTable StretchAfterChannel(const ConstPage &page, int nThreshold)
{
    const Counts counts = CountBytes(page);
    Tones tones = OuterTones(counts, page, 0.001, 0.25);
    if (tones.nLow > 90) // no print to speak of
        tones.nLow = 20;
    const int nNoise = page.nWidth < 500 && page.nHeight < 500 ? 100 : 1000;
    if (const std::optional<int> rise = FindSlope(counts, BELOW_WHITE, nNoise, std::greater())) {
        const int nPeak = PaperPeak(counts), nFlank = *rise - SLOPE;
        const int nHigh = nPeak - std::abs(nFlank - nPeak) / 2;
        if (nHigh != 0 && FindSlope(counts, *rise, counts[nFlank], std::less()))
            tones.nHigh = nHigh;
    }
    const int nShift = nThreshold / 2 - 5;
    return StretchTable(tones.nLow + nShift, tones.nHigh + nShift);
}
} // namespace

void MultiDropOutColor(const ConstPage &src, const Page &dst, const CustomColor &color, const NIDATA &ni)
{
    const NICOLOROUTPUT &request = ni.OutImage.Color;
    LogSource(LOG_HERE, ni);
    LogDropoutSettings(LOG_HERE, "", ni);
    if (request.ColorFilter == COLORFILTER_CUSTOM) {
        const hsvRange range = ConvertRGBToHSVRange(color);
        LogRange(LOG_HERE, range);
        QM_LOG(LOG_PLAIN, "BackgroundLevel=%d ", color.BackgroundLevel);
        QM_LOG(LOG_PLAIN, "Length=%d, O_Width=%d\n ", src.nHeight, src.nWidth);
        Replace(src, dst, color.BackgroundLevel,
                [=](int nRed, int nGreen, int nBlue) { return range.Holds(nRed, nGreen, nBlue); });
        ApplyTable(dst, StretchAfterRange(dst, request.DropThreshold));
    } else {
        QM_LOG(LOG_PLAIN, "In: DropThreshold=%d, \n", request.DropThreshold);
        WhitenChannel(src, dst, request.ColorFilter, request.DropThreshold);
        ApplyTable(dst, StretchAfterChannel(dst, request.DropThreshold));
    }
    QM_LOG(LOG_PLAIN, "Out, return=%d\n", 0);
}
} // namespace dropout
