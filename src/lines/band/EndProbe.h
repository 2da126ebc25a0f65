// Looks for a crossing line at the end of a short piece of line, along a strip that is laid through the end.
#pragma once

#include "lines/object/Object.h"

namespace lines
{
struct FLREndProbe {
    Axis iProbeAxis; // along which the strip runs
    int iProbeAngle;
    int iCentreAlong, iCentreAcross;
};

// The perpendicular of a line's angle. Nothing for an angle that does not suit the line's direction: more than 45
// degrees from it, or for an upright line beyond iLastUprightAngle.
std::optional<int> FLRProbeAngle(int iLineAngle, Axis axis, int iLastUprightAngle);

// Whether the object's own or marked pixels run through the centre for 4 mm without a break.
bool FLRTestEndProbe(const FLRPage &page, int iHalfWidth, const FLREndProbe &probe);
bool FLRTestEndProbes(const FLRPage &page, int iHalfWidth, const FLREndProbe &first, const FLREndProbe &second);

// Whether a thin piece ends on a crossing line at both ends. Where the angle of the piece does not suit the axis, the
// probes keep iProbeAngle, which is that of the piece before.
bool FLRTestObjectEnds(const FLRPage &page, FLRObject &piece, Axis axis, int &iProbeAngle);
} // namespace lines
