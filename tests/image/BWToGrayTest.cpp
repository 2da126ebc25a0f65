/*
 * Checks that single bits become levels of 0 and 255, plain and inverted, when lines are longer or
 * shorter than their pixels need.
 */
#include "image/BWToGray.h"

#include <gtest/gtest.h>
#include <vector>

namespace
{
using Levels = std::vector<std::uint8_t>;

Levels RowOf(const ConstPage &gray, int y)
{
    return {gray.Row(y), gray.Row(y) + gray.nWidth};
}

TEST(BWToGray8, SkipsWhatALineHasBeyondItsPixels)
{
    // Row 1 starts at byte 4: 0xA1 is 10100001 and 0x7F begins with 01, highest bit first.
    const Levels bits = {0xFF, 0xFF, 0xFF, 0xFF, 0xA1, 0x7F};
    const ConstPage bw{bits.data(), 10, 2, 4, Format::BW};
    EXPECT_EQ(RowOf(BWToGray8(bw), 1), (Levels{255, 0, 255, 0, 0, 0, 0, 255, 0, 255}));
    EXPECT_EQ(RowOf(BWToGray8Inverted(bw), 1), (Levels{0, 255, 0, 255, 255, 255, 255, 0, 255, 0}));
}

TEST(BWToGray8, PixelsThatALineHasNoBytesForAreBlack)
{
    // Ten pixels need two bytes but a line has one, so pixels 8 and 9 count as zero bits.
    const Levels bits = {0xFF, 0xFF};
    const ConstPage bw{bits.data(), 10, 2, 1, Format::BW};
    EXPECT_EQ(RowOf(BWToGray8(bw), 0), (Levels{255, 255, 255, 255, 255, 255, 255, 255, 0, 0}));
    EXPECT_EQ(RowOf(BWToGray8Inverted(bw), 1), (Levels{0, 0, 0, 0, 0, 0, 0, 0, 255, 255}));
}
} // namespace
