/*
 * Checks the way from finding the binding line through the map of gains to the lifted page, and
 * then the whole run. Shadows and papers have known numbers, so the line and single gains can be
 * worked out by hand. For the lifting, LiftedPlainly computes the gain of each pixel in the
 * plainest way, and BSCRemoveShadow has to match it exactly in gray and in colour.
 */
#include "repair/books/Steps.h"
#include "repair/BookScan.h"
#include "repair/RepairPages.h"
#include "support/RandomBytes.h"
#include "support/Team.h"

#include <gtest/gtest.h>

using namespace books;

namespace
{
TEST(BindingLine, IsFoundInBothDirectionsByBothFinders)
{
    for (const auto pfnFind : {BSCFindBindingLine, BSCFindBindingLineByRuns})
        for (const bool bVertical : {true, false}) {
            const DrawnPage page = WithBindingShadow(DrawnPage(300, 300, Format::GRAY, 230, 50), bVertical, 0.04);
            const std::optional<BSCBindingLine> line = pfnFind(page.View());
            ASSERT_TRUE(line);
            EXPECT_EQ(line->bVertical, bVertical);
            // The shadow passes the middle at 150 with a slope of 0.04: 150 - 150 * 0.04 = 144 at
            // one end, 150 + 149 * 0.04 = 156 at the other.
            EXPECT_NEAR(line->Across(0), 144, 3);
            EXPECT_NEAR(line->Across(299), 156, 3);
        }
}

TEST(BindingLine, OfAPageWithoutOne)
{
    const DrawnPage blank(200, 300, Format::GRAY, 200);
    // Even paper still gives a line here, -x + 8 = 0 or x = 8, while the finder by runs reports
    // none.
    EXPECT_EQ(BSCFindBindingLine(blank.View()), (BSCBindingLine{-1, 0, 8, true}));
    EXPECT_FALSE(BSCFindBindingLineByRuns(blank.View()));
    EXPECT_FALSE(BSCFindBindingLine(DrawnPage(200, 300, Format::GRAY, 0).View()));
    EXPECT_FALSE(BSCFindBindingLine(DrawnPage(16, 16).View()));
}

TEST(GainMap, LiftsEachAreaToItsPaperAndBridgesPrint)
{
    // Left of the line paper of 200, with 99 under a bar of print that holds an island; right of it paper too dark.
    DrawnPage gray(100, 100, Format::GRAY, 200), mask(100, 100, Format::GRAY, 0);
    gray.Fill(0, 70, 50, 30, 99).Fill(51, 0, 49, 100, 60);
    mask.Fill(5, 63, 40, 7, BARRIER).Fill(20, 65, 3, 3, 0);
    const GainMap map = BSCBuildGainMap(gray.View(), mask.View(), {1, 0, -50, true});
    EXPECT_EQ(map.Row(30)[21], 1018u);
    EXPECT_EQ(map.Row(80)[21], 2048u);
    // Row 65 lies 3 rows below the last light paper at 62 and 5 above the dark paper at 70, so the
    // gains mix 5 to 3, giving 1404. The island's own level is not used.
    EXPECT_EQ(map.Row(65)[21], (1018u * 5 + 2048 * 3) / 8);
    for (const int x : {0, 50, 70})
        EXPECT_EQ(map.Row(30)[x], GainMap::UNCHANGED);
}

// The method as it is defined, with a value for every pixel of the page.
DrawnPage LiftedPlainly(DrawnPage page, const GainMap &map, bool bVertical)
{
    const int nWidth = page.Width(), nHeight = page.Height();
    const auto enlarged = [&](int x, int y) {
        // Places in the map count in 1/128 of a cell. On a page 41 wide, x = 40 gives 1623, which
        // is cell 12 and 87/128; there is no cell 13, so the last one is used twice.
        const std::int64_t p = x * map.nWidth * 128 / nWidth, q = y * map.nHeight * 128 / nHeight;
        const auto column = [&](int xMap) {
            return (128 - q % 128) * map.Row(int(q / 128))[xMap] +
                   q % 128 * map.Row(std::min(int(q / 128) + 1, map.nHeight - 1))[xMap];
        };
        return (column(int(p / 128)) * (128 - p % 128) +
                column(std::min(int(p / 128) + 1, map.nWidth - 1)) * (p % 128)) >>
               14;
    };
    for (int y = 0; y < nHeight; ++y)
        for (int x = 0; x < nWidth; ++x) {
            // Gains are smoothed along the binding only. Within eight pixels of an end all 17
            // samples fall on the pixel itself, and as the weights add up to 64 its gain stays as
            // it was.
            const bool bSmoothed = bVertical ? y >= 8 && y < nHeight - 8 : x >= 8 && x < nWidth - 8;
            std::int64_t llSum = 0;
            for (int i = -8; const int nWeight : {1, 1, 2, 2, 2, 4, 6, 8, 12, 8, 6, 4, 2, 2, 2, 1, 1})
                llSum += nWeight * enlarged(x + i * (bSmoothed && !bVertical), y + i * (bSmoothed && bVertical)), ++i;
            const Colour c = page.At(x, y);
            int nGain = int(llSum >> 6);
            // Colour gives up gain in steps of 8 until its strongest channel fits, which keeps the
            // balance of the channels; gray is merely cut off at 255. A channel of 200 with a gain
            // of 1400 comes down to 1304 and ends at 254.
            while (page.View().IsColor() && std::max({c.byRed, c.byGreen, c.byBlue}) * nGain >> 10 > 255)
                nGain -= 8;
            const auto lift = [&](int nLevel) { return std::min(nLevel * nGain >> 10, 255); };
            page.Set(x, y, {lift(c.byRed), lift(c.byGreen), lift(c.byBlue)});
        }
    return page;
}

TEST(RemoveShadow, GivesWhatAWholeMapWould)
{
    const OnTeam team(2);
    const GainMap map = {MakeRows<std::uint32_t>(50, 13), 13, 50};
    std::ranges::transform(RandomBytes(13 * 50, 1), map.Row(0), [](int n) { return 500 + 7 * n; });
    map.Row(20)[5] = map.Row(20)[6] = map.Row(21)[5] = map.Row(21)[6] = 255 * GainMap::UNCHANGED;
    for (const Format format : {Format::GRAY, Format::RGB, Format::XRGB})
        for (const auto &[nWidth, nHeight] : {std::pair(41, 151), {13, 50}})
            for (const bool bVertical : {true, false}) {
                // At 13 x 50 the page fits the map cell for cell, and with a horizontal binding it
                // is too narrow for any smoothing.
                DrawnPage page = DrawnPage(nWidth, nHeight, format, 128).AddNoise(128);
                const DrawnPage expected = LiftedPlainly(page, map, bVertical);
                ASSERT_TRUE(BSCRemoveShadow(page.View(), map, bVertical));
                EXPECT_TRUE(SamePixels(page.View(), expected.View()))
                    << int(format) << " " << nWidth << " " << bVertical;
            }
}

TEST(BSCMain, ChangesTheFormatOnTheWay)
{
    const DrawnPage page = WithBindingShadow(DrawnPage(120, 90, Format::RGB, {230, 220, 200}, 100), true);
    Result rgb, xrgb, refused;
    ASSERT_EQ(BSCMain(page.View(), Format::RGB, 100, &rgb.pDes), 0);
    ASSERT_EQ(BSCMain(page.As(Format::RGBX).View(), Format::XRGB, 100, &xrgb.pDes), 0);
    const DrawnPage converted = DrawnPage(PackedView(xrgb.pDes, 120, 90, Format::XRGB)).As(Format::RGB);
    EXPECT_TRUE(SamePixels(converted.View(), PackedView(rgb.pDes, 120, 90, Format::RGB)));
    // Gray is not turned into colour and BW is not accepted as a result; both leave the pointer
    // null.
    EXPECT_EQ(BSCMain(page.As(Format::GRAY).View(), Format::RGB, 100, &refused.pDes), ERR_BADVALUE);
    EXPECT_EQ(BSCMain(page.View(), Format::BW, 100, &refused.pDes), ERR_BADVALUE);
    EXPECT_EQ(refused.pDes, nullptr);
}
} // namespace
