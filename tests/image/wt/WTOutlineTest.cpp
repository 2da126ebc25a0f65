/*
 * Compares the outlines that WTTraceOutlines draws round objects and their holes with borders
 * found in a slower way. Trace packs a page of characters into bits, has it traced and copies the
 * lists into point vectors before they are freed. FindBorders fills the regions of the same page.
 * A fill knows no direction, so the two are compared as sets of pixels, while Turn checks steps
 * and direction separately. Fixed pages pin down the order of points, long lists, empty pages and
 * shortage of memory.
 */
#include "image/wt/WTOutline.h"

#include "support/ScarceMemory.h"

#include <algorithm>
#include <cstdlib>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <set>
#include <string>
#include <vector>

namespace
{
using Point = std::pair<int, int>;
using Points = std::vector<Point>;

// 'x' is a pixel of an object.
struct Page {
    int nWidth, nHeight;
    std::vector<char> pixels;

    bool IsSet(int x, int y) const
    {
        // Places outside the page count as background, so neighbours of edge pixels may be asked
        // for; the range tests must come before the index.
        return x >= 0 && y >= 0 && x < nWidth && y < nHeight && pixels[std::size_t(y * nWidth + x)] == 'x';
    }
};

Page Draw(const std::vector<std::string> &rows)
{
    Page page{int(rows[0].size()), int(rows.size()), {}};
    for (const std::string &row : rows)
        page.pixels.insert(page.pixels.end(), row.begin(), row.end());
    return page;
}

struct Traced {
    int nResult;
    std::vector<Points> outer, inner;
    std::uint32_t unLargestOuter, unLargestInner;
};

std::vector<Points> PointsOf(const WTOutline *pOutlines, std::uint32_t unCount, std::uint32_t unKind)
{
    std::vector<Points> all;
    // Trace comes here whatever the result was, so the tracer has to set pointers and counts on
    // failure too.
    for (const WTOutline *p = pOutlines; p != pOutlines + unCount; ++p) {
        Points points;
        for (int i = 0; i < p->iCount; ++i)
            points.push_back({p->piX[i], p->piY[i]});
        const auto [left, right] = std::minmax_element(p->piX, p->piX + p->iCount);
        const auto [top, bottom] = std::minmax_element(p->piY, p->piY + p->iCount);
        EXPECT_EQ(std::vector({p->iMinX, p->iMaxX, p->iMinY, p->iMaxY}), std::vector({*left, *right, *top, *bottom}));
        EXPECT_EQ(Point(p->iWidth, p->iHeight), Point(*right - *left + 1, *bottom - *top + 1));
        EXPECT_EQ(p->uKind, unKind);
        all.push_back(points);
    }
    return all;
}

Traced Trace(const Page &page)
{
    // The tracer learns the width in bytes only: 10 pixels take (10 + 7) / 8 = 2 bytes, and the 6
    // spare bits stay 0, which is background. The leftmost pixel is the highest bit, so x = 10
    // sets 0x80 >> 2 = 0x20 in byte 1.
    const int nBytesPerLine = (page.nWidth + 7) / 8;
    std::vector<std::uint8_t> bits(std::size_t(nBytesPerLine * page.nHeight));
    for (int y = 0; y < page.nHeight; ++y) {
        for (int x = 0; x < page.nWidth; ++x)
            bits[std::size_t(y * nBytesPerLine + x / 8)] |= std::uint8_t(page.IsSet(x, y) ? 0x80 >> x % 8 : 0);
    }
    WTOutline *pOuter, *pInner;
    std::uint32_t unOuter, unInner;
    Traced traced;
    traced.nResult = WTTraceOutlines(bits.data(), nBytesPerLine, page.nHeight, &pOuter, &unOuter,
                                     &traced.unLargestOuter, &pInner, &unInner, &traced.unLargestInner);
    traced.outer = PointsOf(pOuter, unOuter, WT_OBJECT);
    traced.inner = PointsOf(pInner, unInner, WT_HOLE);
    WTFreeOutlines(pOuter, int(unOuter));
    WTFreeOutlines(pInner, int(unInner));
    return traced;
}

// What the outlines must consist of, found by filling: the pixels of each object beside the background round it, and
// those beside each hole of the object.
struct Borders {
    // A set forgets the order and the pixels that a thin line passes twice, while the multiset
    // still counts the outlines.
    std::multiset<std::set<Point>> outer, inner;
};

Borders FindBorders(const Page &page)
{
    std::map<Point, int> labels; // with a frame of background round the page
    std::vector<Points> regions;
    for (int y = -1; y <= page.nHeight; ++y) {
        for (int x = -1; x <= page.nWidth; ++x) {
            if (labels.count({x, y}))
                continue;
            const bool bObject = page.IsSet(x, y);
            Points region{{x, y}};
            labels[{x, y}] = int(regions.size());
            // The region serves as its own queue: it grows while the loop runs, until no pixel in
            // it has a new neighbour.
            for (std::size_t i = 0; i < region.size(); ++i) {
                for (const Point &step : Points{{0, -1}, {-1, 0}, {1, 0}, {0, 1}, {-1, -1}, {1, -1}, {-1, 1}, {1, 1}}) {
                    const Point next(region[i].first + step.first, region[i].second + step.second);
                    const bool bInside = next.first >= -1 && next.second >= -1 && next.first <= page.nWidth &&
                                         next.second <= page.nHeight;
                    // Objects also spread diagonally, where the product of the steps is not 0, but
                    // background only straight on; so pixels touching at a corner are one object
                    // and part the background. The insertion stands last because it labels the
                    // pixel, which must belong to this region.
                    if (bInside && (bObject || step.first * step.second == 0) &&
                        page.IsSet(next.first, next.second) == bObject &&
                        labels.insert({next, int(regions.size())}).second)
                        region.push_back(next);
                }
            }
            regions.push_back(region);
        }
    }

    std::map<std::pair<int, int>, std::set<Point>> borders; // of an object with a region of background
    for (const auto &[point, nLabel] : labels) {
        const auto [x, y] = point;
        for (const Point &next : Points{{x, y - 1}, {x - 1, y}, {x + 1, y}, {x, y + 1}}) {
            // An object pixel lies on the page, so its neighbours lie within the frame and have
            // labels; labels[next] adds nothing to the map being walked.
            if (page.IsSet(x, y) && !page.IsSet(next.first, next.second))
                borders[{nLabel, labels[next]}].insert(point);
        }
    }
    Borders result;
    for (int i = 1; i < int(regions.size()); ++i) { // the first is the background round everything
        const auto [x, y] = regions[std::size_t(i)][0];
        // A fill starts at the topmost row of its region, so the pixel above belongs to the region
        // round it. In a 3 by 3 ring the hole starts at (1, 1), and (1, 0) is the object.
        const int nAround = labels[{x, y - 1}];
        // A lone pixel has no outline, but a hole of one pixel has.
        if (!page.IsSet(x, y))
            result.inner.insert(borders[{nAround, i}]);
        else if (regions[std::size_t(i)].size() > 1)
            result.outer.insert(borders[{i, nAround}]);
    }
    return result;
}

std::multiset<std::set<Point>> Sets(const std::vector<Points> &outlines)
{
    std::multiset<std::set<Point>> sets;
    for (const Points &points : outlines)
        sets.insert(std::set<Point>(points.begin(), points.end()));
    return sets;
}

// Twice the area inside, positive when the outline runs clockwise on the screen.
int Turn(const Points &points)
{
    int nArea = 0;
    for (std::size_t i = 0; i < points.size(); ++i) {
        const auto &[x, y] = points[i];
        const auto &[xNext, yNext] = points[(i + 1) % points.size()];
        // Each step goes to one of the eight neighbours, also the last one back to the start, so
        // an outline of a single point would fail here.
        EXPECT_EQ(std::max(std::abs(xNext - x), std::abs(yNext - y)), 1);
        // The six points of the block in the first test give 2, 2, 0, -1, -1 and 2, together 4:
        // twice the area of 2 by 1 between the pixel centres.
        nArea += x * yNext - xNext * y;
    }
    return nArea;
}
} // namespace

TEST(WTOutline, ListsThePixelsInOrder)
{
    const Traced block = Trace(Draw({"...", "xxx", "xxx"}));
    EXPECT_EQ(block.outer, std::vector<Points>({{{2, 2}, {1, 2}, {0, 2}, {0, 1}, {1, 1}, {2, 1}}}));
    EXPECT_TRUE(block.inner.empty());
    EXPECT_EQ(Trace(Draw({"xxx"})).outer[0].size(), 4u); // out and back
    EXPECT_TRUE(Trace(Draw({"x.x", "...", "x.x"})).outer.empty());

    const Traced ring = Trace(Draw({"xxx", "x.x", "xxx"}));
    EXPECT_EQ(ring.outer[0].size(), 8u);
    // The walk round the hole cuts the corners, so only the four straight neighbours are in it.
    EXPECT_EQ(ring.inner[0].size(), 4u);
}

TEST(WTOutline, FollowsEveryBorder)
{
    std::mt19937 random(1);
    for (int i = 0; i < 1000; ++i) {
        SCOPED_TRACE(i);
        Page page{1 + int(random() % 24), 1 + int(random() % 24), {}};
        const unsigned unDensity = random() % 100;
        for (int k = 0; k < page.nWidth * page.nHeight; ++k)
            page.pixels.push_back(random() % 100 < unDensity ? 'x' : '.');
        const Traced traced = Trace(page);
        const Borders borders = FindBorders(page);
        ASSERT_EQ(Sets(traced.outer), borders.outer);
        ASSERT_EQ(Sets(traced.inner), borders.inner);
        // Lines one pixel thick go out and back and enclose nothing, so 0 is allowed.
        for (const Points &points : traced.outer)
            ASSERT_GE(Turn(points), 0);
        for (const Points &points : traced.inner)
            ASSERT_LE(Turn(points), 0);
    }
}

TEST(WTOutline, KeepsAllOutlinesWhenTheyAreMany)
{
    Page page{2000, 2, std::vector<char>(4000, '.')};
    for (int x = 0; x + 1 < page.nWidth; x += 2)
        page.pixels[std::size_t(x)] = page.pixels[std::size_t(page.nWidth + x)] = 'x';
    page.pixels[std::size_t(page.nWidth + 101)] = 'x'; // one with a larger box
    const Traced traced = Trace(page);
    // Of 1000 columns, pixel (101, 1) joins those at 100 and 102, which leaves 999 objects. The 50
    // columns from 0 to 98 come first, so the joined one has index 50.
    ASSERT_EQ(traced.outer.size(), 999u);
    EXPECT_EQ(traced.outer[0], Points({{0, 1}, {0, 0}}));
    EXPECT_EQ(traced.unLargestOuter, 50u);
}

TEST(WTOutline, AnswersAnEmptyPageWithEmptyLists)
{
    WTOutline *pOuter, *pInner;
    std::uint32_t unOuter, unInner;
    for (const auto &[nBytesPerLine, nHeight] : {Point{0, 5}, Point{5, 0}}) {
        EXPECT_EQ(
            WTTraceOutlines(nullptr, nBytesPerLine, nHeight, &pOuter, &unOuter, nullptr, &pInner, &unInner, nullptr),
            WT_SUCCESS);
        EXPECT_EQ(unOuter + unInner, 0u);
        WTFreeOutlines(pOuter, 0);
        WTFreeOutlines(pInner, 0);
    }
}

TEST(WTOutline, GivesBackEverythingWhenMemoryRunsOut)
{
    const Page page = Draw({"xx.xxxxx", "x..x.x.x", "xxxxx.xx", ".....xxx"});
    int nBlocks = 0;
    for (int nResult = WT_LOWMEMORY; nResult != WT_SUCCESS; ++nBlocks) {
        SCOPED_TRACE(nBlocks);
        // Each round grants one block more, so the shortage strikes a step later.
        const ScarceMemory memory(nBlocks);
        nResult = Trace(page).nResult;
        ASSERT_TRUE(nResult == WT_SUCCESS || nResult == WT_LOWMEMORY);
        ASSERT_EQ(ScarceMemory::Live(), 0);
    }
    // The count includes the round that succeeded, so at least 20 shortages were met.
    EXPECT_GT(nBlocks, 20);
}
