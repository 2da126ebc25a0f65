// The two ways to paint the background of a page. paper is a mask of the page's size; where it is MASK_OUT the page
// stays as it is.
#pragma once

#include "color/background/TargetColors.h"
#include "color/detection/Planes.h"

namespace bgp
{
// Pixels that belong to one of the colours become flat. That is decided on the guide: the reduced page, gray or RGB,
// with the map of the colours as its mask. MSG_SUCCESS or MSG_LOWMEMORY.
int bgpColorSnap(const TargetColors &targets, const MaskedImage &guide, const ConstPage &paper, const Page &page,
                 Resolution resolution);

// Paints all paper with the fill colour. With four bytes a pixel, the fourth bytes of the first row are copied to all
// other rows.
void bgpRemoveAllRegion(Rgb fill, const ConstPage &paper, const Page &page, Resolution resolution);
} // namespace bgp
