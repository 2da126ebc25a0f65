// DeskewCrop of a flatbed scan: the documents are cut out, their edges are cleaned, the first is handed out, and the
// others wait for GetMultipleImage.
#include "api/crop/Flatbed.h"

#include "api/crop/EdgeExports.h"
#include "api/MultiStreamExports.h"
#include "base/Lifetime.h"
#include "image/scale/Rotate.h"

namespace
{
// Cuts the documents out of a flatbed scan and spreads them over several calls. CropFlatbedScan
// checks the depth, then CutAndHandOut drops the leftovers of the previous scan, runs the
// multi-crop module, cleans the cut documents if asked, hands out the first and stores the rest.
// The store is shared with other exports and is touched under LOCK_MULTI_STREAM.
// SettleFlatbedRequest and RunMultiCropOn build and run the request, and serve other exports of
// flatbed scans too.
constexpr LogForm FLATBED_CROP = {LOG_API, "INT_DeskewCrop"};

using Cut = MultiCropCut;

// What becomes of the documents, by OutImage.Rotate: with any bit set in OutImage.AutoCrop, and with none.
constexpr struct {
    // OptionOf uses OutImage.Rotate itself as the row index, so the order of the rows must follow
    // the ROTATE_ values.
    MultiCropOption cropped, uncropped;
} OPTIONS[] = {
    {{Cut::BOX, 0, 2}, {Cut::STRAIGHT, 0, 0}},                                           // ROTATE_NONE
    {{Cut::STRAIGHT, 0, 0}, {Cut::SCAN_STRAIGHT, 0, 3}},                                 // ROTATE_DESKEW
    {{Cut::STRAIGHT, MCD_TURN_BY_PRINT, 4}, {Cut::SCAN_STRAIGHT, MCD_TURN_BY_PRINT, 6}}, // ROTATE_DESKEW_BY_PRINT
    {{Cut::BOX, ANGLE_90, 9}, {Cut::SCAN, ANGLE_90, 11}},                                // ROTATE_DESKEW_90
    {{Cut::BOX, ANGLE_270, 13}, {Cut::SCAN, ANGLE_270, 15}},                             // ROTATE_DESKEW_270
    {{Cut::BOX, ANGLE_180, 17}, {Cut::SCAN, ANGLE_180, 19}},                             // ROTATE_DESKEW_180
};

MultiCropOption OptionOf(const NIOUTIMAGE &out)
{
    // With six rows, a Rotate of 6 or more would read past the table, and gets MCD_STRAIGHTEN
    // instead.
    if (out.Rotate >= std::size(OPTIONS))
        return MCD_STRAIGHTEN;
    return out.AutoCrop ? OPTIONS[out.Rotate].cropped : OPTIONS[out.Rotate].uncropped;
}

// OutImage.EdgeAutoModeFactor is not passed on: a flatbed's documents are cleaned with the usual one.
NIDATA CleanupRecordOf(const NIDATA &ni, const ConstPage &document)
{
    // Starts from zero, so that a field not copied below counts as not requested. The fields for
    // cropping and turning stay out, as the module has dealt with them.
    NIDATA record = {};
    std::memcpy(record.Model, ni.Model, sizeof record.Model);
    record.InImage = ni.InImage;
    // Has to follow the copy of InImage, which would otherwise overwrite the description of the
    // cut document with that of the scan.
    DescribeSource(record, document);
    NIOUTIMAGE &out = record.OutImage;
    // Asking for the document's own format keeps the layout unchanged. CleanDocument depends on
    // this when it views the result with document.format.
    out.OutMode = std::uint16_t(document.format);
    out.Gray.BackgroundColor = ni.OutImage.Gray.BackgroundColor;
    out.Color = ni.OutImage.Color;
    out.Edge = ni.OutImage.Edge;
    out.EdgeCleanup = ni.OutImage.EdgeCleanup;
    // The comparison asks for the full mask, so a mode that shares just some of its bits is not
    // replaced. Clearing comes before setting, so that a bit common to both modes survives.
    if ((out.EdgeCleanup & EDGE_TAIWANIDCARDBORDER) == EDGE_TAIWANIDCARDBORDER) {
        QM_LOG(FLATBED_CROP,
               "Warning!! MCD don't support EDGE_TAIWANIDCARDBORDER mode. Change to EDGE_TAIWANIDCARD.\n");
        out.EdgeCleanup = std::uint8_t((out.EdgeCleanup & ~EDGE_TAIWANIDCARDBORDER) | EDGE_TAIWANIDCARD);
    }
    return record;
}

// A document that the clean-up refuses stays as it is. Only a lack of memory fails.
Outcome CleanDocument(const NIDATA &ni, PageBuffer &document)
{
    NIDATA record = CleanupRecordOf(ni, document);
    QM_LOG(FLATBED_CROP, "Call EdgeCleanup().\n");
    std::uint8_t *pCleaned = nullptr;
    const Outcome outcome = INT_EdgeCleanup(document.pPixels, &pCleaned, record);
    // Takes ownership before the outcome is looked at, so that a buffer left by a failed clean-up
    // is released as well.
    Buffer<std::uint8_t> cleaned(pCleaned);
    if (outcome.Failed()) {
        QM_LOG(FLATBED_CROP, "DeskewCrop out - EdgeCleanup failed! Out=%d, Status=%d\n", outcome.lResult,
               outcome.lStatus);
        return outcome.lResult == ERR_LOWMEMORY ? NO_MEMORY : SUCCESS;
    }
    // A success without a buffer leaves the document as it was. The size comes from the record,
    // where INT_EdgeCleanup has written it.
    if (cleaned)
        document = {
            PackedView(pCleaned, int(record.OutImage.ImageWidth), int(record.OutImage.ImageHeight), document.format),
            std::move(cleaned)};
    return SUCCESS;
}

Outcome CutAndHandOut(const CropCall &call, DocInfo *pDocInfo)
{
    // Comes first, so that a scan that fails further down does not leave the documents of the
    // previous one waiting.
    if (const Outcome forgotten = ForgetWaitingDocuments(call.frame); forgotten.Failed())
        return forgotten;
    MultiCropAnswer answer =
        RunMultiCropOn(call, "DeskewCrop", SettleFlatbedRequest(call.ni, OptionOf(call.ni.OutImage)));
    if (answer.outcome.Failed())
        return answer.outcome;
    // The clean-up runs before anything is handed out, so a lack of memory ends the call with
    // *pDes not yet replaced. With neither of these modes the documents go out as they were cut.
    if (call.ni.OutImage.EdgeCleanup & (EDGE_AUTOMODE | EDGE_TAIWANIDCARD))
        for (CutDocument &document : answer.Documents())
            if (const Outcome cleaned = CleanDocument(call.ni, document.page); cleaned.Failed())
                return cleaned;

    // Where the answer is the scan as a whole there is no document to take an angle from, and
    // SkewAngle keeps its value.
    if (pDocInfo && !answer.bWholeScan)
        pDocInfo->SkewAngle = answer.documents[0].fAngle;
    // The exchange leaves an empty page in documents[0], so the first document is not kept a
    // second time when the answer moves into the store.
    HandOutDocument(call.frame, std::exchange(answer.documents[0].page, {}), 1, call.pDes, call.ni);
    // Held over both storing and counting, so that the count in the status belongs to this scan.
    // ForgetWaitingDocuments has released its own hold by now.
    const platform::Hold lock(platform::LOCK_MULTI_STREAM);
    return call.frame.Guard("DeskewCrop", [&] {
        KeepDocuments(std::move(answer));
        return Outcome{0, WaitingDocumentCount()};
    });
}

// For hosts that never start the library, and so never get these figures from TerminateLib.
void LogMemoryUsage()
{
    if ((DebugLevel & DEBUG_ANALYSIS) && nQMInitializeCount < 1) {
        QM_LOG(FLATBED_CROP, "Out: Current memory usage: %u\n", GetMemoryUsage());
        QM_LOG(FLATBED_CROP, "Out: Maximum memory usage: %u\n", GetPeakMemoryUsage());
    }
}
} // namespace

bool HasFlatbedDepth(const NIDATA &ni)
{
    // The depth of the pixels and the scan mode must agree. 24-bit pixels under a gray scan mode
    // are refused, although either alone would pass.
    const Format given = FormatOfSource(ni), named = FormatOfMode(ni.InImage.ScanMode);
    return (given == Format::GRAY || given == Format::RGB) && (named == given || named == Format::NONE);
}

MultiCropRequest SettleFlatbedRequest(NIDATA &ni, MultiCropOption option)
{
    NIOUTIMAGE &out = ni.OutImage;
    // Saved before the record is overwritten, because the request needs the caller's level in
    // background_in while the record keeps the module's.
    const std::uint8_t byBacking = ni.InImage.BackgroundColor;
    ni.InImage.BackgroundColor = MultiCropBacking(byBacking);
    // Has to precede the request, whose outFormat is derived from OutMode.
    if (!out.OutMode)
        out.OutMode = std::uint16_t(ScanModeOf(ni));
    return {.scan = {.format = FormatOfMode(ni.InImage.ScanMode)},
            .resolution = ResolutionOf(ni),
            .option = option,
            .IsAutoCrop = out.AutoCrop,
            .background_in = byBacking,
            .AdjCrop_Top = out.AdjCrop.Top,
            .AdjCrop_Bottom = out.AdjCrop.Bottom,
            .AdjCrop_Left = out.AdjCrop.Left,
            .AdjCrop_Right = out.AdjCrop.Right,
            .fill = {out.Color.BackgroundColorR, out.Color.BackgroundColorG, out.Color.BackgroundColorB},
            .back_gray_out = out.Gray.BackgroundColor,
            .outFormat = FormatOfMode(out.OutMode),
            .unFixedWidth = out.ImageWidth,
            .unFixedHeight = out.ImageHeight,
            .orientation = OrientationRequestOf(ni, AngleType::RIGHT_ANGLES)};
}

// The request is taken by value and completed in place. RunMultiCrop refers to the same object, so
// the module sees the pixels that the lambda puts in.
MultiCropAnswer RunMultiCropOn(const CropCall &call, const char *szExport, MultiCropRequest request)
{
    return RunMultiCrop(call.frame, szExport, request, [&] {
        // Without a format nothing is known about the size of the buffer, and the module refuses it unread.
        request.scan = request.scan.format == Format::NONE
                           ? ConstPage{call.pSrc, int(call.ni.InImage.Pixel), int(call.ni.InImage.Line)}
                           : SourceRegion(call.pSrc, call.ni);
        return SUCCESS;
    });
}

// Looks at lResult alone. CropFlatbedScan therefore names an unsupported depth itself.
const char *NameOfOutcome(Outcome outcome)
{
    switch (outcome.lResult) {
    case 0:
        return "Success";
    case ERR_LOWMEMORY:
        return "Fail-Low Memory";
    case ERR_NOTSUPPORT:
        return "not support";
    default:
        return "unknow fail";
    }
}

Outcome ForgetWaitingDocuments(const ExportFrame &frame)
{
    const platform::Hold lock(platform::LOCK_MULTI_STREAM);
    return frame.Guard("MCDFreeImageList", [] {
        DropWaitingDocuments();
        return SUCCESS;
    });
}

Outcome CropFlatbedScan(const CropCall &call, DocInfo *pDocInfo)
{
    if (!call.pDes)
        return NO_BUFFER;
    const bool bDepthFits = HasFlatbedDepth(call.ni);
    const Outcome outcome = bDepthFits ? CutAndHandOut(call, pDocInfo) : BAD_BITS;
    QM_LOG(FLATBED_CROP, "DeskewCrop out(%s)\n", bDepthFits ? NameOfOutcome(outcome) : "BITSUNSUPPORTED");
    LogMemoryUsage();
    return outcome;
}
