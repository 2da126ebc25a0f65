/*
 * Checks the functions that make and clean byte maps of 0 and 255. The two neighbour filters are
 * compared with a plain version on random maps of awkward sizes, with one and with four threads.
 * The threshold and the cleaning of a rectangle are checked against tables of small cases, and
 * empty pages and unsupported fill values are passed as well.
 */
#include "image/maps/ByteMaps.h"

#include "base/Threads.h"
#include "Quillmarch.h"
#include "support/RandomBytes.h"

#include <gtest/gtest.h>

namespace
{
using Bytes = std::vector<std::uint8_t>;

Bytes SpreadPlainly(const Bytes &map, int nWidth, int nHeight, int nOld, int nNew)
{
    // Reads from the map and writes to a copy, so a pixel that has just changed doesn't pass its
    // value on. Values other than nOld are left alone, and neighbours beyond the edge are skipped.
    Bytes result = map;
    for (int y = 0; y < nHeight; ++y)
        for (int x = 0; x < nWidth; ++x)
            for (int j = std::max(y - 1, 0); j <= std::min(y + 1, nHeight - 1); ++j)
                for (int i = std::max(x - 1, 0); i <= std::min(x + 1, nWidth - 1); ++i)
                    if (map[std::size_t(y) * nWidth + x] == nOld && map[std::size_t(j) * nWidth + i] == nNew)
                        result[std::size_t(y) * nWidth + x] = std::uint8_t(nNew);
    return result;
}
} // namespace

TEST(ByteMaps, GrowAndShrinkByTheEightNeighbours)
{
    constexpr struct {
        int nWidth, nHeight;
    } MAPS[] = {{1, 1}, {1, 7}, {7, 1}, {2, 2}, {37, 21}, {130, 40}};
    for (const auto &c : MAPS) {
        SCOPED_TRACE(testing::Message() << c.nWidth << "x" << c.nHeight);
        const std::size_t nSize = std::size_t(c.nWidth) * c.nHeight;
        // One list is mostly 0 and the other mostly 255, so that both directions have something to
        // change. The values 128, 254 and 1 are neither and must come through unchanged.
        for (const Bytes &values : {Bytes{0, 0, 0, 0, 0, 0, 0, 0, 128, 255}, Bytes{255, 255, 255, 255, 254, 1, 0}}) {
            const Bytes map = RandomBytes(nSize, 1, values);
            const Bytes grown = SpreadPlainly(map, c.nWidth, c.nHeight, 0, 255);
            const Bytes shrunk = SpreadPlainly(map, c.nWidth, c.nHeight, 255, 0);
            for (int nThreads : {1, 4}) {
                SetTeamSize(nThreads);
                const auto filtered = [&](auto pfnFilter, std::uint32_t unFill) {
                    // The 9 is in neither list, so a pixel the filter forgets to write can't
                    // match.
                    Bytes result(nSize, 9);
                    EXPECT_EQ(pfnFilter(PackedView(map.data(), c.nWidth, c.nHeight),
                                        PackedView(result.data(), c.nWidth, c.nHeight), unFill),
                              0);
                    return result;
                };
                // The two filters read the fill value in opposite ways: 255 grows the marked area
                // in the first and shrinks it in the second.
                EXPECT_EQ(filtered(ByteMapNeighbourFilter, 255), grown);
                EXPECT_EQ(filtered(ByteMapNeighbourFilter, 0), shrunk);
                EXPECT_EQ(filtered(ByteMapNeighbourFilter2, 0), grown);
                EXPECT_EQ(filtered(ByteMapNeighbourFilter2, 255), shrunk);
            }
        }
    }
}

TEST(ByteMaps, FillTheDestinationAlsoBeyondTheMapAndForAWrongValue)
{
    // The destination has one row more than the map, and the seventh byte lies behind it to catch
    // writes past the end. The map holds no 255, so its four pixels stay 0 and only the extra row
    // takes the fill value.
    const Bytes map(4, 0);
    Bytes result(7, 1);
    EXPECT_EQ(ByteMapNeighbourFilter(PackedView(map.data(), 2, 2), PackedView(result.data(), 2, 3), 255), 0);
    EXPECT_EQ(result, (Bytes{0, 0, 0, 0, 255, 255, 1}));
    // A value other than 0 and 255 is refused, yet the destination is filled with its low byte
    // first: 7 for 7, 0 for 0x100. Callers can't count on the old content after an error.
    for (auto pfnFilter : {ByteMapNeighbourFilter, ByteMapNeighbourFilter2}) {
        EXPECT_EQ(pfnFilter(PackedView(map.data(), 2, 2), PackedView(result.data(), 2, 3), 7), ERR_NOTSUPPORT);
        EXPECT_EQ(result, (Bytes{7, 7, 7, 7, 7, 7, 1}));
        EXPECT_EQ(pfnFilter(PackedView(map.data(), 2, 2), PackedView(result.data(), 2, 3), 0x100), ERR_NOTSUPPORT);
        EXPECT_EQ(result, (Bytes{0, 0, 0, 0, 0, 0, 1}));
    }
}

TEST(ByteMaps, ThresholdGivesTheMapAndTheRatio)
{
    // The ratio is unmarked to marked pixels. Two of the six lie below 100, so marking the dark
    // ones gives 4 / 2 and marking the others 2 / 4. Without marked pixels the ratio is 1, which
    // also holds for an empty page.
    const struct {
        int nThreshold, bMarkDark;
        Bytes map;
        double dRatio;
    } CASES[] = {
        {100, 1, {255, 255, 0, 0, 0, 0}, 2.0},
        {100, 0, {0, 0, 255, 255, 255, 255}, 0.5},
        {0, 1, {0, 0, 0, 0, 0, 0}, 1.0},
        {256, 1, {255, 255, 255, 255, 255, 255}, 0.0},
    };
    const Bytes gray = {0, 99, 100, 101, 200, 255};
    for (const auto &c : CASES) {
        Bytes map(6, 7);
        EXPECT_EQ(
            ThresholdToByteMap(PackedView(gray.data(), 3, 2), PackedView(map.data(), 3, 2), c.nThreshold, c.bMarkDark),
            c.dRatio);
        EXPECT_EQ(map, c.map);
    }
    EXPECT_EQ(ThresholdToByteMap({}, {}, 100, true), 1.0);
}

// A rectangle of 10 x 10 at (1, 1) in a map of 12 x 12.
TEST(ByteMaps, CleanARectangleByItsContent)
{
    // Up to 3 % zeros are wiped out with 255, and the mode changes from 0 to 1 if there were any.
    // Above that the whole rectangle becomes 0 and counts as cleared. The 77s don't enter the
    // share: 2 of 60 is 3.3 %, too much, although it is only 2 % of the rectangle. Mode 8 fills
    // with 128 whatever the content.
    constexpr struct {
        int nZeros, nOthers;
        std::int32_t lMode, lModeAfter, lCleared;
        std::uint8_t byFill;
    } CASES[] = {
        {0, 0, 0, 0, 0, 255},   // nothing to clean
        {3, 0, 0, 1, 0, 255},   // 3 %
        {4, 0, 0, 0, 1, 0},     // more
        {2, 40, 0, 0, 1, 0},    // 2 of 60 that count
        {0, 100, 0, 0, 1, 0},   // no marked pixel
        {50, 20, 8, 8, 0, 128}, // asked for
    };
    for (const auto &c : CASES) {
        // The 33 around the rectangle is expected back unchanged, so a write outside the region
        // shows.
        Bytes map(12 * 12, 33), expected = map;
        for (int i = 0; i < 100; ++i) {
            const std::size_t nPixel = std::size_t(i / 10 + 1) * 12 + std::size_t(i % 10 + 1);
            map[nPixel] = i < c.nZeros ? 0 : i < c.nZeros + c.nOthers ? 77 : 255;
            expected[nPixel] = c.byFill;
        }
        std::int32_t lCleared = -1, lMode = c.lMode;
        CleanByteMapRect(PackedView(map.data(), 12, 12).Region(1, 1, 10, 10), &lCleared, &lMode);
        EXPECT_EQ(map, expected);
        EXPECT_EQ(lCleared, c.lCleared);
        EXPECT_EQ(lMode, c.lModeAfter);
    }
    std::int32_t lCleared = -1, lMode = 0;
    // An empty rectangle counts as cleared.
    CleanByteMapRect({}, &lCleared, &lMode);
    EXPECT_EQ(lCleared, 1);
}
