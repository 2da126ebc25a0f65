/*
 * Checks the steps that prepare colour detection: choosing pixels, shrinking and growing masks,
 * measuring borders between marks, separating print from paper and reducing a page to colour
 * planes. The expected results are drawn as pages or recomputed sample by sample. A mask drawn
 * without a level starts as MASK_IN throughout.
 */
#include "color/detection/Masks.h"

#include "color/detection/PrintMask.h"
#include "color/detection/Shades.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

using namespace bgp;

namespace
{
TEST(ColorMasks, FiltersKeepThePixelsOfInterest)
{
    // The pairs sit on both sides of the tolerance of 10. RED keeps a red 11 above green but not
    // one 10 above. GREEN keeps a green 100 below both others, so the channel has to differ, not
    // to lead. NOT_GRAY goes by the spread, 11 against 8.
    constexpr struct {
        ColorFilter filter;
        Colour pixel;
        bool bKept;
    } CASES[] = {
        {ColorFilter::ALL, 0, true},
        {ColorFilter::RED, {200, 189, 100}, true},
        {ColorFilter::RED, {200, 190, 100}, false},
        {ColorFilter::GREEN, {200, 100, 200}, true},
        {ColorFilter::GREEN, {200, 100, 110}, false},
        {ColorFilter::BLUE, {100, 100, 200}, true},
        {ColorFilter::BLUE, {200, 100, 200}, false},
        {ColorFilter::NOT_GRAY, {200, 194, 189}, true},
        {ColorFilter::NOT_GRAY, {200, 195, 192}, false},
        {ColorFilter::NOT_DARK, {0, 0, 11}, true},
        {ColorFilter::NOT_DARK, 10, false},
    };
    for (const auto &c : CASES)
        for (const Format format : {Format::RGB, Format::XRGB}) {
            DrawnPage mask(3, 1);
            bgpCheckImageCOI(DrawnPage(3, 1, format, c.pixel).View(), c.filter, 10, mask.View());
            EXPECT_EQ(mask.pixels[2] == MASK_IN, c.bKept) << int(c.filter) << " on " << c.pixel;
        }
}

TEST(ColorMasks, ErosionTakesTheFrameAndOneLayerAPass)
{
    DrawnPage mask(7, 7);
    ASSERT_EQ(bgpPatternErosion(mask.View(), 2), MSG_SUCCESS);
    // Each of the two passes takes one layer from every side, so 7 - 2 * 2 = 3 samples remain.
    EXPECT_EQ(mask.pixels, DrawnPage(7, 7, Format::GRAY, 0).Fill(2, 2, 3, 3, 255).pixels);
}

TEST(ColorMasks, DilationMakesAPlusSignAndKeepsMarks)
{
    DrawnPage mask(70, 5, Format::GRAY, 3), expected = mask;
    mask.Fill(40, 2, 1, 1, 0).Fill(69, 4, 1, 1, 0);
    expected.Fill(39, 2, 3, 1, 0).Fill(40, 1, 1, 3, 0).Fill(68, 4, 2, 1, 0).Fill(69, 3, 1, 1, 0);
    EXPECT_TRUE(SamePixels(bgpMaskDilation(mask.View()), expected.View()));
}

TEST(ColorMasks, ABorderDoesNotCountPrintOrTheEdgeOfThePage)
{
    DrawnPage map(6, 4, Format::GRAY, 2);
    map.Fill(3, 0, 3, 2, 1).Fill(3, 2, 3, 1, MASK_IN).Fill(3, 3, 3, 1, MASK_OUT);
    // Mark 2 meets the right half in four rows. Two of them touch mark 1 and are shared, the
    // MASK_IN row adds only to the length, and the MASK_OUT row adds nothing.
    const ColorBorder border = bgpColorMergeAreaRatio(map.View(), 2, 1);
    EXPECT_EQ(border.nLength, 3);
    EXPECT_EQ(border.nShared, 2);
}

TEST(PrintMask, ThresholdWeighsGreenTwice)
{
    for (const Format format : {Format::RGB, Format::RGBX, Format::XRGB}) {
        DrawnPage page(100, 1, format, {90, 100, 110}), mask(100, 1);
        // (90 + 2 * 99 + 111) / 4 = 99.75 falls below 100, while a plain mean of the three would
        // be exactly 100 and hide the difference. The other pixels weigh exactly 100 and count as
        // paper.
        page.Set(99, 0, {90, 99, 111});
        bgpThreshold(page.View(), 100, mask.View(), MASK_IN);
        EXPECT_EQ(mask.pixels, DrawnPage(100, 1).Fill(99, 0, 1, 1, 0).pixels);
    }
}

TEST(PrintMask, SensitivityRisesInThreeSlopes)
{
    for (const auto &[nGiven, nDynamic] : {std::pair{20, 2}, {15, 13}, {10, 23}, {9, 28}, {5, 46}, {4, 54}, {0, 84}})
        EXPECT_EQ(DynamicSensitivityOf(nGiven), nDynamic);
}

TEST(ColorPlanes, ReductionTakesNineSamplesAcrossTheWholeWidth)
{
    const DrawnPage page = DrawnPage(2600, 12, Format::XRGB, {100, 130, 160}).AddNoise(90);
    const PageBuffer reduced = bgpScaleRGB(page.View(), {600, 600}, 150, Reduction::MEAN_OF_NINE);
    ASSERT_EQ(reduced.nWidth, 650);
    for (int y = 0; y < 3; ++y)
        for (int x = 0; x < 650; ++x) {
            int nSum = 0;
            for (int i = 0; i < 9; ++i)
                nSum += page.At(std::max(4 * x + 2 * (i % 3 - 1), 0), std::max(4 * y + 2 * (i / 3 - 1), 0)).byBlue;
            // 7282 is 65536 / 9 rounded up, so nine equal samples give back their own value: 900 *
            // 7282 >> 16 = 100. The samples lie two pixels apart, and those before the first row
            // or column are clamped to it.
            ASSERT_EQ(reduced.Row(y)[3 * x + 2], nSum * 7282 >> 16) << x << ", " << y;
        }
}

TEST(ColorPlanes, ThinPrintIsFilledFromThePaperBesideIt)
{
    const DrawnPage page = DrawnPage(9, 9, Format::RGB, {240, 160, 80}).Fill(4, 0, 1, 9, 0);
    const DrawnPage mask = DrawnPage(9, 9).Fill(4, 0, 1, 9, MASK_OUT);
    const MaskedImage source{page.View(), {50, 50}, mask.View(), {50, 50}};
    const ColorPlanes filled = bgpScaleToRGBLCC(source, 50, true), plain = bgpScaleToRGBLCC(source, 50, false);
    // 81 samples less the 9 of the print column.
    EXPECT_EQ(filled.nBackground, 72);
    EXPECT_TRUE(SamePixels(filled.map, mask.View()));
    EXPECT_TRUE(SamePixels(filled.lcc[LCC_C1], DrawnPage(9, 9, Format::GRAY, 208).View()));
    // Without the fill, the black column pulls down the lightness of the paper next to it.
    EXPECT_LT(plain.lcc[LCC_L].Row(4)[3], 140);
}
} // namespace
