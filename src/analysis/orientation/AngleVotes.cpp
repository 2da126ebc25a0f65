/*
 * Picks one angle from the votes of all characters. A single pass over the degrees keeps a best
 * angle and a rival, comparing both their own votes and the sum over seven degrees around them;
 * the rival can then replace the best. With no votes at all the answer is -1 degrees.
 */
#include "analysis/orientation/AngleVotes.h"

#include <algorithm>
#include <cstdlib>

namespace orientation
{
namespace
{
constexpr int NEIGHBOURS = 3; // degrees to either side

struct Contender : ChosenAngle {
    int nWithNeighbours = 0;
};

Contender ContenderAt(const AOAngleVotes &votes, int nDegrees)
{
    Contender contender{{nDegrees, votes[nDegrees]}};
    for (int nOff = -NEIGHBOURS; nOff <= NEIGHBOURS; ++nOff)
        contender.nWithNeighbours += votes[(nDegrees + nOff + 360) % 360];
    return contender;
}

bool AreApart(int nFirstDegrees, int nSecondDegrees)
{
    const int nDifference = std::abs(nFirstDegrees - nSecondDegrees);
    // Measured the shorter way round: 358 and 3 are 5 degrees apart, so their neighbourhoods
    // overlap.
    return std::min(nDifference, 360 - nDifference) > 2 * NEIGHBOURS;
}
} // namespace

ChosenAngle AOPArgMaxVote(const AOAngleVotes &votes)
{
    Contender best, rival;
    int nTotal = 0;
    for (int nDegrees = 0; nDegrees < 360; ++nDegrees) {
        if (votes[nDegrees] == 0)
            continue;
        nTotal += votes[nDegrees];
        const Contender next = ContenderAt(votes, nDegrees);
        if (next.nWithNeighbours < best.nWithNeighbours)
            continue;
        if (next.nVotes > best.nVotes)
            best = next;
        else if (next.nWithNeighbours >= rival.nWithNeighbours && next.nVotes > rival.nVotes)
            rival = next;
    }
    const bool bFarAhead = best.nVotes > 0.4 * nTotal && best.nVotes > 2 * rival.nVotes;
    // A rival that wins reports at least 61 votes, which puts it over the quick limit even with
    // exactly 60.
    if (!bFarAhead && rival.nVotes >= QUICK_VOTE_LIMIT && rival.nWithNeighbours > best.nWithNeighbours &&
        AreApart(best.nDegrees, rival.nDegrees))
        return {rival.nDegrees, std::max(rival.nVotes, QUICK_VOTE_LIMIT + 1)};
    return best;
}
} // namespace orientation
