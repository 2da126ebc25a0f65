#pragma once

#include <cstdint>

// Where red, green, blue and the fourth channel stand in a pixel, in bytes. A pixel has 1, 3 or 4 channels; the
// sequences are 0 and 1 RGB, 2 RGBA, 3 BGR, 4 BGRA, 5 ARGB. A pixel of one channel gets only panOffsets[0]; the fourth
// offset means something only in sequences that have one. 0, or ERR_BADVALUE for what is none of these. Of a
// page, LayoutOf (image/Page.h) tells the same.
std::int32_t comGetRGBChannelSequence(std::int32_t nChannels, std::int32_t nSequence, std::int32_t *panOffsets);
