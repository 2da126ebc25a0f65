// Nearest-neighbour scaling from and to black and white, gray and colour.
#pragma once

#include <cstdint>

// The ratio is that of the resolutions where both are given, else that of the sizes. An image has 1 or 8 bits a channel
// and 1 channel, or 8 bits and 3 or 4 channels in one of the sequences of comGetRGBChannelSequence; the destination has
// no fourth channel and is red, green, blue.
//
// In a black-and-white destination black pixels are drawn and white ones left as they are: the caller makes it white.
//
// Returns 1, -2 for wrong arguments or -9 for want of memory.
std::int32_t comScaleRGB(const std::uint8_t *pSrc, std::uint8_t *pDst, std::int32_t nSrcBits, std::int32_t nSrcChannels,
                         std::int32_t nSrcSequence, std::int32_t nSrcWidth, std::int32_t nSrcHeight,
                         std::int32_t nSrcBytesPerLine, std::int32_t nSrcXRes, std::int32_t nSrcYRes,
                         std::int32_t nDstBits, std::int32_t nDstChannels, std::int32_t nDstSequence,
                         std::int32_t nDstWidth, std::int32_t nDstHeight, std::int32_t nDstBytesPerLine,
                         std::int32_t nDstXRes, std::int32_t nDstYRes);
