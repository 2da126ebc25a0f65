// The body of GrayQuality and AutoContrast, for exports that hand a page on to them.
#pragma once

#include "base/Outcome.h"

#include <cstdint>

// All that GrayQuality does: its checks, the gray page into *pDes, which is the caller's, and its size into the record.
Outcome INT_GrayQuality(const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni, bool bAutoContrast = false);
