// A rear is cut as the mirror image of its front, so that both sides of a sheet have one size.
#pragma once

#include "crop/borders/Finishing.h"

namespace crop
{
// For a rear that refers to its front, after the searches for the left and the top border: takes the front's borders,
// mirrored, and moves them to the rear's own top left corner.
void MirrorFrontBorders(PageGeometry &page);

// The searches that such a rear mostly does without, for the right and the bottom border.
void SearchFarBorders(PageGeometry &page);
} // namespace crop
