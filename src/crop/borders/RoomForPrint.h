// Moves the borders of a page out to print that lies outside them. cdcKeepPrint stands in Borders.h.
#pragma once

#include "crop/borders/Finishing.h"

namespace crop
{
// Finds out what cdcKeepPrint must do on a page that would be cut at these borders.
void FindPrintOutside(PageGeometry &page, const PerBorder<SamplePoint> &cut);
} // namespace crop
