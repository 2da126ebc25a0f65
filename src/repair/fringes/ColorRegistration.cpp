// A fringe (Rules.h) becomes the gray of its brightness. The rules look at what has become of the row above and of the
// pixel to the left, so the page is done from top to bottom on one thread. Rows are split into planes, for the rules
// to take sixteen pixels at once; only the pixels that they pick are then gone through one by one. The two outermost
// rows and columns are not judged.
#include "repair/ColorRegistration.h"

#include "base/Guard.h"
#include "base/Log.h"
#include "image/DebugImage.h"
#include "image/Destination.h"
#include "platform/Intrinsics.h"
#include "platform/Vectors.h"
#include "repair/fringes/Rules.h"

#include <algorithm>
#include <bit>
#include <cstring>

using namespace fringes;

namespace
{
constexpr int BORDER = 2;
constexpr LogForm LINES = {LOG_PLAIN, nullptr, LogHead::TICKS};

// The planes of one row. Each has room behind it for a last, partly used, vector.
struct Planes {
    enum { RED, GREEN, BLUE, LOW, HIGH, DONE_LOW, DONE_HIGH, COUNT };

    std::uint8_t *pFirst;
    std::ptrdiff_t nStride;

    std::uint8_t *operator[](int nPlane) const { return pFirst + nPlane * nStride; }
    Levels Load(int nPlane, int x) const
    {
        Levels levels;
        std::memcpy(&levels, (*this)[nPlane] + x, LANES);
        return levels;
    }
    Pixels SourceAt(int x) const
    {
        return {{Load(LOW, x), Load(HIGH, x)}, {Load(RED, x), Load(GREEN, x), Load(BLUE, x)}};
    }
    Shade ResultAt(int x) const { return {Load(DONE_LOW, x), Load(DONE_HIGH, x)}; }
};

template <int BYTES>
[[gnu::always_inline]] inline void SplitPixels(const std::uint8_t *pRow, const Planes row, int nWidth)
{
#pragma omp simd
    for (std::ptrdiff_t x = 0; x < nWidth; ++x) {
        const int nRed = pRow[BYTES * x], nGreen = pRow[BYTES * x + 1], nBlue = pRow[BYTES * x + 2];
        row[Planes::RED][x] = std::uint8_t(nRed);
        row[Planes::GREEN][x] = std::uint8_t(nGreen);
        row[Planes::BLUE][x] = std::uint8_t(nBlue);
        row[Planes::LOW][x] = row[Planes::DONE_LOW][x] = std::uint8_t(std::min(nRed, std::min(nGreen, nBlue)));
        row[Planes::HIGH][x] = row[Planes::DONE_HIGH][x] = std::uint8_t(std::max(nRed, std::max(nGreen, nBlue)));
    }
}

VECTOR_FORMS void SplitRow(const std::uint8_t *pRow, int nPixelBytes, const Planes row, int nWidth)
{
    if (nPixelBytes == 3)
        SplitPixels<3>(pRow, row, nWidth);
    else
        SplitPixels<4>(pRow, row, nWidth);
}

unsigned BitsOf(Flags flags)
{
    return unsigned(_mm_movemask_epi8(__m128i(flags)));
}

// No rule takes a pixel that is light and all but neutral, and has only such neighbours. That is most of a page.
bool IsPlainPaper(const Planes &above, const Planes &row, const Planes &below, int x)
{
    Levels lowest = ~Levels{}, widest = {};
    for (const Planes *pRow : {&above, &row, &below})
        for (const int xFrom : {x - 1, x + 1}) {
            const Shade shade = pRow->SourceAt(xFrom);
            lowest = Min(lowest, shade.low);
            widest = Max(widest, shade.high - shade.low);
        }
    return BitsOf((lowest < LIGHT) | (widest > COLOR)) == 0;
}

std::uint8_t MakeGray(std::uint8_t *pPixel)
{
    const auto byGray = std::uint8_t((2 * pPixel[0] + 5 * pPixel[1] + pPixel[2]) >> 3);
    return pPixel[0] = pPixel[1] = pPixel[2] = byGray;
}

// The pixel above and left of a fringe becomes gray too if it is still coloured and lies among dark gray ones. No rule
// reads that pixel afterwards, so the planes need not follow.
void RecheckDiagonal(std::uint8_t *pFringe, std::ptrdiff_t nPixelBytes, std::ptrdiff_t nStride)
{
    constexpr int AROUND[][2] = {{-1, -2}, {0, -2}, {1, -2}, {-2, -1}, {0, -1}, {-2, 0}, {-1, 0}}; // from the fringe
    constexpr int DARK_GRAY = 147, ENOUGH = 3;
    std::uint8_t *pDiagonal = pFringe - nStride - nPixelBytes;
    if (pDiagonal[0] == pDiagonal[1] || pDiagonal[0] == pDiagonal[2])
        return;
    int nDarkGray = 0;
    for (const auto &[dx, dy] : AROUND) {
        const std::uint8_t *p = pFringe + dy * nStride + dx * nPixelBytes;
        nDarkGray += (p[0] == p[1]) & (p[0] == p[2]) & (p[0] < DARK_GRAY);
    }
    if (nDarkGray >= ENOUGH)
        MakeGray(pDiagonal);
}

// The row of the result is a copy of the source's so far.
VECTOR_FORMS void CorrectRow(const Planes above, const Planes row, const Planes below, const Page result, int y)
{
    const int nPixelBytes = result.PixelBytes(), xEnd = result.nWidth - BORDER;
    std::uint8_t *pResult = result.Row(y) + LayoutOf(result.format).nRed;
    for (int xFirst = BORDER; xFirst < xEnd; xFirst += LANES) {
        if (IsPlainPaper(above, row, below, xFirst))
            continue;
        const int xLeft = xFirst - 1, xRight = xFirst + 1;
        const Verdict verdict =
            Judge({above.SourceAt(xLeft), above.SourceAt(xFirst), above.SourceAt(xRight), row.SourceAt(xLeft),
                   row.SourceAt(xFirst), row.SourceAt(xRight), below.SourceAt(xLeft), below.SourceAt(xFirst),
                   below.SourceAt(xRight), above.ResultAt(xLeft), above.ResultAt(xFirst), above.ResultAt(xRight)});
        const unsigned unSure = BitsOf(verdict.fringe), unInRow = (1u << std::min(xEnd - xFirst, LANES)) - 1;
        for (unsigned unLeft = (unSure | BitsOf(verdict.fringeAfterDeep)) & unInRow; unLeft; unLeft &= unLeft - 1) {
            const int nLane = std::countr_zero(unLeft), x = xFirst + nLane;
            if (!(unSure >> nLane & 1) && row[Planes::DONE_HIGH][x - 1] >= DEEP)
                continue;
            std::uint8_t *pPixel = pResult + x * nPixelBytes;
            row[Planes::DONE_LOW][x] = row[Planes::DONE_HIGH][x] = MakeGray(pPixel);
            RecheckDiagonal(pPixel, nPixelBytes, result.nBytesPerLine);
        }
    }
}

// The scratch page has the planes of three rows.
void CopyAndCorrect(const ConstPage &src, const Page &result, const Page &scratch)
{
    const auto planesOf = [&](int y) { return Planes{scratch.Row(y % 3 * Planes::COUNT), scratch.nBytesPerLine}; };
    for (int y = 0; y < src.nHeight; ++y) {
        std::memcpy(result.Row(y), src.Row(y), std::size_t(src.nBytesPerLine));
        SplitRow(src.Row(y) + LayoutOf(src.format).nRed, src.PixelBytes(), planesOf(y), src.nWidth);
        if (const int yJudged = y - 1; yJudged >= BORDER && yJudged < src.nHeight - BORDER)
            CorrectRow(planesOf(y - 2), planesOf(yJudged), planesOf(y), result, yJudged);
    }
}
} // namespace

Outcome DoColorRegistration(const ConstPage &src, Resolution resolution, std::uint8_t **pDes)
{
    QM_LOG(LINES, "ColorRegistration in\n");
    QM_LOG(LINES, "\t\t*pDes=%x\n", unsigned(std::uintptr_t(*pDes)));
    // The padding is copied too. A destination has room for pixels only, so it is asked for a gray page of whole lines.
    const ConstPage lines = PackedView(src.pPixels, src.nBytesPerLine, src.nHeight);
    ReadEveryPage(lines.pPixels, lines.Extent());
    const PageBuffer scratch = MakePage(src.nWidth + LANES, 3 * Planes::COUNT, Format::GRAY, ZERO_FILLED);
    Destination destination(pDes, lines);
    if (const Outcome made = scratch ? destination.Make(lines.nWidth, lines.nHeight, lines.format) : NO_MEMORY;
        made.Failed()) {
        QM_LOG(LINES, "ColorRegistration out - %s\n", made == NO_MEMORY ? "SS_LOWMEMORY" : "SS_ILLEGALDATA");
        return made;
    }
    const Page result = {destination.page.pPixels, src.nWidth, src.nHeight, src.nBytesPerLine, src.format};
    CopyAndCorrect(src, result, scratch);
    SaveDebugImage(0, result, resolution, "colorregistration.tif");
    destination.HandOver();
    QM_LOG(LINES, "ColorRegistration out - Success\n");
    return SUCCESS;
}
