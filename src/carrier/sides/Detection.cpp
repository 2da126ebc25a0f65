// Angle, place and size of a document without an image of it: one analysis of the whole page, which leaves nothing
// behind in the engine.
#include "carrier/sides/SideEngine.h"

namespace carrier
{
namespace
{
constexpr LogForm STEPS = {LOG_INNER, "QMCropDeskewInfo_2D"};
constexpr int LIGHTEST_GUIDING_BACKING = 64; // up to this level the backing tells what is document

void LogRequest(const SourceRows &rows, const DetectRequest &request)
{
    QM_LOG_VALUES(LOG_STEP, "cdcCropDeskewInfo_2D", "In", LOGGED_FIELD(request, lCarrierSheet),
                  LOGGED_FIELD(request, lIsDummyImage), LOGGED_FIELD(request, lEnableBGColor),
                  LOGGED_FIELD(request, lBGColor), LOGGED_FIELD(request, lEnableBGLumDiff),
                  LOGGED_FIELD(request, lBGLumDiff), LOGGED_FIELD(request, lUserDefinedBGColor),
                  LOGGED_FIELD(request, lNonuniformBlackBG), LOGGED_FIELD(request, lDoDetectBGOnBottomOnly),
                  LOGGED_FIELD(request, lDoFillBadPixels), {"nChannels", rows.PixelBytes()},
                  {"lChannelSeq", LayoutOf(rows.format).nSequence}, {"lSrcWidth", rows.nWidth},
                  {"lSrcHeight", rows.nHeight}, {"lSrcResolutionX", request.resolution.nX},
                  {"lSrcResolutionY", request.resolution.nY});
}

Outcome CheckRequest(const SourceRows &rows, const DetectRequest &request)
{
    if (!rows)
        return NO_RECORD;
    if (rows.PixelBytes() < 1)
        return UNSUPPORTED_BITS;
    const auto isLevel = [](bool bGiven, int nLevel) { return !bGiven || (nLevel >= 0 && nLevel <= 255); };
    const bool bSound = !rows.IsEmpty() && std::min(request.resolution.nX, request.resolution.nY) >= 1 &&
                        isLevel(request.lEnableBGColor, request.lBGColor) &&
                        isLevel(request.lEnableBGLumDiff, request.lBGLumDiff);
    return bSound ? SUCCESS : BAD_DATA;
}

CDCContSettings SettingsOf(const DetectRequest &request)
{
    CDCContSettings settings;
    settings.nIsFirstDoc = true;
    settings.IsPageMode = true;
    settings.DoUseBackgroundLum = request.lEnableBGColor && request.lBGColor <= LIGHTEST_GUIDING_BACKING;
    settings.DoUseBackgroundChr = true;
    settings.DoDetectBGOnBottomOnly = request.lDoDetectBGOnBottomOnly;
    settings.options = {
        .DoCrop = true, .DoDeskew = true, .IsNoOutput = true, .DoFillBadPixels = request.lDoFillBadPixels};
    QM_LOG(STEPS, "QMCDCSetDefaultBackgroundColor\n");
    QMCDCSetDefaultBackgroundColor(settings.options.defaultBacking, request.lEnableBGColor, request.lBGColor,
                                   request.lUserDefinedBGColor, request.lNonuniformBlackBG);
    QM_LOG(STEPS, "QMCDCSetDefaultBackgroundLumDiff\n");
    QMCDCSetDefaultBackgroundLumDiff(settings.options.defaultBacking, request.lEnableBGLumDiff, request.lBGLumDiff);
    return settings;
}

CDCContResult Measure(const SourceRows &rows, const DetectRequest &request, bool bRearSide)
{
    const CDCContSettings settings = SettingsOf(request);
    const CDCContSideSettings side = {.nIsRearSide = bRearSide, .nIsDummyImage = request.lIsDummyImage};
    const CDCSSettings sheet = {.asked = {}, .CarrierSheetType = m2sSetCarrierSheetType(false)};
    const bool bCarrier = request.lCarrierSheet;
    QM_LOG(STEPS, "%s\n", bCarrier ? "QMCarrierSheet_2D" : "QMCropDeskewCont_2D");
    CDCContResult found = bCarrier ? QMCarrierSheet_2D(sheet, settings, side, rows, request.resolution)
                                   : QMCropDeskewCont_2D(settings, side, rows, request.resolution);
    if (found.nMessage != MSG_SUCCESS)
        return found;
    QM_LOG(STEPS, "%s\n", bCarrier ? "QMReadCDCSImage_2D" : "QMReadCDCImage_2D");
    const CDCImage image =
        bCarrier ? QMReadCDCSImage_2D(rows, {}, {}) : QMReadCDCImage_2D(cdcEngine().normalBank, rows, {}, {});
    found.nMessage = image.nMessage;
    return found;
}

// The page counts as the first side that is in no run.
CDCContResult QMCropDeskewInfo_2D(const SourceRows &rows, const DetectRequest &request)
{
    LogScope scope(LOG_ENGINE, LOG_HERE, MESSAGES);
    const bool bRearSide = cdcEngine().side[CDC_FRONT].nSideOrderFlag;
    if (bRearSide && cdcEngine().side[CDC_REAR].nSideOrderFlag) {
        QM_LOG(LOG_API, "Error!! Wrong calling procedure.\n");
        return {.nMessage = scope.Out(CDC_WRONGORDER), .origin = {}};
    }
    const MemoryWatch memory;
    CDCContResult found = Measure(rows, request, bRearSide);
    if (memory.RanOut())
        found = {.nMessage = MSG_LOWMEMORY, .origin = {}};
    QMResetCDC();
    scope.Out(found.nMessage);
    return found;
}
} // namespace
} // namespace carrier

using namespace carrier;

DetectAnswer cdcCropDeskewInfo_2D(const std::uint8_t *const *ppRows, int nWidth, int nHeight, Format format,
                                  const DetectRequest &request)
{
    LogScope scope(LOG_STEP, LOG_HERE, MESSAGES);
    const SourceRows rows = {ppRows, nWidth, nHeight, format};
    LogRequest(rows, request);
    DetectAnswer answer = {CheckRequest(rows, request)};
    if (answer.outcome.Failed()) {
        cdcWrongParameters(LOG_HERE);
    } else {
        const DetectSteps &steps = request.steps;
        for (const CDCSide side : {CDC_FRONT, CDC_REAR})
            QMCDCAdjustBgSettings(side, {steps.nLum, steps.nLumV, steps.nBlackLum, steps.nBlackLumV, steps.nChr});
        const CDCContResult found = QMCropDeskewInfo_2D(rows, request);
        answer = {OutcomeOfCrop(found.nMessage),
                  found.fSkewedAngle,
                  found.origin.x,
                  found.origin.y,
                  found.nOutWidth,
                  found.nOutHeight,
                  found.nBadPixels};
    }
    QM_LOG_VALUES(LOG_STEP, __func__, "Out", {"*lBadPixelsCount", answer.lBadPixelsCount},
                  {"*pfSkewedAngle", answer.fSkewedAngle}, {"*plOriginX", answer.lOriginX},
                  {"*plOriginY", answer.lOriginY}, {"*plDstWidth", answer.lDstWidth},
                  {"*plDstHeight", answer.lDstHeight}, {"*plStatus", answer.outcome.lStatus});
    scope.Out(answer.outcome.lResult);
    return answer;
}

DetectAnswer cdcCropDeskewInfo(const ConstPage &page, const DetectRequest &request)
{
    LogScope scope(LOG_STEP, LOG_HERE, MESSAGES);
    DetectAnswer answer;
    if (!page || page.nHeight < 1 || page.nBytesPerLine < std::max(page.RowBytes(), 1)) {
        cdcWrongParameters(LOG_HERE);
        answer = {page && page.nHeight >= 1 && page.nBytesPerLine >= 1 ? BAD_DATA : NO_RECORD};
    } else if (const RowTable rows = MakeRowTable(page)) {
        answer = cdcCropDeskewInfo_2D(rows.ppRows, page.nWidth, page.nHeight, page.format, request);
    } else {
        cdcNoMemory(LOG_HERE, page.nHeight * sizeof(void *));
        answer = {NO_MEMORY};
    }
    QM_LOG(LOG_STEP, "Out: *plStatus=%d\n", answer.outcome.lStatus);
    scope.Out(answer.outcome.lResult);
    return answer;
}
