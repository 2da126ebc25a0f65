// A mask of the print is made at full size, and the colours of all that is not print are detected at 50 dpi. Each gets
// the flat colour that it is to become. Then a copy of the page is painted, but for the print and a pixel round it.
//
// At most six colours are found, each of about a square inch or more; smaller fields are not found as colours of their
// own. Print too faint for the mask is painted over where it is close to a background colour.
#include "color/Background.h"

#include "color/background/Repaint.h"
#include "color/background/TargetColors.h"
#include "color/detection/ColorDetect.h"
#include "color/detection/Masks.h"
#include "color/detection/PrintMask.h"
#include "image/DebugImage.h"
#include "image/Destination.h"
#include "image/PageLog.h"

#include <algorithm>

using namespace bgp;

namespace
{
// The helpers below log their steps under this one name, so that the log reads as one run of the
// engine.
constexpr LogPlace ENGINE = {__FILE_NAME__, __LINE__, "QMBGPBackgroundProcessing"};
// One sample of the detection covers 3 by 3 pixels of a page reduced to 150 dpi, and a square inch
// has 50 x 50 = 2500 samples.
constexpr int SNAP_DPI = 150, DETECTION_DPI = 50;
constexpr int REGION_SIZE_100IN2 = 100; // the smallest colour, in hundredths of a square inch

// What the steps hand on to one another. The two buffers start empty; ReduceAndMask must have
// filled both before the colours are detected or anything is painted. The settings are held by
// reference and the page is the caller's, so both must outlive this.
struct Cleaning {
    const BGPSettings &settings;
    ConstPage page;
    Resolution resolution;
    int nReducedDpi;
    PageBuffer reduced = {}; // the page at that resolution
    PageBuffer paper = {};   // of the page's size: MASK_OUT on print

    Resolution ReducedResolution() const { return {nReducedDpi, nReducedDpi}; }
};

// Fills the paper mask in one of two ways. The level modes look at the page itself, with a
// threshold that is given or taken from the document. The dynamic threshold looks at the reduced
// page, unless hatch removal is disabled. The mask has the page's size either way, hence the two
// resolutions in the last call.
int FindPrint(const Cleaning &cleaning)
{
    const BGPSettings &settings = cleaning.settings;
    if (settings.lPerformanceMode != PrintFinder::DYNAMIC_THRESHOLD) {
        const LevelChoice choice{settings.byThreshold, settings.lPerformanceMode == PrintFinder::DOCUMENT_THRESHOLD,
                                 settings.bHasColorCorrection};
        LogNextStep(ENGINE, "bgpThreshold");
        return MaskPrintByLevel(cleaning.page, cleaning.resolution, choice, cleaning.paper, MASK_IN);
    }
    LogNextStep(ENGINE, "bgpExtractForegroundDT");
    const bool bFullSize = settings.bDisableHatchRemoval;
    // Only the full-size way is refused for want of a stated channel order, and only for colour;
    // gray has no channels to mix up.
    if (bFullSize && cleaning.page.IsColor() && !settings.bChannelOrderGiven)
        return UnsupportedByDynamicThreshold();
    return bgpExtractForegroundDT(bFullSize ? cleaning.page : cleaning.reduced,
                                  bFullSize ? cleaning.resolution : cleaning.ReducedResolution(),
                                  settings.byForegroundSensitivity, cleaning.paper, cleaning.resolution, MASK_IN);
}

int ReduceAndMask(Cleaning &cleaning)
{
    // A mean blends fine hatching into its ground, while the nearest pixel keeps it as it is.
    const Reduction reduction = cleaning.settings.bDisableHatchRemoval ? Reduction::NEAREST : Reduction::MEAN_OF_NINE;
    cleaning.reduced = bgpScaleRGB(cleaning.page, cleaning.resolution, cleaning.nReducedDpi, reduction);
    if (cleaning.reduced)
        cleaning.paper = MakeAnalysisPage(cleaning.page.nWidth, cleaning.page.nHeight, Format::GRAY, ENGINE);
    // The mask is made only if the reduction succeeded, so this one test covers the failure of
    // both.
    if (!cleaning.paper)
        return MSG_LOWMEMORY;
    SaveDebugImage(DUMP_MASKS, cleaning.reduced, cleaning.ReducedResolution(), "QMBGP_A_pForeImage.tif");
    const int nMessage = FindPrint(cleaning);
    if (nMessage == MSG_SUCCESS)
        SaveDebugImage(DUMP_MASKS, cleaning.paper, cleaning.resolution, "QMBGP_A_ForeROI.tif");
    return nMessage;
}

DetectionRules RulesFor(const BGPSettings &settings)
{
    // The smallest area is 100 x 22 = 2200 samples, 0.88 of a full square inch, which leaves some
    // room for losses at the edges. The range grows as the sensitivity falls: at the maximum it is
    // 86 percent, and ten steps below it 14 + 86 = 100. A sensitivity above the maximum would push
    // it under 86; CleanIntoDestination refuses that beforehand.
    return {.dPeakHeight = 0.05,
            .dFootHeight = 0.01,
            .llSmallestArea = REGION_SIZE_100IN2 * 22, // of the 25 samples in 1/100 square inch
            .nRangePercent = int((MAX_BGP_SENSITIVITY - settings.byBackgroundSensitivity) * 1.4 + 0.5) + 86,
            .nMaxGroups = 4,
            .nMaxColors = 6,
            .nSmallestGroupPercent = 5};
}

int PaintBackground(const Cleaning &cleaning, const ColorPlanes &planes, const BGPColors &colors, const Page &dst)
{
    LogNextStep(ENGINE, "bgpSetPaddingColor");
    // The targets are chosen with the map as it was detected, before it is dilated for painting.
    const TargetColors targets = bgpSetPaddingColor(cleaning.settings, colors, planes.map);
    LogNextStep(ENGINE, "bgpMaskDilation");
    const PageBuffer paper = bgpMaskDilation(cleaning.paper), map = bgpMaskDilation(planes.map);
    if (!paper || !map)
        return MSG_LOWMEMORY;
    const Resolution mapResolution = planes.Grid().resolution;
    SaveDebugImage(DUMP_MASKS, paper, cleaning.resolution, "QMBGP_D_ForeROI.tif");
    SaveDebugImage(DUMP_MASKS, map, mapResolution, "QMBGP_D_BGROI_Dilate.tif");

    // Snapping needs the reduced page and the map to tell which colour a spot belongs to. The
    // other way has a single fill for all that is not print, so it needs neither.
    const bool bSnap = cleaning.settings.mode != BackgroundMode::FILL_ALL_BUT_PRINT;
    LogNextStep(ENGINE, bSnap ? "bgpColorSnap" : "bgpRemoveAllRegion");
    if (bSnap)
        return bgpColorSnap(targets, {cleaning.reduced, cleaning.ReducedResolution(), map, mapResolution}, paper, dst,
                            cleaning.resolution);
    bgpRemoveAllRegion(targets.fill, paper, dst, cleaning.resolution);
    return MSG_SUCCESS;
}

int CleanPage(const ConstPage &src, const Page &dst, Resolution resolution, const BGPSettings &settings)
{
    if (const int nMessage = CheckAnalysisPage(src, resolution, ENGINE); nMessage != MSG_SUCCESS)
        return nMessage;
    // The copy is made before anything can end the run early, so a page of unsuitable size or
    // without a background colour comes out unchanged. The painting relies on it too, since it
    // leaves the print as it finds it in dst.
    CopyPixels(src, dst);
    if (IsOutOfAnalysisSize(src, resolution, ENGINE))
        return MSG_NOTHINGFOUND;

    // Where only the print is kept, its outline must have all the detail of the page.
    Cleaning cleaning{settings, src, resolution,
                      settings.mode == BackgroundMode::FILL_ALL_BUT_PRINT ? resolution.nX : SNAP_DPI};
    if (const int nMessage = ReduceAndMask(cleaning); nMessage != MSG_SUCCESS)
        return nMessage;
    LogNextStep(ENGINE, "bgpScaleToRGBLCC");
    // The reduced page and the mask differ in size, so each goes in with its own resolution. The
    // mask is still undilated here.
    const ColorPlanes planes = bgpScaleToRGBLCC(
        {cleaning.reduced, cleaning.ReducedResolution(), cleaning.paper, resolution}, DETECTION_DPI, true);
    if (!planes)
        return MSG_LOWMEMORY;
    LogNextStep(ENGINE, "bgpColorDetect");
    BGPColors colors;
    if (const int nMessage = bgpColorDetect(planes, RulesFor(settings), colors); nMessage != MSG_SUCCESS)
        return nMessage;
    SaveDebugImage(DUMP_MASKS, planes.map, planes.Grid().resolution, "QMBGP_C_BGROI.tif");
    // Finding no colour is a success, and the plain copy is the result.
    return colors.nCount > 0 ? PaintBackground(cleaning, planes, colors, dst) : MSG_SUCCESS;
}

int QMBGPBackgroundProcessing(const ConstPage &src, const Page &dst, Resolution resolution, const BGPSettings &settings)
{
    LogScope scope(LOG_ENGINE, ENGINE, MESSAGES);
    return scope.Out(CleanPage(src, dst, resolution, settings));
}

Outcome CleanIntoDestination(const ConstPage &src, std::uint8_t **pDes, Resolution resolution,
                             const BGPSettings &settings, const LogPlace &entry)
{
    if (const Outcome checked = CheckEntryPage(src, entry); checked.Failed())
        return checked;
    // Both sensitivities are unsigned bytes, so only the upper end needs a check, and the larger
    // one stands for both.
    if (std::max(settings.byForegroundSensitivity, settings.byBackgroundSensitivity) > MAX_BGP_SENSITIVITY)
        return OutcomeOfAnalysis(WrongParameters(entry), entry);
    Destination destination(pDes, src);
    // The output takes over the format and the line length of the source, so the two match row by
    // row.
    if (const Outcome made = destination.Make(src.nWidth, src.nHeight, src.format, src.nBytesPerLine); made.Failed()) {
        if (made == NO_MEMORY)
            LogNoMemory(entry, std::uint64_t(src.nBytesPerLine) * src.nHeight);
        return made;
    }
    const int nMessage = QMBGPBackgroundProcessing(src, destination.page, KnownOr200Dpi(resolution), settings);
    const Outcome outcome = OutcomeOfAnalysis(nMessage, entry);
    // The page goes to the caller only now. After a failure part way, a half-painted one is not
    // handed out.
    if (!outcome.Failed())
        destination.HandOver();
    return outcome;
}

void LogSettings(const BGPSettings &settings, const LogPlace &entry)
{
    // The log shows the mode as two values: 0 gives lMode 0 and lDoRemoveAll 0, 1 gives 1 and 0,
    // and 2 gives 1 and 1.
    const int nMode = int(settings.mode);
    LogValues(LOG_STEP, entry, "In",
              {{"lHasColorCorrection", settings.bHasColorCorrection},
               {"lMode", std::min(nMode, 1)},
               {"lDoRemoveAll", std::max(nMode - 1, 0)},
               {"lPadWithBG", settings.bPadWithBG},
               {"lDisableHatchRemoval", settings.bDisableHatchRemoval},
               {"lPerformanceMode", int(settings.lPerformanceMode)},
               {"byThreshold", settings.byThreshold},
               {"lRegionSize100In2", REGION_SIZE_100IN2},
               {"byForegroundSensitivity", settings.byForegroundSensitivity},
               {"byBackgroundSensitivity", settings.byBackgroundSensitivity},
               {"byFillR", settings.fill.byRed},
               {"byFillG", settings.fill.byGreen},
               {"byFillB", settings.fill.byBlue}});
}
} // namespace

Outcome bgpBackgroundProcess(const ConstPage &src, std::uint8_t **pDes, Resolution resolution,
                             const BGPSettings &settings)
{
    // The request is logged before it is checked, so that the log also shows the values of one
    // that is refused.
    LogEntryPage(LOG_STEP, src, resolution, LOG_HERE);
    LogSettings(settings, LOG_HERE);
    return LogEntryOutcome(CleanIntoDestination(src, pDes, resolution, settings, LOG_HERE), LOG_HERE);
}
