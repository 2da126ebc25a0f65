// From a request and the crop settings to what the engine is told.
#include "crop/run/Run.h"

#include "crop/cleanup/Cleanup.h"

namespace crop
{
namespace
{
// Merges what one request asks for with the standing crop settings. Many switches are combined by
// OR, so either side can turn them on, while pixel distances in the request are converted to the
// engine's units before they meet the settings' values. EngineRequestOf builds the complete
// description for a page. TuneEngine passes on the step and bad-pixel settings and acts only on
// the first document of a run.
constexpr LogForm RUN = {LOG_API, "INT_DeskewCropCont"};

unsigned BackingTypeOf(const CropRequest &request, const CropSettings &settings)
{
    // The settings can add a backing flag to the request's but cannot take one away.
    return request.unBackingType | settings.byBackgroundType;
}

// Halves go away from zero.
int UnitsOfPixels(int nPixels, int nResolution)
{
    // The conversion to int cuts towards zero, so the half carries the sign of the distance: -2.7
    // becomes -3.2 and then -3. An unknown resolution of 0 gives 0 instead of a division by zero.
    return nResolution ? int(nPixels * (1.0 / nResolution) * CDC_RESOLUTION_UNIT + (nPixels < 0 ? -0.5 : 0.5)) : 0;
}

bool ErodesBorders(const CropRequest &request)
{
    const unsigned unModes = request.edges.unModes & (EDGE_AUTOMODE | EDGE_FIXMODE);
    if (unModes == (EDGE_AUTOMODE | EDGE_FIXMODE))
        QM_LOG(RUN,
               "Warning!! Don't support EDGE_AUTOMODE + EDGE_FIXMODE mode at the same time. Disable EDGE_AUTOMODE.\n");
    // True for EDGE_AUTOMODE alone. With both modes set, the fixed one wins.
    return unModes == EDGE_AUTOMODE;
}

void SetEdgeCleanup(const CropRequest &request, const CropSettings &settings, CDCContSettings &asked)
{
    const EdgeTreatment &edges = request.edges;
    asked.padding = {PAD_WITH_COLOR, edges.fill};
    // Bands in the request replace those of the settings entirely; the two are not added. The
    // settings' bands are taken over unconverted.
    asked.lEdgeFill = edges.HasBands() ? InEngineUnits(edges.bands, request.resolution) : settings.lEdgeFill;
    if (!ErodesBorders(request))
        return;
    const bool bTorn = edges.Has(EDGE_AUTOTEARMODE);
    if (settings.bAutoTear && !bTorn)
        QM_LOG(RUN, "Enable EDGE_AUTOTEARMODE by INI settings.\n");
    // From here on borders are to be eroded, so the paper's colour takes the place of the fill
    // colour set above, which stays in the padding as the one to begin with.
    asked.padding.DoPadColor = PAD_WITH_PAPER;
    asked.options.DoErodeDarkBorder = bTorn || settings.bAutoTear ? DARK_BORDERS_TORN : DARK_BORDERS_PAINTED;
    // A factor in the settings overrides the request's, even if it is 0, because it is its
    // presence that counts.
    const int nLevel = settings.edgeFillFactor.value_or(edges.nFactorLevel);
    asked.options.dEdgeFillBGFactorScale = cdcEdgeFillBGFactorScale(nLevel);
    QM_LOG(RUN,
           "EDGE_AUTOMODE: nDoErodeDarkBorder=%d, nAdaptiveModeEC=%d, nEnableEdgeFillBGFactorScale=%d, "
           "lEdgeFillBGFactorScale=%d\n",
           asked.options.DoErodeDarkBorder, asked.options.AdaptiveMode, settings.edgeFillFactor.has_value(), nLevel);
}

int CardTypeOf(const EdgeTreatment &edges, const CropSettings &settings)
{
    // The setting alone is enough to ask for the card with a border. bNeverCardBorder is the
    // stronger one: it turns that into the plain card, not into no card.
    if (settings.bAlwaysCardBorder || edges.Has(EDGE_TAIWANIDCARDBORDER))
        return settings.bNeverCardBorder ? CDCLFS_TaiwanID : CDCLFS_TaiwanIDwBorder;
    return edges.Has(EDGE_TAIWANIDCARD) ? CDCLFS_TaiwanID : 0;
}

CDCPageOptions OptionsOf(const CropRequest &request, const CropSettings &settings)
{
    // A page refers to its front only when it is cropped and belongs to a pair. A paired page that
    // is deskewed but not cropped therefore refers to it for neither step.
    const bool bRefersToFront = request.bCrop && request.place.bPaired;
    return {.AdaptiveMode = settings.bAdaptive || request.edges.nBacking >= ADAPTIVE_FROM_BACKING,
            .DoCrop = request.bCrop,
            .DoDeskew = request.bDeskew,
            .nDoCropWithinImage = request.bWithinImage,
            .DoCropReferFront = bRefersToFront,
            .DoDeskewReferFront = bRefersToFront && request.bDeskew,
            .DoKeepShadow = settings.bKeepShadow,
            .DoSwitchBackground = settings.bSwitchBackground || request.modes.bSwitchBackground,
            .DoFillBadPixels = settings.bFillBadPixels,
            .DetectDocType = CardTypeOf(request.edges, settings)};
}
} // namespace

PerBorder<int> InEngineUnits(const EdgeBands<int> &bands, Resolution resolution)
{
    // The values go in by position, in the order top, left, right, bottom, which is not the order
    // of a Box. Heights use the vertical resolution and widths the horizontal.
    return {UnitsOfPixels(bands.top, resolution.nY), UnitsOfPixels(bands.left, resolution.nX),
            UnitsOfPixels(bands.right, resolution.nX), UnitsOfPixels(bands.bottom, resolution.nY)};
}

CDCRequest EngineRequestOf(const CropRequest &request, const CropSettings &settings, bool bFirst)
{
    const PageInRun &place = request.place;
    // The index is the flag itself: 0 for the front, 1 for the rear.
    const CropSideSettings &ofSide = settings.side[place.bRearSide];
    const unsigned unBackingType = BackingTypeOf(request, settings);
    CDCContSettings asked;
    asked.wPID = request.wPID;
    asked.wVID = request.wVID;
    asked.nIsFirstDoc = bFirst;
    asked.IsPageMode = settings.bPageMode || request.modes.bWholePage;
    asked.DisableCropWithCornersT = ofSide.bNoCornersTop;
    asked.DisableCropWithCornersB = ofSide.bNoCornersBottom;
    asked.DoUseBackgroundLum = settings.bUseBackgroundLum;
    asked.DoUseBackgroundChr = settings.bUseBackgroundChr;
    asked.DoDetectBGOnBottomOnly = (unBackingType & BACKING_BOTTOMONLY) != 0;
    asked.options = OptionsOf(request, settings);
    asked.lOrientationAngle = request.nAngle;
    asked.lExtraCropDarkBorder = settings.lExtraCropDarkBorder;
    asked.lExtraCrop = InEngineUnits(request.widening, request.resolution);
    // The settings' widening is added to the request's border by border without conversion, so 50
    // from the request and -20 from the settings make 30.
    for (const CDCBorder border : CDC_BORDERS)
        asked.lExtraCrop[border] += settings.lExtraCrop[border];
    asked.lExtraCropCompensationDocMax = settings.lExtraCropCompensationDocMax;
    asked.lExtraCropCompensation = settings.lExtraCropCompensation;
    // Must follow the assignment of the options above, which would otherwise wipe out the erosion
    // mode and fill factor set here.
    SetEdgeCleanup(request, settings, asked);

    const CDCContSideSettings side{.nIsRearSide = place.bRearSide,
                                   .nDisableUseBackground = (unBackingType & BACKING_NONUNIFORM) != 0,
                                   .lShadow = ofSide.lShadow,
                                   .lDetectSideRange = ofSide.lDetectSideRange,
                                   .nIsDummyImage = settings.bDummyImage,
                                   .nSheet = place.Sheet()};
    return {asked, side, NamedBackingOf(request.edges.nBacking, unBackingType)};
}

CDCBackingSteps BackingStepsOf(const CropRequest &request, const CropSettings &settings)
{
    const CDCBackingSteps &steps = settings.steps;
    if (!(BackingTypeOf(request, settings) & BACKING_NONUNIFORM))
        return steps;
    // A nonuniform backing gets wider steps. With nNonuniformLumStep at 2, the additions are 10
    // and 6, so an nLumDiffStep of 5 becomes 15. The chroma step grows by 8 plus its own setting.
    const int nLum = 8 + settings.nNonuniformLumStep, nLumV = 4 + settings.nNonuniformLumStep;
    return {steps.nLumDiffStep + nLum, steps.nLumVDiffStep + nLumV, steps.nBlackLumDiffStep + nLum,
            steps.nBlackLumVDiffStep + nLumV, steps.nChrDiffStep + 8 + settings.nNonuniformChrStep};
}

void TuneEngine(const CropRequest &request, const CropSettings &settings, const CDCContSettings &asked)
{
    // Later documents of the run keep what was set for the first.
    if (!asked.nIsFirstDoc)
        return;
    cdcClearSideOrderFlag(request.place.bRearSide);
    // Both sides are tuned, whichever one the request is for. They share the backing steps of this
    // request, but each has its own bad-pixel settings.
    for (const CDCSide side : {CDC_FRONT, CDC_REAR}) {
        QMCDCAdjustBgSettings(side, BackingStepsOf(request, settings));
        cdcSetBadPixelsSettings(side, settings.side[side].bBadPixelsAdaptive, settings.side[side].byBadPixelsRegions);
    }
}
} // namespace crop
