// What a record asks of the carrier-sheet module.
#pragma once

#include "carrier/CarrierSheet.h"
#include "image/Record.h"

constexpr bool MayShowCarrierSheet(const NIDATA &ni)
{
    return !(ni.OutImage.AutoCrop & AUTOCROP_NO_CARRIER_SHEET);
}

constexpr bool AsksForMerge(const NIDATA &ni)
{
    return ni.InImage.ScanType == DUPLEX && (ni.OutImage.Merge2Side & MERGE_SIDES);
}

// If the record asks for a merge, the angles of the two sides are left 0.
CarrierRequest CarrierRequestOf(const NIDATA &ni);

// The same for the one side that a crop export is given, whose angle may be meant for that side of a merged image.
CarrierRequest CarrierRequestOfSide(const NIDATA &ni, const CropRequest &request);

// Whether the page analysed last is a side of a merged image, and the record asks for that.
bool IsMergedPage(const NIDATA &ni);
