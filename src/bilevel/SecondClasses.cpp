// Which pixels of the thumbnail belong to edges and to text. The steps of brightness round a pixel, over 3 * 3 and over
// 5 * 5 pixels, are added up on the dark side of the edge they make. Their histograms tell what is an edge on this
// page.
#include "bilevel/SecondSteps.h"

#include "base/Threads.h"
#include "bilevel/SecondHistogram.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <emmintrin.h>
#include <iterator>

namespace
{
// Row functions are compiled for wider vectors too. For these g++ wants loops without branches and without pragmas.
using Short = std::int16_t;

constexpr int STEP = 32;  // columns that the widest vectors hold; row functions get multiples of it
constexpr int TILE = 508; // columns worked on at a time, so that all that a step needs stays close to the processor
constexpr int ROOM = 2 + TILE + 2 + STEP; // with the neighbours left and right

// Masks are all ones or all zeros.
constexpr Short Less(Short nOne, Short nOther)
{
    return Short(Short(nOne - nOther) >> 15);
}
constexpr Short Pick(Short nMask, Short nIfSet, Short nElse)
{
    return Short((nIfSet & nMask) | (nElse & ~nMask));
}
constexpr Short Absolute(Short nValue)
{
    return Short((nValue ^ (nValue >> 15)) - (nValue >> 15));
}
constexpr Short Positive(Short nValue)
{
    return std::max<Short>(nValue, 0);
}
constexpr Short Negative(Short nValue) // its size
{
    return std::max<Short>(Short(-nValue), 0);
}

// What the pixels of a row add to themselves and to their neighbours. A positive share goes to the left or up, a
// negative one to the right or down; those of the corners have arrays for up and for down.

struct Shares33 {
    Short own[ROOM], across[ROOM], along[ROOM];
};

struct Shares55 {
    Short own[ROOM], across[ROOM], along[ROOM], cornersUp[ROOM], cornersDown[ROOM];
};

[[gnu::target_clones("arch=x86-64-v4", "avx2", "default")]] void Share33(Shares33 *__restrict pShares, int nFrom,
                                                                         int nCount, const std::uint8_t *__restrict pUp,
                                                                         const std::uint8_t *__restrict pRow,
                                                                         const std::uint8_t *__restrict pDown)
{
    for (int x = nFrom; x < nFrom + nCount; ++x) {
        const Short nLeft = Short(pUp[x - 1] + 2 * pRow[x - 1] + pDown[x - 1]);
        const Short nMiddle = Short(pUp[x] + 2 * pRow[x] + pDown[x]);
        const Short nRight = Short(pUp[x + 1] + 2 * pRow[x + 1] + pDown[x + 1]);
        const Short nTop = Short(pUp[x - 1] + 2 * pUp[x] + pUp[x + 1]);
        const Short nCentre = Short(pRow[x - 1] + 2 * pRow[x] + pRow[x + 1]);
        const Short nBottom = Short(pDown[x - 1] + 2 * pDown[x] + pDown[x + 1]);
        const Short nAcross = Short(nRight - nLeft), nAlong = Short(nBottom - nTop);
        pShares->across[x] = nAcross;
        pShares->along[x] = nAlong;
        pShares->own[x] = Short(Absolute(nAcross) + Absolute(nAlong) + Absolute(Short(nMiddle - nLeft)) +
                                Absolute(Short(nCentre - nTop)));
    }
}

// Each of the two steps goes to the darkest of three pixels: the one it was measured at, the one two pixels further on
// its dark side, and the one in the corner between the two dark sides. The corner wins over its equals.
[[gnu::target_clones("arch=x86-64-v4", "avx2", "default")]] void Share55(Shares55 *__restrict pShares, int nFrom,
                                                                         int nCount, const std::uint8_t *__restrict pUp,
                                                                         const std::uint8_t *__restrict pRow,
                                                                         const std::uint8_t *__restrict pDown)
{
    for (int x = nFrom; x < nFrom + nCount; ++x) {
        const Short nAcross =
            Short(pUp[x + 2] + 2 * pRow[x + 2] + pDown[x + 2] - pUp[x - 2] - 2 * pRow[x - 2] - pDown[x - 2]);
        const Short nAlong = Short(pDown[x - 2] + 2 * pDown[x] + pDown[x + 2] - pUp[x - 2] - 2 * pUp[x] - pUp[x + 2]);
        const Short nToRight = Short(nAcross >> 15), nToBelow = Short(nAlong >> 15);
        const Short nCorner =
            Pick(nToRight, Pick(nToBelow, pDown[x + 2], pUp[x + 2]), Pick(nToBelow, pDown[x - 2], pUp[x - 2]));
        const Short nBeside = Pick(nToRight, pRow[x + 2], pRow[x - 2]), nAbove = Pick(nToBelow, pDown[x], pUp[x]);

        const Short nHereAcross = Less(pRow[x], std::min(nBeside, nCorner));
        const Short nHereAlong = Less(pRow[x], std::min(nAbove, nCorner));
        const Short nIsBeside = Less(nBeside, nCorner), nIsAbove = Less(nAbove, nCorner);
        const Short nGoneAcross = Short(nAcross & ~nHereAcross), nGoneAlong = Short(nAlong & ~nHereAlong);

        pShares->own[x] = Short(Absolute(Short(nAcross & nHereAcross)) + Absolute(Short(nAlong & nHereAlong)));
        pShares->across[x] = Short(nGoneAcross & nIsBeside);
        pShares->along[x] = Short(nGoneAlong & nIsAbove);
        const Short nToCorner =
            Short(Absolute(Short(nGoneAcross & ~nIsBeside)) + Absolute(Short(nGoneAlong & ~nIsAbove)));
        const Short nLeftOrRight = Short((nToCorner ^ nToRight) - nToRight);
        pShares->cornersUp[x] = Short(nLeftOrRight & ~nToBelow);
        pShares->cornersDown[x] = Short(nLeftOrRight & nToBelow);
    }
}

// The sums of a tile, row by row: those of the rows above are completed by the shares of each new row.
struct Sums {
    Short pending33[ROOM], fromAbove33[ROOM], done33[ROOM];
    Short pending55[8][ROOM], done55[ROOM]; // by the lowest bits of the row's number
};

// Completes the row above. Returns the highest sum, also of those that a pixel has before its own steps replace them.
[[gnu::target_clones("arch=x86-64-v4", "avx2", "default")]] Short Add33(Sums *__restrict pSums,
                                                                        const Shares33 *__restrict pShares, int nCount)
{
    Short nMax = 0;
    for (int x = 2; x < 2 + nCount; ++x) {
        const Short nDone = Short(pSums->pending33[x] + Positive(pShares->along[x]));
        const Short nBefore = Short(pSums->fromAbove33[x] + Negative(pShares->across[x - 1]));
        pSums->done33[x] = nDone;
        pSums->pending33[x] = Short(pShares->own[x] + Positive(pShares->across[x + 1]));
        pSums->fromAbove33[x] = Negative(pShares->along[x]);
        nMax = std::max(nMax, std::max(nDone, nBefore));
    }
    return nMax;
}

// Completes the row two above.
[[gnu::target_clones("arch=x86-64-v4", "avx2", "default")]] Short
Add55(Sums *__restrict pSums, const Shares55 *__restrict pShares, int nCount, int y)
{
    const Short *__restrict pAbove = pSums->pending55[(y - 2) & 7];
    Short *__restrict pRow = pSums->pending55[y & 7], *__restrict pBelow = pSums->pending55[(y + 2) & 7];
    Short *__restrict pDone = pSums->done55;
    Short nMax = 0;
    for (int x = 2; x < 2 + nCount; ++x) {
        const Short nDone = Short(pAbove[x] + Positive(pShares->along[x]) + Positive(pShares->cornersUp[x + 2]) +
                                  Negative(pShares->cornersUp[x - 2]));
        pDone[x] = nDone;
        pRow[x] =
            Short(pRow[x] + pShares->own[x] + Positive(pShares->across[x + 2]) + Negative(pShares->across[x - 2]));
        pBelow[x] = Short(Negative(pShares->along[x]) + Positive(pShares->cornersDown[x + 2]) +
                          Negative(pShares->cornersDown[x - 2]));
        nMax = std::max(nMax, nDone);
    }
    return nMax;
}

// The sums of all pixels; later made to bytes from 0 to 255.
struct EdgeMap {
    Buffer<Short> sums;
    std::atomic<int> nMax{255};

    void Raise(int nValue)
    {
        for (int nOld = nMax; nOld < nValue && !nMax.compare_exchange_weak(nOld, nValue);)
            ;
    }
};

constexpr int WholeSteps(int nCount)
{
    return (nCount + STEP - 1) / STEP * STEP;
}

// Row functions work in whole steps; what they find beyond the area is none of it.
template <class... Arrays> void Cut(int nEnd, Arrays &...arrays)
{
    (std::fill(arrays + nEnd, std::end(arrays), Short(0)), ...);
}

// The sums of the rows yFrom to yEnd - 1. Two columns and rows round the area get shares too; they count for the
// highest sum alone.
void SumTile(const SecondPage &page, const PaperRect &area, EdgeMap &map33, EdgeMap &map55, int yFrom, int yEnd,
             int xTile)
{
    Shares33 shares33{};
    Shares55 shares55{};
    Sums sums{};
    const int xFirst = xTile - 2, nWidth = std::min(TILE, area.right + 2 - xTile);
    const int nFrom = std::max(0, area.left - xFirst), nEnd = std::min(nWidth + 4, area.right - xFirst);
    const int nFirst = std::max(2, nFrom), nCount = std::min(nWidth + 2, nEnd) - nFirst; // of the area
    Short nMax33 = 0, nMax55 = 0;
    const auto store = [&](EdgeMap &map, const Short *pDone, int y) {
        if (y >= std::max(yFrom, area.top) && y < std::min(yEnd, area.bottom) && nCount > 0)
            std::memcpy(map.sums.get() + page.ThumbnailPlace(y, xFirst + nFirst), pDone + nFirst,
                        std::size_t(nCount) * sizeof(Short));
    };
    for (int y = yFrom - 2; y < yEnd + 2; ++y) {
        if (y >= area.top && y < area.bottom) {
            const std::uint8_t *pRow = page.thumbnail.get() + page.ThumbnailPlace(y, xFirst);
            const std::int64_t llStride = page.nThumbnailWidth;
            Share33(&shares33, nFrom, WholeSteps(nEnd - nFrom), pRow - llStride, pRow, pRow + llStride);
            Share55(&shares55, nFrom, WholeSteps(nEnd - nFrom), pRow - 2 * llStride, pRow, pRow + 2 * llStride);
            Cut(nEnd, shares33.own, shares33.across, shares33.along, shares55.own, shares55.across, shares55.along,
                shares55.cornersUp, shares55.cornersDown);
        } else {
            shares33 = {};
            shares55 = {};
        }
        nMax33 = std::max(nMax33, Add33(&sums, &shares33, WholeSteps(nWidth)));
        nMax55 = std::max(nMax55, Add55(&sums, &shares55, WholeSteps(nWidth), y));
        store(map33, sums.done33, y - 1);
        store(map55, sums.done55, y - 2);
    }
    map33.Raise(nMax33);
    map55.Raise(nMax55);
}

void SumGradients(const SecondPage &page, const PaperRect &area, EdgeMap &map33, EdgeMap &map55)
{
    const int yFirst = area.top - 2;
    ForBands(area.bottom + 2 - yFirst, [&](int yFrom, int yEnd) {
        for (int xTile = area.left - 2; xTile < area.right + 2; xTile += TILE)
            SumTile(page, area, map33, map55, yFirst + yFrom, yFirst + yEnd, xTile);
    });
}

// Sums as bytes, 255 for the highest: nSum * 255 / nMax. The half keeps the quotient clear of whole numbers by more
// than the precision of a float, as long as nMax is below 16384; no sum can be higher than 14280.
[[gnu::target_clones("arch=x86-64-v4", "avx2", "default")]] void
NormaliseRow(std::uint8_t *__restrict pDst, const Short *__restrict pSums, int nCount, int nMax)
{
    const float fFactor = 1.0f / float(nMax);
    for (int x = 0; x < nCount; ++x)
        pDst[x] = std::uint8_t(int((float(pSums[x] * 255) + 0.5f) * fFactor));
}

// Thresholds

struct EdgeHistogram {
    std::uint32_t counts[256]{};
    std::uint32_t unCount; // not of the bytes in it, but of all pixels up to the area's far corner
    int nMean;
};

// Writes the bytes into a plane of the thumbnail's size. False when there is no memory.
bool Normalise(const SecondPage &page, const PaperRect &area, const EdgeMap &map, std::uint8_t *pBytes,
               EdgeHistogram *pHist)
{
    const QuickHistogram histogram(area.bottom - area.top);
    if (!histogram)
        return false;
    const int nColumns = area.right - area.left, nMax = map.nMax;
    histogram.Count(pHist->counts, [&](int y) -> QuickHistogram::Run {
        const std::int64_t llPlace = page.ThumbnailPlace(area.top + y, area.left);
        NormaliseRow(pBytes + llPlace, map.sums.get() + llPlace, nColumns, nMax);
        return {pBytes + llPlace, pBytes + llPlace + nColumns};
    });
    std::uint64_t ullSum = 1;
    for (int i = 0; i < 256; ++i)
        ullSum += std::uint64_t(pHist->counts[i]) * std::uint64_t(i);
    pHist->unCount = std::uint32_t(area.right) * std::uint32_t(area.bottom);
    pHist->nMean = std::uint8_t(ullSum / pHist->unCount + 1);
    return true;
}

// As many times as the histogram has bumps in its first busy stretch, at most nine times. Returns the highest place.
int SmoothHistogram(EdgeHistogram &hist)
{
    std::uint32_t *const h = hist.counts;
    const std::uint32_t unBusy = std::uint32_t(hist.unCount * 0.007);
    int i = 1, nBumps = 0;
    while (i < 128 && (h[i] <= unBusy || h[i + 1] <= unBusy))
        ++i;
    for (; i < 128 && (h[i] >= unBusy || h[i + 1] >= unBusy); ++i)
        nBumps += (h[i] < h[i - 1] && h[i] < h[i + 1]) || (h[i] > h[i - 1] && h[i] > h[i + 1]);
    for (int nPass = std::clamp(nBumps, 1, 9); nPass > 0; --nPass)
        for (int j = 3; j <= 124; ++j) // in place: the two before are smooth already
            h[j] = (h[j - 2] + h[j - 1] + h[j] + h[j + 1] + h[j + 2]) / 5;
    return int(std::max_element(h + 3, h + 128) - h);
}

// The first level after the highest place that has few pixels and not many fewer than the next.
int FindThreshold(const EdgeHistogram &hist, int nHighest, std::uint32_t unFew, std::uint32_t unTolerance)
{
    const std::uint32_t *const h = hist.counts;
    int i = nHighest + 1;
    while (i < 254 && (h[i] >= unFew || h[i] >= h[i + 1] + unTolerance))
        ++i;
    return i <= hist.nMean ? (i + hist.nMean) / 2 : i;
}

Short Shift(int nThreshold, int nSensitivity)
{
    return nThreshold - 20 + nSensitivity < 0 ? 0 : std::uint8_t(nThreshold - 20 + nSensitivity);
}

// Classes

struct Limits {
    Short nEdge33, nEdge55; // bytes from here on are edges
};

// pClasses holds the bytes of the smaller gradients.
[[gnu::target_clones("arch=x86-64-v4", "avx2", "default")]] void ClassifyRow(std::uint8_t *__restrict pClasses,
                                                                             const std::uint8_t *__restrict pBytes55,
                                                                             const std::uint8_t *__restrict pThumbnail,
                                                                             int nCount, Limits limits)
{
    for (int x = 0; x < nCount; ++x) {
        const Short nQuiet = Pick(Less(pBytes55[x], limits.nEdge55), CLASS_FLAT, CLASS_WEAK_EDGE);
        const Short nBright = Pick(Less(pClasses[x], Short(limits.nEdge33 + 5)), CLASS_FLAT, CLASS_TEXT);
        const Short nLoud = Pick(Less(pThumbnail[x], 128), CLASS_TEXT, nBright);
        pClasses[x] = std::uint8_t(Pick(Less(pClasses[x], limits.nEdge33), nQuiet, nLoud));
    }
}

// Marks are the pixels that are not flat, a bit each, the leftmost lowest. Round them there is room for the neighbours.
struct Marks {
    int nWords;
    Buffer<std::uint64_t> bits;
    std::uint64_t *Row(int y) const { return bits.get() + std::int64_t(y + 2) * (nWords + 2) + 1; }
};

void MarkRow(std::uint64_t *pBits, const std::uint8_t *pClasses, int nCount)
{
    int x = 0;
    for (; x + 16 <= nCount; x += 16) {
        const __m128i classes = _mm_loadu_si128(reinterpret_cast<const __m128i *>(pClasses + x));
        pBits[x / 64] |= std::uint64_t(_mm_movemask_epi8(_mm_slli_epi16(classes, 7))) << (x % 64); // the lowest bits
    }
    for (; x < nCount; ++x)
        pBits[x / 64] |= std::uint64_t(pClasses[x] & 1) << (x % 64);
}

// The places of a word whose 5 * 5 pixels hold three marks or more.
std::uint64_t FindCrowds(const Marks &marks, int y, int nWord)
{
    std::uint64_t unOne = 0, unTwo = 0, unThree = 0;
    const auto count = [&](std::uint64_t unMarks) {
        unThree |= unTwo & unMarks;
        unTwo |= unOne & unMarks;
        unOne |= unMarks;
    };
    for (int i = y - 2; i <= y + 2; ++i) {
        const std::uint64_t *pWord = marks.Row(i) + nWord;
        count(pWord[0]);
        count(pWord[0] << 1 | pWord[-1] >> 63);
        count(pWord[0] << 2 | pWord[-1] >> 62);
        count(pWord[0] >> 1 | pWord[1] << 63);
        count(pWord[0] >> 2 | pWord[1] << 62);
    }
    return unThree;
}

// Removes marks that have at most one other in their 5 * 5 pixels, in reading order: one that is gone no longer counts
// for those after it.
void RemoveLonelyMarks(SecondPage &page, const PaperRect &area, const Marks &marks)
{
    const int nColumns = area.right - area.left - 2; // the last two columns and rows are left as they are
    for (int y = 0; y < area.bottom - area.top - 2; ++y) {
        std::uint64_t *const pRow = marks.Row(y);
        for (int i = 0; 64 * i < nColumns; ++i) {
            const int nLeft = nColumns - 64 * i;
            std::uint64_t unToJudge = nLeft < 64 ? (std::uint64_t(1) << nLeft) - 1 : UINT64_MAX;
            while (const std::uint64_t unMarks = pRow[i] & unToJudge) {
                const std::uint64_t unLonely = unMarks & ~FindCrowds(marks, y, i);
                if (unLonely == 0)
                    break;
                const int nBit = std::countr_zero(unLonely);
                pRow[i] &= ~(std::uint64_t(1) << nBit);
                unToJudge &= (UINT64_MAX - 1) << nBit;
                page.classes[page.ThumbnailPlace(area.top + y, area.left + 64 * i + nBit)] = CLASS_FLAT;
            }
        }
    }
}
} // namespace

bool ClassifyPixels(SecondPage &page, int nSensitivity, bool *pbOneThreshold)
{
    const PaperRect area = page.ThumbnailArea();
    const PaperRect measured{area.left, area.top, area.right, area.bottom + 1};
    EdgeMap map33, map55;
    map33.sums = MakeRows<Short>(page.nThumbnailHeight, page.nThumbnailWidth);
    map55.sums = MakeRows<Short>(page.nThumbnailHeight, page.nThumbnailWidth);
    const Buffer<std::uint8_t> bytes55 = MakeRows<std::uint8_t>(page.nThumbnailHeight, page.nThumbnailWidth);
    Marks marks{(area.right - area.left + 63) / 64, {}};
    marks.bits = MakeRows<std::uint64_t>(area.bottom - area.top + 4, marks.nWords + 2, ZERO_FILLED);
    if (!map33.sums || !map55.sums || !bytes55 || !marks.bits)
        return false;
    SumGradients(page, measured, map33, map55);
    EdgeHistogram hist33, hist55;
    if (!Normalise(page, measured, map33, page.classes.get(), &hist33) ||
        !Normalise(page, measured, map55, bytes55.get(), &hist55))
        return false;

    const int nHighest33 = SmoothHistogram(hist33), nHighest55 = SmoothHistogram(hist55);
    const std::uint32_t unTop55 = hist55.counts[nHighest55];
    const int nFound33 = FindThreshold(hist33, nHighest33, std::uint32_t(hist33.unCount * 0.006),
                                       std::uint32_t(hist33.unCount * 0.0003));
    const int nFound55 =
        FindThreshold(hist55, nHighest55, std::uint32_t(unTop55 * 0.1), std::uint32_t(unTop55 * 0.005));
    const Limits limits{Shift(nFound33, nSensitivity), Shift(nFound55, nSensitivity)};

    const std::int32_t *valley = page.context.valley;
    *pbOneThreshold = valley[9] < 64 && nFound33 >= 40 && valley[1] >= 128 && limits.nEdge33 > 20;
    if (*pbOneThreshold)
        return true;
    ForRows(area.bottom - area.top, [&](int y) {
        const std::int64_t llPlace = page.ThumbnailPlace(area.top + y, area.left);
        std::uint8_t *const pClasses = page.classes.get() + llPlace;
        ClassifyRow(pClasses, bytes55.get() + llPlace, page.thumbnail.get() + llPlace, area.right - area.left, limits);
        MarkRow(marks.Row(y), pClasses, area.right - area.left);
    });
    RemoveLonelyMarks(page, area, marks);
    return true;
}
