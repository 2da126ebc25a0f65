// Hue in whole degrees, saturation and value in percent. Everything here is free of branches, so that a loop with
// "omp simd" round it becomes vector code; what the loop does not use of an Hsv costs nothing.
#pragma once

#include <algorithm>

struct Hsv {
    int nHue, nSaturation, nValue;

    bool operator==(const Hsv &) const = default;
};

// The integer quotient, cut toward zero, by way of a division that vectors have. Exact for dividends within 2^23: a
// quotient that is not whole lies further from the next whole number than a float is rounded.
constexpr int SmallQuotient(int nDividend, int nDivisor)
{
    return int(float(nDividend) / float(nDivisor));
}

// Hue 0 to 360, both included: a red with a trace of blue has 360. Grays have hue and saturation 0.
constexpr Hsv PercentHsv(int nRed, int nGreen, int nBlue)
{
    const int nMax = std::max(nRed, std::max(nGreen, nBlue));
    const int nChroma = nMax - std::min(nRed, std::min(nGreen, nBlue));
    const int nSector = nRed == nMax ? (nGreen < nBlue ? 360 : 0) : nGreen == nMax ? 120 : 240;
    const int nLean = nRed == nMax ? nGreen - nBlue : nGreen == nMax ? nBlue - nRed : nRed - nGreen;
    // Not std::max(n, 1): the compiler makes a branch of that to spare the division, and then no vectors.
    return {nSector + SmallQuotient(60 * nLean, nChroma + (nChroma == 0)),
            SmallQuotient(100 * nChroma, nMax + (nMax == 0)), nMax * 25701 >> 16}; // 100 * nMax / 255
}
