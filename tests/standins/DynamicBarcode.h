// What the stand-in for "DynamicBarcode.dll" can be asked for, as the type of the area.
#pragma once

#include "../../include/Quillmarch.h"

#include <cstdint>

enum StandInSearch {
    ECHO_REQUEST, // one barcode that covers the area, with the bitmap in hexadecimal as its text
    FIND_THREE,
    COUNT_NONE,
    COUNT_TOO_MANY,
    END_TOO_EARLY,
    FIND_NOTHING,
    CRASH,
};
