// What the settings file says about cropping the pages of a scanner model. Lengths count 300 to the inch.
#pragma once

#include "crop/Crop.h"
#include "crop/engine/State.h"

#include <optional>

namespace crop
{
struct CropSideSettings {
    bool bNoCornersTop = false, bNoCornersBottom = false;
    PerBorder<int> lShadow = {};
    int lDetectSideRange = 0;
    bool bBadPixelsAdaptive = false;
    std::uint8_t byBadPixelsRegions = 0;
};

struct CropSettings {
    bool bEveryPageIsFirst = false;
    bool bAdaptive = false;
    bool bKeepShadow = false, bSwitchBackground = false, bPageMode = false, bDummyImage = false;
    std::uint8_t byBackgroundType = 0; // BACKING_ bits that count as set in every request
    bool bUseBackgroundLum = false, bUseBackgroundChr = true;
    bool bFillBadPixels = true;
    bool bAutoTear = false;
    std::optional<int> edgeFillFactor; // in place of the request's
    int lExtraCropDarkBorder = 0;
    PerBorder<int> lExtraCrop = {};
    int lExtraCropCompensationDocMax = 0, lExtraCropCompensation = 0;
    PerBorder<int> lEdgeFill = {}; // where the request has no bands
    bool bAlwaysCardBorder = false, bNeverCardBorder = false;
    CDCBackingSteps steps;
    int nNonuniformLumStep = 0, nNonuniformChrStep = 0;
    PerSide<CropSideSettings> side;
    std::uint32_t unCarrierSheetType = 0;
    bool bNotTopAlignedDoc = false;
};

// Where the file has no keys for bad pixels, the request decides: whether they are filled on both sides, and how they
// are searched on the side of this page.
CropSettings ReadCropSettings(const CropRequest &request);

// The same for a merge, which brings both sides at once. It has a key of its own for bEveryPageIsFirst, and does not
// read KeepShadow, PageMode and UseBackgroundChr.
CropSettings ReadMergeSettings(const CropRequest &request);
} // namespace crop
