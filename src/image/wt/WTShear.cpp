// The shifts come from whole numbers alone once the tangent is known, so that equal slopes always give equal shifts.
#include "image/wt/WTShear.h"

#include <cmath>
#include <cstdlib>

namespace
{
constexpr int ONE = 100000; // a shift of one pixel

double Tangent(int nAngle)
{
    return std::tan(WTFoldAngle(nAngle) * WT_RADIANS);
}

// nFactor times the shift from one row or column to the next, counted against the direction of the axis.
double Drift(int nAngle, int nFactor)
{
    return WTIsSteep(nAngle) ? nFactor / Tangent(nAngle) : nFactor * Tangent(nAngle);
}

int Nearest(double d)
{
    return int(d >= 0.0 ? d + 0.5 : d - 0.5);
}
} // namespace

int WTFoldAngle(int nAngle)
{
    nAngle %= 180000;
    return nAngle < 0 ? nAngle + 180000 : nAngle;
}

bool WTIsSteep(int nAngle)
{
    const int nFolded = WTFoldAngle(nAngle);
    return nFolded >= 45000 && nFolded < 135000;
}

int WTShearSpread(int nAngle, int nLines)
{
    return std::abs(Nearest(Drift(nAngle, nLines)));
}

void WTShearShifts(int nAngle, int nLines, std::int32_t *pShifts)
{
    const int nDrift = Nearest(Drift(nAngle, nLines));
    const int nDirection = nDrift > 0 ? -1 : 1;
    const int nStep = std::abs(int(Drift(nAngle, ONE)));
    int nShift = std::max(nDrift, 0);
    int nFraction = 0;
    for (int i = 0; i < nLines; ++i) {
        pShifts[i] = nFraction >= ONE / 2 ? nShift + nDirection : nShift;
        nFraction += nStep;
        if (nFraction >= ONE) {
            nFraction -= ONE;
            nShift += nDirection;
        }
    }
}
