// How rough the backing is: the smallest steps in luminance and in chroma that it does not show by itself.
#pragma once

#include "crop/engine/Records.h"

namespace crop
{
// From a sample of the backing, once its levels are known: sets BackgroundLumDiff, BackgroundLumVDiff and
// nDoDetectHorizontal. CDC_NOBACKGROUND means that the backing is too rough; the steps then stay as they are.
int FindLuminanceSteps(const ConstPage &sample, bool bCheckEnds, CDCBacking &backing);

// Sets BackgroundChrDiff in the same way. The luminance sample only gives the size from which the number of tolerated
// marks is computed.
int FindChromaStep(const ConstPage &chroma, const ConstPage &luminance, CDCBacking &backing);
} // namespace crop
