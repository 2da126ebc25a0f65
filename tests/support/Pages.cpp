/*
 * Builds pages together with the records that describe them, draws on them, lays them out anew in
 * memory and imitates the scan of a turned sheet. The record rules: View() takes stride, format
 * and region from ni, and the drawing and reading methods go through it, so ni must be right
 * before pixels are touched. Set and Print end in Fill, which clips to the page and writes the
 * colour. Moved and As make new pages and leave the old one as it was.
 */
#include "support/Pages.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <random>
#include <utility>

namespace
{
// Differs from white and black, so that a reader who strays outside the region gets other pixels.
constexpr std::uint8_t RUBBISH = 0x5A;

DrawnPage Moved(const DrawnPage &page, int x, int y, int nPadding)
{
    const ConstPage from = page.View();
    DrawnPage moved;
    moved.ni = page.ni;
    moved.ni.InImage.x = std::uint16_t(x);
    moved.ni.InImage.y = std::uint16_t(y);
    // A row runs from column 0 to the right edge of the region, then the padding: a gray page 100
    // wide at x = 3 with 5 bytes of padding takes 108.
    moved.ni.InImage.BytesPerLine = std::uint32_t(BytesOfPixels(x + from.nWidth, from.format) + nPadding);
    // Needs the finished record, as both the size and the view below come from it.
    moved.pixels.assign(BytesUpToRegionEnd(moved.ni), RUBBISH);
    CopyPixels(from, moved.View());
    return moved;
}

Colour Between(Colour first, Colour second, double dShare)
{
    // Adding 0.5 rounds, as levels are not negative: a quarter of the way from 20 to 220 is
    // int(70.5) = 70.
    const auto mix = [=](int nFirst, int nSecond) { return int(nFirst + (nSecond - nFirst) * dShare + 0.5); };
    return {mix(first.byRed, second.byRed), mix(first.byGreen, second.byGreen), mix(first.byBlue, second.byBlue)};
}
} // namespace

DrawnPage::DrawnPage(int nWidth, int nHeight, Format format, Colour paper, int nDpi)
{
    // Only the shape is wanted here, so there are no pixels behind it yet.
    const ConstPage shape = PackedView<const std::uint8_t>(nullptr, nWidth, nHeight, format);
    DescribeSource(ni, shape);
    ni.InImage.ScanType = SIMPLEX;
    ni.InImage.CurPages = 1;
    ni.InImage.XRes = ni.InImage.YRes = std::uint16_t(nDpi);
    ni.OutImage.OutMode = ni.InImage.ScanMode;
    // Fill does not touch the spare bits behind the last pixel of a black-and-white row, so they
    // stay 1.
    pixels.assign(shape.Extent(), 255);
    // One row is drawn and copied to the others. A page without width has no bytes to copy.
    Fill(0, 0, nWidth, 1, paper);
    for (int y = 1; y < nHeight && nWidth > 0; ++y)
        std::memcpy(View().Row(y), data(), std::size_t(shape.RowBytes()));
}

DrawnPage::DrawnPage(const ConstPage &page, int nDpi) : DrawnPage(page.nWidth, page.nHeight, page.format, {}, nDpi)
{
    CopyPixels(page, View());
}

Page DrawnPage::View()
{
    // Width and height can be 0 here, since Region sets those of the result; only start, stride
    // and format count.
    const Page lines{data(), 0, 0, int(ni.InImage.BytesPerLine), FormatOfSource(ni)};
    return lines.Region(ni.InImage.x, ni.InImage.y, Width(), Height());
}

ConstPage DrawnPage::View() const
{
    // The other View() changes nothing, and the result lets nobody write.
    return const_cast<DrawnPage *>(this)->View();
}

Colour DrawnPage::At(int x, int y) const
{
    const ConstPage page = View();
    // The highest bit is the leftmost pixel: x = 10 is byte 1, mask 0x80 >> 2 = 0x20.
    if (page.format == Format::BW)
        return page.Row(y)[x / 8] & 0x80 >> x % 8 ? 255 : 0;
    const PixelLayout layout = LayoutOf(page.format);
    const std::uint8_t *pPixel = page.Row(y) + x * page.PixelBytes();
    return {pPixel[layout.nRed], pPixel[layout.nGreen], pPixel[layout.nBlue]};
}

void DrawnPage::Set(int x, int y, Colour colour)
{
    Fill(x, y, 1, 1, colour);
}

DrawnPage &DrawnPage::Fill(int xFrom, int yFrom, int nWidth, int nHeight, Colour colour)
{
    const Page page = View();
    const PixelLayout layout = LayoutOf(page.format);
    // Outside colour the three parts become equal, so the same code serves gray. {200, 100, 50}
    // has level 125 and comes out black in black and white.
    const Colour value = page.IsColor() ? colour : Colour(colour.Level());
    // Clipped on all sides: from -5 with a width of 20, columns 0 to 14 are filled.
    for (int y = std::max(yFrom, 0); y < std::min(yFrom + nHeight, page.nHeight); ++y)
        for (int x = std::max(xFrom, 0); x < std::min(xFrom + nWidth, page.nWidth); ++x) {
            std::uint8_t *pPixel = page.Row(y) + x * layout.nBits / 8;
            if (page.format == Format::BW) {
                const int nBit = 0x80 >> x % 8;
                *pPixel = std::uint8_t(value.byRed > 127 ? *pPixel | nBit : *pPixel & ~nBit);
            } else {
                pPixel[layout.nRed] = value.byRed;
                pPixel[layout.nGreen] = value.byGreen;
                pPixel[layout.nBlue] = value.byBlue;
            }
        }
    return *this;
}

DrawnPage &DrawnPage::Print(int xFrom, int yFrom, int nWidth, int nHeight, Colour ink)
{
    // At 300 dpi a stroke is 4 pixels, a letter 16 by 28, and the lines are 52 apart.
    const int nStroke = std::max(ni.InImage.XRes / 75, 1), nWide = 4 * nStroke, nHigh = 7 * nStroke;
    // Seeded by the place, so the same call prints the same letters on every run.
    std::minstd_rand random(unsigned(xFrom + yFrom + 1));
    for (int y = yFrom; y + nHigh <= yFrom + nHeight; y += 13 * nStroke)
        for (int x = xFrom; x + nWide <= xFrom + nWidth; x += nWide + 2 * nStroke) {
            const auto unLetter = random() >> 8;
            // About one letter in six is left out, like the gaps between words.
            if (unLetter % 6 == 0)
                continue;
            // Bit 3 puts the stem left or right; bits 4 to 6 choose the bars at the top, middle
            // and bottom, which start 0, 3 and 6 strokes down.
            Fill(unLetter & 8 ? x : x + nWide - nStroke, y, nStroke, nHigh, ink);
            for (int nBar = 0; nBar < 3; ++nBar)
                if (unLetter & 16 << nBar)
                    Fill(x, y + 3 * nBar * nStroke, nWide, nStroke, ink);
        }
    return *this;
}

DrawnPage &DrawnPage::AddNoise(int nLevels, unsigned unSeed)
{
    const Page page = View();
    std::minstd_rand random(unSeed);
    // For 3 levels the remainder is 0 to 6, which gives -3 to 3. Black and white is passed over,
    // because a byte there holds eight pixels.
    for (int y = 0; y < page.nHeight && page.format != Format::BW; ++y)
        for (std::uint8_t *p = page.Row(y), *pEnd = p + page.RowBytes(); p < pEnd; ++p)
            *p = std::uint8_t(std::clamp(*p + int((random() >> 8) % unsigned(2 * nLevels + 1)) - nLevels, 0, 255));
    return *this;
}

DrawnPage DrawnPage::As(Format format) const
{
    DrawnPage other(Width(), Height(), format);
    other.ni = ni;
    // The copied record brings the resolution and the request, but also the old layout. That must
    // be replaced before Set writes through it.
    DescribeSource(other.ni, PackedView(other.data(), Width(), Height(), format));
    for (int y = 0; y < Height(); ++y)
        for (int x = 0; x < Width(); ++x)
            other.Set(x, y, At(x, y));
    return other;
}

DrawnPage DrawnPage::Padded(int nBytes) const
{
    return Moved(*this, 0, 0, nBytes);
}

DrawnPage DrawnPage::AsRegion(int x, int y) const
{
    return Moved(*this, x, y, 5);
}

DrawnPage ScanOf(const DrawnPage &sheet, const SheetOnBacking &how)
{
    const double dSin = std::sin(how.dAngle * std::numbers::pi / 180),
                 dCos = std::cos(how.dAngle * std::numbers::pi / 180);
    // The box round the turned sheet: 100 by 200 at 90 degrees with a margin of 60 gives 320 by
    // 220.
    const int nWidth = int(sheet.Width() * std::abs(dCos) + sheet.Height() * std::abs(dSin)) + 2 * how.nMargin;
    const int nHeight = int(sheet.Width() * std::abs(dSin) + sheet.Height() * std::abs(dCos)) + 2 * how.nMargin;
    DrawnPage scan(nWidth, nHeight, FormatOfSource(sheet.ni), how.backing, sheet.ni.InImage.XRes);
    scan.ni.InImage.BackgroundColor = std::uint8_t(how.backing.Level());
    // Beyond the sheet lies backing, so pixels on its edge become a mixture of both.
    const auto at = [&](int x, int y) {
        return x >= 0 && y >= 0 && x < sheet.Width() && y < sheet.Height() ? sheet.At(x, y) : how.backing;
    };
    for (int y = 0; y < nHeight; ++y)
        for (int x = 0; x < nWidth; ++x) {
            // Goes back from each pixel of the scan to its place on the sheet, so that no holes
            // are left.
            const double dX = x - (nWidth - 1) / 2.0, dY = y - (nHeight - 1) / 2.0;
            const double u = dX * dCos + dY * dSin + (sheet.Width() - 1) / 2.0;
            const double v = dY * dCos - dX * dSin + (sheet.Height() - 1) / 2.0;
            // Rounds down below zero too: -0.5 lies between -1 and 0 with a share of 0.5.
            const int i = int(std::floor(u)), j = int(std::floor(v));
            scan.Set(
                x, y,
                Between(Between(at(i, j), at(i + 1, j), u - i), Between(at(i, j + 1), at(i + 1, j + 1), u - i), v - j));
        }
    scan.AddNoise(how.nNoise);
    return scan;
}

bool SamePixels(const ConstPage &first, const ConstPage &second)
{
    if (first.nWidth != second.nWidth || first.nHeight != second.nHeight || first.format != second.format)
        return false;
    // Bits behind the last pixel do not count: for 10 black-and-white pixels one byte is compared
    // whole, and the shift by 6 leaves two bits of the next.
    const int nBits = first.nWidth * first.Bits(), nWhole = nBits / 8;
    for (int y = 0; y < first.nHeight; ++y)
        if (!std::equal(first.Row(y), first.Row(y) + nWhole, second.Row(y)) ||
            (nBits % 8 && (first.Row(y)[nWhole] ^ second.Row(y)[nWhole]) >> (8 - nBits % 8)))
            return false;
    return true;
}

std::ostream &operator<<(std::ostream &out, const Outcome &outcome)
{
    return out << outcome.lResult << '/' << outcome.lStatus;
}

std::ostream &operator<<(std::ostream &out, const Colour &colour)
{
    return out << '(' << int(colour.byRed) << ", " << int(colour.byGreen) << ", " << int(colour.byBlue) << ')';
}
