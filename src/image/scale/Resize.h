// Reduced working copies of gray and colour pages, in the size and format of the destination.
// 0, ERR_BADVALUE for black and white or no format, or ERR_LOWMEMORY.
#pragma once

#include "image/Page.h"

#include <cstdint>

// Whole source pixels. From any format to gray, and from colour to RGB; for other pairs the destination stays as it
// was.
std::int32_t ResizeNearestConvert(const ConstPage &src, const Page &dst);

// Interpolated between four source pixels, always to gray.
std::int32_t ResizeBilinearConvert(const ConstPage &src, const Page &gray);
