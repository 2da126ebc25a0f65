// Reads and draws patch sheets. A type goes by its status, SS_PATCH1 and so on; a resolution of 0 stands for 200 dpi.
#pragma once

#include "base/Outcome.h"
#include "image/Page.h"

bool IsPatchType(std::int32_t lStatus);

// The status is the type, 0 for a page without one, or SS_NOTHINGFOUND for one that is too small.
Outcome pcrPatchCodeReader(const ConstPage &page, Resolution resolution);

struct PatchSheet {
    std::int32_t lType;
    int nWidth, nHeight;
    Format format;
    Resolution resolution;
};

struct DrawnSheet {
    Outcome outcome;       // SS_NOTHINGFOUND where the bars have no room
    int nBytesPerLine = 0; // known once format and size have been accepted
};

// The sheet is packed, and goes to *pDes by the rule of Destination.
DrawnSheet pcrPatchCodeCreator(const PatchSheet &sheet, std::uint8_t **pDes);

// From now on sheets carry the notice under their caption. No reset of the library takes that back.
void pcrSetPrintInfo();
