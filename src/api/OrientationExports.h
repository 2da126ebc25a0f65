// What the crop exports use of AutoOrientation.
#pragma once

#include "base/Outcome.h"
#include "image/Page.h"

#include <cstdint>

// All that AutoOrientation does once its arguments are checked, for a body that runs in an export's frame. The page may
// be the one at *pDes. Of the record it reads InImage.XRes, YRes and CurPages and OutImage.Rotate, AOMode and AOArea;
// it writes OutImage.ImageWidth and ImageHeight, and OutImage.BW.BytesPerLine for black and white.
Outcome INT_AutoOrientation(const ConstPage &page, std::uint8_t **pDes, NIDATA &ni);
