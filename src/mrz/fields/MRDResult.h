// Hands the readings of a zone to the caller.
#pragma once

#include "mrz/fields/MRDWorkRecord.h"

namespace mrz
{
// Writes all of a cleared record but its first byte. ERR_LOWMEMORY, also when nothing at all was read: the record then
// has only its form.
int MRDInfoTransform(const MRDWorkRecord &work, MRDResultRecord &result);
} // namespace mrz
