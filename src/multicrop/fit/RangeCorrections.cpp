// What the angle search cannot see by itself: a part of the document that stands out beyond its densest edge, and an
// edge that lies in the margin of the scan or on its border. All but the first correction need a document that lies
// almost straight, since they read rows and columns of the gray image at the coordinates of the range.
#include "multicrop/fit/Fit.h"
#include "multicrop/Logs.h"

#include <functional>

namespace multicrop
{
namespace
{
constexpr Side ORDER[] = {LEFT, RIGHT, TOP, BOTTOM}; // each side sees the range as those before have left it
constexpr int PAPER = 80, DARK = 65;                 // mean levels

struct Correction {
    const Fit &fit;
    const EdgeSamples &samples;
    const BestAngle &best;
    Box &range;
    const bool bBlack = IsBlackBacking(fit.request);
    FourSides<bool> moved = {};    // outward, to a sample or to the border
    FourSides<int> tolerance = {}; // on a black backing: how far the skew alone may put a sample off its side

    Point OutermostSample(Side side) const { return samples.points[best.extremes[side].nIndex]; }
    // On a gray backing a side moves only over what lies strictly within the band.
    bool Accepts(int nMean, int nDarkest) const
    {
        return bBlack ? nMean > nDarkest : nMean > samples.backing.nLower && nMean < samples.backing.nUpper;
    }
};

bool IsAlmostStraight(const Fit &fit, double dAngle)
{
    return std::abs(dAngle) < (IsBlackBacking(fit.request) ? 0.002 : 0.006);
}

void LogRange(const Correction &c)
{
    QM_LOG(FIT, " \n  -angle=%f\n  ", -c.best.dAngle);
    QM_LOG(FIT, " \n  OriStrX=%d\n  ", c.range.left);
    QM_LOG(FIT, " \n  OriStrY=%d\n  ", c.range.top);
    QM_LOG(FIT, " \n  OriEndX=%d\n  ", c.range.right);
    QM_LOG(FIT, " \n  OriEndY=%d\n  ", c.range.bottom);
}

// Where many samples lie beyond a side, it moves out to them, but not to those that stand alone.
void IncludeOuterSamples(Correction &c, Side side)
{
    constexpr double MANY = 0.08;
    const int nOneMm = Pixels(c.fit.images.resolution.nX, 1), nTwoMm = Pixels(c.fit.images.resolution.nX, 2);
    const TurnedSamples &turned = c.best.turned;
    const int n = c.samples.nCount;
    const int nBeyond = int(std::count_if(turned.points.begin(), turned.points.begin() + n, [&](Point point) {
        return (c.range[side] - point.Across(side)) * Inward(side) > nOneMm;
    }));
    if (nBeyond <= MANY * n || std::abs(c.range[side] - turned.bounds[side]) <= nTwoMm)
        return;

    // The unused entries are 0, and sort between the positive and the negative coordinates.
    std::array<int, MAX_EDGE_SAMPLES> sorted;
    std::ranges::transform(turned.points, sorted.begin(), [&](Point point) { return point.Across(side); });
    std::ranges::sort(sorted, std::greater());
    const Walk inward =
        !IsStart(side) ? Walk{0, n - 1} : Walk{(turned.bounds[side] < 0 ? MAX_EDGE_SAMPLES : n) - 1, 0, -1};
    c.range[side] = turned.bounds[side];
    for (int i = inward.nFirst, nClosePairs = 0; inward.Holds(i) && nClosePairs <= nBeyond / 2; i += inward.nStep) {
        const int nNext = sorted[i + inward.nStep];
        if (std::abs(nNext - sorted[i]) > 2 * nTwoMm)
            c.range[side] = nNext;
        else
            ++nClosePairs;
    }
}

// Moves a side out to its outermost sample, by the mean of ten pixels inward of that and of a block at their end.
void MCDProbeContourBands(Correction &c, Side side)
{
    constexpr int DEPTH = 10, BLOCK = 5, GRAY_TOLERANCE = 10, FAR_OUT = 100, DARKEST_FAR_OUT = 30;
    const SideView gray(c.fit.gray, side);
    const int nAcross = c.OutermostSample(side).Across(side), nAlong = c.OutermostSample(side).Along(side);
    const int nBeyond = (c.range[side] - nAcross) * Inward(side);
    const bool bHasRoom =
        nAlong < gray.nLength - BLOCK - 1 && (IsStart(side) ? nAcross < gray.nDepth - DEPTH - 2 : nAcross > DEPTH);
    if (nBeyond <= (c.bBlack ? c.tolerance[side] : GRAY_TOLERANCE) || nAcross == 0 || !bHasRoom ||
        (c.bBlack && !c.samples.backing.Lacks(gray(nAcross, nAlong))))
        return;
    int nSum = 0;
    for (int i = 1; i <= DEPTH; ++i) {
        nSum += gray(nAcross + i * Inward(side), nAlong);
        for (int j = 0; j < BLOCK && i > DEPTH - BLOCK; ++j)
            nSum += gray(nAcross + i * Inward(side), nAlong + j);
    }
    if (c.Accepts(nSum / (DEPTH + BLOCK * BLOCK), nBeyond > FAR_OUT ? DARKEST_FAR_OUT : PAPER)) {
        c.range[side] = nAcross;
        c.moved[side] = true;
    }
}

// Moves a side out to a sample on the border of the scan, by the mean of the strip between the two.
void MCDProbeBorderBands(Correction &c, Side side)
{
    constexpr int GRAY_TOLERANCE = 10;
    const SideView gray(c.fit.gray, side);
    const Point sample = c.OutermostSample(side);
    const int nLines = (c.range[side] - gray.Line(0)) * Inward(side);
    if (sample.Across(side) != gray.Line(0) || nLines < 1 || nLines > (c.bBlack ? c.tolerance[side] : GRAY_TOLERANCE) ||
        (c.bBlack && IsVertical(side) && c.range.top < 0))
        return;
    const int nMean = gray.Mean(IsStart(side) ? 0 : c.range[side], nLines, c.range[StartOf(side)],
                                std::min(c.range[EndOf(side)], gray.nLength));
    if (c.Accepts(nMean, PAPER)) {
        c.range[side] = Turn(c.best.dAngle)(sample).Across(side);
        c.moved[side] = true;
    }
}

void ExtendSides(Correction &c)
{
    for (const Side side : ORDER) {
        c.tolerance[side] = std::abs(Whole(LengthOf(c.range, side) * std::tan(c.best.dAngle))) + 2;
        if (c.bBlack && side == LEFT)
            QM_LOG(FIT, " \n  TH_tan_left_and_right=%d\n  ", c.tolerance[side]);
        MCDProbeContourBands(c, side);
    }
    if (!c.bBlack)
        LogRange(c);
    for (const Side side : ORDER)
        MCDProbeBorderBands(c, side);
}

// The range of the side lines as it lies on the scan, if it is almost straight and clear of the border.
std::optional<Box> StraightWithinScan(const Fit &fit, double dAngle)
{
    const Box box = Turn(-dAngle).Diagonal(fit.range);
    const bool bWithin = 0 < box.left && box.left < box.right && box.right < fit.gray.nWidth && 0 < box.top &&
                         box.top < box.bottom && box.bottom < fit.gray.nHeight;
    return bWithin && IsAlmostStraight(fit, dAngle) ? std::optional(box) : std::nullopt;
}

// For a side that the search has put into the margin of the scan. byLines and bySearch are the two ranges on the scan.
void CheckBorder(Correction &c, Side side, const Box &byLines, const Box &bySearch, const FourSides<double> &margins)
{
    const SideView gray(c.fit.gray, side);
    // How far a line lies within the margin; negative outside it.
    const auto IntoMargin = [&](int nLine) {
        return IsStart(side) ? margins[side] - nLine : nLine - (gray.nDepth - margins[side]);
    };
    if (IntoMargin(bySearch[side]) < 0)
        return;
    const int nFrom = byLines[StartOf(side)], nEnd = byLines[EndOf(side)], nBorder = gray.Line(0);

    bool bBackToLines = false;
    if (IntoMargin(byLines[side]) >= 0 && gray.Mean(nBorder, 1, nFrom, nEnd) > DARK) {
        // The border is bright along the document. Is it beside the document too, in both halves of the wider space?
        const Walk beside = nFrom >= gray.nLength - nEnd ? Walk{0, nFrom} : Walk{nEnd, gray.nLength};
        const int nHalf = (beside.nFirst + beside.nEnd) / 2;
        const int nFirst = gray.Mean(nBorder, 1, beside.nFirst, nHalf),
                  nSecond = gray.Mean(nBorder, 1, nHalf, beside.nEnd);
        if (std::max(nFirst, nSecond) < DARK && !c.moved[side])
            c.range[side] = nBorder;
        const bool bSpansScan = beside.nEnd - beside.nFirst <= margins[StartOf(side)];
        const bool bMayBeNeighbour =
            (c.fit.request.IsAutoCrop & AUTOCROP_SEVERAL_DOCUMENTS) && std::abs(nFirst - nSecond) < 10;
        bBackToLines = std::min(nFirst, nSecond) > DARK && !bSpansScan && !bMayBeNeighbour;
    }
    if (IntoMargin(byLines[side]) <= 0)
        bBackToLines |= gray.Mean(gray.Line(std::abs(byLines[side] - bySearch[side]) * 2 / 3), 1, nFrom, nEnd) < DARK;
    if (bBackToLines && c.bBlack)
        c.range[side] = c.fit.range[side];
}
} // namespace

FourSides<double> MarginsAtBorder(const Fit &fit, double dBestAngle)
{
    const bool bTurned = fit.theta != 0 && StraightWithinScan(fit, dBestAngle);
    FourSides<double> margins;
    for (const Side side : SIDES)
        margins[side] = bTurned ? fit.dTurnedTopMargin : fit.images.Margin(side);
    return margins;
}

void CorrectRange(const Fit &fit, const EdgeSamples &samples, BestAngle &best)
{
    Correction c = {fit, samples, best, best.range};
    if (c.bBlack && !fit.request.IsIDCard)
        for (const Side side : ORDER)
            IncludeOuterSamples(c, side);
    LogRange(c);
    if (c.bBlack) {
        QM_LOG(FIT, " \n  IsSingleFull=%d\n  ", int(fit.company));
        QM_LOG(FIT, " \n  IsPassportAndIDCardScanner=0\n  ");
    }

    if (IsAlmostStraight(fit, best.dAngle) && fit.company != Company::SEVERAL && samples.nCount > 0)
        ExtendSides(c);
    LogRange(c);

    const std::optional<Box> byLines = StraightWithinScan(fit, best.dAngle);
    if (byLines) {
        const Box bySearch = Turn(-best.dAngle).Diagonal(best.range);
        for (const Side side : ORDER)
            CheckBorder(c, side, *byLines, bySearch, MarginsAtBorder(fit, best.dAngle));
    }
    if (byLines || c.bBlack)
        LogRange(c);
}
} // namespace multicrop
