/*
 * Builds shapes out of traced outlines: the polygon of an object with copies of the holes whose
 * boxes lie in its own. The outlines are gone through twice, first to count and then to fill, so
 * both rounds have to choose the same ones. Blocks that hold pointers begin as zeros, which lets
 * WTFreeOutlineShapes take back a result that was only partly filled. The outlines are only read,
 * and the shapes keep no pointer to them.
 */
#include "image/wt/WTShapes.h"

#include "base/Buffer.h"

#include <algorithm>

namespace
{
struct Outlines {
    const WTOutline *pFirst;
    int nCount;
    int nMaxSpanX, nMaxSpanY;

    // Calls body for those that are small enough.
    template <class Body> void ForEach(Body body) const
    {
        // A span is one less than the pixels it covers: a box from 10 to 19 spans 9 and still
        // passes a limit of 9.
        for (const WTOutline *pOutline = pFirst; pOutline != pFirst + nCount; ++pOutline) {
            if (pOutline->iMaxX - pOutline->iMinX <= nMaxSpanX && pOutline->iMaxY - pOutline->iMinY <= nMaxSpanY)
                body(*pOutline);
        }
    }
};

// Writes *pPolygon only once its points exist, so that after a failure it keeps its zeros. The box
// changes its order on the way: a polygon has both x limits first.
bool FillPolygon(const WTOutline &outline, WTPolygon *pPolygon)
{
    WTPoint *const pPoints = MakeBuffer<WTPoint>(std::uint64_t(outline.iCount)).release();
    if (!pPoints)
        return false;
    for (int i = 0; i < outline.iCount; ++i)
        pPoints[i] = {outline.piX[i], outline.piY[i]};
    *pPolygon = {pPoints, std::uint32_t(outline.iCount), outline.iMinX, outline.iMaxX, outline.iMinY, outline.iMaxY};
    return true;
}

// Compares boxes alone, and edges may coincide. Where an object from 0 to 100 surrounds one from
// 40 to 60 on both axes, a hole from 45 to 55 is in both and is copied for each.
bool Contains(const WTOutline &outer, const WTOutline &inner)
{
    return inner.iMinX >= outer.iMinX && inner.iMaxX <= outer.iMaxX && inner.iMinY >= outer.iMinY &&
           inner.iMaxY <= outer.iMaxY;
}

// What a shape has received by the time the memory runs out is in the record.
bool FillShape(const WTOutline &outer, const Outlines &inner, WTShape *pShape)
{
    pShape->pOutline = MakeBuffer<WTPolygon>(1, ZERO_FILLED).release();
    if (!pShape->pOutline || !FillPolygon(outer, pShape->pOutline))
        return false;
    std::uint32_t uHoles = 0;
    inner.ForEach([&](const WTOutline &hole) { uHoles += Contains(outer, hole); });
    if (uHoles == 0)
        return true;
    WTPolygon *const pHoles = MakeBuffer<WTPolygon>(uHoles, ZERO_FILLED).release();
    if (!pHoles)
        return false;
    // Set only now that the block exists, because freeing visits uHoles polygons behind
    // apHoles[0]. Of 25 holes the first 20 get a pointer; the last is reached as apHoles[0][24].
    pShape->uHoles = uHoles;
    for (std::uint32_t i = 0; i < std::min<std::uint32_t>(uHoles, WTShape::POINTERS); ++i)
        pShape->apHoles[i] = pHoles + i;
    bool bFilled = true;
    inner.ForEach([&](const WTOutline &hole) {
        if (bFilled && Contains(outer, hole))
            bFilled = FillPolygon(hole, pHoles + pShape->uHolesFilled++);
    });
    return bFilled;
}
} // namespace

int WTBuildOutlineShapes(WTShape **ppShapes, std::uint32_t *punShapes, const WTOutline *pOuter, int nOuter,
                         int nMaxOuterSpanX, int nMaxOuterSpanY, const WTOutline *pInner, int nInner,
                         int nMaxInnerSpanX, int nMaxInnerSpanY)
{
    if (nOuter < 1)
        return WT_PARAERROR;
    *ppShapes = nullptr;
    *punShapes = 0;
    const Outlines outer{pOuter, nOuter, nMaxOuterSpanX, nMaxOuterSpanY};
    const Outlines inner{pInner, nInner, nMaxInnerSpanX, nMaxInnerSpanY};
    std::uint32_t uShapes = 0;
    outer.ForEach([&](const WTOutline &) { ++uShapes; });
    // Outlines that are all too large are no error: the caller gets null and 0.
    if (uShapes == 0)
        return WT_SUCCESS;
    WTShape *const pShapes = MakeBuffer<WTShape>(uShapes, ZERO_FILLED).release();
    if (!pShapes)
        return WT_LOWMEMORY;

    bool bFilled = true;
    WTShape *pShape = pShapes;
    // After a failure pShape stands still, and the shapes behind it stay zero.
    outer.ForEach([&](const WTOutline &outline) { bFilled = bFilled && FillShape(outline, inner, pShape++); });
    if (!bFilled) {
        WTFreeOutlineShapes(pShapes, uShapes);
        return WT_LOWMEMORY;
    }
    *ppShapes = pShapes;
    *punShapes = uShapes;
    return WT_SUCCESS;
}

void WTFreeOutlineShapes(WTShape *pShapes, std::uint32_t uCount)
{
    for (WTShape *pShape = pShapes; pShape != pShapes + uCount; ++pShape) {
        // Null in a shape that the filling never reached.
        if (pShape->pOutline)
            FreeMemory(pShape->pOutline->pPoints);
        FreeMemory(pShape->pOutline);
        for (std::uint32_t i = 0; i < pShape->uHoles; ++i)
            FreeMemory(pShape->apHoles[0][i].pPoints);
        FreeMemory(pShape->apHoles[0]);
    }
    FreeMemory(pShapes);
}
