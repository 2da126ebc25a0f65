// Distances from the centre do not tell a shape from one that is bent otherwise. Two tests confirm a model, given the
// point of the contour that stands for its start: by how the contour winds round its centre, and by its proportions.
#pragma once

#include "analysis/orientation/signatures/Signature.h"

namespace orientation
{
bool AOContourProfileMatch(const CentredContour &contour, int nStart, const AOSignatureModel &model);
bool AOContourRotatedExtent(const CentredContour &contour, int nStart, const AOSignatureModel &model);

// Their steps, with which the models are measured too. A winding has a value in radians for each point.

void AOContourWinding(const CentredContour &contour, int nStart, bool bStartsAbove, std::span<double> winding);
// As if it had been measured from another of its points.
void AOWindingShift(std::span<const double> winding, int nStart, std::span<double> shifted);
WindingProfile AOProfileToBytes(std::span<const double> winding);
// Width and height once the point is straight below the centre; 0 for a point on it.
WTDoublePoint ExtentWithPointBelow(const CentredContour &contour, int nPoint);
} // namespace orientation
