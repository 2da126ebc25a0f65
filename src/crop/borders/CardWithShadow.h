// A card is thick enough to cast a dark shadow on a light backing, which is then cut off.
#pragma once

#include "crop/borders/search/BorderSearch.h"

namespace crop
{
double WidthBetween(const PerBorder<SamplePoint> &points, const Slant &slant);
double HeightBetween(const PerBorder<SamplePoint> &points, const Slant &slant);

// Whether the document is a bright card on a light backing. Where there is no region plane, at least the share
// dLeastInBox of the box round its four points must be bright.
bool IsCardWithShadow(const CDCBacking &backing, const BorderSearch &search, double dLeastInBox);
} // namespace crop
