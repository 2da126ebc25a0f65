/*
 * Compares two steps on the map of cells, Connect2 and BackgroundSeparation, with their
 * counterparts in the namespace reference. Both versions get equal copies of the same input, and
 * the maps they leave must be equal. Small maps are tried in all patterns, larger maps and whole
 * pages with random contents.
 */
#include "bilevel/regions/PlainRegionThreshold.h"
#include "support/RandomBytes.h"

#include <gtest/gtest.h>
#include <random>

namespace
{
using reference::Bytes;

// The map as both versions leave it.
void ExpectSameConnections(Bytes map, int nWidth, int nHeight)
{
    // The reference works in place, while the other needs a second block as large as the map.
    Bytes expected = map, scratch(map.size());
    reference::Connect2(expected.data(), nWidth, nHeight);
    Connect2(map.data(), scratch.data(), nWidth, nHeight);
    EXPECT_EQ(map, expected);
}
} // namespace

// Every cell of three by three, bright or not, in the middle of a map and right beside its frame.
TEST(RegionCells, ConnectsEveryNeighbourhood)
{
    for (int nWidth : {3, 5})
        for (int i = 0; i < 512; ++i) {
            // The nine bits of i choose the cells that are not bright. Bit 5 in a map 5 wide is
            // row 2, column 3, index 13, and gets 40 + 5 = 45. The different values show which
            // neighbour was taken.
            SCOPED_TRACE(i);
            Bytes map(std::size_t(nWidth * nWidth), CELL_BRIGHT);
            for (int n = 0; n < 9; ++n)
                if (i >> n & 1)
                    map[std::size_t((nWidth / 2 - 1 + n / 3) * nWidth + nWidth / 2 - 1 + n % 3)] = std::uint8_t(40 + n);
            ExpectSameConnections(map, nWidth, nWidth);
        }
}

TEST(RegionCells, ConnectsMapsOfAnySize)
{
    for (int nWidth : {1, 2, 3, 4, 17, 70, 135})
        for (int nHeight : {2, 3, 4, 31})
            ExpectSameConnections(
                RandomBytes(std::size_t(nWidth * nHeight), unsigned(nWidth), {255, 255, 255, 128, 254, 40, 40, 90}),
                nWidth, nHeight);
}

TEST(RegionCells, SeparatesPrintFromTheBacking)
{
    std::mt19937 random(1);
    const auto upTo = [&](int n) { return int(random() % unsigned(n + 1)); };
    for (int i = 0; i < 400; ++i) {
        // Values in braces are evaluated from left to right, so the random numbers reach the same
        // fields with any compiler.
        reference::Page page{20 + upTo(60), 20 + upTo(60), 1 + upTo(2), 4 + upTo(4)};
        page.thumbnail = RandomBytes(page.thumbnail.size(), unsigned(i), {20, 45, 50, 56, 70, 100, 128, 200, 230});
        Bytes cells = RandomBytes(std::size_t((2 * page.ver + 1) * page.hor), unsigned(i), {128, 128, 50, 70, 220});
        PageStudy steps{page.W, page.H, page.k, page.m};
        // Each version gets its own copy, because BackgroundSeparation changes the cells.
        steps.thumbnail = reference::Copy(page.thumbnail);
        steps.cells = reference::Copy(cells);
        steps.byBacking = std::uint8_t(upTo(1) ? 60 : upTo(255));
        steps.byBlack = std::uint8_t(upTo(200));
        steps.context.nSensitivity = upTo(130);
        steps.context.nSensitivityHalf = steps.context.nSensitivity / 2;
        int nLevel = upTo(60);
        for (int n = 0; n < PAPER_PEAKS; ++n) { // in rising order; few end above 255
            steps.context.peak[n] = nLevel = std::min(nLevel + upTo(60), 256);
            steps.context.valley[n] = nLevel = std::min(nLevel + upTo(60), 256);
        }
        steps.context.valley[8] = upTo(256);
        steps.context.valley[9] = upTo(3) ? upTo(200) : 128;

        // Runs first because it reads its settings out of steps, which the second call is free to
        // change.
        reference::BackgroundSeparation(page, cells.data(), steps.context, steps.byBacking, steps.byBlack);
        BackgroundSeparation(steps);
        ASSERT_TRUE(std::equal(cells.begin(), cells.end(), steps.cells.get())) << i;
    }
}
