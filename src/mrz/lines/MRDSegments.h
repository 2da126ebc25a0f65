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

// Those of both bands, but for one that reaches the last column. False without memory.
bool FindSegments(const ConstPage &bw, const Bands &bands, List<Segment> (&lines)[2]);

// Characters that have run together get a gap in the labels where the other line has one.
void CutMergedCharacters(List<Segment> (&lines)[2], const Page &labels);

// Takes the strips in which the segments were found. Afterwards only the columns of these are still true.
void StraightenAlongSegments(const List<Segment> (&lines)[2], const Bands &bands, Strips &strips, StripWork &work);
} // namespace mrz
