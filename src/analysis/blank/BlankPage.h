// Whether a page is blank. Two methods answer; with an OutImage.RefBlankSize both go by the size that the page would
// have as a Group 4 file instead. Of the record they read InImage.XRes and BackgroundColor, OutImage.BlankThreshold and
// RefBlankSize. A black-and-white page may be wider than its bytes per line allow; the pixels that have no bytes are
// left out.
#pragma once

#include "image/Page.h"
#include "Quillmarch.h"

enum class BlankVerdict {
    NOT_BLANK,
    BLANK,
    LOW_MEMORY,
    BAD_MODE,  // a page of Format::NONE
    UNDECIDED, // too little of a page, or nothing on it that looks like paper
};

// The current method looks for clusters of edges on a copy of about 50 dpi. It rounds a dark InImage.BackgroundColor to
// 0 and a bright one to 255, whatever the verdict.
BlankVerdict blank_page2(const ConstPage &page, NIDATA &ni);

// The earlier one samples the page for drops of brightness, and then weighs what stands out from its surroundings.
BlankVerdict blank_page(const ConstPage &page, const NIDATA &ni);
