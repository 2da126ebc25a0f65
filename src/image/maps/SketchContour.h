// The contours of the foreground (non-zero) regions of a byte map, as lists of points with their boxes. The map has a
// byte a pixel.
#pragma once

#include "image/Page.h"

#include <cstdint>

constexpr std::uint8_t CONTOUR_OUTER = 1, CONTOUR_INNER = 5; // an inner one runs round a hole

struct SCPoint {
    std::int32_t x, y;
};

struct SCContourRecord {
    std::uint8_t kind;
    SCPoint *points; // in the point table of the context, in walking order
    std::int32_t count;
    std::int32_t minX, maxX, minY, maxY;
    std::int32_t centerX, centerY;
    std::int32_t boxWidth, boxHeight;
};

struct SCContourList {
    Buffer<SCContourRecord> records;
    std::int32_t count = 0, capacity = 0;
};

struct SCContourContext {
    Buffer<SCPoint> points; // of all contours, one after the other
    std::int32_t used = 0, capacity = 0;
    SCContourList outer, inner;
};

// Clears the context and makes room for so many points, if any: the table grows as needed. 0 or ERR_LOWMEMORY.
int SCContourInit(SCContourContext *pContext, int nPoints);
void SCContourFree(SCContourContext *pContext); // early; the context also frees itself

// Adds every contour of the map to the context. The outermost pixels of the map count as background. 0 or
// ERR_LOWMEMORY, with the contours found so far.
int SCSketchContour(const Page &map, SCContourContext *pContext);

struct SCRange {
    std::int32_t low, high; // both included
};

// Which contours SCSketchContour2 keeps. A range of sizes whose low end is above its high end is off, and so is a range
// of places that covers nothing of the image.
struct SCContourFilter {
    SCRange count;                                            // of points
    SCRange outerWidth, outerHeight, innerWidth, innerHeight; // where both are on, only the height counts
    SCRange windowY, windowX;                                 // a contour must lie inside
    SCRange boxY, boxX;                                       // and not inside this
};

int SCSketchContour2(const Page &map, SCContourContext *pContext, const SCContourFilter &filter);

// The steps of a sketch.

// Walks round a contour from the pixel (x, y), whose neighbour in the start direction is background: 1 for above, 5 for
// below. Writes the points behind those in use and returns their number, or ERR_LOWMEMORY. anOffsets leads from a pixel
// to its neighbours, clockwise from the upper left one. The map's rows are packed, and no foreground pixel may lie on
// its edge.
int SCTraceContour(int x, int y, const std::uint8_t *pImage, int nWidth, std::uint8_t *pVisited,
                   const std::int32_t anOffsets[8], std::uint8_t byStartDirection, SCContourContext *pContext);
void SCContourBoundingBox(const SCPoint *pPoints, int nCount, std::int32_t *plMinX, std::int32_t *plMaxX,
                          std::int32_t *plMinY, std::int32_t *plMaxY);
int SCAddContourRecord(SCPoint *pPoints, int nCount, int nMinX, int nMaxX, int nMinY, int nMaxY, std::uint8_t byKind,
                       SCContourContext *pContext);

// Takes out a record, null for the first, and puts the last one in its place.
void SCRemoveContourRecord(std::uint8_t byKind, SCContourRecord *pRecord, SCContourContext *pContext);
