// A bank as the analysis leaves it for the geometry, with a sample and an edge map that the test draws itself.
#pragma once

#include "crop/edges/Edges.h"
#include "crop/engine/Records.h"

#include <cstring>
#include <ostream>

using namespace crop;

namespace crop
{
inline bool operator==(SamplePoint first, SamplePoint second)
{
    return first.x == second.x && first.y == second.y;
}

inline std::ostream &operator<<(std::ostream &out, SamplePoint point)
{
    return out << '(' << point.x << ", " << point.y << ')';
}
} // namespace crop

inline void FillCells(const Page &plane, int x, int y, int nWidth, int nHeight, int nValue)
{
    for (int nRow = y; nRow < y + nHeight; ++nRow)
        std::memset(plane.Row(nRow) + x, nValue, nWidth);
}

// Of a page at 300 dpi on a black backing. The first guess is all of the map.
struct DrawnSamples : CDCStateBank {
    DrawnSamples(int nWidth, int nHeight)
    {
        in.IsPageMode = true;
        in.SzEOPGap = 0;
        in.XResolution = in.YResolution = 300;
        for (CDCBacking &backing : bg.side) {
            backing.nDoGetBackground = true;
            backing.backgroundVal = 20;
        }
        info.fScaleX = info.fScaleY = 3;
        info.SampleResolution = CDC_SAMPLE_RESOLUTION;
        info.nDocPos_Top = info.nDocPos_Left = 0;
        info.nDocPos_Right = info.SampleWidth = nWidth;
        info.nDocPos_Bottom = info.SampleHeight = nHeight;
        info.nEdgeStride = nWidth + 2 * CDC_EDGE_FRAME;
        info.nEdgeOriginOffset = (info.nEdgeStride + 1) * CDC_EDGE_FRAME;
        info.nEdgePlaneSize = info.nEdgeStride * (nHeight + 2 * CDC_EDGE_FRAME);
        info.pSmpImageLum = Keep(MakeRows<std::uint8_t>(nHeight, nWidth));
        info.pEdge = Keep(MakeBuffer<std::uint8_t>(info.nEdgePlaneSize, ZERO_FILLED));
        info.pROI = Keep(MakeBuffer<std::uint8_t>(info.nEdgePlaneSize, ZERO_FILLED));
        info.pEdgeOrigin = info.pEdge.get() + info.nEdgeOriginOffset;
        info.pROIOrigin = info.pROI.get() + info.nEdgeOriginOffset;
        FillCells(info.Region(), 0, 0, nWidth, nHeight, 0xFF);
        Shade(0, 0, nWidth, nHeight, 20);
    }

    void Mark(int x, int y, int nWidth, int nHeight, int nCode = CELL_ANY_MARK)
    {
        FillCells(info.Edges(), x, y, nWidth, nHeight, nCode);
    }
    void Shade(int x, int y, int nWidth, int nHeight, int nLevel)
    {
        FillCells(info.Luminance(), x, y, nWidth, nHeight, nLevel);
    }
    // Light paper, marked all over.
    void Sheet(int x, int y, int nWidth, int nHeight)
    {
        Mark(x, y, nWidth, nHeight);
        Shade(x, y, nWidth, nHeight, 220);
    }
};
