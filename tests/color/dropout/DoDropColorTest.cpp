/*
 * Checks how a page is turned into gray ink while the colours of a form disappear. Each colour to
 * drop gives a plane, and a sample's distance from it decides how dark it is drawn, by one of
 * several kinds of ink and, where ink is faint, by marks. One strip of five telling columns serves
 * nearly all cases.
 */
#include "color/dropout/DoDropColor.h"

#include "support/Pages.h"

#include <gtest/gtest.h>
#include <vector>

using namespace dropout;

namespace
{
// With this paper, pure cyan to drop and black to keep, the distance of a gray is 1.414 for each level below 200.
constexpr Rgb PAPER = {200, 200, 200};
constexpr DropList CYAN = {1, {{{0, 200, 200}}}, {0, 0, 0}};

// Columns: the form, distances 141, 71 and 28, and paper. The limits are 11 and 141.
DrawnPage Strip()
{
    DrawnPage page(20, 1, Format::RGB, 200);
    int x = 0;
    for (const Colour colour : {Colour(80, 200, 200), Colour(100), Colour(150), Colour(180)})
        page.Set(x++, 0, colour);
    return page;
}

std::vector<int> Drawn(const DropPass &pass)
{
    DrawnPage gray(20, 1);
    EXPECT_EQ(DoDropColor(Strip().View(), gray.View(), CYAN, pass), SUCCESS);
    return {gray.data(), gray.data() + 5};
}
} // namespace

TEST(DoDropColor, DrawsTheDistanceAsInk)
{
    // The ink runs from white at distance 11 to black at 141. A distance of 28 gives (28 - 11) *
    // 255 / 130 = 33, drawn as 255 - 33 = 222.
    EXPECT_EQ(Drawn({.background = PAPER}), (std::vector{255, 0, 140, 222, 255}));
    EXPECT_EQ(Drawn({.background = PAPER, .nDarken = 21}), (std::vector{255, 0, 119, 201, 255}));
    // Here the result is 11 + 141 = 152 less the distance, so the form and the paper both come out
    // as 152.
    EXPECT_EQ(Drawn({.background = PAPER, .ink = Ink::DISTANCE}), (std::vector{152, 11, 82, 124, 152}));
}

TEST(DoDropColor, GoesByTheMarksWhereInkIsFaint)
{
    DrawnPage marks(20, 1, Format::GRAY, 0);
    // The pass holds a view of the marks, so the later fills reach it without building it again.
    DropPass pass{.background = PAPER, .ink = Ink::SOLID, .marks = marks.View(), .nLightGray = 2};
    EXPECT_EQ(Drawn(pass), (std::vector{255, 0, 0, 255, 255}));
    marks.Fill(0, 0, 4, 1, MASK_IN);
    EXPECT_EQ(Drawn(pass), (std::vector{255, 0, 0, 0, 255}));
    marks.Fill(3, 0, 2, 1, 2);
    EXPECT_EQ(Drawn(pass), (std::vector{255, 0, 0, 0, 0}));
    pass.ink = Ink::RAMP;
    // Where the light gray mark stands, the ramp gives the page's own levels 180 and 200.
    EXPECT_EQ(Drawn(pass), (std::vector{255, 0, 140, 180, 200}));
}

TEST(DoDropColor, LeavesOutColorsWithoutAPlane)
{
    DrawnPage gray(20, 1);
    // The paper itself and a gray on the line from paper to black define no plane. With a count of
    // 2 the cyan behind them is not looked at.
    DropList list = {2, {{PAPER, {70, 70, 70}, CYAN.colors[0]}}, {0, 0, 0}};
    EXPECT_EQ(DoDropColor(Strip().View(), gray.View(), list, {.background = PAPER}), NOTHING_TO_DROP);
    list.nCount = 3;
    EXPECT_EQ(DoDropColor(Strip().View(), gray.View(), list, {.background = PAPER}), SUCCESS);
    EXPECT_EQ(gray.At(2, 0), Colour(140));
}

TEST(DoDropColor, PartsInkFromPaperWhereBlackIsCloseToAPlane)
{
    constexpr DropList NEARLY_GRAY = {1, {{{92, 100, 100}}}, {0, 0, 0}}; // black is 12 from its plane
    DrawnPage page = Strip(), gray(20, 1);
    page.Set(0, 0, 0);
    ASSERT_EQ(DoDropColor(page.View(), gray.View(), NEARLY_GRAY, {.background = PAPER}), SUCCESS);
    EXPECT_TRUE(SamePixels(gray.View(), DrawnPage(20, 1).Fill(0, 0, 1, 1, 0).View()));
}

TEST(MaxMergeGray, KeepsWhatIsInkInBoth)
{
    std::vector<std::uint8_t> first = {244, 245, 10}, second = {10, 10, 30};
    // The lighter sample wins, and 245 or more becomes 255. The result goes into the first image.
    MaxMergeGray(PackedView(first.data(), 3, 1), PackedView(second.data(), 3, 1));
    EXPECT_EQ(first, (std::vector<std::uint8_t>{244, 255, 30}));
}
