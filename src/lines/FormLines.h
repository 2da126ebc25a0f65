// Takes the ruled lines out of a black-and-white form and keeps the strokes that cross them. Nothing lasts from call to
// call, so any number of pages can be cleaned at once.
#pragma once

#include "image/Page.h"
#include "image/wt/WTCodes.h"

#include <cstdint>

constexpr std::uint8_t REMOVE_HORIZONTAL_LINES = 1;
constexpr std::uint8_t REMOVE_VERTICAL_LINES = 2;

struct FormLinesRequest {
    std::uint16_t wResolution = 300; // dots per inch, taken for both axes
    std::uint8_t byRemoveMode = REMOVE_HORIZONTAL_LINES | REMOVE_VERTICAL_LINES;
    std::int16_t sLinePixelLengthIn300dpi = -1; // the shortest line to remove; -1 for 8 mm
};

// The result has the size and the bytes per line of the page, and white padding. *ppDst is a Destination, but a new
// block is twelve times as large as the page. WT_SUCCESS, WT_LOWMEMORY, or WT_PARAERROR for a null pointer and for a
// result that cannot take the place of its source.
int FLRmain(const ConstPage &page, std::uint8_t **ppDst, const FormLinesRequest &request);
