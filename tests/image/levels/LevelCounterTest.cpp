/*
 * Counts prefixes and suffixes of one random buffer in two counters at once, with a team of one
 * and of five, and compares the summed histograms with totals worked out per byte.
 */
#include "image/levels/LevelCounter.h"

#include "support/RandomBytes.h"

#include <gtest/gtest.h>

TEST(LevelCounter, CountsEveryByteOnce)
{
    constexpr int ROWS = 300, STEP = 7; // the runs grow by
    const std::vector<std::uint8_t> bytes = RandomBytes(STEP * ROWS, 1);
    std::uint32_t expected[2][256]{};
    for (int i = 0; i < STEP * ROWS; ++i) {
        // Row y gives the first counter the bytes before STEP * y and the second the rest, so byte
        // 7 is counted in rows 2 to 299 by the first (298 times) and in rows 0 and 1 by the
        // second.
        expected[0][bytes[std::size_t(i)]] += std::uint32_t(ROWS - 1 - i / STEP);
        expected[1][bytes[std::size_t(i)]] += std::uint32_t(i / STEP + 1);
    }
    const int nTeam = TeamSize();
    for (int nThreads : {1, 5}) {
        SetTeamSize(nThreads);
        std::uint32_t counts[2][256]{};
        CountRows(ROWS, {counts[0], counts[1]}, [&](int y, LevelCounter *pCounters) {
            pCounters[0].Count(bytes.data(), bytes.data() + STEP * y);
            pCounters[1].Count(bytes.data() + STEP * y, bytes.data() + STEP * ROWS);
        });
        for (int i : {0, 1})
            EXPECT_TRUE(std::equal(counts[i], counts[i] + 256, expected[i])) << i;
    }
    SetTeamSize(nTeam);
}
