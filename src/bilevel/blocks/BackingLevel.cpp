// Where the paper does not reach the ends of the scan, the outer fifths of the first and last rows show the backing.
// The darkest and brightest levels of these segments are compared; those that most segments agree on make its band.
#include "bilevel/blocks/BackingLevel.h"

#include "base/Log.h"

#include <algorithm>
#include <cstdlib>

namespace bilevel
{
namespace
{
constexpr int SEGMENTS = 8;
constexpr int TOP_SEGMENTS = 4; // the others lie in the last row
constexpr int FIFTHS[SEGMENTS] = {0, 1, 3, 4, 0, 1, 3, 4};

struct Segment {
    int nLowest, nHighest;
};

Segment MeasureSegment(const std::uint8_t *pSamples, int nCount)
{
    if (nCount <= 0)
        return {0, 0};
    const auto [pLowest, pHighest] = std::minmax_element(pSamples, pSamples + nCount);
    return {*pLowest, *pHighest};
}

bool Agree(int nOne, int nOther)
{
    return std::abs(nOne - nOther) < 5;
}

// The first of the segments that most others agree with in the given level; -1 when no two agree.
int MostAgreed(const Segment (&segments)[SEGMENTS], int Segment::*pnLevel)
{
    int nBest = -1;
    std::ptrdiff_t nMost = 1; // a segment always agrees with itself
    for (int i = 0; i < SEGMENTS; ++i) {
        const std::ptrdiff_t nAgree = std::count_if(segments, segments + SEGMENTS, [&](const Segment &other) {
            return Agree(other.*pnLevel, segments[i].*pnLevel);
        });
        if (nAgree > nMost) {
            nMost = nAgree;
            nBest = i;
        }
    }
    return nBest;
}

void FindBand(ThresholdContext &context, const Segment (&segments)[SEGMENTS], int nHighest, int nLowest, int nGuess)
{
    const int nSpan = context.nSensitivity + context.nSensitivityHalf;
    if (nHighest - nLowest <= 2 * context.nSensitivity) {
        for (const Segment &segment : segments) {
            if (Agree(segment.nHighest, nHighest) && Agree(segment.nLowest, nLowest)) {
                context.bkmax = std::max(nHighest, segment.nHighest);
                context.bkmin = std::min(nLowest, segment.nLowest);
            }
        }
    } else if (nGuess >= 128) {
        context.bkmin = std::max(nHighest - context.nSensitivity, 127);
        context.bkmax = context.bkmin + nSpan;
    } else {
        context.bkmax = std::min(nLowest + context.nSensitivity, 127);
        context.bkmin = std::max(context.bkmax - nSpan, 0);
    }
}

// Whether a run of pixels beside the segment is coloured. What looked like backing is then print on paper.
bool ShowsColour(const std::uint8_t *pSrc, const NIDATA &ni, int nSegment, int nSegmentWidth, int nMargin)
{
    if (nSegment == SEGMENTS - 1) // its run would lie below the page
        return false;
    const bool bThreeBytes = ni.InImage.ScanMode & COLORIMAGE;
    const int nPixelBytes = bThreeBytes ? 3 : 4;
    // The width counts samples and the offset bytes, so the run begins near the start of the next fifth and not in its
    // middle. It stays so: from there on other pages would count as coloured.
    const std::uint8_t *pPixel = pSrc + nSegmentWidth / 2;
    const std::int64_t llLine = ni.InImage.BytesPerLine;
    const std::int64_t llUnpadded = std::min(llLine, (std::int64_t(ni.InImage.Pixel) - 2 * nMargin) * nPixelBytes);
    if (nSegment < TOP_SEGMENTS - 1)
        pPixel += (FIFTHS[nSegment] + 1) * llUnpadded / 5;
    else if (nSegment == TOP_SEGMENTS - 1) // beside the last fifth lies the next row
        pPixel += llLine;
    else
        pPixel += (std::int64_t(ni.InImage.Line) - 1 - 2 * nMargin) * llLine;
    if (!bThreeBytes && (ni.InImage.ScanMode & COLORIMAGE_XRGB))
        ++pPixel;

    int nColoured = 0;
    for (int i = 0; i < nSegmentWidth / 4; ++i, pPixel += nPixelBytes) {
        const auto [byLow, byHigh] = std::minmax({pPixel[0], pPixel[1], pPixel[2]});
        nColoured += byHigh - byLow >= 16;
    }
    return nColoured > 5;
}

// Brings the band and the guess together. Returns the level of the backing.
int SettleLevel(ThresholdContext &context, int nGuess)
{
    int &bkmax = context.bkmax, &bkmin = context.bkmin;
    if (bkmax == 0 || bkmax - bkmin >= 30) {
        if (nGuess < 128)
            return 0;
        if (nGuess < 255) {
            if (bkmax < nGuess + 5)
                bkmax = std::min(nGuess + 5, 255);
            if (bkmin > nGuess - 5 || bkmin == 0)
                bkmin = nGuess - 5;
        }
        return nGuess;
    }
    int nLevel = (bkmin + bkmax) / 2;
    if (nGuess > 0 && nGuess < 255 && (bkmax >= nGuess + 30 || bkmin <= nGuess - 30)) {
        bkmax = nGuess + 5;
        bkmin = nGuess - 5;
        nLevel = nGuess;
    }
    if (nLevel <= 16) {
        nLevel = 16;
        bkmax = 26;
    }
    return nLevel;
}

int EndEarly(int nLevel, const char *szWhy)
{
    QM_LOG_AS(LOG_PLAIN, "DetectBackgroundColor", "out - %s\n", szWhy);
    return nLevel;
}

int BackingLevel(ThresholdContext &context, const std::uint8_t *pSrc, const std::uint8_t *pSamples, const NIDATA &ni,
                 int nWidth, int nHeight, int nMargin)
{
    const int nSegmentWidth = nHeight > 0 ? nWidth / 5 : 0;
    Segment segments[SEGMENTS];
    for (int i = 0; i < SEGMENTS; ++i) {
        const std::int64_t llRow = i < TOP_SEGMENTS ? 0 : std::max(nHeight - 1, 0);
        segments[i] = MeasureSegment(pSamples + llRow * nWidth + FIFTHS[i] * nSegmentWidth, nSegmentWidth);
    }
    const auto allOf = [&](int nLevel) {
        return std::any_of(segments, segments + SEGMENTS,
                           [&](const Segment &s) { return s.nLowest == nLevel && s.nHighest == nLevel; });
    };
    if (allOf(0))
        return EndEarly(0, "((maxbk[0] != 0) || (minbk[0] != 0))");
    if (allOf(255))
        return EndEarly(255, "((maxbk[255] != 0) || (minbk[255] != 0))");

    const int nHigh = MostAgreed(segments, &Segment::nHighest);
    const int nLow = MostAgreed(segments, &Segment::nLowest);
    if (nHigh < 0 || nLow < 0 || (nHigh < TOP_SEGMENTS) != (nLow < TOP_SEGMENTS))
        return EndEarly(0, "array[2]=7");
    const int nGuess = ni.InImage.BackgroundColor;
    FindBand(context, segments, segments[nHigh].nHighest, segments[nLow].nLowest, nGuess);
    if ((ni.InImage.ScanMode & (COLORIMAGE | COLORIMAGE_RGBX | COLORIMAGE_XRGB)) &&
        ShowsColour(pSrc, ni, std::max(nHigh, nLow), nSegmentWidth, nMargin))
        return EndEarly(0, "(count > 5)");
    return SettleLevel(context, nGuess);
}
} // namespace

void DetectBackgroundColor(ThresholdContext &context, const std::uint8_t *pSrc, const std::uint8_t *pSamples,
                           NIDATA *pNi, std::int32_t nWidth, std::int32_t nHeight, std::int32_t nMargin)
{
    QM_LOG(LOG_PLAIN, "in\n");
    context.bkmin = context.bkmax = 0;
    pNi->InImage.BackgroundColor = std::uint8_t(BackingLevel(context, pSrc, pSamples, *pNi, nWidth, nHeight, nMargin));
    QM_LOG(LOG_PLAIN, "out, Background=%d, bkmax=%d, bkmin=%d\n", pNi->InImage.BackgroundColor, context.bkmax,
           context.bkmin);
}
} // namespace bilevel
