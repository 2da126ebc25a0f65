// The core of colour detection, on the planes of a page.
#pragma once

#include "color/detection/Planes.h"

namespace bgp
{
constexpr Triple LARGEST_COLOR_RANGE = {32, 16, 16}; // in LCC, on either side of a colour's centre

struct DetectionRules {
    double dPeakHeight, dFootHeight; // in a histogram, as square inches a level
    std::int64_t llSmallestArea;     // of a colour, in samples; 1 or more
    int nRangePercent;               // widens or narrows the boxes of the colours
    int nMaxGroups, nMaxColors;      // at most BGP_MAX_COLORS
    int nSmallestGroupPercent;
};

// The colours of the samples MASK_IN, in the order of finding; the map gets their lIndex. A shade has the R, G and B of
// its group. MSG_SUCCESS, also when there are none, or MSG_LOWMEMORY.
int bgpColorDetect(const ColorPlanes &planes, const DetectionRules &rules, BGPColors &colors);

// How far a level of C1 or C2 is from none.
constexpr int ChromaPercent(int nLevel)
{
    const int nPercent = nLevel * 100 / 128 - 100;
    return nPercent < 0 ? -nPercent : nPercent;
}

// Sets R, G and B from LCC.
void SetRGBFromCentre(BGPColorInfo &color);

// The later colours move up.
template <class Unwanted> void RemoveColors(BGPColors &colors, Unwanted unwanted)
{
    BGPColors kept;
    for (const BGPColorInfo &color : colors)
        if (!unwanted(color))
            kept[kept.nCount++] = color;
    colors = kept;
}

// The sum of lRegionSizeRatio over the colours with this lColorIndex.
int PercentOfGroup(const BGPColors &colors, int nGroup);
} // namespace bgp
