// What is ink in a block.
#pragma once

#include "analysis/orientation/blocks/Tiling.h"

namespace orientation
{
// Counts the block's levels and chooses its band: the darker levels on light paper, the lighter ones on dark.
void AOPBlockThresholds(const ConstPage &page, int nScale, AOPBlock &block);

// Fills a plane of PLANE_SIDE x PLANE_SIDE bytes: 0 for paper and for its frame, other values for ink. On a
// black-and-white page black is ink, or white if the band is inverted, whatever levels the band names. False, and no
// plane, where the block has next to no ink or no paper.
bool AOPBinarize(const ConstPage &page, int nScale, const AOPBlock &block, const InkBand &band, std::uint8_t *pPlane);
} // namespace orientation
