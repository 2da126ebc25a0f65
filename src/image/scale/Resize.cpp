// Nearest-neighbour and bilinear reduction, with the columns' source positions in a table. Neither averages over the
// area of a destination pixel, so a strong reduction can lose thin lines.
#include "image/scale/Resize.h"

#include "base/Threads.h"
#include "image/PixelFormats.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace
{
bool HasBytePixels(const ConstPage &page)
{
    return page.Bits() >= 8 && page.format <= Format::XRGB;
}

// Where the colour of a pixel begins in its row.
std::int32_t OffsetOf(const ConstPage &page, std::int64_t x)
{
    return std::int32_t(x) * page.PixelBytes() + LayoutOf(page.format).nRed;
}

// convert(pTo, pFrom) makes one pixel.
template <int DST_BYTES, class Convert>
void PickPixels(const ConstPage &src, const Page &dst, const std::int32_t *panColumns, Convert convert)
{
    ForRows(dst.nHeight, [&](int y) {
        const std::uint8_t *pRow = src.Row(int(std::int64_t(y) * src.nHeight / dst.nHeight));
        std::uint8_t *pTo = dst.Row(y);
        const std::int32_t *panFrom = panColumns; // a local, which no byte written can change
        for (int x = 0, nWidth = dst.nWidth; x < nWidth; ++x)
            convert(pTo + std::ptrdiff_t(x) * DST_BYTES, pRow + panFrom[x]);
    });
}

// Two neighbours, as byte offsets in a row or as rows, and the weight of the second, in 1/128.
struct Between {
    std::int32_t nFirst, nSecond, nWeight;
};

Between PlaceBetween(std::int64_t llIndex, std::int64_t llSrcLength, int nDstLength)
{
    const std::int64_t llPlace = llIndex * llSrcLength * 128 / nDstLength, llFirst = llPlace >> 7;
    return {std::int32_t(llFirst), std::int32_t(std::min(llFirst + 1, llSrcLength - 1)), std::int32_t(llPlace & 127)};
}

// blend(i) interpolates byte i of the pixel, and toGray(blend) makes the gray pixel.
template <class ToGray> void BlendPixels(const ConstPage &src, const Page &gray, const Between *pColumns, ToGray toGray)
{
    ForRows(gray.nHeight, [&](int y) {
        const Between rows = PlaceBetween(y, src.nHeight, gray.nHeight);
        const std::uint8_t *pUpper = src.Row(rows.nFirst), *pLower = src.Row(rows.nSecond);
        std::uint8_t *pDst = gray.Row(y);
        for (int x = 0, nWidth = gray.nWidth; x < nWidth; ++x) {
            const Between &column = pColumns[x];
            const int nLeft = 128 - column.nWeight, nRight = column.nWeight;
            pDst[x] = toGray([&](int i) {
                const int nUpper = pUpper[column.nFirst + i] * nLeft + pUpper[column.nSecond + i] * nRight;
                const int nLower = pLower[column.nFirst + i] * nLeft + pLower[column.nSecond + i] * nRight;
                return (nUpper * (128 - rows.nWeight) + nLower * rows.nWeight) >> 14;
            });
        }
    });
}
} // namespace

std::int32_t ResizeNearestConvert(const ConstPage &src, const Page &dst)
{
    if (!HasBytePixels(src) || !HasBytePixels(dst))
        return ERR_BADVALUE;
    const Buffer<std::int32_t> columns = MakeRows<std::int32_t>(1, dst.nWidth);
    if (!columns)
        return ERR_LOWMEMORY;
    for (std::int64_t x = 0; x < dst.nWidth; ++x)
        columns[std::size_t(x)] = OffsetOf(src, x * src.nWidth / dst.nWidth);
    if (!src.IsColor() && dst.format == Format::GRAY)
        PickPixels<1>(src, dst, columns.get(), [](std::uint8_t *pTo, const std::uint8_t *pFrom) { *pTo = *pFrom; });
    else if (dst.format == Format::GRAY)
        PickPixels<1>(src, dst, columns.get(), [](std::uint8_t *pTo, const std::uint8_t *pFrom) {
            *pTo = WeighGray(pFrom[0], pFrom[1], pFrom[2]);
        });
    else if (src.IsColor() && dst.format == Format::RGB)
        PickPixels<3>(src, dst, columns.get(),
                      [](std::uint8_t *pTo, const std::uint8_t *pFrom) { std::memcpy(pTo, pFrom, 3); });
    return 0;
}

std::int32_t ResizeBilinearConvert(const ConstPage &src, const Page &gray)
{
    if (!HasBytePixels(src) || gray.format != Format::GRAY)
        return ERR_BADVALUE;
    const Buffer<Between> columns = MakeRows<Between>(1, gray.nWidth);
    if (!columns)
        return ERR_LOWMEMORY;
    for (int x = 0; x < gray.nWidth; ++x) {
        const Between column = PlaceBetween(x, src.nWidth, gray.nWidth);
        columns[std::size_t(x)] = {OffsetOf(src, column.nFirst), OffsetOf(src, column.nSecond), column.nWeight};
    }
    if (src.IsColor())
        BlendPixels(src, gray, columns.get(), [](auto blend) { return WeighGray(blend(0), blend(1), blend(2)); });
    else
        BlendPixels(src, gray, columns.get(), [](auto blend) { return std::uint8_t(blend(0)); });
    return 0;
}
