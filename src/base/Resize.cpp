/*
 * Scales a page by picking or blending source pixels and changes its format in the same pass. Both
 * entry points check the modes, describe the page as a Source and work out one table of column
 * offsets that serves each row. The pixel loops then take the conversion as a lambda. A
 * Destination holds the caller's block or a new one, and HandOver must come last, since it alone
 * writes *ppDst.
 */
#include "base/Resize.h"

#include "base/Buffer.h"
#include "base/PixelFormats.h"
#include "Quillmarch.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace
{
// Modes can be combined. Such an image is accepted as one of four bytes a pixel, and not converted.
bool IsMode(std::uint32_t unMode)
{
    return unMode == GRAYIMAGE || unMode == COLORIMAGE || (unMode & (COLORIMAGE_RGBX | COLORIMAGE_XRGB));
}

int PixelSize(std::uint32_t unMode)
{
    return unMode == GRAYIMAGE ? 1 : unMode == COLORIMAGE ? 3 : 4;
}

// Takes the three exact modes only. A combined mode passes IsMode but not this test, so no
// conversion runs for it.
bool IsColor(std::uint32_t unMode)
{
    return unMode == COLORIMAGE || unMode == COLORIMAGE_RGBX || unMode == COLORIMAGE_XRGB;
}

struct Source {
    const std::uint8_t *pPixels;
    std::int64_t llWidth, llHeight;
    std::uint32_t unMode;

    int Pixel() const { return PixelSize(unMode); }
    int Red() const { return unMode == COLORIMAGE_XRGB ? 1 : 0; } // where the colour begins in a pixel
    const std::uint8_t *Row(std::int64_t y) const { return pPixels + y * llWidth * Pixel(); }
};

// A destination that is given, or one that is made and is the caller's once the work is done.
class Destination
{
  public:
    // *ppDst is only read here. Until HandOver the caller's pointer stays null, so an early return
    // leaves the caller nothing to release.
    Destination(std::uint8_t **ppDst, int nHeight, std::int64_t llRowBytes) : m_ppDst(ppDst)
    {
        if (!*ppDst)
            m_made = MakeRows<std::uint8_t>(nHeight, llRowBytes, ZERO_FILLED);
    }
    std::uint8_t *get() const { return *m_ppDst ? *m_ppDst : m_made.get(); }
    void HandOver()
    {
        if (m_made)
            *m_ppDst = m_made.release();
    }

  private:
    std::uint8_t **m_ppDst;
    Buffer<std::uint8_t> m_made;
};

// convert(pTo, pFrom) makes one pixel.
template <class Convert>
void PickPixels(const Source &src, std::uint8_t *pDst, int nWidth, int nHeight, int nDstPixel,
                const std::int32_t *panColumns, Convert convert)
{
    for (std::int64_t y = 0; y < nHeight; ++y) {
        // Rounds down, so the row stays below llHeight: from 10 rows to 4, y = 0, 1, 2, 3 picks
        // rows 0, 2, 5, 7.
        const std::uint8_t *pRow = src.Row(y * src.llHeight / nHeight);
        std::uint8_t *pTo = pDst + y * nWidth * nDstPixel;
        for (int x = 0; x < nWidth; ++x)
            convert(pTo + std::ptrdiff_t(x) * nDstPixel, pRow + panColumns[x]);
    }
}

// Two neighbours, as byte offsets in a row or as rows, and the weight of the second, in 1/128.
struct Between {
    std::int32_t nFirst, nSecond, nWeight;
};

Between PlaceBetween(std::int64_t llIndex, std::int64_t llSrcLength, int nDstLength)
{
    // The place in 1/128 of a source pixel: the whole part is the first neighbour, the low seven
    // bits weigh the second. Index 1 from 10 pixels to 4 gives 1 * 10 * 128 / 4 = 320, so pixels 2
    // and 3 with weight 64.
    const std::int64_t llPlace = llIndex * llSrcLength * 128 / nDstLength, llFirst = llPlace >> 7;
    // The last pixel has no successor and serves as its own second neighbour. From 2 pixels to 4,
    // index 3 gives 192: first 1, weight 64, and second 1 instead of 2.
    return {std::int32_t(llFirst), std::int32_t(std::min(llFirst + 1, llSrcLength - 1)), std::int32_t(llPlace & 127)};
}

// blend(i) interpolates byte i of the pixel, and toGray(blend) makes the gray pixel.
template <class ToGray>
void BlendPixels(const Source &src, std::uint8_t *pDst, int nWidth, int nHeight, const Between *pColumns, ToGray toGray)
{
    for (std::int64_t y = 0; y < nHeight; ++y) {
        const Between rows = PlaceBetween(y, src.llHeight, nHeight);
        const std::uint8_t *pUpper = src.Row(rows.nFirst), *pLower = src.Row(rows.nSecond);
        for (int x = 0; x < nWidth; ++x) {
            const Between &column = pColumns[x];
            const int nLeft = 128 - column.nWeight, nRight = column.nWeight;
            pDst[y * nWidth + x] = toGray([&](int i) {
                // The column offsets already hold the pixel size and the start of the colour, so i
                // counts from red, or from the gray byte.
                const int nUpper = pUpper[column.nFirst + i] * nLeft + pUpper[column.nSecond + i] * nRight;
                const int nLower = pLower[column.nFirst + i] * nLeft + pLower[column.nSecond + i] * nRight;
                // Each pair of weights adds to 128, so the sum is 16384 times too large and the
                // shift brings it back to 0 to 255, rounded down. Upper pixels 100 and 200 with
                // weight 64 give 19200; above black pixels and with row weight 32, the result is
                // 19200 * 96 >> 14 = 112.
                return (nUpper * (128 - rows.nWeight) + nLower * rows.nWeight) >> 14;
            });
        }
    }
}
} // namespace

std::int32_t ResizeNearestConvert(const std::uint8_t *pSrc, std::uint32_t unSrcWidth, std::uint32_t unSrcHeight,
                                  std::uint32_t unSrcMode, std::int32_t nDstWidth, std::int32_t nDstHeight,
                                  std::uint32_t unDstMode, std::uint8_t **ppDst)
{
    if (!ppDst || !IsMode(unSrcMode) || !IsMode(unDstMode))
        return ERR_BADVALUE;
    const Source src = {pSrc, unSrcWidth, unSrcHeight, unSrcMode};
    const Buffer<std::int32_t> columns = MakeRows<std::int32_t>(1, nDstWidth);
    Destination dst(ppDst, nDstHeight, std::int64_t(nDstWidth) * PixelSize(unDstMode));
    if (!columns || !dst.get())
        return ERR_LOWMEMORY;
    // Byte offsets of the picked pixels. In a COLORIMAGE_XRGB row going from 10 pixels to 4, x = 1
    // picks pixel 2, whose red is at 2 * 4 + 1 = 9.
    for (std::int64_t x = 0; x < nDstWidth; ++x)
        columns[std::size_t(x)] = std::int32_t(x * src.llWidth / nDstWidth) * src.Pixel() + src.Red();

    const auto pick = [&](int nDstPixel, auto convert) {
        PickPixels(src, dst.get(), nDstWidth, nDstHeight, nDstPixel, columns.get(), convert);
    };
    // Red() is already in the offsets, so one lambda serves the three colour layouts. A pair
    // without a branch still returns 0, and a block made here is then handed over zero-filled.
    if (unSrcMode == GRAYIMAGE && unDstMode == GRAYIMAGE)
        pick(1, [](std::uint8_t *pTo, const std::uint8_t *pFrom) { *pTo = *pFrom; });
    else if (IsColor(unSrcMode) && unDstMode == GRAYIMAGE)
        pick(1, [](std::uint8_t *pTo, const std::uint8_t *pFrom) { *pTo = WeighGray(pFrom[0], pFrom[1], pFrom[2]); });
    else if (IsColor(unSrcMode) && unDstMode == COLORIMAGE)
        pick(3, [](std::uint8_t *pTo, const std::uint8_t *pFrom) { std::memcpy(pTo, pFrom, 3); });
    dst.HandOver();
    return 0;
}

std::int32_t ResizeBilinearConvert(const std::uint8_t *pSrc, std::uint32_t unSrcWidth, std::uint32_t unSrcHeight,
                                   std::uint32_t unSrcMode, std::int32_t nDstWidth, std::int32_t nDstHeight,
                                   std::uint8_t **ppDst)
{
    if (!ppDst || !IsMode(unSrcMode))
        return ERR_BADVALUE;
    const Source src = {pSrc, unSrcWidth, unSrcHeight, unSrcMode};
    const Buffer<Between> columns = MakeRows<Between>(1, nDstWidth);
    Destination dst(ppDst, nDstHeight, nDstWidth);
    if (!columns || !dst.get())
        return ERR_LOWMEMORY;
    for (int x = 0; x < nDstWidth; ++x) {
        const Between column = PlaceBetween(x, src.llWidth, nDstWidth);
        // PlaceBetween counts in pixels. Both neighbours become byte offsets here, and the weight
        // stays as it is.
        columns[std::size_t(x)] = {column.nFirst * src.Pixel() + src.Red(), column.nSecond * src.Pixel() + src.Red(),
                                   column.nWeight};
    }
    if (unSrcMode == GRAYIMAGE)
        BlendPixels(src, dst.get(), nDstWidth, nDstHeight, columns.get(),
                    [](auto blend) { return std::uint8_t(blend(0)); });
    else if (IsColor(unSrcMode))
        BlendPixels(src, dst.get(), nDstWidth, nDstHeight, columns.get(),
                    [](auto blend) { return WeighGray(blend(0), blend(1), blend(2)); });
    dst.HandOver();
    return 0;
}
