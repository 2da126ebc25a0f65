// What the exports that take a flatbed scan share: the way from a record to a run of the multi-crop module.
#pragma once

#include "api/crop/CropExports.h"
#include "multicrop/MultiCrop.h"

// Gray of 8 bits or colour of 24. An unknown scan mode passes: the module refuses it.
bool HasFlatbedDepth(const NIDATA &ni);

// Writes into the record what the module will work with: its level of the backing in InImage.BackgroundColor, and the
// scan mode where OutMode is 0. Returns the request without its pixels, with the usual margins.
MultiCropRequest SettleFlatbedRequest(NIDATA &ni, MultiCropOption option);

// Runs the module under a guard of its own. The step that completes the request with the caller's pixels runs there
// too, so that a short buffer ends like a fault in the module. It gives an Outcome.
template <class Complete>
MultiCropAnswer RunMultiCrop(const ExportFrame &frame, const char *szExport, MultiCropRequest &request,
                             Complete complete)
{
    MultiCropAnswer answer;
    const auto run = [&] {
        if (const Outcome completed = complete(); completed.Failed())
            return completed;
        answer = MultiCropDeskew(request);
        return answer.outcome;
    };
    answer.outcome = frame.Guard(szExport, run, MODULE_FAILED);
    return answer;
}

// The same for a scan in one piece, of the format in request.scan.
MultiCropAnswer RunMultiCropOn(const CropCall &call, const char *szExport, MultiCropRequest request);

// For the log line "out(...)".
const char *NameOfOutcome(Outcome outcome);

// Drops what an earlier scan has left for GetMultipleImage.
Outcome ForgetWaitingDocuments(const ExportFrame &frame);

// The flatbed half of INT_DeskewCrop: the first document goes to *pDes, and the status counts those that wait.
Outcome CropFlatbedScan(const CropCall &call, DocInfo *pDocInfo);
