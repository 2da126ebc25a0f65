// Finds the lines of the zone in its strip, and a box for each of their characters.
#pragma once

#include "mrz/network/MRDClassifier.h"

namespace mrz
{
// Takes the strips as they were cut out of the page; those of the zone are straightened. Its layout has lines only when
// the two or three are found; a strip whose rows do not look like them gives 0 all the same. Else ERR_NOTSUPPORT or
// ERR_LOWMEMORY.
int MRDBlockImagePreprocess(const Strips &cut, CharSize size, int nLines, const Classifier &classifier, Zone &zone);
} // namespace mrz
