/*
 * Checks the arithmetic beneath the dropout: fast level tables and luminance against plain
 * divisions, and colours against their HSV ranges.
 */
#include "color/dropout/Pixels.h"

#include "color/dropout/HsvRange.h"
#include "image/PixelFormats.h"

#include <gtest/gtest.h>

using namespace dropout;

TEST(DropoutPixels, MultiplicationsAreTheDivisionsTheyStandFor)
{
    for (int nPaper = 0; nPaper < 256; ++nPaper) {
        LevelTable expected;
        BuildLevelTable(expected.data(), std::uint8_t(nPaper), 0);
        ASSERT_EQ(TableOf(BackgroundLevel(nPaper)), expected) << nPaper;
        // Red and green are kept equal, so this proves their joint weight of 9 in 10 for all
        // pairs, not how they share it.
        for (int nBlue = 0; nBlue < 256; ++nBlue)
            ASSERT_EQ(Luminance(nPaper, nPaper, nBlue), (9 * nPaper + nBlue) / 10);
    }
}

TEST(HsvRange, HasTheScalesOfTheRanges)
{
    EXPECT_EQ(RGBToHSV(0, 0, 0), (Hsv{0, 0, 0}));
    EXPECT_EQ(RGBToHSV(0, 255, 0), (Hsv{512, 255, 255}));
    // A full circle of hue is 1536. Here it is 256 * (50 - 100) / 150 = -85.3, which wraps round
    // to 1450.
    EXPECT_EQ(RGBToHSV(200, 50, 100), (Hsv{1450, 191, 199}));
    EXPECT_EQ(RGBToHSV(50, 100, 200), (Hsv{938, 191, 199}));
}

TEST(HsvRange, LiesRoundItsColor)
{
    const hsvRange red = ConvertRGBToHSVRange({200, 0, 0, 50, 255, {}});
    // The hue runs from 1420 through 0 to 115. 220, 200, 120 has a hue of 204 and falls outside,
    // 100, 0, 0 is too dark, and an even gray has too little saturation.
    EXPECT_EQ(red, (hsvRange{1420, 115, 25, 255, 136, 255}));
    EXPECT_TRUE(red.Holds(220, 120, 140));
    EXPECT_TRUE(red.Holds(220, 140, 120));
    EXPECT_FALSE(red.Holds(220, 200, 120));
    EXPECT_FALSE(red.Holds(100, 0, 0));
    EXPECT_FALSE(red.Holds(200, 200, 200));

    const hsvRange gray = ConvertRGBToHSVRange({128, 128, 128, 30, 255, {}});
    EXPECT_EQ(gray, (hsvRange{772, 763, 0, 255, 102, 153}));
    EXPECT_TRUE(gray.Holds(140, 140, 140));
    EXPECT_FALSE(gray.Holds(60, 60, 60));

    EXPECT_FALSE(ConvertRGBToHSVRange({200, 0, 0, 0, 255, {}}).Holds(200, 0, 0));
}
