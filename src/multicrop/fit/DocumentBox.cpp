// The end of the first half of the fit: the box of the document is carried into the gray image and tightened there,
// and its corners are turned into the frame in which it stands straight, where they give its range.
#include "multicrop/fit/Fit.h"
#include "multicrop/Logs.h"

namespace multicrop
{
namespace
{
using Four = std::array<double, 4>; // a coordinate of each corner

constexpr Side TIGHTENING_ORDER[] = {RIGHT, BOTTOM, LEFT, TOP};

Box BoxInGray(const Fit &fit)
{
    Box box;
    for (const Side side : SIDES)
        box[side] = Whole(fit.blob.box[side] * fit.images.ScaleRatio.Across(side) +
                          fit.images.Margin(IsStart(side) ? side : Opposite(side)));
    return box;
}

// Moves a side to the outermost line within a millimetre that holds an edge between these positions. So many lines at
// the border of the image are left out.
void TightenSide(const Fit &fit, Side side, int &nSide, Walk along, int nLeftOut)
{
    const SideView gray(fit.gray, side);
    const int nReach = fit.PixelsAcross(side, 1);
    const Walk lines =
        IsStart(side) ? Walk{std::max(nSide - nReach, nLeftOut), std::min(nSide + nReach, gray.nDepth - 2)}
                      : Walk{std::min(nSide + nReach, gray.nDepth - 1 - nLeftOut), std::max(nSide - nReach, 1), -1};
    const auto IsForeground = [&](int nLine, int n) { return fit.IsForeground(gray(nLine, n), gray(nLine, n + 1)); };
    // Each stretch of six is read backward: a position that fails rules out all stretches that hold it.
    for (int nLine = lines.nFirst; lines.Holds(nLine); nLine += lines.nStep)
        for (int nLast = along.nFirst + EDGE_RUN - 1; nLast < along.nEnd;) {
            int nRun = 0;
            while (nRun < EDGE_RUN && IsForeground(nLine, nLast - nRun) &&
                   IsForeground(nLine + lines.nStep, nLast - nRun))
                ++nRun;
            if (nRun == EDGE_RUN) {
                nSide = nLine;
                return;
            }
            nLast += EDGE_RUN - nRun;
        }
}

Box TightBox(const Fit &fit)
{
    Box box = BoxInGray(fit);
    for (const Side side : TIGHTENING_ORDER)
        TightenSide(fit, side, box[side], {box[StartOf(side)], box[EndOf(side)] - 1}, 0);
    return box;
}

// Only round the points in which a turned document touches its box.
Box TightBoxAtEdgePoints(const Fit &fit)
{
    Box box = BoxInGray(fit);
    for (const Side side : TIGHTENING_ORDER) {
        const int nReach = 3 * fit.PixelsAcross(StartOf(side), 1);
        const int nFrom = std::max(fit.points[EndOfSide(side, true)].Along(side) - nReach, 1);
        const int nEnd =
            std::min(fit.points[EndOfSide(side, false)].Along(side) + nReach, BorderOf(fit.gray)[EndOf(side)] - 1);
        TightenSide(fit, side, box[side], {nFrom, side == TOP ? nEnd - 1 : nEnd}, 1);
    }
    return box;
}

bool HasCornerFarOutside(const Fit &fit)
{
    constexpr int FAR = 1000;
    return std::ranges::any_of(fit.document.corners, [&](ExactPoint c) {
        return c.x < -FAR || c.x > fit.gray.nWidth + FAR || c.y < -FAR || c.y > fit.gray.nHeight + FAR;
    });
}

// The start and the end of the range on one axis. Two corners should stand at each; the pairings name the three corners
// in the order in which they are tried as the partner of the fourth, each followed by the other pair.
std::pair<double, double> ExtentOfCorners(Four v, const int (&pairings)[3][3], int nSlack)
{
    constexpr double CLOSE = 5;
    constexpr struct {
        int nPairing, nClosePairs;
    } TRIALS[] = {{0, 2}, {1, 2}, {0, 1}, {1, 1}, {2, 2}, {2, 1}};

    const auto SideAt = [&](int i, int j, bool bStart) {
        return std::abs(v[i] - v[j]) < CLOSE ? (v[i] + v[j]) / 2 : bStart ? std::min(v[i], v[j]) : std::max(v[i], v[j]);
    };
    for (const auto &trial : TRIALS) {
        const auto [a, b, c] = pairings[trial.nPairing];
        const double dFirst = std::abs(v[3] - v[a]), dSecond = std::abs(v[b] - v[c]);
        if (dFirst == CLOSE || dSecond == CLOSE || (dFirst < CLOSE) + (dSecond < CLOSE) != trial.nClosePairs)
            continue;
        return v[3] < v[b] ? std::pair(SideAt(3, a, true), SideAt(b, c, false))
                           : std::pair(SideAt(b, c, true), SideAt(3, a, false));
    }
    std::ranges::sort(v);
    return {Whole(v[1] - v[0]) <= nSlack ? v[1] : v[0], Whole(v[3] - v[2]) <= nSlack ? v[2] : v[3]};
}

// The end moves behind the last pixel, unless that is the last of the image.
void SetRangeOnAxis(Fit &fit, Side start, const Four &corners)
{
    constexpr int X_PAIRINGS[3][3] = {{2, 1, 0}, {1, 2, 0}, {0, 2, 1}},
                  Y_PAIRINGS[3][3] = {{0, 1, 2}, {1, 0, 2}, {2, 0, 1}};
    const Side end = Opposite(start);
    const auto [dStart, dEnd] =
        ExtentOfCorners(corners, start == LEFT ? X_PAIRINGS : Y_PAIRINGS, fit.PixelsAcross(TOP, 1.3));
    const int nStart = Whole(dStart), nEnd = Whole(dEnd);
    fit.range[start] = nStart + (dStart - nStart >= 0.5);
    fit.range[end] = dEnd - nEnd >= 0.5 ? nEnd + 2 : nEnd + (nEnd != BorderOf(fit.gray)[end]);
}

void FindRange(Fit &fit)
{
    const Turn turn(fit.theta);
    Four x, y, topMargins;
    for (int j = 0; j < 4; ++j) {
        const ExactPoint corner = fit.document.corners[j];
        x[j] = corner.x * turn.dCos + corner.y * turn.dSin;
        y[j] = corner.y * turn.dCos - corner.x * turn.dSin;
        topMargins[j] = fit.images.Margin(TOP) * turn.dCos - corner.x * turn.dSin;
    }
    fit.dTurnedTopMargin = std::ranges::min(topMargins);
    SetRangeOnAxis(fit, LEFT, x);
    SetRangeOnAxis(fit, TOP, y);
    QM_LOG(FIT, " \n  after translation range:\n  str_x :  %d \n  end_x :  %d \n  srt_y :  %d \n  end_y :  %d \n",
           fit.range.left, fit.range.right, fit.range.top, fit.range.bottom);
}
} // namespace

void FindBoxAndRange(Fit &fit)
{
    Document &document = fit.document;
    const bool bTurned = fit.skew.dAngle != 0 && !HasCornerFarOutside(fit), bWhitePlate = IsWhitePlate(fit.request);
    if (bTurned && bWhitePlate)
        document.box = BoxInGray(fit);
    else if (bTurned && fit.request.option.cut == MultiCropCut::BOX && fit.request.option.unTurn == 0)
        document.box = TightBoxAtEdgePoints(fit);
    else
        document.box = TightBox(fit);

    if (bTurned && !bWhitePlate) {
        fit.theta = -fit.skew.dAngle;
    } else {
        const double dLeft = document.box.left, dTop = document.box.top;
        const double dRight = document.box.right, dBottom = document.box.bottom;
        fit.theta = 0;
        document.corners = {{{dRight, dTop}, {dRight, dBottom}, {dLeft, dBottom}, {dLeft, dTop}}};
    }
    FindRange(fit);
}
} // namespace multicrop
