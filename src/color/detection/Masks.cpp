/*
 * Changes and marks masks row by row, with the rows handed to ForRows. Filtering and filling work
 * in place, since a pixel depends on nothing but itself. Erosion and dilation look at neighbours
 * and therefore read from one page and write to another. Marking tests the planes against a box
 * and gives the samples inside a colour's index, which bgpMarkROIColor later carries from the
 * reduced map to a full mask.
 */
#include "color/detection/Masks.h"

#include "base/Threads.h"
#include "image/maps/Neighbours.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>

namespace bgp
{
namespace
{
// ---- Colours of interest ----

// With RED, GREEN and BLUE the channel of that name comes first. The other filters treat all three alike.
template <ColorFilter FILTER> bool IsOfInterest(int nFirst, int nSecond, int nThird, int nRange)
{
    // With a range of 40, 200, 180 and 150 are not gray, as they spread over 50. For a named
    // channel the nearer of the other two decides: 200 against 120 and 190 is only 10 away and
    // fails a range of 30. The distance counts in both directions, so a channel far below the
    // others passes too.
    const int nHighest = std::max(nFirst, std::max(nSecond, nThird));
    if constexpr (FILTER == ColorFilter::NOT_DARK)
        return nHighest > nRange;
    else if constexpr (FILTER == ColorFilter::NOT_GRAY)
        return nHighest - std::min(nFirst, std::min(nSecond, nThird)) > nRange;
    else
        return std::min(std::abs(nFirst - nSecond), std::abs(nFirst - nThird)) > nRange;
}

template <ColorFilter FILTER>
void FilterPage(const ConstPage &page, const Triple &offsets, int nRange, const Page &mask)
{
    ForRows(page.nHeight, [&](int y) {
        const auto [nFirst, nSecond, nThird] = offsets;
        const int nStep = page.PixelBytes(), nLimit = nRange;
        std::uint8_t *pMask = mask.Row(y), *pEnd = pMask + page.nWidth;
        for (const std::uint8_t *pPixel = page.Row(y); pMask < pEnd; ++pMask, pPixel += nStep)
            if (*pMask != MASK_OUT && !IsOfInterest<FILTER>(pPixel[nFirst], pPixel[nSecond], pPixel[nThird], nLimit))
                *pMask = MASK_OUT;
    });
}

// ---- Rows ----

void ErodeRow(const ConstPage &mask, int y, std::uint8_t *pOut)
{
    // Clearing the row first takes out the frame, which the loop below never reaches. A pixel that
    // survives becomes MASK_IN, even if it held the index of a colour.
    std::memset(pOut, MASK_OUT, mask.nWidth);
    if (y == 0 || y == mask.nHeight - 1)
        return;
    const std::uint8_t *pAbove = mask.Row(y - 1), *pRow = mask.Row(y), *pBelow = mask.Row(y + 1);
    for (int x = 1; x < mask.nWidth - 1; ++x)
        if (pRow[x] != MASK_OUT && (pAbove[x] & pBelow[x] & pRow[x - 1] & pRow[x + 1]) == MASK_IN)
            pOut[x] = MASK_IN;
}

VECTOR_FORMS void DilateRow(const std::uint8_t *pAbove, const std::uint8_t *pRow, const std::uint8_t *pBelow,
                            std::uint8_t *pOut, int nWidth)
{
    ForNeighbours(nWidth, [=](int xLeft, int x, int xRight) {
        const std::uint8_t byLeft = pRow[xLeft], byOwn = pRow[x], byRight = pRow[xRight];
        const std::uint8_t byAbove = pAbove[x], byBelow = pBelow[x];
        // The smallest neighbour shows in one comparison whether any is MASK_OUT, provided that no
        // mask value lies below it. Other pixels keep their own value, marks included.
        pOut[x] = std::min(std::min(byLeft, byRight), std::min(byAbove, byBelow)) == MASK_OUT ? MASK_OUT : byOwn;
    });
}

struct LevelRange {
    std::uint8_t byLow = 0, byHigh = 255;

    bool Holds(std::uint8_t byLevel) const { return (byLevel >= byLow) & (byLevel <= byHigh); }
};

// A channel that is not tested gets the full range, which holds every level. The limits are
// clamped before they become bytes: 250 with 16 above ends at 255, where 266 would wrap to 10.
LevelRange RangeOf(const BGPTargetColor &box, int k)
{
    if (box.nSelectChannel != k && box.nSelectChannel != BGPTargetColor::ALL_CHANNELS)
        return {};
    return {std::uint8_t(std::max(box.nValue[k] - box.nRangeL[k], 0)),
            std::uint8_t(std::min(box.nValue[k] + box.nRangeH[k], 255))};
}

VECTOR_FORMS int MarkRow(const PlaneTriple &planes, int y, const BGPTargetColor &box, const std::uint8_t *pMask,
                         std::uint8_t *pMarked, std::uint8_t byMark)
{
    const std::uint8_t *pFirst = planes[0].Row(y), *pSecond = planes[1].Row(y), *pThird = planes[2].Row(y);
    const LevelRange first = RangeOf(box, 0), second = RangeOf(box, 1), third = RangeOf(box, 2);
    const int nWidth = planes[0].nWidth;
    int nMarked = 0;
#pragma omp simd reduction(+ : nMarked)
    for (int x = 0; x < nWidth; ++x) {
        const std::uint8_t byOld = pMask[x];
        const bool bInside =
            (byOld == MASK_IN) & first.Holds(pFirst[x]) & second.Holds(pSecond[x]) & third.Holds(pThird[x]);
        // Only MASK_IN can change, so a sample that an earlier colour has marked is neither taken
        // over nor counted again.
        pMarked[x] = bInside ? byMark : byOld;
        nMarked += bInside;
    }
    return nMarked;
}

void CarryMarks(const std::uint8_t *pMap, const int *pnColumns, std::uint8_t *pMask, int nWidth)
{
    // MASK_OUT on either side leaves the pixel as it was, so the map can neither bring back an
    // excluded pixel nor exclude one.
    for (int x = 0; x < nWidth; ++x)
        if (pMask[x] != MASK_OUT && pMap[pnColumns[x]] != MASK_OUT)
            pMask[x] = pMap[pnColumns[x]];
}
} // namespace

void bgpCheckImageCOI(const ConstPage &page, ColorFilter filter, int nRange, const Page &mask)
{
    const LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    const PixelLayout layout = LayoutOf(page.format);
    Triple offsets = {layout.nRed, layout.nGreen, layout.nBlue};
    // Moving the named channel to the front lets one filter, compiled as RED, serve all three:
    // GREEN reads G, R, B and BLUE reads B, G, R. ALL leaves the mask untouched.
    if (filter == ColorFilter::GREEN || filter == ColorFilter::BLUE)
        std::swap(offsets[0], offsets[filter == ColorFilter::GREEN ? 1 : 2]);
    if (filter == ColorFilter::NOT_DARK)
        FilterPage<ColorFilter::NOT_DARK>(page, offsets, nRange, mask);
    else if (filter == ColorFilter::NOT_GRAY)
        FilterPage<ColorFilter::NOT_GRAY>(page, offsets, nRange, mask);
    else if (filter != ColorFilter::ALL)
        FilterPage<ColorFilter::RED>(page, offsets, nRange, mask);
}

int bgpPatternErosion(const Page &mask, int nPasses)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    if (nPasses < 1)
        return scope.Out(MSG_SUCCESS);
    const PageBuffer before = MakeAnalysisPage(mask.nWidth, mask.nHeight, Format::GRAY, LOG_HERE);
    if (!before)
        return scope.Out(MSG_LOWMEMORY);
    // After as many passes as the mask has rows or columns, nothing is left.
    for (nPasses = std::min({nPasses, mask.nWidth, mask.nHeight}); nPasses > 0; --nPasses) {
        // Each pass needs the mask as the last pass left it. Eroding in place would let a pixel
        // just taken out take its neighbours along, right across the page.
        CopyPixels(mask, before);
        ForRows(mask.nHeight, [&](int y) { ErodeRow(before, y, mask.Row(y)); });
    }
    return scope.Out(MSG_SUCCESS);
}

PageBuffer bgpMaskDilation(const ConstPage &mask)
{
    LogScope scope(LOG_COM, LOG_HERE, MESSAGES);
    PageBuffer grown = MakeAnalysisPage(mask.nWidth, mask.nHeight, Format::GRAY, LOG_HERE);
    ForRows(grown.nHeight, [&](int y) {
        // At the top and bottom the row stands in for its missing neighbour, so the edge of the
        // page does not grow inwards as it does in erosion.
        DilateRow(mask.Row(std::max(y - 1, 0)), mask.Row(y), mask.Row(std::min(y + 1, mask.nHeight - 1)), grown.Row(y),
                  mask.nWidth);
    });
    return OutWith(scope, std::move(grown));
}

void bgpMaskFillValue(const Page &mask, std::uint8_t byFrom, std::uint8_t byTo)
{
    const LogScope scope(LOG_COM, LOG_HERE, MESSAGES);
    ForRows(mask.nHeight, [&](int y) { std::replace(mask.Row(y), mask.Row(y) + mask.nWidth, byFrom, byTo); });
}

int bgpMarkTargetColor(const PlaneTriple &planes, const BGPTargetColor &box, const ConstPage &mask, const Page &marked,
                       std::uint8_t byMark)
{
    const LogScope scope(LOG_COM, LOG_HERE, MESSAGES);
    // Rows may finish on several threads at once, so their counts are added atomically.
    std::atomic<int> nMarked = 0;
    ForRows(mask.nHeight, [&](int y) { nMarked += MarkRow(planes, y, box, mask.Row(y), marked.Row(y), byMark); });
    return nMarked;
}

int bgpMarkROIColor(const ColorPlanes &planes, const Page &maskROI, Resolution resolution)
{
    LogScope scope(LOG_VALUES, LOG_HERE, MESSAGES);
    // The nearest row and column of the map are worked out once for the whole mask, before any
    // pixel changes; on failure the mask is as it was.
    const NearestSamples inMap = bgpGetPosition({maskROI, resolution}, planes.Grid());
    if (!inMap)
        return scope.Out(MSG_LOWMEMORY);
    ForRows(maskROI.nHeight, [&](int y) {
        CarryMarks(planes.map.Row(inMap.rows[y]), inMap.columns.get(), maskROI.Row(y), maskROI.nWidth);
    });
    return scope.Out(MSG_SUCCESS);
}
} // namespace bgp
