// The cross runs of a band, and the thickness of its line: the most frequent length up to 2 mm with its neighbours, and
// a second one where a valley lies between the two, as on a line that is bold in part.
#include "lines/band/LineWork.h"

#include <cstdlib>

namespace lines
{
namespace
{
// The ink in the window and what hangs on it outside. Several runs give one of their summed length, from the first on.
FLRRange CrossRun(const DirectedMap &pixels, int iPosition, FLRRange window, std::uint8_t byLabel)
{
    const auto isInk = [&](int i) { return pixels.At(iPosition, i) == byLabel; };
    int iFirst = window.iStart;
    while (iFirst <= window.iEnd && !isInk(iFirst))
        ++iFirst;
    if (iFirst > window.iEnd)
        return {-1, -2};

    int iStart = iFirst;
    for (const int iLowest = std::max(iFirst - LONGEST_CROSS_RUN - 1, 0); iStart > iLowest && isInk(iStart - 1);)
        --iStart;
    int nPixels = iFirst - iStart;
    for (int i = iFirst; i <= window.iEnd && nPixels < LONGEST_CROSS_RUN; ++i)
        nPixels += isInk(i);
    const int iLimit = pixels.across.iEnd;
    if (window.iEnd + 1 < iLimit && isInk(window.iEnd))
        for (int i = window.iEnd + 1; i <= iLimit && nPixels < LONGEST_CROSS_RUN && isInk(i); ++i)
            ++nPixels;
    return {iStart, iStart + std::min(nPixels, LONGEST_CROSS_RUN) - 1};
}

// A peak is a pair of neighbouring lengths, named by the lower one.
struct Peaks {
    int iBest = 1, iSecond = 0; // 0 for none
};

Peaks FindPeaks(const CrossRunHistogram &counts, int iLongest)
{
    const auto height = [&](int i) { return i > 0 ? counts[i] + counts[i + 1] : -1; };
    Peaks peaks;
    for (int i = 2; i < iLongest; ++i) {
        const bool bApart = i >= peaks.iBest + 2;
        if (height(i) > height(peaks.iBest))
            peaks = {i, bApart ? peaks.iBest : peaks.iSecond};
        else if (bApart && height(i) > height(peaks.iSecond))
            peaks.iSecond = i;
    }
    return peaks;
}

// From three below the higher bin of the peak to two above it, as far as the limits and no empty bin allow.
FLRRange RangeOfPeak(const CrossRunHistogram &counts, int iPeak, FLRRange limits)
{
    const int iCentre = counts[iPeak] >= counts[iPeak + 1] ? iPeak : iPeak + 1;
    FLRRange range = limits.Within({iCentre - 3, iCentre + 2});
    for (int i = range.iStart; i < iCentre; ++i)
        if (counts[i] == 0)
            range.iStart = i + 1;
    for (int i = range.iEnd; i > iCentre; --i)
        if (counts[i] == 0)
            range.iEnd = i - 1;
    return range;
}

// The first and the last of the lowest bins between the peaks. Nothing when the second peak does not rise above them.
std::optional<FLRRange> FindValley(const CrossRunHistogram &counts, Peaks peaks)
{
    if (peaks.iSecond == 0)
        return {};
    const auto [iLow, iHigh] = std::minmax(peaks.iBest, peaks.iSecond);
    const int *const pFirst = std::min_element(&counts[iLow + 1], &counts[iHigh]);
    if (*pFirst >= counts[peaks.iSecond] && *pFirst >= counts[peaks.iSecond + 1])
        return {};
    int iLast = iHigh;
    while (counts[iLast] != *pFirst)
        --iLast;
    return FLRRange{int(pFirst - counts.data()), iLast};
}

RunClass ClassOf(int iLength, FLRRange rangeA, FLRRange rangeB)
{
    if (iLength == 0)
        return RunClass::EMPTY;
    if (rangeA.Holds(iLength))
        return RunClass::MAIN;
    if (rangeB.Holds(iLength))
        return RunClass::SECOND;
    const int iOther = rangeB == NO_RANGE ? rangeA.iStart : rangeB.iStart;
    if (iLength < std::min(rangeA.iStart, iOther))
        return RunClass::THINNER;
    return iLength < std::max(rangeA.iStart, iOther) ? RunClass::BETWEEN : RunClass::THICKER;
}
} // namespace

void FLRScanCandidateLine(const WTImage &map, const FLRObject &object, FLRLineWork &work, FLRRange band, Axis axis)
{
    work.axis = axis;
    work.iLineAngle = object.iMeasuredAngle;
    work.positions = RangeOf(object, axis);
    work.wCrossRunHist = {};
    Need(work.crossRuns.Resize(work.positions.Length()));

    const DirectedMap pixels(map, axis);
    const List<int> &shifts = object.Across(axis).shifts;
    const int iOrigin = RangeOf(object, Other(axis)).iStart;
    for (int i = 0; i < work.crossRuns.Count(); ++i) {
        const int iBinZero = iOrigin - shifts[i];
        const FLRRange window = pixels.across.Within({iBinZero + band.iStart, iBinZero + band.iEnd});
        work.crossRuns[i] = CrossRun(pixels, work.positions.iStart + i, window, object.byLabel);
        ++work.wCrossRunHist[work.crossRuns[i].Length()];
    }
}

bool FLRThicknessRanges(FLRLineWork &work, const FLRParams &params)
{
    const CrossRunHistogram &counts = work.wCrossRunHist;
    const int iLongest = params.iMaxCrossRun;
    work.rangeA = work.rangeB = NO_RANGE;
    if (iLongest < 4)
        return false;

    const Peaks peaks = FindPeaks(counts, iLongest);
    FLRRange limits = {1, iLongest};
    if (const std::optional valley = FindValley(counts, peaks)) {
        const bool bSecondAbove = peaks.iSecond > peaks.iBest;
        const FLRRange secondLimits =
            bSecondAbove ? FLRRange{valley->iStart + 1, iLongest} : FLRRange{1, valley->iEnd - 1};
        work.rangeB = RangeOfPeak(counts, peaks.iSecond, secondLimits);
        limits = bSecondAbove ? FLRRange{1, valley->iEnd} : FLRRange{valley->iStart, iLongest};
    }
    work.rangeA = RangeOfPeak(counts, peaks.iBest, limits);

    if (std::abs(work.rangeB.iStart - work.rangeA.iEnd) == 1 && counts[work.rangeA.iEnd] != 0) {
        work.rangeA.iEnd = work.rangeB.iEnd;
        work.rangeB = NO_RANGE;
        work.iSavedB = -1;
    }
    work.iSavedA = std::max(work.iSavedA, work.rangeA.iEnd);
    work.iSavedB = std::max(work.iSavedB, work.rangeB.iEnd);
    return true;
}

void FLRClassifyCrossRuns(FLRLineWork &work)
{
    RunClass aClassOfLength[LONGEST_CROSS_RUN + 1];
    for (int i = 0; i <= LONGEST_CROSS_RUN; ++i)
        aClassOfLength[i] = ClassOf(i, work.rangeA, work.rangeB);
    Need(work.classes.Resize(work.crossRuns.Count()));
    std::ranges::transform(work.crossRuns, work.classes.begin(),
                           [&](FLRRange run) { return aClassOfLength[run.Length()]; });
}
} // namespace lines
