// Recognises characters by templates. The outline is turned level and stretched to a square, and the depth of its four
// sides tells which templates are worth trying. Each of these is tried on the character as it stands and then upside
// down; the one that fits votes for that reading. There are templates only for characters that look different upside
// down, in Arial, Times New Roman and the magnetic digits of cheques. Other typefaces vote only as far as they resemble
// these. The depths in the rules run from 0 to 99.
#include "analysis/orientation/glyphs/GlyphMatch.h"

#include "analysis/orientation/glyphs/GlyphTemplates.h"
#include "analysis/orientation/WorkAhead.h"

namespace orientation
{
namespace
{
using Glyph = const GlyphShape &;

// One character to try. The number of holes and the test on the four sides must both agree before
// its templates, one for each typeface, are compared with the outline.
template <int TYPEFACES> struct Rule {
    int nHoles;
    AOGlyphTemplate aTemplates[TYPEFACES];
    bool (*pfnMayBe)(Glyph);
};

bool Rise(int nFirst, int nSecond, int nThird)
{
    return nFirst < nSecond && nSecond < nThird;
}

// The depth has to fall at each step from the first place to the middle one, so two equal
// neighbours already fail: 50, 40, 30, 20, 10, 0 passes, and 50, 40, 40, 20, 10, 0 does not.
bool SlopesToMiddle(const GlyphSide &side)
{
    return std::is_sorted(side.begin(), side.begin() + 6, std::greater_equal());
}

// clang-format off
// The first that matches is the character.
constexpr Rule<2> PRINT_RULES[] = {
    {0, {GlyphTemplate("NUM_2_ARIAL"), GlyphTemplate("NUM_2_TIMESNEWROMAN")},
     [](Glyph g) { return g.top.IsBump() && g.bottom.IsFlat(); }},
    {0, {GlyphTemplate("NUM_3_ARIAL"), GlyphTemplate("NUM_3_TIMESNEWROMAN")},
     [](Glyph g) { return g.top.IsBump() && g.bottom[5] < g.bottom[10]; }},
    {0, {GlyphTemplate("NUM_5_ARIAL"), GlyphTemplate("NUM_5_TIMESNEWROMAN")},
     [](Glyph g) { return g.top[5] < 10 && g.bottom[5] < g.bottom[10] && g.left[2] < 20 && g.right[8] < 20 && !CurlsLikeAnS(g); }},
    {0, {GlyphTemplate("NUM_7_ARIAL"), GlyphTemplate("NUM_7_TIMESNEWROMAN")},
     [](Glyph g) { return g.top.IsFlat() && g.left[10] < g.left[4] && Rise(g.right[1], g.right[4], g.right[9]); }},
    {0, {GlyphTemplate("ENG_C_ARIAL"), GlyphTemplate("ENG_C_TIMESNEWROMAN")},
     [](Glyph g) { return g.left.IsBump() && g.right.IsNotch() && g.top[5] < g.top[0] && g.bottom[5] < g.bottom[0]; }},
    {0, {GlyphTemplate("ENG_E_ARIAL"), GlyphTemplate("ENG_E_TIMESNEWROMAN")},
     [](Glyph g) { return g.top.IsFlat() && g.bottom.IsFlat() && g.left.IsStraight(); }},
    {0, {GlyphTemplate("ENG_F_ARIAL"), GlyphTemplate("ENG_F_TIMESNEWROMAN")},
     [](Glyph g) { return g.top.IsFlat() && g.left.IsStraight(); }},
    {0, {GlyphTemplate("ENG_G_ARIAL"), GlyphTemplate("ENG_G_TIMESNEWROMAN")},
     [](Glyph g) { return g.left.IsBump() && g.top[5] < g.top[0] && g.bottom[5] < g.bottom[0]; }},
    {0, {GlyphTemplate("ENG_J_ARIAL"), GlyphTemplate("ENG_J_TIMESNEWROMAN")},
     [](Glyph g) { return g.left[10] < g.left[5]; }},
    {0, {GlyphTemplate("ENG_K_ARIAL"), GlyphTemplate("ENG_K_TIMESNEWROMAN")},
     [](Glyph g) { return g.left.IsStraight() && g.right.IsNotch(); }},
    {0, {GlyphTemplate("ENG_L_ARIAL"), GlyphTemplate("ENG_L_TIMESNEWROMAN")},
     [](Glyph g) { return g.bottom.IsFlat() && g.left.IsStraight(); }},
    {0, {GlyphTemplate("ENG_M_ARIAL"), GlyphTemplate("ENG_M_TIMESNEWROMAN")},
     [](Glyph g) { return g.top.IsNotch() && g.left.IsStraight() && g.right.IsStraight(); }},
    {0, {GlyphTemplate("ENG_T_ARIAL"), GlyphTemplate("ENG_T_TIMESNEWROMAN")},
     [](Glyph g) { return g.top.IsFlat(); }},
    {0, {GlyphTemplate("ENG_W_ARIAL"), GlyphTemplate("ENG_W_TIMESNEWROMAN")},
     [](Glyph g) { return Rise(g.right[1], g.right[5], g.right[10]) && Rise(g.left[1], g.left[5], g.left[10]); }},
    {0, {GlyphTemplate("ENG_f_ARIAL"), GlyphTemplate("ENG_f_TIMESNEWROMAN")},
     [](Glyph g) { return g.right[0] < g.right[6]; }},
    {0, {GlyphTemplate("ENG_h_ARIAL"), GlyphTemplate("ENG_h_TIMESNEWROMAN")},
     [](Glyph g) { return g.left.IsStraight() && g.right[6] < g.right[0] && g.right[9] < g.right[0]; }},
    {0, {GlyphTemplate("ENG_k_ARIAL"), GlyphTemplate("ENG_k_TIMESNEWROMAN")},
     [](Glyph g) { return g.left.IsStraight() && g.right[5] < g.right[0] && g.right[9] < g.right[0]; }},
    {0, {GlyphTemplate("ENG_m_ARIAL"), GlyphTemplate("ENG_m_TIMESNEWROMAN")},
     [](Glyph g) { return g.left.IsStraight() && g.right.IsStraight() && g.bottom[5] < 10; }},
    {0, {GlyphTemplate("ENG_r_ARIAL"), GlyphTemplate("ENG_r_TIMESNEWROMAN")},
     [](Glyph g) { return g.right[0] < g.right[5]; }},
    {0, {GlyphTemplate("ENG_t_ARIAL"), GlyphTemplate("ENG_t_TIMESNEWROMAN")},
     [](Glyph g) { return g.bottom[0] > 50; }},
    {0, {GlyphTemplate("ENG_y_ARIAL"), GlyphTemplate("ENG_y_TIMESNEWROMAN")},
     [](Glyph g) { return Rise(g.right[1], g.right[5], g.right[10]) && g.left[0] < g.left[5]; }},
    {1, {GlyphTemplate("NUM_4_ARIAL"), GlyphTemplate("NUM_4_TIMESNEWROMAN")},
     [](Glyph g) { return SlopesToMiddle(g.top) && SlopesToMiddle(g.left); }},
    {1, {GlyphTemplate("ENG_A_ARIAL"), GlyphTemplate("ENG_A_TIMESNEWROMAN")},
     [](Glyph g) { return Rise(g.right[9], g.right[5], g.right[0]) && Rise(g.left[9], g.left[5], g.left[0]); }},
    {1, {GlyphTemplate("ENG_R_ARIAL"), GlyphTemplate("ENG_R_TIMESNEWROMAN")},
     [](Glyph g) { return g.left.IsStraight() && g.top.Most(1, 4) < 10; }},
    {1, {GlyphTemplate("ENG_a_ARIAL"), GlyphTemplate("ENG_a_TIMESNEWROMAN")},
     [](Glyph g) { return g.top[5] < 10 && g.top[10] > 50 && (g.bottom[10] < 20 || g.right[10] < 20) && g.right.Least(0, 8) > 10; }},
    {1, {GlyphTemplate("ENG_e_ARIAL"), GlyphTemplate("ENG_e_TIMESNEWROMAN")},
     [](Glyph g) { return g.top.IsBump() && g.bottom.IsBump() && g.left.IsBump() && g.bottom[0] < 80; }},
};

// The digits on cheques are so plain that one alone proves nothing. All that match are collected.
constexpr Rule<1> MAGNETIC_RULES[] = {
    {0, {GlyphTemplate("NUM_1_MICR")},
     [](Glyph g) { return g.bottom[5] < 10 && g.right[9] < g.right[0]; }},
    {0, {GlyphTemplate("NUM_2_MICR")},
     [](Glyph g) { return g.top[5] < 10 && g.bottom[5] < 10 && g.right[2] < g.right[8] && g.left[8] < g.left[2]; }},
    {0, {GlyphTemplate("NUM_3_MICR")},
     [](Glyph g) { return g.top[5] < 10 && g.bottom[5] < 10 && g.right[8] < 10; }},
    {0, {GlyphTemplate("NUM_4_MICR")},
     [](Glyph g) { return g.right[10] < g.right[0] && g.left[0] < g.left[10]; }},
    {0, {GlyphTemplate("NUM_5_MICR")},
     [](Glyph g) { return g.top[5] < 10 && g.bottom[5] < 10 && g.right[8] < g.right[2] && g.left[2] < g.left[8]; }},
    {0, {GlyphTemplate("NUM_7_MICR")},
     [](Glyph g) { return g.top[5] < 10 && g.right[1] < g.right[10] && g.left[1] < g.left[10]; }},
    {1, {GlyphTemplate("NUM_6_MICR")},
     [](Glyph g) { return g.bottom[5] < 10 && g.right[9] < g.right[3] && g.left[5] < 10; }},
    {1, {GlyphTemplate("NUM_9_MICR")},
     [](Glyph g) { return g.top[5] < 10 && g.right[5] < 10 && g.left[1] < g.left[10]; }},
    {2, {GlyphTemplate("NUM_8_MICR")},
     [](Glyph g) { return g.top[5] < 10 && g.bottom[5] < 10 && g.right[9] < g.right[0] && g.left[9] < g.left[0]; }},
};
// clang-format on

constexpr int MOST_HOLES = 2;
// These count matches, not characters: one digit that fits two rules, or one rule both ways up,
// counts twice.
constexpr int FEWEST_MAGNETIC = 4, MOST_MAGNETIC = 100;
// WorkAhead is given this number and found has as many slots, so the two must stay equal.
constexpr int CHARACTERS_AHEAD = 128;

struct Match {
    bool bHalfTurned;
    int nWeight;
};

// What a character has matched: one template of ordinary print, or any number of magnetic digits.
struct Matches {
    bool bPrint = false;
    int nCount = 0;
    // Nine rules, each tried both ways up and adding at most one match each time, make 18, so the
    // list cannot overflow. Only the first nCount entries are set.
    std::array<Match, 2 * std::size(MAGNETIC_RULES)> list;
};

// Adds a match for the first template that fits and leaves the other typeface untried, so one call
// adds at most one. The tests go from cheap to dear: the holes, the sides, and only then the way
// along the chain.
template <int TYPEFACES> bool TryRule(const Rule<TYPEFACES> &rule, int nHoles, Glyph shape, Matches &matches)
{
    if (rule.nHoles != nHoles || !rule.pfnMayBe(shape))
        return false;
    for (const AOGlyphTemplate &course : rule.aTemplates)
        if (AOContourInTemplateBand(shape.chain, course)) {
            matches.list[matches.nCount++] = {shape.bHalfTurned, course.nWeight};
            return true;
        }
    return false;
}

// Measures the character once, mirrors the result to get the reading upside down, and tries both
// against the rules. A character with too many holes, or one that MeasureGlyph refuses, comes back
// without matches and so has no vote.
Matches MatchCharacter(const AOCharacter &character, const LineTurn &turn)
{
    Matches matches;
    // The chains of these two take some 78 KB of stack, which a thread that runs this must have.
    GlyphShape upright, turned;
    if (character.nHoles > MOST_HOLES || !MeasureGlyph(character.Points(), turn, upright))
        return matches;
    HalfTurnGlyph(upright, turned);
    // The first match ends the search, and within a rule the upright form goes first. The order of
    // the rules therefore matters where their tests overlap: what passes the side test of ENG_E
    // passes that of ENG_F too, so ENG_E has to come before it.
    matches.bPrint = std::ranges::any_of(PRINT_RULES, [&](const auto &rule) {
        return TryRule(rule, character.nHoles, upright, matches) || TryRule(rule, character.nHoles, turned, matches);
    });
    // Here a match does not end the loop, so the results of TryRule are ignored. A digit that fits
    // both ways up adds weight to both readings.
    if (!matches.bPrint)
        for (const auto &rule : MAGNETIC_RULES) {
            TryRule(rule, character.nHoles, upright, matches);
            TryRule(rule, character.nHoles, turned, matches);
        }
    return matches;
}

struct MagneticVotes {
    int nMatches = 0;
    int anWeights[2] = {}; // upright, half turned

    void Collect(const Matches &matches)
    {
        // Both counts advance together, so collecting stops at exactly MOST_MAGNETIC, even in the
        // middle of a character.
        for (int i = 0; i < matches.nCount && nMatches < MOST_MAGNETIC; ++i, ++nMatches)
            anWeights[matches.list[i].bHalfTurned] += matches.list[i].nWeight;
    }
};
} // namespace

// The first angle is for print that stands upright, the second for print upside down, so
// bHalfTurned serves as the index. Direction 0 gives 0 and 180, direction 270 gives 90 and 270.
// The direction must be from 0 to 359.
std::array<int, 2> AnglesAlong(int nDirection)
{
    return {(360 - nDirection) % 360, (540 - nDirection) % 360};
}

// Ordinary print votes at once, character by character, while magnetic matches are only collected
// and weighed at the end. The votes are added to and not cleared, so what they held before the
// call counts towards the limit as well.
bool AOMatchGlyphContours(std::span<const AOCharacter> candidates, int nDirection, int nVoteLimit, AOAngleVotes &votes)
{
    const LineTurn turn(nDirection);
    const std::array<int, 2> angles = AnglesAlong(nDirection);
    std::array<Matches, CHARACTERS_AHEAD> found;
    MagneticVotes magnetic;
    bool bMatched = false;
    // Writes nothing but its own slot, so the matching of one candidate does not depend on
    // another. What they share is changed only in vote.
    const auto match = [&](int nCandidate, int nSlot) { found[nSlot] = MatchCharacter(candidates[nCandidate], turn); };
    const auto vote = [&](int, int nSlot) {
        const Matches &matches = found[nSlot];
        if (!matches.bPrint) {
            magnetic.Collect(matches);
            return false;
        }
        bMatched = true;
        // A character of ordinary print has exactly one match, since the search ended with it.
        votes[angles[matches.list[0].bHalfTurned]] += matches.list[0].nWeight;
        return std::max(votes[angles[0]], votes[angles[1]]) > nVoteLimit;
    };
    if (WorkAhead(int(candidates.size()), CHARACTERS_AHEAD, match, vote))
        return true;
    // Magnetic matches that are too few or too light are dropped whole, and the answer rests on
    // the print. The limit is held against the sum of both readings: with a limit of 100, weights
    // of 70 and 40 are let in, though neither would be enough alone.
    if (magnetic.nMatches < FEWEST_MAGNETIC || magnetic.anWeights[0] + magnetic.anWeights[1] <= nVoteLimit)
        return bMatched;
    votes[angles[0]] += magnetic.anWeights[0];
    votes[angles[1]] += magnetic.anWeights[1];
    return true;
}
} // namespace orientation
