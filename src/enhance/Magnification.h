// A scanner's errors of scale: measured once on a printed chart of 24 mm squares, and taken out of every page.
#pragma once

#include "image/Page.h"

#include <string>

// Loads the calibration files of that folder, and forgets them. 0, ERR_ENGINE without a folder, or ERR_LOWMEMORY.
std::int32_t IM_Initialize(const std::string &folder);
void IM_Terminate();

// A gray or RGB page with its scale corrected, or a copy where it is too large or the unit has no calibration for just
// this resolution. False without memory. The caller holds LOCK_MAGNIFICATION.
PageBuffer IM_ImageMagnification(const ConstPage &src, const MagnificationParameters &parameters);

// Measures a gray scan of the chart and writes the feeder's calibration for that resolution into the folder.
// ERR_NOTSUPPORT for an unknown type of chart; ERR_LOWMEMORY, also for an unknown resolution; ERR_ENGINE when no grid
// is found or the files cannot be written, and those that were there stay whole.
std::int32_t Proofread_Main(const ConstPage &chart, int nResolution, int nChartType, const std::string &folder);
