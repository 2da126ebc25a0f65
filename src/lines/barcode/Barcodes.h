// Gives the bars of a barcode back after the analysis has taken them for lines. Short lines that stand side by side are
// grouped, a group is profiled across its bars, and where twenty or more narrow bars of several widths follow closely
// they become ink again. Bars of up to 50 mm are looked for, of codes whose narrowest bar is no wider than 0.6 mm. Bars
// that a frame or a ruled line joins are one object, and stay lines.
#pragma once

#include "lines/Map.h"

#include <optional>

namespace lines
{
// A short and thin line that the analysis has met.
struct FLRLineEntry : WTBox {
    int iAngle;             // from 0 up to 180000
    int iNumOfMarkedPixels; // 0: nothing of it was marked
    WTPoint seed;
    int iThickness; // without what hangs on it
};
using FLRBlockList = List<FLRLineEntry>;

// Groups of entries, one after the other.
struct FLRBlockListChain {
    FLRBlockList entries;
    FLRRangeList groups; // of indices

    std::span<const FLRLineEntry> Group(FLRRange group) const
    {
        return {&entries[group.iStart], std::size_t(group.Length())};
    }
};

// Whether they lie side by side and each covers most of the other. The bars of a code end together at one end at least,
// so a line that is longer than another at both, as the rules beside a code are, does not match it.
bool FLRLinesMatch(const FLRLineEntry &a, const FLRLineEntry &b);

// Lines that match and are no further apart than they are long, directly or through others, make a group. More than
// 2500 lines make none.
FLRBlockListChain FLRBarcodeLinesMatching(std::span<const FLRLineEntry> entries);

// A group as a strip across its bars.
struct FLRLineRecord : WTBox {
    int iAngle;
    std::span<const FLRLineEntry> entries; // in the chain
    std::optional<FLRRange> bars;          // in bins of the strip's profile
    WTArray s_BinShift = POOL_ARRAY;
};
using FLRLineRecordList = List<FLRLineRecord>;

FLRLineRecordList FLRBuildLineRecords(const WTImage &map, const FLRBlockListChain &chain);

// From the first chain of twenty or more bars to the last. A bar is a run of high bins whose length lies in runLengths;
// a longer run ends a chain, and so does a gap of iMinGap.
std::optional<FLRRange> FLRFindBarRuns(std::span<const int> profile, FLRRange runLengths, int iMinGap);

void FLRFindBarcodeRanges(const WTImage &map, std::span<FLRLineRecord> records);
void FLRRestoreBarcodeLines(const WTImage &map, std::span<const FLRLineRecord> records);
} // namespace lines
