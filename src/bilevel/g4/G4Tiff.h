// Black-and-white pages as Group 4 streams, raw or in a TIFF file.
#pragma once

#include "image/Page.h"
#include "Quillmarch.h"

#include <cstdint>

constexpr bool AsksForG4(const NIDATA &ni)
{
    return ni.OutImage.BW.Compression == BWCOMPRESSION_G4TIFF || ni.OutImage.BW.Compression == BWCOMPRESSION_G4RAW;
}

// Codes the page and puts the result in the place of *ppPage: with OutImage.BW.Compression BWCOMPRESSION_G4TIFF a whole
// TIFF file at the record's resolution, with BWCOMPRESSION_G4RAW the stream alone. It belongs to the caller; its size
// stands in the three OutImage.BW.G4Size bytes. The block that *ppPage held before, usually the page itself, is given
// back. ERR_NOTSUPPORT for other compressions, ERR_BADVALUE for a page without pixels, ERR_LOWMEMORY; *ppPage and the
// record then stay as they were.
std::int32_t SaveBWToG4Tiff(const ConstPage &page, NIDATA &ni, std::uint8_t **ppPage);

// The same for the result that OutImage describes: ImageWidth x ImageHeight pixels in lines of BW.BytesPerLine.
std::int32_t SaveResultAsG4(NIDATA &ni, std::uint8_t **pDes);

// Puts the stream of unSize bytes, coded from the page, behind a TIFF header of 168 bytes in pOutput, and writes both
// to the file szPath too when that is not null. The codes of SaveTiffFile, and ERR_BADVALUE without a stream.
std::int32_t SaveG4Tiff(const std::uint8_t *pStream, std::uint32_t unSize, const ConstPage &page, Resolution resolution,
                        const char *szPath, std::uint8_t *pOutput);

// 0 is the lowest bit.
constexpr std::uint8_t GetBitValue(std::uint8_t byValue, int nBit)
{
    return byValue >> nBit & 1;
}
