// Columns that the scanner spoils all down the page. They are marked as bad in a column map, which then names a sound
// neighbour to be read in their place. Both searches find nothing when a page is too small or memory is short.
#pragma once

#include "crop/engine/Records.h"

namespace crop
{
struct CalibrationSearch {
    Resolution resolution;
    int nBacking = 0, nLumDiff = 0; // backgroundVal, BackgroundLumDiff
    ConstPage top = {};             // the kept rows above the page
    // Zero-filled tables, or none when the line is not to be corrected. A column gets a shift of 3 to 7, a row 0x80 and
    // at the ends of a stretch 1 to 7 more.
    CDCCalibrationLine correction = {};
};

// A bright streak near the middle of a black backing, in the first rows of the page or else in its last.
bool cdcDetectBGCalibrationLine(const SourceRows &rows, const CalibrationSearch &search, const CDCColumnMap &columns);

struct BadPixelSearch {
    Resolution resolution;
    int nDiffThr = 0; // pixels that differ by less are alike
    bool bPageMode = false;
    bool bAdaptive = false;           // a column needs more to pass, or must look sound at the top and the bottom
    std::uint8_t byRaisedRegions = 0; // a bit for each eighth of the width in which it needs more still
    int nSideRange = 0;               // so many columns at each side stay in use; 0 with nDoDetectSideDiff
};

// Dead and stuck sensor elements. Gives the number of groups of them.
int cdcGetBadPixels_8u(const SourceRows &rows, const BadPixelSearch &search, const CDCColumnMap &columns);
} // namespace crop
