// Straightening and cropping: a whole page in one call, or the pages of a moving scanner in two, the analysis and the
// read-out.
#include "api/crop/CropExports.h"

#include "analysis/orientation/Orientation.h"
#include "api/crop/CropRequest.h"
#include "api/OrientationExports.h"
#include "base/Lifetime.h"
#include "base/MemoryWatch.h"
#include "crop/cleanup/Cleanup.h"

#include <cstdio>

namespace
{
constexpr int LARGEST_TURNED_AGAIN = 4; // inches: on a small page the print is easier to read once it is cropped

constinit CropRoad road;

// By the page number of the call's own record.
struct DumpName {
    char szName[40];

    DumpName(const CropCall &call, const char *szWhat)
    {
        std::snprintf(szName, sizeof szName, "QMCDC_%04d_%s.tif", call.ni.InImage.CurPages % 10000, szWhat);
    }
};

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

#define LOG_ANALYSIS(unLevel, ...) QM_LOG_AS(unLevel, "INT_DeskewCropCont", __VA_ARGS__)

void LogCropFields(const NIOUTIMAGE &out)
{
    LOG_ANALYSIS(LOG_API,
                 "In: pNi->OutImage.AutoCrop=0x%02X, pNi->OutImage.Rotate=%d, pNi->OutImage.BadPixelRemoval=0x%02X\n",
                 out.AutoCrop, out.Rotate, out.BadPixelRemoval);
    LOG_ANALYSIS(LOG_API, "In: pNi->OutImage.Merge2Side=0x%02X\n", out.Merge2Side);
    LOG_ANALYSIS(LOG_API, "In: pNi->OutImage.EdgeCleanup=0x%02X, pNi->OutImage.EdgeAutoModeFactor=%d\n",
                 out.EdgeCleanup, out.EdgeAutoModeFactor);
    LOG_ANALYSIS(LOG_API,
                 "In: pNi->OutImage.Edge.Top=%d, pNi->OutImage.Edge.Left=%d, pNi->OutImage.Edge.Right=%d, "
                 "pNi->OutImage.Edge.Bottom=%d\n",
                 out.Edge.Top, out.Edge.Left, out.Edge.Right, out.Edge.Bottom);
}

// A page number that does not count on begins another run.
void CountPage(int nPage)
{
    if (nPage <= road.nImageNum)
        road.bSeen = {};
    road.nImageNum = std::max(nPage, 1);
    LOG_ANALYSIS(LOG_API, "nImageNum=%d\n", road.nImageNum);
}

// Reads the settings when it is the first time, and says whether the page begins its side's run after all.
bool EnterRun(const NIDATA &ni, const PageInRun &place)
{
    const bool bFirstOfProcess = !road.settings;
    if (bFirstOfProcess)
        road.settings = ReadCropSettings(ni, place.bRearSide);
    CropSettings &settings = *road.settings;
    if ((ni.InImage.BackgroundType | settings.byBackgroundType) & BACKING_NONUNIFORM)
        settings.bUseBackgroundLum = settings.bUseBackgroundChr = false; // for good: it is the scanner that is so
    const bool bSeen = std::exchange(road.bSeen[place.bRearSide], true);
    if (!place.bFirst && bSeen && !bFirstOfProcess && !settings.bEveryPageIsFirst && nQMInitializeCount > 0)
        return false;

    cdcEngine().side[place.bRearSide].nSideOrderFlag = false;
    for (const CDCSide side : {CDC_FRONT, CDC_REAR}) {
        QMCDCAdjustBgSettings(side, BackingStepsOf(ni, settings));
        cdcEngine().side[side].nBadPixelsAdaptiveMode = settings.side[side].bBadPixelsAdaptive;
        cdcEngine().side[side].byBadPixelsSetRegionThr = settings.side[side].byBadPixelsRegions;
    }
    return true;
}

// The angle stays as it is where the print does not tell.
Outcome FindAngleOfPrint(const ConstPage &source, const NIDATA &ni, int &nAngle)
{
    if (!TurnsByPrint(ni) || !HasOrientationEngine())
        return SUCCESS;
    LOG_ANALYSIS(LOG_STEP, "AO: DetectAngle In\n");
    const DetectedAngle detected = DetectAngle(source, OrientationRequestOf(ni, AngleType::WHOLE_DEGREES));
    LOG_ANALYSIS(LOG_STEP, "AO: DetectAngle Out\n");
    if (detected.Found())
        nAngle = -(detected.lCode / ANGLE_CODES_PER_DEGREE % 360);
    return detected.outcome == FAULTED ? FAULTED : SUCCESS;
}

Outcome Analyse(const CropCall &call, CropModes modes, DocInfo *pDocInfo, std::int32_t &lRequestLines)
{
    NIDATA &ni = call.ni;
    if (const Outcome dumped = call.frame.DumpSource(DumpName(call, "pSrc").szName, call.pSrc, ni); dumped.Failed())
        return dumped;
    LogCropFields(ni.OutImage);
    CountPage(ni.InImage.CurPages);
    if (ScanModeOf(ni) < GRAYIMAGE) {
        LOG_ANALYSIS(LOG_API, "Error!!Bad value: pNi->InImage.ScanMode=%d\n", ni.InImage.ScanMode);
        return BAD_SCAN_MODE;
    }
    std::optional<PageInRun> place = PlaceInRun(ni);
    if (!place)
        return UNSUPPORTED_DATA;
    const ConstPage source = SourceRegion(call.pSrc, ni);
    place->bFirst = EnterRun(ni, *place);
    CDCRequest request = CropRequestOf(ni, *road.settings, *place);
    request.settings.options.IsPageMode |= modes.bWholePage;
    request.settings.options.DoSwitchBackground |= modes.bSwitchBackground;
    const MemoryWatch memory;
    if (const Outcome turn = FindAngleOfPrint(source, ni, request.settings.lOrientationAngle); turn.Failed())
        return turn;

    const auto [outcome, found] = cdcCropDeskewCont(source, ResolutionOf(ni), request);
    if (memory.RanOut())
        return NO_MEMORY;
    cdcEngine().side[place->bRearSide].nSideOrderFlag = !outcome.Failed() && !road.settings->bEveryPageIsFirst;
    if (pDocInfo)
        *pDocInfo = {-found.fSkewedAngle, std::uint16_t(std::clamp(found.nBadPixels, 0, int(UINT16_MAX)))};
    lRequestLines = found.nRequestLines;
    if (WantsFixedSize(ni))
        LOG_ANALYSIS(LOG_API, "Out: Fixed Size Cropping mode.\n");
    else
        WriteResultSize(ni, found.nOutWidth, found.nOutHeight);
    LOG_ANALYSIS(LOG_API,
                 "Out: pfSkewedAngle=%f, plSrcRequestLines=%d, OutImage.ImageWidth=%d, OutImage.ImageHeight=%d\n",
                 -found.fSkewedAngle, lRequestLines, ni.OutImage.ImageWidth, ni.OutImage.ImageHeight);
    return outcome;
}

// ---- The read-out

#define LOG_READOUT(...) QM_LOG_AS(LOG_API, "INT_GetDeskewCropContImage", __VA_ARGS__)

// The record of the rows that follow a page: its columns, from the first row of their own buffer on.
NIDATA RecordOfFollowingRows(NIDATA ni, std::int32_t lLines)
{
    ni.InImage.y = 0;
    ni.InImage.Line = std::uint32_t(std::max(lLines, 0));
    return ni;
}

// Half of them, a buffer without rows or rows without a buffer, is passed on for the read-out to warn of.
ConstPage FollowingRows(const std::uint8_t *pSrcRequest, const NIDATA &record)
{
    const int nLines = int(record.InImage.Line);
    return pSrcRequest && nLines > 0 ? SourceRegion(pSrcRequest, record) : ConstPage{pSrcRequest, 0, nLines};
}

Outcome CheckReadOut(const CropCall &call)
{
    if (!call.pSrc || !call.pDes) {
        LOG_READOUT("Error!!Illegal input buffer: pSrc=%p, pDes=%p\n", call.pSrc, call.pDes);
        return NO_BUFFER;
    }
    if (ScanModeOf(call.ni) < GRAYIMAGE) {
        LOG_READOUT("Error!!Bad value: pNi->InImage.ScanMode=0x%d\n", call.ni.InImage.ScanMode);
        return BAD_SCAN_MODE;
    }
    return SUCCESS;
}

Outcome ReportImage(const CropCall &call, const CDCReadResult &read)
{
    WriteResultSize(call.ni, read.nWidth, read.nHeight);
    LOG_READOUT("Out: OutImage.ImageWidth=%d, OutImage.ImageHeight=%d\n", read.nWidth, read.nHeight);
    LOG_READOUT("Out: *pDes=%p\n", *call.pDes);
    if (const Outcome dumped = call.frame.Dump(DumpName(call, "pDes").szName, CroppedPageOf(*call.pDes, call.ni));
        dumped.Failed())
        return dumped;
    if (read.nDetectedDocType == CARD_FRONT || read.nDetectedDocType == CARD_REAR)
        return {0, read.nDetectedDocType == CARD_FRONT ? SS_TAIWANIDCARDFRONT : SS_TAIWANIDCARDREAR};
    return read.outcome;
}

Outcome ReadOut(const CropCall &call, const std::uint8_t *pSrcRequest, std::int32_t lRequestLines)
{
    NIDATA &ni = call.ni;
    const NIDATA following = RecordOfFollowingRows(ni, lRequestLines);
    Outcome outcome = call.frame.DumpSource(DumpName(call, "pSrcRequest").szName, pSrcRequest, following);
    if (outcome.Failed() || (outcome = CheckReadOut(call)).Failed())
        return outcome;
    if (!ni.OutImage.OutMode)
        ni.OutImage.OutMode = std::uint16_t(ScanModeOf(ni));
    const std::optional<PageInRun> place = PlaceInRun(ni);
    if (!place)
        return UNSUPPORTED_DATA;

    const CDCReadRequest request{.IsRearSide = place->bRearSide,
                                 .page = SourceRegion(call.pSrc, ni),
                                 .following = FollowingRows(pSrcRequest, following),
                                 .resolution = ResolutionOf(ni),
                                 .format = CroppedFormatOf(ni),
                                 .nDoFixedSizeCrop = WantsFixedSize(ni),
                                 .nFixedWidth = int(ni.OutImage.ImageWidth),
                                 .nFixedHeight = int(ni.OutImage.ImageHeight)};
    CDCReadResult read;
    outcome = call.frame.Guard("GetDeskewCropContImage:cdcReadImage", [&] {
        read = cdcReadImage(request, call.pDes);
        return read.outcome;
    });
    return outcome.Failed() ? outcome : ReportImage(call, read);
}

// ---- A whole page

#define LOG_WHOLE(...) QM_LOG_AS(LOG_API, "INT_DeskewCrop", __VA_ARGS__)

Outcome CropWholePage(const CropCall &call, DocInfo *pDocInfo)
{
    std::int32_t lRequestLines = 0;
    const Outcome analysed = INT_DeskewCropCont(call, {.bWholePage = true}, pDocInfo, lRequestLines);
    return analysed.Failed() ? analysed : INT_GetDeskewCropContImage(call, nullptr, 0);
}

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

// All that lies on the glass is taken for one sheet, which is a run of its own.
Outcome CropFlatbedScan(const CropCall &call, DocInfo *pDocInfo)
{
    NIDATA sheet = call.ni;
    if (sheet.InImage.BitsPerPixel != 8 && sheet.InImage.BitsPerPixel != 24) {
        LOG_WHOLE("DeskewCrop out(BITSUNSUPPORTED)\n");
        return BAD_BITS;
    }
    sheet.InImage.ScanType = SIMPLEX;
    sheet.InImage.CurPages = 1;
    const Outcome outcome = CropWholePage({call.frame, call.pSrc, call.pDes, sheet}, pDocInfo);
    call.ni.OutImage = sheet.OutImage;
    if (!outcome.Failed())
        call.frame.Dump("DeskewCrop_FB_out1.tif", CroppedPageOf(*call.pDes, sheet));
    LOG_WHOLE("DeskewCrop out(%s)\n", NameOfOutcome(outcome));
    return outcome;
}

bool IsTurnedAgain(const NIDATA &ni)
{
    const NIOUTIMAGE &out = ni.OutImage;
    return TurnsByPrint(ni) && !(out.AutoCrop & AUTOCROP_FIXED_SIZE) && out.AOMode != AOMODE_FAINT_PRINT &&
           out.ImageWidth <= 1u * LARGEST_TURNED_AGAIN * ni.InImage.XRes &&
           out.ImageHeight <= 1u * LARGEST_TURNED_AGAIN * ni.InImage.YRes;
}

Outcome TurnAgain(const CropCall &call)
{
    LOG_WHOLE("Out: %s already finished!!AutoOrientation begins.\n", "INT_DeskewCrop");
    NIDATA turned = call.ni;
    turned.OutImage.Rotate = ROTATE_DESKEW_BY_PRINT;
    turned.OutImage.AOMode = AOMODE_FAINT_PRINT;
    const Outcome outcome = INT_AutoOrientation(CroppedPageOf(*call.pDes, call.ni), call.pDes, turned);
    if (!outcome.Failed())
        WriteResultSize(call.ni, int(turned.OutImage.ImageWidth), int(turned.OutImage.ImageHeight));
    LOG_WHOLE("Out: %s already finished!!AutoOrientation ends.\n", "INT_DeskewCrop");
    return outcome;
}

// For the two halves, which forget the run after every failure, also after one that the frame reports.
template <class Body> std::int32_t RunHalf(const Export &call, Body body)
{
    const platform::Hold busy(platform::LOCK_CROP);
    const std::int32_t lResult = ExportFrame::Run(call, body);
    if (lResult < 0)
        ResetCrop();
    return lResult;
}
} // namespace

CropRoad &TheCropRoad()
{
    return road;
}

void ResetCrop()
{
    const platform::Hold busy(platform::LOCK_CROP);
    cdcResetCDC();
    road.nImageNum = 0;
    road.bSeen = {};
}

Outcome INT_DeskewCropCont(const CropCall &call, CropModes modes, DocInfo *pDocInfo, std::int32_t &lRequestLines)
{
    QM_LOG(LOG_API, "In\n");
    QM_LOG(LOG_API, "In: pSrc=%p, pDes=%p, pNi=%p, pDocInfo=%p, plSrcRequestLines=%p\n", call.pSrc, call.pDes, &call.ni,
           pDocInfo, &lRequestLines);
    if (call.pSrc)
        return ResetAfterFailure(LOG_HERE, Analyse(call, modes, pDocInfo, lRequestLines));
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
    return ResetAfterFailure(LOG_HERE, ReadOut(call, pSrcRequest, lRequestLines));
}

CroppedSheet INT_DeskewCrop(const CropCall &call, DocInfo *pDocInfo)
{
    QM_LOG(LOG_API, "DeskewCrop In\n");
    if (!call.pSrc)
        return {NO_BUFFER};
    if (ScanModeOf(call.ni) < GRAYIMAGE)
        return {BAD_SCAN_MODE};
    if (call.ni.InImage.ScanType == FLATBED)
        return {CropFlatbedScan(call, pDocInfo)};
    const Outcome cropped = CropWholePage(call, pDocInfo);
    if (pDocInfo && !cropped.Failed())
        QM_LOG(LOG_API, "Out: SkewedAngle=%f\n", pDocInfo->SkewAngle);
    const Outcome outcome = !cropped.Failed() && IsTurnedAgain(call.ni) ? TurnAgain(call) : cropped;
    QM_LOG(LOG_API, "Out: msg=%d, status=%d\n", outcome.lResult, outcome.lStatus);
    return {outcome, cropped.lStatus};
}

int32_t DeskewCrop(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, DocInfo *pDocInfo, int32_t *pStatus)
{
    ExportRules rules = CROP_RULES;
    rules.bSourceFirst = true;
    return ExportFrame::Run({LOG_HERE, pSrc, pNi, pStatus, rules}, [&](ExportFrame &frame) {
        return INT_DeskewCrop({frame, pSrc, pDes, frame.ni}, pDocInfo).outcome;
    });
}

int32_t DeskewCropCont(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, DocInfo *pDocInfo, int32_t *pStatus,
                       int32_t *plSrcRequestLines)
{
    return RunHalf({LOG_HERE, pSrc, pNi, pStatus, CROP_RULES}, [&](ExportFrame &frame) {
        if (plSrcRequestLines)
            return INT_DeskewCropCont({frame, pSrc, pDes, frame.ni}, {}, pDocInfo, *plSrcRequestLines);
        LOG_ANALYSIS(LOG_API, "Error!!Bad value: pNi=%p, plSrcRequestLines=%p\n", pNi, nullptr);
        return NO_RECORD;
    });
}

int32_t GetDeskewCropContImage(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const uint8_t *pSrcRequest,
                               int32_t *pStatus, int32_t lSrcRequestLines)
{
    return RunHalf({LOG_HERE, pSrc, pNi, pStatus, CROP_RULES}, [&](ExportFrame &frame) {
        return INT_GetDeskewCropContImage({frame, pSrc, pDes, frame.ni}, pSrcRequest, lSrcRequestLines);
    });
}
