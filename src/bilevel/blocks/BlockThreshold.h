// Which pixels of the gray plane become black.
#pragma once

#include "Quillmarch.h"

#include <cstdint>

namespace bilevel
{
// Packs the record's page into pDst, OutImage.BW.BytesPerLine bytes a row, as Gray2BW packs white and black. pImage is
// the page in gray; thumbnail and edge map are its own, for blocks of 2, 3, 4 and 8 pixels. nLevel is the limit where
// there are no edges. 0, ERR_LOWMEMORY, or ERR_EXCEPTION when pDst is shorter than the record says.
std::int32_t ThresholdBlock200dpi(const std::uint8_t *pThumbnail, const std::uint8_t *pEdgeMap,
                                  const std::uint8_t *pImage, std::uint8_t *pDst, const NIDATA *pNi, int nLevel,
                                  int nEdgeParam);
std::int32_t ThresholdBlock300dpi(const std::uint8_t *pThumbnail, const std::uint8_t *pEdgeMap,
                                  const std::uint8_t *pImage, std::uint8_t *pDst, const NIDATA *pNi, int nLevel,
                                  int nEdgeParam);
std::int32_t ThresholdBlock600dpi(const std::uint8_t *pThumbnail, const std::uint8_t *pEdgeMap,
                                  const std::uint8_t *pImage, std::uint8_t *pDst, const NIDATA *pNi, int nLevel,
                                  int nEdgeParam);
std::int32_t ThresholdBlockNdpi(const std::uint8_t *pThumbnail, const std::uint8_t *pEdgeMap,
                                const std::uint8_t *pImage, std::uint8_t *pDst, const NIDATA *pNi, int nLevel,
                                int nEdgeParam);
} // namespace bilevel
