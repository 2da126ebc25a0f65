/*
 * Checks that QuickHistograms counts each byte of many overlapping runs once, with one thread and
 * with several, against totals worked out from the position of the byte.
 */
#include "bilevel/SecondHistogram.h"

#include "support/RandomBytes.h"

#include <gtest/gtest.h>
#include <numeric>

namespace
{
using Bytes = std::vector<std::uint8_t>;

// The last level must stay within a byte: 240 with 16 levels ends at 255.
Bytes Levels(int nFirst, int nCount)
{
    Bytes levels(std::size_t(nCount), 0);
    std::iota(levels.begin(), levels.end(), std::uint8_t(nFirst));
    return levels;
}
} // namespace

// Runs of all lengths, up to one that fills all that is kept between the counts more than once.
TEST(SecondHistogram, CountsEveryByteOnce)
{
    const struct {
        const char *szName;
        Bytes levels;
        // Passed along with each run but left out of the expected counts, so it must not change
        // the result even where levels lie below it.
        std::uint8_t byLow;
    } CASES[] = {
        {"all common", Levels(220, 16), 220},       {"one level", {7}, 0},
        {"the highest", Levels(240, 16), 240},      {"one below and one above", Levels(99, 18), 100},
        {"dark between paper", {200, 200, 5}, 196}, {"none common", Levels(0, 100), 150},
    };
    constexpr int ROWS = 700, STEP = 7; // the runs grow by
    const int nTeam = TeamSize();
    for (const auto &c : CASES)
        for (int nThreads : {1, 5}) {
            SCOPED_TRACE(c.szName);
            SetTeamSize(nThreads);
            const Bytes bytes = RandomBytes(STEP * ROWS, 1, c.levels);
            std::uint32_t expected[2][256]{}, counts[2][256]{};
            const QuickHistograms histograms(ROWS, 2);
            ASSERT_TRUE(histograms);
            // Row y parts the bytes at 7 * y: histogram 0 gets what lies before, histogram 1 the
            // rest. At y = 0 the first run is empty.
            histograms.Count({counts[0], counts[1]}, [&](int y, const auto &count) {
                const std::uint8_t *const pFirst = bytes.data(), *const pParting = pFirst + STEP * y;
                count(0, {pFirst, pParting, c.byLow});
                count(1, {pParting, pFirst + STEP * ROWS, c.byLow});
            });
            for (int i = 0; i < STEP * ROWS; ++i) {
                const std::uint8_t byLevel = bytes[std::size_t(i)];
                // Byte 15 belongs to step 2, so it lies before the parting in rows 3 to 699, which
                // is 697 times, and after it in rows 0 to 2, which is 3 times.
                expected[0][byLevel] += std::uint32_t(ROWS - 1 - i / STEP);
                expected[1][byLevel] += std::uint32_t(i / STEP + 1);
            }
            for (int i : {0, 1})
                EXPECT_TRUE(std::equal(counts[i], counts[i] + 256, expected[i])) << i;
        }
    SetTeamSize(nTeam);
}
