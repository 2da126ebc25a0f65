// How the marked samples of three planes are spread over the levels: channel by channel, and in pairs of channels.
#pragma once

#include "color/detection/Peaks.h"
#include "color/detection/Planes.h"

namespace bgp
{
using ChannelCounts = std::array<LevelHistogram, 3>;

// Of the samples where the mask holds byMark.
ChannelCounts bgpGetImageHistogram(const PlaneTriple &planes, const ConstPage &mask, std::uint8_t byMark);

// Each channel with its own radius, as bgpGaussianBlur.
ChannelCounts BlurChannels(const ChannelCounts &counts, const Triple &radii);

// Of the samples MASK_IN, with C1 as the first index.
struct PairCounts {
    using Table = std::array<std::array<int, LEVEL_COUNT>, LEVEL_COUNT>;
    Table withL, withC2;
};

// One element. Empty when there is no memory.
Buffer<PairCounts> bgpGetHistogram_2D(const ColorPlanes &planes);

// The channel across which the pairs show channel k of LCC.
constexpr int PartnerChannel(int k)
{
    return k == LCC_C1 ? LCC_C2 : LCC_C1;
}

// The peak of channel k that holds a colour, among the samples whose partner channel is at most nBand from the
// colour's. Its level is the colour's, and its widths are measured from there.
std::optional<LevelPeak> bgpGetCOIInfo2D(const PairCounts &pairs, const Triple &lcc, int k, int nBand,
                                         const PeakRule &rule);
} // namespace bgp
