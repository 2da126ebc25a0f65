// Along which edge of the page the zone lies, how it slants, and how large its characters are.
#pragma once

#include "mrz/MRDRecords.h"

#include <optional>

namespace mrz
{
constexpr int EDGE_BAND = WORKING_DPI; // the zone lies within an inch of an edge

enum Side { SIDE_TOP, SIDE_LEFT, SIDE_BOTTOM, SIDE_RIGHT, SIDES };

// Angle and size are those after the side has been turned to the bottom.
struct ZoneSide {
    Side side = SIDE_TOP;
    double dAngle = 0; // degrees by which the lines fall to the right
    CharSize size;
};

// Takes a map of ink, and clears it of specks. Nothing is found on a page without ink. 0 or ERR_LOWMEMORY.
int FindZoneSide(const Page &map, std::optional<ZoneSide> &found);
} // namespace mrz
