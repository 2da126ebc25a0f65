// A 3x3 filter is done in two steps: across each row, then down through three such rows. A band of rows keeps the three
// in a ring, so that every source row is read before the row above it is written, and the image can be its own
// destination.
#include "base/Morphology.h"

#include "base/Buffer.h"
#include "base/Log.h"
#include "base/Neighbours.h"
#include "base/Threads.h"

#include <algorithm>
#include <climits>
#include <cstddef>
#include <utility>

namespace
{
constexpr int DONE = 1, WRONG_ARGUMENT = -2, LOW_MEMORY = -9; // messages of the com functions
constexpr std::uint32_t LOG_FILTER = 0x80000007;
// One band for each 262144 pixels, so that small images are not split.
constexpr std::int64_t PIXELS_WORTH_A_THREAD = 1 << 18;

struct FilterTask {
    const std::uint8_t *pSrc;
    std::uint8_t *pDst;
    const std::uint8_t *pMask; // null: every pixel takes part
    int nWidth, nHeight, nSrcStride, nDstStride, nMaskStride;
    // Both ends are inclusive.
    int nMaskTop = 0, nMaskBottom = INT_MAX; // the rows that have a mask

    const std::uint8_t *Src(int y) const { return pSrc + std::ptrdiff_t(y) * nSrcStride; }
    std::uint8_t *Dst(int y) const { return pDst + std::ptrdiff_t(y) * nDstStride; }
    const std::uint8_t *Mask(int y) const
    {
        // A row outside the range gets null, which TakesPart reads as a row where every pixel
        // takes part. A stride of 0 lets all rows share one mask row.
        return pMask && y >= nMaskTop && y <= nMaskBottom ? pMask + std::ptrdiff_t(y) * nMaskStride : nullptr;
    }
};

bool TakesPart(const std::uint8_t *pMask, int x)
{
    return !pMask || pMask[x];
}

// NEUTRAL is the value that can never win the comparison, so a pixel that is masked out has no
// effect on its neighbours.
struct Minimum {
    static constexpr std::uint8_t NEUTRAL = 255;
    static std::uint8_t Of(std::uint8_t a, std::uint8_t b) { return a < b ? a : b; }
};
struct Maximum {
    static constexpr std::uint8_t NEUTRAL = 0;
    static std::uint8_t Of(std::uint8_t a, std::uint8_t b) { return a > b ? a : b; }
};

// Erodes or dilates grey values, depending on Extreme. A masked-out pixel leaves a neutral cell
// even where its left and right neighbours take part. So a diagonal neighbour counts only if the
// pixel straight above or below the centre takes part too.
template <class Extreme> struct ExtremeFilter {
    using Cell = std::uint8_t;

    void Across(Cell *pOut, const std::uint8_t *pSrc, const std::uint8_t *pMask, int nWidth) const
    {
        const auto value = [=](int x) {
            const std::uint8_t by = pSrc[x]; // read in any case: a read that hangs on the mask is not vectorised
            return TakesPart(pMask, x) ? by : Extreme::NEUTRAL;
        };
        ForNeighbours(nWidth, [=](int xLeft, int x, int xRight) {
            // The middle pixel needs no mask test here, since the next line drops the result if it
            // is masked out.
            const std::uint8_t byAll = Extreme::Of(pSrc[x], Extreme::Of(value(xLeft), value(xRight)));
            pOut[x] = TakesPart(pMask, x) ? byAll : Extreme::NEUTRAL;
        });
    }

    void Down(std::uint8_t *pDst, const std::uint8_t *, const std::uint8_t *pMask, const Cell *pUp, const Cell *pMid,
              const Cell *pLow, int nWidth) const
    {
#pragma omp simd
        for (int x = 0; x < nWidth; ++x) {
            const std::uint8_t byAll = Extreme::Of(pMid[x], Extreme::Of(pUp[x], pLow[x]));
            // A masked-out pixel keeps what the destination held, which is not the source value
            // when the two images differ. Writing it back to itself keeps the loop free of
            // branches.
            pDst[x] = TakesPart(pMask, x) ? byAll : pDst[x];
        }
    }
};

// Weights 1 2 1 across and again down, 16 in all. Across ignores the mask: masked-out pixels are
// not smoothed themselves but still weigh in on their neighbours.
struct GaussianFilter {
    using Cell = std::uint16_t;

    void Across(Cell *pOut, const std::uint8_t *pSrc, const std::uint8_t *, int nWidth) const
    {
        ForNeighbours(nWidth,
                      [=](int xLeft, int x, int xRight) { pOut[x] = Cell(pSrc[xLeft] + 2 * pSrc[x] + pSrc[xRight]); });
    }

    void Down(std::uint8_t *pDst, const std::uint8_t *pSrc, const std::uint8_t *pMask, const Cell *pUp,
              const Cell *pMid, const Cell *pLow, int nWidth) const
    {
#pragma omp simd
        for (int x = 0; x < nWidth; ++x) {
            // The 8 rounds to nearest. A lone 255 on black gives a cell of 510 and ends as (1020 +
            // 8) >> 4 = 64, its diagonal neighbours as 263 >> 4 = 16. The largest sum, 16 * 255 +
            // 8 = 4088, fits a 16-bit cell.
            const std::uint8_t bySmooth = std::uint8_t(Cell(pUp[x] + 2 * pMid[x] + pLow[x] + 8) >> 4);
            pDst[x] = TakesPart(pMask, x) ? bySmooth : pSrc[x];
        }
    }
};

// A cell holds the bits that the pixels around it spread.
template <bool ERODE> struct MaskBitFilter {
    using Cell = std::uint8_t;
    // The bits act as a group: a pixel counts as set when it has at least one of them, and what it
    // spreads is the whole group.
    std::uint8_t byMask;

    void Across(Cell *pOut, const std::uint8_t *pSrc, const std::uint8_t *pMask, int nWidth) const
    {
        const std::uint8_t byBits = byMask;
        const auto spread = [=](int x) {
            // When eroding, a pixel with none of the bits spreads, and Down clears them around it;
            // when dilating, one with some of them spreads, and Down sets them. With 0x80, eroding
            // next to a pixel of 0x05 turns 0x83 into 0x03.
            const std::uint8_t by = ((pSrc[x] & byBits) == 0) == ERODE ? 255 : 0;
            return TakesPart(pMask, x) ? by : std::uint8_t(0);
        };
        ForNeighbours(nWidth, [=](int xLeft, int x, int xRight) {
            pOut[x] = (spread(xLeft) | spread(x) | spread(xRight)) & byBits;
        });
    }

    // The mask is ignored here: it decides which pixels spread, not which ones are changed.
    void Down(std::uint8_t *pDst, const std::uint8_t *, const std::uint8_t *, const Cell *pUp, const Cell *pMid,
              const Cell *pLow, int nWidth) const
    {
#pragma omp simd
        for (int x = 0; x < nWidth; ++x) {
            const std::uint8_t byBits = pUp[x] | pMid[x] | pLow[x];
            pDst[x] = std::uint8_t(ERODE ? pDst[x] & ~byBits : pDst[x] | byBits);
        }
    }
};

// One pass. Each band has four rows of cells: the ring, and the row below the band. That one and the row above are read
// from the source before any band starts to write.
template <class Filter> int RunFilter(const FilterTask &task, Filter filter = {})
{
    using Cell = typename Filter::Cell;
    if (task.nWidth < 1 || task.nHeight < 1)
        return DONE;
    // In place with another row length, rows move into the place of others and must be done in their order.
    const bool bMoves = task.pDst == task.pSrc && task.nDstStride != task.nSrcStride;
    // An image of 2000 x 1000 is worth 7 bands. The team size and the number of rows limit that
    // further, so no band is empty.
    const std::int64_t llWorth = std::int64_t(task.nWidth) * task.nHeight / PIXELS_WORTH_A_THREAD;
    const int nBands = bMoves ? 1 : int(std::clamp<std::int64_t>(llWorth, 1, std::min(TeamSize(), task.nHeight)));
    // Computed in 64 bits, so that a size beyond 32 bits ends as LOW_MEMORY and not as a buffer
    // that is too small.
    const std::uint64_t unSize = std::uint64_t(nBands) * 4 * std::uint64_t(task.nWidth) * sizeof(Cell);
    const Buffer<Cell> cells(
        unSize > UINT32_MAX ? nullptr : static_cast<Cell *>(comAllocateRetry(nullptr, std::uint32_t(unSize))));
    if (!cells) {
        QM_LOG(LOG_API, "Error!! - Memory allocated. AllocatedSize=%u\n", std::uint32_t(unSize));
        return LOW_MEMORY;
    }
    // Band nBand ends where the next begins, and firstRow(nBands) is the height. 10 rows in 3
    // bands start at 0, 3 and 6. The 64-bit product cannot overflow.
    const auto firstRow = [&](int nBand) { return int(std::int64_t(task.nHeight) * nBand / nBands); };
    const auto cellRow = [&](int nBand, int i) { return cells.get() + (std::size_t(nBand) * 4 + i) * task.nWidth; };
    const auto across = [&](Cell *pOut, int y) {
        // Beyond the top and bottom the edge row is repeated, together with its mask.
        y = std::clamp(y, 0, task.nHeight - 1);
        filter.Across(pOut, task.Src(y), task.Mask(y), task.nWidth);
    };
    // With 10 rows in 2 bands, band 0 keeps row 5 in its slot 3 and band 1 keeps row 4 in its slot
    // 0. Read later, either could already be filtered by the other band.
    for (int i = 0; i < nBands; ++i) {
        across(cellRow(i, 0), firstRow(i) - 1);
        across(cellRow(i, 3), firstRow(i + 1));
    }
    ForRows(nBands, [&](int nBand) {
        Cell *pUp = cellRow(nBand, 0), *pMid = cellRow(nBand, 1), *pLow = cellRow(nBand, 2);
        const int yEnd = firstRow(nBand + 1);
        across(pMid, firstRow(nBand));
        for (int y = firstRow(nBand); y < yEnd; ++y) {
            // Row y + 1 must be read before Down writes row y. For the last row of the band it
            // belongs to the next band, which may have overwritten it, so the saved copy is used.
            if (y + 1 < yEnd)
                across(pLow, y + 1);
            else
                pLow = cellRow(nBand, 3);
            filter.Down(task.Dst(y), task.Src(y), task.Mask(y), pUp, pMid, pLow, task.nWidth);
            // Turns the ring: the middle row becomes the upper one, the lower becomes the middle,
            // and the old upper row is free to take the next.
            pUp = std::exchange(pMid, std::exchange(pLow, pUp));
        }
    });
    return DONE;
}

void CopyMasked(const FilterTask &task)
{
    ForRows(task.nHeight, [&](int y) {
        const std::uint8_t *pSrc = task.Src(y), *pMask = task.Mask(y);
        std::uint8_t *pDst = task.Dst(y);
#pragma omp simd
        for (int x = 0; x < task.nWidth; ++x) {
            const std::uint8_t by = pSrc[x];
            pDst[x] = TakesPart(pMask, x) ? by : pDst[x];
        }
    });
}

// Works on its own copy of the task, which it redirects after the first pass. Without a mask, n
// passes reach as far as one square filter of 2n + 1 pixels: three passes act like 7x7.
template <class Extreme> int RunPasses(FilterTask task, int nPasses)
{
    if (!task.pSrc || !task.pDst)
        return WRONG_ARGUMENT;
    // Without passes the destination must still receive the image, but only where the mask lets
    // it.
    if (nPasses < 1 && task.pDst != task.pSrc)
        CopyMasked(task);
    int nMessage = DONE;
    for (int i = 0; i < nPasses && nMessage == DONE; ++i) {
        nMessage = RunFilter<ExtremeFilter<Extreme>>(task);
        // Later passes filter the destination in place. Both strides are then equal, so RunFilter
        // can split them into bands even if the first pass had to run in one.
        task.pSrc = task.pDst;
        task.nSrcStride = task.nDstStride;
    }
    return nMessage;
}

// The frame is a mask: the rows above and below have none, so all their pixels spread, and those between share one.
template <bool ERODE>
int SpreadFrame(std::uint8_t *pMap, int nWidth, int nHeight, std::uint8_t byMask, int nTop, int nBottom, int nLeft,
                int nRight)
{
    if (nWidth < 1)
        return 0;
    const Buffer<std::uint8_t> frame = MakeBuffer<std::uint8_t>(std::uint64_t(nWidth));
    if (!frame)
        return ERR_LOWMEMORY;
    // Nonzero outside nLeft to nRight, both of which belong to the inside. For a width of 8 with 2
    // and 5 the row is 1 1 0 0 0 0 1 1. Pixels inside do not spread, but those along the border of
    // the inside are still changed by their neighbours in the frame.
    for (int x = 0; x < nWidth; ++x)
        frame[std::size_t(x)] = x < nLeft || x > nRight;
    // The mask stride of 0 makes each row from nTop to nBottom use this one frame row.
    const FilterTask task{pMap, pMap, frame.get(), nWidth, nHeight, nWidth, nWidth, 0, nTop, nBottom};
    return RunFilter(task, MaskBitFilter<ERODE>{byMask}) == DONE ? 0 : ERR_LOWMEMORY;
}
} // namespace

// Returns DONE or a negative message. A mask whose stride is not positive is ignored, and all
// pixels are filtered.
int comErode3x3_C1M(const std::uint8_t *pSrc, std::uint8_t *pDst, const std::uint8_t *pMask, int nWidth, int nHeight,
                    int nSrcBytesPerLine, int nDstBytesPerLine, int nMaskBytesPerLine, int nPasses)
{
    const LogScope scope(LOG_FILTER, LOG_HERE);
    return RunPasses<Minimum>({pSrc, pDst, nMaskBytesPerLine > 0 ? pMask : nullptr, nWidth, nHeight, nSrcBytesPerLine,
                               nDstBytesPerLine, nMaskBytesPerLine},
                              nPasses);
}

int comDilate3x3_C1M(const std::uint8_t *pSrc, std::uint8_t *pDst, const std::uint8_t *pMask, int nWidth, int nHeight,
                     int nSrcBytesPerLine, int nDstBytesPerLine, int nMaskBytesPerLine, int nPasses)
{
    const LogScope scope(LOG_FILTER, LOG_HERE);
    return RunPasses<Maximum>({pSrc, pDst, nMaskBytesPerLine > 0 ? pMask : nullptr, nWidth, nHeight, nSrcBytesPerLine,
                               nDstBytesPerLine, nMaskBytesPerLine},
                              nPasses);
}

// Fills dark gaps up to 2 * nPasses pixels wide: with one pass, dilation closes a gap of 2 from
// both sides, and erosion then finds no dark pixel there to spread. The second step works in place
// on pDst, so it uses the destination stride twice.
int comClose3x3_C1M(const std::uint8_t *pSrc, std::uint8_t *pDst, const std::uint8_t *pMask, int nWidth, int nHeight,
                    int nSrcBytesPerLine, int nDstBytesPerLine, int nMaskBytesPerLine, int nPasses)
{
    const LogScope scope(LOG_FILTER, LOG_HERE);
    const int nMessage = comDilate3x3_C1M(pSrc, pDst, pMask, nWidth, nHeight, nSrcBytesPerLine, nDstBytesPerLine,
                                          nMaskBytesPerLine, nPasses);
    return nMessage < DONE ? nMessage
                           : comErode3x3_C1M(pDst, pDst, pMask, nWidth, nHeight, nDstBytesPerLine, nDstBytesPerLine,
                                             nMaskBytesPerLine, nPasses);
}

int comGaussianFilter3x3_C1M(const std::uint8_t *pSrc, std::uint8_t *pDst, const std::uint8_t *pMask, int nWidth,
                             int nHeight, int nSrcBytesPerLine, int nDstBytesPerLine, int nMaskBytesPerLine)
{
    const LogScope scope(LOG_FILTER, LOG_HERE);
    // RunFilter does not test the pointers itself.
    if (!pSrc || !pDst)
        return WRONG_ARGUMENT;
    return RunFilter<GaussianFilter>({pSrc, pDst, nMaskBytesPerLine > 0 ? pMask : nullptr, nWidth, nHeight,
                                      nSrcBytesPerLine, nDstBytesPerLine, nMaskBytesPerLine});
}

// Changes only the bits in byMask and returns 0 or ERR_LOWMEMORY, not the messages of the com
// functions.
int MaskBitErode(std::uint8_t *pMap, int nWidth, int nHeight, std::uint8_t byMask, int nTop, int nBottom, int nLeft,
                 int nRight)
{
    return SpreadFrame<true>(pMap, nWidth, nHeight, byMask, nTop, nBottom, nLeft, nRight);
}

int MaskBitDilate(std::uint8_t *pMap, int nWidth, int nHeight, std::uint8_t byMask, int nTop, int nBottom, int nLeft,
                  int nRight)
{
    return SpreadFrame<false>(pMap, nWidth, nHeight, byMask, nTop, nBottom, nLeft, nRight);
}

int MarkBitErode3x3(std::uint8_t *pMap, int nWidth, int nHeight)
{
    // With nTop at nHeight no row of the map has a mask, so every pixel spreads. A pixel keeps
    // 0x80 only if its whole neighbourhood has it.
    return MaskBitErode(pMap, nWidth, nHeight, 0x80, nHeight, nHeight, 0, nWidth);
}

int MarkBitDilate3x3(std::uint8_t *pMap, int nWidth, int nHeight)
{
    // As in MarkBitErode3x3, the frame begins below the last row and leaves nothing out.
    return MaskBitDilate(pMap, nWidth, nHeight, 0x80, nHeight, nHeight, 0, nWidth);
}
