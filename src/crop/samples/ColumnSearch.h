// What the two searches for spoilt columns share.
#pragma once

#include "crop/engine/Records.h"

namespace crop
{
// 0.8 inch each way, at a resolution that the engine works with.
inline bool HasRoomForColumnSearch(const SourceRows &rows, Resolution resolution)
{
    const auto least = [](int nDpi) { return tr(0.8f * float(nDpi) + 0.5f); };
    return std::min(resolution.nX, resolution.nY) >= 50 && rows.nWidth >= least(resolution.nX) &&
           rows.nHeight >= least(resolution.nY);
}

// A bad column is read from the nearest sound one less than nReach away, the right one first; if there is none, from
// the column that is read for its neighbour xLike.
inline void ReplaceColumn(const CDCColumnMap &columns, int x, int nReach, int xLike)
{
    if (columns.pbyPOI[x])
        return;
    for (int i = 1; i < nReach; ++i)
        for (const int xOther : {x + i, x - i})
            if (xOther >= 0 && xOther < columns.nPOIWidth && columns.pbyPOI[xOther]) {
                columns.pPOIPos[x] = std::uint16_t(xOther);
                return;
            }
    columns.pPOIPos[x] = columns.pPOIPos[xLike];
}
} // namespace crop
