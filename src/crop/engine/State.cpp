// The one record of the crop engine, its resets, and the settings that callers give it between pages.
#include "crop/engine/State.h"

namespace
{
// Never destroyed: threads may still be at work while the process ends.
constinit union Lasting {
    CDCEngine engine = {};
    ~Lasting() {}
} lasting;

int Limited(const char *szName, int nStep, int nLimit)
{
    const int nLimited = std::clamp(nStep, -nLimit, nLimit);
    if (nLimited != nStep)
        QM_LOG_AS(LOG_API, "QMCDCAdjustBgSettings", "Warning!!%s is too big. Set with the maximum vlaue=%d\n", szName,
                  nLimit);
    return nLimited;
}

void LogDefaultColor(bool nDoSetVal)
{
    const CDCDefaultBacking &defaults = cdcEngine().defaults;
    QM_LOG_AS(LOG_DETAIL, "cdcDefaultBackgroundColor",
              "nDoSetVal=%d, nDefaultDoEnableBGColor=%d, DefaultBackgroundColor=%d\n", nDoSetVal,
              defaults.nDefaultDoEnableBGColor, defaults.DefaultBackgroundColor);
    QM_LOG_AS(LOG_DETAIL, "cdcDefaultBackgroundColor",
              "nDefaultSetUserDefinedBGColor=%d, nDefaultIsNonuniformBlackBG=%d\n",
              defaults.nDefaultSetUserDefinedBGColor, defaults.nDefaultIsNonuniformBlackBG);
}

void LogDefaultLumDiff()
{
    QM_LOG_AS(LOG_DETAIL, "cdcDefaultBackgroundLumDiff", "nDefaultEnableBGLumDiff=%d, nDefaultBGLumDiff=%d\n",
              cdcEngine().defaults.nDefaultEnableBGLumDiff, cdcEngine().defaults.nDefaultBGLumDiff);
}
} // namespace

CDCEngine &cdcEngine()
{
    return lasting.engine;
}

void QMResetCDC()
{
    LogScope scope(LOG_ENGINE, LOG_HERE, MESSAGES);
    CDCEngine &engine = cdcEngine();
    CDCStateBank &bank = engine.Bank() = {};
    cdcResetInfo(bank, CDC_FRONT);
    cdcResetInfo(bank, CDC_REAR);
    engine.nCDCUseCSBank = false;
    engine.nCDCOutWidth = engine.nCDCOutHeight = 0;
    for (CDCSideSettings &side : engine.side)
        side.nSideOrderFlag = false;
    scope.Out(MSG_SUCCESS);
}

void cdcResetCDC()
{
    const LogScope scope(LOG_COM, LOG_HERE);
    QMResetCDC();
    cdcEngine().finder = {};
    cdcEngine().side = {};
}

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

void QMCDCSetDefaultBackgroundColor(bool nEnableBGColor, int nBGColor, bool nUserDefinedBGColor,
                                    bool nNonuniformBlackBG)
{
    const LogScope scope(LOG_COM, LOG_HERE);
    QM_LOG(LOG_API, "cdcDefaultBackgroundColor: nDepth=%d, nEnableBGColor=%d, nBGColor=%d\n", 8, nEnableBGColor,
           nBGColor);
    QM_LOG(LOG_API, "cdcDefaultBackgroundColor: nUserDefinedBGColor=%d, nNonuniformBlackBG=%d\n", nUserDefinedBGColor,
           nNonuniformBlackBG);
    CDCDefaultBacking &defaults = cdcEngine().defaults;
    defaults.nDefaultDoEnableBGColor = nEnableBGColor;
    defaults.nDefaultSetUserDefinedBGColor = nEnableBGColor && nUserDefinedBGColor;
    defaults.nDefaultIsNonuniformBlackBG = nEnableBGColor && nNonuniformBlackBG;
    defaults.DefaultBackgroundColor = nEnableBGColor && nBGColor >= 0 ? std::min(nBGColor, 255) : 255;
    LogDefaultColor(true);
}

void QMCDCSetDefaultBackgroundLumDiff(bool nEnableBGLumDiff, int nBGLumDiff)
{
    const LogScope scope(LOG_COM, LOG_HERE);
    QM_LOG(LOG_API, "cdcDefaultBackgroundLumDiff: nDepth=%d, nEnableBGLumDiff=%d, nBGLumDiff=%d\n", 8, nEnableBGLumDiff,
           nBGLumDiff);
    CDCDefaultBacking &defaults = cdcEngine().defaults;
    defaults.nDefaultEnableBGLumDiff = nEnableBGLumDiff;
    defaults.nDefaultBGLumDiff =
        nEnableBGLumDiff && nBGLumDiff > 0 ? std::clamp(nBGLumDiff, 8, 255) : CDCDefaultBacking().nDefaultBGLumDiff;
    LogDefaultLumDiff();
}

const CDCDefaultBacking &cdcDefaultBackgroundColor()
{
    LogDefaultColor(false);
    return cdcEngine().defaults;
}

int cdcDefaultBackgroundLumDiff()
{
    LogDefaultLumDiff();
    return cdcEngine().defaults.nDefaultBGLumDiff;
}
