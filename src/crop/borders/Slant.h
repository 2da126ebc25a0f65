// The skew of a page in the forms that its geometry computes with: Slant for samples, PixelSlant for source pixels.
#pragma once

#include "crop/engine/Records.h"

#include <cmath>

namespace crop
{
// Rows count downwards, so sine and slope are those of the opposite angle. The top and bottom borders go dSlope rows
// down with each column, the left and right ones as many columns back with each row.
struct Slant {
    double dAngle = 0;
    double dSin = 0, dCos = 1, dSlope = 0;

    Slant() = default;
    explicit Slant(double dDegrees)
        : dAngle(dDegrees), dSin(std::sin(dDegrees * -CDC_RADIANS)), dCos(std::cos(dDegrees * -CDC_RADIANS)),
          dSlope(dSin / dCos)
    {
    }
};

// The skew in pixels of the source. Samples are square, but these pixels are not where the two resolutions differ: a
// turn then moves a point by other amounts across than down.
struct PixelSlant {
    double dAngle, dCos;
    double dSinX, dSinY; // columns for each row, and rows for each column

    PixelSlant(double dDegrees, Resolution resolution) : dAngle(dDegrees)
    {
        const Slant slant(dDegrees);
        dCos = slant.dCos;
        dSinX = slant.dSin * (double(resolution.nX) / resolution.nY);
        dSinY = slant.dSin * (double(resolution.nY) / resolution.nX);
    }
};

// Where an end and a side of the document meet that pass through these points.
inline CDCPoint CornerBetween(CDCPoint end, CDCPoint side, const PixelSlant &slant)
{
    const double dCos2 = slant.dCos * slant.dCos, dSin2 = slant.dSinX * slant.dSinY;
    return {tr(side.x * dCos2 + end.x * dSin2 + (side.y - end.y) * slant.dCos * slant.dSinX),
            tr(side.y * dSin2 + end.y * dCos2 + (side.x - end.x) * slant.dCos * slant.dSinY)};
}

inline SamplePoint CornerBetween(SamplePoint end, SamplePoint side, const Slant &slant)
{
    const auto [x, y] = CornerBetween(CDCPoint{end.x, end.y}, CDCPoint{side.x, side.y}, {slant.dAngle, CDC_SAMPLE_DPI});
    return {x, y};
}

// The sideways offset of a slanted line after so many cells, computed with 12 bits of fraction.
class LineShift
{
  public:
    explicit LineShift(double dSlope) : m_llSlope(rd(dSlope * 4096)) {}
    int operator()(int nCells) const { return tr((nCells * m_llSlope + 2048) >> 12); }

  private:
    std::int64_t m_llSlope;
};
} // namespace crop
