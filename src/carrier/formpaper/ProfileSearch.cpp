// Places in a profile: its outermost peaks, and the gap or line nearest its middle. Each search has its own idea of
// what lies beyond the profile's ends.
#include "carrier/formpaper/Detection.h"

namespace formpaper
{
namespace
{
template <class Entries> std::int64_t SumAround(Entries entryAt, int nCenter, int nRadius)
{
    std::int64_t llSum = 0;
    for (int i = nCenter - nRadius; i <= nCenter + nRadius; ++i)
        llSum += entryAt(i);
    return llSum;
}

// Of two places at the same distance the upper one comes first.
template <class Test> std::optional<int> NearestToMiddle(int nLength, Test passes)
{
    const int nMiddle = nLength / 2;
    for (int nAway = 0; nAway <= nMiddle; ++nAway)
        for (const int i : {nMiddle - nAway, nMiddle + nAway})
            if (i < nLength && passes(i))
                return i;
    return std::nullopt;
}
} // namespace

std::optional<Span> cfpGetPosition(ConstProfile profile, const PeakSearch &search)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    const int nLength = int(profile.size());
    const auto entryAt = [&](int i) { // an end goes on for the outer radius, halved with every step
        const int nInside = std::clamp(i, 0, nLength - 1), nBeyond = std::abs(i - nInside);
        return nBeyond > search.nOuter ? 0 : profile[nInside] >> std::clamp(nBeyond - 1, 0, 31);
    };
    const auto isStrong = [&](int i) { return SumAround(entryAt, i, search.nOuter) >= search.nThreshold; };
    const auto peakNear = [&](int nCenter) {
        int nPeak = nCenter;
        std::int64_t llBest = 0;
        for (int i = nCenter - search.nOuter; i <= nCenter + search.nOuter; ++i)
            if (const std::int64_t llSum = SumAround(entryAt, i, search.nInner); llSum > llBest) {
                llBest = llSum;
                nPeak = i;
            }
        return nPeak;
    };

    int nFirst = 0, nLast = nLength - 1;
    while (nFirst < nLength && !isStrong(nFirst))
        ++nFirst;
    if (nFirst == nLength)
        return std::nullopt;
    while (!isStrong(nLast))
        --nLast;
    const int nBegin = peakNear(nFirst) + search.nInner;
    const Span found = {nBegin < nLength ? nBegin : 0, std::min(peakNear(nLast) - search.nInner, nLength)};
    if (found.nEnd < 0 || (search.nLeastSpan > 0 && found.Length() < search.nLeastSpan))
        return std::nullopt;
    return found;
}

std::optional<int> cfpGetEdgePosition_Blank(ConstProfile profile, int nRadius, int nThreshold)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    const int nLength = int(profile.size());
    const auto entryAt = [&](int i) { return profile[std::clamp(i, 0, nLength - 1)]; };
    return NearestToMiddle(nLength, [&](int i) { return SumAround(entryAt, i, nRadius - 1) < nThreshold; });
}

std::optional<int> cfpGetEdgePosition_CutLine(ConstProfile profile, int nRadius, int nThreshold, int nThickest)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    const int nLength = int(profile.size());
    const auto entryAt = [&](int i) { return i >= 0 && i < nLength ? profile[i] : 0; };
    const auto isStrong = [&](int i) { return SumAround(entryAt, i, nRadius - 1) >= nThreshold; };
    const auto isThin = [&](int i) { // unlike print. What reaches an end of the profile may go on there
        int nBefore = i - 1, nAfter = i + 1;
        while (nBefore >= 0 && isStrong(nBefore))
            --nBefore;
        while (nAfter < nLength && isStrong(nAfter))
            ++nAfter;
        return nBefore >= nRadius - 1 && nAfter <= nLength - nRadius && nAfter - nBefore - 1 <= nThickest;
    };
    const std::optional<int> center = NearestToMiddle(nLength, [&](int i) { return isStrong(i) && isThin(i); });
    if (!center || *center == nLength / 2)
        return center;
    int nLine = *center; // a window that has only just reached the line has it at its rim
    for (int nAway = 1; nAway < nRadius; ++nAway)
        for (const int i : {*center - nAway, *center + nAway})
            if (entryAt(i) > entryAt(nLine))
                nLine = i;
    return nLine;
}
} // namespace formpaper
