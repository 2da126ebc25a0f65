// Straightening and cropping: a whole page in one call, or the pages of a moving scanner in two, the analysis and the
// read-out.
#include "api/crop/CropExports.h"

#include "analysis/orientation/Orientation.h"
#include "api/crop/CarrierRequest.h"
#include "api/crop/CropRequest.h"
#include "api/crop/Flatbed.h"
#include "api/OrientationExports.h"
#include "image/Destination.h"

#include <algorithm>
#include <cstdio>

namespace
{
constexpr int LARGEST_TURNED_AGAIN = 4; // inches: on a small page the print is easier to read once it is cropped

constexpr Outcome COMES_WITH_REAR = {0, SS_BLANKPAGE}; // the front of a merged image

// The name of a debug image, with the page number of the call's own record.
struct DumpName {
    char szName[40];

    DumpName(const CropCall &call, const char *szWhat)
    {
        // Four digits are kept, so page 12345 gives "QMCDC_2345_pSrc.tif".
        std::snprintf(szName, sizeof szName, "QMCDC_%04d_%s.tif", call.ni.InImage.CurPages % 10000, szWhat);
    }
};

// Both halves of a crop return through here. A failure drops what the engine has kept about the
// pages so far; a success, COMES_WITH_REAR included, leaves it for the read-out.
Outcome ResetAfterFailure(const LogPlace &place, Outcome outcome)
{
    if (outcome.Failed()) {
        QM_LOG_FROM(LOG_API, place, "Reset.\n");
        ResetCrop();
    }
    QM_LOG_FROM(LOG_API, place, "Out: msg=%d, status=%d\n", outcome.lResult, outcome.lStatus);
    return outcome;
}

// ---- The analysis

constexpr char ANALYSIS[] = "INT_DeskewCropCont"; // in the log

// Finds the angle, the outline and the size of the sheet without writing an image. The caller's
// record gets the size, and the SheetFound gets the rows still wanted and the angle asked for,
// which CropWholePage needs later.
Outcome Analyse(const CropCall &call, CropModes modes, DocInfo *pDocInfo, SheetFound &sheet)
{
    NIDATA &ni = call.ni;
    if (const Outcome dumped = call.frame.DumpSource(DumpName(call, "pSrc").szName, call.pSrc, ni); dumped.Failed())
        return dumped;
    LogCropFields(ni.OutImage, ANALYSIS);
    if (ScanModeOf(ni) < GRAYIMAGE) {
        QM_LOG_AS(LOG_API, ANALYSIS, "Error!!Bad value: pNi->InImage.ScanMode=%d\n", ni.InImage.ScanMode);
        return BAD_SCAN_MODE;
    }
    const std::optional<PageInRun> place = PlaceInRun(ni);
    if (!place)
        return UNSUPPORTED_DATA;
    const ConstPage source = SourceRegion(call.pSrc, ni);
    CropRequest request = CropRequestOf(ni, *place);
    request.modes = modes;
    std::optional<int> angleOfPrint;
    if (const Outcome turn = FindAngleOfPrint(source, ni, ANALYSIS, angleOfPrint); turn.Failed())
        return turn;
    // An angle found from the print goes before the one in the request. This must be settled
    // before the analysis, because CarrierRequestOfSide copies the angle into the request for a
    // merge.
    request.nAngle = angleOfPrint.value_or(request.nAngle);

    const CropAnswer found = MayShowCarrierSheet(ni)
                                 ? m2sCarrierSheet(source, request, CarrierRequestOfSide(ni, request))
                                 : AnalyseSheet(source, request);
    // Without memory nothing is passed on. After other failures the angle, the rows and the size
    // are still handed to the caller along with the error.
    if (found.outcome == NO_MEMORY)
        return NO_MEMORY;
    // The count of bad pixels has to fit 16 bits: 70000 is given as 65535, and a negative count as
    // 0.
    if (pDocInfo)
        *pDocInfo = {found.fSkewAngle, std::uint16_t(std::clamp(found.nBadPixels, 0, int(UINT16_MAX)))};
    sheet = {found.nRequestLines, request.nAngle};
    // With a fixed size the record holds what the caller wants, so the size found must not replace
    // it.
    if (WantsFixedSize(ni))
        QM_LOG_AS(LOG_API, ANALYSIS, "Out: Fixed Size Cropping mode.\n");
    else
        WriteResultSize(ni, found.nWidth, found.nHeight);
    // IsMergedPage speaks of the last page analysed, so this cannot be asked earlier. The front of
    // a merged image is reported as 0 by 0 and blank, because its pixels come out with the rear. A
    // failed analysis is not hidden by that.
    const bool bWithheld = !found.outcome.Failed() && !place->bRearSide && IsMergedPage(ni);
    if (bWithheld)
        WriteResultSize(ni, 0, 0);
    QM_LOG_AS(LOG_API, ANALYSIS,
              "Out: pfSkewedAngle=%f, plSrcRequestLines=%d, OutImage.ImageWidth=%d, OutImage.ImageHeight=%d\n",
              found.fSkewAngle, sheet.lRequestLines, ni.OutImage.ImageWidth, ni.OutImage.ImageHeight);
    return bWithheld ? COMES_WITH_REAR : found.outcome;
}

// ---- The read-out

constexpr LogForm READ_OUT = {LOG_API, "INT_GetDeskewCropContImage"};

// The record of the rows that follow a page: its columns, from the first row of their own buffer on.
NIDATA RecordOfFollowingRows(NIDATA ni, std::int32_t lLines)
{
    ni.InImage.y = 0;
    // A negative count becomes 0; turned into an unsigned number as it is, -1 would mean
    // 4294967295 rows.
    ni.InImage.Line = std::uint32_t(std::max(lLines, 0));
    return ni;
}

// The rows that follow the page. If the caller has given only a buffer or only a number of rows, that is passed on as
// it is, and the read-out logs a warning and ignores it.
ConstPage FollowingRows(const std::uint8_t *pSrcRequest, const NIDATA &record)
{
    const int nLines = int(record.InImage.Line);
    return pSrcRequest && nLines > 0 ? SourceRegion(pSrcRequest, record) : ConstPage{pSrcRequest, 0, nLines};
}

Outcome CheckReadOut(const CropCall &call)
{
    if (!call.pSrc || !call.pDes) {
        QM_LOG(READ_OUT, "Error!!Illegal input buffer: pSrc=%p, pDes=%p\n", call.pSrc, call.pDes);
        return NO_BUFFER;
    }
    if (ScanModeOf(call.ni) < GRAYIMAGE) {
        QM_LOG(READ_OUT, "Error!!Bad value: pNi->InImage.ScanMode=0x%d\n", call.ni.InImage.ScanMode);
        return BAD_SCAN_MODE;
    }
    return SUCCESS;
}

Outcome ReportImage(const CropCall &call, const CropReadAnswer &read)
{
    // The size goes into the record first, because the view for the dump is built from the record.
    WriteResultSize(call.ni, read.nWidth, read.nHeight);
    QM_LOG(READ_OUT, "Out: OutImage.ImageWidth=%d, OutImage.ImageHeight=%d\n", read.nWidth, read.nHeight);
    QM_LOG(READ_OUT, "Out: *pDes=%p\n", *call.pDes);
    if (const Outcome dumped = call.frame.Dump(DumpName(call, "pDes").szName, CroppedPageOf(*call.pDes, call.ni));
        dumped.Failed())
        return dumped;
    // A recognised card replaces the status of the read-out. TaiwanIDCard depends on this to tell
    // the front from the rear.
    if (read.nDetectedDocType == CARD_FRONT || read.nDetectedDocType == CARD_REAR)
        return {0, read.nDetectedDocType == CARD_FRONT ? SS_TAIWANIDCARDFRONT : SS_TAIWANIDCARDREAR};
    return read.outcome;
}

// Fetches the image of a page that has been analysed. The request to the engine holds no angle:
// that comes from what the analysis left behind, so the analysis must have run first.
Outcome ReadOut(const CropCall &call, const std::uint8_t *pSrcRequest, std::int32_t lRequestLines)
{
    NIDATA &ni = call.ni;
    const NIDATA following = RecordOfFollowingRows(ni, lRequestLines);
    Outcome outcome = call.frame.DumpSource(DumpName(call, "pSrcRequest").szName, pSrcRequest, following);
    if (outcome.Failed() || (outcome = CheckReadOut(call)).Failed())
        return outcome;
    // An OutMode of 0 means the same kind of image as the scan. It is written to the record before
    // CroppedFormatOf is asked below, and the caller finds it there afterwards.
    if (!ni.OutImage.OutMode)
        ni.OutImage.OutMode = std::uint16_t(ScanModeOf(ni));
    const std::optional<PageInRun> place = PlaceInRun(ni);
    if (!place)
        return UNSUPPORTED_DATA;

    // The fixed size is filled in each time, and nDoFixedSizeCrop tells whether it counts. It has
    // to be taken now, before ReportImage writes the size of the result over it.
    const CropReadRequest request{.IsRearSide = place->bRearSide,
                                  .page = SourceRegion(call.pSrc, ni),
                                  .following = FollowingRows(pSrcRequest, following),
                                  .resolution = ResolutionOf(ni),
                                  .format = CroppedFormatOf(ni),
                                  .nDoFixedSizeCrop = WantsFixedSize(ni),
                                  .nFixedWidth = int(ni.OutImage.ImageWidth),
                                  .nFixedHeight = int(ni.OutImage.ImageHeight)};
    const bool bBare = !MayShowCarrierSheet(ni), bMerged = IsMergedPage(ni);
    // The front of a merged image ends here without an output, and the rear brings the pixels of
    // both. A fixed size is the caller's wish and not a result, so it is not cleared.
    if (bMerged && !place->bRearSide) {
        if (!request.nDoFixedSizeCrop)
            WriteResultSize(ni, 0, 0);
        return COMES_WITH_REAR;
    }
    const char *szWhere =
        bBare ? "GetDeskewCropContImage:cdcReadImage" : "GetDeskewCropContImage:m2sCSReadMergedImage or m2sCSReadImage";
    // Guard hands back an Outcome alone, so the whole answer is kept out here, where ReportImage
    // can take the size and the card type from it.
    CropReadAnswer read;
    outcome = call.frame.Guard(szWhere, [&] {
        // A merged page that gets this far is a rear. Without carrier sheets bMerged is false as
        // well, so the three ways exclude each other.
        read = (bBare ? cdcReadImage : bMerged ? m2sCSReadMergedImage : m2sCSReadImage)(request, call.pDes);
        return read.outcome;
    });
    return outcome.Failed() ? outcome : ReportImage(call, read);
}

// ---- A whole page

struct CroppedPage {
    Outcome outcome;
    // The resolution of the cropped page, not of the scan; it stays empty if the analysis ended
    // the work.
    Resolution resolution = {};
};

// A sheet that was turned on its side has the scan's two resolutions the other way round.
Resolution ResolutionAfterTurn(const NIDATA &ni, int nAngle)
{
    // Adding 360 makes a negative remainder positive, and adding 45 rounds to the nearest right
    // angle. For -90 this is 315 / 90 = 3, odd, so on its side; for 44 it is 449 / 90 = 4, even,
    // so upright.
    const bool bOnItsSide = (nAngle % 360 + 360 + 45) / 90 % 2 != 0; // by the nearest right angle
    return bOnItsSide ? Resolution{ni.InImage.YRes, ni.InImage.XRes} : ResolutionOf(ni);
}

CroppedPage CropWholePage(const CropCall &call, DocInfo *pDocInfo, CropModes modes)
{
    SheetFound sheet;
    const Outcome analysed = INT_DeskewCropCont(call, modes, pDocInfo, sheet);
    // The front of a merged image is no failure, but there is nothing to read out for it, so it
    // stops here too.
    if (analysed.Failed() || analysed == COMES_WITH_REAR)
        return {analysed};
    // The whole page is in the one buffer, so no following rows are passed.
    return {INT_GetDeskewCropContImage(call, nullptr, 0), ResolutionAfterTurn(call.ni, sheet.nAngle)};
}

// A second turn needs a record that asks for turning by print and leaves the size free. With
// AOMODE_FAINT_PRINT already set it would repeat the search that the second turn makes.
bool MayBeTurnedAgain(const NIDATA &ni)
{
    return TurnsByPrint(ni) && !(ni.OutImage.AutoCrop & AUTOCROP_FIXED_SIZE) &&
           ni.OutImage.AOMode != AOMODE_FAINT_PRINT;
}

bool IsTurnedAgain(const NIDATA &ni, const CroppedPage &cropped)
{
    const NIOUTIMAGE &out = ni.OutImage;
    // A width of 0 is the withheld front of a merged image, which has no pixels to turn. At 300
    // dpi the limit is 4 * 300 = 1200 pixels each way: 1050 by 650 is turned again, 1300 by 650 is
    // not.
    return !cropped.outcome.Failed() && MayBeTurnedAgain(ni) && out.ImageWidth > 0 &&
           out.ImageWidth <= 1u * LARGEST_TURNED_AGAIN * cropped.resolution.nX &&
           out.ImageHeight <= 1u * LARGEST_TURNED_AGAIN * cropped.resolution.nY;
}

// The outcome is then that of the turn.
Outcome TurnSmallPageAgain(const CropCall &call, const CroppedPage &cropped, const char *szCaller)
{
    if (!IsTurnedAgain(call.ni, cropped))
        return cropped.outcome;
    QM_LOG_AS(LOG_API, szCaller, "Out: %s already finished!!AutoOrientation begins.\n", szCaller);
    // The turn gets its own copy of the record, with the resolution of the cropped page and its
    // own orientation settings. The caller's Rotate and AOMode stay as they are, and only the new
    // size is copied back.
    NIDATA turned = call.ni;
    turned.InImage.XRes = std::uint16_t(cropped.resolution.nX);
    turned.InImage.YRes = std::uint16_t(cropped.resolution.nY);
    turned.OutImage.Rotate = ROTATE_DESKEW_BY_PRINT;
    turned.OutImage.AOMode = AOMODE_FAINT_PRINT;
    // The cropped page is both the source and the place of the result, which INT_AutoOrientation
    // allows.
    const Outcome outcome = INT_AutoOrientation(CroppedPageOf(*call.pDes, call.ni), call.pDes, turned);
    if (!outcome.Failed())
        WriteResultSize(call.ni, int(turned.OutImage.ImageWidth), int(turned.OutImage.ImageHeight));
    QM_LOG_AS(LOG_API, szCaller, "Out: %s already finished!!AutoOrientation ends.\n", szCaller);
    return outcome;
}

// When the page has been cropped, there may be no memory to turn it. One that takes the place of its scan is therefore
// finished elsewhere, so that a failure leaves the scan whole.
CroppedSheet CropAndTurn(const CropCall &call, DocInfo *pDocInfo, CropModes modes, const char *szCaller)
{
    // The direct way is taken if there is no output pointer, if no second turn can follow, or if
    // the output does not lie over the scan. In these cases a failed turn cannot cost the caller
    // the scan.
    if (!call.pDes || !MayBeTurnedAgain(call.ni) || !LiesOver(*call.pDes, SourceRegion(call.pSrc, call.ni))) {
        const CroppedPage cropped = CropWholePage(call, pDocInfo, modes);
        return {TurnSmallPageAgain(call, cropped, szCaller), cropped.outcome.lStatus};
    }
    std::uint8_t *pWork = nullptr;
    // The same work with a block of its own as the output. That is not the buffer of the scan, so
    // the inner call goes the direct way.
    const CroppedSheet sheet = CropAndTurn({call.frame, call.pSrc, &pWork, call.ni}, pDocInfo, modes, szCaller);
    const Buffer<std::uint8_t> work(pWork);
    // Success without a block is the front of a merged image: there is nothing to hand over, and
    // its outcome goes back as it is.
    if (!work || sheet.outcome.Failed())
        return sheet;
    const Outcome handed = HandOverResult(call.pDes, CroppedPageOf(pWork, call.ni), SourceRegion(call.pSrc, call.ni));
    // The crop itself succeeded and left the engine's run going, so a failure to hand the page
    // over has to reset it here.
    return handed.Failed() ? CroppedSheet{ResetAfterFailure(LOG_HERE, handed)} : sheet;
}

} // namespace

void ResetCrop()
{
    // One hold covers both resets, so other work under this lock does not find the runs cleared
    // and the carrier-sheet state still there.
    const platform::Hold busy(platform::LOCK_CROP);
    ResetCropRuns();
    m2sResetM2S();
}

// The pointers choose the action. A source is analysed; no source but an output pointer is an
// error and ends the run; neither of them is a request to reset, which succeeds.
Outcome INT_DeskewCropCont(const CropCall &call, CropModes modes, DocInfo *pDocInfo, SheetFound &found)
{
    QM_LOG(LOG_API, "In\n");
    QM_LOG(LOG_API, "In: pSrc=%p, pDes=%p, pNi=%p, pDocInfo=%p, plSrcRequestLines=%p\n", call.pSrc, call.pDes, &call.ni,
           pDocInfo, &found.lRequestLines);
    if (call.pSrc)
        return ResetAfterFailure(LOG_HERE, Analyse(call, modes, pDocInfo, found));
    if (call.pDes) {
        QM_LOG(LOG_API, "Error!!Illegal input buffer: pSrc=%p\n", nullptr);
        return ResetAfterFailure(LOG_HERE, NO_BUFFER);
    }
    QM_LOG(LOG_API, "Reset.\n");
    ResetCrop();
    return SUCCESS;
}

Outcome INT_GetDeskewCropContImage(const CropCall &call, const std::uint8_t *pSrcRequest, std::int32_t lRequestLines)
{
    QM_LOG(LOG_API, "In\n");
    const NIINIMAGE &in = call.ni.InImage;
    QM_LOG(LOG_API, "In: pSrc=%p, pDes=%p, pNi=%p, pSrcRequest=%p, lSrcRequestLines=%d\n", call.pSrc, call.pDes,
           &call.ni, pSrcRequest, lRequestLines);
    QM_LOG(LOG_API, "In: pNi->InImage.ScanType=%d, pNi->InImage.ScanMode=%d\n", in.ScanType, in.ScanMode);
    QM_LOG(LOG_API, "In: pNi->InImage.CurPages=%d\n", in.CurPages);
    QM_LOG(LOG_API, "In: pNi->InImage.x=%d, pNi->InImage.Pixel=%d, lSrcRequestLines=%d\n", in.x, in.Pixel,
           lRequestLines);
    // Refused arguments count as a failure here too, so a bad read-out request also ends the run.
    return ResetAfterFailure(LOG_HERE, ReadOut(call, pSrcRequest, lRequestLines));
}

// Crops a page in one call. The sheet carries the outcome of the whole work and, apart from it,
// the status of the crop, which a second turn would otherwise hide.
CroppedSheet INT_DeskewCrop(const CropCall &call, DocInfo *pDocInfo)
{
    QM_LOG(LOG_API, "DeskewCrop In\n");
    // These two refusals come before the engine is touched, so they do not reset a run that is
    // under way.
    if (!call.pSrc)
        return {NO_BUFFER};
    if (ScanModeOf(call.ni) < GRAYIMAGE)
        return {BAD_SCAN_MODE};
    // A flatbed scan goes its own way and brings no separate crop status.
    if (call.ni.InImage.ScanType == FLATBED)
        return {CropFlatbedScan(call, pDocInfo)};
    const CroppedSheet sheet = CropAndTurn(call, pDocInfo, {.bWholePage = true}, __func__);
    if (pDocInfo && !sheet.outcome.Failed())
        QM_LOG(LOG_API, "Out: SkewedAngle=%f\n", pDocInfo->SkewAngle);
    QM_LOG(LOG_API, "Out: msg=%d, status=%d\n", sheet.outcome.lResult, sheet.outcome.lStatus);
    return sheet;
}

Outcome CropOnOtherBacking(const CropCall &call, DocInfo *pDocInfo)
{
    // The same way as for a whole page, but with the backing switched and without the separate
    // crop status.
    return CropAndTurn(call, pDocInfo, {.bWholePage = true, .bSwitchBackground = true}, "SwitchBackground").outcome;
}

int32_t DeskewCrop(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, DocInfo *pDocInfo, int32_t *pStatus)
{
    ExportRules rules = CROP_RULES;
    rules.bSourceFirst = true;
    // A flatbed scan or a bad request between two pages must not end their run. INT_DeskewCropCont and
    // INT_GetDeskewCropContImage end it themselves when they fail.
    rules.pfnAfterFault = std::exchange(rules.pfnAfterFailure, nullptr);
    return ExportFrame::Run({LOG_HERE, pSrc, pNi, pStatus, rules}, [&](ExportFrame &frame) {
        // The separate crop status is dropped here, so after a second turn the caller sees the
        // status of the turn.
        return INT_DeskewCrop({frame, pSrc, pDes, frame.ni}, pDocInfo).outcome;
    });
}

int32_t DeskewCropCont(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, DocInfo *pDocInfo, int32_t *pStatus,
                       int32_t *plSrcRequestLines)
{
    return ExportFrame::Run({LOG_HERE, pSrc, pNi, pStatus, CROP_RULES}, [&](ExportFrame &frame) {
        // The row count is required even if the call is just a reset with null buffers.
        if (!plSrcRequestLines) {
            QM_LOG_AS(LOG_API, ANALYSIS, "Error!!Bad value: pNi=%p, plSrcRequestLines=%p\n", pNi, nullptr);
            return NO_RECORD;
        }
        // Starts from the caller's own number, so an analysis that ends before it has a count
        // writes the same number back.
        SheetFound found = {*plSrcRequestLines};
        const Outcome outcome = INT_DeskewCropCont({frame, pSrc, pDes, frame.ni}, {}, pDocInfo, found);
        *plSrcRequestLines = found.lRequestLines;
        return outcome;
    });
}

int32_t GetDeskewCropContImage(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const uint8_t *pSrcRequest,
                               int32_t *pStatus, int32_t lSrcRequestLines)
{
    return ExportFrame::Run({LOG_HERE, pSrc, pNi, pStatus, CROP_RULES}, [&](ExportFrame &frame) {
        // This follows DeskewCropCont for the same page. The rows in pSrcRequest are those asked
        // for there through plSrcRequestLines; a null buffer with 0 rows means that none follow.
        return INT_GetDeskewCropContImage({frame, pSrc, pDes, frame.ni}, pSrcRequest, lSrcRequestLines);
    });
}
