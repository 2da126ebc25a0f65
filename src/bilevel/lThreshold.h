// The dynamic threshold: gray and colour pages become black and white by limits that follow the paper and the print.
#pragma once

#include "base/Outcome.h"

#include <cstdint>

// Packs the page into pDst, OutImage.BW.BytesPerLine * InImage.Line bytes; pDst may be pSrc. Writes the size of the
// result into the record, and the BW fields BytesPerLine and Sensitivity where they are 0. With bit BWIMAGE of OutMode
// clear, pDst is left alone. InImage.BackgroundColor holds the level of the backing afterwards, 0 where none is found.
// BW.Mode BWMODE_DYNAMIC2 takes the method of regions, which packs a sharp or a blank page whatever that bit says.
//
// ERR_NOTSUPPORT or ERR_LOWMEMORY with their status. The status alone tells when packing has failed.
Outcome DoScanEye(std::uint8_t *pDst, const std::uint8_t *pSrc, NIDATA &ni);

// All that the export lThreshold does, for those that hand a page on to it: its checks, DoScanEye into *pDes, which is
// the caller's, and Group 4 where the record asks for it.
Outcome INT_lThreshold(const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni);
