/*
 * Adds up stretches of a histogram and sends whole pages through a table of 256 levels, row by
 * row.
 */
#include "enhance/gray/Levels.h"

#include "base/Threads.h"
#include "image/levels/GrayRows.h"

#include <algorithm>

namespace toning
{
std::uint32_t SumOfCounts(const LevelCounts &counts, int nFirst, int nLast)
{
    std::uint32_t unSum = 0;
    // A range wholly outside 0 to 255 gives 0.
    for (int i = std::max(nFirst, 0); i <= std::min(nLast, 255); ++i)
        unSum += counts[i];
    return unSum;
}

void FinalColor(const ConstPage &src, const Page &dst, const ToneTable &table)
{
    ForRows(src.nHeight, [&](int y) { MapLevels(dst.Row(y), src.Row(y), src.nWidth, table.data()); });
}
} // namespace toning
