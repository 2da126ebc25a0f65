// From the fields of a record to the requests of the carrier-sheet module.
#include "api/crop/CarrierRequest.h"

CarrierRequest CarrierRequestOf(const NIDATA &ni)
{
    const unsigned unCrop = ni.OutImage.AutoCrop, unMerge = ni.OutImage.Merge2Side;
    CarrierRequest carrier = {.nCheckCarrierSheet = MayShowCarrierSheet(ni),
                              .nIsA5Sheet = !(unCrop & AUTOCROP_NO_A5_SHEET),
                              .nIsNotTopAlignedDoc = (unCrop & AUTOCROP_NOT_TOP_ALIGNED) != 0};
    const bool bVertical = unMerge & MERGE_VERTICAL, bFixedOrder = unMerge & MERGE_FIXED_ORDER;
    // Without a merge, carrier.merge stays empty, and CarrierRequestOfSide relies on that.
    // MERGE_NO_FLIP counts only in a vertical merge, and MERGE_REAR_FIRST only with a fixed order.
    if (AsksForMerge(ni))
        carrier.merge = {.nIsVerticalMerge = bVertical,
                         .nFrontVerticalNoFlip = bVertical && (unMerge & (MERGE_NO_FLIP | MERGE_TURN_EACH_SIDE)),
                         .nDisableSideRecognize = bFixedOrder,
                         .nDoSideInvert = bFixedOrder && (unMerge & MERGE_REAR_FIRST)};
    return carrier;
}

CarrierRequest CarrierRequestOfSide(const NIDATA &ni, const CropRequest &request)
{
    CarrierRequest carrier = CarrierRequestOf(ni);
    // The angle goes to the side that this call is about; that of the other side stays 0.
    if (carrier.merge && (ni.OutImage.Merge2Side & MERGE_TURN_EACH_SIDE))
        (request.place.bRearSide ? carrier.merge->nRearRotateAngle : carrier.merge->nFrontRotateAngle) = request.nAngle;
    return carrier;
}

bool IsMergedPage(const NIDATA &ni)
{
    // The record is tested first, so the module is not asked about a merge that the caller did not
    // want. Its answer is about the last page analysed, so this must be called after the analysis.
    if (!MayShowCarrierSheet(ni) || !AsksForMerge(ni))
        return false;
    m2sIsCarrierSheet(); // for its log line: the type is forgotten when a rear is passed through
    return IsSideOfMergedImage();
}
