// Sets the characters of two straight lines upright and evenly apart.
#pragma once

#include "mrz/lines/MRDBands.h"

namespace mrz
{
// The labels need the columns of these strips; they come back as those of the new ones. 0, or ERR_LOWMEMORY with strips
// and labels as they were.
int MRDAlignTwoLines(const Page &labels, Strips &strips, const Strips &spare, const Bands &bands);
} // namespace mrz
