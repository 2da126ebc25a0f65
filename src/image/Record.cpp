/*
 * Turns the sizes in a record into page views and writes the sizes of pages back into it.
 * SourcePage and SourceRegion share one path, which checks the sizes, computes the first pixel and
 * probes the memory before a view is returned. LinesAsGiven and BytesUpToRegionEnd only calculate
 * and never read a pixel.
 */
#include "image/Record.h"

#include "base/Guard.h"

#include <algorithm>
#include <new>

namespace
{
constexpr std::uint32_t MAX_SIDE = INT32_MAX / 32; // the bits of a row can be counted in an int

std::uint64_t BytesOfRow(std::uint64_t unPixels, const NIINIMAGE &in)
{
    return (unPixels * in.BitsPerPixel + 7) / 8;
}

ConstPage TouchedPage(const std::uint8_t *pSrc, const NIDATA &ni, std::uint32_t x, std::uint32_t y)
{
    const NIINIMAGE &in = ni.InImage;
    // A line length too short for the pixels is replaced: 100 pixels of 24 bits with BytesPerLine
    // 0 get lines of 300.
    const std::uint64_t unLine = std::max<std::uint64_t>(in.BytesPerLine, BytesOfRow(in.Pixel, in));
    // Has to come before the casts to int below and before any pixel is read.
    if (in.Pixel > MAX_SIDE || in.Line > MAX_SIDE || unLine > INT32_MAX || unLine * in.Line > UINT32_MAX)
        throw std::bad_alloc();
    // The offset is rounded down to a byte: in black and white x = 10 starts the view at pixel 8.
    const ConstPage page{pSrc + y * unLine + x * in.BitsPerPixel / 8, int(in.Pixel), int(in.Line), int(unLine),
                         FormatOfSource(ni)};
    ReadEveryPage(page.pPixels, page.Extent());
    return page;
}
} // namespace

Format FormatOfSource(const NIDATA &ni)
{
    switch (ni.InImage.BitsPerPixel) {
    case 1:
        return Format::BW;
    case 8:
        return Format::GRAY;
    case 24:
        return Format::RGB;
    case 32:
        return ScanModeOf(ni) == COLORIMAGE_XRGB ? Format::XRGB : Format::RGBX;
    default:
        return Format::NONE;
    }
}

ConstPage SourcePage(const std::uint8_t *pSrc, const NIDATA &ni)
{
    return TouchedPage(pSrc, ni, 0, 0);
}

ConstPage SourceRegion(const std::uint8_t *pSrc, const NIDATA &ni)
{
    return TouchedPage(pSrc, ni, ni.InImage.x, ni.InImage.y);
}

ConstPage LinesAsGiven(const std::uint8_t *pSrc, const NIDATA &ni)
{
    const NIINIMAGE &in = ni.InImage;
    return {pSrc, int(in.x + in.Pixel), int(in.y + in.Line), int(in.BytesPerLine), FormatOfSource(ni)};
}

std::uint64_t BytesUpToRegionEnd(const NIDATA &ni)
{
    const NIINIMAGE &in = ni.InImage;
    const std::uint64_t unLines = std::uint64_t(in.y) + in.Line;
    std::uint64_t unBytes = 0;
    // The last line counts only up to the region's right edge. With y = 2, Line = 3, 100 bytes a
    // line, x = 10 and Pixel = 20 in gray it is 4 * 100 + 30 = 430.
    if (unLines > 0 && (__builtin_mul_overflow(unLines - 1, std::uint64_t(in.BytesPerLine), &unBytes) ||
                        __builtin_add_overflow(unBytes, BytesOfRow(std::uint64_t(in.x) + in.Pixel, in), &unBytes)))
        return UINT64_MAX;
    return unBytes;
}

void DescribeSource(NIDATA &ni, const ConstPage &page)
{
    NIINIMAGE &in = ni.InImage;
    in.ScanMode = std::uint8_t(page.format);
    in.BitsPerPixel = std::uint8_t(page.Bits());
    // Black and white has 0 whole bytes a pixel but still one channel.
    in.Channels = std::uint8_t(std::max(page.PixelBytes(), 1));
    // The view's pointer is already at its first pixel; an old offset would be applied a second
    // time.
    in.x = in.y = 0;
    in.Pixel = std::uint32_t(page.nWidth);
    in.Line = std::uint32_t(page.nHeight);
    in.BytesPerLine = std::uint32_t(page.nBytesPerLine);
}

void WriteResultSize(NIDATA &ni, int nWidth, int nHeight)
{
    ni.OutImage.ImageWidth = std::uint32_t(nWidth);
    ni.OutImage.ImageHeight = std::uint32_t(nHeight);
}
