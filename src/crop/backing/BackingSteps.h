// How rough the backing is: the smallest steps in luminance and in chroma that it does not show by itself.
#pragma once

#include "crop/engine/Records.h"

namespace crop
{
// Of a sample of the backing, whose levels are known: sets BackgroundLumDiff, BackgroundLumVDiff and
// nDoDetectHorizontal. With CDC_NOBACKGROUND it is too rough, and the steps stay as they are.
int FindLuminanceSteps(const ConstPage &sample, bool bCheckEnds, CDCBacking &backing);

// Sets BackgroundChrDiff, in the same way. How many marks pass for none goes by the luminance sample.
int FindChromaStep(const ConstPage &chroma, const ConstPage &luminance, CDCBacking &backing);
} // namespace crop
