// The colour of a page's paper.
#pragma once

#include "image/Page.h"

#include <cstdint>

// Finds the level of the paper in each channel of an RGB page, from the columns nFirstColumn to nEndColumn - 1: the
// strongest peak of the histogram, or a second one that is wider or brighter. With a mask it is plainly the most
// frequent level from 21 to 254 among the pixels whose mask byte is not 255, and -10000 where there is none.
void GetChannelLevelWidths(const ConstPage &rgb, std::int32_t *plR, std::int32_t *plG, std::int32_t *plB,
                           int nFirstColumn, int nEndColumn, const ConstPage &mask = {});
