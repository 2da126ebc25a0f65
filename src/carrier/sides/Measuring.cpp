// From a crop request and the settings file to the detection without an image, and the widening of what it finds.
#include "base/Settings.h"
#include "carrier/sides/SideEngine.h"

#include <cmath>

namespace carrier
{
namespace
{
constexpr int DARKEST_WITHOUT_BORDER = 96; // a backing below this level leaves a dark border on the page

struct MeasureSettings {
    CropSettings shared;
    bool bEnableBGLumDiff = false;
    int nBGLumDiff = 0;
};

constinit std::optional<MeasureSettings> settingsOfPages, settingsOfRows;

MeasureSettings ReadMeasureSettings(const CropRequest &request)
{
    const int nBacking = request.edges.nBacking;
    MeasureSettings settings = {.shared = ReadCropSettings(request),
                                .bEnableBGLumDiff =
                                    ReadScannerSettings(request.szModel, "CDCEnableBGLumDiff").value_or(0) != 0};
    if (nBacking < 64)
        settings.nBGLumDiff = nBacking < 32 ? 32 : 24;
    if (settings.bEnableBGLumDiff)
        settings.nBGLumDiff = ReadScannerSettings(request.szModel, "CDCBGLumDiff").value_or(settings.nBGLumDiff);
    return settings;
}

DetectRequest DetectRequestOf(const CropRequest &request, bool lCarrierSheet, std::optional<MeasureSettings> &settings)
{
    if (!settings)
        settings = ReadMeasureSettings(request);
    const unsigned unBackingType = request.unBackingType | settings->shared.byBackgroundType;
    const CDCNamedBacking backing = NamedBackingOf(request.edges.nBacking, unBackingType);
    const bool bDifferenceIsGiven = settings->bEnableBGLumDiff && settings->nBGLumDiff >= 1;
    const CDCBackingSteps steps = bDifferenceIsGiven ? CDCBackingSteps{} : settings->shared.steps;
    return {.resolution = request.resolution,
            .lCarrierSheet = lCarrierSheet,
            .lIsDummyImage = settings->shared.bDummyImage,
            .lDoFillBadPixels = (request.unBadPixels & BADPIXELS_FILL) != 0,
            .lEnableBGColor = backing.nEnableBGColor,
            .lBGColor = backing.nBGColor,
            .lEnableBGLumDiff = settings->bEnableBGLumDiff,
            .lBGLumDiff = settings->nBGLumDiff,
            .lUserDefinedBGColor = backing.nUserDefinedBGColor,
            .lNonuniformBlackBG = backing.nNonuniformBlackBG,
            .lDoDetectBGOnBottomOnly = (unBackingType & BACKING_BOTTOMONLY) != 0,
            .steps = {steps.nLumDiffStep, steps.nLumVDiffStep, steps.nBlackLumDiffStep, steps.nBlackLumVDiffStep,
                      steps.nChrDiffStep}};
}

void Widen(DetectAnswer &found, const CropRequest &request, const DetectRequest &asked, const CropSettings &settings)
{
    const bool bDarkBorder = asked.lEnableBGColor && asked.lBGColor < DARKEST_WITHOUT_BORDER;
    const double dSlant = 1 / std::cos(found.fSkewedAngle * CDC_RADIANS);
    const PerBorder<int> requested = InEngineUnits(request.widening, request.resolution);
    const auto pixelsAt = [&](CDCBorder border, int nDpi) {
        const int nUnits =
            settings.lExtraCrop[border] + (bDarkBorder ? settings.lExtraCropDarkBorder : 0) + requested[border];
        return rd(double(nUnits) * nDpi * (1.0 / CDC_RESOLUTION_UNIT) * dSlant);
    };
    const auto [nDpiX, nDpiY] = request.resolution;
    found.lOriginX -= pixelsAt(CDC_LEFT, nDpiX);
    found.lOriginY -= pixelsAt(CDC_TOP, nDpiY);
    found.lDstWidth += pixelsAt(CDC_LEFT, nDpiX) + pixelsAt(CDC_RIGHT, nDpiX);
    found.lDstHeight += pixelsAt(CDC_TOP, nDpiY) + pixelsAt(CDC_BOTTOM, nDpiY);
}
} // namespace
} // namespace carrier

using namespace carrier;

DetectAnswer MeasureSheet(const ConstPage &page, const CropRequest &request, bool lCarrierSheet)
{
    const DetectRequest asked = DetectRequestOf(request, lCarrierSheet, settingsOfPages);
    DetectAnswer found = cdcCropDeskewInfo(page, asked);
    if (!found.outcome.Failed())
        Widen(found, request, asked, settingsOfPages->shared);
    return found;
}

DetectAnswer MeasureSheetInRows(const std::uint8_t *const *ppRows, int nWidth, int nHeight, Format format,
                                const CropRequest &request, bool lCarrierSheet)
{
    return cdcCropDeskewInfo_2D(ppRows, nWidth, nHeight, format,
                                DetectRequestOf(request, lCarrierSheet, settingsOfRows));
}

void ForgetMeasureSettings()
{
    settingsOfPages = settingsOfRows = std::nullopt;
}
