// From the points that the searches found to the borders at which the page is cut.
#pragma once

#include "crop/borders/Borders.h"
#include "crop/borders/CardWithShadow.h"
#include "crop/borders/search/BorderSearch.h"

namespace crop
{
// All that the geometry of one page works on.
struct PageGeometry {
    CDCStateBank &bank;
    const GeometryRequest &request;
    BorderSearch search;
    int RequestHeightLast = 0;
    bool bEndsFinished = false, bSidesFinished = false; // these points stand, whatever fails afterwards

    // Inches: the least that a document measures. In a carrier sheet it is a little more.
    double LeastWidth() const { return request.nCDCUseCSBank ? 1.0f : CDC_LEAST_SIDE; }
    double LeastHeight() const { return request.nCDCUseCSBank ? 0.9f : CDC_LEAST_SIDE; }
};

// After all four searches. MSG_SUCCESS, CDC_TOOSMALL or MSG_LOWMEMORY.
int FinishOwnBorders(PageGeometry &page);

// Gives the borders that are not finished the position of the first guess.
void FallBackToGuess(PageGeometry &page);

// ---- Steps that also finish a mirrored rear

// Samples by which each border moves in for safety, unless it lies so near the rim.
int TrimOf(const CDCInfo &info);

// How far the border through a point moves out, or in if negative: by the shadow that the caller names or the one that
// was measured.
int ShadowShift(const PageGeometry &page, CDCBorder border, SamplePoint point);

SamplePoint MovedOut(SamplePoint point, CDCBorder border, int nDistance);
void MoveOut(PerBorder<SamplePoint> &borders, const PerBorder<int> &distances);

// Sets RequestHeightLast, once the source's cut is known.
void AskForBottomCorner(PageGeometry &page);

// ---- Steps that also finish a document within a carrier sheet

CDCPoint InSource(const CDCInfo &info, SamplePoint sample);

// The borders as the other side of the sheet shows them, on a scan of this width.
template <class Point> PerBorder<Point> MirrorImage(PerBorder<Point> points, int nWidth)
{
    std::swap(points[CDC_LEFT], points[CDC_RIGHT]);
    for (Point &point : points)
        point.x = nWidth - point.x;
    return points;
}

// Each moves two borders out by their extra crop, unless less than nLeast would be left, and keeps them within the
// scan. A front notes for its rear how far they have moved.
void AddExtraCropAtEnds(CDCStateBank &bank, const Slant &slant, int nLeast);
void AddExtraCropAtSides(CDCStateBank &bank, const Slant &slant, int nLeast);

// Of samples or of source pixels.
template <class Point>
void LogBorderPoints(const LogForm &form, const PerBorder<Point> &points, const char *szStage,
                     std::initializer_list<CDCBorder> borders = {CDC_TOP, CDC_LEFT, CDC_RIGHT, CDC_BOTTOM});
} // namespace crop
