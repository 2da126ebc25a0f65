// Black-and-white pages as Group 4 streams, raw or in a TIFF file.
#pragma once

#include "Quillmarch.h"

#include <cstdint>

// Codes the page and puts the result in the place of *ppPage: with OutImage.BW.Compression BWCOMPRESSION_G4TIFF a whole
// TIFF file, with BWCOMPRESSION_G4RAW the stream alone. It belongs to the caller; its size stands in the three
// OutImage.BW.G4Size bytes. The block that *ppPage held before, usually pPage itself, is given back.
// ERR_NOTSUPPORT for other compressions, ERR_BADVALUE for a page without pixels, ERR_LOWMEMORY; *ppPage then stays as
// it was, except that it is null when there was no memory for the result itself.
std::int32_t SaveBWToG4Tiff(const std::uint8_t *pPage, const std::uint32_t *punWidth, const std::uint32_t *punHeight,
                            std::uint32_t unBytesPerLine, std::uint32_t unXRes, std::uint32_t unYRes, NIDATA *pNi,
                            std::uint8_t **ppPage);

// Puts the stream of unSize bytes behind a TIFF header of 168 bytes in pOutput, and writes both to the file szPath too
// when that is not null. ERR_BADVALUE without a stream or with a size that no image has, ERR_NOTSUPPORT for bits and
// samples of a pixel that are not 1, 8 or 24 and 1 or 3, else 0: also when the file cannot be written.
std::int32_t SaveG4Tiff(const std::uint8_t *pStream, std::int32_t nWidth, std::int32_t nHeight,
                        std::int32_t nBytesPerLine, std::int16_t nBits, std::uint16_t unSamples, std::uint32_t unXRes,
                        std::uint32_t unYRes, const char *szPath, std::uint8_t *pOutput, std::uint32_t unSize);

// 0 is the lowest bit.
constexpr std::uint8_t GetBitValue(std::uint8_t byValue, int nBit)
{
    return byValue >> nBit & 1;
}
