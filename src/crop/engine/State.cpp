// The one record of the crop engine, its resets, and the settings that callers give it between pages.
#include "crop/engine/State.h"

namespace crop
{
namespace
{
// Never destroyed: threads may still be at work while the process ends.
constinit union Lasting {
    // The initializer makes engine the active member at compile time, so the record can be used
    // before any dynamic initialization has run.
    CDCEngine engine = {};
    // A union does not destroy its members by itself, so this empty body leaves the engine and its
    // buffers in place.
    ~Lasting() {}
} lasting;

// Limits a step in both directions: with a limit of 24, 30 becomes 24 and -30 becomes -24. Only a
// changed value is logged.
int Limited(const char *szName, int nStep, int nLimit)
{
    const int nLimited = std::clamp(nStep, -nLimit, nLimit);
    if (nLimited != nStep)
        QM_LOG_AS(LOG_API, "QMCDCAdjustBgSettings", "Warning!!%s is too big. Set with the maximum vlaue=%d\n", szName,
                  nLimit);
    return nLimited;
}
} // namespace

CDCEngine &cdcEngine()
{
    return lasting.engine;
}

// Empties one bank and ends the carrier-sheet mode. Of the settings per side only the order flags
// go; steps and bad-pixel settings stay until cdcResetCDC.
void QMResetCDC()
{
    LogScope scope(LOG_ENGINE, LOG_HERE, MESSAGES);
    CDCEngine &engine = cdcEngine();
    // Taken before nCDCUseCSBank is cleared below, so the bank emptied is the one in use at the
    // time of the call.
    CDCStateBank &bank = engine.Bank() = {};
    cdcResetInfo(bank, CDC_FRONT);
    cdcResetInfo(bank, CDC_REAR);
    engine.nCDCUseCSBank = false;
    engine.nCDCOutWidth = engine.nCDCOutHeight = 0;
    for (CDCSideSettings &side : engine.side)
        side.nSideOrderFlag = false;
    scope.Out(MSG_SUCCESS);
}

// Goes further than QMResetCDC: the finder's values, the one-shot modes and all settings per side
// go too.
void cdcResetCDC()
{
    const LogScope scope(LOG_COM, LOG_HERE);
    QMResetCDC();
    QMCDCClearLFSBgColor();
    QMCDCClearLFSBgValues();
    cdcClearOneShotModes();
    // Steps given through QMCDCAdjustBgSettings are lost here and must be given again.
    cdcEngine().side = {};
}

// Returns the mode just set, not the one before, as do the other setters of modes here.
bool QMCDCSetCSMode(bool nIsCSMode)
{
    return cdcEngine().nCDCUseCSBank = nIsCSMode;
}

// Like the getters below, this refers to the bank in use at the time of the call. After a change
// of bank the reference must be fetched again.
CDCBackgroundInfo &QMCDCGetBackgroundInfo()
{
    return cdcEngine().Bank().bg;
}

CDCIn &QMCDCGetInputInfo()
{
    return cdcEngine().Bank().in;
}

CDCInfo &QMCDCGetCDCInfo()
{
    return cdcEngine().Bank().info;
}

CDCDocInfo &QMCDCGetDocInfo()
{
    return cdcEngine().Bank().doc;
}

CDCOut &QMCDCGetOutputInfo()
{
    return cdcEngine().Bank().out;
}

void QMCDCSetSideOrderFlag(bool nIsRearSide)
{
    cdcEngine().side[nIsRearSide].nSideOrderFlag = true;
}

void QMCDCClearSideOrderFlag(bool nIsRearSide)
{
    cdcEngine().side[nIsRearSide].nSideOrderFlag = false;
}

bool QMCDCSetBadPixelsSettings(bool nIsRearSide, bool nAdaptiveMode, std::uint8_t byThr)
{
    cdcEngine().side[nIsRearSide].byBadPixelsSetRegionThr = byThr;
    return cdcEngine().side[nIsRearSide].nBadPixelsAdaptiveMode = nAdaptiveMode;
}

bool cdcSetCDCPageMode(bool nIsPageMode)
{
    return cdcEngine().nCDCPageMode = nIsPageMode;
}

bool cdcGetCDCPageMode()
{
    return cdcEngine().nCDCPageMode;
}

bool cdcSetSwitchBgMode(bool nDoSwitch)
{
    return cdcEngine().nSwitchBgMode = nDoSwitch;
}

bool cdcGetSwitchBgMode()
{
    return cdcEngine().nSwitchBgMode;
}

void cdcClearOneShotModes()
{
    cdcSetCDCPageMode(false);
    cdcSetSwitchBgMode(false);
}

// With bSet false this only reads the type, and unMask is ignored.
int m2sSetCarrierSheetType(bool bSet, std::uint32_t unMask)
{
    // A mask above 63 is not cut down but dropped: 63 is stored as it is, 64 as 0.
    if (bSet)
        cdcEngine().CarrierSheetType = unMask <= 63 ? int(unMask) : 0;
    QM_LOG(LOG_STEP, ": CarrierSheetType=%d\n", cdcEngine().CarrierSheetType);
    return cdcEngine().CarrierSheetType;
}

// An unknown level is passed on as 0, while the two chroma steps are handed over in any case.
CDCFinderBacking FinderBackingOf(const CDCBacking &backing)
{
    return {backing.nDoGetBackground, backing.nDoGetBackground ? backing.backgroundVal : 0, backing.backgroundWBCbStep,
            backing.backgroundWBCrStep};
}

// Disabling also sets the value to 0, so no old colour is left behind.
bool QMCDCSetLFSBgColor(bool nEnable, int nValue)
{
    cdcEngine().finder.nLFSBgColor = nEnable ? nValue : 0;
    return cdcEngine().finder.nLFSBgColorEnable = nEnable;
}

// Leaves *pnValue untouched while the colour is disabled, so callers must look at the result
// before they use it. A null pointer just asks for the state.
bool QMCDCGetLFSBgColor(int *pnValue)
{
    const CDCFinderBacking &finder = cdcEngine().finder;
    if (pnValue && finder.nLFSBgColorEnable)
        *pnValue = finder.nLFSBgColor;
    return finder.nLFSBgColorEnable;
}

void QMCDCClearLFSBgColor()
{
    QMCDCSetLFSBgColor(false, 0);
}

void QMCDCSetLFSBgValues(int nCbStep, int nCrStep)
{
    cdcEngine().finder.nLFSBgWBCbStep = nCbStep;
    cdcEngine().finder.nLFSBgWBCrStep = nCrStep;
}

// Either pointer may be null. Unlike the colour, the steps are written whether or not
// nLFSBgColorEnable is set.
void QMCDCGetLFSBgValues(int *pnCbStep, int *pnCrStep)
{
    if (pnCbStep)
        *pnCbStep = cdcEngine().finder.nLFSBgWBCbStep;
    if (pnCrStep)
        *pnCrStep = cdcEngine().finder.nLFSBgWBCrStep;
}

void QMCDCClearLFSBgValues()
{
    QMCDCSetLFSBgValues(0, 0);
}

// Replaces all five steps of the side at once, without adding to earlier ones. cdcStartRun applies
// them when a run begins, so they should be set before its first page. The black steps have twice
// the room: 30 is cut to 24 as nLumDiffStep but kept as nBlackLumDiffStep.
void QMCDCAdjustBgSettings(bool nIsRearSide, const CDCBackingSteps &steps)
{
    QM_LOG(LOG_COM, "nIsRearSide=%d\n", nIsRearSide);
    QM_LOG(LOG_COM, "nLumDiffStep=%d, nLumVDiffStep=%d\n", steps.nLumDiffStep, steps.nLumVDiffStep);
    QM_LOG(LOG_COM, "nBlackLumDiffStep=%d, nBlackLumVDiffStep=%d\n", steps.nBlackLumDiffStep, steps.nBlackLumVDiffStep);
    QM_LOG(LOG_COM, "nChrDiffStep=%d\n", steps.nChrDiffStep);
    cdcEngine().side[nIsRearSide].nBgDiffSteps = {
        Limited("nLumDiffStep", steps.nLumDiffStep, 24),
        Limited("nLumVDiffStep", steps.nLumVDiffStep, 24),
        Limited("nBlackLumDiffStep", steps.nBlackLumDiffStep, 48),
        Limited("nBlackLumVDiffStep", steps.nBlackLumVDiffStep, 48),
        Limited("nChrDiffStep", steps.nChrDiffStep, 16),
    };
}
} // namespace crop
