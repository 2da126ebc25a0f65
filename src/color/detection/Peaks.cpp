// A histogram is read as a list of its turns, valleys and peaks. Every peak stands between two valleys, which give it
// its width and its area.
#include "color/detection/Peaks.h"

#include "color/detection/Steps.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <numeric>

namespace bgp
{
namespace
{
constexpr int LAST_LEVEL = LEVEL_COUNT - 1;

// From the middle outwards, in 16384ths, for the radii 1 to 8: a Gaussian with half the radius as its sigma. The last
// weight of radius 2 falls short of that; which colours are found depends on it.
constexpr int KERNEL_TAPS = 9;
constexpr int KERNELS[][KERNEL_TAPS] = {
    {13073, 1769},
    {6536, 3964, 73},
    {4358, 3489, 1791, 590, 124, 17},
    {3268, 2884, 1982, 1061, 442, 144, 36},
    {2615, 2413, 1899, 1273, 727, 354, 147, 52, 16},
    {2179, 2061, 1745, 1321, 896, 543, 295, 143, 62},
    {1868, 1793, 1586, 1293, 972, 673, 430, 253, 137},
    {1634, 1584, 1442, 1233, 991, 748, 531, 353, 221},
};

class Turns
{
  public:
    Turns(const LevelHistogram &counts, const PeakRule &rule);

    // Calls visit(peak, nFromValley, nToValley, bLinkedToNext) from the darkest peak to the lightest.
    template <class Visit> void ForPeaks(Visit visit) const
    {
        bool bLinkedToPrevious = false;
        for (int i = 0; i < m_nCount; ++i) {
            if (!m_turns[i].bPeak)
                continue;
            const bool bLinkedToNext = NeighbourPeak(i, +1) && !IsDeep(m_turns[i + 1].nLevel, m_turns[i].nLevel);
            LevelPeak peak = Measure(i);
            peak.bLinked = bLinkedToPrevious || bLinkedToNext;
            visit(peak, m_turns[i - 1].nLevel, m_turns[i + 1].nLevel, bLinkedToNext);
            bLinkedToPrevious = bLinkedToNext;
        }
    }

  private:
    struct Turn {
        bool bPeak;
        int nLevel;
    };

    std::int64_t RiseTo(int nLevel) const;
    bool TurnsAt(int nLevel, int nDirection) const;
    int FirstAtFootHeight(int nFrom, int nTo, int nOtherwise) const;
    bool EndsWithPeak() const { return m_nCount > 0 && m_turns[m_nCount - 1].bPeak; }
    void Add(bool bPeak, int nLevel) { m_turns[m_nCount++] = {bPeak, nLevel}; }
    void AddPeak(int nTop, int nLevel);
    void AddRisingEnd();
    void CloseLastPeak();

    std::optional<int> NeighbourPeak(int i, int nSide) const;
    bool IsDeep(int nValley, int nPeak) const;
    int Tail(int i, int nSide) const;
    LevelPeak Measure(int i) const;

    const LevelHistogram &m_counts;
    const PeakRule &m_rule;
    std::array<Turn, 2 * LEVEL_COUNT + 3> m_turns; // no level adds more than a valley and a peak
    int m_nCount = 0;
};

Turns::Turns(const LevelHistogram &counts, const PeakRule &rule) : m_counts(counts), m_rule(rule)
{
    for (int nLevel = 1; nLevel < LAST_LEVEL; ++nLevel) {
        if (counts[nLevel] < rule.llFootHeight)
            continue;
        if (counts[nLevel] >= rule.llPeakHeight && TurnsAt(nLevel, +1))
            AddPeak(nLevel, std::abs(RiseTo(nLevel)) >= std::abs(RiseTo(nLevel + 1)) ? nLevel + 1 : nLevel);
        else if (TurnsAt(nLevel, -1))
            Add(false, nLevel);
    }
    AddRisingEnd();
    CloseLastPeak();
}

std::int64_t Turns::RiseTo(int nLevel) const
{
    nLevel = std::min(nLevel, LAST_LEVEL);
    return m_counts[nLevel] - m_counts[nLevel - 1];
}

// Whether the counts stop going up (+1) or down (-1) here, and go the other way at once or after one level stretch.
bool Turns::TurnsAt(int nLevel, int nDirection) const
{
    const std::int64_t llBefore = nDirection * RiseTo(nLevel), llAfter = nDirection * RiseTo(nLevel + 1);
    if (llAfter == 0)
        return llBefore > 0 && nDirection * RiseTo(nLevel + 2) < 0;
    return llBefore >= 0 && llAfter < 0;
}

int Turns::FirstAtFootHeight(int nFrom, int nTo, int nOtherwise) const
{
    for (int nLevel = nFrom; nLevel < nTo; ++nLevel)
        if (m_counts[nLevel] >= m_rule.llFootHeight)
            return nLevel;
    return nOtherwise;
}

// The top is at nTop; nLevel is that, or the next level where the peak leans to it.
void Turns::AddPeak(int nTop, int nLevel)
{
    if (m_nCount == 0) {
        Add(false, FirstAtFootHeight(0, nLevel, 0));
    } else if (EndsWithPeak()) { // the valley between the two was too low to be listed, or they are one flat top
        int &nEarlier = m_turns[m_nCount - 1].nLevel;
        int nValley = nEarlier + 1;
        while (nValley < nTop && !(RiseTo(nValley) <= 0 && RiseTo(nValley + 1) > 0))
            ++nValley;
        if (nValley >= nTop) {
            nEarlier = (nEarlier + nTop) / 2;
            return;
        }
        Add(false, nValley);
    }
    Add(true, nLevel);
}

// Paper that the scanner has clipped to white has no far side.
void Turns::AddRisingEnd()
{
    if (m_counts[LAST_LEVEL] < m_rule.llPeakHeight || RiseTo(LAST_LEVEL - 1) < 1 || RiseTo(LAST_LEVEL) < 1)
        return;
    if (!EndsWithPeak())
        Add(false, FirstAtFootHeight(m_nCount ? m_turns[m_nCount - 1].nLevel + 1 : 0, LAST_LEVEL, LAST_LEVEL));
    AddPeak(LAST_LEVEL, LAST_LEVEL);
}

void Turns::CloseLastPeak()
{
    if (!EndsWithPeak())
        return;
    int nValley = std::min(m_turns[m_nCount - 1].nLevel + 1, LAST_LEVEL);
    while (nValley < LAST_LEVEL && m_counts[nValley] >= m_rule.llFootHeight)
        ++nValley;
    Add(false, nValley);
}

// The level of the peak before (-1) or after (+1) turn i.
std::optional<int> Turns::NeighbourPeak(int i, int nSide) const
{
    for (i += nSide; i >= 0 && i < m_nCount; i += nSide)
        if (m_turns[i].bPeak)
            return m_turns[i].nLevel;
    return {};
}

bool Turns::IsDeep(int nValley, int nPeak) const
{
    constexpr int DEEP_PERCENT = 15;
    return m_counts[nValley] < m_rule.llPeakHeight && 100 * m_counts[nValley] < DEEP_PERCENT * m_counts[nPeak];
}

// How far the slope from peak i to its valley would go on to reach 0; at most half the way to the next peak.
int Turns::Tail(int i, int nSide) const
{
    constexpr std::int64_t ENDLESS = 1 << 20; // keeps areas within 64 bits
    const int nPeak = m_turns[i].nLevel, nValley = m_turns[i + nSide].nLevel;
    const std::int64_t llFall = std::abs(m_counts[nPeak] - m_counts[nValley]);
    if (llFall < 1 || llFall < m_rule.llFootHeight)
        return 0;
    const int nTail = int(std::clamp<std::int64_t>(nSide * (nValley - nPeak) * m_counts[nValley] / llFall, 0, ENDLESS));
    const std::optional<int> neighbour = NeighbourPeak(i, nSide);
    return neighbour ? std::min(nTail, nSide * (*neighbour - nValley) / 2) : nTail;
}

LevelPeak Turns::Measure(int i) const
{
    const int nFrom = m_turns[i - 1].nLevel, nLevel = m_turns[i].nLevel, nTo = m_turns[i + 1].nLevel;
    const int nTailBelow = Tail(i, -1), nTailAbove = Tail(i, +1);
    const std::int64_t llTails = (m_counts[nFrom] * nTailBelow >> 2) + (m_counts[nTo] * nTailAbove >> 2);
    return {.nLevel = nLevel,
            .nBelow = nLevel - nFrom + nTailBelow,
            .nAbove = nTo - nLevel + nTailAbove,
            .llArea = std::accumulate(m_counts.begin() + nFrom, m_counts.begin() + nTo + 1, llTails),
            .llValleySum = m_counts[nFrom] + m_counts[nTo]};
}
} // namespace

void AddBandCounts(LevelHistogram &total, const LevelHistogram &counts)
{
    for (int i = 0; i < LEVEL_COUNT; ++i)
        if (counts[i] != 0)
            std::atomic_ref(total[i]).fetch_add(counts[i], std::memory_order_relaxed);
}

LevelHistogram bgpGaussianBlur(const LevelHistogram &counts, int nRadius, std::int64_t llFloor)
{
    const LogScope scope(LOG_HELPERS, LOG_HERE, MESSAGES);
    const int *pnWeights = KERNELS[nRadius - 1];
    LevelHistogram blurred = counts;
    for (int i = 0; i < LEVEL_COUNT; ++i) {
        if (counts[i] <= llFloor)
            continue;
        std::int64_t llSum = 1 << 13;
        for (int j = std::max(i - KERNEL_TAPS + 1, 0); j < std::min(i + KERNEL_TAPS, LEVEL_COUNT); ++j)
            llSum += pnWeights[std::abs(j - i)] * counts[j];
        blurred[i] = llSum >> 14;
    }
    return blurred;
}

PeakSurvey bgpGetCOIInfo(const LevelHistogram &counts, const PeakRule &rule)
{
    const LogScope scope(LOG_COM, LOG_HERE, MESSAGES);
    PeakSurvey survey;
    Turns(counts, rule).ForPeaks([&](const LevelPeak &peak, int, int, bool bLinkedToNext) {
        if (survey.nPeaks++ == 0)
            survey.nFirstLevel = peak.nLevel;
        survey.nLastLevel = peak.nLevel;
        survey.nLinks += bLinkedToNext;
        const auto reaches = [&](const std::optional<LevelPeak> &other) {
            return peak.llArea >= (other ? other->llArea : rule.llSmallestArea);
        };
        if (reaches(survey.largest)) {
            survey.second = survey.largest;
            survey.largest = peak;
        } else if (reaches(survey.second)) {
            survey.second = peak;
        }
    });
    return survey;
}

std::optional<LevelPeak> PeakAround(const LevelHistogram &counts, const PeakRule &rule, int nLevel)
{
    std::optional<LevelPeak> around;
    Turns(counts, rule).ForPeaks([&](const LevelPeak &peak, int nFromValley, int nToValley, bool) {
        if (nFromValley <= nLevel && nLevel <= nToValley)
            around = peak;
    });
    return around;
}
} // namespace bgp
