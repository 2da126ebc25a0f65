// Streaks that dirt on the glass leaves beside the sheet.
#pragma once

#include "crop/engine/Records.h"

namespace crop
{
// Gives them the backing beside them, in the samples of the scanned rows. There may be no chroma. MSG_SUCCESS or
// MSG_LOWMEMORY.
int PaintOverStreaks(const Page &luminance, const Page &chroma, const CDCBacking &backing);
} // namespace crop
