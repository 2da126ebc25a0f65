// The gray plane that the first threshold method works on, and its thumbnail.
#pragma once

#include "Quillmarch.h"

#include <cstdint>

namespace bilevel
{
// Whether the page is the gray plane already: gray, without gaps, and of a brightness that needs no change.
bool IsGrayPlane(const NIDATA &ni, std::uint8_t byMean, std::uint8_t convertgamma);

// Fills pImage with the page in gray, Pixel * Line bytes; null leaves that out for a page that is its own gray plane.
// Fills pThumbnail with the means of the whole blocks of k by k pixels, one row after the other; k is 2, 3, 4 and 8.
// *pMean holds the mean level of the paper and afterwards the black point: the level that about k * k per cent of the
// thumbnail do not reach. Paper that is darker than 166 is brightened to 165, and with convertgamma any paper is
// brought there.
void Convert200dpiGamma(std::uint8_t *pImage, const std::uint8_t *pSrc, std::uint8_t *pThumbnail, const NIDATA *pNi,
                        std::uint8_t *pMean, std::uint8_t convertgamma);
void Convert300dpiGamma(std::uint8_t *pImage, const std::uint8_t *pSrc, std::uint8_t *pThumbnail, const NIDATA *pNi,
                        std::uint8_t *pMean, std::uint8_t convertgamma);
void Convert600dpiGamma(std::uint8_t *pImage, const std::uint8_t *pSrc, std::uint8_t *pThumbnail, const NIDATA *pNi,
                        std::uint8_t *pMean, std::uint8_t convertgamma);
void ConvertNdpiGamma(std::uint8_t *pImage, const std::uint8_t *pSrc, std::uint8_t *pThumbnail, const NIDATA *pNi,
                      std::uint8_t *pMean, std::uint8_t convertgamma);
} // namespace bilevel
