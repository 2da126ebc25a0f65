// Bands of fixed widths along the edges, painted in one colour.
#include "crop/cleanup/EdgeView.h"

#include <cstring>

namespace
{
// The other pixels of the first and the last byte stay.
void PaintBits(std::uint8_t *pRow, int xFrom, int xTo, bool bWhite)
{
    for (int x = xFrom; x < xTo; x = (x | 7) + 1) {
        const int nBitsBehind = std::max((x | 7) + 1 - xTo, 0);
        const int nMask = (0xFF >> x % 8) & (0xFF << nBitsBehind);
        pRow[x / 8] = std::uint8_t(bWhite ? pRow[x / 8] | nMask : pRow[x / 8] & ~nMask);
    }
}

void PaintArea(const Page &page, int xFrom, int yFrom, int xTo, int yTo, const PaintColor &color)
{
    if (xFrom >= xTo || yFrom >= yTo)
        return;
    const std::array<std::uint8_t, 4> abyPixel = PixelOfPaint(color, page.format);
    if (page.format == Format::BW) {
        for (int y = yFrom; y < yTo; ++y)
            PaintBits(page.Row(y), xFrom, xTo, abyPixel[0] >= 128);
        return;
    }
    const Page area = page.Region(xFrom, yFrom, xTo - xFrom, yTo - yFrom);
    for (int x = 0; x < area.nWidth; ++x)
        std::copy_n(abyPixel.data(), area.PixelBytes(), area.Row(0) + x * area.PixelBytes());
    for (int y = 1; y < area.nHeight; ++y)
        std::memcpy(area.Row(y), area.Row(0), std::size_t(area.RowBytes()));
}
} // namespace

void QMFillEdge(const Page &page, const EdgeBands<int> &bands, const PaintColor &color)
{
    const LogScope scope(LOG_ENGINE, LOG_HERE);
    const int nWidth = page.nWidth, nHeight = page.nHeight;
    const int nLeft = std::clamp(bands.left, 0, nWidth), nRight = nWidth - std::clamp(bands.right, 0, nWidth);
    const int nTop = std::clamp(bands.top, 0, nHeight), nBottom = nHeight - std::clamp(bands.bottom, 0, nHeight);
    PaintArea(page, 0, 0, nWidth, nTop, color);
    PaintArea(page, 0, nTop, nLeft, nBottom, color);
    PaintArea(page, nRight, nTop, nWidth, nBottom, color);
    PaintArea(page, 0, nBottom, nWidth, nHeight, color);
}
