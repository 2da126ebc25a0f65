#include "lines/Params.h"

#include "image/wt/WTShear.h"

#include <cmath>

namespace lines
{
FLRRequest::FLRRequest(const FormLinesRequest &request)
    : byRemoveMode(request.byRemoveMode),
      iLinePixelLength(request.sLinePixelLengthIn300dpi == NO_LENGTH
                           ? NO_LENGTH
                           : request.sLinePixelLengthIn300dpi * request.wResolution / 300)
{
}

int FLRRequest::ProjectedLength(int iAngle) const
{
    return iLinePixelLength == NO_LENGTH ? NO_LENGTH : FLRProjectLength(iLinePixelLength, iAngle);
}

int FLRPage::RequiredLength(int iAngle) const
{
    const bool bGiven = request.iLinePixelLength != FLRRequest::NO_LENGTH;
    return FLRProjectLength(bGiven ? request.iLinePixelLength : params.iMinLineLength, iAngle);
}

// From 135 degrees on the cosine is negative, and the result up to a pixel shorter than the nearest.
int FLRProjectLength(int iLength, int iAngle)
{
    const int iFromAxis = WTFoldAngle(iAngle) - (WTIsSteep(iAngle) ? 90000 : 0);
    return std::abs(int(iLength * std::cos(iFromAxis * WT_RADIANS) + 0.5));
}
} // namespace lines
