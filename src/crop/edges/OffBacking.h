// What the detectors share: the rows round a cell, and the marks for pixels whose level is not the backing's.
#pragma once

#include "image/Page.h"

#include <algorithm>
#include <cstdint>

namespace crop
{
constexpr std::uint32_t LOG_MASK = 0x80000008;

// Gradients look two columns to each side.
constexpr int OUTER_COLUMNS = 2;

inline bool HasRoomForDetector(const ConstPage &sample)
{
    return sample.nWidth >= 3 && sample.nHeight >= 2;
}

struct CellRows {
    const std::uint8_t *pUp, *pMid, *pDown;

    int ColumnSum(int x) const { return pUp[x] + pMid[x] + pDown[x]; }
};

// The first and the last row are their own neighbours.
inline CellRows CellRowsRound(const ConstPage &sample, int y)
{
    return {sample.Row(std::max(y - 1, 0)), sample.Row(y), sample.Row(std::min(y + 1, sample.nHeight - 1))};
}

// From nFrom up to nTo; none when nTo is not beyond it.
struct CellColumns {
    int nFrom, nTo;
};

// Those between the two side bands.
inline CellColumns MiddleBand(int nWidth, int nSideRange)
{
    const int nSide = std::max(nSideRange, OUTER_COLUMNS);
    return {nSide, nWidth - nSide};
}

// The values that the backing may have, both ends included.
struct BackingRange {
    int nLow, nHigh;

    bool Excludes(int nValue) const { return nValue < nLow || nValue > nHigh; }
};

inline BackingRange BackingRangeRound(int nLevel, int nTolerance)
{
    return {nLevel - nTolerance, nLevel + nTolerance};
}

struct OffBackingTest {
    BackingRange pixel, sixPixels;
    std::uint8_t byCode;
    ConstPage roi = {}; // where it is 0 nothing is marked
};

// Marks the pixels that are off the backing together with most of their 3 x 3 block; in the first and the last row,
// those whose block of 3 x 2 is. The columns lie inside the outer ones.
void MarkOffBacking(const ConstPage &sample, const Page &map, CellColumns columns, const OffBackingTest &test);
} // namespace crop
