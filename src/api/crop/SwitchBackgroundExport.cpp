// A scan on another backing. The crop engine does that for a fed sheet, the multi-crop module for a flatbed.
#include "api/crop/Flatbed.h"
#include "base/ProductData.h"
#include "image/Destination.h"

namespace
{
// Puts a scan on another backing, choosing the way by ScanType. A flatbed scan goes through the
// multi-crop module with the request shared with the flatbed crop, and HandOverPage delivers the
// page. Other scans go to CropOnOtherBacking, the one branch that receives pDocInfo.
constexpr char SWITCH_EXPORT[] = "SwitchBackground"; // in the log
constexpr LogForm SWITCH = {LOG_API, SWITCH_EXPORT};

constexpr int DARKEST_LIGHT_BACKING = 128;

MultiCropRequest SwitchRequestOf(NIDATA &ni)
{
    MultiCropRequest request = SettleFlatbedRequest(ni, MCD_SWITCH_BACKGROUND);
    // Without a format RunMultiCropOn passes the buffer on without measuring a region, and the
    // module refuses it.
    if (ni.InImage.ScanMode & JPEGACCESS)
        request.scan.format = Format::NONE;
    const ProductRecord product = ProductData();
    request.up_reduce_mm = product.adBackgroundSwitch[0];
    request.down_reduce_mm = product.adBackgroundSwitch[1];
    request.left_reduce_mm = product.adBackgroundSwitch[2];
    request.right_reduce_mm = product.adBackgroundSwitch[3];
    request.between_two_doc_dist_mm = product.adBackgroundSwitch[4];
    return request;
}

Outcome HandOverPage(const CropCall &call, PageBuffer &page)
{
    WriteResultSize(call.ni, page.nWidth, page.nHeight);
    call.frame.Dump("SwitchBackground_FB_out.tif", page);
    // With no buffer from the caller, the page's own block is moved out and nothing is copied. The
    // dump has to come before this, while the page still owns its pixels.
    if (!*call.pDes) {
        ReplaceDestination(call.pDes, std::move(page.block));
        return SUCCESS;
    }
    Destination destination(call.pDes, SourceRegion(call.pSrc, call.ni), Room::RESIZED); // *pDes may be the scan
    const Outcome made = destination.Make(page.nWidth, page.nHeight, page.format);
    if (!made.Failed()) {
        CopyPixels(page, destination.page);
        destination.HandOver();
    }
    return made;
}

Outcome SwitchOnFlatbed(const CropCall &call)
{
    if (!HasFlatbedDepth(call.ni))
        return BAD_BITS;
    // A level of 127 goes on, 128 is refused. The test must precede SwitchRequestOf, which
    // replaces BackgroundColor with the module's level.
    if (call.ni.InImage.BackgroundColor >= DARKEST_LIGHT_BACKING) {
        QM_LOG(SWITCH, "not support\n");
        return UNSUPPORTED_DATA;
    }
    MultiCropAnswer answer = RunMultiCropOn(call, SWITCH_EXPORT, SwitchRequestOf(call.ni));
    // The first document is read only after a success. Others in the answer are released with it,
    // and none is stored for GetMultipleImage.
    const Outcome outcome = answer.outcome.Failed() ? answer.outcome : HandOverPage(call, answer.documents[0].page);
    QM_LOG(SWITCH, "SwitchBackground out(%s)\n", NameOfOutcome(outcome));
    return outcome;
}
} // namespace

int32_t SwitchBackground(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, DocInfo *pDocInfo, int32_t *pStatus)
{
    const ExportRules rules{.bRegion = true, .szSourceDump = "SwitchBackground_in.tif"};
    const LogPlace place = LOG_HERE;
    return ExportFrame::Run({place, pSrc, pNi, pStatus, rules}, [&](ExportFrame &frame) {
        if (!pSrc || !pDes)
            return NO_BUFFER;
        if (ScanModeOf(frame.ni) < GRAYIMAGE)
            return BAD_SCAN_MODE;
        const CropCall call{frame, pSrc, pDes, frame.ni};
        if (frame.ni.InImage.ScanType == FLATBED)
            return SwitchOnFlatbed(call);
        return RunOnCropEngine(frame, place, [&] { return CropOnOtherBacking(call, pDocInfo); });
    });
}
