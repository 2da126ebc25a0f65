// What tells a segment of a ruled line from a piece of a stroke: straight and parallel edges, and an even thickness.
// A long segment is judged by up to four fits of 24 samples for each edge.
#include "lines/band/LineWork.h"

#include <cmath>

namespace lines
{
namespace
{
using CrossRuns = std::span<const FLRRange>;
using Edge = int FLRRange::*;
constexpr Edge LOWER = &FLRRange::iStart, UPPER = &FLRRange::iEnd;

constexpr int SAMPLES = 24;
constexpr int MARGIN = 2; // positions at each end, where the crossing strokes round the edges

// How a segment is sampled. Each fit begins a little further on than the one before.
struct Sampling {
    explicit Sampling(CrossRuns runs) : nInner(int(runs.size()) - 2 * MARGIN) {}

    const int nInner;
    const int nStep = nInner / SAMPLES; // 0: one fit takes all positions
    const int nFits = std::clamp(nStep, 1, 4);
    const int nOffset = std::max(nStep / 4, 1);
};

struct Fit {
    double dX = 0, dY = 0;
    int nQuality = 0;

    int Angle() const { return dY == 0.0 ? 90000 : int(std::atan(-dX / dY) * 57295.77951308232); }
};

// stepOf(i) tells how many steps sample i lies behind the first.
template <class StepOf> Fit FitEdge(CrossRuns runs, Edge edge, const Sampling &sampling, int iFit, StepOf stepOf)
{
    WTPoint aPoints[SAMPLES];
    const int nPoints = std::min(sampling.nInner, SAMPLES);
    for (int i = 0; i < nPoints; ++i) {
        const int k = MARGIN + (sampling.nStep == 0 ? i : iFit * sampling.nOffset + stepOf(i) * sampling.nStep);
        aPoints[i] = {k, runs[k].*edge};
    }
    Fit fit;
    WTFitLine(aPoints, nPoints, &fit.dX, &fit.dY, nullptr, WT_FITY, &fit.nQuality);
    return fit;
}

// The samples reach over the whole segment. Of exactly two fits the second is taken, however good the first is.
Fit BestFit(CrossRuns runs, Edge edge)
{
    const Sampling sampling(runs);
    const auto spread = [&](int i) {
        return (i * (sampling.nInner / sampling.nStep - 1) + (SAMPLES - 1) / 2) / (SAMPLES - 1);
    };
    if (sampling.nFits <= 2)
        return FitEdge(runs, edge, sampling, sampling.nFits - 1, spread);
    Fit best = {.nQuality = -1};
    for (int i = 0; i < sampling.nFits; ++i)
        if (const Fit fit = FitEdge(runs, edge, sampling, i, spread); fit.nQuality > best.nQuality)
            best = fit;
    return best;
}

bool IsStraight(CrossRuns runs, Edge edge)
{
    constexpr int LEAST_QUALITY = 80, LEAST_MEAN_QUALITY = 85;
    const Sampling sampling(runs);
    int nSum = 0;
    for (int i = 0; i < sampling.nFits; ++i) {
        const int nQuality = FitEdge(runs, edge, sampling, i, std::identity()).nQuality;
        if (nQuality < LEAST_QUALITY)
            return false;
        nSum += nQuality;
    }
    return sampling.nStep == 0 || nSum >= LEAST_MEAN_QUALITY * sampling.nFits;
}

CrossRunHistogram CountLengths(CrossRuns runs)
{
    CrossRunHistogram counts = {};
    for (const FLRRange run : runs)
        ++counts[run.Length()];
    return counts;
}

// Whether a marked pixel lies behind the end of the segment, or beside one of its last positions.
bool IsEndMarked(const DirectedMap &pixels, const FLRLineWork &work, int iEnd, int iOutwards)
{
    if (pixels.HasAny(iEnd + iOutwards, work.CrossRunAt(iEnd), ANY_LINE))
        return true;
    for (int i = 0; i < work.rangeA.iEnd; ++i) {
        const int iPosition = iEnd - i * iOutwards;
        const FLRRange run = work.CrossRunAt(iPosition);
        for (const int iBeside : {run.iStart - 1, run.iEnd + 1})
            if (pixels.HasAny(iPosition, {iBeside, iBeside}, ANY_LINE))
                return true;
    }
    return false;
}
} // namespace

void FLRFitSegmentEdges(CrossRuns crossRuns, FLRLineSegment &segment)
{
    if (crossRuns.size() < 8) {
        segment.iLowerEdgeQuality = segment.iUpperEdgeQuality = 0;
        segment.iLowerEdgeAngle = segment.iUpperEdgeAngle = NO_ANGLE;
        return;
    }
    const Fit lower = BestFit(crossRuns, LOWER), upper = BestFit(crossRuns, UPPER);
    segment.iLowerEdgeQuality = lower.nQuality;
    segment.iLowerEdgeAngle = lower.Angle();
    segment.iUpperEdgeQuality = upper.nQuality;
    segment.iUpperEdgeAngle = upper.Angle();
}

// A quarter takes in the whole bin in which it ends.
void FLRMeasureSegmentThickness(CrossRuns crossRuns, FLRLineSegment &segment)
{
    const int nTrimmed = crossRuns.size() > 8 ? MARGIN : crossRuns.size() >= 5 ? 1 : 0;
    const int nCounted = int(crossRuns.size()) - 2 * nTrimmed, nQuarter = (nCounted + 2) / 4;
    const CrossRunHistogram counts = CountLengths(crossRuns.subspan(nTrimmed, nCounted));

    struct Sum {
        int nRuns = 0;
        std::int64_t llPixels = 0;

        void Add(int nMore, int iLength) { nRuns += nMore, llPixels += std::int64_t(nMore) * iLength; }
        int RoundedMean() const { return int((llPixels + nRuns / 2) / nRuns); }
    } all, thin, thick;
    for (int iLength = 0; all.nRuns < nCounted; ++iLength) {
        if (all.nRuns <= nQuarter)
            thin.Add(counts[iLength], iLength);
        all.Add(counts[iLength], iLength);
        if (all.nRuns > nCounted - nQuarter)
            thick.Add(counts[iLength], iLength);
    }
    segment.iThinQuarterMean = int(thin.llPixels / thin.nRuns);
    segment.iThickQuarterMean = (thick.nRuns > 0 ? thick : all).RoundedMean();
    segment.iMeanThickness = all.RoundedMean();
}

bool FLRTestSegmentStraight(CrossRuns crossRuns, const FLRParams &params)
{
    return std::ssize(crossRuns) >= params.iMinStraightLength && IsStraight(crossRuns, LOWER) &&
           IsStraight(crossRuns, UPPER);
}

// Nine tenths of the runs are within 4 pixels of the most frequent length; eight tenths are enough where the length
// seldom changes from one position to the next. On a slanted line it changes more often.
bool FLRTestThicknessUniform(CrossRuns crossRuns, int iLineAngle)
{
    constexpr int TOLERANCE = 4;
    const std::int64_t llRuns = std::ssize(crossRuns);
    std::int64_t llRepeated = 0;
    int iPrevious = 0, iLongest = 0;
    for (const FLRRange run : crossRuns) {
        llRepeated += run.Length() == iPrevious;
        iPrevious = run.Length();
        iLongest = std::max(iLongest, iPrevious);
    }
    const bool bNearAxis = iLineAngle < 10000 || iLineAngle > 170000 || (iLineAngle > 80000 && iLineAngle < 100000);
    const bool bSteady = (bNearAxis ? 2 : 4) * llRepeated >= llRuns;

    const CrossRunHistogram counts = CountLengths(crossRuns);
    const int iMode = int(std::max_element(counts.begin(), counts.begin() + iLongest + 1) - counts.begin());
    std::int64_t llNearMode = 0;
    for (int i = std::max(iMode - TOLERANCE, 0); i <= std::min(iMode + TOLERANCE, LONGEST_CROSS_RUN); ++i)
        llNearMode += counts[i];
    return 10 * llNearMode >= (bSteady ? 8 : 9) * llRuns;
}

bool FLRTestSegmentEndsMarked(const WTImage &map, const FLRLineWork &work, FLRRange segment)
{
    const DirectedMap pixels(map, work.axis);
    return segment.Length() >= work.rangeA.iEnd && IsEndMarked(pixels, work, segment.iStart, -1) &&
           IsEndMarked(pixels, work, segment.iEnd, 1);
}

void FLRAddSegment(const FLRPage &page, FLRLineWork &work, FLRRange positions, RunClass runClass)
{
    if (runClass == RunClass::EMPTY)
        return;
    FLRLineSegment segment = {positions, runClass};
    if (runClass != RunClass::THINNER && runClass != RunClass::THICKER) {
        const CrossRuns runs = work.CrossRunsOf(positions);
        FLRFitSegmentEdges(runs, segment);
        FLRMeasureSegmentThickness(runs, segment);
        segment.wFlags |= FLRTestSegmentStraight(runs, page.params) ? STRAIGHT : 0;
        segment.wFlags |= FLRTestThicknessUniform(runs, work.iLineAngle) ? UNIFORM : 0;
    }
    if (work.wPassKind == PassKind::STROKES && FLRTestSegmentEndsMarked(page.map, work, positions))
        segment.wFlags |= ENDS_MARKED;
    Need(work.segments.Add(segment));
}
} // namespace lines
