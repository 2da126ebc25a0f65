// Lists of ranges. Each is in order, and its ranges do not overlap.
#pragma once

#include "lines/Map.h"

namespace lines
{
// What the lines leave of the span: before the first, between them, and behind the last. There is at least one line.
FLRRangeList FLRListGaps(std::span<const FLRRange> lines, FLRRange span);

FLRRangeList FLRIntersectRanges(std::span<const FLRRange> first, std::span<const FLRRange> second);

// The first of the counters stands for the position iBase.
FLRRangeList FLRListZeroRuns(int iBase, std::span<const std::uint8_t> counters);

// The stretches without ink that are longer than iMinLength. Each takes in the ink pixel that ends it.
FLRRangeList FLRListRunsOnLine(int iBase, std::span<const std::uint8_t> ink, int iMinLength);
} // namespace lines
