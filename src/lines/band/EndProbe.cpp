/*
 * Decides whether ink runs far enough through a given centre along a slanted strip. The angle of a
 * probe is turned into a reach and a sideways drift, and the strip is walked both ways from the
 * centre until a position without ink. FLRTestObjectEnds derives the centres and the width of the
 * strip from a piece of line, and asks for such ink at both of its ends.
 */
#include "lines/band/EndProbe.h"

#include "image/wt/WTShear.h"
#include "lines/object/Bands.h"

#include <cmath>

namespace lines
{
namespace
{
constexpr int ONE = 100000; // a step of one pixel to the side

// The way of a probe from its centre.
struct ProbePath {
    int nReach;    // the positions up to one before this are looked at
    int iDrift;    // to the side for each position, in parts of ONE
    int iSideways; // 1 or -1, on the way forwards
};

ProbePath FLRBuildEndProbe(const FLREndProbe &probe, int iLength)
{
    const int iAngle = WTFoldAngle(probe.iProbeAngle);
    const double dCosine = std::abs(std::cos(iAngle * WT_RADIANS)), dSine = std::sin(iAngle * WT_RADIANS);
    if (probe.iProbeAxis == HORIZONTAL)
        return {int(dCosine * iLength), int(dSine * ONE), iAngle > 45000 ? -1 : 1};
    return {int(dSine * iLength), int(dCosine * ONE), iAngle > 90000 ? -1 : 1};
}

// The positions that have ink, without a break from the centre on. iWay is 1 or -1.
int CountInked(const DirectedMap &pixels, const FLREndProbe &probe, const ProbePath &path, int iHalfWidth, int iWay)
{
    const int nReach = std::min(path.nReach, iWay < 0 ? probe.iCentreAlong : pixels.along.iEnd - probe.iCentreAlong);
    // Starting at half a pixel rounds the drift to the nearest step. With iDrift 30000 the
    // fraction goes 50000, 80000, 110000, so the first step to the side comes at the second
    // position, and 10000 is carried over.
    int iAcross = probe.iCentreAcross, iFraction = ONE / 2, nInked = 0;
    for (; nInked + 1 < nReach; ++nInked) {
        iFraction += path.iDrift;
        if (iFraction >= ONE) {
            iFraction -= ONE;
            // The way back drifts to the opposite side, which keeps both halves on one line
            // through the centre.
            iAcross += iWay * path.iSideways;
            if (iWay < 0 ? iAcross < 0 : iAcross > pixels.across.iEnd)
                break;
        }
        if (!pixels.HasAny(probe.iCentreAlong + iWay * (nInked + 1), {iAcross - iHalfWidth, iAcross + iHalfWidth},
                           UNDER_ANALYSIS | ANY_LINE))
            break;
    }
    return nInked;
}

// The middle of the piece's first run across this position.
std::optional<int> MiddleAt(const DirectedMap &pixels, int iPosition, FLRRange across, std::uint8_t byLabel)
{
    for (int i = across.iStart; i <= across.iEnd; ++i) {
        if (pixels.At(iPosition, i) != byLabel)
            continue;
        int iLast = i;
        while (iLast < across.iEnd && pixels.At(iPosition, iLast + 1) == byLabel)
            ++iLast;
        return (i + iLast) / 2;
    }
    return {};
}
} // namespace

std::optional<int> FLRProbeAngle(int iLineAngle, Axis axis, int iLastUprightAngle)
{
    const bool bSuits = axis == HORIZONTAL ? iLineAngle <= 45000 || iLineAngle > 135000
                                           : iLineAngle >= 45000 && iLineAngle <= iLastUprightAngle;
    return bSuits ? std::optional(WTFoldAngle(iLineAngle + 90000)) : std::nullopt;
}

bool FLRTestEndProbe(const FLRPage &page, int iHalfWidth, const FLREndProbe &probe)
{
    const DirectedMap pixels(page.map, probe.iProbeAxis);
    const ProbePath path = FLRBuildEndProbe(probe, page.params.iMinLineLength);
    // The centre counts as one without being looked at: 20 positions back and 25 ahead give 46.
    return CountInked(pixels, probe, path, iHalfWidth, -1) + 1 + CountInked(pixels, probe, path, iHalfWidth, 1) >=
           page.params.iMinCandidateLength;
}

bool FLRTestEndProbes(const FLRPage &page, int iHalfWidth, const FLREndProbe &first, const FLREndProbe &second)
{
    return FLRTestEndProbe(page, iHalfWidth, first) && FLRTestEndProbe(page, iHalfWidth, second);
}

bool FLRTestObjectEnds(const FLRPage &page, FLRObject &piece, Axis axis, int &iProbeAngle)
{
    constexpr int LAST_UPRIGHT_ANGLE = 145000;
    FLRProjection &projection = piece.Across(axis);
    const bool bHasLine = FLRFindLines(piece, axis, 9 * FLRFilterProfile(projection) / 10) > 0;
    // A thickness of 6 gives an inset of 2. From 1 to 3 the division truncates to 0, and the
    // probes sit on the outermost positions.
    const int iThickness = bHasLine ? projection.bands[0].Length() : 1, iInset = (iThickness - 2) / 2;

    const DirectedMap pixels(page.map, axis);
    const FLRRange along = RangeOf(piece, axis), across = RangeOf(piece, Other(axis));
    const int iFirst = pixels.along.Holds(along.iStart + iInset) ? along.iStart + iInset : along.iStart;
    const int iLast = pixels.along.Holds(along.iEnd - iInset) ? along.iEnd - iInset : along.iEnd;
    const int iFirstMiddle = MiddleAt(pixels, iFirst, across, piece.byLabel).value_or(0);
    // A last position without the piece's label borrows the middle found at the first one.
    const int iLastMiddle = MiddleAt(pixels, iLast, across, piece.byLabel).value_or(iFirstMiddle);

    iProbeAngle = FLRProbeAngle(piece.iMeasuredAngle, axis, LAST_UPRIGHT_ANGLE).value_or(iProbeAngle);
    // The probes run across the piece, so the middle of its run is their centre along, and the
    // position on the piece their centre across. The full thickness serves as half width: 6 gives
    // a strip of 13 pixels.
    return FLRTestEndProbes(page, iThickness, {Other(axis), iProbeAngle, iFirstMiddle, iFirst},
                            {Other(axis), iProbeAngle, iLastMiddle, iLast});
}
} // namespace lines
