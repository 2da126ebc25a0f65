// A 3x3 filter is done in two steps: across each row, then down through three such rows. A band of rows keeps the three
// in a ring, so that every source row is read before the row above it is written, and the image can be its own
// destination.
#include "image/maps/Morphology.h"

#include "base/Buffer.h"
#include "base/Log.h"
#include "base/Threads.h"
#include "image/maps/Neighbours.h"

#include <algorithm>
#include <climits>
#include <cstddef>
#include <utility>

namespace
{
// A pass gets one band of rows for each 262144 pixels, at least one: a 1024x1024 page gives 4
// bands if the team has that many threads, a 500x500 page just one.
constexpr std::int64_t PIXELS_WORTH_A_THREAD = 1 << 18;

// What one pass needs. RunPasses keeps its own copy, so that it can turn the source to the
// destination after the first pass.
struct FilterTask {
    ConstPage src;
    Page dst;
    ConstPage mask;                          // none: every pixel takes part
    int nMaskTop = 0, nMaskBottom = INT_MAX; // the rows that have a mask

    // A null result means that the whole row takes part, so rows outside nMaskTop to nMaskBottom
    // are as if unmasked, not left out.
    const std::uint8_t *Mask(int y) const { return mask && y >= nMaskTop && y <= nMaskBottom ? mask.Row(y) : nullptr; }
};

// The pointer is tested first, since a row without a mask has nothing to index.
bool TakesPart(const std::uint8_t *pMask, int x)
{
    return !pMask || pMask[x];
}

// NEUTRAL is the value that loses against all others, so that a pixel left out by the mask can
// stand in the comparison without changing its outcome.
struct Minimum {
    static constexpr std::uint8_t NEUTRAL = 255;
    static std::uint8_t Of(std::uint8_t a, std::uint8_t b) { return a < b ? a : b; }
};
struct Maximum {
    static constexpr std::uint8_t NEUTRAL = 0;
    static std::uint8_t Of(std::uint8_t a, std::uint8_t b) { return a > b ? a : b; }
};

template <class Extreme> struct ExtremeFilter {
    using Cell = std::uint8_t;

    // Gives the extreme of three pixels in a row. The middle one is read without its mask, as the
    // last line puts NEUTRAL in the place of the whole cell if that pixel takes no part. Such a
    // cell then has no effect in Down either.
    void Across(Cell *pOut, const std::uint8_t *pSrc, const std::uint8_t *pMask, int nWidth) const
    {
        const auto value = [=](int x) {
            const std::uint8_t by = pSrc[x]; // read in any case: a read that hangs on the mask is not vectorised
            return TakesPart(pMask, x) ? by : Extreme::NEUTRAL;
        };
        ForNeighbours(nWidth, [=](int xLeft, int x, int xRight) {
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
            // A pixel that is left out gets its own old value back. The store happens either way,
            // which keeps the loop free of branches.
            pDst[x] = TakesPart(pMask, x) ? byAll : pDst[x];
        }
    }
};

// The sums stay exact until the end of Down: a row gives at most 4 * 255 = 1020, three rows 4 *
// 1020 + 8 = 4088, which 16 bits hold.
struct GaussianFilter {
    using Cell = std::uint16_t;

    // The mask is not asked here: pixels that are not smoothed themselves still count in the sums
    // of their neighbours.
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
            // The weights add up to 16, and the 8 rounds to the nearest value. A single 255 on
            // black gives 4 * 255 = 1020, then 1028 >> 4 = 64 at its own place.
            const std::uint8_t bySmooth = std::uint8_t(Cell(pUp[x] + 2 * pMid[x] + pLow[x] + 8) >> 4);
            pDst[x] = TakesPart(pMask, x) ? bySmooth : pSrc[x];
        }
    }
};

// A cell holds the bits that the pixels around it spread.
template <bool ERODE> struct MaskBitFilter {
    using Cell = std::uint8_t;
    // A cell is either this value or 0: a pixel that spreads hands on all of these bits, even if
    // it has just one of them set.
    std::uint8_t byMask;

    void Across(Cell *pOut, const std::uint8_t *pSrc, const std::uint8_t *pMask, int nWidth) const
    {
        const std::uint8_t byBits = byMask;
        const auto spread = [=](int x) {
            // To erode, a pixel spreads when it has none of the bits, to dilate when it has at
            // least one. The comparison with ERODE turns the test round.
            const std::uint8_t by = ((pSrc[x] & byBits) == 0) == ERODE ? 255 : 0;
            return TakesPart(pMask, x) ? by : std::uint8_t(0);
        };
        ForNeighbours(nWidth, [=](int xLeft, int x, int xRight) {
            pOut[x] = (spread(xLeft) | spread(x) | spread(xRight)) & byBits;
        });
    }

    // The mask has done its work in Across, where it chose the pixels that spread; the pixels
    // changed here may lie outside it. The bits are changed in what the destination already holds,
    // so it must hold the map before the pass. With 0x80 to erode, 0xC1 beside a spreading 0x01
    // becomes 0x41.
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
    const int nWidth = task.src.nWidth, nHeight = task.src.nHeight;
    // The code below needs at least one row and one column: the clamp of y has no valid range
    // without rows, and ForNeighbours touches pixel 0 in any case.
    if (task.src.IsEmpty())
        return 0;
    // In place with another row length, rows move into the place of others and must be done in their order.
    const bool bMoves = task.dst.pPixels == task.src.pPixels && task.dst.nBytesPerLine != task.src.nBytesPerLine;
    const std::int64_t llWorth = std::int64_t(nWidth) * nHeight / PIXELS_WORTH_A_THREAD;
    // No more bands than rows, so that each band has at least one row to start from.
    const int nBands = bMoves ? 1 : int(std::clamp<std::int64_t>(llWorth, 1, std::min(TeamSize(), nHeight)));
    const std::uint64_t unCells = std::uint64_t(nBands) * 4 * std::uint64_t(nWidth);
    const Buffer<Cell> cells = MakeBufferRetry<Cell>(unCells);
    if (!cells) {
        QM_LOG(LOG_API, "Error!! - Memory allocated. AllocatedSize=%u\n", std::uint32_t(unCells * sizeof(Cell)));
        return ERR_LOWMEMORY;
    }
    // Bands differ by at most one row: 10 rows in 3 bands start at 0, 3 and 6, and the last ends
    // at 10.
    const auto firstRow = [&](int nBand) { return int(std::int64_t(nHeight) * nBand / nBands); };
    const auto cellRow = [&](int nBand, int i) { return cells.get() + (std::size_t(nBand) * 4 + i) * nWidth; };
    const auto across = [&](Cell *pOut, int y) {
        // Beyond the top and bottom the edge row stands in for the missing one, as the edge pixel
        // does within a row.
        y = std::clamp(y, 0, nHeight - 1);
        filter.Across(pOut, task.src.Row(y), task.Mask(y), nWidth);
    };
    // This loop must end before the bands run. A neighbouring band may overwrite these rows in
    // place, and its filtered pixels would then leak into this one.
    for (int i = 0; i < nBands; ++i) {
        across(cellRow(i, 0), firstRow(i) - 1);
        across(cellRow(i, 3), firstRow(i + 1));
    }
    ForRows(nBands, [&](int nBand) {
        Cell *pUp = cellRow(nBand, 0), *pMid = cellRow(nBand, 1), *pLow = cellRow(nBand, 2);
        const int yEnd = firstRow(nBand + 1);
        across(pMid, firstRow(nBand));
        for (int y = firstRow(nBand); y < yEnd; ++y) {
            // The row below is filtered before row y is written. At the last row of the band it
            // belongs to the next one, so the cells saved beforehand are used.
            if (y + 1 < yEnd)
                across(pLow, y + 1);
            else
                pLow = cellRow(nBand, 3);
            filter.Down(task.dst.Row(y), task.src.Row(y), task.Mask(y), pUp, pMid, pLow, nWidth);
            // The ring moves on by one row: the middle becomes the upper, the lower the middle,
            // and the old upper row is free to take the next cells.
            pUp = std::exchange(pMid, std::exchange(pLow, pUp));
        }
    });
    return 0;
}

// Stands in for the filter when no pass is asked for. Pixels outside the mask keep what the
// destination had.
void CopyMasked(const FilterTask &task)
{
    ForRows(task.src.nHeight, [&, nWidth = task.src.nWidth](int y) {
        const std::uint8_t *pSrc = task.src.Row(y), *pMask = task.Mask(y);
        std::uint8_t *pDst = task.dst.Row(y);
#pragma omp simd
        for (int x = 0; x < nWidth; ++x) {
            const std::uint8_t by = pSrc[x];
            pDst[x] = TakesPart(pMask, x) ? by : pDst[x];
        }
    });
}

// Each pass works on the result of the one before, so without a mask two passes give the extreme
// of a 5x5 square. If a later pass runs out of memory, the destination keeps the result of the
// earlier ones.
template <class Extreme> int RunPasses(FilterTask task, int nPasses)
{
    if (!task.src || !task.dst)
        return ERR_BADVALUE;
    if (nPasses < 1 && task.dst.pPixels != task.src.pPixels)
        CopyMasked(task);
    for (int i = 0; i < nPasses; ++i, task.src = task.dst)
        if (const int nResult = RunFilter<ExtremeFilter<Extreme>>(task))
            return nResult;
    return 0;
}

// The frame is a mask: the rows above and below have none, so all their pixels spread, and those between share one.
template <bool ERODE>
int SpreadFrame(const Page &map, std::uint8_t byMask, int nTop, int nBottom, int nLeft, int nRight)
{
    if (map.nWidth < 1)
        return 0;
    PageBuffer frame = MakePage(map.nWidth, 1);
    if (!frame)
        return ERR_LOWMEMORY;
    // Both limits belong to the inside: with nLeft 10 and nRight 20, pixels 9 and 21 spread and 10
    // to 20 do not, though 10 and 20 can be changed by them.
    for (int x = 0; x < map.nWidth; ++x)
        frame.pPixels[x] = x < nLeft || x > nRight;
    // With a row length of 0 each row of the mask is this same one, so a single row serves for any
    // height.
    frame.nBytesPerLine = 0;
    return RunFilter({map, map, frame, nTop, nBottom}, MaskBitFilter<ERODE>{byMask});
}
} // namespace

int comErode3x3_C1M(const ConstPage &src, const Page &dst, const ConstPage &mask, int nPasses)
{
    const LogScope scope(LOG_HELPERS, LOG_HERE);
    return RunPasses<Minimum>({src, dst, mask}, nPasses);
}

int comDilate3x3_C1M(const ConstPage &src, const Page &dst, const ConstPage &mask, int nPasses)
{
    const LogScope scope(LOG_HELPERS, LOG_HERE);
    return RunPasses<Maximum>({src, dst, mask}, nPasses);
}

int comClose3x3_C1M(const ConstPage &src, const Page &dst, const ConstPage &mask, int nPasses)
{
    const LogScope scope(LOG_HELPERS, LOG_HERE);
    const int nResult = comDilate3x3_C1M(src, dst, mask, nPasses);
    // The erosion runs in place on the dilated page. With one pass, dark gaps up to two pixels
    // wide are closed, and a wider one gets its old width back. With no pass, the first call
    // copies and this one does nothing.
    return nResult != 0 ? nResult : comErode3x3_C1M(dst, dst, mask, nPasses);
}

int comGaussianFilter3x3_C1M(const ConstPage &src, const Page &dst, const ConstPage &mask)
{
    const LogScope scope(LOG_HELPERS, LOG_HERE);
    return src && dst ? RunFilter<GaussianFilter>({src, dst, mask}) : ERR_BADVALUE;
}

int MaskBitErode(const Page &map, std::uint8_t byMask, int nTop, int nBottom, int nLeft, int nRight)
{
    return SpreadFrame<true>(map, byMask, nTop, nBottom, nLeft, nRight);
}

int MaskBitDilate(const Page &map, std::uint8_t byMask, int nTop, int nBottom, int nLeft, int nRight)
{
    return SpreadFrame<false>(map, byMask, nTop, nBottom, nLeft, nRight);
}

int MarkBitErode3x3(const Page &map)
{
    // With nTop at the height, all rows lie above the frame's inside and have no mask. So every
    // pixel spreads, and the left and right limits play no part.
    return MaskBitErode(map, 0x80, map.nHeight, map.nHeight, 0, map.nWidth);
}

int MarkBitDilate3x3(const Page &map)
{
    return MaskBitDilate(map, 0x80, map.nHeight, map.nHeight, 0, map.nWidth);
}
