// Tuning by the model of the scanner.
#include "crop/engine/Models.h"

#include "crop/backing/Belief.h"

#include <array>

namespace crop
{
namespace
{
// No scanner model has tuning of its own yet, so only the rules of the backing apply. A model that needs more gets a
// row here (and the array's size goes up): {USB vendor id, USB product id, series, group}. The ids are those of
// NIDATA.Model. Series (1 to 10) and group choose among the rules in this file; take those whose rules mend what goes
// wrong on the model's scans. This series has nothing to do with the key ModelSeries of the settings file.
constexpr std::array<CDCModelRow, 0> MODELS = {};

// The limit itself still counts as streamed: 400 dots per inch changes nothing, 600 in either
// direction turns page mode on.
constexpr int HIGHEST_STREAMED_RESOLUTION = 400; // finer pages are always taken whole

// The range only grows, so when several rules apply the widest wins: 0.4 from a series rule is not
// narrowed by 0.2 from a group rule.
void WidenSideRange(CDCTunedOptions &options, double dInches)
{
    options.DetectSideRange = std::max(options.DetectSideRange, dInches);
}

// These rules hold whether or not the internal settings are on, unlike some of the group rules.
// They may change the backing as well as the options.
void ApplySeriesRules(int nSeries, CDCBacking &backing, CDCTunedOptions &options)
{
    if ((nSeries == 5 || nSeries == 10) && !backing.IsDark())
        WidenSideRange(options, 0.4);
    // Switches off a use of the background that the settings or the backing rules may have
    // switched on. cdcCheckModel puts the given value back if the background is disabled for this
    // side.
    if ((nSeries == 4 || nSeries == 5) && !backing.IsDim() && !backing.IsLinePair)
        options.DoUseBackgroundLum = false;
    if (nSeries == 9) {
        backing.nDoDetectHorizontal |= backing.IsBlack() && !backing.IsLinePair;
        // Has to follow the line above, since it takes up the horizontal detection just decided,
        // but also one that was on before.
        options.DoUseBackgroundLum |= backing.nDoDetectHorizontal;
    }
}

// Comes after the series rules because it reads nDoDetectHorizontal, which those may have set. The
// rules above the test of nDoInternalSettings apply in any case, those below it only with these
// settings.
void ApplyGroupRules(const CDCTuning &tuning, CDCBacking &backing, CDCTunedOptions &options)
{
    using enum CDCModelGroup;
    const CDCModelGroup group = tuning.model.group;
    if (group == CORNER || (group == SERIES6_ONE && tuning.DoRoughCropForCS))
        options.DoDetectCornerTop = false;
    if (group == SIDE_RANGE && backing.IsLight() && backing.nDoDetectHorizontal) {
        WidenSideRange(options, 0.2);
        options.DoUseBackgroundChr = true;
    }
    if (!tuning.nDoInternalSettings)
        return;
    // Sees horizontal detection as it stands before the next rule. A model of series 1 in group
    // HORIZONTAL that gets its detection only there does not get the use of luminance with it.
    if (tuning.model.nSeries == 1)
        options.DoUseBackgroundLum |= backing.nDoDetectHorizontal;
    if (group == HORIZONTAL_PAIR || group == HORIZONTAL)
        backing.nDoDetectHorizontal |= !backing.IsLinePair;
}

// ---- The log. szLead is "In" or "Out".

void LogModel(const LogPlace &place, const CDCModel &model)
{
    QM_LOG_FROM(LOG_INNER, place, "In: VID=0x%4x\n", model.wVID);
    QM_LOG_FROM(LOG_INNER, place, "In: PID=0x%4x\n", model.wPID);
    QM_LOG_FROM(LOG_INNER, place, "In: ModelSeries=%d\n", model.nSeries);
}

void LogBackingUse(const char *szLead, const CDCTunedOptions &options)
{
    QM_LOG_VALUES(LOG_VALUES, "cdcCheckModelBg", szLead, LOGGED_FIELD(options, DoUseBackgroundLum),
                  LOGGED_FIELD(options, DoUseBackgroundChr));
}

// The suffix in the logged names tells the side: A is the front, B the rear.
void LogSteps(const char *szLead, bool bRear, const CDCBacking &backing)
{
    QM_LOG_VALUES(LOG_VALUES, "cdcCheckModelBgAdjust", szLead,
                  {bRear ? "DoDetectHorizontalB" : "DoDetectHorizontalA", backing.nDoDetectHorizontal},
                  {bRear ? "IsLinePairB" : "IsLinePairA", backing.IsLinePair},
                  {bRear ? "BackgroundLumDiffB" : "BackgroundLumDiffA", backing.BackgroundLumDiff},
                  {bRear ? "BackgroundLumVDiffB" : "BackgroundLumVDiffA", backing.BackgroundLumVDiff});
}

void LogTuning(const CDCTuning &tuning, Resolution resolution)
{
    QM_LOG_VALUES(LOG_VALUES, "cdcCheckModel", "In", LOGGED_FIELD(tuning, IsRearSide), {"Depth", 8},
                  {"ResolutionX", resolution.nX}, {"ResolutionY", resolution.nY}, LOGGED_FIELD(tuning, DoRoughCrop),
                  LOGGED_FIELD(tuning, DoRoughCropForCS));
}

void LogOptions(const char *szLead, const CDCTunedOptions &options)
{
    QM_LOG_VALUES(LOG_VALUES, "cdcCheckModel", szLead, LOGGED_FIELD(options, DisableDetectBadPixels),
                  LOGGED_FIELD(options, DoFillBadPixels), LOGGED_FIELD(options, IsPageMode),
                  LOGGED_FIELD(options, DoUseBackgroundLum), LOGGED_FIELD(options, DoUseBackgroundChr),
                  LOGGED_FIELD(options, DoDetectCornerTop), LOGGED_FIELD(options, DoDetectCornerBottom),
                  LOGGED_FIELD(options, DetectSideRange));
}

void LogCarrierSheet(const char *szLead, const CDCCarrierSheetOptions &options)
{
    QM_LOG_VALUES(LOG_VALUES, "cdcCheckModelCS", szLead, LOGGED_FIELD(options, CSType),
                  LOGGED_FIELD(options, DoBlackBGPassCrop));
}
} // namespace

// The span refers to a constant of static storage, so it stays valid for as long as the program
// runs.
std::span<const CDCModelRow> cdcKnownModels()
{
    return MODELS;
}

// Goes through the whole table without stopping at a match, because bSeries6Vendor depends on all
// rows of the vendor. If a vendor has one product in series 6 and another in series 3, the second
// gets series 3 and still has the flag set. Should a product be listed twice, the later row
// decides. A scanner that is not listed keeps the default series and group.
CDCModel cdcCheckSeries(std::uint16_t wVID, std::uint16_t wPID, std::span<const CDCModelRow> models)
{
    QM_LOG(LOG_INNER, "In\n");
    CDCModel model = {.wVID = wVID, .wPID = wPID};
    for (const CDCModelRow &row : models) {
        if (row.wVID != wVID)
            continue;
        model.bSeries6Vendor |= row.nSeries == 6;
        if (row.wPID == wPID) {
            model.nSeries = row.nSeries;
            model.group = row.group;
        }
    }
    QM_LOG(LOG_API, "Out: CheckSeries=%d\n", model.nSeries);
    return model;
}

// Can only switch a use of the background on. It needs the internal settings, and a backing that
// is even enough to go by.
void cdcCheckModelBg(const CDCTuning &tuning, CDCTunedOptions &options)
{
    const LogScope scope(LOG_INNER, LOG_HERE);
    LogModel(LOG_HERE, tuning.model);
    LogBackingUse("In", options);
    if (tuning.nDoInternalSettings && !tuning.nDisableUseBackground) {
        options.DoUseBackgroundChr |= tuning.model.group == CDCModelGroup::SERIES6_ONE;
        options.DoUseBackgroundLum |= tuning.model.group == CDCModelGroup::SERIES6_TWO;
    }
    LogBackingUse("Out", options);
}

// Tunes the two luminance differences in a fixed order: first the reduction, then the upper
// limits, then the lower limits for a rough crop. Another order gives other values: a difference
// of 32 that is reduced to 29 is raised to 32 again, but would stay at 29 if the lower limit came
// first.
void cdcCheckModelBgAdjust(const CDCTuning &tuning, int nDefaultBGLumDiff, CDCBacking &backing)
{
    const LogScope scope(LOG_INNER, LOG_HERE);
    LogModel(LOG_HERE, tuning.model);
    QM_LOG_VALUES(LOG_VALUES, __func__, "In", {"nDoRoughCrop", tuning.DoRoughCrop},
                  LOGGED_FIELD(tuning, DoRoughCropForCS));
    LogSteps("In", tuning.IsRearSide, backing);
    int &nLumDiff = backing.BackgroundLumDiff, &nLumVDiff = backing.BackgroundLumVDiff;
    // Series 0 matches none of the series rules below, so without the internal settings only the
    // rule for a rough crop remains.
    const int nSeries = tuning.nDoInternalSettings ? tuning.model.nSeries : 0;
    if (nSeries == 7)
        for (int *pnDiff : {&nLumDiff, &nLumVDiff})
            *pnDiff -= *pnDiff - 3 >= nDefaultBGLumDiff ? 6 : 3;
    // Applies to series 7 after its reduction: 45 with a default of 30 is first reduced to 39 and
    // then limited to 38.
    if ((nSeries == 5 || nSeries == 7) && !backing.IsDark()) {
        nLumDiff = std::min(nLumDiff, 38);
        nLumVDiff = std::min(nLumVDiff, 36);
    }
    if (tuning.DoRoughCrop || (tuning.DoRoughCropForCS && backing.IsBlack())) {
        nLumDiff = std::max(nLumDiff, 32);
        // The vertical difference gets its lower limit only where horizontal detection is on. That
        // limit of 35 lies below the upper limit of 36, so the two do not conflict.
        if (backing.nDoDetectHorizontal)
            nLumVDiff = std::max(nLumVDiff, 35);
    }
    LogSteps("Out", tuning.IsRearSide, backing);
}

// Applies the rules from the general to the particular: backing, series, group. Each step works on
// what the one before has left in the backing and the options, and the tests at the end need the
// final state of both.
void cdcCheckModel(const CDCTuning &tuning, Resolution resolution, CDCBacking &backing, CDCTunedOptions &options)
{
    const LogScope scope(LOG_INNER, LOG_HERE);
    LogModel(LOG_HERE, tuning.model);
    LogTuning(tuning, resolution);
    LogOptions("In", options);
    // Kept from before the rules, for the case below in which the background must not be used by
    // their decision.
    const CDCTunedOptions given = options;
    options.IsPageMode |= std::max(resolution.nX, resolution.nY) > HIGHEST_STREAMED_RESOLUTION;
    ApplyBackingRules(backing, options);
    ApplySeriesRules(tuning.model.nSeries, backing, options);
    ApplyGroupRules(tuning, backing, options);
    // Undoes what the rules did to these two options in both directions, so a use that a series
    // rule switched off comes back too. The other changes of the rules stay.
    if (tuning.nDisableUseBackground) {
        options.DoUseBackgroundLum = given.DoUseBackgroundLum;
        options.DoUseBackgroundChr = given.DoUseBackgroundChr;
    }
    // Matters for a backing with a line pair: the group rule does not switch horizontal detection
    // on there, yet bad pixels are still to be sought for this group.
    const bool bAlwaysDetects = tuning.nDoInternalSettings && tuning.model.group == CDCModelGroup::HORIZONTAL;
    // Detection of bad pixels is dropped only when nothing needs its result. The option is never
    // set back to false here, so a caller who has disabled it keeps it disabled.
    if (!backing.nDoDetectHorizontal && !options.DoFillBadPixels && !bAlwaysDetects)
        options.DisableDetectBadPixels = true;
    // Tested last because series and group rules may both have widened the range.
    if (options.DetectSideRange > CDC_USUAL_SIDE_RANGE)
        backing.nDoDetectSideDiff = false;
    LogOptions("Out", options);
    QM_LOG(LOG_VALUES, "Out: nDoDetectHorizontal=%d\n", backing.nDoDetectHorizontal);
}

// The two rules go by different things. The type is corrected for every scanner whose vendor has a
// series 6 model, whatever its own series: 0 or 64 becomes 25, while 1 and 63 stay. The crop
// option depends on the model's own group.
void cdcCheckModelCS(const CDCModel &model, CDCCarrierSheetOptions &options)
{
    const LogScope scope(LOG_INNER, LOG_HERE);
    LogModel(LOG_HERE, model);
    LogCarrierSheet("In", options);
    if (model.bSeries6Vendor && (options.CSType < 1 || options.CSType > 63))
        options.CSType = 25;
    if (model.group == CDCModelGroup::SERIES6_ONE)
        options.DoBlackBGPassCrop = false;
    LogCarrierSheet("Out", options);
}
} // namespace crop
