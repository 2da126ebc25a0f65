// The own codec works on a few neighbouring MCUs at a time. Their samples fit the stack and the nearest cache, and the
// rows are long enough to convert colours with vectors.
#pragma once

#include "jpeg/stream/JFIFInfo.h"

#include <algorithm>

namespace jpeg
{
constexpr int TILE_WIDTH = 256, TALLEST_MCU = 2 * BLOCK_SIDE;

struct Tile {
    alignas(64) std::uint8_t abyPlanes[COLOR_COMPONENTS][TALLEST_MCU][TILE_WIDTH];
};

// Where in the picture a tile lies. Width and height leave out what reaches beyond the picture.
struct TilePlace {
    int nMCUs;
    int x, y, nWidth, nHeight;
};

// The tile that begins with one MCU and ends before another, or with its row of MCUs, or when it is full.
inline TilePlace PlaceTile(const JFIFInfo &info, int nFirstMCU, int nEndMCU)
{
    const int nAcross = info.MCUsAcross(), nColumn = nFirstMCU % nAcross;
    const int nMCUs = std::min({nEndMCU - nFirstMCU, nAcross - nColumn, TILE_WIDTH / info.lMCUWidth});
    const int x = nColumn * info.lMCUWidth, y = nFirstMCU / nAcross * info.lMCUHeight;
    return {nMCUs, x, y, std::min(nMCUs * info.lMCUWidth, info.lWidth - x),
            std::min(info.lMCUHeight, info.lHeight - y)};
}

// Calls visit(c, x, y) for the blocks of a tile's MCU in the order of the stream: the component, and the block's first
// pixel in the tile.
template <class Visit> void ForBlocksOfMCU(const JFIFInfo &info, int nMCU, Visit visit)
{
    for (int c = 0; c < info.lComponents; ++c)
        for (int nRow = 0; nRow < info.aComponents[c].byVSamp; ++nRow)
            for (int nColumn = 0; nColumn < info.aComponents[c].byHSamp; ++nColumn)
                visit(c, nMCU * info.lMCUWidth + nColumn * BLOCK_SIDE, nRow * BLOCK_SIDE);
}

// Whether a sample of the component stands for two pixels.
inline bool IsHalfWide(const JFIFInfo &info, int c)
{
    return info.aComponents[c].byHSamp * BLOCK_SIDE < info.lMCUWidth;
}

inline bool IsHalfHigh(const JFIFInfo &info, int c)
{
    return info.aComponents[c].byVSamp * BLOCK_SIDE < info.lMCUHeight;
}
} // namespace jpeg
