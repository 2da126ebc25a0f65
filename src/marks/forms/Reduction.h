// The gray copy on which a form is searched, and the cores of its marks.
#pragma once

#include "image/Page.h"

namespace omr
{
struct Reduction {
    PageBuffer gray; // empty when there is no memory
    std::uint8_t byThreshold = 0;
};

// Of a gray or RGB page, in its size or, with a shift of 1, in half of it.
Reduction OMRResizeImage(const ConstPage &page, int nShift);

// 255 where any pixel of the window round a pixel reaches the threshold, else 0: strokes thinner than the window
// vanish, and of filled marks the cores remain. A window of 3 leaves the outermost pixels 0. Empty without memory.
PageBuffer ThresholdDilate(const ConstPage &gray, int nWindow, std::uint8_t byThreshold);

// In pixels of the reduction, whatever its scale. It is odd.
constexpr int WindowAt(int nResolution)
{
    return 3 * (nResolution / 100) | 1;
}

// By how many pixels of the page a mark is taken to reach beyond its core.
constexpr int MarginAt(int nResolution)
{
    return WindowAt(nResolution) - 2;
}
} // namespace omr
