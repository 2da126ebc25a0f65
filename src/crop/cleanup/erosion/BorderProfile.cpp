// The depth of the dark border all along one side. Print and pictures that touch the edge are dark too, so the measured
// profile is rid of what no shadow looks like: spikes, bumps, short pieces and what lies too deep. For torn edges
// (bStrong) only the depth is limited, so dark print at the edge is then painted over too.
#include "base/Threads.h"
#include "crop/cleanup/erosion/SideErosion.h"

#include <numeric>

namespace crop
{
namespace
{
// One entry for each position, and nGuard more at both ends for the windows that reach over them.
struct Profiles {
    static constexpr int COUNT = 5;

    const SideErosion &side;
    int nLength, nGuard;
    int *pnDepth;
    int *pnWork;  // what a step makes of the depths
    int *pnWedge; // the border at the two ends, as far as it grows thinner
    int *pnLimit;
    int *pnCut; // 1 where a step has cut the border back, for good
    int nLimit; // away from the ends

    int nEndZone = side.Along(0.12), nOverdepth = side.Inward(0.12);
    int nOutstanding = side.Inward(0.06); // the height of a spike or a bump
    int nNarrow = side.Inward(0.14);      // and the length below which it is narrow
    int nFlank = std::max(side.Along(0.008), 1);

    // So many positions from one end.
    int FromEnd(int n, bool bFar) const { return bFar ? nLength - 1 - n : n; }
    void TakeWork() const { std::copy_n(pnWork, nLength, pnDepth); }
};

// Calls handle(first, last) for every run of positions that pass the test.
template <class Test, class Handle> void ForRuns(int nLength, Test passes, Handle handle)
{
    for (int i = 0; i < nLength; ++i) {
        const int nFirst = i;
        while (i < nLength && passes(i))
            ++i;
        if (i > nFirst)
            handle(nFirst, i - 1);
    }
}

int Least(const int *pnFirst, const int *pnLast)
{
    return *std::min_element(pnFirst, pnLast + 1);
}

int Mean(const int *pnFirst, int nCount)
{
    return RoundedMean<std::int64_t>(std::accumulate(pnFirst, pnFirst + nCount, std::int64_t(0)), nCount);
}

// The corners belong to the left and the right side, which may reach deeper there.
void SetLimits(const Profiles &p)
{
    for (int i = 0; i < p.nLength; ++i) {
        int nMore = 0;
        if (!p.side.bTopOrBottom && i < p.nEndZone)
            nMore = p.nOverdepth - i;
        else if (!p.side.bTopOrBottom && i >= p.nLength - p.nEndZone)
            nMore = p.nOverdepth - (p.nLength - i);
        p.pnLimit[i] = std::min(p.nLimit + std::max(nMore, 0), p.side.view.nDepth);
    }
}

// At the ends of the top and the bottom side the measured depth is that of the left or right border, seen lengthwise.
// Such a peak is cut down to the depth at its foot.
void FlattenCorner(const Profiles &p, bool bFar, int nReach)
{
    const auto depth = [&](int n) -> int & { return p.pnDepth[p.FromEnd(n, bFar)]; };
    if (depth(0) <= p.nLimit)
        return;
    int nFoot = 0;
    while (nFoot + 1 < nReach && depth(nFoot + 1) <= depth(nFoot))
        ++nFoot;
    for (int n = 0; n < nFoot; ++n)
        depth(n) = depth(nFoot);
}

void BeginWork(const Profiles &p)
{
    std::fill_n(p.pnDepth - p.nGuard, p.nGuard, p.pnDepth[0]);
    std::fill_n(p.pnDepth + p.nLength, p.nGuard, p.pnDepth[p.nLength - 1]);
    std::copy_n(p.pnDepth - p.nGuard, p.nLength + 2 * p.nGuard, p.pnWork - p.nGuard);
}

// A slanted sheet or a missing corner leaves a dark wedge at the end of a side. It is noted here, and painted even if
// the later steps remove it from the profile.
void FollowWedge(const Profiles &p, bool bFar)
{
    const auto wedge = [&](int n) -> int & { return p.pnWedge[p.FromEnd(n, bFar)]; };
    const auto depth = [&](int n) { return p.pnDepth[p.FromEnd(n, bFar)]; };
    if (depth(0) <= 0)
        return;
    wedge(0) = depth(0);
    int n = 1;
    for (; n < p.nLength && wedge(n - 1) > 0; ++n) {
        if (depth(n) <= wedge(n - 1))
            wedge(n) = depth(n);
        else if (depth(n) <= wedge(n - 1) + p.side.Inward(0.04))
            wedge(n) = p.side.strokes[p.FromEnd(n - 1, bFar)].nOutside;
    }
    if (n < p.nLength && p.side.bTopOrBottom)
        for (int m = 0; m < n - 2; ++m)
            wedge(m) = wedge(n - 2);
}

void Cut(const Profiles &p, int nFirst, int nLast, int nDepth)
{
    std::fill(p.pnWork + nFirst, p.pnWork + nLast + 1, nDepth);
    std::fill(p.pnCut + nFirst, p.pnCut + nLast + 1, 1);
}

void CutSpikes(const Profiles &p)
{
    const int nReach = p.side.Along(0.04) - 1, nNoise = p.side.Inward(0.01);
    const auto standsOut = [&](int i) {
        const int *pnDepth = p.pnDepth + i;
        const int nBefore = Least(pnDepth - nReach, pnDepth), nAfter = Least(pnDepth, pnDepth + nReach);
        return std::max(nBefore, nAfter) + nNoise < *pnDepth && *pnDepth - (nBefore + nAfter) / 2 >= p.nOutstanding;
    };
    ForRuns(p.nLength, standsOut, [&](int nFirst, int nLast) {
        if (nLast - nFirst + 1 >= p.nNarrow)
            Cut(p, nFirst, nLast, Least(p.pnDepth + nFirst - p.nFlank + 1, p.pnDepth + nLast + p.nFlank));
    });
    p.TakeWork();
}

// A narrow bump is bridged. A wide one that goes far too deep is part of the document.
void RemoveBump(const Profiles &p, int nFirst, int nLast)
{
    const int *pnDepth = p.pnDepth;
    const int nLength = nLast - nFirst + 1, nFlank = p.nFlank;
    if (nLength >= p.nNarrow) {
        if (nLength <= 2 * nFlank ||
            Least(pnDepth + nFirst + nFlank, pnDepth + nLast - nFlank) >= p.nLimit + p.nOverdepth + p.nOutstanding)
            Cut(p, nFirst, nLast, 0);
        return;
    }
    const int nBeside = p.side.Inward(0.03);
    const int nAround = std::max(Mean(pnDepth + nFirst - nBeside, nBeside), Mean(pnDepth + nLast + 1, nBeside));
    if (Mean(pnDepth + nFirst, nLength) - nAround < p.nOutstanding)
        return;
    const int nFrom = pnDepth[nFirst - nFlank], nTo = pnDepth[nLast + nFlank];
    for (int i = nFirst - nFlank + 1; i < nLast + nFlank; ++i)
        p.pnWork[i] = nFrom + int(std::int64_t(i - nFirst + 1) * (nTo - nFrom) / (nLength + 1));
}

void RemoveBumps(const Profiles &p)
{
    const int *pnDepth = p.pnDepth;
    const auto isAbove = [&](int i, int nOther) { return pnDepth[i] - pnDepth[nOther] >= p.nOutstanding; };
    for (int i = 0; i < p.nLength; ++i) {
        if (!isAbove(i, i - p.nFlank))
            continue;
        const int nFirst = i;
        while (i < p.nLength && pnDepth[i] >= p.nOutstanding && !isAbove(i, i + p.nFlank))
            ++i;
        if (nFirst >= p.nEndZone && i < p.nLength - p.nEndZone && isAbove(i, i + p.nFlank))
            RemoveBump(p, nFirst, i);
    }
    p.TakeWork();
}

void CapDepths(const Profiles &p)
{
    for (int i = 0; i < p.nLength; ++i)
        p.pnDepth[i] = p.pnWork[i] = std::min(p.pnWork[i], p.pnLimit[i] + p.nOverdepth);
}

// Smooths towards the greater depth: a little paper that is painted over does not show, but a dark speck that is left
// does.
void Smooth(const Profiles &p)
{
    const int nReach = p.side.Along(0.02);
    for (int i = 0; i < p.nLength; ++i) {
        if (p.pnCut[i] || p.pnDepth[i] <= 0)
            continue;
        const auto nCount = int(std::count(p.pnCut + i - nReach, p.pnCut + i + nReach + 1, 0));
        std::int64_t llSum = 0;
        int nDeepestAhead = 0;
        for (int j = i - nReach, n = 0; j <= i + nReach; ++j) {
            if (p.pnCut[j])
                continue;
            llSum += p.pnDepth[j];
            if (n++ >= nCount / 2)
                nDeepestAhead = std::max(nDeepestAhead, p.pnDepth[j]);
        }
        if (const int nSmooth = std::max(RoundedMean<std::int64_t>(llSum, nCount), nDeepestAhead); nSmooth > 0)
            p.pnWork[i] = nSmooth;
    }
}

// Whether a strip of paper lies close behind the dark, in half of the places at least. On a dark band with light print
// the letters look like such a strip, but they are not so many.
bool HasPaperBehind(const Profiles &p, int nFirst, int nLast)
{
    const int nStrip = p.side.Inward(0.04);
    int nPlaces = 0;
    for (int i = nFirst; i <= nLast; ++i) {
        const int nEnd = std::min(p.pnWork[i] + p.nOverdepth, p.side.view.nDepth);
        int nLight = 0;
        for (int k = p.pnWork[i]; k < nEnd && nLight < nStrip; ++k)
            nLight = LevelAt(p.side.view, i, k) < p.side.nThreshold ? 0 : nLight + 1;
        nPlaces += nLight == nStrip;
    }
    return 2 * nPlaces >= nLast - nFirst + 1;
}

// Whether a long deep run is the document's own: a photo, or a dark band. A border ends in paper or, where a corner is
// missing, runs out as a wedge.
bool IsDocument(const Profiles &p, int nFirst, int nLast)
{
    const bool bWedge = p.pnWedge[nFirst - 1] > 0 || p.pnWedge[nLast + 1] > 0;
    const bool bCorner = bWedge && nLast - nFirst + 1 < p.side.nDpiAlong;
    return !bCorner && !HasPaperBehind(p, nFirst, nLast);
}

// Short ones are bridged. Long ones stay, unless they are the document.
void SettleDeepRuns(const Profiles &p)
{
    int *pnWork = p.pnWork;
    const auto isTooDeep = [&](int i) { return pnWork[i] > p.pnLimit[i]; };
    ForRuns(p.nLength, isTooDeep, [&](int nFirst, int nLast) {
        const int nCount = nLast - nFirst + 1;
        if (nCount >= p.side.Along(0.6)) {
            if (IsDocument(p, nFirst, nLast))
                for (int *pnProfile : {p.pnDepth, p.pnWork, p.pnWedge})
                    std::fill(pnProfile + nFirst, pnProfile + nLast + 1, 0);
            return;
        }
        const int nFrom = pnWork[nFirst - 1];
        const std::int64_t llRise = pnWork[nLast + 1] - nFrom;
        for (int i = nFirst; i <= nLast; ++i) {
            const int nBridge = nFrom + RoundedMean<std::int64_t>((i - nFirst + 1) * llRise, nCount);
            pnWork[i] = std::min(nLast == p.nLength - 1 ? pnWork[i - 1] : nBridge, p.pnLimit[i]);
        }
    });
}

void DropShortPieces(const Profiles &p)
{
    const auto isBorder = [&](int i) { return p.pnWork[i] > 0 && p.pnWork[i] <= p.pnLimit[i]; };
    ForRuns(p.nLength, isBorder, [&](int nFirst, int nLast) {
        if (nFirst > 0 && nLast < p.nLength - 1 && nLast - nFirst + 1 < p.side.nDpiAlong)
            std::fill(p.pnWork + nFirst, p.pnWork + nLast + 1, 0);
    });
}

void MeasureAndClean(const Profiles &p, int nLimitAlong)
{
    const SideErosion &side = p.side;
    ForRows(p.nLength, [&](int i) { p.pnDepth[i] = MeasureDarkDepth(side, i, p.pnLimit[i]); });
    if (side.bTopOrBottom)
        for (const bool bFar : {false, true})
            FlattenCorner(p, bFar, std::min(p.nEndZone, nLimitAlong));
    BeginWork(p);
    for (const bool bFar : {false, true})
        FollowWedge(p, bFar);
    if (side.bStrong) // a tear has every shape
        return CapDepths(p);
    CutSpikes(p);
    RemoveBumps(p);
    CapDepths(p);
    Smooth(p);
    SettleDeepRuns(p);
    DropShortPieces(p);
}

int FinalDepth(const Profiles &p, int i)
{
    int nDepth = p.pnCut[i] ? p.pnDepth[i] : p.pnWork[i];
    if (p.pnWedge[i] > 0)
        nDepth = std::max(p.pnWedge[i] + 1, p.pnWork[i]);
    else if (p.pnWork[i] > p.pnLimit[i] + p.nOverdepth)
        nDepth = 0;
    if (const int nOutside = p.side.strokes[i].nOutside; nOutside > 0)
        nDepth = std::max(nDepth, nOutside + 1);
    return p.side.bUnlimited ? nDepth + p.side.Inward(0.01) : nDepth;
}
} // namespace

bool FindBorderDepths(SideErosion &side)
{
    const int nLength = side.view.nLength, nRoom = side.view.nDepth - side.Inward(0.06) - side.Inward(0.12);
    const double dDeepest =
        side.bUnlimited ? double(side.view.nDepth) / side.nDpiInward : std::clamp(side.dDeepest, 0.02, 0.5);
    const int nLimit = side.bUnlimited ? nRoom : side.Inward(dDeepest);

    const int nGuard = std::max(side.Along(0.04), side.Inward(0.03)) + 1, nSize = nLength + 2 * nGuard;
    const Buffer<int> block = MakeBufferRetry<int>(std::uint64_t(Profiles::COUNT) * nSize, ZERO_FILLED);
    if (!block)
        return false;
    const auto profile = [&](int n) { return &block[std::size_t(n) * nSize + nGuard]; };
    const Profiles p{side, nLength, nGuard, profile(0), profile(1), profile(2), profile(3), profile(4), nLimit};

    SetLimits(p);
    if (side.bSeekBorder)
        MeasureAndClean(p, side.Along(dDeepest));
    for (int i = 0; i < nLength; ++i)
        side.strokes[i].nBorder = FinalDepth(p, i);
    return true;
}
} // namespace crop
