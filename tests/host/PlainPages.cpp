// Plain forms of four helpers that the drawn pages of tests/support call, for programs that only know the library's
// header and cannot reach its own. They will do for such pages.
#include "image/Record.h"

#include <algorithm>

Format FormatOfSource(const NIDATA &ni)
{
    return FormatOfMode(ScanModeOf(ni));
}

std::uint64_t BytesUpToRegionEnd(const NIDATA &ni)
{
    const NIINIMAGE &in = ni.InImage;
    return std::uint64_t(in.y + in.Line - 1) * in.BytesPerLine + BytesOfPixels(in.x + in.Pixel, FormatOfSource(ni));
}

void DescribeSource(NIDATA &ni, const ConstPage &page)
{
    ni = WithoutOffset(ni);
    ni.InImage.Pixel = page.nWidth;
    ni.InImage.Line = page.nHeight;
    ni.InImage.BytesPerLine = page.nBytesPerLine;
    ni.InImage.ScanMode = std::uint8_t(page.format);
    ni.InImage.BitsPerPixel = std::uint8_t(page.Bits());
    ni.InImage.Channels = std::uint8_t((page.Bits() + 7) / 8);
}

void CopyPixels(const ConstPage &src, const Page &dst)
{
    for (int y = 0; y < src.nHeight; ++y)
        std::copy_n(src.Row(y), src.RowBytes(), dst.Row(y));
}
