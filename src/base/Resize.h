// Reduced working copies in another pixel format. Modes are those of NIINIMAGE.ScanMode without black and white; rows
// follow one another without a gap. With *ppDst null the destination is allocated, zero-filled, for the caller.
//
// 0, ERR_BADVALUE for a null ppDst or a mode that is none, or ERR_LOWMEMORY.
#pragma once

#include <cstdint>

// Whole source pixels. From any mode to gray, and from colour to COLORIMAGE; for other pairs the destination stays as
// it was.
std::int32_t ResizeNearestConvert(const std::uint8_t *pSrc, std::uint32_t unSrcWidth, std::uint32_t unSrcHeight,
                                  std::uint32_t unSrcMode, std::int32_t nDstWidth, std::int32_t nDstHeight,
                                  std::uint32_t unDstMode, std::uint8_t **ppDst);

// Interpolated between four source pixels, always to gray.
std::int32_t ResizeBilinearConvert(const std::uint8_t *pSrc, std::uint32_t unSrcWidth, std::uint32_t unSrcHeight,
                                   std::uint32_t unSrcMode, std::int32_t nDstWidth, std::int32_t nDstHeight,
                                   std::uint8_t **ppDst);
