// Takes over what the caller names of the backing, and logs each use of it.
#include "crop/backing/DefaultBacking.h"

#include "base/EngineLog.h"

#include <algorithm>

namespace crop
{
namespace
{
// nDoSetVal only tells writing from reading in the log.
void LogColor(const CDCDefaultBacking &defaults, bool nDoSetVal)
{
    QM_LOG_AS(LOG_DETAIL, "cdcDefaultBackgroundColor",
              "nDoSetVal=%d, nDefaultDoEnableBGColor=%d, DefaultBackgroundColor=%d\n", nDoSetVal,
              defaults.nDefaultDoEnableBGColor, defaults.DefaultBackgroundColor);
    QM_LOG_AS(LOG_DETAIL, "cdcDefaultBackgroundColor",
              "nDefaultSetUserDefinedBGColor=%d, nDefaultIsNonuniformBlackBG=%d\n",
              defaults.nDefaultSetUserDefinedBGColor, defaults.nDefaultIsNonuniformBlackBG);
}
} // namespace

void QMCDCSetDefaultBackgroundColor(CDCDefaultBacking &defaults, bool nEnableBGColor, int nBGColor,
                                    bool nUserDefinedBGColor, bool nNonuniformBlackBG)
{
    const LogScope scope(LOG_COM, LOG_HERE);
    QM_LOG(LOG_API, "cdcDefaultBackgroundColor: nDepth=%d, nEnableBGColor=%d, nBGColor=%d\n", 8, nEnableBGColor,
           nBGColor);
    QM_LOG(LOG_API, "cdcDefaultBackgroundColor: nUserDefinedBGColor=%d, nNonuniformBlackBG=%d\n", nUserDefinedBGColor,
           nNonuniformBlackBG);
    defaults.nDefaultDoEnableBGColor = nEnableBGColor;
    // Both flags fall with nEnableBGColor, because ContradictsCaller looks at
    // nDefaultSetUserDefinedBGColor without asking whether a colour was named. A flag left set
    // here would make it compare bands with the default of 255.
    defaults.nDefaultSetUserDefinedBGColor = nEnableBGColor && nUserDefinedBGColor;
    defaults.nDefaultIsNonuniformBlackBG = nEnableBGColor && nNonuniformBlackBG;
    // A level of 0 is a real one, black, and is kept; -1 gives 255 and 300 is cut to 255.
    defaults.DefaultBackgroundColor = nEnableBGColor && nBGColor >= 0 ? std::min(nBGColor, 255) : 255;
    LogColor(defaults, true);
}

void QMCDCSetDefaultBackgroundLumDiff(CDCDefaultBacking &defaults, bool nEnableBGLumDiff, int nBGLumDiff)
{
    const LogScope scope(LOG_COM, LOG_HERE);
    QM_LOG(LOG_API, "cdcDefaultBackgroundLumDiff: nDepth=%d, nEnableBGLumDiff=%d, nBGLumDiff=%d\n", 8, nEnableBGLumDiff,
           nBGLumDiff);
    defaults.nDefaultEnableBGLumDiff = nEnableBGLumDiff;
    // The default comes from a fresh CDCDefaultBacking, not from the field, which may hold the
    // step of an earlier call. So 0 gives 18, while 3 is raised to 8 and 300 lowered to 255.
    defaults.nDefaultBGLumDiff =
        nEnableBGLumDiff && nBGLumDiff > 0 ? std::clamp(nBGLumDiff, 8, 255) : CDCDefaultBacking().nDefaultBGLumDiff;
    // Called for its log entry; the returned step is dropped.
    cdcDefaultBackgroundLumDiff(defaults);
}

// The reference is to the caller's own object, so later changes to it show through.
const CDCDefaultBacking &cdcDefaultBackgroundColor(const CDCDefaultBacking &defaults)
{
    LogColor(defaults, false);
    return defaults;
}

int cdcDefaultBackgroundLumDiff(const CDCDefaultBacking &defaults)
{
    QM_LOG(LOG_DETAIL, "nDefaultEnableBGLumDiff=%d, nDefaultBGLumDiff=%d\n", defaults.nDefaultEnableBGLumDiff,
           defaults.nDefaultBGLumDiff);
    return defaults.nDefaultBGLumDiff;
}
} // namespace crop
