// The way into the analysis for the library's caller: checks the page, completes the settings, and tells how it went.
#include "crop/engine/Entry.h"

#include "crop/engine/State.h"

namespace crop
{
namespace
{
// In units of 300 per inch, as lEOPGap is, so a thirtieth of an inch.
constexpr int GAP_BETWEEN_SHEETS = 10;
constexpr char ROWS_ENTRY[] = "cdcCropDeskewCont_2D"; // in the log

// Runs after the modes for the next page have been merged in, so the log shows the page mode and
// background switch that are really used, not those the caller passed.
void LogModes(const CDCRequest &request, const char *szEntry)
{
    // The names are bound by position and must follow the order of the members of CDCRequest.
    const auto &[given, side, backing] = request;
    const CDCPageOptions &options = given.options;
    QM_LOG_AS(LOG_STEP, szEntry, "In: wVID=0x%4x\n", given.wVID);
    QM_LOG_AS(LOG_STEP, szEntry, "In: wPID=0x%4x\n", given.wPID);
    QM_LOG_VALUES(LOG_STEP, szEntry, "In", LOGGED_FIELD(side, nIsRearSide), {"nAdaptiveMode", options.AdaptiveMode},
                  LOGGED_FIELD(given, nIsFirstDoc), {"nDoCropping", options.DoCrop},
                  {"nDoCropReferFront", options.DoCropReferFront}, LOGGED_FIELD(options, nDoCropWithinImage),
                  {"nDisableCropWithCornersT", given.DisableCropWithCornersT},
                  {"nDisableCropWithCornersB", given.DisableCropWithCornersB}, {"nDoDeskewing", options.DoDeskew},
                  {"nDoDeskewReferFront", options.DoDeskewReferFront}, {"nDoKeepShadow", options.DoKeepShadow},
                  {"nDoSwitchBackground", options.DoSwitchBackground}, {"nDoSetPaddedColor", given.padding.DoPadColor},
                  {"nDoFillBadPixels", options.DoFillBadPixels}, {"nDoErodeDarkBorder", options.DoErodeDarkBorder},
                  {"nDetectDocType", options.DetectDocType}, {"nIsPageMode", given.IsPageMode},
                  LOGGED_FIELD(side, nIsDummyImage), LOGGED_FIELD(backing, nEnableBGColor),
                  LOGGED_FIELD(backing, nBGColor), LOGGED_FIELD(backing, nUserDefinedBGColor),
                  LOGGED_FIELD(backing, nNonuniformBlackBG), {"nDoUseBackgroundLum", given.DoUseBackgroundLum},
                  {"nDoUseBackgroundChr", given.DoUseBackgroundChr}, LOGGED_FIELD(side, nDisableUseBackground),
                  {"nDoDetectBGOnBottomOnly", given.DoDetectBGOnBottomOnly});
}

// Lengths are logged as they were given, together with their unit. A dark border that
// cdcAdjustEdgeFill later reduces gets a line of its own there.
void LogLengths(const CDCRequest &request, const char *szEntry)
{
    const CDCContSettings &given = request.settings;
    const CDCContSideSettings &side = request.side;
    const Rgb &fill = given.padding.PaddedColor;
    QM_LOG_VALUES(LOG_STEP, szEntry, "In", {"lResolutionUnit", CDC_RESOLUTION_UNIT},
                  LOGGED_FIELD(given, lExtraCropDarkBorder), {"lExtraCrop_Top", given.lExtraCrop[CDC_TOP]},
                  {"lExtraCrop_Bottom", given.lExtraCrop[CDC_BOTTOM]}, {"lExtraCrop_Left", given.lExtraCrop[CDC_LEFT]},
                  {"lExtraCrop_Right", given.lExtraCrop[CDC_RIGHT]}, LOGGED_FIELD(given, lExtraCropCompensationDocMax),
                  LOGGED_FIELD(given, lExtraCropCompensation), {"lShadow_Top", side.lShadow[CDC_TOP]},
                  {"lShadow_Bottom", side.lShadow[CDC_BOTTOM]}, {"lShadow_Left", side.lShadow[CDC_LEFT]},
                  {"lShadow_Right", side.lShadow[CDC_RIGHT]}, {"lEdgeFill_Top", given.lEdgeFill[CDC_TOP]},
                  {"lEdgeFill_Bottom", given.lEdgeFill[CDC_BOTTOM]}, {"lEdgeFill_Left", given.lEdgeFill[CDC_LEFT]},
                  {"lEdgeFill_Right", given.lEdgeFill[CDC_RIGHT]}, LOGGED_FIELD(side, lDetectSideRange),
                  LOGGED_FIELD(given, lOrientationAngle), {"byFillR", fill.byRed}, {"byFillG", fill.byGreen},
                  {"byFillB", fill.byBlue});
}

// Changes the request in place: it is completed first, then the edge fill is adjusted, and only
// then does the analysis see it.
CDCAnswer cdcCropDeskewCont_2D(const SourceRows &rows, Resolution resolution, CDCRequest &request)
{
    cdcCompleteRequest(request, ROWS_ENTRY);
    // Only the shadows in the settings count here. One that is given as 0 is measured later and so
    // does not reduce the edge fill.
    cdcAdjustEdgeFill(request.settings, request.side.lShadow, ROWS_ENTRY);
    const CDCContResult found = QMCropDeskewCont_2D(request.settings, request.side, rows, resolution);
    const Outcome outcome = OutcomeOfCrop(found.nMessage);
    // A message such as CDC_NOEDGE is not a failure, so the engine keeps its runs after it.
    if (outcome.Failed()) {
        QM_LOG(LOG_STEP, "Reset CDC function.\n");
        QMResetCDC();
    }
    return {outcome, found};
}

// A page refused by the check, or for want of memory for its table, returns before the engine's
// analysis is called. That is why the runs are not reset on these two ways out.
CDCAnswer AnalysePage(const ConstPage &page, Resolution resolution, CDCRequest &request)
{
    if (const Outcome checked = cdcCheckPage(page, resolution); checked.Failed()) {
        QM_LOG_AS(LOG_API, "cdcCropDeskewCont", "Error!! Wrong parameters.\n");
        return {checked};
    }
    // The table lives until the analysis has returned. The answer holds only numbers and no
    // pointers to rows, so it may outlast the table.
    if (const RowTable rows = MakeRowTable(page))
        return cdcCropDeskewCont_2D(rows, resolution, request);
    cdcNoMemory(LOG_HERE, page.nHeight * sizeof(void *));
    return {NO_MEMORY};
}
} // namespace

// The order of the tests decides the code that the caller gets: a page with an unsupported format
// and a width of 0 gives UNSUPPORTED_SCAN_MODE, not BAD_DATA.
Outcome cdcCheckPage(const ConstPage &page, Resolution resolution)
{
    if (!page || page.nHeight < 1 || page.nBytesPerLine < 1)
        return NO_RECORD;
    if (page.PixelBytes() < 1)
        return UNSUPPORTED_SCAN_MODE;
    if (page.nWidth < 1 || resolution.nX < 1 || resolution.nY < 1)
        return BAD_DATA;
    return SUCCESS;
}

void cdcCompleteRequest(CDCRequest &request, const char *szEntry)
{
    // The stored modes can only switch something on; what the caller has set stays set. They are
    // read here but not cleared: cdcCropDeskewCont does that once the page is done.
    request.settings.IsPageMode |= cdcGetCDCPageMode();
    request.settings.options.DoSwitchBackground |= cdcGetSwitchBgMode();
    LogModes(request, szEntry);
    LogLengths(request, szEntry);
    // From here on values are overwritten, not merged: whatever the caller put into the gap and
    // the calibration line setting is lost.
    request.settings.lEOPGap = GAP_BETWEEN_SHEETS;
    request.settings.options.DoFillCalibrationLine = true;
    const CDCNamedBacking &named = request.backing;
    QMCDCSetDefaultBackgroundColor(request.settings.options.defaultBacking, named.nEnableBGColor, named.nBGColor,
                                   named.nUserDefinedBGColor, named.nNonuniformBlackBG);
}

// Works on each border by itself. With a top edge fill of 20, an extra crop of -15 and a shadow of
// -3, the sum of -18 is below -17 and the fill becomes 14. A fill of 9 would become 6, not 3, as 6
// is the floor.
void cdcAdjustEdgeFill(CDCContSettings &settings, const PerBorder<int> &lShadow, const char *szEntry)
{
    constexpr PerBorder<const char *> NAMES = {"Top", "Left", "Right", "Bottom"};
    // In the border order of NAMES. Negative extra crop narrows the window, so a sum has to be
    // below these values to count as a deep cut; a sum of exactly -17 at the top changes nothing.
    constexpr PerBorder<int> DEEP_CUT = {-17, -11, -11, -17};
    constexpr int STEP = 6;
    for (const CDCBorder border : CDC_BORDERS) {
        int &lEdgeFill = settings.lEdgeFill[border];
        // A fill of 6 or less is passed over first, since the floor below would otherwise raise
        // it: 2 would become 6.
        if (lEdgeFill <= STEP || settings.lExtraCrop[border] + lShadow[border] >= DEEP_CUT[border])
            continue;
        lEdgeFill = std::max(lEdgeFill - STEP, STEP);
        QM_LOG_AS(LOG_STEP, szEntry, "In: Adjust EdgeFill range: lEdgeFill_%s=%d\n", NAMES[border], lEdgeFill);
    }
}

void cdcLogPage(const ConstPage &page, Resolution resolution, const char *szEntry)
{
    QM_LOG_VALUES(LOG_STEP, szEntry, "In", {"lSrcBitsPerPixel", page.Bits()},
                  {"lSrcChannelSeq", LayoutOf(page.format).nSequence}, {"lSrcWidth", page.nWidth},
                  {"lSrcHeight", page.nHeight}, {"lSrcBytesPerLine", page.nBytesPerLine},
                  {"lXResolution", resolution.nX}, {"lYResolution", resolution.nY});
}

// After a refused page the found part still has its defaults, so its numbers appear as 0 and only
// the status tells what happened.
void cdcLogAnswer(const CDCAnswer &answer, const char *szEntry)
{
    const CDCContResult &found = answer.found;
    QM_LOG_VALUES(LOG_STEP, szEntry, "Out", {"*plBadPixelsCount", found.nBadPixels},
                  {"*pfSkewedAngle", found.fSkewedAngle}, {"*plSrcRequestLines", found.nRequestLines},
                  {"*plDstWidth", found.nOutWidth}, {"*plDstHeight", found.nOutHeight},
                  {"*plStatus", answer.outcome.lStatus});
}

// The request is taken by value, so that completing it for this page does not alter the caller's
// copy, which can be used again for the next one.
CDCAnswer cdcCropDeskewCont(const ConstPage &page, Resolution resolution, CDCRequest request)
{
    LogScope scope(LOG_STEP, LOG_HERE, MESSAGES);
    cdcLogPage(page, resolution, __func__);
    const CDCAnswer answer = AnalysePage(page, resolution, request);
    // Must come after the analysis, which reads these modes, and is done for refused pages too, so
    // that a mode meant for one page does not reach a later one.
    cdcClearOneShotModes();
    const CDCContResult &found = answer.found;
    // The engine's own output size is 0 after a failure, although the answer may still carry the
    // size of the page.
    cdcEngine().nCDCOutWidth = answer.outcome.Failed() ? 0 : found.nOutWidth;
    cdcEngine().nCDCOutHeight = answer.outcome.Failed() ? 0 : found.nOutHeight;
    cdcLogAnswer(answer, __func__);
    scope.Out(answer.outcome.lResult);
    return answer;
}
} // namespace crop
