// From the points that the searches found to the borders at which the page is cut.
#pragma once

#include "crop/borders/Borders.h"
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

// For a rear that refers to its front, after the searches for the left and the top border: takes the front's borders,
// mirrored, and moves them to the rear's own top left corner.
void MirrorFrontBorders(PageGeometry &page);

// The searches that a rear does without which refers to its front, for the right and the bottom border.
void SearchFarBorders(PageGeometry &page);

// Gives the borders that are not finished the position of the first guess.
void FallBackToGuess(PageGeometry &page);

// ---- Steps that also finish a document within a carrier sheet

double WidthBetween(const PerBorder<SamplePoint> &points, const Slant &slant);
double HeightBetween(const PerBorder<SamplePoint> &points, const Slant &slant);
CDCPoint InSource(const CDCInfo &info, SamplePoint sample);

// The borders as the other side of the sheet shows them, on a scan of this width.
template <class Point> PerBorder<Point> MirrorImage(PerBorder<Point> points, int nWidth)
{
    std::swap(points[CDC_LEFT], points[CDC_RIGHT]);
    for (Point &point : points)
        point.x = nWidth - point.x;
    return points;
}

// Whether the document is a bright card on a light backing, which is thick enough to cast a dark shadow. Where there is
// no region plane, at least the share dLeastInBox of the box round its four points must be bright.
bool IsCardWithShadow(const CDCBacking &backing, const BorderSearch &search, double dLeastInBox);

// Each moves two borders out by their extra crop, unless less than nLeast would be left, and keeps them within the
// scan. A front notes for its rear how far they have moved.
void AddExtraCropAtEnds(CDCStateBank &bank, const Slant &slant, int nLeast);
void AddExtraCropAtSides(CDCStateBank &bank, const Slant &slant, int nLeast);

// Of samples or of source pixels.
template <class Point>
void LogBorderPoints(const LogForm &form, const PerBorder<Point> &points, const char *szStage,
                     std::initializer_list<CDCBorder> borders = {CDC_TOP, CDC_LEFT, CDC_RIGHT, CDC_BOTTOM});
} // namespace crop
