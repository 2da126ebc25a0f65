/*
 * Checks the conversions to gray and to bits, with and without reduction, on tiny pages whose
 * results can be worked out by hand, pixel by pixel.
 */
#include "analysis/blank/Converters.h"

#include "support/Pages.h"

#include <gtest/gtest.h>
#include <numeric>

namespace
{
using namespace blank;
using Levels = std::vector<std::uint8_t>;

Levels LevelsOf(const PageBuffer &gray)
{
    return {gray.pPixels, gray.pPixels + gray.Extent()};
}

TEST(BlankConverters, WeighTheColoursOfEveryLayout)
{
    const Colour colours[] = {{255, 0, 0}, {0, 255, 0}, {0, 0, 255},     {100, 150, 200},
                              1,           255,         {128, 129, 130}, {128, 128, 130}};
    for (const Format format : {Format::RGB, Format::RGBX, Format::XRGB}) {
        DrawnPage page(8, 1, format);
        for (int x = 0; x < 8; ++x)
            page.Set(x, 0, colours[x]);
        EXPECT_EQ(LevelsOf(RGBToGray8(page.View())), (Levels{76, 149, 29, 140, 1, 255, 128, 128}));
        EXPECT_EQ(LevelsOf(ColorReduceToGray(page.View(), 1)), LevelsOf(RGBToGray8(page.View())));
        // These bits do not follow the gray levels: the last two colours both weigh 128, but only
        // the one with a plain mean of 129 gives 1.
        EXPECT_EQ(LevelsOf(RGBToBitMatrix(page.View())), (Levels{0, 0, 0, 1, 0, 1, 1, 0}));
    }
}

TEST(BlankConverters, GrayAndColourAreSampledFromTheEndOfThePage)
{
    DrawnPage page(7, 5);
    std::iota(page.pixels.begin(), page.pixels.end(), 0);
    // Steps of 2 back from the last pixel, 34, meet columns 6, 4 and 2 of rows 4 and 2.
    EXPECT_EQ(LevelsOf(ColorReduceToGray(page.As(Format::RGB).View(), 2)), (Levels{16, 18, 20, 30, 32, 34}));
    EXPECT_EQ(LevelsOf(GrayReduce(page.Padded(3).View(), 2)), (Levels{18, 18, 20, 30, 32, 34}));
    EXPECT_EQ(LevelsOf(GrayReduce(page.View(), 5)), Levels{34});
}

TEST(BlankConverters, BlackAndWhiteIsSampledFromTheStartOverWholeBytes)
{
    const Levels bits = {0x8D, 0xFF, 0x00, 0x00};
    // Of 13 pixels only the first whole byte counts: 0x8D gives bits 0, 2, 4 and 6, and the 0xFF
    // after it is not sampled.
    EXPECT_EQ(LevelsOf(BWReduceToGray8({bits.data(), 13, 2, 2, Format::BW}, 2)), (Levels{255, 0, 255, 0}));
}
} // namespace
