// From the fields of a record and the crop settings to a request of the engine.
#include "api/crop/CropRequest.h"

#include "crop/cleanup/Cleanup.h"
#include "image/Record.h"

#include <charconv>

#define LOG_REQUEST(...) QM_LOG_AS(LOG_API, "INT_DeskewCropCont", __VA_ARGS__)

namespace
{
constexpr int LIGHT_BACKING = 96; // from here on only the page's own colours tell its border from the paper

struct Rotation {
    bool bDeskew;
    int nAngle;
};

// By OutImage.Rotate.
constexpr Rotation ROTATIONS[] = {{false, 0}, {true, 0}, {true, 0}, {true, 90}, {true, 270}, {true, 180}};

// Of four characters; what is no digit counts as 0.
std::uint16_t HexadecimalId(const char *pDigits)
{
    unsigned unId = 0;
    for (const char *pDigit = pDigits; pDigit < pDigits + 4; ++pDigit) {
        unsigned unDigit = 0;
        std::from_chars(pDigit, pDigit + 1, unDigit, 16);
        unId = unId * 16 + unDigit;
    }
    return std::uint16_t(unId);
}

unsigned BackingTypeOf(const NIDATA &ni, const CropSettings &settings)
{
    return ni.InImage.BackgroundType | settings.byBackgroundType;
}

// Halves go away from zero.
int InEngineUnits(int nPixels, int nResolution)
{
    return nResolution ? int(nPixels * (1.0 / nResolution) * CDC_RESOLUTION_UNIT + (nPixels < 0 ? -0.5 : 0.5)) : 0;
}

template <class Bands> PerBorder<int> InEngineUnits(const Bands bands, Resolution resolution)
{
    return {InEngineUnits(bands.Top, resolution.nY), InEngineUnits(bands.Left, resolution.nX),
            InEngineUnits(bands.Right, resolution.nX), InEngineUnits(bands.Bottom, resolution.nY)};
}

bool ErodesBorders(const NIDATA &ni)
{
    const unsigned unModes = ni.OutImage.EdgeCleanup & (EDGE_AUTOMODE | EDGE_FIXMODE);
    if (unModes == (EDGE_AUTOMODE | EDGE_FIXMODE))
        LOG_REQUEST(
            "Warning!! Don't support EDGE_AUTOMODE + EDGE_FIXMODE mode at the same time. Disable EDGE_AUTOMODE.\n");
    return unModes == EDGE_AUTOMODE;
}

void SetEdgeCleanup(const NIDATA &ni, const CropSettings &settings, CDCContSettings &asked)
{
    const NIOUTIMAGE &out = ni.OutImage;
    const std::uint8_t byGray = out.Gray.BackgroundColor;
    const CDCColor color{out.Color.BackgroundColorR, out.Color.BackgroundColorG, out.Color.BackgroundColorB};
    asked.padding = {PAD_WITH_COLOR, ni.InImage.BitsPerPixel == 8 ? CDCColor{byGray, byGray, byGray} : color};
    const bool bHasBands = out.Edge.Top || out.Edge.Left || out.Edge.Right || out.Edge.Bottom;
    asked.lEdgeFill = bHasBands ? InEngineUnits(out.Edge, ResolutionOf(ni)) : settings.lEdgeFill;
    if (!ErodesBorders(ni))
        return;
    const bool bTorn = (out.EdgeCleanup & EDGE_AUTOTEARMODE) == EDGE_AUTOTEARMODE;
    if (settings.bAutoTear && !bTorn)
        LOG_REQUEST("Enable EDGE_AUTOTEARMODE by INI settings.\n");
    asked.padding.DoPadColor = PAD_WITH_PAPER;
    asked.options.DoErodeDarkBorder = bTorn || settings.bAutoTear ? DARK_BORDERS_TORN : DARK_BORDERS_PAINTED;
    asked.nEdgeFillBGFactorScale = settings.edgeFillFactor.value_or(int(out.EdgeAutoModeFactor));
    QM_LOG_AS(LOG_STEP, "cdcSetEdgeFillBGFactorScale", "In: nSetEdgeFillBGFactorScale=%d\n",
              asked.nEdgeFillBGFactorScale);
    LOG_REQUEST("EDGE_AUTOMODE: nDoErodeDarkBorder=%d, nAdaptiveModeEC=%d, nEnableEdgeFillBGFactorScale=%d, "
                "lEdgeFillBGFactorScale=%d\n",
                asked.options.DoErodeDarkBorder, asked.nAdaptiveMode, settings.edgeFillFactor.has_value(),
                asked.nEdgeFillBGFactorScale);
}

int CardTypeOf(const NIDATA &ni, const CropSettings &settings)
{
    if (settings.bAlwaysCardBorder || (ni.OutImage.EdgeCleanup & EDGE_TAIWANIDCARDBORDER) == EDGE_TAIWANIDCARDBORDER)
        return settings.bNeverCardBorder ? CDCLFS_TaiwanID : CDCLFS_TaiwanIDwBorder;
    return ni.OutImage.EdgeCleanup & EDGE_TAIWANIDCARD ? CDCLFS_TaiwanID : 0;
}

CDCOptionFlags OptionsOf(const NIDATA &ni, const CropSettings &settings, const PageInRun &place, bool bDeskew)
{
    const unsigned unAutoCrop = ni.OutImage.AutoCrop;
    const bool bCrop = unAutoCrop & AUTOCROP_CROP;
    const bool bRefersToFront = bCrop && place.bDuplex && !(unAutoCrop & AUTOCROP_SIDES_APART);
    return {.DoCrop = bCrop,
            .DoDeskew = bDeskew,
            .DoCropWithinImage = (unAutoCrop & AUTOCROP_WITHIN_IMAGE) && ni.OutImage.Rotate == ROTATE_NONE,
            .DoCropReferFront = bRefersToFront,
            .DoDeskewReferFront = bRefersToFront && bDeskew,
            .DisableCropWithCornersT = settings.side[place.bRearSide].bNoCornersTop,
            .DisableCropWithCornersB = settings.side[place.bRearSide].bNoCornersBottom,
            .DoKeepShadow = settings.bKeepShadow,
            .DoSwitchBackground = settings.bSwitchBackground,
            .IsPageMode = settings.bPageMode,
            .DoUseBackgroundLum = settings.bUseBackgroundLum,
            .DoUseBackgroundChr = settings.bUseBackgroundChr,
            .DoDetectBGOnBottomOnly = (BackingTypeOf(ni, settings) & BACKING_BOTTOMONLY) != 0,
            .DoFillBadPixels = settings.bFillBadPixels};
}

CDCNamedBacking NamedBackingOf(const NIDATA &ni, unsigned unBackingType)
{
    const int nLevel = ni.InImage.BackgroundColor;
    const bool bBlackOrWhite = nLevel < 64 || nLevel >= 240;
    return {bBlackOrWhite, bBlackOrWhite ? nLevel : 0, (unBackingType & BACKING_USERDEFINED) != 0,
            (unBackingType & BACKING_NONUNIFORMBLACK) != 0};
}
} // namespace

std::optional<PageInRun> PlaceInRun(const NIDATA &ni)
{
    const int nPage = std::max<int>(ni.InImage.CurPages, 1);
    switch (ni.InImage.ScanType) {
    case SIMPLEX:
    case SIMPLEXREAR:
        return PageInRun{.bRearSide = ni.InImage.ScanType == SIMPLEXREAR, .bFirst = nPage == 1};
    case DUPLEX:
        return PageInRun{.bRearSide = nPage % 2 == 0, .bDuplex = true, .bFirst = nPage <= 2};
    default:
        return std::nullopt;
    }
}

CDCRequest CropRequestOf(const NIDATA &ni, const CropSettings &settings, const PageInRun &place)
{
    const Rotation rotation = ROTATIONS[ni.OutImage.Rotate < std::size(ROTATIONS) ? ni.OutImage.Rotate : 0];
    CDCContSettings asked;
    asked.wPID = HexadecimalId(ni.Model);
    asked.wVID = HexadecimalId(ni.Model + 4);
    asked.nAdaptiveMode = settings.bAdaptive || ni.InImage.BackgroundColor >= LIGHT_BACKING;
    asked.nIsFirstDoc = place.bFirst;
    asked.options = OptionsOf(ni, settings, place, rotation.bDeskew);
    asked.lOrientationAngle = rotation.nAngle;
    asked.lExtraCropDarkBorder = settings.lExtraCropDarkBorder;
    asked.lExtraCrop = InEngineUnits(ni.OutImage.AdjCrop, ResolutionOf(ni));
    for (const CDCBorder border : CDC_BORDERS)
        asked.lExtraCrop[border] += settings.lExtraCrop[border];
    asked.lExtraCropCompensationDocMax = settings.lExtraCropCompensationDocMax;
    asked.lExtraCropCompensation = settings.lExtraCropCompensation;
    asked.nDocTypeCode = CardTypeOf(ni, settings);
    SetEdgeCleanup(ni, settings, asked);

    const unsigned unBackingType = BackingTypeOf(ni, settings);
    const CDCContSideSettings side{.nIsRearSide = place.bRearSide,
                                   .nDisableUseBackground = (unBackingType & BACKING_NONUNIFORM) != 0,
                                   .lShadow = settings.side[place.bRearSide].lShadow,
                                   .lDetectSideRange = settings.side[place.bRearSide].lDetectSideRange,
                                   .nIsDummyImage = settings.bDummyImage};
    return {asked, side, NamedBackingOf(ni, unBackingType)};
}

CDCBackingSteps BackingStepsOf(const NIDATA &ni, const CropSettings &settings)
{
    const CDCBackingSteps &steps = settings.steps;
    if (!(BackingTypeOf(ni, settings) & BACKING_NONUNIFORM))
        return steps;
    const int nLum = 8 + settings.nNonuniformLumStep, nLumV = 4 + settings.nNonuniformLumStep;
    return {steps.nLumDiffStep + nLum, steps.nLumVDiffStep + nLumV, steps.nBlackLumDiffStep + nLum,
            steps.nBlackLumVDiffStep + nLumV, steps.nChrDiffStep + 8 + settings.nNonuniformChrStep};
}

bool WantsFixedSize(const NIDATA &ni)
{
    const NIOUTIMAGE &out = ni.OutImage;
    if (!(out.AutoCrop & AUTOCROP_FIXED_SIZE))
        return false;
    if (out.ImageWidth && out.ImageHeight)
        return true;
    QM_LOG(LOG_API, "Warning!!Wrong parameter settings. pNi->OutImage.ImageWidth=%d, pNi->OutImage.ImageHeight=%d\n",
           out.ImageWidth, out.ImageHeight);
    QM_LOG(LOG_API, "Warning!!Disable fix size cropping mode.\n");
    return false;
}

Format CroppedFormatOf(const NIDATA &ni)
{
    const auto isColor = [](Format format) { return LayoutOf(format).nBits > 8; };
    const Format scanned = FormatOfMode(ni.InImage.ScanMode), wanted = FormatOfMode(ni.OutImage.OutMode);
    if (isColor(FormatOfSource(ni)) && isColor(wanted))
        return wanted;
    return isColor(scanned) ? scanned : Format::GRAY;
}

ConstPage CroppedPageOf(const std::uint8_t *pPixels, const NIDATA &ni)
{
    return PackedView(pPixels, int(ni.OutImage.ImageWidth), int(ni.OutImage.ImageHeight), CroppedFormatOf(ni));
}
