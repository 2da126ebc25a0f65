// What the engine assumes of the scanner's backing until it has measured it, and where it cannot.
#pragma once

namespace crop
{
struct CDCDefaultBacking {
    int DefaultBackgroundColor = 255;
    bool nDefaultDoEnableBGColor = false;       // the caller has named the colour
    bool nDefaultSetUserDefinedBGColor = false; // and it stands in for a measurement that fails
    bool nDefaultIsNonuniformBlackBG = false;
    int nDefaultBGLumDiff = 18; // the step in luminance between document and backing
    bool nDefaultEnableBGLumDiff = false;
};

// A value that is not enabled or is negative gives the default, and so does a step of 0. Other values are clamped to
// their range.
void QMCDCSetDefaultBackgroundColor(CDCDefaultBacking &defaults, bool nEnableBGColor, int nBGColor,
                                    bool nUserDefinedBGColor, bool nNonuniformBlackBG);
void QMCDCSetDefaultBackgroundLumDiff(CDCDefaultBacking &defaults, bool nEnableBGLumDiff, int nBGLumDiff);

// Both give back what they read, and log it.
const CDCDefaultBacking &cdcDefaultBackgroundColor(const CDCDefaultBacking &defaults);
int cdcDefaultBackgroundLumDiff(const CDCDefaultBacking &defaults);
} // namespace crop
