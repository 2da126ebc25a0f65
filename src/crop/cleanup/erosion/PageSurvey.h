// What the erosion of dark borders learns from the colours of the whole page, and of the strips along its sides.
#pragma once

#include "crop/cleanup/Cleanup.h"

namespace crop
{
struct PageSurvey {
    int nMessage = MSG_SUCCESS; // CDC_TOOSMALL where a border could not be told from the page's own design
    int nThreshold = 0;         // the darkest level of paper
    bool bMixed = false;        // it has much that is dark or colourful
    Rgb color = {};             // to paint with, unless that is the paper beside the border
};

PageSurvey SurveyPage(const ConstPage &page, Resolution resolution, const BorderErosion &erosion);

// Adjusts the threshold by a gamma curve: a factor above 1 raises it.
int BendThreshold(int nThreshold, double dFactor);

struct DarkStrip {
    int nMessage;
    bool bDark = false;
};

// Whether the strip is dark as a whole, so that the dark at its edge is the document.
DarkStrip cdcDetectDarkBorder(const ConstPage &strip, Resolution resolution);
} // namespace crop
