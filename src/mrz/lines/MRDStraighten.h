// Makes bent lines run along the rows of their strip.
#pragma once

#include "mrz/MRDRecords.h"

namespace mrz
{
// The work memory of the steps that resample the strips.
struct StripWork {
    Strips spare;
    Buffer<double> curves; // for each line and column the row of the line's centre

    explicit StripWork(int nWidth) : spare(MakeStrips(nWidth)), curves(MakeRows<double>(MOST_LINES, nWidth)) {}
    explicit operator bool() const { return spare && curves; }
    std::span<double> Curve(int nLine) const
    {
        return {&curves[std::size_t(nLine) * spare.Width()], std::size_t(spare.Width())};
    }
};

// Between a pixel and its neighbour nStep bytes on. A fraction below 0 extrapolates, and the level then wraps.
inline std::uint8_t Interpolate(const std::uint8_t *pPixel, int nStep, double dFraction)
{
    return std::uint8_t(int(pPixel[0] * (1 - dFraction) + pPixel[nStep] * dFraction));
}

// A straight piece of a curve through (dX, dY), from column xFrom up to xTo.
void DrawSlope(std::span<double> curve, int xFrom, int xTo, double dX, double dY, double dSlope);
void CurveThroughBoxes(std::span<const MRDCharBox> boxes, std::span<double> curve);

// Moves the curve of each of the two or three lines onto the row that is given for it.
void Straighten(Strips &strips, StripWork &work, std::span<const double> rows);
} // namespace mrz
