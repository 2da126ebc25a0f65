/*
 * Runs the colour search on small drawn pages with known fields and checks the colours, area
 * shares, groups and marks that come back. ColorsOf wraps bgpColorDetection and expects success,
 * while the tests of refusals and scarce memory call it directly because they need the outcome
 * itself. QMBGPColorDetection is called as well and reports success as MSG_SUCCESS.
 */
#include "color/ColorDetection.h"

#include "support/Pages.h"
#include "support/ScarceMemory.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace
{
constexpr Resolution DPI = {100, 100};
constexpr Colour CREAM = {225, 215, 190}, BLUE = {120, 160, 220}, RED = {200, 60, 60};

// 60, 30 and 10 percent.
DrawnPage ThreeFields()
{
    return DrawnPage(400, 400, Format::RGB, CREAM, 100)
        .Fill(0, 0, 400, 120, BLUE)
        .Fill(0, 360, 400, 40, RED)
        .AddNoise(4);
}

BGPColors ColorsOf(const DrawnPage &page, const ColorSearch &search = {})
{
    BGPColors colors;
    // EXPECT and not ASSERT, because a fatal assertion may only stand in a function that returns
    // void.
    EXPECT_EQ(bgpColorDetection(page.View(), ResolutionOf(page.ni), search, colors), SUCCESS);
    return colors;
}

void ExpectColor(const BGPColorInfo &color, Colour expected, int nPercent)
{
    EXPECT_NEAR(color.R, expected.byRed, 3);
    EXPECT_NEAR(color.G, expected.byGreen, 3);
    EXPECT_NEAR(color.B, expected.byBlue, 3);
    EXPECT_NEAR(color.lRegionSizeRatio, nPercent, 3);
}

TEST(ColorDetection, LCCOfThePrimaries)
{
    EXPECT_EQ(RGBToLCC(255, 0, 0), (Triple{85, 255, 64}));
    EXPECT_EQ(RGBToLCC(0, 255, 0), (Triple{85, 128, 255}));
    // Blue comes back with red at -1: the round trip is not exact, and the result is not clamped
    // to 0 to 255.
    EXPECT_EQ(LCCToRGB(RGBToLCC(0, 0, 255)), (Triple{-1, 0, 255}));
}

TEST(ColorDetection, ListsFieldsByTheirAreaInEveryLayout)
{
    for (const Format format : {Format::RGB, Format::BGR, Format::RGBX, Format::XRGB}) {
        // The BGR case is RGB data under another label, so red and blue are read swapped and
        // seen() swaps the expectation too: cream becomes 190, 215, 225.
        DrawnPage page = ThreeFields().As(format == Format::BGR ? Format::RGB : format).Padded(7);
        Page view = page.View();
        view.format = format;
        const auto seen = [&](Colour c) { return format == Format::BGR ? Colour(c.byBlue, c.byGreen, c.byRed) : c; };
        BGPColors colors;
        ASSERT_EQ(QMBGPColorDetection(view, DPI, {}, colors), MSG_SUCCESS);
        ASSERT_EQ(colors.nCount, 3);
        ExpectColor(colors[0], seen(CREAM), 60);
        ExpectColor(colors[1], seen(BLUE), 30);
        ExpectColor(colors[2], seen(RED), 10);
        EXPECT_EQ(colors[2].lFeatureType, BGP_CHROMATIC);
    }
}

TEST(ColorDetection, AGrayIsNeutralOnlyWhileItIsAlone)
{
    DrawnPage page(300, 300, Format::GRAY, 200, 100);
    // The noise goes on a copy, so the second half can still paint on the even page.
    const BGPColors one = ColorsOf(DrawnPage(page).AddNoise(4));
    ASSERT_EQ(one.nCount, 1);
    EXPECT_EQ(one[0].lFeatureType, BGP_NEUTRAL);
    EXPECT_EQ(one[0].lC1C2Ratio, 100);
    EXPECT_EQ(one[0].lLCCRangeL[LCC_C1], 122);
    EXPECT_EQ(one[0].lLCCRangeH[LCC_C2], 135);

    const BGPColors two = ColorsOf(page.Fill(0, 0, 300, 100, 80).AddNoise(4));
    ASSERT_EQ(two.nCount, 2);
    EXPECT_EQ(two[0].lFeatureType, BGP_INBETWEEN);
    EXPECT_NE(two[0].lColorIndex, two[1].lColorIndex);
}

TEST(ColorDetection, PaperThatDarkensIsOneGroupOfShades)
{
    DrawnPage page(400, 400, Format::RGB, 0, 100);
    for (int y = 0; y < 400; ++y) {
        // Below row 250 the paper loses two levels every three rows. The last row, 399, loses 149
        // * 2 / 3 = 99, so red goes from 225 to 126.
        const int nDarker = std::max(y - 250, 0) * 2 / 3;
        page.Fill(0, y, 400, 1, {225 - nDarker, 215 - nDarker, 190 - nDarker});
    }
    const BGPColors colors = ColorsOf(page.AddNoise(6));
    ASSERT_GE(colors.nCount, 2);
    // Shades of one paper are separate entries that share lColorIndex.
    EXPECT_EQ(colors[1].lColorIndex, colors[0].lColorIndex);
    EXPECT_LT(colors[1].R, colors[0].R - 10);
}

TEST(ColorDetection, CountSizeMaskAndFilterNarrowTheSearch)
{
    const DrawnPage page = ThreeFields();
    EXPECT_EQ(ColorsOf(page, {.nMaxColorCount = 1}).nCount, 1);
    // The page is 4 by 4 inches. Red covers 1.6 square inches and falls below the limit of 200
    // hundredths, while blue stays with 4.8.
    EXPECT_EQ(ColorsOf(page, {.nMaxColorCount = 20, .lRegionSize100In2 = 200}).nCount, 2);

    // The mask lies wholly inside the blue field. Shares are counted among the pixels searched, so
    // blue is 100 percent here, and red about 98 under the filter below, not 30 and 10.
    const DrawnPage mask = DrawnPage(400, 400, Format::GRAY, MASK_OUT).Fill(0, 10, 400, 100, MASK_IN);
    const BGPColors masked = ColorsOf(page, {.mask = mask.View()});
    ASSERT_EQ(masked.nCount, 1);
    ExpectColor(masked[0], BLUE, 100);
    ExpectColor(ColorsOf(page, {.filter = ColorFilter::RED, .lColorDetectRange = 120})[0], RED, 98);
}

TEST(ColorDetection, WithAPlaneForMarksThePrintTakesPartElseThePaper)
{
    DrawnPage page(600, 600, Format::RGB, CREAM, 200);
    for (int y = 100; y < 500; y += 40)
        page.Fill(100, y, 400, 12, RED);
    page.AddNoise(3);
    for (const PrintFinder finder :
         {PrintFinder::DYNAMIC_THRESHOLD, PrintFinder::FIXED_THRESHOLD, PrintFinder::DOCUMENT_THRESHOLD}) {
        SCOPED_TRACE(int(finder));
        ColorSearch search{.nDetectResolution = 100,
                           .bDetectForegroundOnly = true,
                           .lPerformanceMode = finder,
                           .byThreshold = 128,
                           .byForegroundSensitivity = 10};
        EXPECT_NEAR(ColorsOf(page, search)[0].G, CREAM.byGreen, 3);

        // Starting the plane at 77 tells pixels that the search wrote from pixels it left alone.
        DrawnPage marks(600, 600, Format::GRAY, 77);
        search.maskROI = marks.View();
        const BGPColorInfo ink = ColorsOf(page, search)[0];
        EXPECT_NEAR(ink.G, RED.byGreen, 3);
        // Print lines start every 40 rows and are 12 high: row 306 is in the line from 300 to 311,
        // row 326 in the paper after it. Marked pixels hold the index of their colour.
        EXPECT_EQ(marks.At(300, 306), Colour(ink.lIndex));
        EXPECT_EQ(marks.At(300, 326), Colour(MASK_OUT));
    }
}

TEST(ColorDetection, AnswersWhatItCannotDo)
{
    const DrawnPage page(200, 200), narrow(199, 200);
    const auto detect = [](const ConstPage &view, Resolution resolution, const ColorSearch &search = {}) {
        // The count starts at 5 to prove that a failed call resets it to 0.
        BGPColors colors{.nCount = 5};
        const Outcome outcome = bgpColorDetection(view, resolution, search, colors);
        EXPECT_EQ(colors.nCount, outcome == SUCCESS ? 1 : 0);
        return outcome;
    };
    constexpr Outcome BAD_VALUE = {ERR_BADVALUE, SS_ILLEGALDATA};
    EXPECT_EQ(detect(page.View(), {0, 0}), SUCCESS);
    EXPECT_EQ(detect(narrow.View(), {0, 0}), (Outcome{0, SS_NOTHINGFOUND}));
    EXPECT_EQ(detect(page.View(), {49, 100}), (Outcome{ERR_NOTSUPPORT, SS_FUNCTIONUNSPPORTED}));
    EXPECT_EQ(detect(page.As(Format::BW).View(), DPI), (Outcome{ERR_NOTSUPPORT, SS_BADSCANMODE}));
    EXPECT_EQ(detect({}, DPI), NO_RECORD);
    EXPECT_EQ(detect(page.View(), DPI, {.nMaxColorCount = 0}), BAD_VALUE);
    EXPECT_EQ(detect(page.View(), DPI, {.nDetectResolution = 49}), BAD_VALUE);
    EXPECT_EQ(detect(page.View(), DPI, {.mask = narrow.View()}), BAD_VALUE);
    EXPECT_EQ(detect(page.View(), DPI, {.byForegroundSensitivity = 21}), BAD_VALUE);
    BGPColors colors; // the engine minds only a sensitivity that it uses
    EXPECT_EQ(QMBGPColorDetection(page.View(), DPI, {.byForegroundSensitivity = 21}, colors), MSG_SUCCESS);
}

TEST(ColorDetection, LackOfMemoryIsCalledThatAndLeavesNothing)
{
    const DrawnPage page = ThreeFields().Print(20, 140, 360, 200);
    DrawnPage marks(400, 400);
    const ColorSearch search{.lErosionIterations = 1,
                             .bDetectForegroundOnly = true,
                             .lPerformanceMode = PrintFinder::DYNAMIC_THRESHOLD,
                             .maskROI = marks.View()};
    BGPColors colors;
    Outcome outcome = NO_MEMORY;
    int nBlocks = 0;
    // Raises the limit by one on each pass until the call gets through. Any outcome but NO_MEMORY
    // ends the loop, hence the check for SUCCESS after it.
    for (; outcome == NO_MEMORY; ++nBlocks) {
        const ScarceMemory scarce(nBlocks);
        outcome = bgpColorDetection(page.View(), {100, 200}, search, colors);
        EXPECT_EQ(ScarceMemory::Live(), 0);
    }
    EXPECT_EQ(outcome, SUCCESS);
    // The counter rises once more after the last pass, so 1 would mean success at a limit of 0,
    // with no failure ever tried.
    EXPECT_GT(nBlocks, 1);
}
} // namespace
