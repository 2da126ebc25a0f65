// The resampler for gray and colour pages.
#pragma once

#include <cstdint>

constexpr std::int32_t SCALE_PICK = 1;    // whole pixels
constexpr std::int32_t SCALE_NEAREST = 2; // whole pixels, rounded to the nearest
constexpr std::int32_t SCALE_LINEAR = 3;

// Scales a page of 8, 24 or 32 bits a pixel. Scan modes are those of NIINIMAGE and matter only for 32 bits, where
// COLORIMAGE as destination drops the fourth byte. With *ppDst null the destination is allocated for the caller,
// nDstHeight times nDstBytesPerLine bytes. Sizes are 1 or more.
//
// 0, SS_BADSCANMODE for another depth, SS_ILLEGALDATA for two four-byte layouts that differ, or SS_LOWMEMORY. Another
// method than those above changes no size and leaves a page that would need it unwritten.
std::int32_t QMScaling(const std::uint8_t *pSrc, std::int32_t nSrcWidth, std::int32_t nSrcHeight,
                       std::int32_t nSrcBytesPerLine, std::int32_t nSrcMode, std::uint8_t **ppDst,
                       std::int32_t nDstWidth, std::int32_t nDstHeight, std::int32_t nDstBytesPerLine,
                       std::int32_t nDstMode, std::int32_t nBitsPerPixel, std::int32_t nMethod);
