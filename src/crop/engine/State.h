// What the crop engine keeps between calls. Only the holder of platform::LOCK_CROP touches it.
#pragma once

#include "crop/engine/Records.h"

namespace crop
{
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

// A page's backing, for the finders of cards and documents of a fixed size.
struct CDCFinderBacking {
    bool nLFSBgColorEnable = false; // it was measured
    int nLFSBgColor = 0;
    int nLFSBgWBCbStep = 0, nLFSBgWBCrStep = 0;
};

CDCFinderBacking FinderBackingOf(const CDCBacking &backing);

struct CDCEngine {
    CDCStateBank normalBank, carrierSheetBank;
    bool nCDCUseCSBank = false;
    int CarrierSheetType = 0; // the mask of the types that are looked for; no reset changes it
    PerSide<CDCSideSettings> side;
    CDCFinderBacking finder; // of the page analysed last: a clean-up may look for a card on it afterwards
    bool nCDCPageMode = false, nSwitchBgMode = false; // for the next analysis only
    int nCDCOutWidth = 0, nCDCOutHeight = 0;          // of the page that waits for its read-out; 0 when none does

    CDCStateBank &Bank() { return nCDCUseCSBank ? carrierSheetBank : normalBank; }
};

CDCEngine &cdcEngine();

// Forgets both sides of the selected bank and the page that waits, and selects the normal bank.
void QMResetCDC();
// QMResetCDC, and the settings between pages are cleared too.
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
} // namespace crop
