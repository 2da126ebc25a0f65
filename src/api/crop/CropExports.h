// The work of the crop exports, for all exports that crop. It runs in a frame with CROP_RULES.
#pragma once

#include "api/ExportFrame.h"
#include "crop/Crop.h"

// Forgets the current run, so that the next page is a first one. The functions below do that themselves when they fail.
void ResetCrop();

constexpr ExportRules CROP_RULES = {.bRegion = true, .lock = platform::LOCK_CROP, .pfnAfterFault = ResetCrop};

// For the exports that forget the run after every failure, also after one that the frame reports.
template <class Body> std::int32_t RunHalf(const Export &call, Body body)
{
    const platform::Hold busy(platform::LOCK_CROP);
    const std::int32_t lResult = ExportFrame::Run(call, body);
    if (lResult < 0)
        ResetCrop();
    return lResult;
}

// For a frame without CROP_RULES, of an export that needs the engine for some requests only. A failure ends the run.
template <class Body> Outcome RunOnCropEngine(const ExportFrame &frame, const LogPlace &place, Body body)
{
    const platform::Hold busy(platform::LOCK_CROP);
    const Outcome outcome = frame.Guard(place.szFunction, body);
    if (outcome.Failed()) {
        QM_LOG_FROM(LOG_API, place, "Reset.\n");
        Guarded(ResetCrop);
    }
    return outcome;
}

// One page, whose record need not be that of the frame.
struct CropCall {
    const ExportFrame &frame;
    const std::uint8_t *pSrc;
    std::uint8_t **pDes;
    NIDATA &ni;
};

// The bodies of the exports of the same names. pDocInfo may be null.
Outcome INT_DeskewCropCont(const CropCall &call, CropModes modes, DocInfo *pDocInfo, std::int32_t &lRequestLines);
Outcome INT_GetDeskewCropContImage(const CropCall &call, const std::uint8_t *pSrcRequest, std::int32_t lRequestLines);

struct CroppedSheet {
    Outcome outcome;              // after a turn by the print, that of the turn
    std::int32_t lCropStatus = 0; // the status of the crop itself, which tells the side of a card
};

CroppedSheet INT_DeskewCrop(const CropCall &call, DocInfo *pDocInfo);

// The sheet-fed half of SwitchBackground.
Outcome CropOnOtherBacking(const CropCall &call, DocInfo *pDocInfo);
