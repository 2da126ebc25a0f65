// Whether a page is text, a photo or both.
#pragma once

#include "base/Outcome.h"
#include "image/Page.h"

enum DocType { QMDTType_None, QMDTType_Text, QMDTType_Photo, QMDTType_Mixed, QMDTType_Card };

struct TypeVerdict {
    DocType type = QMDTType_None; // also after a failure
    Outcome outcome = SUCCESS;
};

// Both detectors take a gray or colour page that is not empty. A resolution of 0 stands for 200 dpi.

// By the main colours of the page. One of the size of a card is not examined.
TypeVerdict dtDTDocumentType(const ConstPage &page, Resolution resolution);

// The variant of the device group: a photo or nothing, by whether the page lacks an even, light margin. A margin
// below the level nPhotoThreshold is not light.
TypeVerdict dtDTDocumentType_Brontavel(const ConstPage &page, Resolution resolution, int nPhotoThreshold);

// That level as the settings of a scanner model have it, 0 to 255.
int ReadPhotoThreshold(const char *szModel);
