// Cuts the strip that holds the zone out of a page, upright and level.
#pragma once

#include "mrz/page/MRDZoneSide.h"

namespace mrz
{
// The last rows of the gray page and of its map of ink, both packed, after the zone's side has been turned to the
// bottom and the skew taken out. 0, ERR_LOWMEMORY, or ERR_NOTSUPPORT for a page that is then lower than a strip.
int MRDRotateImage(const ConstPage &gray, const ConstPage &map, Side side, double dAngle, Strips &strips);
} // namespace mrz
