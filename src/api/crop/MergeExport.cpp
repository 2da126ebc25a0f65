// The front and the rear of a sheet, cropped and joined in one call.
#include "api/crop/CarrierRequest.h"
#include "api/crop/CropExports.h"
#include "api/crop/CropRequest.h"

namespace
{
// Joins two scanned sides into one image by way of the crop engine. RunMerge probes and dumps both
// sides, CheckCall validates the record, and MergeSides builds the requests, has SetAngles fill in
// the turns and calls m2sMergeTwoSides. A failure in either of the last two steps resets the crop
// state, while a successful merge leaves it alone. The record supplies the settings and receives
// the output mode and the size.
constexpr LogForm MERGE = {LOG_API, "Merge2Side"};

// By the bits MERGE_REAR_180.
constexpr int REAR_ANGLES[] = {0, 90, 270, 180};

// Carries the second source and the destination, which the frame does not get. The record is
// reached through frame.ni, so changes made by one step are seen by the next.
struct MergeCall {
    ExportFrame &frame;
    const std::uint8_t *pSrc, *pSrc2;
    std::uint8_t **pDes;
};

Outcome CheckCall(const MergeCall &call)
{
    const NIDATA &ni = call.frame.ni;
    // Tests the caller's record, not the copy without offset that RunMerge uses for probing and
    // dumping. A side has to start at the origin.
    if (ni.InImage.x || ni.InImage.y) {
        QM_LOG(MERGE, "Error!! Out=%d, Status=%d\n", UNSUPPORTED_DATA.lResult, UNSUPPORTED_DATA.lStatus);
        return UNSUPPORTED_DATA;
    }
    if (!call.pSrc || !call.pSrc2 || !call.pDes) {
        QM_LOG(MERGE, "Error!!Illegal input buffer: pSrc=%p, pSrc2=%p, pDes=%p\n", call.pSrc, call.pSrc2, call.pDes);
        return NO_BUFFER;
    }
    if (ScanModeOf(ni) < GRAYIMAGE) {
        QM_LOG(MERGE, "Error!!Bad value: pNi->InImage.ScanMode=0x%02X\n", ni.InImage.ScanMode);
        return BAD_SCAN_MODE;
    }
    if (!(ni.OutImage.Merge2Side & MERGE_SIDES)) {
        QM_LOG(MERGE, "Error!!Bad value: pNi->OutImage.Merge2Side=0x%X\n", ni.OutImage.Merge2Side);
        return {ERR_BADVALUE, SS_MODULEFAILED};
    }
    return SUCCESS;
}

// The turn that the record asks for applies to the merged image or, with MERGE_TURN_EACH_SIDE, to each side. In a
// vertical merge both sides get 180 degrees more, unless the record says otherwise; that leaves the first upright and
// the second upside down.
Outcome SetAngles(const TwoSides &sides, const NIDATA &ni, CropRequest &request, CarrierRequest &carrier)
{
    const unsigned unMerge = ni.OutImage.Merge2Side;
    const bool bEachSide = unMerge & MERGE_TURN_EACH_SIDE;
    // An angle of 0 counts as no request, so ofFront starts empty. The rear starts empty too, and
    // its print is looked at only when each side is turned by itself.
    std::optional<int> ofFront = request.nAngle ? std::optional(request.nAngle) : std::nullopt, ofRear;
    Outcome outcome = FindAngleOfPrint(sides.front, ni, MERGE.szFunction, ofFront);
    if (!outcome.Failed() && bEachSide)
        outcome = FindAngleOfPrint(sides.rear, ni, MERGE.szFunction, ofRear);

    // Dereferenced without a test, so the carrier request must hold merge options. CheckCall has
    // already turned away records without a MERGE_SIDES bit.
    MergeOptions &merge = *carrier.merge;
    merge.nGetRotateAngle = ofFront.has_value();
    merge.nFrontRotateAngle = bEachSide ? ofFront.value_or(0) : 0;
    // An angle found in the print goes before the one in the record. Dividing by MERGE_REAR_90
    // makes the bits an index: that bit alone gives 1 and so 90 degrees, both bits give 3 and so
    // 180.
    merge.nRearRotateAngle = ofRear.value_or(REAR_ANGLES[(unMerge & MERGE_REAR_180) / MERGE_REAR_90]);
    // The turn goes either to the sides or to the merged image, so one of the two places is 0.
    // Otherwise the front would be turned twice.
    request.nAngle = bEachSide ? 0 : ofFront.value_or(0);
    // The sums are not reduced here: a rear at 270 degrees becomes 450.
    if (merge.nIsVerticalMerge && !merge.nFrontVerticalNoFlip) {
        merge.nFrontRotateAngle += 180;
        merge.nRearRotateAngle += 180;
    }
    return outcome;
}

Outcome MergeSides(const MergeCall &call)
{
    NIDATA &ni = call.frame.ni;
    if (!ni.OutImage.OutMode)
        ni.OutImage.OutMode = std::uint16_t(ScanModeOf(ni));
    if (ni.InImage.ScanType != DUPLEX)
        return UNSUPPORTED_DATA;
    const TwoSides sides = {SourcePage(call.pSrc, ni), SourcePage(call.pSrc2, ni)};
    CropRequest request = CropRequestOf(ni, *PlaceInRun(ni));
    if (ni.InImage.BitsPerPixel == 32) // the colours of the record do not count for these
        request.edges.fill = {255, 255, 255};
    CarrierRequest carrier = CarrierRequestOf(ni);
    // Takes the fixed size out of the record now, because WriteResultSize puts the size of the
    // result into the same fields.
    const CropReadRequest output = {.format = CroppedFormatOf(ni),
                                    .nDoFixedSizeCrop = WantsFixedSize(ni),
                                    .nFixedWidth = int(ni.OutImage.ImageWidth),
                                    .nFixedHeight = int(ni.OutImage.ImageHeight)};
    if (const Outcome turned = SetAngles(sides, ni, request, carrier); turned.Failed())
        return turned;

    const CropReadAnswer merged = m2sMergeTwoSides(sides, request, carrier, output, call.pDes);
    WriteResultSize(ni, merged.nWidth, merged.nHeight);
    if (ni.InImage.BitsPerPixel == 1) // such a page has been refused
        ni.OutImage.BW.BytesPerLine = 0;
    if (merged.outcome.Failed())
        return merged.outcome;
    call.frame.LogResult(*call.pDes);
    call.frame.Dump("QMM2S_XXXX.tif", CroppedPageOf(*call.pDes, ni));
    return merged.outcome;
}

// The frame has probed the front.
Outcome ProbeAndDumpSides(const MergeCall &call, const NIDATA &record)
{
    Outcome outcome;
    // Capped before narrowing, so that a large size does not wrap round: 5000000000 bytes are
    // probed as 4294967295, not as 705032704.
    const auto unSize = std::uint32_t(std::min<std::uint64_t>(BytesUpToRegionEnd(record), UINT32_MAX));
    outcome.lResult = MemoryAllocationTest(call.pSrc2, 1, unSize, &outcome.lStatus);
    if (!outcome.Failed())
        outcome = call.frame.DumpSource("QMM2S_XXXX_pSrc1.tif", call.pSrc, record);
    return outcome.Failed() ? outcome : call.frame.DumpSource("QMM2S_XXXX_pSrc2.tif", call.pSrc2, record);
}

Outcome RunMerge(const MergeCall &call)
{
    const NIDATA record = WithoutOffset(call.frame.ni);
    Outcome outcome = ProbeAndDumpSides(call, record);
    if (outcome.Failed())
        return outcome;
    LogCropFields(record.OutImage, MERGE.szFunction);
    // With three null pointers the call skips the merge and goes on to the reset, which makes it a
    // way to clear the crop state.
    if (call.pSrc || call.pSrc2 || call.pDes) {
        outcome = CheckCall(call);
        // Only a finished merge returns here. A refused call or a failed merge falls through to
        // the reset and keeps its own outcome.
        if (!outcome.Failed() && !(outcome = MergeSides(call)).Failed())
            return outcome;
    }
    QM_LOG(MERGE, "Reset.\n");
    ResetCrop();
    return outcome;
}
} // namespace

int32_t Merge2Side(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const uint8_t *pSrc2, int32_t *pStatus)
{
    ExportRules rules = CROP_RULES;
    rules.bRegion = false;
    return ExportFrame::Run({LOG_HERE, pSrc, pNi, pStatus, rules}, [&](ExportFrame &frame) {
        QM_LOG(MERGE, "In: pSrc=%p, pDes=%p, pNi=%p, pSrc2=%p\n", pSrc, pDes, pNi, pSrc2);
        return RunMerge({frame, pSrc, pSrc2, pDes});
    });
}
