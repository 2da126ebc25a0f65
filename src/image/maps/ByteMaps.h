// Two-level byte maps: a byte a pixel, 0 for background and 255 for marked pixels. Other values belong to
// neither side and stay as they are.
#pragma once

#include "image/Page.h"

#include <cstdint>

// One step over the eight neighbours, from one map into another. The first filter grows the marked areas with a fill
// value of 255 and shrinks them with 0, the second does the reverse. The destination is first filled, all of it: it may
// be larger than the map. 0, or ERR_NOTSUPPORT after the fill for another fill value.
int ByteMapNeighbourFilter(const ConstPage &src, const Page &dst, std::uint32_t unFill);
int ByteMapNeighbourFilter2(const ConstPage &src, const Page &dst, std::uint32_t unFill);

// Marks the levels below the threshold, or with bMarkDark unset the others. Gives the ratio of the unmarked to the
// marked pixels, 1 when none is marked.
double ThresholdToByteMap(const ConstPage &gray, const Page &map, int nThreshold, bool bMarkDark);

// Fills a region of a map with 255 when at most 3 % of its 0 and 255 pixels are 0, and else with 0 and sets the flag.
// *plMode becomes 1 when the fill with 255 has replaced any 0. If *plMode is 8 on entry, the region is just filled with
// 128.
void CleanByteMapRect(const Page &rect, std::int32_t *plCleared, std::int32_t *plMode);
