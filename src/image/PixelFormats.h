// Conversions between pixel formats. Source and destination have the same size; they begin at the same address, for
// work in place, or do not overlap.
#pragma once

#include "image/Page.h"

#include <cstdint>

// Packs gray rows into bits: 1 for a pixel of byThreshold or more. All bytes of a destination line are written, and
// pixels beyond them are left out. Where a source row ends early, its last byte is completed with pixels of level
// byFill, and the bytes after that get the value byFill itself. 0, or ERR_EXCEPTION when the buffers were not what the
// sizes say.
std::int32_t Gray2BW(const ConstPage &gray, const Page &bw, std::uint8_t byThreshold, std::uint8_t byFill);

// The same from one channel of an RGB page: byFilter 2 takes the second byte of a pixel, 3 the third, any other the
// first.
std::int32_t Color2BW(const ConstPage &rgb, const Page &bw, std::uint8_t byThreshold, std::uint8_t byFill,
                      std::uint8_t byFilter);

// Gray from RGB by a ColorFilter of the record: 0 is luminance, (3, 6, 1) / 10, others a channel as above. A gray page
// is copied. 0, or ERR_EXCEPTION as above.
std::int32_t Color2Gray(const ConstPage &src, const Page &gray, std::uint8_t byFilter);

// 256 levels: black below byShadow, white from byHighlight on, a straight rise between them.
void BuildLevelTable(std::uint8_t *pTable, std::uint8_t byHighlight, std::uint8_t byShadow);

// Gray as the converters below and the resizers weigh it.
constexpr std::uint8_t WeighGray(int nRed, int nGreen, int nBlue)
{
    return std::uint8_t((10 * nRed + 19 * nGreen + 3 * nBlue) >> 5);
}

// From one layout of pixels to another. In place a growing page needs the room, and the X bytes that it gains are 0;
// in another buffer they stay as they are.
void RGB2Gray(const ConstPage &src, const Page &dst);
void RGBX2Gray(const ConstPage &src, const Page &dst);
void XRGB2Gray(const ConstPage &src, const Page &dst);
void RGBX2RGB(const ConstPage &src, const Page &dst);
void XRGB2RGB(const ConstPage &src, const Page &dst);
void RGB2RGBX(const ConstPage &src, const Page &dst);
void RGB2XRGB(const ConstPage &src, const Page &dst);
void RGBX2XRGB(const ConstPage &src, const Page &dst);
void XRGB2RGBX(const ConstPage &src, const Page &dst);

// The one of these that the two formats call for, or a copy. 0, or ERR_NOTSUPPORT where there is none.
std::int32_t ConvertPixels(const ConstPage &src, const Page &dst);
