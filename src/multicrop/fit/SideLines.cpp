// The four sides of a document in the gray image. Those of a turned document get slopes at exact right angles from the
// skew, pass through the edge points that agree best, and meet in the corners. Those of a straight one pass through
// its outermost edge points, and move inward where they have caught a dark band at the border of the scan.
#include "multicrop/fit/Fit.h"
#include "multicrop/Logs.h"

namespace multicrop
{
namespace
{
bool IsSteep(const Line &line)
{
    return std::abs(line.slope) >= 130;
}

// Through the outermost of the side's own points and the first of the next side. The intercept of a left or right side
// is its column.
void LayUprightLines(Fit &fit)
{
    for (const Side side : SIDES) {
        const auto At = [&](int i) { return fit.points[(2 * side + i) % EDGE_POINTS].Across(side); };
        const auto [nLeast, nMost] = std::minmax({At(0), At(1), At(2)});
        fit.document.lines[side] = {0, double(IsStart(side) ? nLeast : nMost)};
    }
}

// The first side that gave the skew keeps the sign of its slope.
void SetSlopes(Fit &fit)
{
    constexpr double NEAR_SKEW = 0.04;
    const int k = int(std::ranges::find(fit.skew.flag_theta_is_right, true) - fit.skew.flag_theta_is_right.begin());
    const double t = std::tan(fit.skew.dAngle), s = fit.fitted[k].slope;
    const bool bFlat = std::abs(s) - std::abs(t) < NEAR_SKEW;
    const double dFlat = s == 0 ? -t : std::copysign(t, bFlat ? s : -s);
    for (const Side side : SIDES)
        fit.document.lines[side].slope = (side % 2 == k % 2) == bFlat ? dFlat : -1 / dFlat;
}

double InterceptThrough(Point point, double dSlope)
{
    return point.y - dSlope * point.x;
}

// Three points through which a side may pass, and one on the opposite side from which their distances are taken.
struct Candidates {
    EdgePoint opposite;
    std::array<EdgePoint, 3> flat, steep;
};

constexpr Candidates CANDIDATES[4] = {
    {BOTTOM_RIGHT, {TOP_LEFT, TOP_RIGHT, LEFT_UPPER}, {TOP_LEFT, LEFT_LOWER, LEFT_UPPER}},
    {LEFT_LOWER, {RIGHT_UPPER, RIGHT_LOWER, TOP_RIGHT}, {RIGHT_UPPER, RIGHT_LOWER, TOP_RIGHT}},
    {TOP_LEFT, {BOTTOM_RIGHT, BOTTOM_LEFT, RIGHT_LOWER}, {BOTTOM_RIGHT, RIGHT_UPPER, RIGHT_LOWER}},
    {RIGHT_UPPER, {LEFT_LOWER, LEFT_UPPER, BOTTOM_LEFT}, {LEFT_LOWER, LEFT_UPPER, BOTTOM_LEFT}},
};

// The intercept of a steep side is its column in the straightened frame.
double InterceptByMedian(const Fit &fit, Side side)
{
    const Line &line = fit.document.lines[side];
    const bool bSteep = IsSteep(line);
    const Point opposite = fit.points[CANDIDATES[side].opposite];
    Point points[3];
    int d[3];
    for (int i = 0; i < 3; ++i) {
        points[i] = fit.points[(bSteep ? CANDIDATES[side].steep : CANDIDATES[side].flat)[i]];
        d[i] = bSteep
                   ? std::abs(points[i].x - opposite.x)
                   : Whole(std::abs(InterceptThrough(points[i], line.slope) - InterceptThrough(opposite, line.slope)));
    }
    const int i = int(std::ranges::find(d, MCDMedian3(d[0], d[1], d[2], fit.PixelsAcross(TOP, 2))) - d);
    if (!bSteep)
        return InterceptThrough(points[i], line.slope);

    // Halfway to a point that lies just a few pixels off.
    const int *pnNear =
        std::ranges::find_if(d, [&](int n) { return std::abs(n - d[i]) >= 6 && std::abs(n - d[i]) <= 9; });
    const Point other = points[pnNear == std::end(d) ? i : pnNear - d];
    const Turn turn(-fit.skew.dAngle);
    return (points[i].x + other.x) / 2.0 * turn.dCos + (points[i].y + other.y) / 2.0 * turn.dSin;
}

double InterceptByExtreme(const Fit &fit, Side side)
{
    const auto Intercepts = [&](std::initializer_list<EdgePoint> points) {
        const auto Through = [&](EdgePoint point) {
            return InterceptThrough(fit.points[point], fit.document.lines[side].slope);
        };
        const auto [least, most] =
            std::minmax(points, [&](EdgePoint a, EdgePoint b) { return Through(a) < Through(b); });
        return std::pair(Through(least), Through(most));
    };
    switch (side) {
    case TOP:
        return Intercepts({LEFT_LOWER, LEFT_UPPER, TOP_RIGHT, TOP_LEFT}).first;
    case RIGHT:
        return Intercepts({TOP_LEFT, TOP_RIGHT, RIGHT_LOWER, RIGHT_UPPER}).first;
    case BOTTOM:
        return Intercepts({BOTTOM_RIGHT, BOTTOM_LEFT, RIGHT_LOWER}).second;
    default:
        return Intercepts({RIGHT_UPPER, RIGHT_LOWER, LEFT_LOWER, LEFT_UPPER, BOTTOM_LEFT}).second;
    }
}

void LayTurnedLines(Fit &fit)
{
    SetSlopes(fit);
    const bool bSlightSkew = std::abs(fit.skew.dAngle) > 0.002 && std::abs(fit.skew.dAngle) < 0.026;
    for (const Side side : SIDES)
        fit.document.lines[side].intercept = bSlightSkew ? InterceptByExtreme(fit, side) : InterceptByMedian(fit, side);
}

// Whether the strip between two ends of a side, which should lie on one line, is backing.
bool IsDarkBand(const Fit &fit, Side side, Point first, Point last)
{
    constexpr int CORNER = 40; // pixels that are left out at either end
    constexpr int BLACK = 30, ABOVE_BACKING = 20, WHITE_BACKING = 200;
    const SideView gray(fit.gray, side);
    const int nFrom = std::clamp(first.Along(side) + CORNER, 0, gray.nLength - 1);
    const int nEnd = std::clamp(last.Along(side) - CORNER, 0, gray.nLength - 1);
    const int nBacking = fit.request.background_in;
    if (nFrom >= nEnd || nBacking >= WHITE_BACKING)
        return false;
    const int nLow = std::min(first.Across(side), last.Across(side)),
              nWidth = std::abs(first.Across(side) - last.Across(side));
    const auto MeanAt = [&](int nQuarters) { return gray.Mean(nLow + nQuarters * nWidth / 4, 1, nFrom, nEnd); };
    const int nBrighter = std::max(MeanAt(1), MeanAt(2));
    return nBrighter < nBacking + ABOVE_BACKING || (nBacking == 0 && std::max(nBrighter, MeanAt(3)) < BLACK);
}

// Where a neighbouring side lies in the margin of the scan, the outermost edge point may be noise. Only the log shows
// the move: the range of a straight document comes from its box.
void MoveOffDarkBand(Fit &fit, Side side)
{
    Line &line = fit.document.lines[side];
    const double dFitted = fit.fitted[side].intercept * fit.images.ScaleRatio.Across(side);
    if (Whole(std::abs(line.intercept - dFitted)) <= fit.PixelsAcross(side, 0.8))
        return;
    Point &first = fit.points[EndOfSide(StartOf(side), IsStart(side))];
    Point &last = fit.points[EndOfSide(EndOf(side), IsStart(side))];
    const int nMargin = fit.PixelsAcross(StartOf(side), 3);
    const bool bInMargin = first.Along(side) < nMargin || last.Along(side) > SideView(fit.gray, side).nLength - nMargin;
    if (!bInMargin || !IsDarkBand(fit, side, first, last))
        return;
    const int nInner = IsStart(side) ? std::max(first.Across(side), last.Across(side))
                                     : std::min(first.Across(side), last.Across(side));
    line.intercept = nInner;
    for (Point *pPoint : {&first, &last, &fit.points[2 * side], &fit.points[2 * side + 1]})
        pPoint->Across(side) = nInner;
}

// A steep side is not intersected: it takes its column from one of these points, by the sign of its slope.
struct SteepColumn {
    EdgePoint vertical, rising, falling;
};

// For the corner that follows each side: when that side is steep, and when the next one is.
constexpr struct {
    SteepColumn own, next;
} STEEP_COLUMNS[4] = {
    {{TOP_LEFT, TOP_LEFT, LEFT_UPPER}, {RIGHT_UPPER, RIGHT_UPPER, TOP_RIGHT}},
    {{RIGHT_UPPER, BOTTOM_RIGHT, RIGHT_LOWER}, {RIGHT_UPPER, RIGHT_UPPER, TOP_RIGHT}},
    {{RIGHT_UPPER, BOTTOM_RIGHT, RIGHT_LOWER}, {LEFT_LOWER, LEFT_LOWER, BOTTOM_LEFT}},
    {{LEFT_LOWER, TOP_LEFT, LEFT_UPPER}, {TOP_LEFT, LEFT_LOWER, BOTTOM_LEFT}},
};

ExactPoint CornerAfter(const Fit &fit, Side side)
{
    const Line &own = fit.document.lines[side], &next = fit.document.lines[(side + 1) % 4];
    const auto On = [](const Line &line, double x) { return ExactPoint{x, line.slope * x + line.intercept}; };
    const auto Column = [&](const SteepColumn &column, double m) {
        return fit.points[m == Line::VERTICAL ? column.vertical : m < 0 ? column.rising : column.falling].x;
    };
    if (IsSteep(own))
        return On(next, Column(STEEP_COLUMNS[side].own, own.slope));
    if (IsSteep(next))
        return On(own, Column(STEEP_COLUMNS[side].next, next.slope));
    return On(own, (next.intercept - own.intercept) / (own.slope - next.slope));
}

void LogLines(const Fit &fit)
{
    const auto &lines = fit.document.lines;
    const auto &flags = fit.skew.flag_theta_is_right;
    QM_LOG(FIT, " \n  angle(%d): %f (%f)\n", fit.serial_num, fit.skew.dAngle, Degrees(fit.skew.dAngle));
    LogFour("slope", {lines[0].slope, lines[1].slope, lines[2].slope, lines[3].slope});
    LogFour("intercept", {lines[0].intercept, lines[1].intercept, lines[2].intercept, lines[3].intercept});
    QM_LOG(FIT,
           " \n  flag_theta_is_right[0]: %d\n  flag_theta_is_right[1]: %d\n  flag_theta_is_right[2]: %d\n"
           "  flag_theta_is_right[3]: %d\n",
           flags[0], flags[1], flags[2], flags[3]);
}
} // namespace

int MCDMedian3(int a, int b, int c, int nTolerance)
{
    std::array sorted = {a, b, c};
    std::ranges::sort(sorted);
    if (sorted[2] - sorted[0] < nTolerance)
        return sorted[0];
    return sorted[2] - sorted[1] < nTolerance ? sorted[1] : sorted[2];
}

void LaySideLines(Fit &fit)
{
    if (fit.skew.dAngle == 0) {
        if (fit.skew.bUpright)
            LayUprightLines(fit);
        else
            std::ranges::copy(fit.fitted, fit.document.lines.begin());
        for (const Side side : {RIGHT, LEFT, BOTTOM, TOP})
            MoveOffDarkBand(fit, side);
        return LogLines(fit);
    }

    LayTurnedLines(fit);
    LogLines(fit);
    std::array<ExactPoint, 4> &c = fit.document.corners;
    for (const Side side : SIDES)
        c[side] = CornerAfter(fit, side);
    QM_LOG(FIT,
           " \n  four intersection point:\n  01_(x,y) : ( %f , %f )\n  12_(x,y) : ( %f , %f )\n"
           "  23_(x,y) : ( %f , %f )\n  30_(x,y) : ( %f , %f )\n",
           c[0].x, c[0].y, c[1].x, c[1].y, c[2].x, c[2].y, c[3].x, c[3].y);
}
} // namespace multicrop
