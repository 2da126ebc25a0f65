// The dynamic threshold: gray and colour pages become black and white by limits that follow the paper and the print.
#pragma once

#include "Quillmarch.h"

#include <cstdint>

// Packs the page into pDst, OutImage.BW.BytesPerLine * InImage.Line bytes; pDst may be pSrc. Writes the size of the
// result into the record, and the BW fields BytesPerLine and Sensitivity where they are 0. With bit BWIMAGE of OutMode
// clear, pDst is left alone. InImage.BackgroundColor holds the level of the backing afterwards, 0 where none is found.
// BW.Mode BWMODE_DYNAMIC2 takes the second method.
//
// 0, ERR_NOTSUPPORT or ERR_LOWMEMORY, with the status beside it. The status alone tells when packing has failed.
std::int32_t DoScanEye(std::uint8_t *pDst, const std::uint8_t *pSrc, NIDATA *pNi, std::uint32_t unReserved1,
                       std::int32_t *pStatus, std::int64_t llReserved2);
