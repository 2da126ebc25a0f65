// The outlined boxes of a form, which tell it from others. They are measured in a grid of 200 x 200 cells over the gray
// page between the corner marks, and so depend neither on its size nor on its resolution.
#pragma once

#include "marks/forms/description/Description.h"

namespace omr
{
// Lists the boxes. 0 or ERR_LOWMEMORY, which callers also know as the answer to a form without any.
int OMRTemplateDetection(const ConstPage &gray, List<OMRRegionInfo> &boxes);

// Of the templates with that corner code whose boxes are all there, the one that fits best. Null for none, and when
// there is no memory.
const OMRJsonInfo *OMRTemplateDetection(const ConstPage &gray, const OMRTemplateTable &table, int nCornerCode);
} // namespace omr
