// The dynamic threshold by regions, for BWMODE_DYNAMIC2: every region of a page gets a threshold of its own.
#pragma once

#include "base/Outcome.h"

#include <cstdint>

namespace bilevel
{
// Turns the gray or colour page pSrc into a black-and-white one in pDst, rows of OutImage.BW.BytesPerLine bytes; pDst
// may be pSrc. Writes the size of the result into the record, and BytesPerLine when it was 0.
//
// 0, also for a blank page and when pDst could not be written (SS_CONVERSIONFAILED); ERR_LOWMEMORY
// (SS_LOWMEMORY); ERR_ENGINE for a page of less than 8 to 20 pixels each way (SS_ILLEGALDATA); ERR_NOTSUPPORT for
// pixels of other than 8, 24 or 32 bits.
Outcome DoScanEye2(std::uint8_t *pDst, const std::uint8_t *pSrc, NIDATA &ni);
} // namespace bilevel
