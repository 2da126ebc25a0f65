/*
 * Writes a pixel buffer as an uncompressed TIFF file with one strip: the header in front, the rows
 * behind it without padding. Both save functions gather their arguments in an Image, let Prepare
 * check and narrow it, and open the file in Write only when that has succeeded. MakeTiffHeader
 * serves other compressions as well, so it takes the size of the strip from its caller.
 */
#include "base/Tiff.h"

#include "base/Guard.h"
#include "base/Log.h"
#include "platform/Paths.h"
#include "Quillmarch.h"

#include <cstddef>
#include <cstdio>
#include <string>

namespace
{
constexpr std::uint16_t SHORT = 3, LONG = 4, RATIONAL = 5;

// Rounds up to whole bytes: 10 pixels of 1 bit take (10 + 7) / 8 = 2. llWidth makes the product 64
// bits wide.
std::int64_t RowBytes(std::int64_t llWidth, std::int16_t nBits)
{
    return (nBits * llWidth + 7) / 8;
}

struct Image {
    const std::uint8_t *pPixels;
    std::int32_t nWidth, nHeight, nBytesPerLine;
    std::int16_t nBits;
    std::uint16_t unSamples;
    std::uint32_t unXRes, unYRes;
};

std::int64_t StripBytes(const Image &image)
{
    return RowBytes(image.nWidth, image.nBits) * image.nHeight;
}

std::int32_t Check(const Image &image)
{
    if (!image.pPixels || image.nWidth < 1 || image.nHeight < 1 || image.nBytesPerLine < 1)
        return ERR_BADVALUE;
    if (image.unSamples != 1 && image.unSamples != 3)
        return ERR_NOTSUPPORT;
    if (image.nBits != 1 && image.nBits != 8 && image.nBits != 24)
        return ERR_NOTSUPPORT;
    return 0;
}

// Pixels that end before their size says fault here, where no file is open yet and no text would be lost.
std::int32_t Prepare(Image &image)
{
    if (const std::int32_t lResult = Check(image))
        return lResult;
    // The width is cut before anything is computed from it: a row then has at most nBytesPerLine
    // bytes, so the strip's size stays within 64 bits and no row is read past its end.
    image.nWidth = TiffWidth(image.nWidth, image.nBytesPerLine, image.nBits);
    if (StripBytes(image) > std::int64_t(UINT32_MAX - sizeof(TiffHeader))) // the offsets in the file have 32 bits
        return ERR_BADVALUE;
    // The last row counts without its padding, which the caller's buffer may lack: 10 pixels of 1
    // bit, 3 rows and 4 bytes per line make 4 * 2 + 2 = 10 bytes.
    ReadEveryPage(image.pPixels, std::uint64_t(image.nBytesPerLine) * std::uint64_t(image.nHeight - 1) +
                                     std::uint64_t(RowBytes(image.nWidth, image.nBits)));
    return 0;
}

void Write(const Image &image, const std::string &path)
{
    std::FILE *pFile = platform::OpenFile(path, "wb");
    if (!pFile) {
        QM_LOG_AT(LOG_PLAIN, "Save tiff file \"%s\" failed.\n", path.c_str());
        return;
    }
    const TiffHeader header =
        MakeTiffHeader(image.nWidth, image.nHeight, image.nBits, image.unSamples, image.unXRes, image.unYRes,
                       TIFF_UNCOMPRESSED, TIFF_BLACK_IS_ZERO, std::uint32_t(StripBytes(image)));
    std::fwrite(&header, sizeof header, 1, pFile);
    // Padding is left out, so that the strip is as long as the header says.
    const std::size_t nRowBytes = std::size_t(RowBytes(image.nWidth, image.nBits));
    for (std::int32_t y = 0; y < image.nHeight; ++y)
        std::fwrite(image.pPixels + std::size_t(y) * std::size_t(image.nBytesPerLine), 1, nRowBytes, pFile);
    std::fclose(pFile);
}
} // namespace

std::int32_t TiffWidth(std::int32_t nWidth, std::int32_t nBytesPerLine, std::int16_t nBits)
{
    if (RowBytes(nWidth, nBits) <= nBytesPerLine)
        return nWidth;
    // 100 bytes at 24 bits hold 800 / 24 = 33 whole pixels; the odd byte is dropped.
    return std::int32_t(std::int64_t(nBytesPerLine) * 8 / nBits);
}

// Entries stand in ascending order of their tags, as TIFF demands. A value that does not fit into
// an entry's four bytes is replaced by its offset: the resolutions and, for colour, the three
// sample sizes. The fields go out as they lie in memory, which has to be little-endian to match
// 'II'.
TiffHeader MakeTiffHeader(std::int32_t nWidth, std::int32_t nHeight, std::int16_t nBits, std::uint16_t unSamples,
                          std::uint32_t unXRes, std::uint32_t unYRes, std::uint16_t unCompression, std::uint16_t unZero,
                          std::uint32_t unStripBytes)
{
    const bool bColor = nBits == 24;
    const std::uint32_t unColorBits = offsetof(TiffHeader, aunColorBits);
    TiffHeader header = {
        .acOrder = {'I', 'I'},
        .unMagic = 42,
        .unDirectory = offsetof(TiffHeader, unEntries),
        .unEntries = 11,
        .aEntries =
            {
                {254, LONG, 1, 0}, // nothing special about the image
                {256, LONG, 1, std::uint32_t(nWidth)},
                {257, LONG, 1, std::uint32_t(nHeight)},
                {258, SHORT, bColor ? 3u : 1u, bColor ? unColorBits : std::uint32_t(nBits)},
                {259, SHORT, 1, unCompression},
                {262, SHORT, 1, bColor ? 2u : unZero}, // what the values mean; 2: red, green, blue
                {273, LONG, 1, sizeof(TiffHeader)},
                {277, SHORT, 1, unSamples},
                {279, LONG, 1, unStripBytes},
                {282, RATIONAL, 1, offsetof(TiffHeader, aunXRes)},
                {283, RATIONAL, 1, offsetof(TiffHeader, aunYRes)},
            },
        .unNextDirectory = 0,
        .aunXRes = {unXRes, 1},
        .aunYRes = {unYRes, 1},
        .aunColorBits = {},
    };
    if (bColor)
        for (std::uint16_t &unBits : header.aunColorBits)
            unBits = 8;
    return header;
}

std::int32_t SaveTiffFile(const void *pPixels, std::int32_t nWidth, std::int32_t nHeight, std::int32_t nBytesPerLine,
                          std::int16_t nBits, std::uint16_t unSamples, std::uint32_t unXRes, std::uint32_t unYRes,
                          const char *szPath)
{
    Image image = {
        static_cast<const std::uint8_t *>(pPixels), nWidth, nHeight, nBytesPerLine, nBits, unSamples, unXRes, unYRes};
    const std::int32_t lResult = Prepare(image);
    // A refused image leaves a file that is already there untouched. Once the image passes, szPath
    // must not be null.
    if (lResult == 0)
        Write(image, szPath);
    return lResult;
}

std::int32_t SaveTiffFileW(const void *pPixels, std::int32_t nWidth, std::int32_t nHeight, std::int32_t nBytesPerLine,
                           std::int16_t nBits, std::uint16_t unSamples, std::uint32_t unXRes, std::uint32_t unYRes,
                           const wchar_t *szPath)
{
    Image image = {
        static_cast<const std::uint8_t *>(pPixels), nWidth, nHeight, nBytesPerLine, nBits, unSamples, unXRes, unYRes};
    const std::int32_t lResult = Prepare(image);
    if (lResult == 0)
        Write(image, platform::PathFromWide(szPath));
    return lResult;
}
