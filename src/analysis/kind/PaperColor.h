// The colour that most of a page has, which is taken for that of its paper.
#pragma once

#include "image/Hsv.h"
#include "image/Page.h"

namespace pagekind
{
// Of an RGB page: hue 1 to 358 and saturation 1 to 98. Neutral paper, below 6 % saturation, gets the value 1 however
// light it is.
Hsv AutoColorHSVHistograms(const ConstPage &rgb);
} // namespace pagekind
