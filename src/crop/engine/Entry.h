// The analysis of a bare sheet, with the checks and codes that the library's caller gets.
#pragma once

#include "crop/backing/Belief.h"
#include "crop/engine/Analysis.h"

namespace crop
{
struct CDCRequest {
    CDCContSettings settings; // the entry sets defaultBacking, the gap between sheets, and DoFillCalibrationLine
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

// ---- Its steps, for other entries. They log under that name.

Outcome cdcCheckPage(const ConstPage &page, Resolution resolution);

// Adds the modes that were set for the next page only, the settings that are the same for every page, and the backing
// that the caller has named.
void cdcCompleteRequest(CDCRequest &request, const char *szEntry);

// Where the extra crop and these shadows already cut well into the sheet, less of a dark border is left to erode.
void cdcAdjustEdgeFill(CDCContSettings &settings, const PerBorder<int> &lShadow, const char *szEntry);

void cdcLogPage(const ConstPage &page, Resolution resolution, const char *szEntry);
void cdcLogAnswer(const CDCAnswer &answer, const char *szEntry);
} // namespace crop
