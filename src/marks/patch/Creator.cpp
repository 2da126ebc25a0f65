// A patch sheet has its four bars along every edge, the first outermost, so that it can be fed any way round. Above
// them stand a caption that names the type and a notice for whoever prints it.
#include "base/Threads.h"
#include "image/Destination.h"
#include "marks/patch/Lettering.h"
#include "marks/patch/Types.h"
#include "marks/PatchCode.h"

#include <array>
#include <atomic>
#include <cstdio>
#include <string_view>

using namespace pcr;

namespace
{
// SMALLEST_SHEET is twice 0.6 + 0.125 + 1, the height above the upright bars of a type that is not
// KODAK. At that size these bars are down to almost no length.
constexpr double SMALLEST_SHEET = 3.45, MARGIN = 0.6, CAPTION_TOP = 0.16; // inches, as all lengths that follow
constexpr double ONE_TWO_THICK = 0.125, ONE_TWO_THIN = 0.0625, ONE_TWO_PITCH = 0.1875;
constexpr double KODAK_WIDE = 0.2, KODAK_NARROW = 0.08, KODAK_LENGTH = 0.8; // the gaps are narrow too
constexpr char NOTICE[] = "PRINT AT 100 %";

// Atomic because it may be set on one thread while another draws. Nothing here clears it again.
std::atomic<bool> bPrintsNotice{false};

struct Bar {
    int nFrom, nTo; // pixels from the edge, nTo excluded
};
using Bars = std::array<Bar, BARS>;

int Margin(int nDpi)
{
    // Cut down to a multiple of 8: at 300 dpi, 180 pixels become 176.
    return Pixels(MARGIN, nDpi) & ~7;
}

Bars BarsOf(int nCode, int nDpi)
{
    const bool bKodak = nCode & KODAK;
    const int nWide = Pixels(bKodak ? KODAK_WIDE : ONE_TWO_THICK, nDpi);
    const int nNarrow = Pixels(bKodak ? KODAK_NARROW : ONE_TWO_THIN, nDpi);
    Bars bars;
    // KODAK bars follow the end of the last one at a narrow gap, while the others start at a fixed
    // pitch whatever their width. For KODAK at 200 dpi the margin is 120 and narrow is 16, so the
    // first bar starts at 136; if it is narrow it ends at 152, and the next starts at 168.
    for (int n = 0, nFrom = Margin(nDpi) + (bKodak ? nNarrow : nWide); n < BARS; ++n) {
        bars[n] = {nFrom, nFrom + (nCode & BitOfBar(n) ? nWide : nNarrow)};
        nFrom = bKodak ? bars[n].nTo + nNarrow : nFrom + Pixels(ONE_TWO_PITCH, nDpi);
    }
    return bars;
}

int TopOfUprightBars(int nCode, int nDpi)
{
    // The bare nDpi is one inch. The result is a row, so callers pass the vertical resolution.
    return Margin(nDpi) + (nCode & KODAK ? 3 * Pixels(KODAK_NARROW, nDpi) + Pixels(KODAK_LENGTH, nDpi)
                                         : Pixels(ONE_TWO_THICK, nDpi) + nDpi);
}

// The fourth byte of a pixel is 0 all over the sheet. Bits beyond the last pixel of a row stay as they are.
void Whiten(const Page &sheet)
{
    const std::size_t nWholeBytes = std::size_t(sheet.nWidth) * sheet.Bits() / 8;
    const int nPad = LayoutOf(sheet.format).nPad, nOddBits = sheet.format == Format::BW ? sheet.nWidth % 8 : 0;
    ForRows(sheet.nHeight, [&](int y) {
        std::uint8_t *pRow = sheet.Row(y);
        std::memset(pRow, 255, nWholeBytes);
        // Sets only the bits that belong to pixels: for 3 odd pixels the low byte of 0xFF00 >> 3
        // is 0xE0, the top three bits.
        if (nOddBits > 0)
            pRow[nWholeBytes] |= 0xFF00 >> nOddBits;
        // nPad is negative for formats without a spare byte; otherwise it is the place of the
        // first one, and the next follow 4 bytes apart.
        if (nPad >= 0)
            for (std::size_t i = nPad; i < nWholeBytes; i += 4)
                pRow[i] = 0;
    });
}

// xTo is excluded. In black and white the leftmost pixel is the highest bit, so x = 10 clears 0x20
// in byte 1.
void Blacken(const Page &sheet, int y, int xFrom, int xTo)
{
    if (sheet.format != Format::BW)
        std::memset(sheet.Row(y) + xFrom * sheet.PixelBytes(), 0, std::size_t(xTo - xFrom) * sheet.PixelBytes());
    else
        for (int x = xFrom; x < xTo; ++x)
            sheet.Row(y)[x / 8] &= ~(0x80 >> x % 8);
}

// In black and white they are made of whole bytes.
void DrawLevelBars(const Page &sheet, const Bars &bars, int nLeft)
{
    // The division cuts: in black and white a left of 141 begins in byte 17, at pixel 136.
    const std::size_t nFirstByte = std::size_t(nLeft) * sheet.Bits() / 8;
    const std::size_t nBytes = BytesOfPixels(sheet.nWidth - 2 * nLeft, sheet.format);
    for (const Bar &bar : bars)
        for (int y = bar.nFrom; y < bar.nTo; ++y)
            for (const int nRow : {y, sheet.nHeight - 1 - y})
                std::memset(sheet.Row(nRow) + nFirstByte, 0, nBytes);
}

void DrawUprightBars(const Page &sheet, const Bars &bars, int nTop)
{
    // In black and white the right-hand bars are mirrored about a width cut to whole bytes, so
    // that copying rows below never touches a byte shared with bits beyond the last pixel.
    const int nRight = sheet.format == Format::BW ? sheet.nWidth & ~7 : sheet.nWidth;
    for (const Bar &bar : bars) {
        Blacken(sheet, nTop, bar.nFrom, bar.nTo);
        Blacken(sheet, nTop, nRight - bar.nTo, nRight - bar.nFrom);
    }
    // Row nTop is the pattern for the rows down to its mirror image. It is copied whole, so
    // anything else drawn in it would be repeated down the sheet, and anything in the rows below
    // is lost.
    for (int y = nTop + 1; y < sheet.nHeight - nTop; ++y)
        std::memcpy(sheet.Row(y), sheet.Row(nTop), BytesOfPixels(nRight, sheet.format));
}

int NearestDot(int nPixel, int nDpi)
{
    constexpr int FRACTION_BITS = 12;
    // Fixed point with 12 fraction bits; the half added before the shift rounds to the nearest
    // dot. At twice DOTS_PER_INCH a step is 2048, so pixels 1 and 2 both fall on dot 1.
    return (nPixel * ((DOTS_PER_INCH << FRACTION_BITS) / nDpi) + (1 << (FRACTION_BITS - 1))) >> FRACTION_BITS;
}

// Goes over the sheet's pixels and looks up the nearest dot for each, instead of enlarging dots.
// That leaves no gaps at high resolutions and allows different ones across and down. Text that is
// too long is clipped at the right edge.
void DrawText(const Page &sheet, Resolution resolution, int nLeft, TextLine line, std::string_view text)
{
    const int nHeight = LINE_HEIGHT * resolution.nY / DOTS_PER_INCH;
    const int nTop = Pixels(CAPTION_TOP, resolution.nY) + line * nHeight;
    for (int x = nLeft; x < sheet.nWidth; ++x) {
        const int nColumn = NearestDot(x - nLeft, resolution.nX);
        if (nColumn >= LETTER_WIDTH * std::ssize(text))
            break;
        for (int y = 0; y < nHeight; ++y)
            if (HasDot(text[nColumn / LETTER_WIDTH], nColumn % LETTER_WIDTH, NearestDot(y, resolution.nY), line))
                Blacken(sheet, nTop + y, x, x + 1);
    }
}

void DrawSheet(const Page &sheet, Resolution resolution, const PatchType &type)
{
    // Upright bars are placed by the horizontal resolution and level ones by the vertical. The
    // outer side of the first upright bar is also where the level bars and the lettering begin.
    const Bars upright = BarsOf(type.nCode, resolution.nX);
    const int nLeft = upright[0].nFrom;
    DrawLevelBars(sheet, BarsOf(type.nCode, resolution.nY), nLeft);
    DrawUprightBars(sheet, upright, TopOfUprightBars(type.nCode, resolution.nY));

    char szCaption[16];
    // With the longer prefix 13 characters are taken, which leaves 2 for the name before the
    // terminator; more would be cut off.
    std::snprintf(szCaption, sizeof szCaption, "%sPATCH  %s", type.nCode & KODAK ? "KODAK " : "", type.szName);
    DrawText(sheet, resolution, nLeft, CAPTION_LINE, szCaption);
    if (bPrintsNotice)
        DrawText(sheet, resolution, nLeft, NOTICE_LINE, NOTICE);
}

int QMPCRPatchCodeCreator(const PatchSheet &asked, const PatchType &type, std::uint8_t **pDes)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    const Resolution resolution = OrUsual(asked.resolution);
    if (!IsSupported(resolution, LOG_HERE))
        return scope.Out(MSG_NOTSUPPORT);
    Destination destination(pDes);
    if (destination.Make(asked.nWidth, asked.nHeight, asked.format).Failed())
        return scope.Out(MSG_LOWMEMORY);
    const Page &sheet = destination.page;
    const bool bNewBlock = sheet.pPixels != *pDes;
    const bool bHasRoom =
        sheet.nWidth >= Pixels(SMALLEST_SHEET, resolution.nX) && sheet.nHeight >= Pixels(SMALLEST_SHEET, resolution.nY);
    // Has to come before Whiten, which only sets the pixel bits of a partly used byte and keeps
    // the rest.
    for (int y = 0; bNewBlock && y < sheet.nHeight; ++y)
        sheet.Row(y)[sheet.RowBytes() - 1] = 0; // for the bits beyond the last pixel
    // A new block is whitened even if it is too small to draw on, so it is handed over blank. A
    // block of the caller's is left unpainted then.
    if (bNewBlock || bHasRoom)
        Whiten(sheet);
    if (bHasRoom)
        DrawSheet(sheet, resolution, type);
    destination.HandOver();
    return scope.Out(bHasRoom ? MSG_SUCCESS : MSG_NOTHINGFOUND);
}

DrawnSheet CheckAndDraw(const PatchSheet &sheet, std::uint8_t **pDes)
{
    const PatchType *pType = FindType(&PatchType::lStatus, sheet.lType);
    if (sheet.format == Format::NONE)
        return {UNSUPPORTED_SCAN_MODE};
    if (!pType || sheet.nWidth < 1 || sheet.nHeight < 1)
        return {BAD_DATA};
    // Once the checks have passed, the row length is returned whatever became of the drawing.
    return {OutcomeOfMessage(QMPCRPatchCodeCreator(sheet, *pType, pDes)),
            int(BytesOfPixels(sheet.nWidth, sheet.format))};
}
} // namespace

// pDes itself must be valid even for a sheet that is refused, because *pDes is read for the log
// after each outcome.
DrawnSheet pcrPatchCodeCreator(const PatchSheet &sheet, std::uint8_t **pDes)
{
    const PixelLayout layout = LayoutOf(sheet.format);
    QM_LOG(LOG_STEP, "In: lType=%d\n", sheet.lType);
    QM_LOG(LOG_STEP, "In: pDst=%p\n", static_cast<void *>(pDes));
    QM_LOG_VALUES(LOG_STEP, __func__, "In", {"lBitsPerPixel", layout.nBits}, {"lChannelSeq", layout.nSequence},
                  {"lWidth", sheet.nWidth}, {"lHeight", sheet.nHeight}, {"lXResolution", sheet.resolution.nX},
                  {"lYResolution", sheet.resolution.nY});
    const DrawnSheet drawn = CheckAndDraw(sheet, pDes);
    QM_LOG(LOG_STEP, "Out: *pDst=%p\n", static_cast<void *>(*pDes));
    QM_LOG(LOG_STEP, "Out: *plBytesPerLine=%d\n", drawn.nBytesPerLine);
    LogEntryOutcome(drawn.outcome, LOG_HERE);
    return drawn;
}

void pcrSetPrintInfo()
{
    const LogScope scope(LOG_STEP, LOG_HERE);
    QM_LOG(LOG_STEP, "In: PrintInfo=1\n");
    bPrintsNotice = true;
}
