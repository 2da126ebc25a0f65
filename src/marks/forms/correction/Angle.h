// Straightening a form by its ruled lines.
#pragma once

#include "image/Page.h"

namespace omr
{
// In degrees, positive where the lines fall to the right. It stays as it is on a page without a line that spans half
// of it, or with a side of up to 200 pixels. 0 or ERR_LOWMEMORY.
int OMRAngleDetection(const ConstPage &gray, double &dAngle);

// Turns a gray or RGB page about its centre so that lines of that angle lie level; white comes in at the edges. Empty
// when there is no memory.
PageBuffer OMRRotateImage(const ConstPage &page, double dAngle);
} // namespace omr
