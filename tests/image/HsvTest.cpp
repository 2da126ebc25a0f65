/*
 * Pins the conversion from RGB to whole-number HSV, with hue in degrees and the rest in percent,
 * by sample colours and then by integer formulas over a wide range of reds.
 */
#include "image/Hsv.h"

#include <gtest/gtest.h>

TEST(PercentHsv, KnowsTheSixSectors)
{
    // For 200, 100, 50 the hue is 60 * 50 / 150 = 20, the saturation 100 * 150 / 200 = 75 and the
    // value 100 * 200 / 255 = 78.
    constexpr struct {
        int nRed, nGreen, nBlue;
        Hsv hsv;
    } COLORS[] = {
        {0, 0, 0, {0, 0, 0}},          {128, 128, 128, {0, 0, 50}},   {255, 0, 0, {0, 100, 100}},
        {255, 0, 1, {360, 100, 100}},  {200, 100, 50, {20, 75, 78}},  {255, 255, 0, {60, 100, 100}},
        {100, 200, 50, {100, 75, 78}}, {50, 200, 101, {140, 75, 78}}, {0, 254, 254, {180, 100, 99}},
        {50, 101, 200, {220, 75, 78}}, {101, 50, 200, {260, 75, 78}}, {200, 50, 101, {340, 75, 78}},
    };
    for (const auto &c : COLORS)
        EXPECT_EQ(PercentHsv(c.nRed, c.nGreen, c.nBlue), c.hsv) << c.nRed << ' ' << c.nGreen << ' ' << c.nBlue;
}

TEST(PercentHsv, HasTheQuotientsOfIntegers)
{
    for (int nMax = 1; nMax < 256; ++nMax)
        for (int n = 0; n < nMax; ++n) {
            // The quotient is cut before it is subtracted, so a trace of blue gives 360, while
            // pure red gives 0.
            ASSERT_EQ(PercentHsv(nMax, 0, n).nHue, n ? 360 - 60 * n / nMax : 0);
            ASSERT_EQ(PercentHsv(nMax, n, n), (Hsv{0, 100 * (nMax - n) / nMax, 100 * nMax / 255}));
        }
}
