/*
 * Turns a page into one byte per pixel, as brightness or as 0 and 1, at full size or thinned out.
 * Sample does this for every form but full-size colour brightness, which has a row loop of its
 * own; it takes a Grid of source positions and a function that reads one pixel. Thinning picks
 * single pixels and averages nothing.
 */
#include "analysis/blank/Converters.h"

#include "base/Threads.h"
#include "platform/Vectors.h"

namespace blank
{
namespace
{
constexpr int MIDDLE_LEVEL = 128;

std::uint8_t Luma(const std::uint8_t *pRed)
{
    // The weights add up to 65536, so the shift by 16 brings white back to exactly 255, and the
    // sum fits in 32 bits.
    return std::uint8_t((19595u * pRed[0] + 38470u * pRed[1] + 7471u * pRed[2]) >> 16);
}

int BitAt(const std::uint8_t *pRow, int x)
{
    // The leftmost pixel is the highest bit: x = 10 reads byte 1 and shifts it right by 5.
    return pRow[x / 8] >> (7 - x % 8) & 1;
}

// The same page, beginning with the red of its first pixel.
ConstPage FromRed(ConstPage color)
{
    color.pPixels += LayoutOf(color.format).nRed;
    return color;
}

template <int BYTES> VECTOR_FORMS void LumaRow(const std::uint8_t *pRed, std::uint8_t *pGray, int nWidth)
{
#pragma omp simd
    for (int x = 0; x < nWidth; ++x)
        pGray[x] = Luma(pRed + std::ptrdiff_t(x) * BYTES);
}

// nWidth x nHeight pixels, each level(row, x) of a pixel of the source; these lie nStep apart, from xFirst and yFirst
// on.
struct Grid {
    int nWidth, nHeight;
    int nStep = 1, xFirst = 0, yFirst = 0;
};

template <class Level> PageBuffer Sample(const ConstPage &src, const Grid &grid, Level level)
{
    PageBuffer gray = MakePage(grid.nWidth, grid.nHeight);
    if (!gray)
        return {};
    ForRows(grid.nHeight, [&](int y) {
        const auto [nWidth, nHeight, nStep, xFirst, yFirst] = grid;
        const std::uint8_t *pSrc = src.Row(yFirst + y * nStep);
        std::uint8_t *pGray = gray.Row(y);
        for (int x = 0; x < nWidth; ++x)
            pGray[x] = std::uint8_t(level(pSrc, xFirst + x * nStep));
    });
    return gray;
}

Grid AllPixels(const ConstPage &page)
{
    return {page.nWidth, page.nHeight};
}

Grid BlockEnds(const ConstPage &page, int nFactor)
{
    // The remainder is skipped at the left and top, so that the last sample is the last pixel: a
    // width of 103 by 4 gives 25 columns, from 6 to 6 + 24 * 4 = 102.
    return {page.nWidth / nFactor, page.nHeight / nFactor, nFactor, nFactor - 1 + page.nWidth % nFactor,
            nFactor - 1 + page.nHeight % nFactor};
}
} // namespace

PageBuffer RGBToGray8(const ConstPage &color)
{
    PageBuffer gray = MakePage(color.nWidth, color.nHeight);
    if (!gray)
        return {};
    const ConstPage src = FromRed(color);
    const auto lumaRow = src.PixelBytes() == 3 ? LumaRow<3> : LumaRow<4>;
    ForRows(src.nHeight, [&](int y) { lumaRow(src.Row(y), gray.Row(y), src.nWidth); });
    return gray;
}

PageBuffer BWToBitMatrix(const ConstPage &bw)
{
    return Sample(bw, AllPixels(bw), BitAt);
}

PageBuffer GrayToBitMatrix(const ConstPage &gray)
{
    return Sample(gray, AllPixels(gray), [](const std::uint8_t *pRow, int x) { return pRow[x] > MIDDLE_LEVEL; });
}

PageBuffer RGBToBitMatrix(const ConstPage &color)
{
    return Sample(FromRed(color), AllPixels(color), [nBytes = color.PixelBytes()](const std::uint8_t *pRow, int x) {
        const std::uint8_t *pRed = pRow + x * nBytes;
        // The division drops the fraction, so a sum of 386 still gives 0 and 387 is the first to
        // give 1.
        return (pRed[0] + pRed[1] + pRed[2]) / 3 > MIDDLE_LEVEL;
    });
}

PageBuffer GrayReduce(const ConstPage &gray, int nFactor)
{
    PageBuffer small = Sample(gray, BlockEnds(gray, nFactor), [](const std::uint8_t *pRow, int x) { return pRow[x]; });
    if (small && small.Extent() > 1)
        small.pPixels[0] = small.pPixels[1];
    return small;
}

PageBuffer ColorReduceToGray(const ConstPage &color, int nFactor)
{
    return Sample(FromRed(color), BlockEnds(color, nFactor),
                  [nBytes = color.PixelBytes()](const std::uint8_t *pRow, int x) { return Luma(pRow + x * nBytes); });
}

PageBuffer BWReduceToGray8(const ConstPage &bw, int nFactor)
{
    // The width is first cut to a multiple of 8: 103 pixels by 4 give 96 / 4 = 24 columns, and the
    // last 7 pixels are not read.
    return Sample(bw, {bw.nWidth / 8 * 8 / nFactor, bw.nHeight / nFactor, nFactor},
                  [](const std::uint8_t *pRow, int x) { return 255 * BitAt(pRow, x); });
}
} // namespace blank
