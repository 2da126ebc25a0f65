// Bands of fixed widths along the edges, painted in one colour.
#include "crop/cleanup/EdgeView.h"

#include <cstring>

namespace crop
{
namespace
{
// The other pixels of the first and the last byte stay.
void PaintBits(std::uint8_t *pRow, int xFrom, int xTo, bool bWhite)
{
    // Each step goes on to the first pixel of the next byte, so only the first and the last byte
    // can be covered in part.
    for (int x = xFrom; x < xTo; x = (x | 7) + 1) {
        const int nBitsBehind = std::max((x | 7) + 1 - xTo, 0);
        // The highest bit is the leftmost pixel. For pixels 3 to 5 (xFrom 3, xTo 6), nBitsBehind
        // is 2 and the mask is 0x1F & 0x3FC = 0x1C.
        const int nMask = (0xFF >> x % 8) & (0xFF << nBitsBehind);
        pRow[x / 8] = std::uint8_t(bWhite ? pRow[x / 8] | nMask : pRow[x / 8] & ~nMask);
    }
}

void PaintArea(const Page &page, int xFrom, int yFrom, int xTo, int yTo, const Rgb &color)
{
    // Bands of no width arrive here as empty areas; past this check row 0 exists and can serve as
    // the pattern for the others.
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

// A window of the source, in its coordinates, to the same place from the origin on.
void CopyWindow(const ConstPage &src, const Page &dst, CDCPoint origin, CDCPoint from, CDCPoint to)
{
    const int nWidth = to.x - from.x, nHeight = to.y - from.y;
    // Pixels of whole bytes can go by regions. Bits go one by one, since the origin may put them
    // at another place within their byte.
    if (src.format != Format::BW)
        return ConvertLayout(src.Region(from.x, from.y, nWidth, nHeight),
                             dst.Region(origin.x + from.x, origin.y + from.y, nWidth, nHeight));
    for (int y = from.y; y < to.y; ++y)
        for (int x = from.x; x < to.x; ++x)
            PaintBits(dst.Row(origin.y + y), origin.x + x, origin.x + x + 1, src.Row(y)[x / 8] & 0x80 >> x % 8);
}
} // namespace

int QMFillEdge(const ConstPage &src, const Page &dst, CDCPoint origin, const EdgeBands<int> &bands, const Rgb &color)
{
    LogScope scope(LOG_ENGINE, LOG_HERE, MESSAGES);
    if (!src || !dst || src.IsEmpty() || dst.IsEmpty())
        return scope.Out(cdcWrongParameters(LOG_HERE));
    if (src.format == Format::NONE || (src.IsColor() ? !dst.IsColor() : dst.format != src.format))
        return scope.Out(cdcWrongParameters(LOG_HERE, MSG_NOTSUPPORT));
    if (std::min({origin.x, origin.y, bands.top, bands.left, bands.right, bands.bottom}) < 0 ||
        origin.x >= dst.nWidth || origin.y >= dst.nHeight)
        return scope.Out(cdcWrongParameters(LOG_HERE));

    CDCPoint from = {bands.left, bands.top};
    // The window ends at the band or where dst ends. With 100 source columns, a right band of 10,
    // dst 80 wide and origin.x 5, to.x is min(90, 75) = 75.
    CDCPoint to = {std::min(src.nWidth - bands.right, dst.nWidth - origin.x),
                   std::min(src.nHeight - bands.bottom, dst.nHeight - origin.y)};
    // Bands that meet leave no window: all four borders fall on the origin, and the top and bottom
    // areas together paint the whole of dst.
    if (from.x >= to.x || from.y >= to.y) {
        from = to = {};
    } else if (origin.x != 0 || origin.y != 0 || !LieAlike(src, dst)) {
        // Where the pages share memory but lie differently, copying directly could overwrite
        // source pixels before they are read.
        const PageBuffer copy = Overlap(src, dst) ? CopyOfPage(src) : PageBuffer();
        if (Overlap(src, dst) && !copy)
            return scope.Out(cdcNoMemory(LOG_HERE, src.Extent()));
        CopyWindow(copy ? ConstPage(copy) : src, dst, origin, from, to);
    }
    // The window in coordinates of dst. The areas around it are painted only after the copy, as
    // they may hold source pixels it still needs.
    const int nLeft = origin.x + from.x, nRight = origin.x + to.x, nTop = origin.y + from.y, nBottom = origin.y + to.y;
    PaintArea(dst, 0, 0, dst.nWidth, nTop, color);
    PaintArea(dst, 0, nTop, nLeft, nBottom, color);
    PaintArea(dst, nRight, nTop, dst.nWidth, nBottom, color);
    PaintArea(dst, 0, nBottom, dst.nWidth, dst.nHeight, color);
    return scope.Out(MSG_SUCCESS);
}
} // namespace crop
