// The sheets of a run follow one another in one stream of rows, and a skewed one begins beside the end of the one
// before. So rows are kept for the next page of the side in hand; in page mode none are. MSG_SUCCESS, or MSG_LOWMEMORY
// with what was kept before left in place.
#pragma once

#include "crop/engine/Records.h"

namespace crop
{
// The last rows of the analysed area: a quarter as many as the page is wide.
int cdcSetTopExImageNext(CDCIn &in, const SourceRows &area);

// The rows that followed the page and came with its read-out. With no rows, those that were kept are freed.
int cdcSetTopImageNext(CDCIn &in, const SourceRows &following);
} // namespace crop
