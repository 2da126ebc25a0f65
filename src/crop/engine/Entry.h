// The analysis of a bare sheet, with the checks and codes that the library's caller gets.
#pragma once

#include "crop/engine/Analysis.h"

namespace crop
{
// What the caller knows of the backing.
struct CDCNamedBacking {
    bool nEnableBGColor = false; // without it the rest does not count
    int nBGColor = 0;
    bool nUserDefinedBGColor = false; // a measurement far from that level is wrong
    bool nNonuniformBlackBG = false;
};

struct CDCRequest {
    CDCContSettings settings; // the gap between sheets and the filling of a calibration line are set here
    CDCContSideSettings side;
    CDCNamedBacking backing;
};

struct CDCAnswer {
    Outcome outcome;
    CDCContResult found = {};
};

// Analyses a gray or colour page, which then waits for its read-out. When the analysis fails the engine forgets its
// runs; when the page is refused at once it does not.
CDCAnswer cdcCropDeskewCont(const ConstPage &page, Resolution resolution, CDCRequest request);
} // namespace crop
