/*
 * Checks how one angle is picked from the votes for 360 degrees, where a strong rival with better
 * neighbours may beat the leader.
 */
#include "analysis/orientation/AngleVotes.h"

#include <gtest/gtest.h>
#include <vector>

using namespace orientation;

TEST(AngleVotes, ChoosesTheBestOrARivalWithStrongerNeighbours)
{
    const struct {
        const char *szName;
        std::vector<ChosenAngle> votes;
        ChosenAngle chosen;
    } CASES[] = {
        {"nothing", {}, {-1, 0}},
        {"the most", {{10, 40}, {200, 20}}, {10, 40}},
        {"a rival at the limit passes it", {{100, 70}, {200, 60}, {201, 20}}, {200, 61}},
        {"a rival below the limit", {{100, 70}, {200, 55}, {201, 40}}, {100, 70}},
        {"a rival too near, across 0", {{2, 70}, {356, 65}, {355, 20}}, {2, 70}},
        {"far ahead of the rival", {{100, 130}, {200, 60}, {201, 40}, {202, 40}}, {100, 130}},
        {"more votes but weaker neighbours", {{0, 30}, {359, 30}, {180, 50}}, {0, 30}},
    };
    for (const auto &c : CASES) {
        // Angles not listed hold no votes. Distances go round the circle: 2 and 356 are only 6
        // degrees apart, too near to be rivals.
        AOAngleVotes votes{};
        for (const ChosenAngle &vote : c.votes)
            votes[vote.nDegrees] = vote.nVotes;
        EXPECT_EQ(AOPArgMaxVote(votes), c.chosen) << c.szName;
    }
}
