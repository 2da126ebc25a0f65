// The reduced copies of a page on which its colours are measured.
#pragma once

#include "color/ColorDetection.h"
#include "color/detection/Steps.h"

namespace bgp
{
enum class Reduction {
    NEAREST,
    MEAN_OF_NINE, // evens out hatching and halftone screens
};

// The page at nDpi both ways, gray or RGB. False when there is no memory.
PageBuffer bgpScaleRGB(const ConstPage &page, Resolution resolution, int nDpi, Reduction reduction);

using PlaneTriple = std::array<Page, 3>;

// All planes are packed and of one size. Of a gray page R, G, B and L are the same, and C1 and C2 are 128.
struct ColorPlanes {
    int nChannels = 0; // 1 for a gray page, 3 for colour
    int nDpi = 0;
    PlaneTriple rgb, lcc;
    Page map;            // the samples of the mask; later the lIndex of the colour that a sample belongs to
    int nBackground = 0; // samples that were MASK_IN at first
    PageBuffer memory;

    explicit operator bool() const { return bool(memory); }
    SampleGrid Grid() const { return {map, {nDpi, nDpi}}; }
};

// A page with the mask of its pixels that take part. The two cover the same area, each at its own resolution.
struct MaskedImage {
    ConstPage image;
    Resolution imageResolution;
    ConstPage mask;
    Resolution maskResolution;
};

// Samples at nDpi, smoothed. With bFillPrint a sample that takes no part gets the colour of a neighbour that does, so
// that smoothing spreads no ink over the paper. False when there is no memory.
ColorPlanes bgpScaleToRGBLCC(const MaskedImage &source, int nDpi, bool bFillPrint);
} // namespace bgp
