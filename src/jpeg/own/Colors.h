// Between the pixels of a page and the three planes of the own codec, a row at a time.
#pragma once

#include "image/Page.h"

#include <array>

namespace jpeg
{
// The planes are Y, Cb and Cr, or with bAdobeRGB red, green and blue. A gray row has only the first.
void SplitRow(const std::uint8_t *pPixels, Format format, bool bAdobeRGB, std::array<std::uint8_t *, 3> planes,
              int nWidth);

// A fourth byte becomes 0.
void MergeRow(std::array<const std::uint8_t *, 3> planes, bool bAdobeRGB, std::uint8_t *pPixels, Format format,
              int nWidth);
} // namespace jpeg
