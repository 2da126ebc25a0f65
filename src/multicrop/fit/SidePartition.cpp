// A line for each side of a document, from its outline in the label image. The eight edge points, where the outline
// touches its box, cut the rim of the box into twelve stretches: on each side a gap, the run that touches, and a gap.
// The edge of a straight document is the run; that of a turned one crosses a corner of the box, and is sampled over
// the longer of the two gaps there.
#include "multicrop/fit/Fit.h"
#include "multicrop/Logs.h"

namespace multicrop
{
namespace
{
constexpr int STRETCHES = 12;
constexpr int SHORT_STRETCH = 40; // pixels; one no longer than this tells nothing

// Clockwise from the upper gap of the left side. NO_POINT stands for the corner of the box.
constexpr EdgePoint NO_POINT = EDGE_POINTS;
constexpr struct {
    Side side;
    EdgePoint from, to;
} STRETCH[STRETCHES] = {
    {LEFT, NO_POINT, LEFT_UPPER},    {TOP, NO_POINT, TOP_LEFT},        {TOP, TOP_LEFT, TOP_RIGHT},
    {TOP, TOP_RIGHT, NO_POINT},      {RIGHT, NO_POINT, RIGHT_UPPER},   {RIGHT, RIGHT_UPPER, RIGHT_LOWER},
    {RIGHT, RIGHT_LOWER, NO_POINT},  {BOTTOM, BOTTOM_RIGHT, NO_POINT}, {BOTTOM, BOTTOM_LEFT, BOTTOM_RIGHT},
    {BOTTOM, NO_POINT, BOTTOM_LEFT}, {LEFT, LEFT_LOWER, NO_POINT},     {LEFT, LEFT_UPPER, LEFT_LOWER},
};

// By flag_pt: the points at which the fitted edge begins and ends.
constexpr struct {
    EdgePoint start, end;
} ENDS[] = {
    {TOP_LEFT, LEFT_UPPER},     {LEFT_UPPER, TOP_LEFT},      {TOP_LEFT, TOP_RIGHT},       {TOP_RIGHT, RIGHT_UPPER},
    {RIGHT_UPPER, RIGHT_LOWER}, {RIGHT_LOWER, BOTTOM_RIGHT}, {BOTTOM_RIGHT, RIGHT_LOWER}, {BOTTOM_LEFT, BOTTOM_RIGHT},
    {LEFT_LOWER, BOTTOM_LEFT},  {LEFT_UPPER, LEFT_LOWER},
};

// flag_pt of the five stretches that a side may take: the two gaps before it, its run, and the two gaps after it.
constexpr int FLAG_PT[4][5] = {{0, 1, 2, 3, 3}, {3, 3, 4, 5, 6}, {6, 6, 7, 8, 8}, {8, 8, 9, 0, 1}};
constexpr int NO_CHOICE = -1, RUN = 2;

constexpr const char *POINT_NAMES[EDGE_POINTS] = {"pt_x[0]", "pt2_x[0]", "pt_x[1]", "pt2_x[1]",
                                                  "pt_x[2]", "pt2_x[2]", "pt_x[3]", "pt2_x[3]"};

using Widths = std::array<int, STRETCHES>;

// A single document takes in the outlines of all its pieces.
bool IsOfDocument(const Fit &fit, int nLabel)
{
    return fit.company == Company::SEVERAL ? nLabel == fit.blob.area_color : nLabel != NO_LABEL;
}

std::optional<Point> FindEdgePoint(const Fit &fit, EdgePoint point)
{
    const Side side = SideOf(point);
    const Box &box = fit.blob.box;
    const SideView labels(fit.labels, side);
    const Walk lines = {box[side], (box[side] + box[Opposite(side)]) / 2, Inward(side)};
    const int nStart = box[StartOf(side)], nEnd = box[EndOf(side)];
    const Walk along = IsFirstEnd(point) ? Walk{nStart, nEnd + 1} : Walk{nEnd, nStart - 1, -1};
    for (int nLine = lines.nFirst; lines.Holds(nLine); nLine += lines.nStep)
        for (int n = along.nFirst; along.Holds(n); n += along.nStep)
            if (IsOfDocument(fit, labels(nLine, n)))
                return PointAt(side, nLine, n);
    return std::nullopt;
}

// By the edge points as they are now: a fit may have moved them.
Walk ExtentOf(const Fit &fit, int nStretch)
{
    const auto [side, from, to] = STRETCH[nStretch];
    return {from == NO_POINT ? fit.blob.box[StartOf(side)] : fit.points[from].Along(side),
            to == NO_POINT ? fit.blob.box[EndOf(side)] : fit.points[to].Along(side)};
}

// Which of its five stretches a side takes. The corner before it may have gone to the side before.
int ChooseStretch(const Widths &widths, Side side, bool bCornerTaken)
{
    const auto Width = [&](int nChoice) { return widths[(3 * side + nChoice) % STRETCHES]; };
    if (!bCornerTaken && std::max(Width(0), Width(1)) > SHORT_STRETCH)
        return Width(0) > Width(1) || (Width(0) == Width(1) && side != TOP) ? 0 : 1;
    if (Width(RUN) > SHORT_STRETCH)
        return RUN;
    if (std::max(Width(3), Width(4)) > SHORT_STRETCH)
        return Width(3) > Width(4) ? 3 : 4;
    return NO_CHOICE;
}

// The first pixel of the document on some twenty lines across the stretch. Returns their number.
int SampleStretch(const Fit &fit, int nStretch, int nWidth, std::span<Point> samples)
{
    const Side side = STRETCH[nStretch].side;
    const SideView labels(fit.labels, side);
    const Walk extent = ExtentOf(fit, nStretch);
    const Walk inward = {fit.blob.box[side], fit.blob.box[Opposite(side)] + Inward(side), Inward(side)};
    const int nStep = int(0.05 * nWidth);
    int nCount = 0;
    for (int nAlong = extent.nFirst + nStep; nAlong < extent.nEnd - nStep && nCount < std::ssize(samples);
         nAlong += nStep)
        for (int n = inward.nFirst; inward.Holds(n); n += inward.nStep)
            if (IsOfDocument(fit, labels(n, nAlong))) {
                samples[nCount++] = PointAt(side, n, nAlong);
                break;
            }
    return nCount;
}

FittedLine FitSide(Fit &fit, const Widths &widths, Side side, int nChoice)
{
    constexpr std::size_t USUAL_SAMPLES = 22;
    const int flag_pt = nChoice == NO_CHOICE ? 0 : FLAG_PT[side][nChoice];
    const auto [start, end] = ENDS[flag_pt];
    QM_LOG(FIT, " \n  flag_pt : %d\n", flag_pt);
    if ((DebugLevel & 3) && (nChoice != NO_CHOICE || IsStart(side)))
        QM_LOG(FIT, " \n  LST : %s -> %s\n", POINT_NAMES[start], POINT_NAMES[end]);

    Point samples[MAX_SIDE_SAMPLES];
    std::size_t nCount = 0;
    if (nChoice != NO_CHOICE) {
        const int nStretch = (3 * side + nChoice) % STRETCHES;
        nCount = SampleStretch(fit, nStretch, widths[nStretch],
                               {samples, side == TOP && nChoice == 0 ? MAX_SIDE_SAMPLES : USUAL_SAMPLES});
    }
    return MCDLeastSquare({samples, nCount}, fit.points[start], fit.points[end]);
}
} // namespace

void LogEdgePoints(const Fit &fit, const char *szHeading)
{
    const auto &p = fit.points;
    QM_LOG(FIT,
           " \n  %s( pt_x[0]  , pt_y[0]  ) : ( %d , %d )\n  ( pt2_x[0] , pt2_y[0] ) : ( %d , %d )\n"
           "  ( pt_x[1]  , pt_y[1]  ) : ( %d , %d )\n  ( pt2_x[1] , pt2_y[1] ) : ( %d , %d )\n"
           "  ( pt_x[2]  , pt_y[2]  ) : ( %d , %d )\n  ( pt2_x[2] , pt2_y[2] ) : ( %d , %d )\n"
           "  ( pt_x[3]  , pt_y[3]  ) : ( %d , %d )\n  ( pt2_x[3] , pt2_y[3] ) : ( %d , %d )\n  ",
           szHeading, p[0].x, p[0].y, p[1].x, p[1].y, p[2].x, p[2].y, p[3].x, p[3].y, p[4].x, p[4].y, p[5].x, p[5].y,
           p[6].x, p[6].y, p[7].x, p[7].y);
}

bool FitSidesToOutline(Fit &fit)
{
    for (int i = 0; i < EDGE_POINTS; ++i) {
        const std::optional<Point> point = FindEdgePoint(fit, EdgePoint(i));
        if (!point) {
            QM_LOG(FIT, " \n  Didn't find out %s point!\n", POINT_NAMES[i]);
            return false;
        }
        fit.points[i] = *point;
    }
    LogEdgePoints(fit, "");

    Widths w;
    for (int i = 0; i < STRETCHES; ++i)
        w[i] = ExtentOf(fit, i).nEnd - ExtentOf(fit, i).nFirst;
    QM_LOG(FIT,
           " \n  edge_width[0]  : %d\n  edge_width[1]  : %d\n  edge_width[2]  : %d\n  edge_width[3]  : %d\n"
           "  edge_width[4]  : %d\n  edge_width[5]  : %d\n  edge_width[6]  : %d\n  edge_width[7]  : %d\n"
           "  edge_width[8]  : %d\n  edge_width[9]  : %d\n  edge_width[10]  : %d\n  edge_width[11]  : %d\n",
           w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7], w[8], w[9], w[10], w[11]);

    int nChoice = NO_CHOICE;
    for (const Side side : SIDES) {
        nChoice = ChooseStretch(w, side, nChoice > RUN);
        fit.fitted[side] = FitSide(fit, w, side, nChoice);
    }
    return true;
}
} // namespace multicrop
