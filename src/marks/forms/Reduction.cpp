// The threshold is the middle between the mean levels of print and paper, found by iteration. Its sums are floats and
// are added in order, so they run a few levels off on a large page; other sums could give another threshold.
#include "marks/forms/Reduction.h"

#include "base/Threads.h"
#include "marks/forms/Common.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <cstdlib>

namespace omr
{
namespace
{
// The weights 3, 6 and 1 add up to 10, so white stays white: 2550 / 10 = 255. The sum fits 16
// bits, and the division drops the fraction: 10, 20 and 30 give 180 / 10 = 18.
VECTOR_FORMS void WeighRow(std::uint8_t *pGray, const std::uint8_t *pRgb, int nWidth)
{
#pragma omp simd
    for (int x = 0; x < nWidth; ++x)
        pGray[x] = std::uint8_t(std::uint16_t(3 * pRgb[3 * x] + 6 * pRgb[3 * x + 1] + pRgb[3 * x + 2]) / 10);
}

// Both pixels go into one sum of at most 5100, divided once by 20, so a fraction is dropped only
// once.
VECTOR_FORMS void WeighPairs(std::uint8_t *pGray, const std::uint8_t *pRgb, int nPairs)
{
#pragma omp simd
    for (int x = 0; x < nPairs; ++x) {
        const std::uint8_t *p = pRgb + 6 * x;
        pGray[x] = std::uint8_t(std::uint16_t(3 * (p[0] + p[3]) + 6 * (p[1] + p[4]) + p[2] + p[5]) / 20);
    }
}

VECTOR_FORMS void AveragePairs(std::uint8_t *pGray, const std::uint8_t *pRow, int nPairs)
{
#pragma omp simd
    for (int x = 0; x < nPairs; ++x)
        pGray[x] = std::uint8_t((pRow[2 * x] + pRow[2 * x + 1]) >> 1);
}

void CopyRow(std::uint8_t *pGray, const std::uint8_t *pRow, int nWidth)
{
    std::copy_n(pRow, nWidth, pGray);
}

// Covers the levels from nFrom up to but not including nBelow. Mean() divides by at least 1, so an
// empty class has the mean 0.
struct LevelClass {
    float fCount = 0, fSum = 0;

    LevelClass(const std::uint32_t *punCounts, int nFrom, int nBelow, float fFirstCount) : fCount(fFirstCount)
    {
        for (int i = nFrom; i < nBelow; ++i) {
            fCount += float(punCounts[i]);
            fSum += float(i) * float(punCounts[i]);
        }
    }
    float Mean() const { return fSum / std::max(fCount, 1.0f); }
};

std::uint8_t ThresholdOf(const ConstPage &gray)
{
    constexpr int MOST_ROUNDS = 5, SETTLED = 5, LOWEST = 128;
    std::uint32_t aunCounts[256] = {};
    float fSum = 0;
    for (const std::uint8_t byLevel : std::span(gray.pPixels, gray.Extent())) {
        ++aunCounts[byLevel];
        fSum += byLevel;
    }
    // The mean level of the page is the first guess. The cap keeps the print class within the 256
    // counts.
    int nThreshold = std::min(int(fSum / float(gray.Extent())), 256);
    for (int nRound = 0; nRound < MOST_ROUNDS; ++nRound) {
        const LevelClass print(aunCounts, 0, nThreshold, 1), paper(aunCounts, nThreshold, 255, 0); // without pure white
        // The mean of print is cut to a whole level first, that of paper is not: 60.7 and 220.5
        // give (60 + 220.5) / 2 = 140.25, so 140.
        const int nBefore = std::exchange(nThreshold, int((float(int(print.Mean())) + paper.Mean()) * 0.5f));
        if (std::abs(nThreshold - nBefore) < SETTLED)
            break;
    }
    // On a wholly white page both classes end up empty and the iteration falls to 0, which the
    // lower limit turns into 128.
    return std::uint8_t(std::max(nThreshold, LOWEST));
}

// Marks are only ever added, so calls for several rows or shifts gather in one row, which must
// hold valid marks beforehand.
VECTOR_FORMS void MarkBright(std::uint8_t *pMarks, const std::uint8_t *pLevels, int nCount, std::uint8_t byThreshold)
{
#pragma omp simd
    for (int x = 0; x < nCount; ++x)
        pMarks[x] |= pLevels[x] >= byThreshold ? 255 : 0;
}

void BlackenBorder(const Page &map)
{
    std::fill_n(map.Row(0), map.nWidth, 0);
    std::fill_n(map.Row(map.nHeight - 1), map.nWidth, 0);
    for (int y = 0; y < map.nHeight; ++y)
        map.Row(y)[0] = map.Row(y)[map.nWidth - 1] = 0;
}
} // namespace

Reduction OMRResizeImage(const ConstPage &page, int nShift)
{
    QM_LOG(TIMED, "In - pixel=%d, line=%d, bytes=%d, sampleperpixel=%d, direction=%d, scale=%d\n", page.nWidth,
           page.nHeight, page.nBytesPerLine, page.PixelBytes(), 0, nShift);
    PageBuffer gray = MakePage(page.nWidth >> nShift, page.nHeight >> nShift);
    if (!gray)
        return {};
    const auto pfnRow = page.IsColor() ? (nShift ? WeighPairs : WeighRow) : (nShift ? AveragePairs : CopyRow);
    // With a shift of 1, row y comes from page row 2y alone, and an odd last column is left out.
    ForRows(gray.nHeight, [&](int y) { pfnRow(gray.Row(y), page.Row(y << nShift), gray.nWidth); });
    // This must come before the return, which moves the pixels out of gray.
    const std::uint8_t byThreshold = ThresholdOf(gray);
    QM_LOG(TIMED, "out - des_pixel=%d, des_line=%d\n", gray.nWidth, gray.nHeight);
    return {std::move(gray), byThreshold};
}

PageBuffer ThresholdDilate(const ConstPage &gray, int nWindow, std::uint8_t byThreshold)
{
    const int nWidth = gray.nWidth, nReach = nWindow >> 1;
    // The window is applied in two passes, down the columns and then along the row. Only this map
    // needs zeros, as the other is overwritten by a copy.
    const PageBuffer columns = MakePage(nWidth, gray.nHeight, Format::GRAY, ZERO_FILLED);
    PageBuffer dilated = MakePage(nWidth, gray.nHeight);
    if (!columns || !dilated)
        return {};
    ForRows(gray.nHeight, [&](int y) {
        std::uint8_t *pColumns = columns.Row(y), *pDilated = dilated.Row(y);
        for (int nRow = std::max(y - nReach, 0); nRow <= std::min(y + nReach, gray.nHeight - 1); ++nRow)
            MarkBright(pColumns, gray.Row(nRow), nWidth, byThreshold);
        std::copy_n(pColumns, nWidth, pDilated);
        // Each shift reads the finished column pass, not the row being written, or marks would
        // spread further than nReach. The limit keeps nWidth - dx above 0 on narrow pages.
        for (int dx = 1; dx <= std::min(nReach, nWidth - 1); ++dx) {
            MarkBright(pDilated, pColumns + dx, nWidth - dx, 255);
            MarkBright(pDilated + dx, pColumns, nWidth - dx, 255);
        }
    });
    if (nWindow == 3)
        BlackenBorder(dilated);
    return dilated;
}
} // namespace omr
