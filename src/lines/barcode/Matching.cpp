#include "lines/barcode/Barcodes.h"

#include <numeric>

namespace lines
{
namespace
{
constexpr int MOST_LINES = 2500; // every pair is compared

// Only lines from 45 up to 90 degrees are taken from top to bottom, all others from left to right.
FLRSegment SegmentOf(const FLRLineEntry &entry)
{
    if (entry.iAngle >= 45000 && entry.iAngle < 90000)
        return {{entry.iLeft, entry.iTop}, {entry.iRight, entry.iBottom}, VERTICAL};
    return {{entry.iLeft, entry.iBottom}, {entry.iRight, entry.iTop}, HORIZONTAL};
}

// Projects a segment along its normal onto the other. dOverlap is set where it sticks out at one end; where one of the
// two lies within the other, it stays as it is.
bool Covers(const FLRSegment &segment, const FLRSegment &other, double &dOverlap)
{
    constexpr double LEAST_SHARE = 0.8, ITS_INVERSE = 1.25;
    const auto onAxis = [&](const auto &point) { return double(other.axis == HORIZONTAL ? point.x : point.y); };
    const auto project = [&](WTPoint point) {
        const WTPoint normal = {segment.first.y - segment.second.y, segment.second.x - segment.first.x};
        WTDoublePoint projected = {};
        WTIntersectLines(&point, &normal, &other.first, &other.second, &projected);
        return onAxis(projected);
    };
    const auto [dLow, dHigh] = std::minmax({project(segment.first), project(segment.second)});
    const double dStart = onAxis(other.first), dEnd = onAxis(other.second);
    const double dLength = dEnd - dStart, dProjected = dHigh - dLow;
    if (dLow >= dEnd || dHigh <= dStart || dProjected * LEAST_SHARE > dLength || dLength * LEAST_SHARE > dProjected)
        return false;
    if (dLow < dStart && dHigh < dEnd)
        dOverlap = (dHigh - dStart) * ITS_INVERSE;
    else if (dLow > dStart && dHigh > dEnd)
        dOverlap = (dEnd - dLow) * ITS_INVERSE;
    return dOverlap >= dLength && dOverlap >= dProjected;
}

// No further apart than the first is long. So two barcodes in a row are two groups, and lines that stand between them
// do not pass for bars.
bool AreNear(const WTBox &a, const WTBox &b)
{
    const int iReach = std::max(a.iRight - a.iLeft, a.iBottom - a.iTop);
    return b.iLeft - a.iRight <= iReach && a.iLeft - b.iRight <= iReach && b.iTop - a.iBottom <= iReach &&
           a.iTop - b.iBottom <= iReach;
}
} // namespace

bool FLRSegmentsMatch(const FLRSegment &a, const FLRSegment &b)
{
    double dOverlap = 0;
    return Covers(a, b, dOverlap) && Covers(b, a, dOverlap);
}

FLRBlockListChain FLRBarcodeLinesMatching(std::span<const FLRLineEntry> entries)
{
    constexpr LogForm MATCHING = {LOG_PLAIN, nullptr, LogHead::PLACE, "\n"};
    QM_LOG(MATCHING, "FLRBarcodeLinesMatching-->IN \n ");
    FLRBlockListChain chain;
    if (entries.size() > MOST_LINES)
        return chain;

    int aiGroups[MOST_LINES]; // a group is named after one of its lines
    const std::span groupOf(aiGroups, entries.size());
    const int nLines = int(entries.size());
    std::iota(groupOf.begin(), groupOf.end(), 0);
    for (int i = 0; i < nLines; ++i)
        for (int j = i + 1; j < nLines; ++j)
            if (groupOf[i] != groupOf[j] && AreNear(entries[i], entries[j]) &&
                FLRSegmentsMatch(SegmentOf(entries[i]), SegmentOf(entries[j])))
                std::ranges::replace(groupOf, int(groupOf[j]), int(groupOf[i]));

    for (int iGroup = 0; iGroup < nLines; ++iGroup) {
        if (std::ranges::count(groupOf, iGroup) < 2)
            continue;
        const int iFirst = chain.entries.Count();
        for (int i = 0; i < nLines; ++i)
            if (groupOf[i] == iGroup)
                Need(chain.entries.Add(entries[i]));
        Need(chain.groups.Add({iFirst, chain.entries.Count() - 1}));
    }
    QM_LOG(MATCHING, "FLRBarcodeLinesMatching-->OUT \n ");
    return chain;
}
} // namespace lines
