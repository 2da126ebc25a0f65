/*
 * Checks the contour walk of SCSketchContour and SCSketchContour2 against drawn shapes and against
 * PlainSketch, a second walk written for clarity. Found turns a context into a list of contours,
 * outer ones first and then inner ones, which is also the order of PlainSketch::All, so both can
 * be compared whole. The other tests cover the growth of the point table, the filter ranges,
 * failing memory and the removal of records. Several of them also compare the map with a copy
 * taken before the call, as it must come back unchanged.
 */
#include "image/maps/SketchContour.h"

#include "support/DebugLog.h"
#include "support/RandomBytes.h"
#include "support/ScarceMemory.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace
{
using Points = std::vector<std::pair<int, int>>;

struct Map {
    int nWidth, nHeight;
    std::vector<std::uint8_t> bytes;
};

Map Draw(const std::vector<std::string> &rows)
{
    // The first row sets the width, so there must be one and the others must be as long.
    Map map{int(rows[0].size()), int(rows.size()), {}};
    for (const std::string &row : rows)
        for (char c : row)
            map.bytes.push_back(c == '#' ? 255 : 0);
    return map;
}

struct Contour {
    int nKind;
    Points points;
    int nMinX, nMaxX, nMinY, nMaxY;

    bool operator==(const Contour &) const = default;
};

std::vector<Contour> Found(const SCContourContext &context)
{
    std::vector<Contour> all;
    for (const SCContourList *pList : {&context.outer, &context.inner})
        for (int i = 0; i < pList->count; ++i) {
            const SCContourRecord &r = pList->records[std::size_t(i)];
            Contour contour{r.kind, {}, r.minX, r.maxX, r.minY, r.maxY};
            for (int n = 0; n < r.count; ++n)
                contour.points.emplace_back(r.points[n].x, r.points[n].y);
            all.push_back(contour);
            // Centre and size follow from the box, so they are checked here for each record and
            // left out of Contour.
            EXPECT_EQ(r.centerX, (r.minX + r.maxX) / 2);
            EXPECT_EQ(r.centerY, (r.minY + r.maxY) / 2);
            EXPECT_EQ(r.boxWidth, r.maxX - r.minX + 1);
            EXPECT_EQ(r.boxHeight, r.maxY - r.minY + 1);
        }
    return all;
}

// The walk as it is defined, on a map that is looked at through its edge, into lists without an end.
class PlainSketch
{
  public:
    explicit PlainSketch(const Map &map) : m_map(map), m_visited(map.bytes.size())
    {
        // Rows are scanned from the top, leaving out the edge of the map. A pixel starts a contour
        // if the one above or below it is empty and no earlier walk has passed through it. In the
        // thin ring the outer walk visits all four pixels, so its hole adds no contour.
        for (int y = 1; y < map.nHeight - 1; ++y)
            for (int x = 1; x < map.nWidth - 1; ++x) {
                if (!Pixel(x, y))
                    continue;
                if (!Pixel(x, y - 1) && !Visited(x, y))
                    Add(x, y, 1);
                // If the pixel has just started a contour upwards, Add has marked it visited and
                // it does not start a second one.
                if (!Pixel(x, y + 1) && !Visited(x, y))
                    Add(x, y, 5);
            }
    }
    std::vector<Contour> All() const
    {
        std::vector<Contour> all = m_outer;
        all.insert(all.end(), m_inner.begin(), m_inner.end());
        return all;
    }

  private:
    // The eight directions run clockwise from the upper left: 1 is up, 3 right, 5 down and 7 left.
    // Even numbers are diagonals.
    static constexpr int DX[] = {-1, 0, 1, 1, 1, 0, -1, -1}, DY[] = {-1, -1, -1, 0, 1, 1, 1, 0};

    bool Pixel(int x, int y) const
    {
        // Pixels on the edge read as empty whatever they hold, which also keeps every index inside
        // the map.
        return x > 0 && y > 0 && x < m_map.nWidth - 1 && y < m_map.nHeight - 1 &&
               m_map.bytes[std::size_t(y) * m_map.nWidth + x] != 0;
    }
    char &Visited(int x, int y) { return m_visited[std::size_t(y) * m_map.nWidth + x]; }
    // Turns clockwise from nFrom and returns the first direction that leads to a set pixel, or -1
    // for a pixel that stands alone.
    int Search(int x, int y, int nFrom) const
    {
        int n = 0;
        while (n < 8 && !Pixel(x + DX[(nFrom + n) % 8], y + DY[(nFrom + n) % 8]))
            ++n;
        return n < 8 ? (nFrom + n) % 8 : -1;
    }
    void Add(int xStart, int yStart, int nDirection)
    {
        Contour c{5, {{xStart, yStart}}, xStart, xStart, yStart, yStart};
        Visited(xStart, yStart) = 1;
        // nDirection points at the empty neighbour that made this pixel a start, so the search
        // begins on the empty side.
        const int nFirst = Search(xStart, yStart, nDirection);
        int x = xStart, y = yStart;
        for (int d = nFirst; d >= 0;) {
            x += DX[d];
            y += DY[d];
            Visited(x, y) = 1;
            c.points.emplace_back(x, y);
            // The next search begins just past a neighbour already known to be empty. After a step
            // right (3) or to the lower right (4), the pixel above the new one was found empty
            // before the step, and both cases give 2, the upper right.
            d = Search(x, y, (d + (d % 2 == 0 ? 6 : 7)) % 8);
            // Being back at the start is not enough, since a walk may pass through it and go on
            // elsewhere. It ends when it would also leave in the first direction; the start, added
            // a second time, is then dropped. The line of three pixels thus gives four points, its
            // middle one counted on the way there and back.
            if (x == xStart && y == yStart && d == nFirst) {
                c.points.pop_back();
                break;
            }
        }
        for (const auto &[xPoint, yPoint] : c.points) {
            c.nMinX = std::min(c.nMinX, xPoint);
            c.nMaxX = std::max(c.nMaxX, xPoint);
            c.nMinY = std::min(c.nMinY, yPoint);
            c.nMaxY = std::max(c.nMaxY, yPoint);
        }
        // A start below an empty pixel can also lie on the lower rim of a hole. The walk then
        // climbs above its start, so the contour counts as inner.
        const bool bOuter = nDirection == 1 && yStart == c.nMinY;
        c.nKind = bOuter ? 1 : 5;
        (bOuter ? m_outer : m_inner).push_back(c);
    }

    // Only a reference is kept, so the map must outlive this object.
    const Map &m_map;
    std::vector<char> m_visited;
    std::vector<Contour> m_outer, m_inner;
};

// A range whose lower bound exceeds its upper one switches its condition off.
constexpr SCRange OFF = {1, 0};
constexpr SCContourFilter ALL = {OFF, OFF, OFF, OFF, OFF, OFF, OFF, OFF, OFF};
} // namespace

TEST(SketchContour, WalksRoundDrawnShapes)
{
    const struct {
        const char *szName;
        std::vector<std::string> rows;
        std::vector<Contour> contours;
    } CASES[] = {
        {"one pixel", {"...", ".#.", "..."}, {{1, {{1, 1}}, 1, 1, 1, 1}}},
        {"square", {"....", ".##.", ".##.", "...."}, {{1, {{1, 1}, {2, 1}, {2, 2}, {1, 2}}, 1, 2, 1, 2}}},
        {"line", {".....", ".###.", "....."}, {{1, {{1, 1}, {2, 1}, {3, 1}, {2, 1}}, 1, 3, 1, 1}}},
        {"thin ring",
         {".....", "..#..", ".#.#.", "..#..", "....."},
         {{1, {{2, 1}, {3, 2}, {2, 3}, {1, 2}}, 1, 3, 1, 3}}},
        {"edge pixels do not count", {"####", "##.#", "#..#", "####"}, {{1, {{1, 1}}, 1, 1, 1, 1}}},
        {"nothing but edge", {"##", "##", "##"}, {}},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        Map map = Draw(c.rows);
        const Map before = map;
        SCContourContext context;
        // A table of 0 points is accepted here and has to grow during the walk.
        ASSERT_EQ(SCContourInit(&context, 0), 0);
        EXPECT_EQ(SCSketchContour(PackedView(map.bytes.data(), map.nWidth, map.nHeight), &context), 0);
        EXPECT_EQ(Found(context), c.contours);
        EXPECT_EQ(map.bytes, before.bytes);
    }
}

// Also with more points than the table has at first, more than the map has pixels, and more records than a list.
TEST(SketchContour, MatchesTheDefinitionOnAnyMap)
{
    // Of the listed values one in two, one in four and four in five are not zero.
    const std::vector<std::vector<std::uint8_t>> densities = {{0, 1}, {0, 0, 0, 9}, {0, 255, 255, 255, 255}};
    for (const auto &values : densities)
        for (const auto &[nWidth, nHeight] : {std::pair{3, 3}, {40, 31}, {3, 200}, {500, 333}}) {
            Map map{nWidth, nHeight, RandomBytes(std::size_t(nWidth) * nHeight, 1, values)};
            const Map before = map;
            const std::vector<Contour> expected = PlainSketch(map).All();
            for (int nPoints : {-1, 7, nWidth * nHeight}) {
                SCOPED_TRACE(testing::Message() << nWidth << "x" << nHeight << ", table of " << nPoints);
                SCContourContext context;
                ASSERT_EQ(SCContourInit(&context, nPoints), 0);
                EXPECT_EQ(SCSketchContour(PackedView(map.bytes.data(), nWidth, nHeight), &context), 0);
                EXPECT_TRUE(Found(context) == expected);
                // The used context is set up anew, and nothing of the first run may show in the
                // second. With all ranges off, the filtering call must find the same contours.
                SCContourInit(&context, nPoints);
                EXPECT_EQ(SCSketchContour2(PackedView(map.bytes.data(), nWidth, nHeight), &context, ALL), 0);
                EXPECT_TRUE(Found(context) == expected);
                EXPECT_EQ(map.bytes, before.bytes);
            }
        }
}

// Every hole of a one-pixel mesh has four points: twice as many as the map has pixels.
TEST(SketchContour, NeverWritesPastATableAsLargeAsTheMap)
{
    constexpr int SIZE = 301;
    Map map{SIZE, SIZE, std::vector<std::uint8_t>(SIZE * SIZE)};
    // i / SIZE is the row and i % SIZE the column, so set and empty pixels alternate like the
    // squares of a chessboard.
    for (int i = 0; i < SIZE * SIZE; ++i)
        map.bytes[std::size_t(i)] = (i / SIZE + i % SIZE) % 2;
    SCContourContext context;
    ASSERT_EQ(SCContourInit(&context, SIZE * SIZE), 0);
    EXPECT_EQ(SCSketchContour(PackedView(map.bytes.data(), SIZE, SIZE), &context), 0);
    // The table was set up for 301 * 301 = 90,601 points, so a larger number in use shows that it
    // has grown.
    EXPECT_GT(context.used, SIZE * SIZE);
    EXPECT_TRUE(Found(context) == PlainSketch(map).All());
}

// One contour of 10 x 4 pixels at (20, 30) and a hole of the same size at (60, 30) in a map of 100 x 80.
TEST(SketchContour, FilterKeepsWhatPassesAllItsRanges)
{
    Map map{100, 80, std::vector<std::uint8_t>(100 * 80)};
    const auto fill = [&](int xFrom, int yFrom, int nWidth, int nHeight, std::uint8_t by) {
        for (int y = yFrom; y < yFrom + nHeight; ++y)
            std::fill_n(&map.bytes[std::size_t(y) * 100 + xFrom], nWidth, by);
    };
    fill(20, 30, 10, 4, 1);
    fill(50, 20, 30, 30, 1);
    fill(61, 31, 8, 2, 0); // its contour lies on the pixels round it

    // One bit for each contour, so that a case can name the set it keeps. The shape's contour has
    // 2 * (10 + 4) - 4 = 24 points. The hole's has 20, because the walk cuts its corners, and the
    // block's has 116.
    constexpr int SHAPE = 1, BLOCK = 2, HOLE = 4;
    // Each case starts from a copy of ALL and switches on just the ranges it names.
    const auto with = [](auto change) {
        SCContourFilter filter = ALL;
        change(filter);
        return filter;
    };
    const struct {
        const char *szName;
        SCContourFilter filter;
        int nKept;
    } CASES[] = {
        {"all off", ALL, SHAPE | BLOCK | HOLE},
        {"count", with([](auto &f) {
             f.count = {24, 24};
         }),
         SHAPE},
        {"outer width", with([](auto &f) {
             // The outer ranges leave the hole alone; the block, 30 wide, drops out.
             f.outerWidth = {10, 10};
         }),
         SHAPE | HOLE},
        {"outer height alone is not looked at", with([](auto &f) {
             f.outerHeight = {99, 99};
         }),
         SHAPE | BLOCK | HOLE},
        {"the height decides", with([](auto &f) {
             // With both ranges on, the shape stays for its height of 4 although its width of 10
             // is out of range.
             f.outerWidth = {99, 99}, f.outerHeight = {4, 4};
         }),
         SHAPE | HOLE},
        {"inner width", with([](auto &f) {
             f.innerWidth = {11, 99};
         }),
         SHAPE | BLOCK},
        {"inner height", with([](auto &f) {
             // The hole is kept the same way: its height fits, its width does not.
             f.innerWidth = {99, 99}, f.innerHeight = {4, 4};
         }),
         SHAPE | BLOCK | HOLE},
        {"window x", with([](auto &f) {
             // A contour has to lie wholly inside the window: the block begins at 50 and the hole
             // at 60.
             f.windowX = {20, 29};
         }),
         SHAPE},
        {"window y", with([](auto &f) {
             f.windowY = {30, 33};
         }),
         SHAPE | HOLE},
        {"window past the image", with([](auto &f) {
             // The last row is 79, so this window lies outside the map and is ignored.
             f.windowY = {80, 90};
         }),
         SHAPE | BLOCK | HOLE},
        {"window without extent", with([](auto &f) {
             f.windowX = {5, 5};
         }),
         SHAPE | BLOCK | HOLE},
        {"box", with([](auto &f) {
             // The box works the other way round from the window: what lies wholly inside it is
             // dropped.
             f.boxX = {20, 29}, f.boxY = {30, 33};
         }),
         BLOCK | HOLE},
        {"box, one pixel short", with([](auto &f) {
             // The shape reaches x = 29, so it is no longer wholly inside and stays.
             f.boxX = {20, 28}, f.boxY = {30, 33};
         }),
         SHAPE | BLOCK | HOLE},
        {"box off", with([](auto &f) {
             f.boxX = {0, -1}, f.boxY = {200, 300};
         }),
         SHAPE | BLOCK | HOLE},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        SCContourContext context;
        ASSERT_EQ(SCContourInit(&context, 100 * 80), 0);
        EXPECT_EQ(SCSketchContour2(PackedView(map.bytes.data(), 100, 80), &context, c.filter), 0);
        int nKept = 0;
        // The hole is told by its kind; of the two outer contours only the shape begins at x = 20.
        for (const Contour &contour : Found(context))
            nKept |= contour.nKind == 5 ? HOLE : contour.nMinX == 20 ? SHAPE : BLOCK;
        EXPECT_EQ(nKept, c.nKept);
    }
}

TEST(SketchContour, StopsWhenMemoryRunsOutAndRestoresTheMap)
{
    constexpr int SIZE = 201;
    Map map{SIZE, SIZE, std::vector<std::uint8_t>(SIZE * SIZE)};
    for (int i = 0; i < SIZE * SIZE; ++i)
        map.bytes[std::size_t(i)] = (i / SIZE) % 2 == 0 || (i % SIZE) % 2 == 0; // a mesh: 10,000 holes
    const Map before = map;
    // One log spans all the runs, so the two messages looked for at the end may come from
    // different block counts.
    const DebugLog log(LOG_API);
    // Blocks: the two lists, the two maps of the sketch, then whatever has to grow.
    for (int nBlocks = 0; nBlocks < 7; ++nBlocks) {
        const ScarceMemory scarce(nBlocks);
        {
            SCContourContext context;
            const int nInit = SCContourInit(&context, 0);
            // With fewer than two blocks the setup itself fails, and the sketch is not tried.
            EXPECT_EQ(nInit, nBlocks < 2 ? ERR_LOWMEMORY : 0);
            if (nInit == 0) {
                EXPECT_EQ(SCSketchContour(PackedView(map.bytes.data(), SIZE, SIZE), &context), ERR_LOWMEMORY);
            }
        }
        EXPECT_EQ(ScarceMemory::Live(), 0);
        EXPECT_EQ(map.bytes, before.bytes);
    }
    // (1, 1) is a hole of the mesh, so (2, 1) is the first set pixel inside the edge and the first
    // start of a walk.
    for (const char *szCode : {"Error! #3658 Stop at (2, 1)\n", "Error! #2758 Stop at ("})
        EXPECT_NE(log.Text().find(szCode), std::string::npos) << szCode;
}

TEST(SketchContour, ARemovedRecordGivesItsPlaceToTheLast)
{
    SCContourContext context;
    ASSERT_EQ(SCContourInit(&context, 8), 0);
    const auto kept = [&] {
        std::vector<int> counts;
        for (int i = 0; i < context.inner.count; ++i)
            counts.push_back(context.inner.records[std::size_t(i)].count);
        return counts;
    };
    // Only the counts tell the records apart; all four share the start of the table, whose 8
    // points cover the longest.
    for (int nCount : {1, 2, 3, 4})
        SCAddContourRecord(context.points.get(), nCount, 0, 0, 0, 0, CONTOUR_INNER, &context);
    // The last record, 4, moves into the gap at index 1, so the order is not kept.
    SCRemoveContourRecord(CONTOUR_INNER, &context.inner.records[1], &context);
    EXPECT_EQ(kept(), (std::vector<int>{1, 4, 3}));
    // Null stands for the first record: 3 moves to the front and leaves 3, 4.
    SCRemoveContourRecord(CONTOUR_INNER, nullptr, &context);
    EXPECT_EQ(kept(), (std::vector<int>{3, 4}));
    SCRemoveContourRecord(CONTOUR_INNER, &context.inner.records[1], &context);
    SCRemoveContourRecord(CONTOUR_INNER, nullptr, &context);
    // The list is empty by now, and the outer one has been empty throughout; removing from either
    // must do no harm.
    SCRemoveContourRecord(CONTOUR_INNER, nullptr, &context);
    SCRemoveContourRecord(CONTOUR_OUTER, nullptr, &context);
    EXPECT_EQ(kept(), std::vector<int>{});
}
