// Shapes: the outlines of objects together with those of the holes inside them.
#pragma once

#include "image/wt/WTOutline.h"

#include <cstdint>

struct WTPolygon {
    WTPoint *pPoints;
    std::uint32_t uCount;
    std::int32_t iMinX, iMaxX, iMinY, iMaxY;
};

struct WTShape {
    static constexpr int POINTERS = 20;

    WTPolygon *pOutline;
    std::uint32_t uHoles;
    std::uint32_t uHolesFilled;
    WTPolygon *apHoles[POINTERS]; // the first leads to all uHoles of them
};

// Takes the outlines whose boxes span no more than the limits. A hole goes into every shape whose box contains its own.
int WTBuildOutlineShapes(WTShape **ppShapes, std::uint32_t *punShapes, const WTOutline *pOuter, int nOuter,
                         int nMaxOuterSpanX, int nMaxOuterSpanY, const WTOutline *pInner, int nInner,
                         int nMaxInnerSpanX, int nMaxInnerSpanY);

void WTFreeOutlineShapes(WTShape *pShapes, std::uint32_t uCount);
