// A contour is found at a pixel with background above or below it that no earlier contour has passed, and walked with
// the background on the left-hand side until the walk leaves its first pixel the same way again.
#include "image/maps/SketchContour.h"

#include "base/Log.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace
{
// Buffers grow by these fixed steps, in points and in records.
constexpr int MORE_POINTS = 65536, MORE_RECORDS = 1024;
// Indices into STEPS: the neighbour straight above and the one straight below. A walk begins its
// search at that side, where the background is.
constexpr std::uint8_t UP = 1, DOWN = 5;

// Clockwise from the upper left neighbour. After a step the search for the next one starts beside the background that
// the last search ended on.
constexpr struct {
    // Take a step to the right, number 3: it was found after number 2, the upper right, had proved
    // empty. Seen from the new pixel that empty place is straight above, number 1, so the search
    // goes on at 2. For a diagonal step such as number 2 the empty place becomes number 7, and the
    // search starts at 0.
    int dx, dy, nNextSearch;
} STEPS[8] = {{-1, -1, 6}, {0, -1, 0}, {1, -1, 0}, {1, 0, 2}, {1, 1, 2}, {0, 1, 4}, {-1, 1, 4}, {-1, 0, 6}};

int NoMemory()
{
    QM_LOG_AT(LOG_API, "Error! Allocate memory failed.\n");
    return ERR_LOWMEMORY;
}

// The records hold plain pointers into the point buffer, so each must be moved over to the new one
// while the old one still exists. Pointers that others hold into the buffer are invalid
// afterwards. On failure the context is unchanged.
bool GrowPoints(SCContourContext &context)
{
    Buffer<SCPoint> points = MakeBuffer<SCPoint>(std::uint64_t(context.capacity) + MORE_POINTS);
    if (!points)
        return false;
    // The whole capacity is copied, not just the used part: the points of the walk now under way
    // lie beyond context.used.
    std::copy_n(context.points.get(), context.capacity, points.get());
    for (SCContourList *pList : {&context.outer, &context.inner})
        for (int i = 0; i < pList->count; ++i) {
            SCPoint *&pFirst = pList->records[std::size_t(i)].points;
            pFirst = points.get() + (pFirst - context.points.get());
        }
    context.points = std::move(points);
    context.capacity += MORE_POINTS;
    return true;
}

// A walk writes its points one after the other, so growing once always makes enough room for the
// next index.
bool PutPoint(SCContourContext &context, int nIndex, SCPoint point)
{
    if (nIndex >= context.capacity && !GrowPoints(context))
        return false;
    context.points[std::size_t(nIndex)] = point;
    return true;
}

// -1 for a pixel all alone.
int FindStep(const std::uint8_t *pPixel, const std::int32_t anOffsets[8], int nFrom)
{
    // Goes round clockwise, and the mask of 7 wraps the index: from 6 the order is 6, 7, 0, up to
    // 5. The pixel must not lie on the edge of the image, as all eight neighbours may be read.
    for (int i = nFrom; i < nFrom + 8; ++i)
        if (pPixel[anOffsets[i & 7]] != 0)
            return i & 7;
    return -1;
}

bool Contains(const SCRange &range, int nFrom, int nTo)
{
    return range.low <= nFrom && nTo <= range.high;
}

// A size range with low above high is switched off. Equal bounds are a valid range that asks for
// exactly that size.
bool IsOn(const SCRange &sizes)
{
    return sizes.low <= sizes.high;
}

// A range of places must reach into the image and have high above low. Equal bounds switch it off
// here, unlike in a size range.
bool IsOn(const SCRange &places, int nExtent)
{
    return places.high >= 0 && places.low < nExtent && places.high > places.low;
}

struct Box {
    int nMinX, nMaxX, nMinY, nMaxY;
};

bool Passes(const SCContourFilter &filter, int nImageWidth, int nImageHeight, int nCount, const Box &box, bool bOuter)
{
    // The count is the length of the walk, so a pixel of a thin line that is passed twice counts
    // twice.
    if (IsOn(filter.count) && !Contains(filter.count, nCount, nCount))
        return false;
    if (IsOn(filter.windowX, nImageWidth) && !Contains(filter.windowX, box.nMinX, box.nMaxX))
        return false;
    if (IsOn(filter.windowY, nImageHeight) && !Contains(filter.windowY, box.nMinY, box.nMaxY))
        return false;
    // This test works the other way round: a contour that lies wholly inside the box is dropped,
    // and one that reaches out of it in either direction stays. One range that is on is enough to
    // start the test, but both are then compared.
    if ((IsOn(filter.boxX, nImageWidth) || IsOn(filter.boxY, nImageHeight)) &&
        Contains(filter.boxX, box.nMinX, box.nMaxX) && Contains(filter.boxY, box.nMinY, box.nMaxY))
        return false;
    const SCRange &widths = bOuter ? filter.outerWidth : filter.innerWidth;
    const SCRange &heights = bOuter ? filter.outerHeight : filter.innerHeight;
    const int nWidth = box.nMaxX - box.nMinX + 1, nHeight = box.nMaxY - box.nMinY + 1;
    return !IsOn(widths) || (IsOn(heights) ? Contains(heights, nHeight, nHeight) : Contains(widths, nWidth, nWidth));
}

// The state of one run. The offsets are made for rows of nWidth bytes without gaps, in the order
// of STEPS.
struct Sketch {
    std::uint8_t *pImage;
    int nWidth, nHeight;
    SCContourContext *pContext;
    const SCContourFilter *pFilter; // null: all contours
    // The visited map has a byte for each pixel and keeps its marks for the whole run; starts is a
    // single row that is filled anew for each row of the image.
    Buffer<std::uint8_t> visited, starts;
    std::int32_t anOffsets[8];
};

// The number in the log tells the place of the failure.
int Stop(int nCode, int x, int y, int nResult)
{
    QM_LOG_AT(LOG_API, "Error! #%d Stop at (%d, %d)\n", nCode, x, y);
    return nResult;
}

// Walks the contour, measures it, and only then decides whether to keep it. A contour that the
// filter drops leaves context.used as it was, so the next walk writes over its points. Its pixels
// stay marked as visited, so that it is not walked again from another pixel.
int AddContour(const Sketch &sketch, int x, int y, bool bFromAbove)
{
    SCContourContext &context = *sketch.pContext;
    const int nCount = SCTraceContour(x, y, sketch.pImage, sketch.nWidth, sketch.visited.get(), sketch.anOffsets,
                                      bFromAbove ? UP : DOWN, &context);
    if (nCount < 0)
        return Stop(sketch.pFilter ? (bFromAbove ? 3659 : 3795) : (bFromAbove ? 3658 : 4119), x, y, nCount);
    // To be taken after the walk, which may have moved the points to a larger buffer.
    SCPoint *pPoints = context.points.get() + context.used;
    Box box;
    SCContourBoundingBox(pPoints, nCount, &box.nMinX, &box.nMaxX, &box.nMinY, &box.nMaxY);
    // Rows are searched downwards, so an outer contour is met in its top row. Take a square ring
    // from 1 to 6 with a hole from 3 to 4: pixel (1, 1) has background above and is in the top
    // row, hence outer. Pixel (3, 2) has background only below and starts the contour of the hole.
    const bool bOuter = bFromAbove && y == box.nMinY; // else the pixel lies under a hole
    if (sketch.pFilter && !Passes(*sketch.pFilter, sketch.nWidth, sketch.nHeight, nCount, box, bOuter))
        return 0;
    const int nResult = SCAddContourRecord(pPoints, nCount, box.nMinX, box.nMaxX, box.nMinY, box.nMaxY,
                                           bOuter ? CONTOUR_OUTER : CONTOUR_INNER, &context);
    if (nResult < 0 && !sketch.pFilter)
        return Stop(bFromAbove ? 2758 : 6592, x, y, nResult);
    return 0; // a filtered sketch goes on without the contour
}

// Exchanges the outermost pixels of image and visited map: the image loses them for the time of the sketch, so that no
// walk has to look out for the edge.
void SwapEdge(const Sketch &sketch)
{
    // The first and last rows are exchanged whole and the rows between only at their two ends, so
    // that each pixel moves once. With a single row or column, pixels would be exchanged twice and
    // be back in place; RunSketch lets no such map through. As the visited map is zero at first,
    // the image gets an edge of background.
    const std::size_t nWidth = std::size_t(sketch.nWidth), nLast = nWidth * std::size_t(sketch.nHeight - 1);
    std::uint8_t *pImage = sketch.pImage, *pVisited = sketch.visited.get();
    std::swap_ranges(pImage, pImage + nWidth, pVisited);
    std::swap_ranges(pImage + nLast, pImage + nLast + nWidth, pVisited + nLast);
    for (std::size_t i = nWidth; i < nLast; i += nWidth) {
        std::swap(pImage[i], pVisited[i]);
        std::swap(pImage[i + nWidth - 1], pVisited[i + nWidth - 1]);
    }
}

// Where a walk may start: on a foreground pixel with background above or below.
void FindStarts(std::uint8_t *pStarts, const std::uint8_t *pUp, const std::uint8_t *pRow, const std::uint8_t *pLow,
                int nWidth)
{
#pragma omp simd
    // Without short-circuit operators the loop has no branches, and each result is exactly 0 or 1,
    // the value that AddContours searches for.
    for (int x = 0; x < nWidth; ++x)
        pStarts[x] = (pRow[x] != 0) & ((pUp[x] == 0) | (pLow[x] == 0));
}

int AddContours(const Sketch &sketch)
{
    const std::size_t nWidth = std::size_t(sketch.nWidth);
    std::uint8_t *const pStarts = sketch.starts.get();
    // The outermost rows are background during the sketch and hold no starts, and the rows above
    // and below each y exist.
    for (int y = 1; y < sketch.nHeight - 1; ++y) {
        const std::uint8_t *pRow = sketch.pImage + std::size_t(y) * nWidth, *pUp = pRow - nWidth;
        const std::uint8_t *pVisited = sketch.visited.get() + std::size_t(y) * nWidth;
        FindStarts(pStarts, pUp, pRow, pRow + nWidth, sketch.nWidth);
        for (std::size_t x = 0; const void *p = std::memchr(pStarts + x, 1, nWidth - x); ++x) {
            x = std::size_t(static_cast<const std::uint8_t *>(p) - pStarts);
            // Looked up only now, since a walk begun earlier in this row may have passed the pixel
            // after the starts were found.
            if (pVisited[x] != 0)
                continue;
            // A pixel with background on both sides is walked from above only; that walk marks it,
            // so it is not taken a second time.
            if (const int nResult = AddContour(sketch, int(x), y, pUp[x] == 0))
                return nResult;
        }
    }
    return 0;
}

int RunSketch(const Page &map, SCContourContext *pContext, const SCContourFilter *pFilter)
{
    const int nWidth = map.nWidth, nHeight = map.nHeight;
    if (nWidth < 3 || nHeight < 3)
        return 0; // nothing but edge
    // Packed rows are used in place, without ownership, so the caller's image itself lacks its
    // edge during the run and must not be read by another thread. Rows with gaps are copied,
    // because the offsets count on the width as row length.
    const PageBuffer packed = map.IsPacked() ? PageBuffer{map, nullptr} : CopyOfPage(map);
    const Sketch sketch{packed.pPixels,
                        nWidth,
                        nHeight,
                        pContext,
                        pFilter,
                        MakeRows<std::uint8_t>(nHeight, nWidth, ZERO_FILLED),
                        MakeRows<std::uint8_t>(1, nWidth),
                        {-nWidth - 1, -nWidth, -nWidth + 1, 1, nWidth + 1, nWidth, nWidth - 1, -1}};
    // Checked before the edge is exchanged, so that a failure here leaves the map untouched.
    if (!packed || !sketch.visited || !sketch.starts)
        return NoMemory();
    SwapEdge(sketch);
    const int nResult = AddContours(sketch);
    // Runs also when AddContours has failed: the second exchange brings the edge of the image
    // back.
    SwapEdge(sketch);
    return nResult;
}
} // namespace

int SCContourInit(SCContourContext *pContext, int nPoints)
{
    *pContext = {};
    // With no points asked for there is no buffer yet; the first point then makes PutPoint grow it
    // from a capacity of 0.
    if (nPoints > 0)
        pContext->points = MakeBuffer<SCPoint>(std::uint64_t(nPoints));
    for (SCContourList *pList : {&pContext->outer, &pContext->inner}) {
        pList->records = MakeBuffer<SCContourRecord>(MORE_RECORDS);
        pList->capacity = MORE_RECORDS;
    }
    // On failure all is released again, including what was obtained, so that the capacities do not
    // promise room that is not there.
    if ((nPoints > 0 && !pContext->points) || !pContext->outer.records || !pContext->inner.records) {
        *pContext = {};
        return NoMemory();
    }
    pContext->capacity = std::max(nPoints, 0);
    return 0;
}

void SCContourFree(SCContourContext *pContext)
{
    *pContext = {};
}

int SCSketchContour(const Page &map, SCContourContext *pContext)
{
    return RunSketch(map, pContext, nullptr);
}

int SCSketchContour2(const Page &map, SCContourContext *pContext, const SCContourFilter &filter)
{
    return RunSketch(map, pContext, &filter);
}

// The image needs an edge of background and rows of nWidth bytes, and the first pixel must be
// foreground. The points go behind those in use, but context.used does not move: only
// SCAddContourRecord claims them. Before that, a new walk would overwrite them.
int SCTraceContour(int x, int y, const std::uint8_t *pImage, int nWidth, std::uint8_t *pVisited,
                   const std::int32_t anOffsets[8], std::uint8_t byStartDirection, SCContourContext *pContext)
{
    const std::ptrdiff_t nStart = std::ptrdiff_t(y) * nWidth + x;
    pVisited[nStart] = 1;
    if (!PutPoint(*pContext, pContext->used, {x, y}))
        return NoMemory();
    // A lone pixel has no step to make and is a contour of one point.
    const int nFirstStep = FindStep(pImage + nStart, anOffsets, byStartDirection);
    if (nFirstStep < 0)
        return 1;
    // Coming back to the first pixel is not the end: a thin line passes it twice.
    std::ptrdiff_t nPixel = nStart;
    // Three pixels A, B, C in a row, begun at A, give A, B, C, B, A. The last A closes the walk,
    // so the count is 4.
    int nStep = nFirstStep, nCount = 0;
    do {
        nPixel += anOffsets[nStep];
        x += STEPS[nStep].dx;
        y += STEPS[nStep].dy;
        pVisited[nPixel] = 1;
        if (!PutPoint(*pContext, pContext->used + ++nCount, {x, y}))
            return NoMemory();
        // A step is found in any case here, since the pixel just left is itself a foreground
        // neighbour.
        nStep = FindStep(pImage + nPixel, anOffsets, STEPS[nStep].nNextSearch);
    } while (nPixel != nStart || nStep != nFirstStep);
    return nCount; // the first pixel, written again as the last, does not count
}

void SCContourBoundingBox(const SCPoint *pPoints, int nCount, std::int32_t *plMinX, std::int32_t *plMaxX,
                          std::int32_t *plMinY, std::int32_t *plMaxY)
{
    // The first point is read unconditionally, so nCount must be at least 1.
    Box box{pPoints->x, pPoints->x, pPoints->y, pPoints->y};
    for (int i = 1; i < nCount; ++i) {
        box.nMinX = std::min(box.nMinX, pPoints[i].x);
        box.nMaxX = std::max(box.nMaxX, pPoints[i].x);
        box.nMinY = std::min(box.nMinY, pPoints[i].y);
        box.nMaxY = std::max(box.nMaxY, pPoints[i].y);
    }
    *plMinX = box.nMinX;
    *plMaxX = box.nMaxX;
    *plMinY = box.nMinY;
    *plMaxY = box.nMaxY;
}

// The points must be those that begin at context.used, as the function does not copy them but
// moves the end of the used part past them. Any kind but CONTOUR_OUTER goes to the inner list. If
// there is no memory, neither the list nor the used part changes.
int SCAddContourRecord(SCPoint *pPoints, int nCount, int nMinX, int nMaxX, int nMinY, int nMaxY, std::uint8_t byKind,
                       SCContourContext *pContext)
{
    const bool bOuter = byKind == CONTOUR_OUTER;
    SCContourList &list = bOuter ? pContext->outer : pContext->inner;
    if (list.count >= list.capacity) {
        Buffer<SCContourRecord> records = MakeBuffer<SCContourRecord>(std::uint64_t(list.capacity) + MORE_RECORDS);
        if (!records)
            return NoMemory();
        std::copy_n(list.records.get(), list.count, records.get());
        list.records = std::move(records);
        list.capacity += MORE_RECORDS;
    }
    // The centre is rounded down, for 3 and 6 to 4. Both bounds belong to the box, hence the 1 in
    // width and height: 3 to 6 is 4 wide.
    list.records[std::size_t(list.count++)] = {bOuter ? CONTOUR_OUTER : CONTOUR_INNER,
                                               pPoints,
                                               nCount,
                                               nMinX,
                                               nMaxX,
                                               nMinY,
                                               nMaxY,
                                               (nMinX + nMaxX) >> 1,
                                               (nMinY + nMaxY) >> 1,
                                               nMaxX - nMinX + 1,
                                               nMaxY - nMinY + 1};
    // The closing point that the walk wrote is not included, and the next contour begins in its
    // place.
    pContext->used += nCount;
    return 0;
}

// The last record moves into the gap, so the order of the list changes, and a loop that removes
// must look at the same place again. Null removes the first record. The record must belong to the
// list of that kind. Its points stay in the buffer, and context.used does not shrink.
void SCRemoveContourRecord(std::uint8_t byKind, SCContourRecord *pRecord, SCContourContext *pContext)
{
    SCContourList &list = byKind == CONTOUR_OUTER ? pContext->outer : pContext->inner;
    if (list.count > 0)
        (pRecord ? *pRecord : list.records[0]) = list.records[std::size_t(--list.count)];
}
