// Growing, shrinking and smoothing over the 3x3 neighbourhood of a pixel.
#pragma once

#include "image/Page.h"

#include <cstdint>

// Gray pages of one size. Only pixels with a non-zero mask byte take part; without a mask all do. The destination may
// be the source. 0, ERR_BADVALUE for a null page, or ERR_LOWMEMORY.

// Minimum and maximum; what the mask leaves out stays unwritten. Less than one pass copies the pixels that take part.
int comErode3x3_C1M(const ConstPage &src, const Page &dst, const ConstPage &mask, int nPasses);
int comDilate3x3_C1M(const ConstPage &src, const Page &dst, const ConstPage &mask, int nPasses);
// All dilations, then as many erosions.
int comClose3x3_C1M(const ConstPage &src, const Page &dst, const ConstPage &mask, int nPasses);
// Weights 1-2-1 both ways. The mask chooses the pixels that are smoothed, the others are copied.
int comGaussianFilter3x3_C1M(const ConstPage &src, const Page &dst, const ConstPage &mask);

// Byte maps whose bits are marks of their own. Around each pixel that has none of the bits in byMask (to erode) or any
// of them (to dilate) these bits are cleared or set, in place. Only the frame spreads: the pixels left of nLeft, right
// of nRight, above nTop or below nBottom. The result is 0 or ERR_LOWMEMORY, with the map as it was.
int MaskBitErode(const Page &map, std::uint8_t byMask, int nTop, int nBottom, int nLeft, int nRight);
int MaskBitDilate(const Page &map, std::uint8_t byMask, int nTop, int nBottom, int nLeft, int nRight);
// Bit 7, over the whole map.
int MarkBitErode3x3(const Page &map);
int MarkBitDilate3x3(const Page &map);
