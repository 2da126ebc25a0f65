// TIFF files with one strip behind a fixed header.
#pragma once

#include "image/Page.h"

#include <cstdint>

// Uncompressed, for any viewer: black and white, gray or RGB. Lines too short for the width give a narrower image.
// ERR_BADVALUE without pixels or with a size that no image has, ERR_NOTSUPPORT for other formats, else 0: also when the
// file cannot be written.
std::int32_t SaveTiffFile(const ConstPage &page, Resolution resolution, const char *szPath);
std::int32_t SaveTiffFileW(const ConstPage &page, Resolution resolution, const wchar_t *szPath);

constexpr std::uint16_t TIFF_UNCOMPRESSED = 1;
constexpr std::uint16_t TIFF_GROUP4 = 4;
constexpr std::uint16_t TIFF_WHITE_IS_ZERO = 0;
constexpr std::uint16_t TIFF_BLACK_IS_ZERO = 1;

#pragma pack(push, 1)
struct TiffEntry {
    std::uint16_t unTag, unType;
    std::uint32_t unCount, unValue; // the value, or where in the file it stands
};

// As it stands in the file, little-endian; the strip follows.
struct TiffHeader {
    char acOrder[2];
    std::uint16_t unMagic;
    std::uint32_t unDirectory;
    std::uint16_t unEntries;
    TiffEntry aEntries[11];
    std::uint32_t unNextDirectory;
    std::uint32_t aunXRes[2], aunYRes[2]; // numerator, denominator
    std::uint16_t aunColorBits[3];
};
#pragma pack(pop)
static_assert(sizeof(TiffHeader) == 168);

// Whether a file can hold the page: 0, or the codes of SaveTiffFile.
std::int32_t CheckTiffPage(const ConstPage &page);

// The page with no more pixels in a row than its lines hold.
ConstPage WithinLines(ConstPage page);

// unZero says what 0 means in an image of 1 or 8 bits: TIFF_WHITE_IS_ZERO or TIFF_BLACK_IS_ZERO.
TiffHeader MakeTiffHeader(const ConstPage &page, Resolution resolution, std::uint16_t unCompression,
                          std::uint16_t unZero, std::uint32_t unStripBytes);
