/*
 * Checks the repainting of paper in three stages. First the measured colours become target
 * colours, which can also rewrite the marks in the map. Then a matcher decides whether a sample
 * belongs to a target, from its level, its mark and its nearness to an edge. Last, whole pages are
 * repainted with a mask that protects the print. The pages are tiny and nearly flat, so a wrong
 * row, mark or byte shows up in the comparison of all pixels.
 */
#include "color/background/Repaint.h"

#include "color/background/ColorMatch.h"
#include "support/DebugLog.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

using namespace bgp;

namespace
{
// Builds a neutral colour whose accepted lightness runs from 8 below its level to 9 above. The
// matching tests count their tolerances from these bounds, not from the level: 220 accepts 212 to
// 229 before any sensitivity is added.
BGPColorInfo GrayColor(int nIndex, int nGroup, int nPercent, int nLevel)
{
    const auto byLevel = std::uint8_t(nLevel);
    return {nIndex,
            nGroup,
            BGP_NEUTRAL,
            nPercent,
            100,
            byLevel,
            byLevel,
            byLevel,
            {nLevel, 128, 128},
            {nLevel - 8, 122, 122},
            {nLevel + 9, 135, 135}};
}

// One sample for each of the marks 1 to 3.
DrawnPage ThreeMarks()
{
    DrawnPage map(3, 1);
    map.pixels = {1, 2, 3};
    return map;
}

TEST(TargetColors, FlatColorsGainContrastAndPlainPaperSnapsMoreEasily)
{
    const BGPSettings settings{.byBackgroundSensitivity = 8};
    const BGPColors three{3, {GrayColor(1, 1, 60, 200), GrayColor(2, 2, 20, 60), GrayColor(3, 3, 15, 168)}};
    const TargetColors targets = bgpSetPaddingColor(settings, three, ThreeMarks().View());
    // 200 rises by 5 percent to 210 and 60 falls by 5 percent to 57, while 168 stays. The
    // sensitivity goes from 8 to 10, as the largest colour covers only 60 percent.
    EXPECT_EQ(targets.colors[0].G, 210);
    EXPECT_EQ(targets.colors[1].G, 57);
    EXPECT_EQ(targets.colors[2].G, 168);
    EXPECT_EQ(targets.nSnapSensitivity, 10);
    for (const auto &[nPercent, nSensitivity] : {std::pair{91, 6}, {81, 8}, {80, 10}})
        EXPECT_EQ(
            bgpSetPaddingColor(settings, {1, {GrayColor(1, 1, nPercent, 250)}}, ThreeMarks().View()).nSnapSensitivity,
            nSensitivity);
}

TEST(TargetColors, OnlyTheLargestGroupIsFilledAndRenumbered)
{
    DrawnPage map = ThreeMarks();
    // Colour 2 is the largest by itself with 40 percent, but colours 1 and 3 share a group and
    // make 50 together, so their group wins. Mark 2 is then cleared to MASK_IN and mark 3 becomes
    // 2, to stay in step with the shortened list.
    const BGPColors colors{3, {GrayColor(1, 1, 30, 200), GrayColor(2, 2, 40, 120), GrayColor(3, 1, 20, 50)}};
    const TargetColors targets = bgpSetPaddingColor({BackgroundMode::FILL_MAIN_COLOR, {1, 2, 3}}, colors, map.View());
    ASSERT_EQ(targets.colors.nCount, 2);
    EXPECT_EQ(targets.colors[1].lIndex, 2);
    EXPECT_EQ(targets.colors[1].LCC[LCC_L], 50); // dark, but a shade of a light colour
    EXPECT_EQ(targets.colors[1].B, 3);
    EXPECT_EQ(map.pixels, (std::vector<std::uint8_t>{1, MASK_IN, 2}));
}

TEST(TargetColors, DarkGroupsAreNoPaper)
{
    DrawnPage map = ThreeMarks();
    const BGPColors colors{3, {GrayColor(1, 1, 60, 20), GrayColor(2, 2, 10, 63), GrayColor(3, 3, 20, 180)}};
    const TargetColors targets = bgpSetPaddingColor({BackgroundMode::FILL_ALL_COLORS, {}, true}, colors, map.View());
    EXPECT_EQ(targets.colors.nCount, 1);
    EXPECT_EQ(targets.fill.byRed, 180);
    // Here the mark 3 keeps its number although its colour is the only one left, so a mark cannot
    // be used as a position in the list.
    EXPECT_EQ(map.pixels, (std::vector<std::uint8_t>{MASK_IN, MASK_IN, 3}));
}

TEST(ColorMatch, ToleranceIsWiderNearTheEdgeAndHueMustAgree)
{
    const TargetColors targets{{1, {GrayColor(1, 1, 90, 220)}}, {}, 17};
    const ColorMatcher matcher(targets);
    // The lower bound is 212 and the sensitivity 17, and the limit itself is excluded: 212 - 17 =
    // 195 fails and 196 passes. Near an edge even 188, which is 24 below the bound, still matches.
    EXPECT_TRUE(matcher.MatchGray(196, MASK_IN, false));
    EXPECT_FALSE(matcher.MatchGray(195, MASK_IN, false));
    EXPECT_TRUE(matcher.MatchGray(188, MASK_IN, true));
    constexpr std::uint8_t GRAY[] = {200, 200, 200}, TINTED[] = {226, 220, 214}, PINK[] = {230, 212, 212};
    EXPECT_TRUE(matcher.MatchColor(GRAY, MASK_IN, false));
    EXPECT_TRUE(matcher.MatchColor(TINTED, 1, false));
    EXPECT_FALSE(matcher.MatchColor(PINK, 1, false));
}

TEST(ColorMatch, AMarkNamesAColorByItsIndexNotByItsPlace)
{
    TargetColors targets{{2, {GrayColor(2, 2, 50, 230), GrayColor(3, 3, 30, 100)}}, {}, 0};
    // Lowering the bound to 170 puts 165 just 5 outside it. With a sensitivity of 0 only the mark
    // 2 can bring about a match, while no colour has the index 1.
    targets.colors[0].lLCCRangeL[LCC_L] = 170;
    EXPECT_EQ(ColorMatcher(targets).MatchGray(165, 2, false), &targets.colors[0]); // too far from both to be chosen
    EXPECT_EQ(ColorMatcher(targets).MatchGray(165, 1, false), nullptr);
}

TEST(Repaint, PaperBelowPrintGetsItsColorNotThePrint)
{
    // At 600 dpi the rows 2 to 5 share one row of the guide.
    DrawnPage page = DrawnPage(24, 24, Format::GRAY, 215).Fill(0, 3, 24, 1, 10);
    const DrawnPage paper = DrawnPage(24, 24).Fill(0, 3, 24, 1, MASK_OUT);
    // The guide has a quarter of the page's resolution and the map a twelfth. 215 lies within 212
    // to 229, so paper turns to 220 even without extra sensitivity.
    const DrawnPage reduced(6, 6, Format::GRAY, 215), map(2, 2, Format::GRAY, 1);
    ASSERT_EQ(bgpColorSnap({{1, {GrayColor(1, 1, 90, 220)}}, {}, 0}, {reduced.View(), {150, 150}, map.View(), {50, 50}},
                           paper.View(), page.View(), {600, 600}),
              MSG_SUCCESS);
    EXPECT_EQ(page.pixels, DrawnPage(24, 24, Format::GRAY, 220).Fill(0, 3, 24, 1, 10).pixels);
}

TEST(Repaint, TheRowLeftOverAt300DpiRepeatsTheOneAbove)
{
    // The rows 9 to 11 share the last row of the guide.
    DrawnPage page = DrawnPage(12, 12, Format::GRAY, 215).Fill(4, 10, 1, 1, 210);
    const DrawnPage paper = DrawnPage(12, 12).Fill(4, 10, 1, 1, MASK_OUT);
    const DrawnPage reduced(6, 6, Format::GRAY, 215), map(2, 2, Format::GRAY, 1);
    ASSERT_EQ(bgpColorSnap({{1, {GrayColor(1, 1, 90, 220)}}, {}, 0}, {reduced.View(), {150, 150}, map.View(), {50, 50}},
                           paper.View(), page.View(), {300, 300}),
              MSG_SUCCESS);
    // Row 11 is paper in column 4 and held 215, but it ends as 210 because it takes over the
    // finished row 10, kept sample included.
    EXPECT_EQ(page.pixels, DrawnPage(12, 12, Format::GRAY, 220).Fill(4, 10, 1, 2, 210).pixels);
}

TEST(Repaint, RemovingAllRepeatsTheFourthBytesOfTheFirstRow)
{
    std::uint8_t pixels[] = {7, 50, 50, 50, 8, 50, 50, 50, 9, 50, 50, 50, 9, 10, 20, 30};
    bgpRemoveAllRegion({1, 2, 3}, DrawnPage(2, 2).Fill(1, 1, 1, 1, MASK_OUT).View(),
                       PackedView(pixels, 2, 2, Format::XRGB), {300, 300});
    // The masked pixel keeps its colour 10, 20, 30, but its first byte changes from 9 to 8, the
    // byte above it. Only the colour bytes are protected by the mask, and the first row keeps its
    // own 7 and 8.
    EXPECT_EQ(std::vector(pixels, std::end(pixels)),
              (std::vector<std::uint8_t>{7, 1, 2, 3, 8, 1, 2, 3, 7, 1, 2, 3, 8, 10, 20, 30}));
}

TEST(Repaint, RemovingAllDumpsThePageWithoutAndWithItsPrint)
{
    const DebugLog log(DEBUG_IMAGES | 6);
    // Levels that are letters let the raw samples at the end of each dump be read as text: i is
    // the page and f the fill.
    DrawnPage page(2, 2, Format::GRAY, 'i');
    bgpRemoveAllRegion({'f', 0, 0}, DrawnPage(2, 2).Fill(1, 1, 1, 1, MASK_OUT).View(), page.View(), {300, 300});
    EXPECT_TRUE(log.Text("QMBGP_E_ResetImage.tif").ends_with("ffff"));
    EXPECT_TRUE(log.Text("QMBGP_E_RestoreImage.tif").ends_with("fffi"));
}
} // namespace
