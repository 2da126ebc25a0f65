// An image that the caller hands over in several bands, one below the other.
#pragma once

#include "Quillmarch.h"

#include <cstdint>

static_assert(sizeof(MULTIBANDIMAGE) == 76);

// The addresses of unLine rows from row unY on, each at pixel unX, for FreeMemoryInternal to free. Null when the bands
// do not hold these rows, when the arguments describe no image, and when there is no memory; the log says which.
std::uint8_t **ConvertMULTIBANDToImage2D_Offset(std::int32_t nBands, const MULTIBANDIMAGE *pBands,
                                                std::uint8_t byBitsPerPixel, std::uint16_t unX, std::uint16_t unY,
                                                std::uint32_t unPixel, std::uint32_t unLine,
                                                std::uint32_t unBytesPerLine);
