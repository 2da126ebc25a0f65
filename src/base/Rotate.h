// Turns of a page by right angles.
#pragma once

#include <cstdint>

// In 1/128 degree, counter-clockwise as the page is seen.
constexpr std::uint32_t ANGLE_90 = 11520, ANGLE_180 = 23040, ANGLE_270 = 34560;

// Turns a page of 1, 8, 24 or 32 bits a pixel and reports what it has become. In place when *ppDst is pSrc; else into
// the block *ppDst, which is made or made larger, and is the caller's. Rows of the source may be padded; after a
// quarter turn they are not.
//
// Black and white turns by whole bytes: the bits that fill up a row count as pixels, and a quarter turn loses the up to
// seven rows that make no byte, the bottom ones by ANGLE_90, the top ones by ANGLE_270.
//
// 0, or SS_LOWMEMORY. Of other angles and depths nothing is converted and nothing reported.
std::int32_t RotateImageRightAngle(std::uint8_t *pSrc, std::uint8_t **ppDst, std::uint32_t unBitsPerPixel,
                                   std::uint32_t unWidth, std::int32_t nHeight, std::uint32_t unBytesPerLine,
                                   std::int32_t *pnBytesPerLine, std::int32_t *pnWidth, std::int32_t *pnHeight,
                                   std::uint32_t unAngle);
