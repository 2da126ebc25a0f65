/*
 * Writes a page as a TIFF file: a fixed header and then all rows as one strip. Both save functions
 * go through Save and differ only in how they make the path. Save checks the page, narrows it to
 * what its lines hold, probes the pixels, packs them and writes header and strip together.
 * CheckTiffPage must come before WithinLines, which relies on a positive line length.
 */
#include "image/Tiff.h"

#include "base/Guard.h"
#include "base/Log.h"
#include "platform/Paths.h"
#include "Quillmarch.h"

#include <cstddef>
#include <string>

namespace
{
constexpr std::uint16_t SHORT = 3, LONG = 4, RATIONAL = 5;

// The path is made only after the pixels have been probed: a fault would leak its string.
template <class MakePath> std::int32_t Save(ConstPage page, Resolution resolution, MakePath makePath)
{
    if (const std::int32_t lResult = CheckTiffPage(page))
        return lResult;
    page = WithinLines(page);
    const std::uint64_t unStripBytes = std::uint64_t(page.RowBytes()) * std::uint64_t(page.nHeight);
    // Tested again because narrowing can leave no pixel: an RGB line of 2 bytes holds 16 / 24 = 0.
    if (page.IsEmpty() || unStripBytes > UINT32_MAX - sizeof(TiffHeader)) // the offsets in the file have 32 bits
        return ERR_BADVALUE;
    ReadEveryPage(page.pPixels, page.Extent());
    // Padding must not get into the strip. Without memory for a copy this tests false, which is
    // logged below like a failed write and still returns 0.
    const PackedPage strip = Packed(page);
    const TiffHeader header =
        MakeTiffHeader(page, resolution, TIFF_UNCOMPRESSED, TIFF_BLACK_IS_ZERO, std::uint32_t(unStripBytes));
    const std::string path = makePath();
    if (!strip || !platform::WriteFile(path, {reinterpret_cast<const char *>(&header), sizeof header},
                                       {reinterpret_cast<const char *>(strip.pPixels), unStripBytes}))
        QM_LOG_AT(LOG_PLAIN, "Save tiff file \"%s\" failed.\n", path.c_str());
    return 0;
}
} // namespace

std::int32_t CheckTiffPage(const ConstPage &page)
{
    if (!page || page.IsEmpty() || page.nBytesPerLine < 1)
        return ERR_BADVALUE;
    return page.format == Format::BW || page.format == Format::GRAY || page.format == Format::RGB ? 0 : ERR_NOTSUPPORT;
}

ConstPage WithinLines(ConstPage page)
{
    // An RGB page 100 pixels wide with lines of 200 bytes becomes 1600 / 24 = 66 wide. The test of
    // Bits keeps a page without a format from dividing by zero.
    if (BytesOfPixels(page.nWidth, page.format) > page.nBytesPerLine && page.Bits() > 0)
        page.nWidth = int(std::int64_t(page.nBytesPerLine) * 8 / page.Bits());
    return page;
}

// The entries stand in ascending order of their tags, as TIFF demands. A SHORT value may be stored
// as a 32-bit number because little-endian order puts its two bytes first in the field.
TiffHeader MakeTiffHeader(const ConstPage &page, Resolution resolution, std::uint16_t unCompression,
                          std::uint16_t unZero, std::uint32_t unStripBytes)
{
    const bool bColor = page.IsColor();
    // Three 16-bit depths take 6 bytes and do not fit in an entry's 4, so a colour page's entry
    // holds their offset instead; for one channel the depth itself fits.
    const std::uint32_t unColorBits = offsetof(TiffHeader, aunColorBits);
    TiffHeader header = {
        .acOrder = {'I', 'I'},
        .unMagic = 42,
        .unDirectory = offsetof(TiffHeader, unEntries),
        .unEntries = 11,
        .aEntries =
            {
                {254, LONG, 1, 0}, // nothing special about the image
                {256, LONG, 1, std::uint32_t(page.nWidth)},
                {257, LONG, 1, std::uint32_t(page.nHeight)},
                {258, SHORT, bColor ? 3u : 1u, bColor ? unColorBits : std::uint32_t(page.Bits())},
                {259, SHORT, 1, unCompression},
                {262, SHORT, 1, bColor ? 2u : unZero}, // what the values mean; 2: red, green, blue
                {273, LONG, 1, sizeof(TiffHeader)},
                {277, SHORT, 1, bColor ? 3u : 1u},
                {279, LONG, 1, unStripBytes},
                {282, RATIONAL, 1, offsetof(TiffHeader, aunXRes)},
                {283, RATIONAL, 1, offsetof(TiffHeader, aunYRes)},
            },
        .unNextDirectory = 0,
        .aunXRes = {std::uint32_t(resolution.nX), 1},
        .aunYRes = {std::uint32_t(resolution.nY), 1},
        .aunColorBits = {},
    };
    // For one channel these stay 0, and no entry points to them.
    if (bColor)
        for (std::uint16_t &unBits : header.aunColorBits)
            unBits = 8;
    return header;
}

std::int32_t SaveTiffFile(const ConstPage &page, Resolution resolution, const char *szPath)
{
    return Save(page, resolution, [=] { return std::string(szPath); });
}

std::int32_t SaveTiffFileW(const ConstPage &page, Resolution resolution, const wchar_t *szPath)
{
    return Save(page, resolution, [=] { return platform::PathFromWide(szPath); });
}
