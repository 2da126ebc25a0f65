// Both families are four bars with three gaps between two light runs. Each decoder tries these nine runs at every
// place of the list. All lengths are rows of the working resolution.
#include "marks/patch/Runs.h"
#include "marks/patch/Types.h"

#include <bit>
#include <cstdlib>

namespace pcr
{
namespace
{
constexpr int PATTERN_RUNS = 2 * BARS + 1;
constexpr int LAST_BAR = BARS - 1;
constexpr int QUIET = 10; // the shortest light run before and after the bars

struct Pattern {
    const int *pRuns;

    int Bar(int n) const { return pRuns[1 + 2 * n]; }
    int GapAfter(int n) const { return -pRuns[2 + 2 * n]; }
    int Pitch(int n) const { return Bar(n) + GapAfter(n); }
    int Pitches() const { return Pitch(0) + Pitch(1) + Pitch(2); }
    bool StandsFree() const { return pRuns[0] <= -QUIET && GapAfter(LAST_BAR) >= QUIET; }
};

// Of a bar and its gap one is a unit long and the other two; the first pair gives the unit.
std::optional<int> OneTwoCode(const Pattern &pattern)
{
    constexpr int NARROW_MAX = 15, PITCH_TOLERANCE = 6, TOLERANCE = 12;
    const int nNarrow = std::min(pattern.Bar(0), pattern.GapAfter(0)), nWide = pattern.Pitch(0) - nNarrow;
    if (nNarrow < QUIET || nNarrow > NARROW_MAX || nWide < 2 * QUIET || std::abs(nWide - 2 * nNarrow) > TOLERANCE)
        return std::nullopt;
    const int nUnit = (pattern.Pitch(0) + 2) / 3, nMeanPitch = (pattern.Pitches() + 1) / 3;
    const auto offBy = [=](int nLength, int nUnits) { return std::abs(nLength - nUnits * nUnit); };

    int nCode = 0;
    for (int n = 0; n < LAST_BAR; ++n) {
        const int nBar = pattern.Bar(n), nGap = pattern.GapAfter(n);
        if (n > 0 && (offBy(std::min(nBar, nGap), 1) > TOLERANCE || offBy(std::max(nBar, nGap), 2) > TOLERANCE))
            return std::nullopt;
        if (std::abs(pattern.Pitch(n) - nMeanPitch) > PITCH_TOLERANCE)
            return std::nullopt;
        nCode |= nBar > nGap ? BitOfBar(n) : 0;
    }
    const int nOffThin = offBy(pattern.Bar(LAST_BAR), 1), nOffThick = offBy(pattern.Bar(LAST_BAR), 2);
    if (std::min(nOffThin, nOffThick) > TOLERANCE)
        return std::nullopt;
    return nCode | (nOffThick <= nOffThin ? BitOfBar(LAST_BAR) : 0);
}

struct Lengths {
    int nFrom, nBelow;

    bool Contain(int nLength) const { return nLength >= nFrom && nLength < nBelow; }
};

// Two bars are wide and two narrow, so the first three tell what the last must be.
std::optional<int> KodakCode(const Pattern &pattern)
{
    constexpr Lengths WIDE = {32, 48}, NARROW = {13, 20}, GAP = {10, 19};
    constexpr int WIDER_THAN_GAP = 20, LENGTH = 160, LENGTH_TOLERANCE = 13;
    int nCode = 0;
    for (int n = 0; n < LAST_BAR; ++n) {
        const bool bWide = pattern.Bar(n) - pattern.GapAfter(n) >= WIDER_THAN_GAP;
        if (!(bWide ? WIDE : NARROW).Contain(pattern.Bar(n)) || !GAP.Contain(pattern.GapAfter(n)))
            return std::nullopt;
        nCode |= bWide ? BitOfBar(n) : 0;
    }
    const int nWide = std::popcount(unsigned(nCode)), nLast = pattern.Bar(LAST_BAR);
    if (nWide < 1 || nWide > 2 || !(nWide == 1 ? WIDE : NARROW).Contain(nLast) ||
        std::abs(pattern.Pitches() + nLast - LENGTH) > LENGTH_TOLERANCE)
        return std::nullopt;
    return KODAK | nCode | (nWide == 1 ? BitOfBar(LAST_BAR) : 0);
}

int FirstCode(const RunList &runs, std::optional<int> (*pfnDecode)(const Pattern &), const LogPlace &decoder)
{
    std::optional<int> code;
    for (int i = 0; i < PROJECTION_LENGTH - PATTERN_RUNS && runs[i + 1] != 0 && !code; ++i)
        if (const Pattern pattern{&runs[i]}; pattern.StandsFree())
            code = pfnDecode(pattern);
    QM_LOG_FROM(LOG_VALUES, decoder, "Patch Code Type: 0x%02X\n", code.value_or(0));
    return code.value_or(0);
}
} // namespace

int pcrCheckPatchCode(const RunList &runs)
{
    return FirstCode(runs, OneTwoCode, LOG_HERE);
}

int pcrCheckKodakPatchCode(const RunList &runs)
{
    return FirstCode(runs, KodakCode, LOG_HERE);
}
} // namespace pcr
