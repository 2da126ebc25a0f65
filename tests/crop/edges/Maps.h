// Edge maps for tests, drawn and read as pictures.
#pragma once

#include "crop/edges/Edges.h"
#include "support/Pages.h"

#include <string>

using namespace crop;

inline DrawnPage BlankMap(int nWidth, int nHeight, int nCell = 0)
{
    return DrawnPage(nWidth, nHeight, Format::GRAY, nCell);
}

inline int CellAt(const DrawnPage &map, int x, int y)
{
    return map.View().Row(y)[x];
}

// One line a row: '#' where a cell has one of the bits, else '.'.
inline std::string PictureOf(const DrawnPage &map, int nBits = 0xFF)
{
    std::string picture;
    for (int y = 0; y < map.Height(); ++y, picture += '\n')
        for (int x = 0; x < map.Width(); ++x)
            picture += CellAt(map, x, y) & nBits ? '#' : '.';
    return picture;
}
