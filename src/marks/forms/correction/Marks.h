// The marks of a scanned form, in pixels of the page.
#pragma once

#include "base/List.h"
#include "marks/forms/layout/Corners.h"

namespace omr
{
// No form has so many, and sorting the specks of a page of noise would take minutes.
constexpr int MOST_MARKS = 50000;

// The dark regions of a map that is smaller than the page by the shift, in the order of their first pixels, grown by
// the margin. What lies along the edge of the map is no mark. False when there is no memory.
bool OMRLabelDarkRegions(const ConstPage &cores, int nShift, int nMargin, List<OMRMarkBox> &marks);

// Drops the marks with fewer pixels. With 0 that is half of a usual mark's, and the largest then come first. False
// when there is no memory.
bool OMRFilterMarkSize(List<OMRMarkBox> &marks, int nLeastPixels);

// Finds the corner marks, and adds a made-up mark for each corner that has none. 0, ERR_NOTSUPPORT without marks,
// ERR_ENGINE for unusable corners, or ERR_LOWMEMORY.
int OMRDetectTemplateMode(List<OMRMarkBox> &marks, const ConstPage &gray, int nShift, int nResolution,
                          CornerMarks &corners);
} // namespace omr
