// Masks that tell print from paper. A mask is a gray page; it gets byPaper, MASK_IN or MASK_OUT, on paper and the other
// of the two on print. The results are MSG_ codes.
#pragma once

#include "color/detection/Steps.h"

#include <optional>

namespace bgp
{
// Print is what is darker than the threshold, in colour by (R + 2 G + B) / 4. The mask has the size of the page.
void bgpThreshold(const ConstPage &page, int nThreshold, const Page &mask, std::uint8_t byPaper);

struct LevelChoice {
    int nThreshold;
    bool bMeasure; // the page's own threshold is taken where it shows one
    bool bHasColorCorrection;
    std::optional<int> floor = {}; // only brighter pixels are measured
};

int MaskPrintByLevel(const ConstPage &page, Resolution resolution, const LevelChoice &choice, const Page &mask,
                     std::uint8_t byPaper);

// From a foreground sensitivity, 0 to 20, to that of the dynamic threshold, where a low value finds more print.
int DynamicSensitivityOf(int nForegroundSensitivity);

// By the dynamic threshold, which takes gray and RGB with one resolution both ways. The mask may have another.
int bgpExtractForegroundDT(const ConstPage &page, Resolution resolution, int nForegroundSensitivity, const Page &mask,
                           Resolution maskResolution, std::uint8_t byPaper);
int UnsupportedByDynamicThreshold(); // its answer to another order of channels, with the line in the log
} // namespace bgp
