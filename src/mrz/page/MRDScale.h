// Brings a page to the reader's own resolution.
#pragma once

#include "image/Page.h"

namespace mrz
{
inline double Bilinear(int nUpperLeft, int nUpperRight, int nLowerLeft, int nLowerRight, double dRight, double dDown)
{
    return nUpperLeft * (1 - dRight) * (1 - dDown) + nUpperRight * dRight * (1 - dDown) +
           nLowerLeft * (1 - dRight) * dDown + nLowerRight * dRight * dDown;
}

// Gray or RGB, and nDpi in both directions. 0, ERR_LOWMEMORY, or ERR_NOTSUPPORT for other formats and for a side
// below two pixels, before or after. The scaled page is written only on success.
int MRDScaleImage(const ConstPage &src, int nDpi, PageBuffer &scaled);
} // namespace mrz
