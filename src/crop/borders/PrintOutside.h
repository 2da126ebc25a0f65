// Print that the borders of a page would cut off.
#pragma once

#include "crop/borders/Slant.h"

namespace crop
{
// Samples left round the print: drivers crop another 0.75 mm, and clean a millimetre of edge.
constexpr int CDC_PRINT_ROOM = 8;

// Whether the paper between these borders is as light as the backing, so that its edges leave no marks.
bool cdcIsPaperHidden(const CDCSamples &samples, const CDCBacking &backing, const PerBorder<SamplePoint> &borders);

// How many samples each border must move out to take in the print that lies outside, with some room; 0 where there is
// none. For a light backing.
PerBorder<int> cdcReachOfPrint(const CDCSamples &samples, const CDCBacking &backing,
                               const PerBorder<SamplePoint> &borders, const Slant &slant);
} // namespace crop
