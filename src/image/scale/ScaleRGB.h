// Nearest-neighbour scaling from and to black and white, gray and colour.
#pragma once

#include "image/Page.h"

#include <cstdint>

// The ratio is that of the resolutions where both are given, else that of the sizes. The source has any format, the
// destination is black and white, gray or RGB.
//
// In a black-and-white destination black pixels are drawn and white ones left as they are: the caller makes it white.
//
// 0, ERR_BADVALUE or ERR_LOWMEMORY.
std::int32_t comScaleRGB(const ConstPage &src, const Page &dst, Resolution srcResolution = {},
                         Resolution dstResolution = {});
