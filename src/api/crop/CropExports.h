// The work of the crop exports, for all exports that crop.
//
// The engine is entered under its lock and guarded, and a failure ends the run: its next page would build on what this
// one has left half done. An export that always needs the engine enters it with its frame, by CROP_RULES, and one that
// needs it for some requests only in a step, by RunOnCropEngine. DeskewCrop alone goes on with the run after a failure
// that was not the engine's.
#pragma once

#include "api/ExportFrame.h"
#include "crop/Crop.h"

// Forgets the current run, so that the next page is a first one.
void ResetCrop();

constexpr ExportRules CROP_RULES = {.bRegion = true, .lock = platform::LOCK_CROP, .pfnAfterFailure = ResetCrop};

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

// One page and the record that describes it. The frame is there for its guard and its dumps: what stands in its own
// record is the caller's, and no step of a crop looks there.
struct CropCall {
    const ExportFrame &frame;
    const std::uint8_t *pSrc;
    std::uint8_t **pDes;
    NIDATA &ni;
};

// What the analysis tells beside its outcome and the size of the result. A failure may leave it as it was.
struct SheetFound {
    std::int32_t lRequestLines = 0; // the rows after the page that the read-out needs
    int nAngle = 0;                 // the result is turned by the nearest right angle
};

// The bodies of the exports of the same names. pDocInfo may be null. A failure ends the run.
Outcome INT_DeskewCropCont(const CropCall &call, CropModes modes, DocInfo *pDocInfo, SheetFound &found);
Outcome INT_GetDeskewCropContImage(const CropCall &call, const std::uint8_t *pSrcRequest, std::int32_t lRequestLines);

struct CroppedSheet {
    Outcome outcome;              // after a turn by the print, that of the turn
    std::int32_t lCropStatus = 0; // the status of the crop itself, which tells the side of a card
};

CroppedSheet INT_DeskewCrop(const CropCall &call, DocInfo *pDocInfo);

// The sheet-fed half of SwitchBackground.
Outcome CropOnOtherBacking(const CropCall &call, DocInfo *pDocInfo);
