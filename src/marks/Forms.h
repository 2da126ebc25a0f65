// Forms with printed marks: measuring one, and fitting a scan of it onto its description. The pages are gray or colour.
#pragma once

#include "base/Outcome.h"
#include "image/Page.h"

// The public header tells what becomes of the record, and the codes.
Outcome OMRAutoDetectionMain(const ConstPage &page, int nResolution, OMRDetectResult &result);

struct FormSize {
    int nWidth = 0, nHeight = 0;
};

struct FormRequest {
    Page page; // straightened in its place when the path names a folder
    int nResolution;
    const char *szPath; // of a range file, or of a folder of templates
};

// *pDes receives a new block, gray or RGB. The size is the description's as soon as that is known; what a range file
// does not name stays as given.
Outcome OMRCorrectionMain(const FormRequest &request, std::uint8_t **pDes, FormSize &size);
