// How many pixels of a gray page have each level.
#pragma once

#include "image/levels/LevelCounter.h"
#include "image/Page.h"

#include <array>

using LevelCounts = std::array<std::uint32_t, 256>;

inline LevelCounts CountPageLevels(const ConstPage &gray)
{
    LevelCounts counts{};
    CountRows(gray.nHeight, {counts.data()},
              [&](int y, LevelCounter *pCounter) { pCounter->Count(gray.Row(y), gray.Row(y) + gray.nWidth); });
    return counts;
}
