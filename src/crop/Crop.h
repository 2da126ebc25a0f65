// The crop engine: a scan goes in, and the sheet alone comes out, straight. A page takes two calls, cdcCropDeskewCont
// and cdcReadImage, and the pages of one side make a run, whose backing is measured once. The engine has one state and
// no lock of its own: whoever calls it holds platform::LOCK_CROP, and resets it after a fault.
#pragma once

#include "crop/engine/Analysis.h"
#include "crop/engine/State.h"
#include "crop/output/Output.h"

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
