// The region plane, which is to show what is document and what is backing, cell by cell.
#pragma once

#include "crop/borders/search/BorderSearch.h"

namespace crop
{
constexpr std::uint8_t REGION_OUTSIDE = 0, REGION_INSIDE = 0xFF;

// Planes of one size.
struct RegionPlanes {
    Page region;
    ConstPage edges;
    std::uint8_t byEdgeMask; // the marks that count
    int nResolution;
};

// Of the page in hand, which has a region.
RegionPlanes PlanesOf(const CDCInfo &info);

// On the chosen borders clears the region from the rim up to the edge of the document, which is looked for from the
// line through the border's point: outwards where marks reach beyond it, then inwards through the first mark.
void cdcSetROIBorders(const RegionPlanes &planes, const PerBorder<bool> &doSide, const PerBorder<SamplePoint> &points,
                      double dSlope);

// The same on the borders that a search has found.
void OutlineRegion(const BorderSearch &search);

// What is darker than the threshold next to the outside is shadow, up to these widths (negative, or 0 for none).
struct RegionShadows {
    ConstPage luminance = {};
    int nThreshold = 0;
    int nTop = 0, nBottom = 0;
};

// Flood-fills the outside as far as no marks stop it, and then extends it through the shadows. MSG_SUCCESS or
// MSG_LOWMEMORY.
int cdcFillROIBorders(const RegionPlanes &planes, const RegionShadows &shadows = {});
} // namespace crop
