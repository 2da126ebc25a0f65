// Which pixels of the thumbnail belong to edges and to text. The steps of brightness round a pixel, over 3 * 3 and over
// 5 * 5 pixels, are added up on the dark side of the edge they make. Their histograms tell what is an edge on this
// page.
#include "bilevel/regions/Steps.h"

#include "base/Log.h"
#include "base/Threads.h"
#include "image/levels/LevelCounter.h"
#include "platform/Intrinsics.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdlib>
#include <cstring>

namespace bilevel
{
namespace
{
// Row functions are compiled for wider vectors too. For these g++ wants loops without branches and without pragmas.
using Short = std::int16_t;

constexpr int STEP = 32;   // columns that the widest vectors hold; row functions get multiples of it
constexpr int TILE = 1020; // columns worked on at a time, so that all that a step needs stays close to the processor

// A tile's arrays begin with a step of zeros. From FIRST on come two neighbours on the left, the tile, and two more.
constexpr int FIRST = STEP, ROOM = FIRST + 2 + TILE + 2 + STEP;

// Masks are all ones or all zeros.
constexpr Short Less(Short nOne, Short nOther)
{
    return Short(Short(nOne - nOther) >> 15);
}
constexpr Short Pick(Short nMask, Short nIfSet, Short nElse)
{
    return Short((nIfSet & nMask) | (nElse & ~nMask));
}
inline Short Absolute(Short nValue)
{
    return Short(std::abs(nValue));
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

struct alignas(64) Shares33 {
    Short own[ROOM], across[ROOM], along[ROOM];
};

struct alignas(64) Shares55 {
    Short own[ROOM], across[ROOM], along[ROOM], cornersUp[ROOM], cornersDown[ROOM];
};

VECTOR_FORMS void Share33(Shares33 *__restrict pShares, int nCount, const std::uint8_t *__restrict pUp,
                          const std::uint8_t *__restrict pRow, const std::uint8_t *__restrict pDown)
{
    for (int x = FIRST; x < FIRST + nCount; ++x) {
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
VECTOR_FORMS void Share55(Shares55 *__restrict pShares, int nCount, const std::uint8_t *__restrict pUp,
                          const std::uint8_t *__restrict pRow, const std::uint8_t *__restrict pDown)
{
    for (int x = FIRST; x < FIRST + nCount; ++x) {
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
struct alignas(64) Sums {
    Short pending33[ROOM], fromAbove33[ROOM], done33[ROOM];
    Short pending55[8][ROOM], done55[ROOM]; // by the lowest bits of the row's number
};

// Completes the row above. Returns the highest sum, also of those that a pixel has before its own steps replace them.
VECTOR_FORMS Short Add33(Sums *__restrict pSums, const Shares33 *__restrict pShares, int nCount)
{
    Short nMax = 0;
    for (int x = FIRST; x < FIRST + nCount; ++x) {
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
VECTOR_FORMS Short Add55(Sums *__restrict pSums, const Shares55 *__restrict pShares, int nCount, int y)
{
    const Short *__restrict pAbove = pSums->pending55[(y - 2) & 7];
    Short *__restrict pRow = pSums->pending55[y & 7], *__restrict pBelow = pSums->pending55[(y + 2) & 7];
    Short *__restrict pDone = pSums->done55;
    Short nMax = 0;
    for (int x = FIRST; x < FIRST + nCount; ++x) {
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

// The gradient sum of each pixel, and the same scaled to bytes from 0 to 255. Both planes have the size of the
// thumbnail.
struct EdgeMap {
    Buffer<Short> sums;
    std::uint8_t *pBytes;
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

// The row functions work in whole vectors and so go beyond the area. This zeroes what they wrote before nFrom and from
// nEnd on.
template <class... Arrays> void Cut(int nFrom, int nEnd, Arrays &...arrays)
{
    (std::fill(arrays + FIRST, arrays + nFrom, Short(0)), ...);
    (std::fill_n(arrays + nEnd, STEP, Short(0)), ...);
}

// The sums of the rows yFrom to yEnd - 1. Two columns and rows round the area get shares too; they count for the
// highest sum alone.
void SumTile(const PageStudy &page, const PaperRect &area, EdgeMap &map33, EdgeMap &map55, int yFrom, int yEnd,
             int xTile)
{
    Shares33 shares33{};
    Shares55 shares55{};
    Sums sums{};
    const int xFirst = xTile - 2 - FIRST, nWidth = std::min(TILE, area.right + 2 - xTile); // at index 0
    const int nFrom = std::max(FIRST, area.left - xFirst), nEnd = std::min(FIRST + 2 + nWidth + 2, area.right - xFirst);
    const int nFirst = std::max(FIRST + 2, nFrom), nCount = std::min(FIRST + 2 + nWidth, nEnd) - nFirst; // of the area
    Short nMax33 = 0, nMax55 = 0;
    const auto store = [&](EdgeMap &map, const Short *pDone, int y) {
        if (y >= std::max(yFrom, area.top) && y < std::min(yEnd, area.bottom) && nCount > 0)
            std::copy_n(pDone + nFirst, nCount, map.sums.get() + page.ThumbnailPlace(y, xFirst + nFirst));
    };
    for (int y = yFrom - 2; y < yEnd + 2; ++y) {
        if (y >= area.top && y < area.bottom) {
            const std::uint8_t *pRow = page.thumbnail.get() + page.ThumbnailPlace(y, xFirst);
            const std::int64_t llStride = page.nThumbnailWidth;
            Share33(&shares33, WholeSteps(nEnd - FIRST), pRow - llStride, pRow, pRow + llStride);
            Share55(&shares55, WholeSteps(nEnd - FIRST), pRow - 2 * llStride, pRow, pRow + 2 * llStride);
            Cut(nFrom, nEnd, shares33.own, shares33.across, shares33.along, shares55.own, shares55.across,
                shares55.along, shares55.cornersUp, shares55.cornersDown);
        } else {
            shares33 = {};
            shares55 = {};
        }
        nMax33 = std::max(nMax33, Add33(&sums, &shares33, WholeSteps(nWidth + 2)));
        nMax55 = std::max(nMax55, Add55(&sums, &shares55, WholeSteps(nWidth + 2), y));
        store(map33, sums.done33, y - 1);
        store(map55, sums.done55, y - 2);
    }
    map33.Raise(nMax33);
    map55.Raise(nMax55);
}

void SumGradients(const PageStudy &page, const PaperRect &area, EdgeMap &map33, EdgeMap &map55)
{
    const int yFirst = area.top - 2;
    ForBands(area.bottom + 2 - yFirst, [&](int yFrom, int yEnd) {
        for (int xTile = area.left - 2; xTile < area.right + 2; xTile += TILE)
            SumTile(page, area, map33, map55, yFirst + yFrom, yFirst + yEnd, xTile);
    });
}

// Sums as bytes, 255 for the highest: nSum * 255 / nMax. No sum is above 14280, so the quotient found first is right or
// one too small, and the remainder fits into 16 bits.
VECTOR_FORMS void NormaliseRow(std::uint8_t *__restrict pDst, const Short *__restrict pSums, int nCount, int nMax)
{
    const std::uint16_t unMax = std::uint16_t(nMax), unFactor = std::uint16_t((255 * 65536 - 1) / nMax);
    for (int x = 0; x < nCount; ++x) {
        const std::uint16_t unSum = std::uint16_t(pSums[x]),
                            unQuotient = std::uint16_t(unSum * std::uint32_t(unFactor) >> 16);
        const std::uint16_t unRest = std::uint16_t(unSum * 255 - unQuotient * unMax);
        pDst[x] = std::uint8_t(unQuotient + (unRest >= unMax));
    }
}

// Thresholds

struct EdgeHistogram {
    std::uint32_t counts[256]{};
    std::uint32_t unCount; // not of the bytes in it, but of all pixels up to the area's far corner
    int nMean;

    void Measure(const PaperRect &area)
    {
        std::uint64_t ullSum = 1;
        for (int i = 0; i < 256; ++i)
            ullSum += std::uint64_t(counts[i]) * std::uint64_t(i);
        unCount = std::uint32_t(area.right) * std::uint32_t(area.bottom);
        nMean = std::uint8_t(ullSum / unCount + 1);
    }
};

void Normalise(const PageStudy &page, const PaperRect &area, const EdgeMap (&maps)[2], EdgeHistogram (&hists)[2])
{
    const int nColumns = area.right - area.left;
    CountRows(area.bottom - area.top, {hists[0].counts, hists[1].counts}, [&](int y, LevelCounter *pCounters) {
        const std::int64_t llPlace = page.ThumbnailPlace(area.top + y, area.left);
        for (int i : {0, 1}) {
            const EdgeMap &map = maps[i];
            std::uint8_t *const pBytes = map.pBytes + llPlace;
            InVectors(nColumns, [&](int x, int nCount) {
                NormaliseRow(pBytes + x, map.sums.get() + llPlace + x, nCount, map.nMax);
            });
            pCounters[i].Count(pBytes, pBytes + nColumns);
        }
    });
    for (EdgeHistogram &hist : hists)
        hist.Measure(area);
}

// Smooths the histogram once for each bump in its first well filled stretch, at least once and at most nine times.
// Returns the level with the highest count.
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

// The first level after nHighest that has few pixels and not many fewer than the next.
int FindThreshold(const EdgeHistogram &hist, int nHighest, std::uint32_t unFew, std::uint32_t unTolerance)
{
    const std::uint32_t *const h = hist.counts;
    int i = nHighest + 1;
    while (i < 254 && (h[i] >= unFew || h[i] >= h[i + 1] + unTolerance))
        ++i;
    return i <= hist.nMean ? (i + hist.nMean) / 2 : i;
}

std::uint8_t Shift(int nThreshold, int nSensitivity)
{
    return std::uint8_t(std::max(nThreshold - 20 + nSensitivity, 0));
}

// Classes

struct Limits {
    std::uint8_t byEdge33, byEdge55; // bytes from here on are edges
};

// pClasses holds the bytes of the smaller gradients.
VECTOR_FORMS void ClassifyRow(std::uint8_t *__restrict pClasses, const std::uint8_t *__restrict pBytes55,
                              const std::uint8_t *__restrict pThumbnail, int nCount, Limits limits)
{
    const std::uint8_t byWeak = std::uint8_t(std::min(limits.byEdge33 + 4, 255)); // too weak for text on bright paper
    for (int x = 0; x < nCount; ++x) {
        const std::uint8_t byQuiet = pBytes55[x] < limits.byEdge55 ? CLASS_FLAT : CLASS_WEAK_EDGE;
        const std::uint8_t byBright = pClasses[x] <= byWeak ? CLASS_FLAT : CLASS_TEXT;
        const std::uint8_t byLoud = pThumbnail[x] < 128 ? CLASS_TEXT : byBright;
        pClasses[x] = pClasses[x] < limits.byEdge33 ? byQuiet : byLoud;
    }
}

// Marks are the pixels that are not flat, a bit each, the leftmost lowest. Round them there is room for the neighbours.
struct Marks {
    int nWords;
    Buffer<std::uint64_t> bits;
    Buffer<bool> doubtful; // rows with marks that may go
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
[[gnu::always_inline]] inline std::uint64_t FindCrowds(const std::uint64_t *pWord, std::int64_t llStride)
{
    std::uint64_t unOne = 0, unTwo = 0, unThree = 0;
    const auto count = [&](std::uint64_t unMarks) {
        unThree |= unTwo & unMarks;
        unTwo |= unOne & unMarks;
        unOne |= unMarks;
    };
    pWord -= 2 * llStride;
    for (int i = 0; i < 5; ++i, pWord += llStride) {
        count(pWord[0]);
        count(pWord[0] << 1 | pWord[-1] >> 63);
        count(pWord[0] << 2 | pWord[-1] >> 62);
        count(pWord[0] >> 1 | pWord[1] << 63);
        count(pWord[0] >> 2 | pWord[1] << 62);
    }
    return unThree;
}

VECTOR_FORMS bool HasLonelyMarks(const std::uint64_t *pRow, int nWords, std::int64_t llStride)
{
    std::uint64_t unLonely = 0;
    for (int i = 0; i < nWords; ++i)
        unLonely |= pRow[i] & ~FindCrowds(pRow + i, llStride);
    return unLonely != 0;
}

// Removes marks that have at most one other in their 5 * 5 pixels, in reading order: one that is gone no longer counts
// for those after it. Returns whether there were any.
bool RemoveLonelyMarks(std::uint64_t *pRow, std::int64_t llStride, std::uint8_t *pClasses, int nColumns)
{
    bool bRemoved = false;
    for (int i = 0; 64 * i < nColumns; ++i) {
        const int nLeft = nColumns - 64 * i;
        std::uint64_t unToJudge = nLeft < 64 ? (std::uint64_t(1) << nLeft) - 1 : UINT64_MAX;
        while (const std::uint64_t unMarks = pRow[i] & unToJudge) {
            const std::uint64_t unLonely = unMarks & ~FindCrowds(pRow + i, llStride);
            if (unLonely == 0)
                break;
            const int nBit = std::countr_zero(unLonely);
            pRow[i] &= ~(std::uint64_t(1) << nBit);
            unToJudge &= (UINT64_MAX - 1) << nBit;
            pClasses[64 * i + nBit] = CLASS_FLAT;
            bRemoved = true;
        }
    }
    return bRemoved;
}

// Few rows have lonely marks. The threads look for these rows first, and only they are then worked through in order.
void RemoveLonelyMarks(PageStudy &page, const PaperRect &area, const Marks &marks)
{
    const int nRows = area.bottom - area.top - 2, nColumns = area.right - area.left - 2; // the last two stay
    const std::int64_t llStride = marks.Row(1) - marks.Row(0);
    ForRows(nRows,
            [&](int y) { marks.doubtful[std::size_t(y)] = HasLonelyMarks(marks.Row(y), marks.nWords, llStride); });
    for (int y = 0; y < nRows; ++y) {
        bool *const pDoubtful = &marks.doubtful[std::size_t(y)];
        std::uint8_t *const pClasses = page.classes.get() + page.ThumbnailPlace(area.top + y, area.left);
        if (*pDoubtful && RemoveLonelyMarks(marks.Row(y), llStride, pClasses, nColumns))
            pDoubtful[1] = pDoubtful[2] = true;
    }
}
} // namespace

bool ClassifyPixels(PageStudy &page, int nSensitivity, bool *pbOneThreshold)
{
    const PaperRect area = page.ThumbnailArea();
    const PaperRect measured{area.left, area.top, area.right, area.bottom + 1};
    const auto makeSums = [&] { return MakeRows<Short>(page.nThumbnailHeight, page.nThumbnailWidth); };
    const Buffer<std::uint8_t> bytes55 = MakeRows<std::uint8_t>(page.nThumbnailHeight, page.nThumbnailWidth);
    EdgeMap maps[2]{{makeSums(), page.classes.get()}, {makeSums(), bytes55.get()}};
    Marks marks{(area.right - area.left + 63) / 64, {}, MakeRows<bool>(1, area.bottom - area.top + 2)};
    marks.bits = MakeRows<std::uint64_t>(area.bottom - area.top + 4, marks.nWords + 2, ZERO_FILLED);
    if (!maps[0].sums || !maps[1].sums || !bytes55 || !marks.bits || !marks.doubtful)
        return false;
    SumGradients(page, measured, maps[0], maps[1]);
    EdgeHistogram hists[2], &hist33 = hists[0], &hist55 = hists[1];
    Normalise(page, measured, maps, hists);

    const int nHighest33 = SmoothHistogram(hist33), nHighest55 = SmoothHistogram(hist55);
    const std::uint32_t unTop55 = hist55.counts[nHighest55];
    const int nFound33 = FindThreshold(hist33, nHighest33, std::uint32_t(hist33.unCount * 0.006),
                                       std::uint32_t(hist33.unCount * 0.0003));
    const int nFound55 =
        FindThreshold(hist55, nHighest55, std::uint32_t(unTop55 * 0.1), std::uint32_t(unTop55 * 0.005));
    const Limits limits{Shift(nFound33, nSensitivity), Shift(nFound55, nSensitivity)};

    const std::int32_t *valley = page.context.valley;
    const bool bSharp = valley[9] < 64 && nFound33 >= 40 && valley[1] >= 128;
    if (bSharp)
        QM_LOG_AT(LOG_PLAIN, "####################################### processmethod = 0x0x80000001 "
                             "#######################################\n");
    *pbOneThreshold = bSharp && limits.byEdge33 > 20;
    if (*pbOneThreshold)
        return true;
    ForRows(area.bottom - area.top, [&](int y) {
        const std::int64_t llPlace = page.ThumbnailPlace(area.top + y, area.left);
        std::uint8_t *const pClasses = page.classes.get() + llPlace;
        ClassifyRow(pClasses, bytes55.get() + llPlace, page.thumbnail.get() + llPlace, area.right - area.left, limits);
        MarkRow(marks.Row(y), pClasses, area.right - area.left);
    });
    // The row below the area was measured but not classified, so it still holds gradient bytes. The last lines of the
    // page, which fill no row of the thumbnail, read these as classes. Those bytes that are no class become 0.
    std::uint8_t *const pBelow = page.classes.get() + page.ThumbnailPlace(area.bottom, area.left);
    const auto isNone = [](int n) { return n != CLASS_TEXT && n != CLASS_WEAK_EDGE && n != CLASS_FLAT; };
    std::replace_if(pBelow, pBelow + area.right - area.left, isNone, 0);
    RemoveLonelyMarks(page, area, marks);
    return true;
}
} // namespace bilevel
