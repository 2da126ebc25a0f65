// What the crop engine keeps between calls. Only the holder of platform::LOCK_CROP touches it.
#pragma once

#include "crop/engine/Records.h"

namespace crop
{
// What is assumed of the backing before it is measured. No reset changes it.
struct CDCDefaultBacking {
    int DefaultBackgroundColor = 255;
    bool nDefaultDoEnableBGColor = false;       // the caller has named the colour
    bool nDefaultSetUserDefinedBGColor = false; // and it stands in for a measurement that fails
    bool nDefaultIsNonuniformBlackBG = false;
    int nDefaultBGLumDiff = 18; // the step in luminance between document and backing
    bool nDefaultEnableBGLumDiff = false;
};

// The caller's corrections to the steps that are measured on the backing.
struct CDCBackingSteps {
    int nLumDiffStep = 0, nLumVDiffStep = 0;
    int nBlackLumDiffStep = 0, nBlackLumVDiffStep = 0; // in their place on a dark backing
    int nChrDiffStep = 0;
};

struct CDCSideSettings {
    bool nSideOrderFlag = false; // the side is in a run; beginning another before the flag is cleared is an error
    bool nBadPixelsAdaptiveMode = false;
    std::uint8_t byBadPixelsSetRegionThr = 0;
    CDCBackingSteps nBgDiffSteps;
};

// The backing of the page analysed last, for the finders of cards and documents of a fixed size.
struct CDCFinderBacking {
    bool nLFSBgColorEnable = false; // it was measured
    int nLFSBgColor = 0;
    int nLFSBgWBCbStep = 0, nLFSBgWBCrStep = 0;
};

struct CDCEngine {
    CDCStateBank normalBank, carrierSheetBank;
    bool nCDCUseCSBank = false;
    int CarrierSheetType = 0; // the mask of the types that are looked for; no reset changes it
    PerSide<CDCSideSettings> side;
    CDCDefaultBacking defaults;
    CDCFinderBacking finder;
    bool nCDCPageMode = false, nSwitchBgMode = false; // for the next analysis only
    double dEdgeFillBGFactorScale = 1;                // no reset changes it
    int nCDCOutWidth = 0, nCDCOutHeight = 0;          // of the page that waits for its read-out; 0 when none does

    CDCStateBank &Bank() { return nCDCUseCSBank ? carrierSheetBank : normalBank; }
};

CDCEngine &cdcEngine();

// Forgets both sides of the selected bank and the page that waits, and selects the normal bank.
void QMResetCDC();
// QMResetCDC, and the settings between pages are cleared too, except for the default backing and the edge-fill factor.
void cdcResetCDC();

// ---- The records of the selected bank

bool QMCDCSetCSMode(bool nIsCSMode); // selects the bank of the carrier sheets
CDCBackgroundInfo &QMCDCGetBackgroundInfo();
CDCIn &QMCDCGetInputInfo();
CDCInfo &QMCDCGetCDCInfo();
CDCDocInfo &QMCDCGetDocInfo();
CDCOut &QMCDCGetOutputInfo();

// ---- Settings between pages. A setter that answers gives what it has stored.

void QMCDCSetSideOrderFlag(bool nIsRearSide);
void QMCDCClearSideOrderFlag(bool nIsRearSide);
bool QMCDCSetBadPixelsSettings(bool nIsRearSide, bool nAdaptiveMode, std::uint8_t byThr);
// The same three under the names of the entry layer.
inline constexpr auto &cdcSetSideOrderFlag = QMCDCSetSideOrderFlag;
inline constexpr auto &cdcClearSideOrderFlag = QMCDCClearSideOrderFlag;
inline constexpr auto &cdcSetBadPixelsSettings = QMCDCSetBadPixelsSettings;

// cdcCropDeskewCont adds these two to the options of its request. It clears them, and so does the read-out.
bool cdcSetCDCPageMode(bool nIsPageMode);
bool cdcGetCDCPageMode();
bool cdcSetSwitchBgMode(bool nDoSwitch);
bool cdcGetSwitchBgMode();
void cdcClearOneShotModes();

// With bSet stores the mask of the carrier-sheet types to look for; a mask above 63 is stored as 0. Returns the mask in
// force.
int m2sSetCarrierSheetType(bool bSet, std::uint32_t unMask = 0);

// Sets the factor from a level: -10 gives 0.66 and erodes less of a dark border, 10 gives 1.38 and erodes more. Levels
// beyond these count as -10 and 10.
void QMCDCSetEdgeFillBGFactorScale(int nSetEdgeFillBGFactorScale);
void cdcSetEdgeFillBGFactorScale(int nSetEdgeFillBGFactorScale);
double cdcGetEdgeFillBGFactorScale();

// The backing for the finders: its level and its white balance. The getters skip a null pointer, and the level is
// written only where it is known.
bool QMCDCSetLFSBgColor(bool nEnable, int nValue);
bool QMCDCGetLFSBgColor(int *pnValue);
void QMCDCClearLFSBgColor();
void QMCDCSetLFSBgValues(int nCbStep, int nCrStep);
void QMCDCGetLFSBgValues(int *pnCbStep, int *pnCrStep);
void QMCDCClearLFSBgValues();

// Steps beyond 24 (48 on a dark backing, 16 in chroma) either way are cut to that.
void QMCDCAdjustBgSettings(bool nIsRearSide, const CDCBackingSteps &steps);
// A value that is not enabled or is negative gives the default, and so does a step of 0. Other values are clamped to
// their range.
void QMCDCSetDefaultBackgroundColor(bool nEnableBGColor, int nBGColor, bool nUserDefinedBGColor,
                                    bool nNonuniformBlackBG);
void QMCDCSetDefaultBackgroundLumDiff(bool nEnableBGLumDiff, int nBGLumDiff);
// Both read what was set, and log it.
const CDCDefaultBacking &cdcDefaultBackgroundColor();
int cdcDefaultBackgroundLumDiff();
} // namespace crop
