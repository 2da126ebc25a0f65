// A mask says which pixels take part. Page and mask are sampled at the detection resolution, the colours of the samples
// are found one after the other, and listed by their area. The search itself is in detection/ColorDetect.cpp. The
// samples are smoothed, so a stroke thinner than a sample is missed or comes out mixed with the paper. Areas are whole
// percentages, and where there are several colours a group under 1 % is dropped.
#include "color/ColorDetection.h"

#include "base/Threads.h"
#include "color/detection/ColorDetect.h"
#include "color/detection/Masks.h"
#include "color/detection/PrintMask.h"
#include "image/DebugImage.h"
#include "image/PageLog.h"

#include <algorithm>
#include <cstring>

using namespace bgp;

namespace
{
// One place for the steps of a search, so that their log lines stand under the engine function
// although helpers write them.
constexpr LogPlace ENGINE = {__FILE_NAME__, __LINE__, "QMBGPColorDetection"};

// The line length is compared with the page's width because a mask has one byte a pixel. A larger
// mask passes too: its users cut out the top left part of the page's size.
bool CoversPage(const ConstPage &mask, const ConstPage &page)
{
    return mask.nWidth >= page.nWidth && mask.nHeight >= page.nHeight && mask.nBytesPerLine >= page.nWidth;
}

// The size of the page is tested last, so MSG_NOTHINGFOUND is the answer only for a request that
// is valid otherwise. DetectColors relies on these checks and does not repeat them.
int CheckSearch(const ConstPage &page, Resolution resolution, const ColorSearch &search)
{
    if (search.nMaxColorCount < 1 || search.nDetectResolution < MIN_ANALYSIS_DPI)
        return WrongParameters(ENGINE);
    if (const int nMessage = CheckAnalysisPage(page, resolution, ENGINE); nMessage != MSG_SUCCESS)
        return nMessage;
    const bool bMasksFit =
        (!search.mask || CoversPage(search.mask, page)) && (!search.maskROI || CoversPage(search.maskROI, page));
    // The cast refuses negative ranges with the same comparison, as -1 becomes a very large
    // unsigned number. Without a filter the range is not looked at.
    const bool bRangeFits = search.filter == ColorFilter::ALL || unsigned(search.lColorDetectRange) <= 255;
    // The sensitivity counts only where print has to be told from paper here. A given mask takes
    // precedence in FillMask, so a value out of range does no harm then.
    const bool bSensitivityFits =
        !search.bDetectForegroundOnly || search.mask || search.byForegroundSensitivity <= MAX_BGP_SENSITIVITY;
    if (!bMasksFit || !bRangeFits || !bSensitivityFits || search.lRegionSize100In2 < 0)
        return WrongParameters(ENGINE);
    return IsOutOfAnalysisSize(page, resolution, ENGINE) ? MSG_NOTHINGFOUND : MSG_SUCCESS;
}

// A page with unequal resolutions is first scaled to the lower of the two: 300 by 200 dpi becomes
// 200 by 200. The mask keeps the size and resolution of the original page, which is why both
// resolutions are handed on.
int MaskByDynamicThreshold(const ConstPage &page, Resolution resolution, int nSensitivity, const Page &mask,
                           std::uint8_t byPaper)
{
    if (resolution.nX == resolution.nY)
        return bgpExtractForegroundDT(page, resolution, nSensitivity, mask, resolution, byPaper);
    const int nDpi = std::min(resolution.nX, resolution.nY);
    const PageBuffer even = bgpScaleRGB(page, resolution, nDpi, Reduction::MEAN_OF_NINE);
    return even ? bgpExtractForegroundDT(even, {nDpi, nDpi}, nSensitivity, mask, resolution, byPaper) : MSG_LOWMEMORY;
}

// The sources of the mask in order of precedence: the caller's own mask, then the whole page, then
// a threshold. The mask passed in has the page's size and is overwritten completely in the first
// two cases.
int FillMask(const ConstPage &page, Resolution resolution, const ColorSearch &search, const Page &mask)
{
    if (search.mask) {
        CopyPixels(search.mask.Region(0, 0, page.nWidth, page.nHeight), mask);
        return MSG_SUCCESS;
    }
    if (!search.bDetectForegroundOnly) {
        ForRows(mask.nHeight, [&](int y) { std::memset(mask.Row(y), MASK_IN, mask.nWidth); });
        return MSG_SUCCESS;
    }
    // This is the value that paper gets in the mask. A caller who gives maskROI wants the colours
    // of the print, so paper is left out; without it the paper is what takes part.
    const std::uint8_t byPaper = search.maskROI ? MASK_OUT : MASK_IN;
    const bool bDynamic = search.lPerformanceMode == PrintFinder::DYNAMIC_THRESHOLD;
    LogNextStep(ENGINE, bDynamic ? "bgpExtractForegroundDT" : "bgpThreshold");
    if (bDynamic)
        return MaskByDynamicThreshold(page, resolution, search.byForegroundSensitivity, mask, byPaper);
    LevelChoice choice{search.byThreshold, search.lPerformanceMode == PrintFinder::DOCUMENT_THRESHOLD,
                       search.bHasColorCorrection};
    // Pixels without a channel above the range are filtered out later in any case. The range
    // therefore goes along as the floor for choosing the level.
    if (search.filter == ColorFilter::NOT_DARK)
        choice.floor = search.lColorDetectRange;
    return MaskPrintByLevel(page, resolution, choice, mask, byPaper);
}

// Changes the mask in place. The erosion comes first and so works on the shapes of the mask as
// they were filled, before the colour filter takes single pixels out of them.
int NarrowMask(const ConstPage &page, Resolution resolution, const ColorSearch &search, const Page &mask)
{
    SaveDebugImage(DUMP_MASKS, mask, resolution, "QMBGP_A_ForeROI.tif");
    LogNextStep(ENGINE, "bgpPatternErosion");
    if (const int nMessage = bgpPatternErosion(mask, search.lErosionIterations); nMessage != MSG_SUCCESS)
        return nMessage;
    SaveDebugImage(DUMP_MASKS, mask, resolution, "QMBGP_B_EroseForeROI.tif");
    LogNextStep(ENGINE, "bgpCheckImageCOI");
    bgpCheckImageCOI(page, search.filter, search.lColorDetectRange, mask);
    SaveDebugImage(DUMP_MASKS, mask, resolution, "QMBGP_B_ForeROI_AfterCheckCOI.tif");
    return MSG_SUCCESS;
}

DetectionRules RulesFor(const ColorSearch &search, const ColorPlanes &planes)
{
    // From hundredths of a square inch to samples: 100 of them at 50 dpi are 100 * 50 * 50 / 100 =
    // 2500 samples. The first factor is widened so that the product is formed in 64 bits.
    const std::int64_t llOnWholePage = std::int64_t(search.lRegionSize100In2) * planes.nDpi * planes.nDpi / 100;
    // The smallest area shrinks with this share of the map: 2500 samples at a share of 0.4 leave
    // 1000. A region size of 0 still gives 1 below, so a colour needs at least one sample.
    const float fShare = float(planes.nBackground) / float(planes.map.Extent());
    // The list in BGPColors has a fixed length, so a request for 40 colours is cut to 16.
    const int nMaxColors = std::min(search.nMaxColorCount, BGP_MAX_COLORS);
    return {.dPeakHeight = 0.0025,
            .dFootHeight = 0.0005,
            .llSmallestArea = std::max<std::int64_t>(std::int64_t(fShare * float(llOnWholePage) + 0.5f), 1),
            .nRangePercent = 100,
            .nMaxGroups = nMaxColors,
            .nMaxColors = nMaxColors,
            .nSmallestGroupPercent = 1};
}

// The largest first, and every shade with its own R, G and B.
void bgpSetColor(BGPColors &colors)
{
    const LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    // The negated ratio puts large areas first, and equal ones go by lIndex: colours 1, 2 and 3
    // with 30, 30 and 45 percent come out as 3, 1, 2. The marks stay valid because lIndex moves
    // along with its entry.
    std::ranges::sort(colors, {},
                      [](const BGPColorInfo &color) { return std::pair(-color.lRegionSizeRatio, color.lIndex); });
    std::ranges::for_each(colors, SetRGBFromCentre);
    QM_LOG(LOG_INNER, "pnDstColorCount[0]=%d\n", colors.nCount);
}

// Without colours there is nothing to mark, and the marks keep the plain mask that DetectColors
// copied into them. Only the count is used here, so it does not matter that the list has been
// sorted.
int MarkColors(const ColorPlanes &planes, const BGPColors &colors, const Page &marks, Resolution resolution)
{
    LogNextStep(ENGINE, "bgpMarkROIColor");
    const int nMessage = colors.nCount > 0 ? bgpMarkROIColor(planes, marks, resolution) : MSG_SUCCESS;
    SaveDebugImage(DUMP_MASKS, marks, resolution, "QMBGP_E_MaskROI.tif");
    return nMessage;
}

int DetectColors(const ConstPage &page, Resolution resolution, const ColorSearch &search, BGPColors &colors)
{
    const PageBuffer mask = MakeAnalysisPage(page.nWidth, page.nHeight, Format::GRAY, ENGINE);
    if (!mask)
        return MSG_LOWMEMORY;
    if (const int nMessage = FillMask(page, resolution, search, mask); nMessage != MSG_SUCCESS)
        return nMessage;
    // Both are needed: a maskROI without bDetectForegroundOnly is not written at all.
    const bool bMarksWanted = search.bDetectForegroundOnly && search.maskROI;
    const Page marks = bMarksWanted ? search.maskROI.Region(0, 0, page.nWidth, page.nHeight) : Page{};
    // The copy has to be made before NarrowMask, which would otherwise remove eroded and filtered
    // pixels from the caller's print as well. If a later step fails, the caller's page has already
    // been changed.
    if (marks)
        CopyPixels(mask, marks);
    if (const int nMessage = NarrowMask(page, resolution, search, mask); nMessage != MSG_SUCCESS)
        return nMessage;

    LogNextStep(ENGINE, "bgpScaleToRGBLCC");
    const ColorPlanes planes = bgpScaleToRGBLCC({page, resolution, mask, resolution}, search.nDetectResolution, false);
    if (!planes)
        return MSG_LOWMEMORY;
    LogNextStep(ENGINE, "bgpColorDetect");
    if (const int nMessage = bgpColorDetect(planes, RulesFor(search, planes), colors); nMessage != MSG_SUCCESS)
        return nMessage;
    SaveDebugImage(DUMP_MASKS, planes.map, planes.Grid().resolution, "QMBGP_D_BGROI.tif");
    LogNextStep(ENGINE, "bgpSetColor");
    bgpSetColor(colors);
    return marks ? MarkColors(planes, colors, marks, resolution) : MSG_SUCCESS;
}

// Runs before the checks, so the log also shows values that are refused afterwards. The place is
// that of the entry function, not of this helper.
void LogSearch(const ColorSearch &search, const LogPlace &entry)
{
    QM_LOG_FROM(LOG_STEP, entry, "In: pMaskROI=%p\n", static_cast<void *>(search.maskROI.pPixels));
    LogValues(LOG_STEP, entry, "In",
              {{"lROIBytesPerLine", search.maskROI.nBytesPerLine},
               {"MaxColorCount", search.nMaxColorCount},
               {"lHasColorCorrection", search.bHasColorCorrection},
               {"DetectResolution", search.nDetectResolution},
               {"lMode", int(search.filter)},
               {"lDetectForegroundOnly", search.bDetectForegroundOnly},
               {"lPerformanceMode", int(search.lPerformanceMode)},
               {"byThreshold", search.byThreshold},
               {"byForegroundSensitivity", search.byForegroundSensitivity},
               {"lColorDetectRange", search.lColorDetectRange},
               {"lErosionIterations", search.lErosionIterations}});
}

void LogColor(int nNumber, const BGPColorInfo &color, const LogPlace &entry)
{
    const auto logTriple = [&](const char *szName, const Triple &triple) {
        QM_LOG_FROM(LOG_ENGINE, entry, "\t\t%s=(%d, %d, %d)\n", szName, triple[0], triple[1], triple[2]);
    };
    QM_LOG_FROM(LOG_ENGINE, entry, "\tColor Count: ID=%d\n", nNumber);
    QM_LOG_FROM(LOG_ENGINE, entry, "\t\tlIndex=%d, lColorIndex=%d, lFeatureType=%d\n", color.lIndex, color.lColorIndex,
                color.lFeatureType);
    QM_LOG_FROM(LOG_ENGINE, entry, "\t\tlRegionSizeRatio=%d, lC1C2Ratio=%d\n", color.lRegionSizeRatio,
                color.lC1C2Ratio);
    logTriple("RGB", {color.R, color.G, color.B});
    logTriple("LCC", color.LCC);
    logTriple("lLCCRangeL", color.lLCCRangeL);
    logTriple("lLCCRangeH", color.lLCCRangeH);
}
} // namespace

// The list is emptied before the checks, so a refused search does not leave the colours of an
// earlier call behind.
int QMBGPColorDetection(const ConstPage &page, Resolution resolution, const ColorSearch &search, BGPColors &colors)
{
    LogScope scope(LOG_ENGINE, LOG_HERE, MESSAGES);
    colors = {};
    const int nMessage = CheckSearch(page, resolution, search);
    return scope.Out(nMessage == MSG_SUCCESS ? DetectColors(page, resolution, search, colors) : nMessage);
}

// Empties the list itself, because the engine, which does so too, is not reached when a check
// fails here. The loop at the end then logs no colours.
Outcome bgpColorDetection(const ConstPage &page, Resolution resolution, const ColorSearch &search, BGPColors &colors)
{
    LogEntryPage(LOG_STEP, page, resolution, LOG_HERE);
    LogSearch(search, LOG_HERE);
    colors = {};
    Outcome outcome = CheckEntryPage(page, LOG_HERE);
    // Stricter than CheckSearch: a sensitivity above the maximum is refused here even if a mask is
    // given or no print is sought.
    if (!outcome.Failed() && search.byForegroundSensitivity > MAX_BGP_SENSITIVITY)
        outcome = OutcomeOfAnalysis(WrongParameters(LOG_HERE), LOG_HERE);
    if (!outcome.Failed())
        outcome = OutcomeOfAnalysis(QMBGPColorDetection(page, KnownOr200Dpi(resolution), search, colors), LOG_HERE);
    for (int i = 0; i < colors.nCount; ++i)
        LogColor(i, colors[i], LOG_HERE);
    return LogEntryOutcome(outcome, LOG_HERE);
}
