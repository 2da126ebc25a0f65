// Distances from the centre do not tell a shape from one that is bent otherwise. Two tests confirm a model, given the
// point of the contour that stands for its start: by how the contour winds round its centre, and by its proportions.
#pragma once

#include "analysis/orientation/signatures/Signature.h"

namespace orientation
{
bool AOContourProfileMatch(const CentredContour &contour, int nStart, const AOSignatureModel &model);
bool AOContourRotatedExtent(const CentredContour &contour, int nStart, const AOSignatureModel &model);

// Their steps, with which the models are measured too. The winding is the angle, in radians, that the contour has gone
// round its centre at each of its points.

void AOContourWinding(const CentredContour &contour, int nStart, bool bStartsAbove, std::span<double> winding);
// Gives the winding as if it had been measured from point nStart.
void AOWindingShift(std::span<const double> winding, int nStart, std::span<double> shifted);
WindingProfile AOProfileToBytes(std::span<const double> winding);
// Width and height once the point is straight below the centre; 0 for a point on it.
WTDoublePoint ExtentWithPointBelow(const CentredContour &contour, int nPoint);
} // namespace orientation
