// Finds the paper on a sample image of the scan. A dark backing is peeled off from the borders inward: in a copy of the
// samples, the area map, what belongs to it is marked, and the paper remains. On a light backing the first rows and
// columns are looked for that leave its band. The histogram of the paper then gives its peaks, and where the main one
// is a dark area much smaller than the paper, that is taken.
#include "bilevel/blocks/PaperArea.h"

#include "base/Buffer.h"
#include "base/Log.h"
#include "base/Threads.h"
#include "bilevel/blocks/BackingLevel.h"
#include "bilevel/Wording.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <functional>

namespace bilevel
{
namespace
{
constexpr std::uint8_t BACKING = 128; // no sample has this level

struct Band {
    int nLow, nHigh;
    bool Has(int nLevel) const { return nLevel >= nLow && nLevel <= nHigh; }
};

struct PaperSearch {
    const int nWidth, nHeight; // samples
    const int nStep;           // pixels from one sample to the next
    const int nMargin;
    std::uint8_t *const pSamples;
    std::uint8_t *const pMap;
    Band band;      // levels taken for the backing
    PaperRect area; // in samples until the search is over
    std::uint32_t hist[PEAK_HISTOGRAM];
    std::uint32_t unPaper; // samples not marked

    std::int64_t Size() const { return std::int64_t(nWidth) * nHeight; }
    // There is no bounds check. Beyond the end of a row lies the other end of the neighbouring row, above the map lie
    // the samples, and below it a row of zeros. It stays so: what is read there has a say in where the paper begins,
    // and so in the thresholds of the whole page.
    int At(int y, int x) const { return pMap[std::int64_t(y) * nWidth + x]; }
    bool IsMarked(int y, int x) const { return At(y, x) == BACKING; }
    int Sample(int y, int x) const { return pSamples[std::int64_t(y) * nWidth + x]; }

    void Mark(int y, int x)
    {
        const std::int64_t llPlace = std::int64_t(y) * nWidth + x;
        if (llPlace < 0 || llPlace >= Size() || pMap[llPlace] == BACKING)
            return;
        --hist[pMap[llPlace]];
        --unPaper;
        pMap[llPlace] = BACKING;
    }
};

// Samples

template <int PIXEL_BYTES>
void SampleRow(std::uint8_t *pSamples, const std::uint8_t *pPixel, int nCount, int nStep, std::uint32_t *pHist)
{
    for (int i = 0; i < nCount; ++i, pPixel += nStep * PIXEL_BYTES) {
        int nLevel = pPixel[0];
        if constexpr (PIXEL_BYTES > 1)
            nLevel = (pPixel[0] + 2 * pPixel[1] + pPixel[2]) >> 2;
        if (nLevel == BACKING)
            --nLevel;
        pSamples[i] = std::uint8_t(nLevel);
        ++pHist[nLevel];
    }
}

void TakeSamples(PaperSearch &search, const std::uint8_t *pSrc, const NIDATA &ni)
{
    const int nBits = ni.InImage.BitsPerPixel;
    if (nBits == 32 && (ni.InImage.ScanMode & COLORIMAGE_XRGB))
        ++pSrc;
    const auto pfnRow = nBits == 8 ? SampleRow<1> : nBits == 24 ? SampleRow<3> : SampleRow<4>;
    const std::int64_t llStride = std::int64_t(search.nStep) * ni.InImage.BytesPerLine;
    constexpr int PARTS = 16; // each counts for itself
    std::uint32_t aunHists[PARTS][256]{};
    ForRows(PARTS, [&](int i) {
        const std::int64_t llRows = search.nHeight;
        for (std::int64_t y = llRows * i / PARTS; y < llRows * (i + 1) / PARTS; ++y)
            pfnRow(search.pSamples + y * search.nWidth, pSrc + y * llStride, search.nWidth, search.nStep, aunHists[i]);
    });
    for (const auto &hist : aunHists)
        std::transform(hist, std::end(hist), search.hist, search.hist, std::plus<>());
    search.unPaper = std::uint32_t(search.Size());
}

// Dark backing

enum class Crossing { NONE, FROM_LEFT, FROM_RIGHT };

// One pass over the rows, from the bottom up or from the top down. Each row is peeled from both ends, that is marked as
// backing, until paper is met or the middle is reached. A side that reaches the middle without paper goes on across it.
// The pass ends when, on the side that crossed last, a row is peeled farther than the row before, within the limits in
// EndsAt.
struct Peeling {
    PaperSearch &search;
    const int nBehind; // step to the row peeled before
    const int nLeftEnd, nRightEnd;
    Crossing lastCrossing;
    int nLastLeft, nLastRight;

    bool IsBacking(int y, int x, int nInward) const;
    int PeelLeft(int y) const;
    int PeelRight(int y) const;
    int CrossFromLeft(int y, int nRight) const;
    int CrossFromRight(int y, int nLeft) const;
    void Extend(int y, int nLeft, int nRight) const;
    bool EndsAt(int y);
};

bool Peeling::IsBacking(int y, int x, int nInward) const
{
    const int nLevel = search.At(y, x);
    const Band &band = search.band;
    const bool bMarkedBehind = search.IsMarked(y + nBehind, x);
    if (bMarkedBehind && search.IsMarked(y - nBehind, x))
        return true;
    const bool bInBand = band.Has(nLevel) || (nBehind > 0 && nLevel == 0);
    if (bInBand && (bMarkedBehind || std::abs(nLevel - search.At(y + nBehind, x + nInward)) > 10))
        return true;
    return bMarkedBehind && nLevel >= band.nLow - 5 && nLevel <= band.nHigh + 5 && band.Has(search.At(y, x + nInward));
}

int Peeling::PeelLeft(int y) const
{
    search.Mark(y, 0);
    for (int x = 1; x < nLeftEnd; ++x) {
        if (search.IsMarked(y, x))
            continue;
        if (!IsBacking(y, x, 1))
            return x;
        search.Mark(y, x);
    }
    return nLeftEnd;
}

int Peeling::PeelRight(int y) const
{
    search.Mark(y, search.nWidth - 1);
    for (int x = search.nWidth - 2; x >= nRightEnd; --x) {
        if (search.IsMarked(y, x))
            continue;
        if (!IsBacking(y, x, -1))
            return x + 1;
        search.Mark(y, x);
    }
    return nRightEnd;
}

int Peeling::CrossFromLeft(int y, int nRight) const
{
    int x = nLeftEnd;
    for (; x < nLeftEnd + 2 * search.nMargin; ++x)
        search.Mark(y, x);
    for (; x < nRight; ++x) {
        const int nLevel = search.At(y, x);
        if (!search.band.Has(nLevel) ||
            (!search.IsMarked(y + nBehind, x) && std::abs(nLevel - search.At(y + nBehind, x + 1)) <= 10))
            break;
        search.Mark(y, x);
    }
    return x;
}

int Peeling::CrossFromRight(int y, int nLeft) const
{
    int x = nRightEnd;
    for (; x > nRightEnd - 2 * search.nMargin; --x)
        search.Mark(y, x - 1);
    for (; x > nLeft; --x) {
        const int nLevel = search.At(y, x - 1);
        if (!search.band.Has(nLevel) ||
            (!search.IsMarked(y + nBehind, x - 1) && std::abs(nLevel - search.At(y + nBehind, x - 2)) <= 10))
            break;
        search.Mark(y, x - 1);
    }
    return x;
}

void Peeling::Extend(int y, int nLeft, int nRight) const
{
    PaperRect &area = search.area;
    area.left = std::min({area.left, nLeft, nRight});
    area.right = std::max({area.right, nLeft, nRight});
    if (nLeft == nLeftEnd && nRight == nRightEnd)
        return;
    if (nBehind > 0) {
        if (area.top > y)
            area.top = std::max(y - 1, 0);
        if (area.bottom < y)
            area.bottom = y + 1;
    } else {
        if (area.top > y + 1)
            area.top = y;
        if (area.bottom < y + 1)
            area.bottom = y + 1;
    }
}

bool Peeling::EndsAt(int y)
{
    int nLeft = PeelLeft(y);
    int nRight = PeelRight(y);
    Extend(y, nLeft, nRight);
    const bool bFromRight = nRight == nRightEnd;
    if (nLeft == nLeftEnd) {
        lastCrossing = Crossing::FROM_LEFT;
        nLeft = CrossFromLeft(y, nRight);
    }
    if (bFromRight) {
        lastCrossing = Crossing::FROM_RIGHT;
        nRight = CrossFromRight(y, nLeft);
    }
    bool bEnd = false;
    if (lastCrossing == Crossing::FROM_RIGHT)
        bEnd =
            nLastRight > nRight && (nBehind > 0 ? nLastRight > nLeftEnd : nLastRight > nRightEnd && nRight > nRightEnd);
    else if (lastCrossing == Crossing::FROM_LEFT)
        bEnd = nLastLeft < nLeft && (nBehind > 0 ? nLastLeft < nRightEnd : nLastLeft < nLeftEnd && nLeft < nLeftEnd);
    nLastLeft = nLeft;
    nLastRight = nRight;
    return bEnd;
}

void PeelRows(PaperSearch &search)
{
    const int nMiddle = search.nWidth / 2, nLast = search.nHeight - 1;
    const auto markRow = [&](int y) {
        for (int x = 0; x < search.nWidth; ++x)
            search.Mark(y, x);
    };
    markRow(nLast);
    Peeling up{search, 1, nMiddle - search.nMargin, nMiddle + search.nMargin, Crossing::NONE, search.nWidth, 0};
    int nLimit = nLast;
    for (int y = nLast - 1; y >= 1; --y) {
        if (up.EndsAt(y)) {
            nLimit = y;
            break;
        }
    }
    if (search.area.bottom == nLast)
        search.area.bottom = search.nHeight;

    markRow(0);
    Peeling down{search, -1, up.nLeftEnd, up.nRightEnd, up.lastCrossing, search.nWidth, 0};
    for (int y = 1; y < nLimit - 1 && !down.EndsAt(y); ++y)
        ;
    if (search.area.top == 1)
        search.area.top = 0;
}

// The columns of one side, from the border inward. Each function goes along one column until it meets paper and answers
// whether it did so at once. nOutward is the step to the column before.
bool PeelColumnDown(PaperSearch &search, int x, int nOutward)
{
    const Band &band = search.band;
    for (int y = search.area.top; y < search.area.bottom; ++y) {
        if (search.IsMarked(y, x))
            continue;
        if (!search.IsMarked(y, x + nOutward) ||
            !(band.Has(search.At(y, x)) || band.Has(search.At(y, x - nOutward)) || band.Has(search.At(y + 1, x))))
            return y == search.area.top;
        search.Mark(y, x);
    }
    return false;
}

bool PeelColumnUp(PaperSearch &search, int x, int nOutward)
{
    for (int y = search.area.bottom - 1; y >= search.area.top; --y) {
        const int nLevel = search.At(y, x);
        if (nLevel == BACKING)
            continue;
        // Only on the left do two marked neighbours excuse a level outside the band.
        const bool bBetween = nOutward < 0 && search.IsMarked(y, x - 1) && search.IsMarked(y, x + 1);
        const bool bMarkedBefore = search.IsMarked(y, x + nOutward) || search.IsMarked(y, x + 2 * nOutward);
        if (!bBetween &&
            (!search.band.Has(nLevel) || (!bMarkedBefore && std::abs(nLevel - search.At(y - 1, x + nOutward)) <= 10)))
            return y == search.area.bottom - 1;
        search.Mark(y, x);
    }
    return false;
}

void PeelColumns(PaperSearch &search)
{
    const int nLast = search.nWidth - 1;
    for (int y = search.area.top; y < search.area.bottom; ++y) {
        search.Mark(y, 0);
        search.Mark(y, nLast);
    }
    for (int x = 1; x < nLast; ++x) {
        const bool bLeftDown = PeelColumnDown(search, x, -1);
        const bool bLeftUp = PeelColumnUp(search, x, -1);
        const bool bRightDown = PeelColumnDown(search, nLast - x, 1);
        const bool bRightUp = PeelColumnUp(search, nLast - x, 1);
        if (bLeftDown && bLeftUp && bRightDown && bRightUp)
            break;
    }
}

void PeelBacking(PaperSearch &search, const ThresholdContext &context, int nBacking)
{
    search.band = {std::min(std::max(context.bkmin - 5, 0), std::max(nBacking - 10, 0)),
                   std::min(std::max(nBacking + 10, context.bkmax + 5), 255)};
    std::memcpy(search.pMap, search.pSamples, std::size_t(search.Size()));
    search.area = {search.nWidth, search.nHeight, 0, 0};
    PeelRows(search);
    PeelColumns(search);
}

// Peaks

void SmoothHistogram(std::uint32_t (&hist)[PEAK_HISTOGRAM])
{
    for (int nPass = 0; nPass < 2; ++nPass)
        for (int i = 2; i <= 252; ++i) // in place: the two before are smooth already
            hist[i] = (hist[i - 2] + hist[i - 1] + hist[i] + hist[i + 1] + hist[i + 2]) / 5;
}

// Returns the number of peaks.
int ListPeaks(ThresholdContext &context, const PaperSearch &search)
{
    const std::uint32_t unNoise = search.unPaper / 1000;
    std::fill(std::begin(context.peak), std::end(context.peak), 0);
    context.valley[0] = 0;
    int nPeaks = 0, nStart = 0;
    std::uint8_t byValley = 0;
    std::uint32_t unLimit = search.hist[0];
    while (nPeaks < PAPER_PEAKS) {
        int &nPeak = context.peak[nPeaks], &nValley = context.valley[nPeaks];
        FindHistogramPeak(search.hist, &nPeak, &nValley, byValley, nStart, unLimit, unNoise);
        if (nPeak >= 255)
            break;
        nStart = nValley + 2;
        unLimit = search.hist[nValley];
        if (nPeaks > 0 && search.hist[nPeak] < search.hist[context.valley[nPeaks - 1]] + unNoise) {
            byValley = std::uint8_t(context.valley[nPeaks - 1]);
        } else {
            byValley = std::uint8_t(nValley);
            ++nPeaks;
        }
    }
    return nPeaks;
}

// Area

// Where a row of the peeled area is dark, from the first dark sample to the last.
struct DarkRun {
    int nFirst, nLast;
    bool bCounts;
};

int LargestStep(const PaperSearch &search, int y, int nFrom, int nTo)
{
    int nLargest = 0;
    for (int x = nFrom; x <= nTo; ++x)
        nLargest = std::max(nLargest, std::abs(search.At(y, x) - search.At(y, x + 1)));
    return nLargest;
}

DarkRun FindDarkRun(const PaperSearch &search, int y, int nDark)
{
    const PaperRect &area = search.area;
    int nLeft = area.left + search.nMargin, nRight = area.right - search.nMargin;
    while (nLeft < area.right && search.IsMarked(y, nLeft))
        ++nLeft;
    while (nRight > 2 && search.IsMarked(y, nRight))
        --nRight;
    int nFirst = nLeft, nLast = nRight;
    while (nFirst < nRight && search.Sample(y, nFirst) >= nDark)
        ++nFirst;
    while (nLast > nFirst && search.Sample(y, nLast) >= nDark)
        --nLast;
    bool bCounts = nFirst + 2 < nLast && nFirst < nRight && nLast > nLeft;
    if (bCounts && (y < area.top + 25 || y > area.bottom - 25)) // a shadow at the edge of the paper is smooth
        bCounts = (nLast >= nLeft + 25 || LargestStep(search, y, nLeft, nLast - 2) > 5) &&
                  (nFirst + 25 <= nRight || LargestStep(search, y, nFirst + 1, nLast - 2) > 5);
    return {nFirst, nLast, bCounts};
}

// The box round all dark runs of the peeled area; left beyond right when there are none.
PaperRect FindDarkBox(const PaperSearch &search, int nDark)
{
    const PaperRect &area = search.area;
    PaperRect box{area.right, area.bottom, area.left, area.top};
    for (int y = area.top + search.nMargin; y < area.bottom - search.nMargin; ++y) {
        const DarkRun run = FindDarkRun(search, y, nDark);
        if (run.bCounts)
            box = {std::min(box.left, run.nFirst), std::min(box.top, y), std::max(box.right, run.nLast),
                   std::max(box.bottom, y)};
    }
    return box;
}

void KeepOnly(PaperSearch &search, const PaperRect &box)
{
    std::memset(search.pMap, BACKING, std::size_t(search.Size()));
    for (int y = box.top; y < box.bottom; ++y) {
        const std::int64_t llPlace = std::int64_t(y) * search.nWidth + box.left;
        std::memcpy(search.pMap + llPlace, search.pSamples + llPlace, std::size_t(box.right - box.left));
    }
}

// A line of the samples, or a column, leaves the backing where two samples in a row lie outside its band.
bool LeavesBand(const std::uint8_t *pFirst, int nCount, std::int64_t llStep, const Band &band)
{
    for (int i = 0; i < nCount; ++i, pFirst += llStep)
        if (!band.Has(pFirst[0]) && !band.Has(pFirst[llStep]))
            return true;
    return false;
}

Band LightBand(const ThresholdContext &context, int nBacking)
{
    if (nBacking == 255 || nBacking == 128)
        return {128, 250};
    if (context.bkmax == 0)
        return {std::max(nBacking - 15, 0), std::min(nBacking + 15, 255)};
    return {std::max(context.bkmin - 10, 0), std::min(context.bkmax + 10, 255)};
}

// Looks inward from the four sides. With a margin, a strip along each middle line of the scan is left out. A side where
// nothing is found keeps its value.
void CutLightBacking(const PaperSearch &search, const Band &band, PaperRect &area)
{
    const int nMargin = search.nMargin, nMiddleX = search.nWidth / 2, nMiddleY = search.nHeight / 2;
    const int nColumns = nMiddleX - 4 * nMargin, nRows = nMiddleY - 4 * nMargin;
    if (nColumns <= 0)
        return;
    const auto place = [&](int y, int x) { return search.pSamples + std::int64_t(y) * search.nWidth + x; };
    const auto rowLeaves = [&](int y) {
        return LeavesBand(place(y, nMargin), nColumns, 1, band) ||
               LeavesBand(place(y, nMiddleX + 3 * nMargin), nColumns, 1, band);
    };
    const auto columnLeaves = [&](int x) {
        return LeavesBand(place(nMargin, x), nRows, search.nWidth, band) ||
               LeavesBand(place(nMiddleY + 3 * nMargin, x), nRows, search.nWidth, band);
    };
    const auto find = [&](int nFrom, int nEnd, int nStep, const auto &leaves, int &nSide) {
        for (int i = nFrom; i != nEnd; i += nStep)
            if (leaves(i)) {
                nSide = i * search.nStep;
                return;
            }
    };
    find(0, search.nHeight, 1, rowLeaves, area.top);
    find(search.nHeight - 1, 0, -1, rowLeaves, area.bottom);
    find(0, nMiddleX, 1, columnLeaves, area.left);
    find(search.nWidth - 1, nMiddleX, -1, columnLeaves, area.right);
}

PaperRect InPixels(const PaperSearch &search, const PaperRect &area, const PaperRect &page)
{
    const int nStep = search.nStep;
    const int nBottom = area.bottom == search.nHeight ? area.bottom * nStep : (area.bottom - 1) * nStep + 1;
    return {area.left * nStep, area.top == 0 ? 0 : (area.top - 1) * nStep + 1, std::min(area.right * nStep, page.right),
            std::min(nBottom, page.bottom)};
}

// Takes the peeled area or, when it is less than half as wide and high, a dark one inside, such as a dark card on a
// bright sheet. SS_BLANKPAGE when nothing is in that.
std::int32_t TakeDarkBackingArea(ThresholdContext &context, PaperSearch &search, int nMainPeak, const PaperRect &page)
{
    int nDark = 128;
    if (nMainPeak > 0)
        nDark = std::min((context.peak[nMainPeak - 1] + context.peak[nMainPeak]) / 2, 128);
    const PaperRect &area = search.area, box = FindDarkBox(search, nDark);
    if (box.right <= box.left || box.bottom <= box.top || 2 * (box.right - box.left) >= area.right - area.left ||
        2 * (box.bottom - box.top) >= area.bottom - area.top) {
        context.ImageArea = InPixels(search, area, page);
        return 0;
    }
    KeepOnly(search, box);
    context.ImageArea = InPixels(search, box, page);
    const PaperRect &found = context.ImageArea;
    return found.top > found.bottom && found.left > found.right ? SS_BLANKPAGE : 0;
}

int MainPeak(const ThresholdContext &context, const PaperSearch &search, int nPeaks)
{
    int nMain = 0;
    for (int i = 1; i < nPeaks; ++i)
        if (search.hist[context.peak[i]] > search.hist[context.peak[nMain]])
            nMain = i;
    return nMain;
}

std::int32_t FindPaper(ThresholdContext &context, PaperSearch &search, int nBacking, const PaperRect &page)
{
    const bool bDark = nBacking > 0 && nBacking < 128;
    if (bDark)
        PeelBacking(search, context, nBacking);
    SmoothHistogram(search.hist);
    const int nMainPeak = MainPeak(context, search, ListPeaks(context, search));
    if (bDark && std::abs(context.peak[nMainPeak] - nBacking) >= 10)
        return TakeDarkBackingArea(context, search, nMainPeak, page);
    context.ImageArea = page;
    if (nBacking >= 128) // before the copy: the last row's neighbour below is the map's first row, which is still 0
        CutLightBacking(search, LightBand(context, nBacking), context.ImageArea);
    std::memcpy(search.pMap, search.pSamples, std::size_t(search.Size()));
    return 0;
}
} // namespace

std::int32_t DetectPaperEdge(ThresholdContext &context, const std::uint8_t *pSrc, std::uint8_t *pSamples, NIDATA *pNi,
                             std::int32_t nWidth, std::int32_t nHeight, std::int32_t ave, std::int32_t nMargin)
{
    LogScope scope(LOG_PLAIN, LOG_HERE, STEP);
    const int nBits = pNi->InImage.BitsPerPixel;
    if (nBits != 8 && nBits != 24 && nBits != 32)
        return scope.Out(ERR_NOTSUPPORT);

    const PaperRect page{0, 0, int(pNi->InImage.Pixel) - 2 * nMargin, int(pNi->InImage.Line) - 2 * nMargin};
    const int nColumns = page.right / (2 * ave), nRows = page.bottom / (2 * ave);
    PaperSearch search{nColumns, nRows, 2 * ave, nMargin, pSamples, pSamples + std::int64_t(nColumns) * nRows,
                       {},       {},    {},      0};
    TakeSamples(search, pSrc, *pNi);
    DetectBackgroundColor(context, pSrc, pSamples, pNi, nColumns, nRows, nMargin);
    const int nBacking = pNi->InImage.BackgroundColor;
    if (const std::int32_t nResult = FindPaper(context, search, nBacking, page))
        return scope.Out(nResult);

    PaperRect &area = context.ImageArea;
    const int nLeast = std::max(2 * nMargin, 1);
    if (area.right - area.left < nLeast || area.bottom - area.top < nLeast)
        area = {0, 0, nWidth, nHeight};
    QM_LOG(LOG_PLAIN, "Image area: (%d, %d), (%d, %d), area define by(W/B):%d\n", area.left, area.top, area.right,
           area.bottom, nBacking < 128 ? 255 : 0);
    return scope.Out(0);
}

std::int32_t GetMean(ThresholdContext &context, const std::uint8_t *pSrc, std::int32_t cx, std::int32_t cy,
                     std::uint8_t *pbyMean, std::uint8_t *pbyConvert, NIDATA *pNi)
{
    LogScope scope(LOG_PLAIN, LOG_HERE, STEP);
    const int nResolution = pNi->InImage.XRes;
    const int ave = nResolution < 200 ? 1 : nResolution < 250 ? 2 : nResolution < 450 ? 3 : 4;
    const int nStep = 2 * ave, nColumns = cx / nStep, nRows = cy / nStep;
    const Buffer<std::uint8_t> samples =
        MakeRows<std::uint8_t>(2 * std::int64_t(nRows) + 1, std::int64_t(nColumns) + 1, ZERO_FILLED);
    if (!samples)
        return scope.Out(ERR_LOWMEMORY);
    const std::int32_t nResult = DetectPaperEdge(context, pSrc, samples.get(), pNi, cx, cy, ave, 0);
    if (nResult == ERR_NOTSUPPORT)
        return scope.Out(nResult);

    const PaperRect &area = context.ImageArea;
    QM_LOG_AT(LOG_PLAIN, "ImageArea.bottom=%d, ImageArea.left=%d, ImageArea.right=%d, ImageArea.top=%d\n", area.bottom,
              area.left, area.right, area.top);
    const std::uint8_t *pMap = samples.get() + std::int64_t(nColumns) * nRows;
    std::uint64_t ullTotal = 0;
    std::uint32_t unCount = 0, unDark = 0;
    for (int y = area.top / nStep; y < area.bottom / nStep; ++y) {
        const std::uint8_t *pFirst = pMap + std::int64_t(y) * nColumns + area.left / nStep;
        const std::uint8_t *pEnd = pMap + std::int64_t(y) * nColumns + area.right / nStep;
        while (pFirst < pEnd && *pFirst == BACKING)
            ++pFirst;
        while (pEnd > pFirst && pEnd[-1] == BACKING)
            --pEnd;
        std::uint32_t unRow = 0;
        for (; pFirst < pEnd; ++pFirst) {
            unRow += *pFirst;
            unDark += *pFirst < 96;
            ++unCount;
        }
        ullTotal += unRow;
    }
    *pbyMean = unCount ? std::uint8_t(ullTotal / unCount) : 0;
    *pbyConvert = unDark <= unCount / 100;
    QM_LOG_AT(LOG_PLAIN, "total(before)= %f\n", double(ullTotal));
    QM_LOG_AT(LOG_PLAIN, "count(before)= %d\n", int(unCount));
    QM_LOG_AT(LOG_PLAIN, "cx= %d, cy=%d, bytes=%d\n", cx, cy, int(pNi->InImage.BytesPerLine));
    QM_LOG_AT(LOG_PLAIN, "*mean= %d\n", *pbyMean);
    QM_LOG_AT(LOG_PLAIN, "*convert= %d\n", *pbyConvert);
    return scope.Out(0);
}
} // namespace bilevel
