// The colour of a page's paper.
#pragma once

#include <cstdint>

// Finds the level of the paper in each channel of a packed image of three bytes a pixel, from the columns nFirstColumn
// to nEndColumn - 1: the strongest peak of the histogram, or a second one that is wider or brighter. With bUseMask it
// is plainly the most frequent level from 21 to 254 among the pixels whose mask byte is not 255, and -10000 where there
// is none. Always 0.
int GetChannelLevelWidths(const std::uint8_t *pImage, int nWidth, int nHeight, std::int32_t *plR, std::int32_t *plG,
                          std::int32_t *plB, int nFirstColumn, int nEndColumn, const std::uint8_t *pMask, int bUseMask);
