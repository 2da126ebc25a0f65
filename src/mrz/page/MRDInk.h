// The ink of a gray page, as a map in which ink is 0 and paper 255.
#pragma once

#include "image/Page.h"

namespace mrz
{
constexpr std::uint8_t MAP_INK = 0, MAP_PAPER = 255;

// Ink is what lies more than 25 levels below the mean of the 100 x 100 pixels round it. 0 or ERR_LOWMEMORY.
int MRDBWPreprocess(const ConstPage &gray, const Page &map);

// Takes away what is thinner than three pixels: guilloches, hatching, noise. The outermost pixels stay as they are.
void OpenInk(const Page &map, const Page &scratch);
} // namespace mrz
