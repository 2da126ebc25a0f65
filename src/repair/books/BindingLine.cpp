// The binding is where the page is darkest. 128 columns and 128 rows are probed, each for one point: the end of its
// longest darkening run in one direction or the other, or its darkest pixel. Every line through two points of a
// direction is tried, and the one that passes within three pixels of the most points wins.
// Eight points are enough, so nearly every page has a binding: a rule, a margin, or on blank paper the first column
// that is probed. That does little harm, since the line only parts the paper into areas and gives the direction of the
// fill.
#include "base/List.h"
#include "image/Geometry.h"
#include "repair/books/Steps.h"

#include <cmath>

namespace books
{
namespace
{
constexpr int PROBES = 128;
constexpr int MARGIN = 8; // at both ends of a probe
constexpr int ABSENT = -1;

// A column of the image, or for a vertical binding a row.
struct Probe {
    Probe(const ConstPage &gray, bool bVertical, int i)
        : nAlong(int(std::int64_t(i) * LengthAlong(gray, bVertical) / PROBES)), nLength(LengthAcross(gray, bVertical)),
          m_pFirst(bVertical ? gray.Row(nAlong) : gray.pPixels + nAlong), m_nStep(bVertical ? 1 : gray.nBytesPerLine)
    {
    }
    int operator[](int n) const { return m_pFirst[n * m_nStep]; }

    const int nAlong, nLength;

  private:
    const std::uint8_t *const m_pFirst;
    const std::ptrdiff_t m_nStep;
};

// The dark end of the first longest run, forwards with a step of 1 and backwards with -1.
int EndOfLongestDarkening(const Probe &probe, int nStep)
{
    int nEnd = ABSENT, nRun = 0, nLongest = 0;
    for (int i = MARGIN, n = nStep > 0 ? MARGIN : probe.nLength - MARGIN; i < probe.nLength - MARGIN; ++i, n += nStep) {
        nRun = probe[n] < probe[n - nStep] ? nRun + 1 : 0;
        if (nRun > nLongest) {
            nLongest = nRun;
            nEnd = n;
        }
    }
    return nEnd;
}

// Pure black is left out: it is what a cropped page is filled with.
int Darkest(const Probe &probe)
{
    int nDarkest = ABSENT, nLevel = 256;
    for (int n = MARGIN; n < probe.nLength - MARGIN; ++n)
        if (probe[n] != 0 && probe[n] < nLevel) {
            nLevel = probe[n];
            nDarkest = n;
        }
    return nDarkest;
}

struct Sample {
    SCPoint point;
    int nClass = 0; // lines are drawn through samples of one class
};

struct Vote {
    BSCBindingLine line = {};
    int nSupport = 0;
};

std::optional<BSCBindingLine> LineCrossing(const ConstPage &gray, bool bVertical, SCPoint first, SCPoint second)
{
    if (std::min({first.x, first.y, second.x, second.y}) == ABSENT ||
        (bVertical ? first.y == second.y : first.x == second.x))
        return std::nullopt;
    LineEquation equation;
    LineThroughPoints(first.x, first.y, second.x, second.y, &equation);
    const BSCBindingLine line = {equation.a, equation.b, equation.c, bVertical};
    for (const int nEnd : {0, LengthAlong(gray, bVertical) - 1})
        if (line.Across(nEnd) < 0 || line.Across(nEnd) >= LengthAcross(gray, bVertical))
            return std::nullopt;
    return line;
}

// Of equal lines the one through the nearest samples stays. Absent samples lie just outside the image, and do count.
Vote BestLine(const ConstPage &gray, bool bVertical, std::span<const Sample> samples)
{
    Vote best;
    for (std::size_t nGap = 1; nGap < samples.size(); ++nGap)
        for (std::size_t i = 0; i + nGap < samples.size(); ++i) {
            const Sample &first = samples[i], &second = samples[i + nGap];
            const auto line = LineCrossing(gray, bVertical, first.point, second.point);
            if (!line || first.nClass != second.nClass)
                continue;
            const double dA = line->nA, dB = line->nB;
            const std::int64_t llTolerance = 3 * std::int64_t(std::sqrt(dA * dA + dB * dB));
            int nSupport = 0;
            for (const Sample &sample : samples)
                nSupport += std::abs(line->ValueAt(sample.point)) < llTolerance;
            if (nSupport > best.nSupport)
                best = {*line, nSupport};
        }
    return best;
}

Vote VoteByProbes(const ConstPage &gray, bool bVertical)
{
    Sample aSamples[PROBES];
    for (int i = 0; i < PROBES; ++i) {
        const Probe probe(gray, bVertical, i);
        const int nAcross = i % 3 == 2 ? Darkest(probe) : EndOfLongestDarkening(probe, i % 3 == 0 ? 1 : -1);
        aSamples[i].point = BSCBindingLine::PointOf(bVertical, probe.nAlong, nAcross);
    }
    return BestLine(gray, bVertical, aSamples);
}

// The second finder takes up to seven samples from each probe, out of all its runs.

enum RunClass { LONGEST_RUN, TURN, LONGEST_CHAIN };

// Pixels that each get darker, forwards or backwards; also several such runs of one direction, with what lies between.
struct Run {
    int nFirst = 0, nLast = -1;
    bool bForwards = false;

    int Length() const { return nLast - nFirst + 1; }
    int DarkEnd() const { return bForwards ? nLast : nFirst; }
};

template <class Visit> void ForRuns(const Probe &probe, Visit visit)
{
    const auto slopeAt = [&](int n) { return (probe[n] > probe[n - 1]) - (probe[n] < probe[n - 1]); };
    for (int n = MARGIN, nEnd = probe.nLength - MARGIN; n < nEnd;) {
        const int nFrom = n, nSlope = slopeAt(n);
        while (n < nEnd && slopeAt(n) == nSlope)
            ++n;
        if (nSlope != 0 && n - nFrom >= 2)
            visit(nSlope < 0 ? Run{nFrom, n - 1, true} : Run{nFrom - 1, n - 2, false});
    }
}

// The bottom of a valley or the top of a ridge.
struct Turn {
    int nPlace = ABSENT, nStrength = 0;
};

bool BSCCompareStrength(const Turn &first, const Turn &second)
{
    return first.nStrength > second.nStrength;
}

bool AddRunSamples(const Probe &probe, bool bVertical, List<Sample> &samples)
{
    constexpr int TURN_WIDTH = 6;
    Run aLongest[2], aLongestChains[2], before, chain;
    Turn aTurns[3]; // the strongest, in their order
    ForRuns(probe, [&](const Run &run) {
        const bool bTurns = before.Length() > 0 && before.bForwards != run.bForwards;
        if (bTurns && run.nFirst - before.nLast < TURN_WIDTH) {
            Turn turn = {(before.nLast + run.nFirst) / 2, before.Length() + run.Length()};
            for (Turn *pTurn = std::ranges::upper_bound(aTurns, turn, BSCCompareStrength); pTurn != std::end(aTurns);)
                std::swap(turn, *pTurn++);
        }
        chain = {bTurns || before.Length() == 0 ? run.nFirst : chain.nFirst, run.nLast, run.bForwards};
        aLongest[run.bForwards] = std::ranges::max(aLongest[run.bForwards], run, {}, &Run::Length);
        aLongestChains[run.bForwards] = std::ranges::max(aLongestChains[run.bForwards], chain, {}, &Run::Length);
        before = run;
    });
    bool bAdded = true;
    const auto add = [&](int nAcross, RunClass runClass) {
        bAdded = bAdded && samples.Add({BSCBindingLine::PointOf(bVertical, probe.nAlong, nAcross), runClass});
    };
    for (const int nDirection : {1, 0})
        if (aLongest[nDirection].Length() > 0) {
            add(aLongest[nDirection].DarkEnd(), LONGEST_RUN);
            add(aLongestChains[nDirection].DarkEnd(), LONGEST_CHAIN);
        }
    for (const Turn &turn : aTurns)
        if (turn.nPlace != ABSENT)
            add(turn.nPlace, TURN);
    return bAdded;
}

std::optional<Vote> VoteByRuns(const ConstPage &gray, bool bVertical)
{
    List<Sample> samples;
    for (int i = 0; i < PROBES; ++i)
        if (!AddRunSamples(Probe(gray, bVertical, i), bVertical, samples))
            return std::nullopt;
    return BestLine(gray, bVertical, samples);
}
} // namespace

std::optional<BSCBindingLine> BSCFindBindingLine(const ConstPage &gray)
{
    constexpr int LEAST_SUPPORT = 8;
    const Vote best = std::ranges::max(VoteByProbes(gray, true), VoteByProbes(gray, false), {}, &Vote::nSupport);
    return best.nSupport >= LEAST_SUPPORT ? std::optional(best.line) : std::nullopt; // a tie is vertical
}

std::optional<BSCBindingLine> BSCFindBindingLineByRuns(const ConstPage &gray)
{
    constexpr int LEAST_SUPPORT = 28;
    const std::optional<Vote> vertical = VoteByRuns(gray, true), horizontal = VoteByRuns(gray, false);
    if (!vertical || !horizontal || vertical->nSupport == horizontal->nSupport)
        return std::nullopt;
    const Vote best = std::ranges::max(*vertical, *horizontal, {}, &Vote::nSupport);
    return best.nSupport >= LEAST_SUPPORT ? std::optional(best.line) : std::nullopt;
}
} // namespace books
