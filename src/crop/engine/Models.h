// Tuning by the model of the scanner.
#pragma once

#include "crop/engine/Records.h"

#include <span>

namespace crop
{
// Models with rules of their own beside those of their series.
enum class CDCModelGroup {
    NONE,
    SERIES6_ONE,
    SERIES6_TWO,
    CORNER,          // series 7
    SIDE_RANGE,      // series 10
    HORIZONTAL_PAIR, // series 2
    HORIZONTAL,      // series 1
};

struct CDCModelRow {
    std::uint16_t wVID, wPID; // of USB
    int nSeries;
    CDCModelGroup group = CDCModelGroup::NONE;
};

struct CDCModel {
    int nSeries = 0; // 0 for a model that is not known
    CDCModelGroup group = CDCModelGroup::NONE;
    bool bSeries6Vendor = false; // its maker is that of series 6, whether the model is known or not
    std::uint16_t wVID = 0, wPID = 0;
};

std::span<const CDCModelRow> cdcKnownModels();
CDCModel cdcCheckSeries(std::uint16_t wVID, std::uint16_t wPID, std::span<const CDCModelRow> models = cdcKnownModels());

// What the rules go by.
struct CDCTuning {
    CDCModel model;
    bool nDoInternalSettings = true;    // without it some of the rules of series and groups do not apply
    bool nDisableUseBackground = false; // no rule changes DoUseBackgroundLum or DoUseBackgroundChr
    bool DoRoughCrop = false, DoRoughCropForCS = false;
    bool IsRearSide = false; // for the log
};

// What they change.
struct CDCTunedOptions {
    bool IsPageMode = false;
    bool DoUseBackgroundLum = false, DoUseBackgroundChr = false;
    bool DisableDetectBadPixels = false, DoFillBadPixels = false;
    bool DoDetectCornerTop = true, DoDetectCornerBottom = true;
    double DetectSideRange = 0; // inches along each side of the scan in which the backing is not trusted
};

constexpr double CDC_USUAL_SIDE_RANGE = 0.06;

// Before the backing is measured, after it, and for every page.
void cdcCheckModelBg(const CDCTuning &tuning, CDCTunedOptions &options);
void cdcCheckModelBgAdjust(const CDCTuning &tuning, int nDefaultBGLumDiff, CDCBacking &backing);
void cdcCheckModel(const CDCTuning &tuning, Resolution resolution, CDCBacking &backing, CDCTunedOptions &options);

struct CDCCarrierSheetOptions {
    int CSType = 0;
    bool DoBlackBGPassCrop = false;
};

void cdcCheckModelCS(const CDCModel &model, CDCCarrierSheetOptions &options);
} // namespace crop
