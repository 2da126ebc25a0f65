// The keys of the crop settings.
#include "crop/run/Settings.h"

#include "base/Settings.h"

#include <cstdio>

namespace crop
{
namespace
{
constexpr int LARGEST_VALUE = 100000; // a length beyond any page; sums of such values stay far inside an int

// A key that the file has turns its member on with any value but 0, negative ones included.
// Without the key the member keeps what it held before.
struct Switch {
    const char *szKey;
    bool CropSettings::*pbValue;
};

// Read for the pages of a run only. A merge leaves these members at their defaults, so
// bUseBackgroundChr stays true there.
constexpr Switch RUN_SWITCHES[] = {
    {"CDCResetSettings", &CropSettings::bEveryPageIsFirst},
    {"KeepShadow", &CropSettings::bKeepShadow},
    {"PageMode", &CropSettings::bPageMode},
    {"UseBackgroundChr", &CropSettings::bUseBackgroundChr},
};

// Goes to the same member as CDCResetSettings, so whoever reads bEveryPageIsFirst need not know
// which key set it.
constexpr Switch MERGE_SWITCHES[] = {{"M2SResetSettings", &CropSettings::bEveryPageIsFirst}};

constexpr Switch SWITCHES[] = {
    {"DocumentAnalysisAdaptiveMode", &CropSettings::bAdaptive},
    {"SwitchBackground", &CropSettings::bSwitchBackground},
    {"IsDummyImage", &CropSettings::bDummyImage},
    {"UseBackgroundLum", &CropSettings::bUseBackgroundLum},
    {"FillBadPixels", &CropSettings::bFillBadPixels},
    {"EdgeCleanup_EnableAutoTear", &CropSettings::bAutoTear},
    {"CSNotTopAlignedDoc", &CropSettings::bNotTopAlignedDoc},
};

// These keys can only add bits: one that is missing and one that is 0 come to the same.
constexpr struct {
    const char *szKey;
    std::uint8_t byBit;
} BACKING_TYPES[] = {
    {"CDCUserDefinedBGColor", BACKING_USERDEFINED},
    {"CDCNonuniformBlackBG", BACKING_NONUNIFORMBLACK},
    {"CDCDetectBGOnBottomOnly", BACKING_BOTTOMONLY},
    {"CDCNonuniformBG", BACKING_NONUNIFORM},
};

// Keeps only the pointer, so the model's name must outlive it.
struct Keys {
    const char *szModel;

    // Empty where the file has no value, so that a caller can tell a missing key from a 0. A value
    // out of range is clamped, not dropped: 250000 comes back as 100000.
    std::optional<int> Find(const char *szKey, const char *szEnding = "") const
    {
        // Room for 63 characters with the ending. A longer name would be cut short and another key
        // looked up.
        char szName[64];
        std::snprintf(szName, sizeof szName, "%s%s", szKey, szEnding);
        const std::optional<int> value = ReadScannerSettings(szModel, szName);
        return value ? std::clamp(*value, -LARGEST_VALUE, LARGEST_VALUE) : value;
    }
    int Number(const char *szKey, const char *szEnding = "") const { return Find(szKey, szEnding).value_or(0); }
    // The values go by position, so their order must stay that of PerBorder.
    PerBorder<int> Borders(const char *szKey) const
    {
        return {Number(szKey, "_Top"), Number(szKey, "_Left"), Number(szKey, "_Right"), Number(szKey, "_Bottom")};
    }
};

CropSideSettings ReadSide(const Keys &keys, bool bRearSide, bool bAdaptiveByRequest)
{
    const char *szSide = bRearSide ? "_R" : "_F";
    // The side's own key wins even when it is 0: with DisableCropWithCornersTop at 1 and
    // DisableCropWithCornersTop_R at 0, the front is on and the rear off.
    const auto ofSideOrBoth = [&](const char *szKey) {
        return keys.Find(szKey, szSide).value_or(keys.Number(szKey)) != 0;
    };
    // Must fit a byte. The cast alone would turn 257 into 1, so a value outside 0 to 255 counts as
    // 0 instead.
    const int nRegions = keys.Number("BadPixelsSetRegionThr", szSide);
    return {.bNoCornersTop = ofSideOrBoth("DisableCropWithCornersTop"),
            .bNoCornersBottom = ofSideOrBoth("DisableCropWithCornersBottom"),
            .lShadow = keys.Borders(bRearSide ? "ShadowAdjCropRear" : "ShadowAdjCropFront"),
            .lDetectSideRange = keys.Number("DetectSideRange", szSide),
            .bBadPixelsAdaptive = keys.Find("BadPixelsAdaptiveMode", szSide).value_or(bAdaptiveByRequest) != 0,
            .byBadPixelsRegions = std::uint8_t(nRegions >= 0 && nRegions <= 255 ? nRegions : 0)};
}

// The settings file has the last word over what the user has set for the model.
std::uint32_t ReadCarrierSheetType(const Keys &keys)
{
    // Not clamped as the file's values are. The way through int and back keeps its bits.
    std::uint32_t unOfUser = 0;
    ReadRegistryValue(keys.szModel, "M2SSHEETTYPE", &unOfUser);
    return std::uint32_t(keys.Find("CarrierSheetType").value_or(int(unOfUser)));
}

// The request tells how bad pixels are searched on the sides that it brings.
CropSettings ReadSettings(const CropRequest &request, std::span<const Switch> ownSwitches, PerSide<bool> brought)
{
    const Keys keys{request.szModel};
    CropSettings settings;
    // Must come before the loop, which falls back on the member's present value. Set afterwards,
    // it would override FillBadPixels from the file.
    settings.bFillBadPixels = request.unBadPixels & BADPIXELS_FILL;
    for (const std::span<const Switch> switches : {ownSwitches, std::span<const Switch>(SWITCHES)})
        for (const auto &[szKey, pbValue] : switches)
            settings.*pbValue = keys.Find(szKey).value_or(settings.*pbValue) != 0;
    for (const auto &[szKey, byBit] : BACKING_TYPES)
        settings.byBackgroundType |= keys.Number(szKey) ? byBit : 0;

    // Stays optional, since a factor of 0 in the file differs from none.
    settings.edgeFillFactor = keys.Find("CDCEdgeFillBGFactorScale");
    settings.lExtraCropDarkBorder = keys.Number("ExtraAdjCrop_DarkBorder");
    settings.lExtraCrop = keys.Borders("ExtraAdjCrop");
    settings.lExtraCropCompensationDocMax = keys.Number("ExtraAdjCropCompensationDocMax");
    settings.lExtraCropCompensation = keys.Number("ExtraAdjCropCompensation");
    settings.lEdgeFill = keys.Borders("EdgeCleanup");
    // Unlike the switches above, a negative value counts as off here.
    settings.bAlwaysCardBorder = keys.Number("DetectTaiwanIDCardBorder") > 0;
    // Despite its name, this key switches the border off.
    settings.bNeverCardBorder = keys.Number("SupportCropTaiwanIDCardBorder") > 0;
    settings.steps = {keys.Number("BackgroundLumDiffStep"), keys.Number("BackgroundLumVDiffStep"),
                      keys.Number("BlackBackgroundLumDiffStep"), keys.Number("BlackBackgroundLumVDiffStep"),
                      keys.Number("BackgroundChrDiffStep")};
    settings.nNonuniformLumStep = keys.Number("NonuniformBGLumDiffAddStep");
    settings.nNonuniformChrStep = keys.Number("NonuniformBGChrDiffAddStep");
    settings.unCarrierSheetType = ReadCarrierSheetType(keys);

    const bool bAdaptive = request.unBadPixels & BADPIXELS_ADAPTIVE;
    // A side that the request does not bring gets false, unless the file has BadPixelsAdaptiveMode
    // for it.
    settings.side = {ReadSide(keys, false, bAdaptive && brought[CDC_FRONT]),
                     ReadSide(keys, true, bAdaptive && brought[CDC_REAR])};
    return settings;
}
} // namespace

CropSettings ReadCropSettings(const CropRequest &request)
{
    // Front first, then rear: a front page gives {true, false}.
    return ReadSettings(request, RUN_SWITCHES, {!request.place.bRearSide, request.place.bRearSide});
}

CropSettings ReadMergeSettings(const CropRequest &request)
{
    return ReadSettings(request, MERGE_SWITCHES, {true, true});
}
} // namespace crop
