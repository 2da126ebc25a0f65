// The steps of a request, in their order. Those with a result give 0 or ERR_LOWMEMORY.
#pragma once

#include "image/maps/SketchContour.h"
#include "repair/holes/Records.h"

namespace holes
{
// Makes the gray copy, the edge mask and the maps of the record.
int PrepareWorkMaps(const ConstPage &src, int nResolution, PHRInfo &info);

// The contours of about a hole's size that lie wholly in the band.
int FindCandidates(const PHRInfo &info, SCContourContext &contours);
bool PHRIsJaggedContour(const SCContourRecord &contour);
bool PHRIsDegenerateContour(const SCContourRecord &contour);

// Adds to the lists, which are empty, and marks the edge mask. A list that fills up is ERR_LOWMEMORY too.
int PHRHoleDetect(const PHRInfo &info, const SCContourContext &contours, HoleLists &lists);

// Whether the boxes stand at a regular pitch along an edge of the page. If so they become that row, from one end of the
// edge to the other; if not they are left in disorder.
bool PHRCompleteHoleRow(int nWidth, int nHeight, bool bVertical, BoxRow &group);

// The end of the detection: holes in line with others gain, overlapping ones lose, and weak ones are dropped.
void KeepLikelyHoles(const PHRInfo &info, HoleLists &lists);

// In place. The boxes are in pixels of this page, and may lie anywhere.
int PHRHoleRepair(const Page &page, const HoleLists &lists);
} // namespace holes
