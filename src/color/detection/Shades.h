// Whether a colour is only another shade of an earlier one, as paper is in the shadow of a fold.
#pragma once

#include "color/detection/Histograms.h"

namespace bgp
{
struct NewColor {
    const BGPColors &colors;      // it is the last of them
    const ChannelCounts *pCounts; // LCC of the samples of each
    int nSamples;                 // its own
    std::int64_t llSmallestArea;
};

// Null where it is a colour of its own.
const BGPColorInfo *ColorOfWhichItIsAShade(const NewColor &found, const ColorPlanes &planes);

struct ColorBorder {
    int nLength = 0; // samples beside any other that takes part
    int nShared = 0; // of these, beside the other colour
};

ColorBorder bgpColorMergeAreaRatio(const ConstPage &map, std::uint8_t byColor, std::uint8_t byOther);
} // namespace bgp
