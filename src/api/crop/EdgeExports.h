// The edge clean-up, for exports that have cropped a page and finish it themselves.
#pragma once

#include "base/Outcome.h"

// EdgeCleanup without its frame: the caller is guarded and holds platform::LOCK_CROP. pSrc may be *pDes.
Outcome INT_EdgeCleanup(const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni);
