// The automatic document threshold, for callers that know where paper can lie on the gray scale.
#pragma once

#include "color/DocumentThreshold.h"

namespace bgp
{
struct PaperLimits {
    int nPeakFrom = 0, nPeakBelow = 256;
    int nFootFrom = 0; // where the dark side of the peak ends
};

// Of a page that has passed the checks. The threshold is nDefault where none is found.
DocumentThreshold bgpDetectDocThreshold(const ConstPage &page, Resolution resolution, std::optional<int> floor,
                                        const PaperLimits &limits, int nDefault);
} // namespace bgp
