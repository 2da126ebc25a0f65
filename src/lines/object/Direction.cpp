// Each side of an object is sampled in up to three windows of an inch, at its ends and in its middle, and every window
// gives an angle. A thick line is followed along its edges, so its thickness does not enter; a stroke that sticks out
// spoils one quarter of a window, which the fit leaves out; windows that disagree are not averaged but all reported.
// The work does not grow with the object. Only the outer inch of the box is searched, so the sides of a large slanted
// object give few samples or none.
#include "lines/object/Direction.h"

#include <cmath>
#include <tuple>

namespace lines
{
namespace
{
Axis AxisOf(Side side)
{
    return side == Side::BOTTOM || side == Side::TOP ? HORIZONTAL : VERTICAL;
}

bool IsHigh(Side side)
{
    return side == Side::BOTTOM || side == Side::RIGHT;
}

int FitModeOf(Axis axis)
{
    return axis == HORIZONTAL ? WT_FITY : WT_FITX;
}

std::span<const WTPoint> PointsOf(const EdgeSamples &samples)
{
    return {samples.aPoints, std::size_t(samples.nCount)};
}

bool Agree(double dFirst, double dSecond)
{
    return std::abs(dFirst - dSecond) < 0.5; // degrees; 89.9 and -89.9 disagree
}

EdgeFit FitTogether(std::initializer_list<const EdgeWindow *> windows, int nMode)
{
    EdgeSamples all;
    for (const EdgeWindow *pWindow : windows)
        for (const WTPoint &point : PointsOf(pWindow->samples))
            all.aPoints[all.nCount++] = point;
    return FLRFitEdgeAngle(PointsOf(all), nMode).value_or(EdgeFit());
}

// Gives the quality of the common fit, where the two agree.
int ReconcilePair(const EdgeWindow &first, const EdgeWindow &second, int nMode, AngleEstimates &estimates)
{
    const bool bAgree = Agree(first.dAngle, second.dAngle);
    const EdgeFit fit = bAgree ? FitTogether({&first, &second}, nMode) : EdgeFit();
    const bool bCommon = bAgree && Agree(first.dAngle, fit.dAngle) && Agree(second.dAngle, fit.dAngle);
    estimates.Add(bCommon ? fit.dAngle : first.dAngle);
    estimates.Add(bCommon ? fit.dAngle : second.dAngle);
    return fit.nQuality;
}

// The shared window agrees with the two others, which disagree: it goes with the one that fits it better.
void ReconcileChain(const EdgeWindow &before, const EdgeWindow &shared, const EdgeWindow &after, int nMode,
                    AngleEstimates &estimates)
{
    AngleEstimates withBefore = estimates, withAfter = estimates;
    const std::pair merit(ReconcilePair(before, shared, nMode, withBefore), before.samples.nCount);
    const bool bAfter = std::pair(ReconcilePair(shared, after, nMode, withAfter), after.samples.nCount) > merit;
    estimates = bAfter ? withAfter : withBefore;
    estimates.Add(bAfter ? before.dAngle : after.dAngle);
}

void ReconcileThree(std::span<const EdgeWindow> windows, int nMode, AngleEstimates &estimates)
{
    int nDisagreeing = 0, iLast = 0; // pair i is that of the windows i and i + 1
    for (int i = 0; i < 3; ++i)
        if (!Agree(windows[i].dAngle, windows[(i + 1) % 3].dAngle))
            ++nDisagreeing, iLast = i;
    if (nDisagreeing == 1)
        return ReconcileChain(windows[(iLast + 1) % 3], windows[(iLast + 2) % 3], windows[iLast], nMode, estimates);
    if (nDisagreeing == 0) {
        const double dCommon = FitTogether({&windows[0], &windows[1], &windows[2]}, nMode).dAngle;
        const auto isOff = [=](const EdgeWindow &window) { return !Agree(window.dAngle, dCommon); };
        if (std::ranges::count_if(windows, isOff) <= 1) {
            const auto off = std::ranges::find_if(windows, isOff);
            for (const double dAngle : {dCommon, dCommon, off == windows.end() ? dCommon : off->dAngle})
                estimates.Add(dAngle);
            return;
        }
    }
    for (const EdgeWindow &window : windows)
        estimates.Add(window.dAngle);
}

// Gives the number of windows. One with too few samples keeps the angle that it has from the side before.
int FitWindows(const FLRPage &page, const FLRObject &object, Side side, EdgeWindow (&aWindows)[3])
{
    const Axis axis = AxisOf(side);
    const int nInch = page.params.iDpi;
    const FLRRange all = RangeOf(object, axis), across = RangeOf(object, Other(axis));
    if (all.Length() <= page.params.iMinSampledSide)
        return 0;
    const int nWindows = all.Length() > 3 * nInch ? 3 : all.Length() > 2 * nInch ? 2 : 1;
    const FLRRange depth = across.Within(IsHigh(side) ? FLRRange{across.iEnd - nInch, across.iEnd}
                                                      : FLRRange{across.iStart, across.iStart + nInch});
    for (int i = 0; i < nWindows; ++i) {
        const int iStart = i == 0              ? all.iStart
                           : i == nWindows - 1 ? all.iEnd - nInch
                                               : (all.iStart + all.iEnd - nInch) / 2;
        const FLRRange along = nWindows == 1 ? all : FLRRange{iStart, iStart + nInch};
        EdgeWindow &window = aWindows[i];
        window.samples = FLRSampleObjectEdge(page.map, BoxOf(along, depth, axis), object.byLabel, side);
        if (const std::optional<EdgeFit> fit = FLRFitEdgeAngle(PointsOf(window.samples), FitModeOf(axis)))
            window.dAngle = fit->dAngle;
    }
    return nWindows;
}

struct AngleRank {
    int iAngle, nVotes;
    int iSpread; // the sum of its differences from the others, without the largest
    int iLargestDifference;
    int iOrder; // in which they were estimated
};

bool FLRCompareAngleRanks(const AngleRank &a, const AngleRank &b)
{
    return std::tuple(-a.nVotes, a.iSpread, -a.iLargestDifference, a.iOrder) <
           std::tuple(-b.nVotes, b.iSpread, -b.iLargestDifference, b.iOrder);
}

// An edge as the line dAlong * position + dAcross * coordinate + dConstant = 0.
struct StraightEdge {
    double dAlong, dAcross, dConstant;

    double At(int iPosition) const { return -(dAlong * iPosition + dConstant) / dAcross; }
};

std::optional<StraightEdge> FitStraightEdge(const WTImage &map, const FLRObject &object, Side side)
{
    constexpr int LEAST_QUALITY = 80;
    const Axis axis = AxisOf(side);
    const EdgeSamples samples = FLRSampleObjectEdge(map, object, object.byLabel, side);
    double adFactors[2] = {}, dConstant = 0;
    int nQuality = 0; // stays 0 with fewer than two samples
    WTFitLine(samples.aPoints, samples.nCount, &adFactors[HORIZONTAL], &adFactors[VERTICAL], &dConstant,
              FitModeOf(axis), &nQuality);
    if (nQuality < LEAST_QUALITY || adFactors[Other(axis)] == 0.0)
        return {};
    return StraightEdge{adFactors[axis], adFactors[Other(axis)], dConstant};
}
} // namespace

EdgeSamples FLRSampleObjectEdge(const WTImage &map, const WTBox &box, std::uint8_t byLabel, Side side)
{
    const Axis axis = AxisOf(side);
    const DirectedMap pixels(map, axis);
    const FLRRange along = RangeOf(box, axis), across = RangeOf(box, Other(axis));
    const int nLines = std::min(along.Length(), EDGE_SAMPLES);
    const int nStep = std::max((along.Length() - 1) / (EDGE_SAMPLES - 1), 1);
    const int iNear = IsHigh(side) ? across.iEnd : across.iStart, iFar = IsHigh(side) ? across.iStart : across.iEnd;
    const int iInwards = IsHigh(side) ? -1 : 1;

    EdgeSamples samples;
    for (int i = 0; i < nLines; ++i) {
        const int iPosition = side == Side::RIGHT ? along.iEnd - i * nStep : along.iStart + i * nStep;
        int iAcross = iNear;
        while (iAcross != iFar && pixels.At(iPosition, iAcross) != byLabel)
            iAcross += iInwards;
        if (iAcross != iFar)
            samples.aPoints[samples.nCount++] = PointOf(iPosition, iAcross, axis);
    }
    return samples;
}

std::optional<EdgeFit> FLRFitEdgeAngle(std::span<const WTPoint> points, int nMode)
{
    const int n = int(points.size());
    if (n < 2)
        return {};
    EdgeFit best;
    const auto fitWithout = [&](int iFrom, int iEnd) {
        WTPoint aRest[3 * EDGE_SAMPLES];
        std::copy(points.begin() + iEnd, points.end(), std::copy_n(points.begin(), iFrom, aRest));
        double dX = 0, dY = 0;
        int nQuality = 0;
        WTFitLine(aRest, n - (iEnd - iFrom), &dX, &dY, nullptr, nMode, &nQuality);
        if (nQuality >= best.nQuality) {
            best.nQuality = nQuality;
            WTAtanDegrees(dX, dY, &best.dAngle);
        }
    };
    const int aiQuarters[] = {0, n / 2 - n / 4, n / 2, n / 2 + n / 4, n};
    if (n < 4)
        fitWithout(0, 0);
    else
        for (int i = 0; i < 4; ++i)
            fitWithout(aiQuarters[i], aiQuarters[i + 1]);
    return best;
}

void FLRReconcileEdgeAngles(std::span<const EdgeWindow> windows, int nMode, AngleEstimates &estimates)
{
    if (windows.size() == 3)
        ReconcileThree(windows, nMode, estimates);
    else if (windows.size() == 2)
        ReconcilePair(windows[0], windows[1], nMode, estimates);
    else if (windows.size() == 1 && windows[0].samples.nCount >= 2)
        estimates.Add(windows[0].dAngle);
}

AngleEstimates FLRFitObjectLine(const FLRPage &page, const FLRObject &object)
{
    AngleEstimates estimates;
    EdgeWindow aWindows[3];
    for (const Side side : {Side::BOTTOM, Side::TOP, Side::RIGHT, Side::LEFT}) {
        const int nWindows = FitWindows(page, object, side, aWindows);
        FLRReconcileEdgeAngles({aWindows, std::size_t(nWindows)}, FitModeOf(AxisOf(side)), estimates);
    }
    return estimates;
}

void FLRRankAngles(const AngleEstimates &estimates, FLRObject &object)
{
    AngleRank aRanks[MAX_ANGLES] = {};
    int nRanks = 0;
    for (int i = 0; i < estimates.nCount; ++i) {
        const int iAngle = int(estimates.adAngles[i] * 1000.0 + 0.5);
        AngleRank *const pRank = std::ranges::find(aRanks, aRanks + nRanks, iAngle, &AngleRank::iAngle);
        if (pRank == aRanks + nRanks)
            *pRank = {iAngle, 0, 0, 0, nRanks++};
        ++pRank->nVotes;
    }
    const std::span ranks(aRanks, std::max(nRanks, 1));
    for (AngleRank &rank : ranks) {
        for (const AngleRank &other : ranks) {
            const int iApart = std::abs(rank.iAngle - other.iAngle) % 90000;
            const int iDifference = std::min(iApart, 90000 - iApart);
            rank.iSpread += iDifference;
            rank.iLargestDifference = std::max(rank.iLargestDifference, iDifference);
        }
        rank.iSpread -= rank.iLargestDifference;
    }
    object.iNumOfAngles = int(ranks.size());
    for (const AngleRank &rank : ranks) {
        const auto isBetter = [&](const AngleRank &other) { return FLRCompareAngleRanks(other, rank); };
        object.iAngle[std::ranges::count_if(ranks, isBetter)] = rank.iAngle;
    }
}

bool FLRTestStraightEdges(const FLRPage &page, const FLRObject &object, Axis axis)
{
    const std::optional low = FitStraightEdge(page.map, object, axis == HORIZONTAL ? Side::TOP : Side::LEFT);
    const std::optional high = FitStraightEdge(page.map, object, axis == HORIZONTAL ? Side::BOTTOM : Side::RIGHT);
    const auto isNarrowAt = [&](int i) { return std::abs(low->At(i) - high->At(i)) < page.params.iMaxLineThickness; };
    const FLRRange along = RangeOf(object, axis);
    return low && high && isNarrowAt(along.iStart) && isNarrowAt(along.iEnd);
}
} // namespace lines
