/*
 * Checks that ForRows hands out each row exactly once for various team sizes, and that the
 * processors are not counted anew at every start.
 */
#include "base/Threads.h"

#include "platform/ThreadTeam.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <vector>

namespace
{
class Threads : public testing::Test
{
    // The team size outlives a test, so the one found at construction is put back.
    void TearDown() override { SetTeamSize(m_nTeamSize); }
    const int m_nTeamSize = TeamSize();
};
} // namespace

TEST_F(Threads, TakeEveryRowOnce)
{
    for (int nTeam : {-1, 1, 3, 8})
        for (int nRows : {-1, 0, 1, 2, 7, 100}) {
            SCOPED_TRACE(testing::Message() << nRows << " rows, " << nTeam << " threads");
            SetTeamSize(nTeam);
            std::vector<int> taken(100, 0);
            ForRows(nRows, [&](int y) { ++taken[std::size_t(y)]; });
            // Seven rows must leave 7 ones and 93 zeros; a negative count takes none.
            EXPECT_EQ(std::count(taken.begin(), taken.end(), 1), std::max(nRows, 0));
            EXPECT_EQ(std::count(taken.begin(), taken.end(), 0), 100 - std::max(nRows, 0));
        }
}

TEST_F(Threads, AreCountedOnce)
{
    qmOMPSetNumThreads();
    SetTeamSize(3);
    qmOMPSetNumThreads(); // at a second start: only a single processor is counted again
    EXPECT_EQ(TeamSize(), platform::ProcessorCount() > 1 ? 3 : 1);
}
