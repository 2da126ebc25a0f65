/*
 * Sets the marks found on a scan against the points that a form's description lists. The marks'
 * centres are put in row order behind four corner marks. Two quads of corners give a projective
 * transform, and the points it carries over serve to judge the fit or to choose the lines of a
 * grid over the form. The functions share no state, but the corners must stay in front, since
 * ConfirmFit takes the first four points for them. Lack of memory shows as false or as an empty
 * result.
 */
#include "marks/forms/correction/Matching.h"

#include "image/Geometry.h"
#include "marks/forms/description/Description.h"
#include "marks/forms/layout/Corners.h"

#include <cmath>

namespace omr
{
namespace
{
constexpr int NEAR = 15; // pixels at any resolution: what is no further apart is one point, column or row

// A centre is only held against the one in whose place it would go.
bool AddInRowOrder(List<OMRPoint> &points, int x, int y)
{
    int n = CORNERS;
    // Passes the rows above, then the marks further left in the same row. With (100, 50) in the
    // list, (112, 60) stops there and is dropped as a repeat, while (130, 60) goes in behind it.
    while (n < points.Count() && y > points[n].y + NEAR)
        ++n;
    while (n < points.Count() && x > points[n].x + NEAR && y + NEAR > points[n].y)
        ++n;
    const bool bRepeats = n < points.Count() && std::abs(x - points[n].x) <= NEAR && std::abs(y - points[n].y) <= NEAR;
    return bRepeats || points.Insert(n, {x, y});
}

OMRPoint NearestTo(std::int64_t x, std::int64_t y, std::span<const OMRPoint> centres, const char *szCorner)
{
    OMRPoint nearest = {};
    std::int64_t llLeast = INT64_MAX;
    for (const OMRPoint &centre : centres) {
        // As x and y have 64 bits, so do the differences and their squares.
        const std::int64_t llDistance = (centre.x - x) * (centre.x - x) + (centre.y - y) * (centre.y - y);
        if (llDistance == llLeast)
            QM_LOG(TIMED, "*************** dist%s ***************n", szCorner);
        // Strictly less, so that the first in the list wins a tie.
        if (llDistance < llLeast) {
            llLeast = llDistance;
            nearest = centre;
        }
    }
    return nearest;
}

// The lines ascend from 0, which stays where it is.
bool AddLine(List<int> &lines, std::int64_t llLine)
{
    // The edge at 0 stands for these, and for negative ones too.
    if (llLine <= NEAR)
        return true;
    int *pSame = std::find_if(lines.begin(), lines.end(), [=](int n) { return std::abs(n - llLine) <= NEAR; });
    // The line found moves halfway to the new one, rounded down: 100 and 110 give 105, and 112
    // after that gives 108.
    if (pSame != lines.end()) {
        *pSame = int((*pSame + llLine) >> 1);
        return true;
    }
    const int *pNext = std::find_if(lines.begin(), lines.end(), [=](int n) { return n > llLine + NEAR; });
    return lines.Insert(int(pNext - lines.begin()), int(llLine));
}
} // namespace

bool OMRCornerDistances(std::span<const OMRMarkBox> marks, List<OMRPoint> &points)
{
    constexpr const char *NAMES[CORNERS] = {"LT", "RT", "LB", "RB"};
    if (!points.Resize(CORNERS))
        return false;
    for (const OMRMarkBox &mark : marks)
        if (!AddInRowOrder(points, mark.nCenterX, mark.nCenterY))
            return false;
    // Taken only after the last insertion, which could move the list's memory. The corners are
    // written in front of this view, so the centres do not change while they are chosen.
    const std::span<const OMRPoint> centres = std::span(points).subspan(CORNERS);
    const auto [left, right] = std::ranges::minmax(centres, {}, [](OMRPoint point) { return point.x; });
    const auto [top, bottom] = std::ranges::minmax(centres, {}, [](OMRPoint point) { return point.y; });
    // A corner of the box need not be a mark: centres at (10, 20) and (200, 12) give (10, 12) as
    // the upper left one, and (10, 20) is nearest to it.
    for (int n = 0; n < CORNERS; ++n)
        points[n] = NearestTo(n & AT_RIGHT ? right.x : left.x, n & AT_BOTTOM ? bottom.y : top.y, centres, NAMES[n]);
    return true;
}

List<MappedPoint> OMRPerspectivePoints(const Quad &to, const Quad &from, std::span<const OMRPoint> points)
{
    double h[9];
    PerspectiveCoefficients(from[0].x, from[0].y, from[1].x, from[1].y, from[2].x, from[2].y, from[3].x, from[3].y,
                            to[0].x, to[0].y, to[1].x, to[1].y, to[2].x, to[2].y, to[3].x, to[3].y, h);
    List<MappedPoint> mapped;
    if (mapped.Resize(std::ssize(points)))
        std::ranges::transform(points, mapped.begin(), [&](OMRPoint p) {
            // Where w is 0 this yields infinity or NaN. Such a point then fails the comparisons
            // below and lies close to nothing.
            const double w = h[6] * p.x + h[7] * p.y + h[8];
            return MappedPoint{(h[0] * p.x + h[1] * p.y + h[2]) / w, (h[3] * p.x + h[4] * p.y + h[5]) / w};
        });
    return mapped;
}

bool ConfirmFit(std::span<const OMRPoint> onScan, std::span<const MappedPoint> expected, double dReach)
{
    const auto lieClose = [=](OMRPoint mark, const MappedPoint &place) {
        return std::abs(mark.x - place.x) <= dReach && std::abs(mark.y - place.y) <= dReach;
    };
    // The corners fit in any case, so they tell nothing.
    const auto isCorner = [&](const auto &point) {
        // Compared by place, as a corner mark also stands in its row further down the list.
        return std::ranges::any_of(onScan.first(CORNERS), [&](OMRPoint corner) {
            return std::abs(corner.x - point.x) <= dReach && std::abs(corner.y - point.y) <= dReach;
        });
    };
    int nMarks = 0, nMarksInPlace = 0, nPlaces = 0, nPlacesTaken = 0;
    for (const OMRPoint mark : onScan)
        if (!isCorner(mark)) {
            ++nMarks;
            nMarksInPlace += std::ranges::any_of(expected, [&](auto &place) { return lieClose(mark, place); });
        }
    for (const MappedPoint &place : expected)
        if (!isCorner(place)) {
            ++nPlaces;
            nPlacesTaken += std::ranges::any_of(onScan, [&](OMRPoint mark) { return lieClose(mark, place); });
        }
    // Three of six are enough, as 6 >= 6. A side that has nothing besides corners passes with 0 >=
    // 0.
    return 2 * nPlacesTaken >= nPlaces || 2 * nMarksInPlace >= nMarks;
}

Grid OMRMatchMarks(FormSize size, std::span<const MappedPoint> marks, std::span<const OMRPoint> described)
{
    QM_LOG(TIMED, "In - marknum=%d, Transnum=%d\n", int(described.size()), 0);
    List<int> columns, rows;
    if (!columns.Add(0) || !rows.Add(0))
        return {};
    for (const OMRPoint point : described) {
        const auto liesOnIt = [&](const MappedPoint &mark) {
            // Mapped marks have fractions: 15.9 pixels off still counts, 16 does not.
            return std::abs(mark.x - point.x) < NEAR + 1 && std::abs(mark.y - point.y) < NEAR + 1;
        };
        if (std::ranges::any_of(marks, liesOnIt) && !(AddLine(columns, point.x) && AddLine(rows, point.y)))
            return {};
    }
    Grid grid;
    // The far edges come last, so that the grid ends at the form's full size.
    if (!columns.Add(size.nWidth) || !rows.Add(size.nHeight) ||
        !grid.points.Resize(std::int64_t(columns.Count()) * rows.Count()))
        return {};
    grid.nColumns = columns.Count();
    // With 4 columns, point 6 lies in column 2 of row 1, both counted from 0.
    for (int n = 0; n < grid.points.Count(); ++n)
        grid.points[n] = {columns[n % grid.nColumns], rows[n / grid.nColumns]};
    QM_LOG(TIMED, "out - match marknum=%d, match count=%d\n", int(described.size()), grid.points.Count());
    return grid;
}
} // namespace omr
