// From the cells of a line template to the boxes that the classifier reads.
#pragma once

#include "mrz/lines/MRDStraighten.h"

namespace mrz
{
// Also straightens the strips along the boxes.
void RefineBoxes(Strips &strips, StripWork &work, CharSize size, ZoneLayout &layout);
} // namespace mrz
