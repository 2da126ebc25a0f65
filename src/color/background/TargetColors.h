// What the detected colours of a background are to become.
#pragma once

#include "color/Background.h"

namespace bgp
{
struct TargetColors {
    BGPColors colors;     // those that are repainted, each with its R, G and B
    Rgb fill;             // where all become one
    int nSnapSensitivity; // higher takes fewer hues for a colour
};

// The marks in the map follow the list: those of colours that are dropped become MASK_IN.
TargetColors bgpSetPaddingColor(const BGPSettings &settings, const BGPColors &detected, const Page &map);
} // namespace bgp
