#include "color/background/Repaint.h"

#include "base/Threads.h"
#include "color/background/ColorMatch.h"
#include "image/DebugImage.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <utility>

namespace bgp
{
namespace
{
constexpr float EDGE_INCHES = 0.8f;
constexpr int MAX_DPI_OF_LOW_CELLS = 300; // up to here a cell has two rows at most, but for the last of a page

// ---- Painting ----

// The three colour bytes of a pixel, the first lowest, and 1 above them.
using Paint = std::uint32_t;
constexpr Paint NO_PAINT = 0;

constexpr int STRETCH = 1024; // pixels that are painted at a time
using PaintStretch = std::array<Paint, STRETCH>;

Paint PaintOf(Rgb color, Format format)
{
    if (LayoutOf(format).nBlue < LayoutOf(format).nRed)
        std::swap(color.byRed, color.byBlue);
    return 1 << 24 | color.byBlue << 16 | color.byGreen << 8 | color.byRed;
}

// Every byte is written, most with what they held: a loop with gaps gets no vectors.
template <int STEP, int FIRST>
[[gnu::always_inline]] inline void PaintPixels(std::uint8_t *pPixels, const std::uint8_t *pPaper, const Paint *pPaints,
                                               int nCount)
{
#pragma omp simd
    for (int x = 0; x < nCount; ++x) {
        const Paint paint = pPaints[x];
        const auto byPainted = std::uint8_t((pPaper[x] != MASK_OUT ? 0xFF : 0) & -std::uint8_t(paint >> 24));
#pragma GCC unroll 4
        for (int k = 0; k < STEP; ++k) {
            const bool bColorByte = k >= FIRST && k < FIRST + 3;
            const std::uint8_t byOld = pPixels[STEP * x + k];
            const std::uint8_t byNew = bColorByte ? std::uint8_t(paint >> 8 * (k - FIRST)) : byOld;
            pPixels[STEP * x + k] = std::uint8_t(byOld ^ ((byOld ^ byNew) & byPainted));
        }
    }
}

// From xFrom on, as far as the stretch and the row go, where there is paper.
VECTOR_FORMS void PaintPaper(const Page &page, const ConstPage &paper, int xFrom, int y, const PaintStretch &paints)
{
    std::uint8_t *pPixels = page.Row(y) + xFrom * page.PixelBytes();
    const std::uint8_t *pPaper = paper.Row(y) + xFrom;
    const int nCount = std::min(STRETCH, page.nWidth - xFrom);
    if (page.PixelBytes() == 1)
        PaintPixels<1, 0>(pPixels, pPaper, paints.data(), nCount);
    else if (page.PixelBytes() == 3)
        PaintPixels<3, 0>(pPixels, pPaper, paints.data(), nCount);
    else if (page.format == Format::XRGB)
        PaintPixels<4, 1>(pPixels, pPaper, paints.data(), nCount);
    else
        PaintPixels<4, 0>(pPixels, pPaper, paints.data(), nCount);
}

// A page of nothing but the paint.
void DumpFill(const ConstPage &page, Resolution resolution, const PaintStretch &paints)
{
    const PageBuffer filled = MakePage(page.nWidth, page.nHeight, page.format), paper = MakePage(page.nWidth, 1);
    if (!filled || !paper)
        return;
    std::fill_n(paper.pPixels, page.nWidth, MASK_IN);
    for (int y = 0; y < page.nHeight; ++y)
        for (int xFrom = 0; xFrom < page.nWidth; xFrom += STRETCH)
            PaintPaper(filled.Region(0, y, page.nWidth, 1), paper, xFrom, 0, paints);
    SaveDebugImage(DUMP_RESULTS, filled, resolution, "QMBGP_E_ResetImage.tif");
}

// ---- Snapping ----

// A cache of matches: a background has few different pixel values, and each is matched once. Every thread has its own.
class PaintMemo
{
  public:
    PaintMemo(const ColorMatcher &matcher, Format format) : m_matcher(matcher), m_format(format) {}

    Paint For(const std::uint8_t *pPixel, std::uint8_t byMark, bool bNearEdge)
    {
        const bool bGray = m_format == Format::GRAY;
        const std::uint32_t unPixel = bGray ? pPixel[0] : pPixel[0] | pPixel[1] << 8 | pPixel[2] << 16;
        const std::uint32_t unMark = byMark <= BGP_MAX_COLORS ? byMark : MASK_OUT;
        const std::uint32_t unKey = 1 << 30 | bNearEdge << 29 | unMark << 24 | unPixel;
        Entry &entry = m_entries[unKey * 0x9E3779B1 >> (32 - HASH_BITS)];
        if (entry.unKey != unKey) {
            const BGPColorInfo *pColor = bGray ? m_matcher.MatchGray(pPixel[0], byMark, bNearEdge)
                                               : m_matcher.MatchColor(pPixel, byMark, bNearEdge);
            entry = {unKey, pColor ? PaintOf({pColor->R, pColor->G, pColor->B}, m_format) : NO_PAINT};
        }
        return entry.paint;
    }

  private:
    static constexpr int HASH_BITS = 13;
    struct Entry {
        std::uint32_t unKey; // never 0
        Paint paint;
    };

    const ColorMatcher &m_matcher;
    const Format m_format;
    std::array<Entry, 1 << HASH_BITS> m_entries = {};
};

// One pixel of the guide stands for a cell of the page. The paint is chosen at the cell's top left pixel. It goes on to
// the right until print interrupts it, and the other rows of the cell repeat the first.
struct Snap {
    const MaskedImage &guide;
    ConstPage paper;
    Page page;
    NearestSamples inImage, inMap;
    int nEdgeColumns, nEdgeRows;
    bool bLowCells;

    bool BeginsRowOfCells(int y) const { return y == 0 || inImage.rows[y] != inImage.rows[y - 1]; }
};

// paints holds the stretch before xFrom, whose last cell may go on here.
void ChoosePaints(const Snap &snap, PaintMemo &memo, int xFrom, int y, PaintStretch &paints)
{
    const std::uint8_t *pPaper = snap.paper.Row(y), *pImage = snap.guide.image.Row(snap.inImage.rows[y]);
    const std::uint8_t *pMap = snap.guide.mask.Row(snap.inMap.rows[y]);
    const int *pnInImage = snap.inImage.columns.get(), *pnInMap = snap.inMap.columns.get();
    const int nWidth = snap.page.nWidth, nStep = snap.guide.image.PixelBytes();
    const bool bEdgeRow = y < snap.nEdgeRows || snap.page.nHeight - y <= snap.nEdgeRows;
    const int nEdge = bEdgeRow ? nWidth : snap.nEdgeColumns;

    Paint paint = xFrom > 0 ? paints.back() : NO_PAINT;
    int nCell = xFrom > 0 ? pnInImage[xFrom - 1] : -1;
    for (int x = xFrom; x < std::min(xFrom + STRETCH, nWidth); ++x) {
        const bool bNewCell = std::exchange(nCell, pnInImage[x]) != pnInImage[x];
        if (pPaper[x] == MASK_OUT)
            paint = NO_PAINT;
        else if (bNewCell)
            paint = memo.For(pImage + nStep * nCell, pMap[pnInMap[x]], x < nEdge || x >= nWidth - nEdge);
        paints[x - xFrom] = paint;
    }
}

// The same pixels are painted, but with what row y shows.
PaintStretch PaintsFromRow(const ConstPage &page, int xFrom, int y, PaintStretch paints)
{
    const PixelLayout layout = LayoutOf(page.format);
    for (int i = 0; i < std::min(STRETCH, page.nWidth - xFrom); ++i) {
        const std::uint8_t *pPixel = page.Row(y) + (xFrom + i) * page.PixelBytes();
        if (paints[i] != NO_PAINT)
            paints[i] = PaintOf({pPixel[layout.nRed], pPixel[layout.nGreen], pPixel[layout.nBlue]}, page.format);
    }
    return paints;
}

// Where cells are two rows high, the rows left over at the foot of the page repeat the row above, also where that holds
// the rim of some print. Higher cells are not treated so: it would smear print downwards all over the page.
void SnapRowOfCells(const Snap &snap, PaintMemo &memo, int yFirst)
{
    PaintStretch paints;
    for (int xFrom = 0; xFrom < snap.page.nWidth; xFrom += STRETCH) {
        ChoosePaints(snap, memo, xFrom, yFirst, paints);
        for (int y = yFirst; y < snap.page.nHeight && (y == yFirst || !snap.BeginsRowOfCells(y)); ++y) {
            if (snap.bLowCells && y >= yFirst + 2)
                PaintPaper(snap.page, snap.paper, xFrom, y, PaintsFromRow(snap.page, xFrom, y - 1, paints));
            else
                PaintPaper(snap.page, snap.paper, xFrom, y, paints);
        }
    }
}

void CopyFourthBytes(const std::uint8_t *pFrom, std::uint8_t *pTo, int nPixels)
{
    for (int x = 0; x < nPixels; ++x)
        pTo[4 * x] = pFrom[4 * x];
}
} // namespace

int bgpColorSnap(const TargetColors &targets, const MaskedImage &guide, const ConstPage &paper, const Page &page,
                 Resolution resolution)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    if (targets.colors.nCount == 0)
        return scope.Out(MSG_SUCCESS);
    const SampleGrid grid(page, resolution);
    const Snap snap{guide,
                    paper,
                    page,
                    bgpGetPosition(grid, {guide.image, guide.imageResolution}),
                    bgpGetPosition(grid, {guide.mask, guide.maskResolution}),
                    int(EDGE_INCHES * float(resolution.nX) + 0.5f),
                    int(EDGE_INCHES * float(resolution.nY) + 0.5f),
                    resolution.nY <= MAX_DPI_OF_LOW_CELLS};
    if (!snap.inImage || !snap.inMap)
        return scope.Out(MSG_LOWMEMORY);
    const ColorMatcher matcher(targets);
    ForBands(page.nHeight, [&](int yFrom, int yTo) {
        PaintMemo memo(matcher, page.format);
        for (int y = yFrom; y < yTo; ++y)
            if (snap.BeginsRowOfCells(y))
                SnapRowOfCells(snap, memo, y);
    });
    SaveDebugImage(DUMP_RESULTS, page, resolution, "QMBGP_E_SnapImage.tif");
    return scope.Out(MSG_SUCCESS);
}

void bgpRemoveAllRegion(Rgb fill, const ConstPage &paper, const Page &page, Resolution resolution)
{
    const LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    const int nPad = LayoutOf(page.format).nPad;
    PaintStretch paints;
    paints.fill(PaintOf(fill, page.format));
    if (DebugLevel & DEBUG_IMAGES)
        DumpFill(page, resolution, paints);
    ForRows(page.nHeight, [&](int y) {
        for (int xFrom = 0; xFrom < page.nWidth; xFrom += STRETCH)
            PaintPaper(page, paper, xFrom, y, paints);
    });
    if (nPad >= 0)
        ForRows(page.nHeight - 1,
                [&](int y) { CopyFourthBytes(page.Row(0) + nPad, page.Row(y + 1) + nPad, page.nWidth); });
    SaveDebugImage(DUMP_RESULTS, page, resolution, "QMBGP_E_RestoreImage.tif");
}
} // namespace bgp
