// The shadow that the edge of a sheet leaves between the backing and the paper.
#pragma once

#include "crop/engine/Records.h"

#include <span>

namespace crop
{
// Counts are positions across the border, the rest levels of luminance.
struct ShadowLimits {
    int nShadowRows = 0;                 // so many lines are averaged; with fewer there is no shadow
    int nProfileIn = 0, nProfileOut = 0; // how far the profile reaches into the document, and out of it
    int nPhaseEnd = 0;                   // steep steps count as such only so far inside
    int nRunCount = 0;                   // a slow rise of this length
    int nRunSum = 18;                    // and this height is the end of a shadow
    int nFlatCount = 0;                  // so is any rise after a flat stretch of this length
    int nRunMax = 0;                     // top and bottom: a longer rise that stays too low is no shadow
    int nStepThreshold = 16;             // a steep step
};

// Both take cells on the border, in their order along it, and give the width of the shadow as a negative number, or 0.
// At a corner only a flat, dark stretch counts.
int cdcDetectShadowLR(const ConstPage &luminance, CDCBorder border, std::span<const SamplePoint> cells,
                      const ShadowLimits &limits, bool nIsCorner = false);
int cdcDetectShadowTB(const ConstPage &luminance, CDCBorder border, std::span<const SamplePoint> cells,
                      const ShadowLimits &limits);
} // namespace crop
