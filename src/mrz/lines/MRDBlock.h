// Finds the lines of the zone in its strip, and a box for each of their characters.
#pragma once

#include "mrz/network/MRDClassifier.h"

namespace mrz
{
// The strips are straightened on the way. The layout is written only when the two or three lines are found; a strip
// whose rows do not look like them gives 0 all the same. Else ERR_NOTSUPPORT or ERR_LOWMEMORY.
int MRDBlockImagePreprocess(Strips &strips, CharSize size, int nLines, const Classifier &classifier,
                            ZoneLayout &layout);
} // namespace mrz
