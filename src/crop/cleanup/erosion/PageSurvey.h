// What the erosion of dark borders learns from the colours of the whole page, and of the strips along its sides.
#pragma once

#include "crop/cleanup/Cleanup.h"

struct PageSurvey {
    int nMessage = MSG_SUCCESS; // CDC_TOOSMALL where a border could not be told from the page's own design
    int nThreshold = 0;         // the darkest level of paper
    bool bMixed = false;        // it has much that is dark or colourful
    PaintColor color = {};      // to paint with, unless that is the paper beside the border
};

PageSurvey SurveyPage(const ConstPage &page, Resolution resolution, const BorderErosion &erosion);

// The exponent's divisor by which a level from -10 to 10 bends the threshold, and the threshold so bent.
double cdcGetEdgeFillBGFactorScale(int nLevel);
int BendThreshold(int nThreshold, int nLevel);

struct DarkStrip {
    int nMessage;
    bool bDark = false;
};

// Whether the strip is dark as a whole, so that the dark at its edge is the document.
DarkStrip cdcDetectDarkBorder(const ConstPage &strip, Resolution resolution);
