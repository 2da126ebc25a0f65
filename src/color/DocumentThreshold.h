// The gray level below which a pixel is print, and no longer paper or a light background.
#pragma once

#include "base/Outcome.h"
#include "image/Page.h"

#include <optional>

struct DocumentThreshold {
    int nMessage = MSG_SUCCESS;
    bool bFound = false; // only with MSG_SUCCESS
    int nThreshold = 127;
};

// Of a gray or colour page. With a floor, 0 to 255, only brighter pixels count. MSG_SUCCESS, found or not;
// MSG_NOTHINGFOUND for a page under an inch or over 65,535 pixels either way; MSG_NOTSUPPORT for black and white and
// below 50 dpi; MSG_BADPARAMETER or MSG_LOWMEMORY.
DocumentThreshold QMBGPAutoThreshold(const ConstPage &page, Resolution resolution, std::optional<int> floor = {});
