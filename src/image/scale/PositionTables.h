// Which source column or row each column or row of a scaled image takes.
#pragma once

#include <cstdint>

// Fills panPositions[0] to [nDstLength - 1], and nBorder entries on each side of them that repeat the first and the
// last. The ratio is that of the resolutions where both are given, else that of the lengths, with nShift fraction bits.
// 0, or ERR_BADVALUE for what is no table.
std::int32_t comGetPosition(std::int32_t *panPositions, std::int32_t nDstResolution, std::int32_t nSrcResolution,
                            std::int32_t nDstLength, std::int32_t nSrcLength, std::int32_t nBorder,
                            std::int32_t nShift);
