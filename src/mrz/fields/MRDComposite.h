// Whole second lines that agree with the composite check digit of a passport or a card.
#pragma once

#include "mrz/fields/MRDWorkRecord.h"

namespace mrz
{
constexpr int MOST_WHOLE_LINES = 50;

// They are put together from the readings of the fields, the last changing fastest, and become the readings of the
// form's COMPOSITE field. 0, ERR_LOWMEMORY, or ERR_NOTSUPPORT when one of the fields has none.
int MRDCompositeSearch(MRDWorkRecord &work);
} // namespace mrz
