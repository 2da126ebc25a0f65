// Lines, angles and bounds of points.
#pragma once

#include "image/wt/WTArray.h"

#include <cstdint>

struct WTPoint {
    std::int32_t x, y;
};

struct WTDoublePoint {
    double x, y;
};

constexpr int WT_FITX = 1;      // x against y, for lines near the vertical
constexpr int WT_FITY = 2;      // y against x, for lines near the horizontal
constexpr int WT_FITBETTER = 3; // whichever is closer to the points

// The least-squares line a x + b y + c = 0 through the points. The quality is 100 for an exact fit and loses 5 for
// every square pixel of the mean squared distance along the axis of the fit. Each output may be null. WT_NOLINE, and
// nothing written, for fewer than two points, another mode, and where WT_FITBETTER meets points that are all the same.
int WTFitLine(const WTPoint *pPoints, int nPoints, double *pdA, double *pdB, double *pdC, int nMode, int *pnQuality);

// Where the line through pPoint in that direction meets the line through the other two. WT_BADVALUE, and nothing
// written, for parallel lines.
int WTIntersectLines(const WTPoint *pPoint, const WTPoint *pDirection, const WTPoint *pFirst, const WTPoint *pSecond,
                     WTDoublePoint *pResult);

// The largest of an array of 32-bit numbers. WT_PARAERROR for null and WT_BADVALUE for an empty array look like any
// other number: ask only for arrays that hold something.
int WTArrayMax(const WTArray *pArray);

// The angle, in degrees, of the line a x + b y + c = 0.
int WTAtanDegrees(double dA, double dB, double *pdResult);

int WTPointBounds(const WTDoublePoint *pPoints, int nPoints, double *pdMinY, double *pdMaxY, double *pdMinX,
                  double *pdMaxX);
