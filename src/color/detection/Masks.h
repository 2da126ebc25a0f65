// Operations on masks: gray pages that hold MASK_OUT, MASK_IN, or the lIndex of a colour.
#pragma once

#include "color/detection/Planes.h"

namespace bgp
{
// Takes out the pixels that are of no interest. The mask has the size of the page.
void bgpCheckImageCOI(const ConstPage &page, ColorFilter filter, int nRange, const Page &mask);

// Each pass takes out the frame of the mask and every pixel beside one that is not MASK_IN. MSG_SUCCESS or
// MSG_LOWMEMORY.
int bgpPatternErosion(const Page &mask, int nPasses);

// Grows MASK_OUT by one pixel up, down, left and right. False when there is no memory.
PageBuffer bgpMaskDilation(const ConstPage &mask);

void bgpMaskFillValue(const Page &mask, std::uint8_t byFrom, std::uint8_t byTo);

// A box in RGB or LCC.
struct BGPTargetColor {
    static constexpr int ALL_CHANNELS = 3;

    int nSelectChannel = ALL_CHANNELS; // the one that is tested
    Triple nValue = {};                // the centre
    Triple nRangeL = {}, nRangeH = {}; // so many levels below and above it are inside
};

// marked becomes a copy of the mask with byMark on the pixels MASK_IN that lie inside the box. Returns their number.
int bgpMarkTargetColor(const PlaneTriple &planes, const BGPTargetColor &box, const ConstPage &mask, const Page &marked,
                       std::uint8_t byMark);

// Carries the marks of the map over to the pixels of a page's mask that take part. MSG_SUCCESS or MSG_LOWMEMORY.
int bgpMarkROIColor(const ColorPlanes &planes, const Page &maskROI, Resolution resolution);
} // namespace bgp
