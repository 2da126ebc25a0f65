// Rows of pixels become gray levels, at about the speed of reading them.
#pragma once

#include <cstdint>

// Three tenths of the first byte of each pixel, six of the second and one of the third, rounded down. Pixels have 3 or
// 4 bytes.
template <int PIXEL_BYTES> void LuminanceRow(std::uint8_t *pDst, const std::uint8_t *pSrc, int nPixels);

// Looks each level up in a table of 256. pDst may be pSrc.
void MapLevels(std::uint8_t *pDst, const std::uint8_t *pSrc, int nCount, const std::uint8_t *pTable);
