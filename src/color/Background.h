// Cleans the background of a page: its paper and coloured fields become flat, or one colour. Print stays as it is.
#pragma once

#include "color/ColorDetection.h"
#include "image/Rgb.h"

enum class BackgroundMode {
    FLATTEN_COLORS,     // each colour of the background becomes flat
    FILL_MAIN_COLOR,    // the largest becomes the fill colour, the others stay as they are
    FILL_ALL_COLORS,    // all become the fill colour
    FILL_ALL_BUT_PRINT, // so does whatever else is not print
};

struct BGPSettings {
    BackgroundMode mode = BackgroundMode::FLATTEN_COLORS;
    Rgb fill = {};                     // a gray page takes the red
    bool bPadWithBG = false;           // where all colours are filled: with the largest of them
    bool bDisableHatchRemoval = false; // the page is not smoothed before it is looked at

    PrintFinder lPerformanceMode = PrintFinder::DOCUMENT_THRESHOLD;
    std::uint8_t byThreshold = 0; // the fixed one, also where no document threshold is found
    bool bHasColorCorrection = false;
    std::uint8_t byForegroundSensitivity = 0; // 0 to 20: higher keeps fainter print
    std::uint8_t byBackgroundSensitivity = 0; // 0 to 20: higher takes fewer pixels for a colour of the background
    // Else RGB is assumed, which all steps accept but the dynamic threshold of the page itself.
    bool bChannelOrderGiven = true;
};

// Gray and colour pages; a resolution of 0 stands for 200 dpi. The result has the bytes a line of the source, and goes
// to *pDes by the rule of Destination. A page under an inch or over 65,535 pixels either way is copied, with the status
// SS_NOTHINGFOUND.
Outcome bgpBackgroundProcess(const ConstPage &src, std::uint8_t **pDes, Resolution resolution,
                             const BGPSettings &settings);
