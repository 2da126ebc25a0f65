// Conversions between pixel formats, on the caller's thread.
#pragma once

#include "Quillmarch.h"

#include <cstdint>

// Packs gray rows into bits, the leftmost pixel highest: 1 for a pixel of byThreshold or more. The nRowLength bytes of
// a source row are its pixels; destination rows are nOutBytes long, and pixels beyond them are left out. Where a source
// row ends early, the bits that its last byte lacks are byFill against the threshold, and the bytes after that are
// byFill itself. pDst may be pSrc. 0, or ERR_EXCEPTION when the buffers were not what the sizes say.
std::int32_t Gray2BW(std::uint8_t *pDst, const std::uint8_t *pSrc, std::int32_t nRows, std::int32_t nRowLength,
                     std::int32_t nOutBytes, std::uint8_t byThreshold, std::uint8_t byFill);

// The same from one channel of colour rows of nRowLength bytes: byFilter 2 takes the second byte of a pixel, 3 the
// third, any other the first.
std::int32_t Color2BW(std::uint8_t *pDst, const std::uint8_t *pSrc, std::int32_t nRows, std::int32_t nRowLength,
                      std::int32_t nOutBytes, std::uint8_t byThreshold, std::uint8_t byFill, std::uint8_t byFilter);

// Gray from the colour page of the record, whose rows follow one another without a gap: OutImage.Gray.ColorFilter 0 is
// luminance, 2 and 3 are the second and third byte of a pixel, any other is the first. A gray page is copied. The size
// goes into OutImage. pDst may be pSrc. 0, or ERR_EXCEPTION as above.
std::int32_t Color2Gray(std::uint8_t *pDst, const std::uint8_t *pSrc, NIDATA *pNi);

// 256 levels: black below byShadow, white from byHighlight on, a straight rise between them.
void BuildLevelTable(std::uint8_t *pTable, std::uint8_t byHighlight, std::uint8_t byShadow);

// Gray as the converters below and the resizers weigh it.
constexpr std::uint8_t WeighGray(int nRed, int nGreen, int nBlue)
{
    return std::uint8_t((10 * nRed + 19 * nGreen + 3 * nBlue) >> 5);
}

// From one layout of pixels to another; X is a byte without meaning, and rows follow one another without a gap. With
// ppDst null or *ppDst the source, the page is converted in place, where a growing page needs the room. With *ppDst
// null the destination is allocated for the caller. X bytes that a page gains are 0, except that those of a buffer the
// caller gives stay as they are. 0, or ERR_LOWMEMORY.
std::int32_t RGB2Gray(std::uint8_t *pSrc, std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t **ppDst);
std::int32_t RGBX2Gray(std::uint8_t *pSrc, std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t **ppDst);
std::int32_t XRGB2Gray(std::uint8_t *pSrc, std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t **ppDst);
std::int32_t RGBX2RGB(std::uint8_t *pSrc, std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t **ppDst);
std::int32_t XRGB2RGB(std::uint8_t *pSrc, std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t **ppDst);
std::int32_t RGB2RGBX(std::uint8_t *pSrc, std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t **ppDst);
std::int32_t RGB2XRGB(std::uint8_t *pSrc, std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t **ppDst);
std::int32_t RGBX2XRGB(std::uint8_t *pSrc, std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t **ppDst);
std::int32_t XRGB2RGBX(std::uint8_t *pSrc, std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t **ppDst);
