// What the correction needs of the calibration files, kept from the start of the library to its end.
#pragma once

#include "base/Buffer.h"

namespace magnification
{
// The sizes that the scanner gave the chart's blocks, along one axis.
struct AxisScale {
    int nBlocks = 0;   // with the two margins
    int nStandard = 0; // pixels that each should have had
    LastingBuffer<int> sizes;

    // The margins, and all beyond them, are taken to be like their neighbours.
    int SizeOf(int nBlock) const { return sizes[nBlock < 1 ? 1 : nBlock < nBlocks - 1 ? nBlock : nBlocks - 2]; }
};

struct IMCalibration {
    AxisScale across, down;
    int nTotalCount = 0; // of the blocks that the files list
};

// By MAGNIFICATION_FEEDER or MAGNIFICATION_FLATBED. Null where there is none. The caller holds LOCK_MAGNIFICATION.
const IMCalibration *FindCalibration(int nUnit, int nResolution);
} // namespace magnification
