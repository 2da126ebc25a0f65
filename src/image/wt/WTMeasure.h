// Measures and cuts out objects along their own direction. Angles are in thousandths of a degree, of any size.
#pragma once

#include "image/wt/WTGeometry.h"
#include "image/wt/WTImage.h"

#include <cstdint>

// An image whose pixels are the storage of the array.
struct WTImageBuffer : WTImage {
    WTArray pixels;
};

// The end of a segment of 16 mm that leaves pStart at this angle, nResolution being the dots per inch. The angle plus
// 180000 is the opposite direction.
int WTPointAlongAngle(const WTPoint *pStart, WTPoint *pEnd, int nAngle, int nResolution);

// Copies the box of an image, sheared so that lines at the angle become vertical or, for flat angles, horizontal. What
// the box does not cover is byFill. pShifts, which may be null, receives how far each row or column has moved.
int WTProjectObjectAtAngle(int nPool, const WTImage *pImage, const WTBox *pBox, int nAngle, WTImageBuffer *pOut,
                           WTArray *pShifts, std::uint8_t byFill);

constexpr std::uint32_t WT_STEEPPROFILE = 1;
constexpr std::uint32_t WT_FLATPROFILE = 2;

// Counts the pixels in the box that have a bit of byMask, along lines at the angle and across them. Of the two
// directions the steep one fills profile A, from left to right, with the shift of each row, the flat one profile B,
// from top to bottom, with the shift of each column. The arrays of a profile not asked for may be null.
int WTMeasureObjectAtAngle(const WTImage *pImage, const WTBox *pBox, int nAngle, std::uint8_t byMask,
                           WTArray *pProfileA, WTArray *pShiftsA, WTArray *pProfileB, WTArray *pShiftsB,
                           std::uint32_t unWhich);
