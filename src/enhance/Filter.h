// Blur, sharpen and unsharp mask.
#pragma once

#include "base/Outcome.h"
#include "image/Page.h"

constexpr int MAX_FILTER_STRENGTH = 15;

struct FilterRequest {
    // As comGetRGBChannelSequence has it. Of a colour page 0 filters the first three bytes of a pixel each by itself,
    // and the others filter the luma and keep the hue.
    int nSequence;
    Resolution resolution; // decides the radius
    int nStrength;         // 0 copies the page
};

// Gray and colour pages. The result has the bytes a line of the source, and goes to *pDes by the rule of Destination.
Outcome fBlur(const ConstPage &src, std::uint8_t **pDes, const FilterRequest &request);
Outcome fSharpen(const ConstPage &src, std::uint8_t **pDes, const FilterRequest &request);
Outcome fUnsharpMask(const ConstPage &src, std::uint8_t **pDes, const FilterRequest &request);

// Mixes a gray plane with nAmount percent of its smoothed self; the radius is 1, or 3 to 7. dst has the size of src and
// may be src. MSG_SUCCESS, MSG_BADPARAMETER (also for a plane without pixels) or MSG_LOWMEMORY.
int QMFBlur_8u_C1(const ConstPage &src, const Page &dst, int nRadius, int nAmount);
