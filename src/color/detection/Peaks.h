// Histograms of one channel, and the colours of interest in them: their peaks.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace bgp
{
constexpr int LEVEL_COUNT = 256;
using LevelHistogram = std::array<std::int64_t, LEVEL_COUNT>;

// Several threads may add to one total at once.
void AddBandCounts(LevelHistogram &total, const LevelHistogram &counts);

// The radius is 1 to 8. Counts of at most llFloor stay as they are.
LevelHistogram bgpGaussianBlur(const LevelHistogram &counts, int nRadius, std::int64_t llFloor = -1);

struct PeakRule {
    std::int64_t llPeakHeight;   // a lower top is no peak
    std::int64_t llFootHeight;   // lower counts belong to no peak
    std::int64_t llSmallestArea; // of a peak that matters; 1 or more
};

struct LevelPeak {
    int nLevel = 0;
    int nBelow = 0, nAbove = 0; // its width on either side: to the valley, and the slope continued beyond it
    std::int64_t llArea = 0;
    std::int64_t llValleySum = 0; // the heights of its two valleys
    bool bLinked = false;         // no deep valley parts it from a neighbour
};

struct PeakSurvey {
    int nPeaks = 0; // of any area
    int nLinks = 0; // between two of them
    int nFirstLevel = -1, nLastLevel = LEVEL_COUNT;
    std::optional<LevelPeak> largest, second; // of those that matter
};

PeakSurvey bgpGetCOIInfo(const LevelHistogram &counts, const PeakRule &rule);

// The last peak, of any area, between whose valleys the level lies.
std::optional<LevelPeak> PeakAround(const LevelHistogram &counts, const PeakRule &rule, int nLevel);
} // namespace bgp
