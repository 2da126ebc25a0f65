// The toolkit's image and the way between a packed page and the two-value image: one byte a pixel, 128 white and
// 0 black, in which an analysis marks black pixels with small values. What has reached 33 by the end comes out white.
#pragma once

#include "image/Page.h"
#include "image/wt/WTArray.h"

#include <cstdint>

struct WTImage {
    std::uint8_t *pPixels = nullptr;
    std::int32_t iWidth = 0;
    std::int32_t iHeight = 0;
    std::uint16_t wXRes = 0, wYRes = 0; // dots per inch
    std::uint8_t byBitsPerPixel = 0;
    std::int32_t iBytesPerLine = 0;
    std::uint64_t ullOwner = 0;
    std::uint32_t iAllocMode = 0; // WT_POOLBLOCK: pool 1; neither of the two: the caller's own pixels

    std::uint8_t *Row(int y) const { return pPixels + std::int64_t(y) * iBytesPerLine; }
};

// A byte map that stays the caller's.
inline WTImage WTImageOf(const ConstPage &map)
{
    return {const_cast<std::uint8_t *>(map.pPixels), map.nWidth, map.nHeight, 0, 0, 8, map.nBytesPerLine};
}

// Edges inclusive.
struct WTBox {
    std::int32_t iLeft, iRight, iTop, iBottom;
};

constexpr std::uint8_t WT_WHITE = 128;
constexpr std::uint8_t WT_FIRSTERASED = 33; // the lowest value that WTGrayToBW_V2 makes white

// Spreads a packed page into the target, whose pixels are made by its mode.
int WTBWTo2ValueGray(const WTImage *pSource, WTImage *pTarget, std::int32_t iTargetBytesPerLine);

// Packs a byte map. A null *ppTarget becomes a block of pool 1 owned by the form-lines driver.
int WTGrayToBW_V2(const ConstPage &map, std::int32_t iTargetBytesPerLine, std::uint8_t **ppTarget);

// Packed colour to packed gray by weights. Mode 1: pOut is the address of the pointer to a block that is resized, and
// *piSize, where given, receives the size. Modes 2 and 4: pOut is the buffer itself and *piSize its size.
int WTColorToGray(int nPool, const std::uint8_t *pSource, void *pOut, std::int32_t *piSize, std::uint32_t unMode,
                  std::int32_t iWidth, std::int32_t iHeight, std::int32_t iWeight0, std::int32_t iWeight1,
                  std::int32_t iWeight2, std::uint64_t ullOwner);

// A set bit where a pixel lies in iLow to iHigh. A null *ppTarget becomes a block of the pool.
int WTGrayRangeToBW(int nPool, std::uint8_t **ppTarget, std::uint32_t *punTargetBytesPerLine,
                    const std::uint8_t *pSource, std::uint32_t unWidth, std::int32_t iHeight, std::int32_t iLow,
                    std::int32_t iHigh, std::uint64_t ullOwner);
