// Two-level byte maps: a byte a pixel, 0 for background and 255 for marked pixels, rows packed. Other values belong to
// neither side and stay as they are.
#pragma once

#include <cstdint>

// One step over the eight neighbours, from one buffer into another. The first filter grows the marked areas with a fill
// value of 255 and shrinks them with 0, the second does the reverse. The destination is first filled, as far as it is
// given: it may be larger than the map. 0, or ERR_NOTSUPPORT after the fill for another fill value.
int ByteMapNeighbourFilter(const std::uint8_t *pSrc, int nWidth, int nHeight, std::uint8_t *pDst, int nDstWidth,
                           int nDstHeight, std::uint32_t unFill);
int ByteMapNeighbourFilter2(const std::uint8_t *pSrc, int nWidth, int nHeight, std::uint8_t *pDst, int nDstWidth,
                            int nDstHeight, std::uint32_t unFill);

// Marks the levels below the threshold, or with bMarkDark unset the others. The ratio is that of the unmarked to the
// marked pixels, 1 when none is marked. Always 0.
int ThresholdToByteMap(const std::uint8_t *pGray, int nWidth, int nHeight, std::uint8_t *pMap, int nReserved1,
                       int nReserved2, int nThreshold, int bMarkDark, double *pdRatio);

// Fills a rectangle, without its right column and bottom row, with 255 when at most 3 % of its 0 and 255 pixels are 0,
// and else with 0 and sets the flag. *pnMode becomes 1 when the former cleared any pixel; mode 8 asks to fill with 128
// whatever is there. Always 0.
int CleanByteMapRect(std::uint8_t *pMap, int nBytesPerLine, int nReserved, int nLeft, int nTop, int nRight, int nBottom,
                     std::int32_t *plCleared, std::int32_t *plMode);
