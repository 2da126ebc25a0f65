// All three filters are one rule: a level moves away from its smoothed surroundings by a share of the difference, or,
// with a negative share, towards them. Colour pages are filtered by their luma as a rule, and the conversion there and
// back rounds, so even flat colours can change slightly. The wide kernels darken a little (Smoothing.h).
#include "enhance/filter/FilterKernels.h"

#include "base/EngineLog.h"
#include "base/Threads.h"
#include "enhance/Filter.h"
#include "enhance/filter/Smoothing.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

namespace filtering
{
namespace
{
struct Rule {
    int nRadius;
    int nShare;     // with FILTER_BITS
    int nThreshold; // smaller differences are left alone
};

constexpr int MAX_BLUR = 100, MAX_SHARPEN = 400; // percent

constexpr int ShareOf(int nPercent)
{
    return (nPercent << FILTER_BITS) / 100;
}

// A negative share pulls a level towards its smoothed surroundings, and 100 percent puts it right
// there: 200 over 180 moves by -20. An amount out of range gives no rule, which RunFilter answers
// with MSG_BADPARAMETER.
std::optional<Rule> Blur(int nRadius, int nAmount)
{
    if (nAmount < 0 || nAmount > MAX_BLUR)
        return std::nullopt;
    return Rule{nRadius, -ShareOf(nAmount), 0};
}

std::optional<Rule> Sharpen(int nRadius, int nAmount, int nThreshold = 0)
{
    // No difference reaches 256, so that threshold is allowed and leaves a gray plane as it is.
    if (nAmount < 0 || nAmount > MAX_SHARPEN || nThreshold < 0 || nThreshold > 256)
        return std::nullopt;
    return Rule{nRadius, ShareOf(nAmount), nThreshold};
}

inline int ToLevel(int nValue)
{
    return std::min(std::max(nValue, 0), 255);
}

inline int Moved(int nLevel, int nDifference, int nShare)
{
    // Adding half before the shift rounds to the nearest level, and ties go upwards: at 50 percent
    // a difference of 5 moves 100 to 103, and one of -5 moves it to 98.
    return ToLevel(nLevel + ((nDifference * nShare + (1 << (FILTER_BITS - 1))) >> FILTER_BITS));
}

// ---- Gray ----

VECTOR_FORMS void ApplyRule(std::uint8_t *pDst, const std::uint8_t *pSrc, const std::uint8_t *pSmooth, int nWidth,
                            std::int16_t nShare, std::int16_t nThreshold)
{
#pragma omp simd
    for (int x = 0; x < nWidth; ++x) {
        const std::int16_t nDifference = std::int16_t(pSrc[x] - pSmooth[x]);
        // A difference that reaches the threshold counts in full, not just by its excess: with
        // threshold 10, 9 becomes 0 and 10 stays 10.
        const std::int16_t nCounted = std::abs(nDifference) >= nThreshold ? nDifference : 0;
        pDst[x] = std::uint8_t(Moved(pSrc[x], nCounted, nShare));
    }
}

// The smoothed plane is separate and complete before the first write to dst, so dst may be src,
// and a lack of memory leaves it untouched.
int FilterPlane(const ConstPage &src, const Page &dst, const Rule &rule)
{
    const PageBuffer smooth = MakePageRetry(src.nWidth, src.nHeight);
    if (!smooth)
        return MSG_LOWMEMORY;
    fConvolveAtCenter_8u(src, smooth, rule.nRadius);
    ForRows(src.nHeight, [&](int y) {
        // 400 percent is 4 << FILTER_BITS, so FILTER_BITS must not go above 12, or the share no
        // longer fits a signed 16-bit number.
        ApplyRule(dst.Row(y), src.Row(y), smooth.Row(y), src.nWidth, std::int16_t(rule.nShare),
                  std::int16_t(rule.nThreshold));
    });
    return MSG_SUCCESS;
}

// ---- Colour by its luma: YCbCr as JFIF has it, with 16 bits behind the point ----

inline int Rounded(int nValue)
{
    return ToLevel((nValue + (1 << 15)) >> 16);
}

template <int PIXEL_BYTES, int RED>
VECTOR_FORMS void TakeLuma(std::uint8_t *pLuma, const std::uint8_t *pSrc, int nWidth)
{
#pragma omp simd
    for (int x = 0; x < nWidth; ++x) {
        const std::uint8_t *p = pSrc + x * PIXEL_BYTES + RED;
        // The weights add up to 65535, one short of 1 << 16, and rounding makes up for it: white
        // gives 255, and a gray pixel keeps its level.
        pLuma[x] = std::uint8_t(Rounded(19595 * p[0] + 38469 * p[1] + 7471 * p[2]));
    }
}

// The chroma of the source under a new luma. Of a fourth byte the bits of byKept stay.
template <int PIXEL_BYTES, int RED>
VECTOR_FORMS void PutLuma(std::uint8_t *pDst, const std::uint8_t *pSrc, const std::uint8_t *pLuma, int nWidth,
                          std::uint8_t byKept)
{
    constexpr int FOURTH = RED == 0 ? 3 : 0;
#pragma omp simd
    for (int x = 0; x < nWidth; ++x) {
        const int i = x * PIXEL_BYTES;
        // The colour bytes are all read before the first of them is written, so pDst may be pSrc.
        const int nRed = pSrc[i + RED], nGreen = pSrc[i + RED + 1], nBlue = pSrc[i + RED + 2], nLuma = pLuma[x] << 16;
        // Chroma is raised by 128 so that it rounds and clamps like a level, then lowered again to
        // -128 to 127. Pure blue comes to 255.5, which rounds to 256, is clamped to 255 and leaves
        // 127. For gray pixels both values are 0, so the three channels come out as the new luma.
        const int nCb = Rounded(-11058 * nRed - 21709 * nGreen + 32768 * nBlue + (128 << 16)) - 128;
        const int nCr = Rounded(32768 * nRed - 27439 * nGreen - 5328 * nBlue + (128 << 16)) - 128;
        // With three bytes a pixel, the place of the fourth would be the first byte of the next
        // pixel.
        if constexpr (PIXEL_BYTES == 4)
            pDst[i + FOURTH] = pSrc[i + FOURTH] & byKept;
        pDst[i + RED] = std::uint8_t(Rounded(nLuma + 91881 * nCr));
        pDst[i + RED + 1] = std::uint8_t(Rounded(nLuma - 22553 * nCb - 46801 * nCr));
        pDst[i + RED + 2] = std::uint8_t(Rounded(nLuma + 116129 * nCb));
    }
}

template <int PIXEL_BYTES, int RED>
int FilterLuma(const ConstPage &src, const Page &dst, const Rule &rule, bool bKeepFourth)
{
    const PageBuffer luma = MakePageRetry(src.nWidth, src.nHeight);
    if (!luma)
        return MSG_LOWMEMORY;
    ForRows(src.nHeight, [&](int y) { TakeLuma<PIXEL_BYTES, RED>(luma.Row(y), src.Row(y), src.nWidth); });
    // In place, as FilterPlane allows. This is also the last step that can fail, and dst has not
    // been written yet.
    if (const int nMessage = FilterPlane(luma, luma, rule); nMessage != MSG_SUCCESS)
        return nMessage;
    ForRows(src.nHeight, [&](int y) {
        PutLuma<PIXEL_BYTES, RED>(dst.Row(y), src.Row(y), luma.Row(y), src.nWidth, bKeepFourth ? 255 : 0);
    });
    return MSG_SUCCESS;
}

// ---- Colour byte by byte ----

// The threshold is compared with the sum of the three channels' differences.
void ApplyRuleToPixel(std::uint8_t *pDst, const std::uint8_t *pSrc, int nPixelBytes, const int (&anSmooth)[3],
                      const Rule &rule)
{
    int nTogether = 0;
    for (int i = 0; i < 3; ++i)
        nTogether += std::abs(pSrc[i] - anSmooth[i]);
    // One decision for the whole pixel, so its channels are filtered together or not at all: with
    // three bytes and threshold 10, differences of 25, 5 and 0 add up to 30, and the pixel is
    // filtered.
    const int nShare = nTogether >= nPixelBytes * rule.nThreshold ? rule.nShare : 0;
    for (int i = 0; i < nPixelBytes; ++i)
        pDst[i] = i < 3 ? std::uint8_t(Moved(pSrc[i], pSrc[i] - anSmooth[i], nShare)) : pSrc[i];
}

int FilterBytes(const ConstPage &src, const Page &dst, const Rule &rule)
{
    const int nPixelBytes = src.PixelBytes();
    // One plane serves the three channels in turn, but the smoothed ones must last to the end, as
    // the threshold looks at all three. Nothing goes to dst until then, so it may be src.
    const PageBuffer channel = MakePageRetry(src.nWidth, src.nHeight);
    PageBuffer smooth[3];
    for (int i = 0; i < 3; ++i) {
        if (!channel || !(smooth[i] = MakePageRetry(src.nWidth, src.nHeight)))
            return MSG_LOWMEMORY;
        ForRows(src.nHeight, [&](int y) {
            for (int x = 0; x < src.nWidth; ++x)
                channel.Row(y)[x] = src.Row(y)[x * nPixelBytes + i];
        });
        fConvolveAtCenter_8u(channel, smooth[i], rule.nRadius);
    }
    ForRows(src.nHeight, [&](int y) {
        for (int x = 0; x < src.nWidth; ++x)
            ApplyRuleToPixel(dst.Row(y) + x * nPixelBytes, src.Row(y) + x * nPixelBytes, nPixelBytes,
                             {smooth[0].Row(y)[x], smooth[1].Row(y)[x], smooth[2].Row(y)[x]}, rule);
    });
    return MSG_SUCCESS;
}

// ---- All forms ----

int FilterPixels(const ConstPage &src, const Page &dst, int nSequence, const Rule &rule)
{
    if (rule.nShare == 0) { // not by way of the luma, which costs a colour its last bit
        if (dst.pPixels != src.pPixels)
            CopyPixels(src, dst);
        return MSG_SUCCESS;
    }
    if (!src.IsColor())
        return FilterPlane(src, dst, rule);
    if (nSequence == SEQUENCE_BYTES)
        return FilterBytes(src, dst, rule);
    // KnowsSequence has refused SEQUENCE_XRGB for three bytes, so red is the first byte here.
    if (src.PixelBytes() == 3)
        return FilterLuma<3, 0>(src, dst, rule, false);
    // SEQUENCE_RGB does not name the fourth byte, so it is kept; the other two name it, and it
    // becomes 0.
    return nSequence == SEQUENCE_XRGB ? FilterLuma<4, 1>(src, dst, rule, false)
                                      : FilterLuma<4, 0>(src, dst, rule, nSequence == SEQUENCE_RGB);
}

// Without a sequence it is a gray form.
int RunFilter(const LogPlace &place, const ConstPage &src, const Page &dst, std::optional<int> sequence,
              const std::optional<Rule> &rule)
{
    LogScope scope(LOG_ENGINE, place, MESSAGES);
    // A missing sequence demands a gray page, a given one a colour page that can hold it.
    const bool bFormat = sequence ? src.IsColor() && KnowsSequence(src, *sequence) : src.format == Format::GRAY;
    // The test of rule must stand before the use of its radius, since an amount out of range
    // leaves it empty.
    const bool bSound = bFormat && !src.IsEmpty() && rule && IsFilterRadius(rule->nRadius);
    const int nMessage = bSound ? FilterPixels(src, dst, sequence.value_or(0), *rule) : MSG_BADPARAMETER;
    if (nMessage != MSG_SUCCESS)
        QM_LOG_FROM(LOG_API, place, "Error!! %s!!\n", bSound ? "Allocate memory failed" : "Wrong parameters");
    return scope.Out(nMessage);
}
} // namespace

bool KnowsSequence(const ConstPage &page, int nSequence)
{
    return nSequence == SEQUENCE_BYTES || nSequence == SEQUENCE_RGB || nSequence == SEQUENCE_RGBX ||
           (nSequence == SEQUENCE_XRGB && page.PixelBytes() != 3);
}

int QMFBlur_8u_C3(const ConstPage &src, const Page &dst, int nSequence, int nRadius, int nAmount)
{
    return RunFilter(LOG_HERE, src, dst, nSequence, Blur(nRadius, nAmount));
}

int QMFSharpen_8u_C1(const ConstPage &src, const Page &dst, int nRadius, int nAmount)
{
    return RunFilter(LOG_HERE, src, dst, std::nullopt, Sharpen(nRadius, nAmount));
}

int QMFSharpen_8u_C3(const ConstPage &src, const Page &dst, int nSequence, int nRadius, int nAmount)
{
    return RunFilter(LOG_HERE, src, dst, nSequence, Sharpen(nRadius, nAmount));
}

int QMFUnsharpMask_8u_C1(const ConstPage &src, const Page &dst, int nRadius, int nThreshold, int nAmount)
{
    // Sharpen takes the amount before the threshold, the reverse of this signature, and both are
    // int, so a swap would still compile.
    return RunFilter(LOG_HERE, src, dst, std::nullopt, Sharpen(nRadius, nAmount, nThreshold));
}

int QMFUnsharpMask_8u_C3(const ConstPage &src, const Page &dst, int nSequence, int nRadius, int nThreshold, int nAmount)
{
    return RunFilter(LOG_HERE, src, dst, nSequence, Sharpen(nRadius, nAmount, nThreshold));
}
} // namespace filtering

int QMFBlur_8u_C1(const ConstPage &src, const Page &dst, int nRadius, int nAmount)
{
    using namespace filtering;
    return RunFilter(LOG_HERE, src, dst, std::nullopt, Blur(nRadius, nAmount));
}
