/*
 * Runs each character of a block against the five model sets and turns the angles found into
 * votes. Recognition only fills a slot of its own, while tables and votes are changed in the
 * counting step. Under the quick limit the angles are first gathered in the tables, and
 * AOContourVote later turns them into votes; otherwise they vote at once.
 */
#include "analysis/orientation/signatures/SignatureVotes.h"

#include "analysis/orientation/signatures/SignatureMatch.h"
#include "analysis/orientation/WorkAhead.h"

#include <utility>

namespace orientation
{
namespace
{
constexpr int WEIGHT = 15; // of every character's vote
constexpr std::size_t MOST_STRONG_ANGLES = 16;
constexpr int CHARACTERS_AHEAD = 128;

using AnglesBySet = std::array<std::optional<int>, MODEL_SETS>;

bool HasSignature(const AOCharacter &character)
{
    return character.pOutline->count >= FEWEST_SIGNATURE_POINTS;
}

// The first set that has models for the character and no room for another result, or MODEL_SETS.
int FirstFullSet(const AOCharacter &character, const AOVoteTables &tables)
{
    // A character with too short an outline skips the loop, so it never counts as meeting a full
    // table.
    for (int nSet = 0; nSet < MODEL_SETS && HasSignature(character); ++nSet)
        if (tables[nSet].IsFull() && !ModelsOf(nSet, character.nHoles).empty())
            return nSet;
    return MODEL_SETS;
}

AnglesBySet Recognise(const AOCharacter &character, int nDirection)
{
    AnglesBySet angles;
    if (HasSignature(character)) {
        const DescribedContour described(character.Points());
        // One description serves all the sets. A set without models for this number of holes
        // accepts nothing and leaves its angle empty. Latin is not written in columns, so its lean
        // is measured against the line alone.
        for (int nSet = 0; nSet < MODEL_SETS; ++nSet)
            angles[nSet] = AngleByModels(described, ModelsOf(nSet, character.nHoles), {nDirection, nSet != SET_LATIN});
    }
    return angles;
}

// True when it has met a full table, or filled one.
bool Note(const AOCharacter &character, const AnglesBySet &angles, AOVoteTables &tables)
{
    // Sets before the full one still get their angle; the full one and those after it get nothing
    // from this character.
    const int nFullSet = FirstFullSet(character, tables);
    for (int nSet = 0; nSet < nFullSet; ++nSet) {
        if (!angles[nSet])
            continue;
        AOVoteTable &table = tables[nSet];
        table.angles[table.nCount++] = *angles[nSet];
        if (table.IsFull())
            return true;
    }
    return nFullSet < MODEL_SETS;
}

std::span<const int> TakeNewAngles(AOVoteTable &table)
{
    // The exchange marks all entries as voted and yields the old mark. With 7 angles of which 4
    // have voted, entries 4 to 6 are returned, and a second call returns none.
    return std::span(table.angles).first(table.nCount).subspan(std::exchange(table.nVoted, table.nCount));
}
} // namespace

void AOContourFeatures(std::span<const AOCharacter> characters, int nDirection, int nVoteLimit, AOVoteTables &tables,
                       AOAngleVotes &votes)
{
    // The first character that meets a full table is the last of the block, so those after it are not recognised at
    // all.
    const auto last = std::ranges::find_if(
        characters, [&](const AOCharacter &character) { return FirstFullSet(character, tables) < MODEL_SETS; });
    // The character that meets the full table is included, as it may still add to the sets before
    // that one.
    const int nCharacters = int(last - characters.begin()) + (last != characters.end());

    std::array<AnglesBySet, CHARACTERS_AHEAD> found;
    const auto recognise = [&](int nItem, int nSlot) { found[nSlot] = Recognise(characters[nItem], nDirection); };
    const auto count = [&](int nItem, int nSlot) {
        if (nVoteLimit == QUICK_VOTE_LIMIT)
            return Note(characters[nItem], found[nSlot], tables);
        for (const std::optional<int> &angle : found[nSlot])
            if (angle)
                votes[*angle] += WEIGHT;
        return false;
    };
    WorkAhead(nCharacters, CHARACTERS_AHEAD, recognise, count);
}

void AOContourVote(AOVoteTables &tables, AOAngleVotes &votes)
{
    std::array<bool, 360> isStrong{};
    std::size_t nStrong = 0;
    // These sets must come before Latin, which is held against the strong angles they leave. The
    // votes may hold earlier ones, but an angle becomes strong only if it gets a vote in this
    // loop.
    for (const ModelSet set : {SET_CHINESE, SET_KANA, SET_KOREAN, SET_DIGITS})
        for (const int nAngle : TakeNewAngles(tables[set])) {
            votes[nAngle] += WEIGHT;
            if (votes[nAngle] > QUICK_VOTE_LIMIT && !isStrong[nAngle] && nStrong < MOST_STRONG_ANGLES) {
                isStrong[nAngle] = true;
                ++nStrong;
            }
        }
    for (const int nAngle : TakeNewAngles(tables[SET_LATIN]))
        if (nStrong == 0 || isStrong[nAngle])
            votes[nAngle] += WEIGHT;
}
} // namespace orientation
