// Cleaning the background of a page.
#include "api/ExportFrame.h"
#include "color/Background.h"

#include <algorithm>

namespace
{
// Both values also serve as masks, so a mode or document type is only recognised if it has no bits
// outside them.
constexpr int MODE_BITS = BGPFILLWITHPAPER, DOCTYPE_BITS = BGPDOCTYPEMIXED;
constexpr int SENSITIVITY_KEEPING_ONLY_PRINT = 4;

struct PageKind {
    int nDocType;
    const char *szName;
    PrintFinder finder;
    int nForegroundShift, nBackgroundShift; // of the two sensitivities
};

// KindOf uses what it finds without a check, so every value that DOCTYPE_BITS can let through
// needs a row here. Text raises the foreground sensitivity and photos lower it.
constexpr PageKind KINDS[] = {
    {0, "Auto Detect Fix Threshold", PrintFinder::DOCUMENT_THRESHOLD, 0, 1},
    {BGPDOCTYPETEXT, "BGPDOCTYPETEXT, Quality", PrintFinder::DYNAMIC_THRESHOLD, +2, 0},
    {BGPDOCTYPEMIXED, "BGPDOCTYPEMIXED, Quality", PrintFinder::DYNAMIC_THRESHOLD, 0, 1},
    {BGPDOCTYPEPHOTO, "BGPDOCTYPEPHOTO, Quality", PrintFinder::DYNAMIC_THRESHOLD, -2, 4},
};

const PageKind &KindOf(const NIOUTIMAGE &out)
{
    // At sensitivity 0 the document type asked for is ignored and the first row applies.
    return *std::ranges::find(KINDS, out.Mask == 0 ? 0 : out.BackgroundSmooth & DOCTYPE_BITS, &PageKind::nDocType);
}

// Sets the mode and the foreground sensitivity that goes with it.
void ChooseMode(const NIOUTIMAGE &out, BGPSettings &settings)
{
    const int nAsked = out.BackgroundSmooth & MODE_BITS;
    settings.byForegroundSensitivity = 14;
    if (nAsked == BGPFILLMAIN) {
        settings.mode = BackgroundMode::FILL_MAIN_COLOR;
    } else if (nAsked == BGPFILLALL || nAsked == BGPFILLWITHPAPER) {
        const bool bOnlyPrint = out.Mask == SENSITIVITY_KEEPING_ONLY_PRINT;
        settings.mode = bOnlyPrint ? BackgroundMode::FILL_ALL_BUT_PRINT : BackgroundMode::FILL_ALL_COLORS;
        settings.bPadWithBG = nAsked == BGPFILLWITHPAPER;
        // No filling was asked for, but at sensitivity 0 or 1 all colours are filled all the same,
        // with the lowest foreground sensitivity of all the modes.
        settings.byForegroundSensitivity = bOnlyPrint ? 16 : 14;
    } else if (out.Mask <= 1) {
        settings.mode = BackgroundMode::FILL_ALL_COLORS;
        settings.bPadWithBG = true;
        settings.byForegroundSensitivity = 10;
    } else {
        settings.mode = BackgroundMode::FLATTEN_COLORS;
        // Hatch removal is only decided for flattening; the filling modes leave the setting at its
        // default.
        settings.bDisableHatchRemoval = !(out.BackgroundSmooth & BGPHATCHREMOVAL);
    }
}

BGPSettings SettingsOf(const NIDATA &ni)
{
    const NIOUTIMAGE &out = ni.OutImage;
    const PageKind &kind = KindOf(out);
    QM_LOG_AS(LOG_ENGINE, "BackgroundProcess", "In: Document Type = %s.\n", kind.szName);

    BGPSettings settings;
    ChooseMode(out, settings);
    settings.lPerformanceMode = kind.finder;
    // Has to follow ChooseMode, which sets the value that is shifted: 14 becomes 16 for text and
    // 12 for photos.
    settings.byForegroundSensitivity = std::uint8_t(settings.byForegroundSensitivity + kind.nForegroundShift);
    // Each step of sensitivity counts 4, and filling takes 5 off. Mixed pages at 2 get 4 * 2 + 1 =
    // 9 when flattened and 4 when filled. Sensitivity 0 gives 3, which filling would bring to -2,
    // so it is raised to 0.
    const int nAsked = out.Mask == 0 ? 3 : 4 * out.Mask + kind.nBackgroundShift;
    const int nForFilling = settings.mode == BackgroundMode::FLATTEN_COLORS ? 0 : 5;
    settings.byBackgroundSensitivity = std::uint8_t(std::clamp(nAsked - nForFilling, 0, 20));
    settings.bHasColorCorrection = out.BackgroundSmooth & BGPCOLORCORRECTED;
    settings.byThreshold = settings.bHasColorCorrection ? 92 : 80;
    settings.bChannelOrderGiven = LayoutOf(FormatOfMode(ni.InImage.ScanMode)).nSequence != 0;
    // A gray page has one value for its background, which is repeated for all three channels.
    if (ni.InImage.BitsPerPixel == 8)
        settings.fill = {out.Gray.BackgroundColor, out.Gray.BackgroundColor, out.Gray.BackgroundColor};
    else
        settings.fill = {out.Color.BackgroundColorR, out.Color.BackgroundColorG, out.Color.BackgroundColorB};
    return settings;
}

// XRGB in three bytes would have its blue in the next pixel.
bool HasKnownPixels(const NIDATA &ni)
{
    const Format format = FormatOfSource(ni);
    return LayoutOf(format).nBits >= 8 && !(format == Format::RGB && ScanModeOf(ni) == COLORIMAGE_XRGB);
}

Outcome CleanBackground(ExportFrame &frame, std::uint8_t **pDes)
{
    NIDATA &ni = frame.ni;
    const BGPSettings settings = SettingsOf(ni);
    // Written before the pixels are checked, so the size is set even when the page is then
    // refused.
    WriteResultSize(ni, int(ni.InImage.Pixel), int(ni.InImage.Line));
    if (!HasKnownPixels(ni))
        return UNSUPPORTED_SCAN_MODE;
    const ConstPage src = frame.Source();
    const Outcome outcome = frame.Guard("BackgroundProcess:bgpBackgroundProcess",
                                        [&] { return bgpBackgroundProcess(src, pDes, ResolutionOf(ni), settings); });
    // Comes before the test for failure, so that failed runs are logged too.
    frame.LogResult(*pDes);
    if (outcome.Failed())
        return outcome;
    // The result is described with the width, height, line length and format of the source. A dump
    // that fails replaces the outcome; otherwise the outcome of the cleaning itself is returned.
    const Outcome dumped =
        frame.Dump("QMBGP_XXXX_pDes.tif", {*pDes, src.nWidth, src.nHeight, src.nBytesPerLine, src.format});
    return dumped.Failed() ? dumped : outcome;
}
} // namespace

// Checks the buffers first and the scan mode second, then leaves the work to CleanBackground. A
// call that is wrong in both ways therefore gets NO_BUFFER. Both checks come before the result
// size is written, so a call refused here does not set it.
int32_t BackgroundProcess(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    const Export call{LOG_HERE, pSrc, pNi, pStatus, {.bRegion = true, .szSourceDump = "QMBGP_XXXX_pSrc.tif"}};
    return ExportFrame::Run(call, [&](ExportFrame &frame) -> Outcome {
        const NIDATA &ni = frame.ni;
        QM_LOG_FROM(LOG_API, call.place,
                    "In: pNi->OutImage.BackgroundSmooth=0x%02X, pNi->OutImage.Mask.BackgroundSensitivity=%d\n",
                    ni.OutImage.BackgroundSmooth, ni.OutImage.Mask);
        if (!pSrc || !pDes) {
            QM_LOG_FROM(LOG_API, call.place, "Error!!Illegal input buffer: pSrc=%p, pDes=%p\n",
                        static_cast<const void *>(pSrc), static_cast<void *>(pDes));
            return NO_BUFFER;
        }
        // Relies on the order of the scan modes: whatever is below GRAYIMAGE is refused. Pixels
        // are checked again by HasKnownPixels, which goes by the format and its bits.
        if (ScanModeOf(ni) < GRAYIMAGE) {
            QM_LOG_FROM(LOG_API, call.place, "Error!!Bad value: pNi->InImage.ScanMode=0x%d\n", ni.InImage.ScanMode);
            return BAD_SCAN_MODE;
        }
        return CleanBackground(frame, pDes);
    });
}
