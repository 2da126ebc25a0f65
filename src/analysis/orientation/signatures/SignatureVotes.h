// Recognises characters of East Asian scripts, Latin letters and digits by their signatures, and lets them vote.
#pragma once

#include "analysis/orientation/AngleVotes.h"
#include "analysis/orientation/signatures/SignatureModels.h"

namespace orientation
{
// What one set of models has recognised on a page.
struct AOVoteTable {
    std::array<int, 20> angles = {};
    std::size_t nCount = 0;
    std::size_t nVoted = 0; // so many of them are among the votes

    bool IsFull() const { return nCount == angles.size(); }
};

using AOVoteTables = std::array<AOVoteTable, MODEL_SETS>;

// Without a vote limit every character that is recognised votes. With one it is noted in its set's table, and the first
// character that meets a full table is the last of its block.
void AOContourFeatures(std::span<const AOCharacter> characters, int nDirection, int nVoteLimit, AOVoteTables &tables,
                       AOAngleVotes &votes);

// Lets what is new in the tables vote. Where the other sets have found angles, Latin letters can only confirm these:
// strokes of other scripts easily pass for them.
void AOContourVote(AOVoteTables &tables, AOAngleVotes &votes);
} // namespace orientation
