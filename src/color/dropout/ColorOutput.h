// A page that loses one colour and stays in colour.
#pragma once

#include "image/Page.h"

namespace dropout
{
// The pixels of the list's colour (OutImage.Color has COLORFILTER_CUSTOM) or of a channel's are replaced, and the page
// is stretched to full contrast. Both pages are RGB and have the same size.
void MultiDropOutColor(const ConstPage &src, const Page &dst, const CustomColor &color, const NIDATA &ni);
} // namespace dropout
