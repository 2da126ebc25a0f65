/*
 * Turns a page into one block of header, palette and pixel rows, the form of a Windows
 * device-independent bitmap. MakeBitmap sizes the block and fills the parts in that order. Colour
 * rows have no palette and go through CopyRowBlueFirst, while other rows are copied as they are
 * and get a gray ramp.
 */
#include "marks/barcode/Bitmap.h"

#include "base/Threads.h"

#include <bit>

namespace barcode
{
namespace
{
struct BitmapHeader {
    std::uint32_t unHeaderSize = sizeof(BitmapHeader);
    std::int32_t lWidth, lHeight; // a positive height says that the rows go from the bottom up
    std::uint16_t unPlanes = 1, unBits;
    std::uint32_t unCompression = 0, unImageSize;
    std::int32_t lXPixelsPerMetre, lYPixelsPerMetre;
    std::uint32_t unColors, unImportantColors;
};
// The struct is copied into the block byte for byte, so its layout in memory must be that of the
// format.
static_assert(sizeof(BitmapHeader) == 40 && std::endian::native == std::endian::little);

constexpr int PALETTE_ENTRY = 4; // blue, green, red and a zero

std::int32_t PerMetre(int nDpi)
{
    // A metre has 39.37 inches, and the half rounds to the nearest: 200 dpi become 7874.
    return std::int32_t(nDpi * 39.37 + 0.5);
}

void CopyRowBlueFirst(std::uint8_t *pDst, const std::uint8_t *pSrc, int nWidth, PixelLayout layout)
{
    const int nBytes = layout.nBits / 8;
    for (int x = 0; x < nWidth; ++x, pDst += nBytes, pSrc += nBytes) {
        pDst[0] = pSrc[layout.nBlue];
        pDst[1] = pSrc[layout.nGreen];
        pDst[2] = pSrc[layout.nRed];
    }
}
} // namespace

Bitmap MakeBitmap(const ConstPage &page, Resolution resolution)
{
    const std::uint32_t unColors = page.IsColor() ? 0 : 1 << page.Bits();
    // Rows of a bitmap are padded to a multiple of four bytes, so 5 bytes take up 8.
    const std::uint64_t unStride = (std::uint64_t(page.RowBytes()) + 3) / 4 * 4, unImageSize = unStride * page.nHeight;
    const std::uint64_t unSize = sizeof(BitmapHeader) + unColors * PALETTE_ENTRY + unImageSize;
    Bitmap bitmap = {MakeBuffer<std::uint8_t>(unSize, ZERO_FILLED), std::uint32_t(unSize)};
    if (!bitmap.bytes)
        return {};

    const BitmapHeader header = {.lWidth = page.nWidth,
                                 .lHeight = page.nHeight,
                                 .unBits = std::uint16_t(page.Bits()),
                                 .unImageSize = std::uint32_t(unImageSize),
                                 .lXPixelsPerMetre = PerMetre(resolution.nX),
                                 .lYPixelsPerMetre = PerMetre(resolution.nY),
                                 .unColors = unColors,
                                 .unImportantColors = page.format == Format::BW ? unColors : 0};
    std::memcpy(bitmap.bytes.get(), &header, sizeof header);
    std::uint8_t *const pPalette = bitmap.bytes.get() + sizeof header;
    // One bit gives the grays 0 and 255, and with eight bits entry i is gray i. The fourth byte
    // stays zero from the allocation.
    for (std::uint32_t i = 0; i < unColors; ++i)
        std::memset(pPalette + i * PALETTE_ENTRY, int(i * 255 / (unColors - 1)), 3);

    ForRows(page.nHeight, [&](int y) {
        // Row 0 of the page lands last. Each y has a target of its own, so the order of the rows
        // does not matter.
        std::uint8_t *pRow = pPalette + unColors * PALETTE_ENTRY + (page.nHeight - 1 - y) * unStride;
        if (page.IsColor())
            CopyRowBlueFirst(pRow, page.Row(y), page.nWidth, LayoutOf(page.format));
        else
            std::memcpy(pRow, page.Row(y), page.RowBytes());
    });
    return bitmap;
}
} // namespace barcode
