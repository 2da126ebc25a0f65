// The body of AdvColorDrop, for exports that hand a page on to it.
#pragma once

#include "base/Outcome.h"

#include <cstdint>

// All that AdvColorDrop does: its checks, the page into *pDes, which is the caller's, and Group 4 where it is asked
// for.
Outcome INT_AdvColorDrop(const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni);
