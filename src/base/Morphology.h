// Growing, shrinking and smoothing over the 3x3 neighbourhood of a pixel.
#pragma once

#include <cstdint>

// One-channel 8-bit images. Only pixels with a non-zero mask byte take part; without a mask (null, or no bytes a line)
// all do. The destination may be the source. The result is 1, or -2 for a null image, or -9 when memory is short.

// Minimum and maximum; what the mask leaves out stays unwritten. Less than one pass copies the pixels that take part.
int comErode3x3_C1M(const std::uint8_t *pSrc, std::uint8_t *pDst, const std::uint8_t *pMask, int nWidth, int nHeight,
                    int nSrcBytesPerLine, int nDstBytesPerLine, int nMaskBytesPerLine, int nPasses);
int comDilate3x3_C1M(const std::uint8_t *pSrc, std::uint8_t *pDst, const std::uint8_t *pMask, int nWidth, int nHeight,
                     int nSrcBytesPerLine, int nDstBytesPerLine, int nMaskBytesPerLine, int nPasses);
// All dilations, then as many erosions.
int comClose3x3_C1M(const std::uint8_t *pSrc, std::uint8_t *pDst, const std::uint8_t *pMask, int nWidth, int nHeight,
                    int nSrcBytesPerLine, int nDstBytesPerLine, int nMaskBytesPerLine, int nPasses);
// Weights 1-2-1 both ways. The mask chooses the pixels that are smoothed, the others are copied.
int comGaussianFilter3x3_C1M(const std::uint8_t *pSrc, std::uint8_t *pDst, const std::uint8_t *pMask, int nWidth,
                             int nHeight, int nSrcBytesPerLine, int nDstBytesPerLine, int nMaskBytesPerLine);

// Byte maps whose bits are marks of their own, rows packed. Around each pixel that has none of the bits in byMask (to
// erode) or any of them (to dilate) these bits are cleared or set, in place. Only the frame spreads: the pixels left of
// nLeft, right of nRight, above nTop or below nBottom. The result is 0 or ERR_LOWMEMORY, with the map as it was.
int MaskBitErode(std::uint8_t *pMap, int nWidth, int nHeight, std::uint8_t byMask, int nTop, int nBottom, int nLeft,
                 int nRight);
int MaskBitDilate(std::uint8_t *pMap, int nWidth, int nHeight, std::uint8_t byMask, int nTop, int nBottom, int nLeft,
                  int nRight);
// Bit 7, over the whole map.
int MarkBitErode3x3(std::uint8_t *pMap, int nWidth, int nHeight);
int MarkBitDilate3x3(std::uint8_t *pMap, int nWidth, int nHeight);
