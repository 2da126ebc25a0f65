// The working forms of a page: gray, two tones, and reduced. Each is a packed gray page, which tests false when there
// was no memory. Colour is RGB, RGBX or XRGB.
#pragma once

#include "image/Page.h"

#include <algorithm>
#include <array>
#include <cstdint>

namespace blank
{
using Histogram = std::array<std::int32_t, 256>;

// The page, narrowed to the pixels that its lines have bytes for.
inline ConstPage WithinItsLines(ConstPage page)
{
    if (page.format == Format::BW)
        page.nWidth = int(std::min<std::int64_t>(page.nWidth, std::int64_t(page.nBytesPerLine) * 8));
    return page;
}

// By the weights of ITU-R BT.601, which are not those of WeighGray.
PageBuffer RGBToGray8(const ConstPage &color);

// 1 for white or a level above 128, else 0.
PageBuffer BWToBitMatrix(const ConstPage &bw);
PageBuffer GrayToBitMatrix(const ConstPage &gray);
PageBuffer RGBToBitMatrix(const ConstPage &color);

// The last pixel of every block of nFactor x nFactor, with the blocks laid from the end of the page. GrayReduce gives
// its first pixel the level of the second.
PageBuffer GrayReduce(const ConstPage &gray, int nFactor);
PageBuffer ColorReduceToGray(const ConstPage &color, int nFactor);

// The first pixel of every block, laid from the start of the page over the whole bytes of its rows.
PageBuffer BWReduceToGray8(const ConstPage &bw, int nFactor);
} // namespace blank
