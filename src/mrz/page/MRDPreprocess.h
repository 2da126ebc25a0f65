// From a page at the working resolution to the boxes of the zone's characters.
#pragma once

#include "mrz/network/MRDClassifier.h"

namespace mrz
{
// A card has three lines, anything else two. 0 also where the layout stays without lines, else an ERR_ code.
int MRDPreprocessImage(const ConstPage &scaled, bool bCard, const Classifier &classifier, Zone &zone);
} // namespace mrz
