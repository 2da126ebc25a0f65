// Specks off black-and-white pages.
#pragma once

#include "base/Outcome.h"
#include "image/Page.h"

struct SpeckRule {
    std::uint8_t bySize;  // a pixel looks so far to all four sides
    std::uint8_t byLimit; // and becomes white if it sees no more black pixels than these, itself among them
    bool bInverted;       // the page is inverted first, and stays so
};

// The result is packed, with 0 in the bits beyond the last pixel, and goes to *pDes, which is resized where it can be.
Outcome DespeckleBW(const ConstPage &src, std::uint8_t **pDes, const SpeckRule &rule);
