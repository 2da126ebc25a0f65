// The measurements on a stream. They know nothing of pages, and take their lengths in pixels. Areas are never empty.
#pragma once

#include "carrier/formpaper/Common.h"

#include <optional>
#include <span>

namespace formpaper
{
// ---- The backing

// From the even rows at the top of the area, each of which is compared with the one nRowDistance below. A row with
// nLeastCount pixels that are off by nTolerance is the first of the paper.
std::optional<Backing> cfpDetectBackground(const Area &area, int nTolerance, int nRowDistance, int nLeastCount);

// ---- Profiles: a count for each row or column

using Profile = std::span<int>;
using ConstProfile = std::span<const int>;

// Both count the paper pixels that differ by the backing's tolerance from a neighbour nDistance away: above or below
// for the rows from yFrom on, left or right for the columns. The second is false when there is no memory.
void cfpRowHistogram(const ConstPage &lum, Backing backing, int nDistance, int yFrom, Profile rows);
bool cfpColumnHistogram(const ConstPage &lum, Backing backing, int nDistance, Profile columns);

// For each row the pixels that differ from the one below, or from the one nDistance to the right, on the paper less a
// margin at both its ends.
void cfpEdgeHistogram(const Area &area, Backing backing, int nMargin, int nDistance, Profile rows);

// ---- Searches in them

struct PeakSearch {
    int nInner, nOuter; // radii: of a peak, and of the window whose sum must reach the threshold
    int nThreshold;
    int nLeastSpan = 0;
};

// From just inside the first peak to just inside the last. Of a single peak the end lies before the begin.
std::optional<Span> cfpGetPosition(ConstProfile profile, const PeakSearch &search);

// The place nearest the middle whose sum, over less than nRadius each way, is below the threshold, or reaches it. A
// line does so at no more than nThickest places in a row.
std::optional<int> cfpGetEdgePosition_Blank(ConstProfile profile, int nRadius, int nThreshold);
std::optional<int> cfpGetEdgePosition_CutLine(ConstProfile profile, int nRadius, int nThreshold, int nThickest);

// ---- Sprocket holes

// How one margin is scanned, from the outside in.
struct HoleScan {
    int xStart, nWidth; // of the columns in which the paper's edge is sought
    int nDirection;     // 1 rightwards, -1 leftwards
    Span holes;         // where they may lie, from that edge
    Span runs;          // how wide they may be
    int nGap;           // twice so many other pixels end a run
    int nSmoothing;     // rows each way
    int nLeastBacking;  // pixels beside the paper from which the row's own backing is known
    Backing backing;
    int nOffset;                       // the backing looks so much darker through a hole
    int nTolerance, nChannelTolerance; // of its luminance there, and of red, green and blue
};

// For each row the width of its hole, or 0. False when there is no memory.
bool cfpHolesHistogram(const Area &area, const HoleScan &scan, Profile marks);

struct HoleRow {
    int nHoles;   // of a page
    Span lengths; // of one
    int nPitch, nTolerance;
};

struct HoleGap {
    int nPosition; // half-way between the page's last hole and the next
    int nHoleSize;
};

// Nothing unless all the holes up to there follow one another at the pitch. The first may be missing.
std::optional<HoleGap> cfpSeekHolePos(ConstProfile marks, const HoleRow &expected);
} // namespace formpaper
