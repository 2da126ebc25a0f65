// The factors of JFIF in fixed point: 12 bits of fraction towards YCbCr, 7 on the way back. Sums are cut off, not
// rounded, and negative factors are rounded towards 0.
#include "jpeg/own/Colors.h"

#include "platform/Vectors.h"

#include <algorithm>

namespace jpeg
{
namespace
{
// The format and the kind of planes are template arguments, so the byte offsets and both choices
// are settled at compile time and no pixel has to branch on them.
template <Format FORMAT, bool RGB_PLANES>
VECTOR_FORMS void Split(const std::uint8_t *pPixels, std::uint8_t *pFirst, std::uint8_t *pSecond, std::uint8_t *pThird,
                        int nWidth)
{
    constexpr PixelLayout LAYOUT = LayoutOf(FORMAT);
    constexpr int STEP = LAYOUT.nBits / 8, RED = LAYOUT.nRed, GREEN = LAYOUT.nGreen, BLUE = LAYOUT.nBlue;
    constexpr int MIDDLE = 128 << 12;
#pragma omp simd
    for (int x = 0; x < nWidth; ++x) {
        const int r = pPixels[STEP * x + RED], g = pPixels[STEP * x + GREEN], b = pPixels[STEP * x + BLUE];
        // The factors add up to 4096, so white gives exactly 255 and the sum needs no clamp.
        pFirst[x] = std::uint8_t(RGB_PLANES ? r : (1225 * r + 2404 * g + 467 * b) >> 12);
        // These factors add up to 2, so any gray stays at 128: for 255 the sum is 524288 + 510,
        // still 128 after the shift. The extremes, 2558 and 1046528, become 0 and 255.
        pSecond[x] = std::uint8_t(RGB_PLANES ? g : (MIDDLE - 690 * r - 1356 * g + 2048 * b) >> 12);
        pThird[x] = std::uint8_t(RGB_PLANES ? b : (MIDDLE + 2048 * r - 1714 * g - 332 * b) >> 12);
    }
}

// In 16 bits throughout, which puts twice as many pixels into a vector.
inline std::uint8_t AddChroma(std::int16_t nLuminance, std::int16_t nChroma)
{
    // The shift rounds down, also below 0: -227 becomes -2. A luminance of 200 with a product of
    // 17900 gives 200 + 139 = 339, which is then cut to 255.
    const auto nSum = std::int16_t(nLuminance + (nChroma >> 7));
    const std::int16_t nNotNegative = nSum < 0 ? std::int16_t(0) : nSum;
    return std::uint8_t(nNotNegative > 255 ? std::int16_t(255) : nNotNegative);
}

template <Format FORMAT, bool RGB_PLANES>
VECTOR_FORMS void Merge(const std::uint8_t *pFirst, const std::uint8_t *pSecond, const std::uint8_t *pThird,
                        std::uint8_t *pPixels, int nWidth)
{
    constexpr PixelLayout LAYOUT = LayoutOf(FORMAT);
    constexpr int STEP = LAYOUT.nBits / 8, RED = LAYOUT.nRed, GREEN = LAYOUT.nGreen, BLUE = LAYOUT.nBlue;
    constexpr int PAD = LAYOUT.nPad;
#pragma omp simd
    for (int x = 0; x < nWidth; ++x) {
        const std::uint8_t byFirst = pFirst[x], bySecond = pSecond[x], byThird = pThird[x];
        const int nCb = bySecond - 128, nCr = byThird - 128;
        // The products must fit 16 signed bits. The largest factor, 227, reaches -29056 at a
        // chroma of -128.
        pPixels[STEP * x + RED] = RGB_PLANES ? byFirst : AddChroma(byFirst, std::int16_t(179 * nCr));
        // Both products are added before the shift, so the fraction is cut off once; the sum is at
        // most 17024.
        pPixels[STEP * x + GREEN] = RGB_PLANES ? bySecond : AddChroma(byFirst, std::int16_t(-90 * nCr - 43 * nCb));
        pPixels[STEP * x + BLUE] = RGB_PLANES ? byThird : AddChroma(byFirst, std::int16_t(227 * nCb));
        // Without a fourth byte PAD is negative, and the store would hit a wrong place, so it is
        // not even compiled.
        if constexpr (PAD >= 0)
            pPixels[STEP * x + PAD] = 0;
    }
}

// Calls work.operator()<format>() for a colour format.
template <class Work> void WithFormat(Format format, Work work)
{
    switch (format) {
    case Format::RGBX:
        return work.template operator()<Format::RGBX>();
    case Format::XRGB:
        return work.template operator()<Format::XRGB>();
    case Format::BGR:
        return work.template operator()<Format::BGR>();
    case Format::BGRX:
        return work.template operator()<Format::BGRX>();
    // GRAY would end up here too and be treated as three bytes a pixel, so callers must deal with
    // it first.
    default:
        return work.template operator()<Format::RGB>();
    }
}
} // namespace

void SplitRow(const std::uint8_t *pPixels, Format format, bool bAdobeRGB, std::array<std::uint8_t *, 3> planes,
              int nWidth)
{
    // Only the first plane is written; the other two keep what they held.
    if (format == Format::GRAY) {
        std::copy_n(pPixels, nWidth, planes[0]);
        return;
    }
    WithFormat(format, [&]<Format FORMAT>() {
        if (bAdobeRGB)
            Split<FORMAT, true>(pPixels, planes[0], planes[1], planes[2], nWidth);
        else
            Split<FORMAT, false>(pPixels, planes[0], planes[1], planes[2], nWidth);
    });
}

void MergeRow(std::array<const std::uint8_t *, 3> planes, bool bAdobeRGB, std::uint8_t *pPixels, Format format,
              int nWidth)
{
    if (format == Format::GRAY) {
        std::copy_n(planes[0], nWidth, pPixels);
        return;
    }
    // Format and flag are looked at once per row, and the loop chosen here runs without them.
    WithFormat(format, [&]<Format FORMAT>() {
        if (bAdobeRGB)
            Merge<FORMAT, true>(planes[0], planes[1], planes[2], pPixels, nWidth);
        else
            Merge<FORMAT, false>(planes[0], planes[1], planes[2], pPixels, nWidth);
    });
}
} // namespace jpeg
