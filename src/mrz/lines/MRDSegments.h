// The pieces of ink of a zone of two lines, before anything is known of its characters.
#pragma once

#include "mrz/lines/MRDBands.h"
#include "mrz/lines/MRDRuns.h"
#include "mrz/lines/MRDStraighten.h"

namespace mrz
{
// Columns with ink between two without; its rows are those of the band.
struct Segment : Run {
    enum Kind { WIDE, NARROW, PAIRED } kind = WIDE;
    double dInkRow = 0; // where the centre of the line is taken to be
};

// Finds the segments of both bands, but for one that reaches the last column, and straightens the strips along them.
// The segments keep the places that they had before. False without memory.
bool StraightenAlongSegments(Strips &strips, StripWork &work, const Bands &bands, List<Segment> (&lines)[2]);

// Characters that have run together get a gap in the labels where the other line has one.
void CutMergedCharacters(List<Segment> (&lines)[2], const Page &labels);
} // namespace mrz
