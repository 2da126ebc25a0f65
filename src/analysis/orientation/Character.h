// A blot of ink that may be a character, as the recognisers get it.
#pragma once

#include "image/maps/SketchContour.h"

#include <cmath>
#include <numbers>
#include <span>

namespace orientation
{
constexpr int MAX_CONTOUR_POINTS = 999;
constexpr double RADIANS_PER_DEGREE = std::numbers::pi / 180;
constexpr double DEGREES_PER_RADIAN = 180 / std::numbers::pi;

// Lines of text run in a direction of whole degrees, counter-clockwise from the x axis: 0 to 90 or 270 to 359.
constexpr int NO_DIRECTION = -1;

// Turns such lines level, in 1/1024.
struct LineTurn {
    int nSine, nCosine;

    explicit LineTurn(int nDirection)
        : nSine(int(1024 * std::sin(nDirection * RADIANS_PER_DEGREE))),
          nCosine(int(1024 * std::cos(nDirection * RADIANS_PER_DEGREE)))
    {
    }
};

struct AOCharacter {
    const SCContourRecord *pOutline; // clockwise; its last point is the first again
    int nHoles;

    std::span<const SCPoint> Points() const { return {pOutline->points, std::size_t(pOutline->count)}; }
};
} // namespace orientation
