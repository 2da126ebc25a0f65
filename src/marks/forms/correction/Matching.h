// How the marks of a scan answer to those of its description.
#pragma once

#include "base/List.h"
#include "marks/Forms.h"
#include "marks/forms/Common.h"
#include "marks/forms/correction/Warp.h"

namespace omr
{
// Lists the centres row by row, without those that repeat a neighbour, behind the four that lie nearest to the corners
// of the box round them all. There is a mark at least. False when there is no memory.
bool OMRCornerDistances(std::span<const OMRMarkBox> marks, List<OMRPoint> &points);

struct MappedPoint {
    double x, y; // may be NaN or far off
};

// By the projective transform that takes the one quad onto the other. Empty when there is no memory.
List<MappedPoint> OMRPerspectivePoints(const Quad &to, const Quad &from, std::span<const OMRPoint> points);

// Whether the other marks lie where a fit by the corner marks has them, within so many pixels. Half of those expected
// are enough, and so are half of those on the scan: a description may list the answers too, and few are filled in. True
// where the corner marks are all there is to go by. The first points of both are the corners.
bool ConfirmFit(std::span<const OMRPoint> onScan, std::span<const MappedPoint> expected, double dReach);

// The crossings of lines through the form, row by row.
struct Grid {
    int nColumns = 0;
    List<OMRPoint> points; // empty when there is no memory
};

// The lines are the edges of the form, and the columns and rows of the described points on which a mark lies.
Grid OMRMatchMarks(FormSize size, std::span<const MappedPoint> marks, std::span<const OMRPoint> described);
} // namespace omr
