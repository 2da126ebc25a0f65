// The sample is made, and its edges and corners are looked at.
#include "enhance/gray/PhotoSample.h"

#include "base/Threads.h"
#include "enhance/gray/PhotoLog.h"

#include <algorithm>
#include <cstdlib>

namespace toning
{
namespace
{
// ---- Resampling ----

// The first pixel of each cell, half and half with the mean of its eight neighbours where it has them.
void ShrinkingOri(const ConstPage &page, const Page &sample)
{
    const LogScope scope(LOG_PHOTO_INNER_STEP, LOG_HERE, PHOTO_STEP);
    // Taking the steps from the two sizes keeps columns times step within the page: a width of
    // 2500 gives 1250 columns and step 2, and the last pixel read is 2498.
    const int nStepX = page.nWidth / sample.nWidth, nStepY = page.nHeight / sample.nHeight;
    ForRows(sample.nHeight, [&](int nRow) {
        const int y = nRow * nStepY, nColumns = sample.nWidth, xLast = page.nWidth - 1;
        const bool bInnerRow = y > 0 && y < page.nHeight - 1;
        // On the first and last row bInnerRow is 0, so both neighbours fall back to the row itself
        // and no pointer leaves the page.
        const std::uint8_t *pMid = page.Row(y), *pUp = page.Row(y - bInnerRow), *pLow = page.Row(y + bInnerRow);
        std::uint8_t *pDst = sample.Row(nRow);
        for (int i = 0, x = 0; i < nColumns; ++i, x += nStepX) {
            if (!bInnerRow || x == 0 || x == xLast) {
                pDst[i] = pMid[x];
                continue;
            }
            const int nAround =
                pUp[x - 1] + pUp[x] + pUp[x + 1] + pMid[x - 1] + pMid[x + 1] + pLow[x - 1] + pLow[x] + pLow[x + 1];
            // Both divisions round down: a pixel of 100 among neighbours of 200 becomes (200 +
            // 100) >> 1 = 150.
            pDst[i] = std::uint8_t(((nAround >> 3) + pMid[x]) >> 1);
        }
    });
}

// The sample's sides must be the page's times one whole factor, as ReduceEnlarge makes them. Each
// page row writes only the nTimes sample rows that are its own, so the rows can be done in any
// order.
void RepeatPixels(const ConstPage &page, const Page &sample)
{
    const int nTimes = sample.nWidth / page.nWidth;
    ForRows(page.nHeight, [&](int y) {
        std::uint8_t *pFirst = sample.Row(y * nTimes);
        for (int x = 0; x < page.nWidth; ++x)
            std::fill_n(pFirst + x * nTimes, nTimes, page.Row(y)[x]);
        for (int i = 1; i < nTimes; ++i)
            std::copy_n(pFirst, sample.nWidth, sample.Row(y * nTimes + i));
    });
}

// ---- Edges ----

// The most frequent level of the n-th line from an edge, rounded down to tens.
int LevelOfLine(const ConstPage &sample, PhotoEdge edge, int n)
{
    const bool bRow = edge == PHOTO_TOP || edge == PHOTO_DOWN;
    const int nLine = edge == PHOTO_DOWN ? sample.nHeight - 1 - n : edge == PHOTO_RIGHT ? sample.nWidth - 1 - n : n;
    const std::uint8_t *pLine = bRow ? sample.Row(nLine) : sample.pPixels + nLine;
    const std::ptrdiff_t nStep = bRow ? 1 : sample.nBytesPerLine;
    // Level 255 falls into slot 25, hence 26 slots. Of equally frequent tens the darkest wins,
    // since max_element returns the first.
    std::array<int, 26> tens{};
    for (int i = 0, nLength = bRow ? sample.nWidth : sample.nHeight; i < nLength; ++i)
        ++tens[pLine[i * nStep] / 10];
    return 10 * int(std::ranges::max_element(tens) - tens.begin());
}

// The levels are those of the last line before the step and the first one after it. Without a step
// both are the level of the last line looked at, or 0 when the side is shorter than 16 pixels.
struct EdgeStep {
    int nLines = 0; // outside the step; 0 when there is none
    int nOuter = 0, nInner = 0;
};

// Each line is compared only with the one before it, up to a quarter of the side, so a slow
// gradient makes no step.
EdgeStep FindStep(const ConstPage &sample, PhotoEdge edge)
{
    constexpr int FIRST_LINE = 3;
    const int nLines = (edge == PHOTO_TOP || edge == PHOTO_DOWN ? sample.nHeight : sample.nWidth) / 4;
    int nOuter = nLines > FIRST_LINE ? LevelOfLine(sample, edge, FIRST_LINE) : 0;
    for (int n = FIRST_LINE + 1; n < nLines; ++n) {
        const int nInner = LevelOfLine(sample, edge, n);
        // Levels are whole tens, so 200 beside 170 is a step and 200 beside 180 is none.
        if (std::abs(nOuter - nInner) > 20)
            return {n, nOuter, nInner};
        nOuter = nInner;
    }
    return {0, nOuter, nOuter};
}

// MarkedColor is the mean level of the bands.
void LogBands(const std::array<EdgeStep, 4> &steps, const std::array<int, 4> &bands, int nMainColor)
{
    int nSum = 0, nBands = 0;
    for (int i = 0; i < 4; ++i)
        if (bands[i] != 0) {
            nSum += steps[i].nOuter;
            ++nBands;
        }
    QM_LOG_AT(LOG_PHOTO_SIZES,
              "ShiftPixelTop=%d\n%28sShiftPixelDown=%d\n%28sShiftPixelLeft=%d\n%28sShiftPixelRight=%d\n"
              "%28sMainColor=%d\n%28sMarkedColor=%d \n",
              bands[PHOTO_TOP], "", bands[PHOTO_DOWN], "", bands[PHOTO_LEFT], "", bands[PHOTO_RIGHT], "", nMainColor,
              "", nBands > 0 ? nSum / nBands : nMainColor);
}

// ---- Corners ----

void LogWedges(const CornerWedges &wedges)
{
    constexpr char LINE[] = "Corner[0][%d]= %d\tCorner[1][%d]= %d\tCorner[2][%d]= %d\tCorner[3][%d]= %d\n";
    const auto &[a, b, c, d] = wedges.runs;
    WriteDebugLog(LOG_PHOTO_VALUES, "", "", LINE, 0, a.nRows, 0, b.nRows, 0, c.nRows, 0, d.nRows);
    WriteDebugLog(LOG_PHOTO_VALUES, "", "", LINE, 1, a.nColumns, 1, b.nColumns, 1, c.nColumns, 1, d.nColumns);
}

CornerWedges FindWedges(const LogPlace &place, const ConstPage &sample, std::uint8_t byLevel, bool bMustBeFilled)
{
    LogScope scope(LOG_PHOTO_STEP, place, PHOTO_STEP);
    CornerWedges wedges;
    for (int nCorner = 0; nCorner < 4; ++nCorner) {
        // The low bit of nCorner mirrors x and the next one y, so (0, 0) is the corner itself each
        // time and the same walks serve all four.
        const auto isWedge = [&](int x, int y) {
            return sample.Row(nCorner & 2 ? sample.nHeight - 1 - y : y)[nCorner & 1 ? sample.nWidth - 1 - x : x] ==
                   byLevel;
        };
        int nRows = 0, nColumns = 0, nInside = 0;
        while (nRows < sample.nHeight && isWedge(0, nRows))
            ++nRows;
        while (nColumns < sample.nWidth && isWedge(nColumns, 0))
            ++nColumns;
        const bool bCounted = bMustBeFilled && nCorner > 0;
        for (int i = 0; bCounted && i < nRows * nColumns; ++i)
            nInside += isWedge(i % nColumns, i / nColumns);
        // Both runs start at the corner pixel, so without rows there are no columns either. Where
        // pixels are counted, more than a third of the box must have the level: 30 rows and 20
        // columns need more than 200 of 600.
        if (nRows == 0 || (bCounted && nInside <= nRows * nColumns / 3))
            continue;
        wedges.nFound |= 1 << nCorner;
        wedges.runs[nCorner] = {nRows, nColumns};
        QM_LOG_AT(LOG_PHOTO_VALUES, "Corner %c:\n", 'A' + nCorner);
    }
    if (wedges.nFound != 0)
        LogWedges(wedges);
    scope.OutAs("out(return sum= %d)\n", wedges.nFound);
    return wedges;
}
} // namespace

// "Room in" and "Room out" in the log stand for a reduction and an enlargement.
PageBuffer ReduceEnlarge(const ConstPage &page)
{
    const LogScope scope(LOG_PHOTO_STEP, LOG_HERE, PHOTO_STEP);
    // The long side must not be 0. Below 1000 the divisor is 0 and the factor is used: 500 gives 4
    // and 2000 pixels, 999 gives 3 and 2997. Above, 2999 gives divisor 2 and 1499 pixels. With
    // divisor 1 the page keeps its size but is still smoothed.
    const int nLongSide = std::max(page.nWidth, page.nHeight), nDivisor = nLongSide / 1000;
    const int nFactor = (2000 + nLongSide - 1) / nLongSide;
    const auto scaled = [=](int nSide) { return nDivisor > 0 ? std::max(nSide / nDivisor, 1) : nSide * nFactor; };
    PageBuffer sample = MakePage(scaled(page.nWidth), scaled(page.nHeight));
    QM_LOG_AT(LOG_PHOTO_SIZES, "times=%d,new_w=%d,new_h=%d,new_size=%d\n", nDivisor > 0 ? nDivisor : -nFactor,
              sample.nWidth, sample.nHeight, sample.nWidth * sample.nHeight);
    if (!sample)
        return sample;
    QM_LOG_AT(LOG_PHOTO_SIZES, "uCopyInput ok.\n");
    QM_LOG_AT(LOG_PHOTO_VALUES, "Room %s.\n", nDivisor > 0 ? "in" : "out");
    (nDivisor > 0 ? ShrinkingOri : RepeatPixels)(page, sample);
    return sample;
}

// The rows must follow each other without padding, since the start of the next row serves as the
// end of this one, and the page needs at least 15 pixels for the first look. A page of a single
// level gives its full height.
int CountFillRows(const ConstPage &packed)
{
    const std::uint8_t *pEnd = packed.pPixels + packed.Extent(), byFill = pEnd[-10];
    const auto isFill = [=](std::uint8_t byLevel) { return byLevel == byFill; };
    if (!std::all_of(pEnd - 15, pEnd - 11, isFill))
        return 0;
    int y = packed.nHeight;
    while (y > 0 && std::all_of(packed.Row(y - 1), packed.Row(y), isFill))
        --y;
    return packed.nHeight - y;
}

std::array<int, 4> CheckEdge(const ConstPage &sample)
{
    const LogScope scope(LOG_PHOTO_INNER_STEP, LOG_HERE, PHOTO_STEP);
    std::array<EdgeStep, 4> steps;
    std::array<int, 4> inner, bands;
    ForRows(4, [&](int i) { steps[i] = FindStep(sample, PhotoEdge(i)); });
    std::ranges::transform(steps, inner.begin(), &EdgeStep::nInner);
    std::ranges::sort(inner);
    // The mean of the two middle levels, so that one odd edge cannot shift it: 90, 200, 210 and
    // 220 give 205. Only the copy is sorted; the steps stay in the order of the edges.
    const int nMainColor = (inner[1] + inner[2]) >> 1;
    std::ranges::transform(steps, bands.begin(), [=](const EdgeStep &step) {
        // With a main level of 205, a band must be darker than 165 or brighter than 235. A step
        // whose outer level lies between them gives 0.
        return step.nOuter < nMainColor - 40 || step.nOuter > nMainColor + 30 ? step.nLines : 0;
    });
    if (DebugLevel != 0)
        LogBands(steps, bands, nMainColor);
    return bands;
}

std::uint32_t CountDarkBorder(const ConstPage &sample)
{
    constexpr int BORDER = 10, DARK = 50;
    const auto countDark = [](const std::uint8_t *p, int nCount) {
        return std::uint32_t(std::count_if(p, p + nCount, [](std::uint8_t byLevel) { return byLevel < DARK; }));
    };
    std::uint32_t unDark = 0;
    for (int y = 0; y < sample.nHeight; ++y) {
        // Up to a width of 20 the left and right strips would overlap and count pixels twice, so
        // the whole row is counted once.
        if (y < BORDER || y >= sample.nHeight - BORDER || sample.nWidth <= 2 * BORDER)
            unDark += countDark(sample.Row(y), sample.nWidth);
        else
            unDark += countDark(sample.Row(y), BORDER) + countDark(sample.Row(y) + sample.nWidth - BORDER, BORDER);
    }
    return unDark;
}

CornerWedges CutCorner(const ConstPage &sample)
{
    // The place is passed from here, so that the log can tell the white search from the black one.
    return FindWedges(LOG_HERE, sample, 255, false);
}

CornerWedges CutCornerBlack(const ConstPage &sample)
{
    return FindWedges(LOG_HERE, sample, 0, true);
}
} // namespace toning
