/*
 * Builds ordered lists of ranges, both ends included: the gaps between lines, the overlaps of two
 * lists, and blank stretches, where FLRListRunsOnLine refines what FLRListZeroRuns finds.
 */
#include "lines/row/Ranges.h"

namespace lines
{
FLRRangeList FLRListGaps(std::span<const FLRRange> lines, FLRRange span)
{
    FLRRangeList gaps;
    int iFrom = span.iStart;
    for (const FLRRange line : lines) {
        if (line.iStart > iFrom)
            Need(gaps.Add({iFrom, line.iStart - 1}));
        iFrom = line.iEnd + 1;
    }
    if (iFrom <= span.iEnd)
        Need(gaps.Add({iFrom, span.iEnd}));
    return gaps;
}

FLRRangeList FLRIntersectRanges(std::span<const FLRRange> first, std::span<const FLRRange> second)
{
    FLRRangeList both;
    for (const FLRRange a : first)
        for (const FLRRange b : second)
            if (a.Within(b).Length() > 0)
                Need(both.Add(a.Within(b)));
    return both;
}

FLRRangeList FLRListZeroRuns(int iBase, std::span<const std::uint8_t> counters)
{
    FLRRangeList runs;
    for (int i = 0; i < std::ssize(counters); ++i) {
        if (counters[i] != 0)
            continue;
        // A run opens at a zero with no zero before it, and its end is set below: with iBase 10,
        // the counters 0 0 1 0 give 10..11 and 13..13.
        if (i == 0 || counters[i - 1] != 0)
            Need(runs.Add({iBase + i, 0}));
        runs.Last().iEnd = iBase + i;
    }
    return runs;
}

FLRRangeList FLRListRunsOnLine(int iBase, std::span<const std::uint8_t> ink, int iMinLength)
{
    FLRRangeList runs;
    for (FLRRange run : FLRListZeroRuns(iBase, ink)) {
        // With iMinLength 10, ten blank pixels before ink count 11 and pass; ten at the right end
        // stay 10 and fail.
        run.iEnd = std::min(run.iEnd + 1, iBase + int(ink.size()) - 1);
        if (run.Length() > iMinLength)
            Need(runs.Add(run));
    }
    return runs;
}
} // namespace lines
