// The resampler for gray and colour pages.
#pragma once

#include "image/Page.h"

#include <cstdint>

constexpr std::int32_t SCALE_PICK = 1;    // whole pixels
constexpr std::int32_t SCALE_NEAREST = 2; // whole pixels, rounded to the nearest
constexpr std::int32_t SCALE_LINEAR = 3;

// Scales a gray or colour page to the size of the destination, which has the same format, or RGB for a source of four
// bytes a pixel. Sizes are 1 or more.
//
// 0, ERR_NOTSUPPORT for black and white, ERR_BADVALUE for formats that differ otherwise, or ERR_LOWMEMORY. Another
// method than those above changes no size and leaves a page that would need it unwritten.
std::int32_t QMScaling(const ConstPage &src, const Page &dst, std::int32_t nMethod);
