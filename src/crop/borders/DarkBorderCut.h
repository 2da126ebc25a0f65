// Dark bands that lie inside the borders which were found: a shadow, or backing beside the paper.
#pragma once

#include "crop/engine/Records.h"

namespace crop
{
struct DarkBorderCuts {
    int nMessage = MSG_SUCCESS; // or CDC_TOOSMALL, MSG_LOWMEMORY: then nothing is to be cut
    PerBorder<int> pnDoCutSize = {};
};

// How far each of the chosen borders is to move inwards, at most 0.16 inch. A dark document is not cut.
DarkBorderCuts cdcCutDarkBorder(const ConstPage &luminance, int nResolution, double dAngle,
                                const PerBorder<SamplePoint> &points, const PerBorder<bool> &doSide);
} // namespace crop
