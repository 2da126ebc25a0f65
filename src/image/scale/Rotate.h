// Turns of a page by right angles.
#pragma once

#include "image/Page.h"

#include <cstdint>

// In 1/128 degree, counter-clockwise as the page is seen.
constexpr std::uint32_t ANGLE_90 = 11520, ANGLE_180 = 23040, ANGLE_270 = 34560;

// Turns a page and reports what it has become. *ppDst is a Destination that is resized, and may be the source. Rows of
// the source may be padded; after a quarter turn they are not.
//
// Black and white turns by whole bytes: the bits that fill up a line count as pixels, a line that is shorter than the
// width has only the pixels that it holds, and a quarter turn loses the up to seven rows that make no byte, the bottom
// ones by ANGLE_90, the top ones by ANGLE_270.
//
// 0, or ERR_LOWMEMORY. For other angles and for Format::NONE the page is not turned and *pTurned is not written.
std::int32_t RotateImageRightAngle(const ConstPage &src, std::uint8_t **ppDst, std::uint32_t unAngle, Page *pTurned);

// The same turn of a gray or colour page into one of its format and the turned size, which may be a region of a larger
// one. They do not overlap.
void RotateIntoPage(const ConstPage &src, const Page &dst, std::uint32_t unAngle);
