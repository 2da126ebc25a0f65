// A pixel of a hole is a blend of the nearest intact pixels above, below, left and right of it, the nearer the heavier.
// Where some of the four agree, only those count: a ruled line or the border of a tint goes on through the hole, and a
// letter beside it is not smeared into it. The grain of the paper is not imitated. Holes are filled one after the
// other, and to each of them the others are intact paper.
#include "repair/holes/Steps.h"
#include "repair/Pixels.h"

namespace holes
{
namespace
{
constexpr int MARGIN = 2;           // round a hole, from which its fill is taken
constexpr int IRREGULAR_GROWTH = 8; // nothing is known about the shadow of such a hole
constexpr int IRREGULAR_MARGIN = 12;
constexpr int AGREEMENT = 20; // in levels

// A caller's boxes may hold any numbers, hence the wide ones.
struct WideBox {
    std::int64_t left = 0, top = 0, right = -1, bottom = -1;

    WideBox() = default;
    WideBox(const Box &box, int nGrowth = 0)
        : left(std::int64_t(box.left) - nGrowth), top(std::int64_t(box.top) - nGrowth),
          right(std::int64_t(box.right) + nGrowth), bottom(std::int64_t(box.bottom) + nGrowth)
    {
    }
    bool Contains(int x, int y) const { return x >= left && x <= right && y >= top && y <= bottom; }
};

// The centre is doubled, so that one between two pixels is a whole number. A diameter of 0 is no disc.
struct WideDisc {
    std::int64_t llX2 = 0, llY2 = 0, llDiameter = 0;

    bool Contains(std::int64_t x, std::int64_t y) const
    {
        const auto square = [](__int128 n) { return n * n; };
        return llDiameter > 0 && square(2 * x - llX2) + square(2 * y - llY2) <= square(llDiameter);
    }
};

// Every hole is a rectangle, up to two discs, or both. They count within the window only.
struct Figure {
    WideBox window;
    WideBox rectangle = {};
    WideDisc first = {}, second = {};

    bool Contains(int x, int y) const
    {
        return rectangle.Contains(x, y) || first.Contains(x, y) || second.Contains(x, y);
    }
};

WideDisc DiscCenteredIn(const WideBox &box, const WideBox &asWideAs)
{
    return {box.left + box.right, box.top + box.bottom, asWideAs.right - asWideAs.left + 1};
}

Figure DoubleFigure(const Box &first, const Box &second)
{
    const Box both = {std::min(first.left, second.left), std::min(first.top, second.top),
                      first.left < second.left ? second.right : first.right,
                      first.top < second.top ? second.bottom : first.bottom};
    return {{both, MARGIN}, {}, DiscCenteredIn(first, first), DiscCenteredIn(second, first)};
}

Figure SlotFigure(const Box &slot)
{
    const WideBox box = slot;
    const std::int64_t llWidth = box.right - box.left + 1, llHeight = box.bottom - box.top + 1;
    const std::int64_t d = std::min(llWidth, llHeight), llCap = (d + 1) >> 1;
    WideBox straight = box;
    (llWidth < llHeight ? straight.top : straight.left) += llCap;
    (llWidth < llHeight ? straight.bottom : straight.right) -= llCap;
    return {{slot, MARGIN},
            straight,
            {2 * box.left + d - 1, 2 * box.top + d - 1, d},
            {2 * box.right - d + 1, 2 * box.bottom - d + 1, d}};
}

// Calls visit(figure, window) for the holes in the order in which they are filled. The window is cut to the page. Holes
// outside it, and boxes that are turned over, are passed by.
template <class Visit> void ForFigures(const HoleLists &lists, const Box &page, Visit visit)
{
    const auto take = [&](const Box &box, const Figure &figure) {
        const WideBox &w = figure.window;
        if (box.left <= box.right && box.top <= box.bottom && w.right >= 0 && w.bottom >= 0 && w.left <= page.right &&
            w.top <= page.bottom)
            visit(figure, Box{int(std::max<std::int64_t>(w.left, 0)), int(std::max<std::int64_t>(w.top, 0)),
                              int(std::min<std::int64_t>(w.right, page.right)),
                              int(std::min<std::int64_t>(w.bottom, page.bottom))});
    };
    for (const PHRHoleBox &hole : lists.circles)
        take(hole.box, {{hole.box, MARGIN}, {}, DiscCenteredIn(hole.box, hole.box)});
    for (const PHRHoleBox &hole : lists.squares)
        take(hole.box, {{hole.box, MARGIN}, hole.box});
    for (const PHRDoubleHoleBox &hole : lists.doubles)
        if (hole.second.left <= hole.second.right && hole.second.top <= hole.second.bottom)
            take(hole.first, DoubleFigure(hole.first, hole.second));
    for (const PHRHoleBox &hole : lists.ellipses)
        take(hole.box, SlotFigure(hole.box));
    for (const PHRHoleBox &hole : lists.irregular)
        take(hole.box, {{hole.box, IRREGULAR_MARGIN}, {hole.box, IRREGULAR_GROWTH}});
}

// The intact pixels that a pixel is filled from: at most one in each direction.
struct Sources {
    static constexpr int MOST = 4;
    const std::uint8_t *apPixels[MOST];
    int anDistances[MOST];
    int nCount = 0;

    void Add(const std::uint8_t *pPixel, int nDistance)
    {
        apPixels[nCount] = pPixel;
        anDistances[nCount++] = nDistance;
    }
};

// Those that agree with another one, or else all.
template <int CHANNELS> Sources Agreeing(const Sources &all)
{
    bool abAgrees[Sources::MOST] = {};
    for (int i = 0; i < all.nCount; ++i)
        for (int j = i + 1; j < all.nCount; ++j)
            if (std::equal(all.apPixels[i], all.apPixels[i] + CHANNELS, all.apPixels[j],
                           [](int a, int b) { return AreClose(a, b, AGREEMENT); }))
                abAgrees[i] = abAgrees[j] = true;
    Sources agreeing;
    for (int i = 0; i < all.nCount; ++i)
        if (abAgrees[i])
            agreeing.Add(all.apPixels[i], all.anDistances[i]);
    return agreeing.nCount > 0 ? agreeing : all;
}

// The weight of a source is the product of the others' distances. Without any source the pixel stays.
template <int CHANNELS> void Blend(std::uint8_t *pPixel, const Sources &sources)
{
    std::uint64_t aunWeights[Sources::MOST] = {}, unSum = 0;
    for (int i = 0; i < sources.nCount; ++i) {
        aunWeights[i] = 1;
        for (int j = 0; j < sources.nCount; ++j)
            aunWeights[i] *= j == i ? 1 : sources.anDistances[j];
    }
    // Four weights are brought down to 16 bits. That shows in the last bit of a fill.
    while (sources.nCount == Sources::MOST && std::ranges::max(aunWeights) > UINT16_MAX)
        for (std::uint64_t &unWeight : aunWeights)
            unWeight = (unWeight + 1) >> 1;
    for (const std::uint64_t unWeight : aunWeights)
        unSum += unWeight;
    for (int c = 0; c < CHANNELS && unSum > 0; ++c) {
        std::uint64_t unBlend = 0;
        for (int i = 0; i < sources.nCount; ++i)
            unBlend += aunWeights[i] * sources.apPixels[i][c];
        pPixel[c] = std::uint8_t(unBlend / unSum);
    }
}

// The intact pixels at the two ends of a run of hole pixels in a row or a column. They may be just outside the window.
struct RunEnds {
    int nBefore = -1, nAfter = -1;

    // For place n of a line, which is a hole pixel. Places are met in their order.
    void MoveTo(int n, const std::uint8_t *pLine, std::ptrdiff_t nStep, int nLength)
    {
        if (n < nAfter)
            return;
        nBefore = n - 1;
        for (nAfter = n + 1; nAfter < nLength && pLine[nAfter * nStep];)
            ++nAfter;
    }
};

// The mask has the size of the window, and is not 0 in the hole.
template <int CHANNELS> void PHRFillHoleMask(const Page &window, const ConstPage &mask, RunEnds *pColumns)
{
    const int nPixelBytes = window.PixelBytes(), nFirstByte = LayoutOf(window.format).nRed;
    const auto at = [&](int x, int y) { return window.Row(y) + x * nPixelBytes + nFirstByte; };
    std::fill_n(pColumns, mask.nWidth, RunEnds());
    for (int y = 0; y < mask.nHeight; ++y) {
        RunEnds row;
        for (int x = 0; x < mask.nWidth; ++x) {
            if (!mask.Row(y)[x])
                continue;
            RunEnds &column = pColumns[x];
            column.MoveTo(y, mask.pPixels + x, mask.nBytesPerLine, mask.nHeight);
            row.MoveTo(x, mask.Row(y), 1, mask.nWidth);
            Sources sources;
            for (const int ySource : {column.nBefore, column.nAfter})
                if (ySource >= 0 && ySource < mask.nHeight)
                    sources.Add(at(x, ySource), std::abs(ySource - y));
            for (const int xSource : {row.nBefore, row.nAfter})
                if (xSource >= 0 && xSource < mask.nWidth)
                    sources.Add(at(xSource, y), std::abs(xSource - x));
            Blend<CHANNELS>(at(x, y), Agreeing<CHANNELS>(sources));
        }
    }
}
} // namespace

int PHRHoleRepair(const Page &page, const HoleLists &lists)
{
    std::int64_t llLargest = 1;
    ForFigures(lists, BoxOf(page), [&](const Figure &, const Box &window) {
        llLargest = std::max(llLargest, std::int64_t(window.Width()) * window.Height());
    });
    const Buffer<std::uint8_t> cells = MakeBuffer<std::uint8_t>(llLargest);
    const Buffer<RunEnds> columns = MakeBuffer<RunEnds>(page.nWidth);
    if (!cells || !columns)
        return repair::NoMemory(LOG_HERE);

    ForFigures(lists, BoxOf(page), [&](const Figure &figure, const Box &window) {
        const Page mask = PackedView(cells.get(), window.Width(), window.Height());
        for (int y = 0; y < mask.nHeight; ++y)
            for (int x = 0; x < mask.nWidth; ++x)
                mask.Row(y)[x] = figure.Contains(window.left + x, window.top + y);
        const auto pfnFill = page.IsColor() ? PHRFillHoleMask<3> : PHRFillHoleMask<1>;
        pfnFill(page.Region(window.left, window.top, mask.nWidth, mask.nHeight), mask, columns.get());
    });
    return 0;
}
} // namespace holes
