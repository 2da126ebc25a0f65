// Specks off black-and-white pages.
#pragma once

#include "base/Outcome.h"
#include "image/Page.h"

struct SpeckRule {
    std::uint8_t bySize;  // the square round a pixel reaches so many pixels to each side
    std::uint8_t byLimit; // it turns white if that square has at most so many black pixels, itself included
    bool bInverted;       // the page is inverted first, and stays so
};

// The result is packed, with 0 in the bits beyond the last pixel, and goes to *pDes, which is resized where it can be.
Outcome DespeckleBW(const ConstPage &src, std::uint8_t **pDes, const SpeckRule &rule);
