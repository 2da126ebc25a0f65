// Black-and-white pages with a byte for each pixel.
#pragma once

#include "image/Page.h"

// A packed gray page, 255 for white and 0 for black; the second one the other way round. Pixels beyond the bytes of a
// line count as black. The result tests false when there is no memory.
PageBuffer BWToGray8(const ConstPage &bw);
PageBuffer BWToGray8Inverted(const ConstPage &bw);

// One row of them. byFlip is 255 to exchange black and white, else 0.
void UnpackBitRow(const std::uint8_t *pBits, int nPixels, std::uint8_t byFlip, std::uint8_t *pGray);
