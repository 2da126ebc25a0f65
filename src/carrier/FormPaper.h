// Cuts endless fan-fold paper, which comes strip by strip, into its pages. Each side is a stream of its own, whose rows
// are kept from call to call. Whoever calls holds platform::LOCK_FORM_PAPER, and resets the side after a fault.
#pragma once

#include "base/Outcome.h"
#include "image/Page.h"

enum class CFPCutMode { NONE, BLANK_GAP, PERFORATION };

struct CFPRequest {
    bool bRearSide = false;
    bool bFinished = false; // the stream ends with this strip, or has ended
    ConstPage strip;        // as the caller describes it, unchecked; without pixels where only pages are collected
    Resolution resolution;
    Format pageFormat = Format::NONE; // gray for a gray strip, any colour layout for a colour one
    bool bCrop = false;               // to the paper's left and right edges
    CFPCutMode cutMode = CFPCutMode::NONE;
    int lBackgroundLum = 0, lBackgroundLumDiff = 0; // 0 to 255; they hold until the backing has been measured
    float fPaperLength = 0;                         // inches
    int lHolesNum = 0;                              // of a page, along one margin; 0 or less for none
    float fOverlappedT = 0, fOverlappedB = 0;       // inches of the pages before and after
};

struct CFPAnswer {
    Outcome outcome; // SS_NOPAGEFINISHED until the stream's last page is out
    Page page = {};  // at *pDes, packed; false where none has come out
};

// At most one page comes out. A null *pDes gets a block with room for 22 inches; see Destination for others. A refused
// argument leaves the stream as it is, and any later failure ends it.
CFPAnswer cfpContFormPaper(const CFPRequest &request, std::uint8_t **pDes);

void cfpReset(bool bRearSide);
