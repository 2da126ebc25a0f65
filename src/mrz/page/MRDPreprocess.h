// Cuts the strip with the zone out of a page at the working resolution.
#pragma once

#include "mrz/MRDRecords.h"

namespace mrz
{
// Only a card may have its zone more than an inch from all edges. 0 also for a page without ink, whose strips stay
// empty, else an ERR_ code.
int MRDPreprocessImage(const ConstPage &scaled, bool bCard, Strips &cut, CharSize &size);
} // namespace mrz
