// The votes of the characters for the angle by which the print is turned.
#pragma once

#include <array>

namespace orientation
{
using AOAngleVotes = std::array<int, 360>; // by whole degrees, clockwise

// An angle with more votes than the limit ends the search.
constexpr int QUICK_VOTE_LIMIT = 60;
constexpr int NO_VOTE_LIMIT = 10'000'000;

struct ChosenAngle {
    int nDegrees = -1; // where nothing was voted
    int nVotes = 0;

    bool operator==(const ChosenAngle &) const = default;
};

// The angle with the most votes, unless a rival has more together with its neighbours: the blocks of a page do not all
// see its lines at the same degree.
ChosenAngle AOPArgMaxVote(const AOAngleVotes &votes);
} // namespace orientation
