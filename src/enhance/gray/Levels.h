// What documents and photographs share: sums over a histogram, and the table that replaces the levels of a page.
#pragma once

#include "image/levels/PageLevels.h"

#include <array>

namespace toning
{
using ToneTable = std::array<std::uint8_t, 256>;

// Of the levels from nFirst to nLast, both counted; those that are no levels are left out.
std::uint32_t SumOfCounts(const LevelCounts &counts, int nFirst, int nLast);

// dst has the size of src, and may be src.
void FinalColor(const ConstPage &src, const Page &dst, const ToneTable &table);
} // namespace toning
