/*
 * Checks the search for hole shapes from the counting of edge pixels up to the choice among holes.
 * EdgeCounts is compared with a plain count, pixel by pixel, and then serves to score ragged
 * outlines that are drawn here. The later tests start from made-up maps, boxes and scores close to
 * the limits, and look at the inside of a hole, at rows along an edge and at which holes are kept.
 */
#include "repair/holes/Shapes.h"
#include "repair/holes/Steps.h"
#include "repair/RepairPages.h"
#include "support/RandomBytes.h"

#include <gtest/gtest.h>

using namespace holes;

namespace
{
bool InDisc(const Disc &disc, int x, int y)
{
    // Doubled, so that the centre of an even diameter needs no fraction: for 20, dx runs from -19
    // to 19.
    const int dx = 2 * (x - disc.x) - disc.d + 1, dy = 2 * (y - disc.y) - disc.d + 1;
    return dx * dx + dy * dy <= disc.d * disc.d;
}

TEST(EdgeCounts, AreThoseOfThePixelsOneByOne)
{
    constexpr int WIDTH = 700, HEIGHT = 120; // wide enough for the sums to wrap round
    const std::vector<std::uint8_t> mask = RandomBytes(WIDTH * HEIGHT, 1, {0, 1, 1, 3, 6});
    const EdgeCounts edges(PackedView(mask.data(), WIDTH, HEIGHT));
    // Columns 380 to 519 hold each figure checked this way; the furthest ends at 413 + 89 = 502.
    const auto expect = [&](const Tally &tally, auto belongs) {
        Tally counted;
        for (int y = 0; y < HEIGHT; ++y)
            for (int x = 380; x < 520; ++x)
                if (belongs(x, y))
                    counted = counted + Tally{mask[y * WIDTH + x] & PHR_MASK_EDGE, 1};
        EXPECT_EQ(tally.nEdges, counted.nEdges);
        EXPECT_EQ(tally.nPixels, counted.nPixels);
    };
    for (const int d : {20, 47, 90}) {
        const Disc disc = {400, 3, d}, other = {413, 20, d};
        // Twice the centre. With an odd diameter the middle row or column belongs to both halves:
        // for 47, y2 is 52 and row 26 counts in the top and in the bottom.
        const int x2 = 2 * disc.x + d - 1, y2 = 2 * disc.y + d - 1;
        expect(edges.Of(disc), [&](int x, int y) { return InDisc(disc, x, y); });
        expect(edges.Of(disc, Half::TOP), [&](int x, int y) { return InDisc(disc, x, y) && 2 * y <= y2; });
        expect(edges.Of(disc, Half::BOTTOM), [&](int x, int y) { return InDisc(disc, x, y) && 2 * y >= y2; });
        expect(edges.Of(disc, Half::LEFT), [&](int x, int y) { return InDisc(disc, x, y) && 2 * x <= x2; });
        expect(edges.Of(disc, Half::RIGHT), [&](int x, int y) { return InDisc(disc, x, y) && 2 * x >= x2; });
        expect(edges.OfUnion(disc, other), [&](int x, int y) { return InDisc(disc, x, y) || InDisc(other, x, y); });
        // Entry 31 is the disc 31 pixels further right, hence 400 + 31.
        EXPECT_EQ(edges.OfDiscsAbreast(disc)[31], edges.Of(Disc{431, 3, d}).nEdges);
    }
    EXPECT_EQ(edges.Of(Disc{0, 0, 90}).nPixels, 6376);
    // A diameter of 19 gives an empty tally; 20 is the smallest counted above.
    EXPECT_EQ(edges.Of(Disc{0, 0, 19}).nPixels, 0);
}

// The outline, four pixels thick, of a hole of 48 at (20, 20) that was punched up to (dx, dy) further on: twice, or as
// a slot. Every fifth pixel of the mask is wrong.
DrawnPage RaggedOutline(int dx, int dy, bool bTwice)
{
    DrawnPage mask(120, 120, Format::GRAY, 0);
    // Draws both rims before either is hollowed out, so that no outline is left inside where two
    // holes overlap.
    for (const int nRim : {0, 4}) {
        const int nAt = 20 + nRim, nDiameter = 48 - 2 * nRim, nLevel = nRim == 0 ? PHR_MASK_EDGE : 0;
        Punch(mask, nAt, nAt, nDiameter, nLevel, bTwice ? 0 : dx, bTwice ? 0 : dy);
        // For a slot this second hole lies within the first figure and changes nothing.
        Punch(mask, nAt + dx, nAt + dy, nDiameter, nLevel);
    }
    const std::vector<std::uint8_t> wrong = RandomBytes(120 * 120, 1, {0, 0, 0, 0, PHR_MASK_EDGE});
    std::ranges::transform(mask.pixels, wrong, mask.data(), std::bit_xor());
    return mask;
}

// A score that is off by one seldom shows on a page, but decides holes near the threshold. The numbers come from a
// separate implementation that counts the pixels of each figure one by one.
TEST(HoleShapes, GetThePinnedScoresOnRaggedOutlines)
{
    // In each row the figure that was drawn scores highest, with the least margin, 815 to 766, for
    // the short slot.
    const struct {
        int dx, dy;
        bool bTwice;
        std::array<int, 4> scores; // as a circle, a slot, a double punch, a square
    } CASES[] = {{0, 0, false, {755, NO_SCORE, NO_SCORE, 0}},
                 {0, 25, false, {0, 843, 689, 339}},
                 {14, 0, false, {0, 815, 766, 329}},
                 {30, 6, true, {0, 476, 757, NO_SCORE}},
                 {3, 20, true, {551, 632, 749, 0}}};
    constexpr Weights WEIGHTS = {1382, 1638};
    for (const auto &c : CASES) {
        const EdgeCounts edges(RaggedOutline(c.dx, c.dy, c.bTwice).View());
        const Box box = {20, 20, 67 + c.dx, 67 + c.dy};
        const std::array scores = {
            PHRFindCircle(edges, box, 40, WEIGHTS).nScore, PHRFindEllipse(edges, box, WEIGHTS).nScore,
            PHRFindDoublePunch(edges, box, WEIGHTS).nScore, PHRFindSquare(edges, box, WEIGHTS).nScore};
        EXPECT_EQ(scores, c.scores) << &c - CASES;
    }
}

TEST(HoleInterior, TakesFewStepsAndEnoughOfTheBacking)
{
    // Of 1000 pixels, 750 may be coloured and 250 must show the backing, with at most 27 steps.
    // With a backing of 255 the limits for colour and backing do not apply.
    const struct {
        int nSteps, nColored, nBacking;
        std::uint8_t byBacking;
        bool bPasses;
    } CASES[] = {{27, 750, 250, 30, true},
                 {28, 0, 1000, 30, false},
                 {0, 751, 1000, 30, false},
                 {0, 0, 249, 30, false},
                 {0, 1000, 0, 255, true}};
    for (const auto &c : CASES) {
        PHRInfo info{{c.byBacking, c.byBacking, c.byBacking}, c.byBacking, 50};
        for (PageBuffer *pMap : {&info.gray, &info.colorMap, &info.backgroundMap})
            *pMap = MakePage(52, 37, Format::GRAY, ZERO_FILLED);
        std::fill_n(info.gray.Row(31) + 6, c.nSteps, 51); // under the last row of the 40 x 25 pixels that count
        for (int i = 0; i < 1000; ++i) {
            info.colorMap.Row(6 + i / 40)[6 + i % 40] = i < c.nColored ? MARKED : 0;
            info.backgroundMap.Row(6 + i / 40)[6 + i % 40] = i < c.nBacking ? MARKED : 0;
        }
        EXPECT_EQ(PHRCheckSquareInterior(info, BoxOf(info.gray)), c.bPasses) << &c - CASES;
    }
}

// The left sides of the row that boxes of 30 x 30 at these places along an edge of 1000 pixels become.
std::vector<int> RowOf(const std::vector<int> &places, bool bVertical)
{
    BoxRow row;
    for (const int n : places)
        row.Add(Box{n, 40, n + 29, 69}.TransposedIf(bVertical));
    // Stays empty when the row is refused. Boxes are turned back first, so one list of places
    // serves both directions.
    std::vector<int> completed;
    if (PHRCompleteHoleRow(bVertical ? 600 : 1000, bVertical ? 1000 : 600, bVertical, row))
        for (const Box &box : row)
            completed.push_back(box.TransposedIf(bVertical).left);
    return completed;
}

TEST(HoleRow, IsCompletedAtItsPitch)
{
    const std::vector<int> whole = {50, 150, 250, 350, 450, 550, 650, 750, 850, 950};
    for (const bool bVertical : {false, true}) {
        // Neither the order nor the double 350 matters: the pitch of 100 fills the gap at 450 and
        // goes on to 50 and 950, as far as boxes fit on the edge of 1000.
        EXPECT_EQ(RowOf({850, 150, 250, 350, 350, 550, 650, 750}, bVertical), whole);
        EXPECT_TRUE(RowOf({50, 300, 550, 800}, bVertical).empty()) << "too few";
        EXPECT_TRUE(RowOf({150, 250, 350, 450, 550, 650}, bVertical).empty()) << "too short";
        EXPECT_TRUE(RowOf({50, 120, 300, 420, 700, 930}, bVertical).empty()) << "no pitch";
    }
    const std::vector<int> withStray = {50, 250, 320, 450, 650, 850};
    // The stray box at 320 is off the pitch of 200. It is dropped from a horizontal row, whereas
    // the vertical one is refused as a whole.
    EXPECT_EQ(RowOf(withStray, false), (std::vector{50, 250, 450, 650, 850}));
    EXPECT_TRUE(RowOf(withStray, true).empty());
}

TEST(KeepLikelyHoles, TrustsHolesInLineAndDistrustsOverlappingOnes)
{
    const struct {
        const char *szName;
        int nScore, xSecond, ySecond, nKept;
    } CASES[] = {{"weak, in line", 600, 50, 600, 2},     {"too weak", 575, 50, 600, 0},
                 {"weak, out of line", 600, 75, 600, 0}, {"strong, out of line", 640, 75, 600, 2},
                 {"overlapping", 640 + 255, 50, 330, 0}, {"overlapping, but very strong", 640 + 256, 50, 330, 2}};
    PHRInfo info{{}, 0, 50};
    info.gray = MakePage(800, 1000);
    for (const auto &c : CASES) {
        const Buffer<HoleLists> lists = MakeBuffer<HoleLists>(1, ZERO_FILLED);
        lists[0].circles.Add({Disc{50, 300, 48}.Bounds(), c.nScore});
        lists[0].circles.Add({Disc{c.xSecond, c.ySecond, 48}.Bounds(), c.nScore});
        KeepLikelyHoles(info, lists[0]);
        EXPECT_EQ(lists[0].circles.Count(), c.nKept) << c.szName;
    }
}
} // namespace
