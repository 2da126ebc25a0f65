// Which of the colours found in a page's print are those of the form.
#pragma once

#include "color/dropout/DoDropColor.h"

namespace dropout
{
// The first three after NONE have the numbers of their colour filters.
enum class Family { NONE, RED, GREEN, BLUE, OTHER };

// Typical inks of the reds, greens or blues.
const DropList &ReferenceColors(Family family);

struct Selection {
    Family family = Family::NONE;
    DropList list;                  // empty where the page has no colour of the family
    int nLightGray = NO_LIGHT_GRAY; // lIndex of a light gray that is not the paper
};

// The found colours are the largest first. With Family::NONE the page's own main family is taken, if it has one.
Selection SelectDropColors(BGPColors found, Rgb background, Family wanted);
} // namespace dropout
