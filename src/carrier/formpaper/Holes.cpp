// Sprocket holes. In each row of a margin a hole is a run of pixels, a little inside the paper's edge, that look like
// the backing beside the paper; in the column of those marks it is a run of rows. The holes are then counted off. One
// that is torn open or covered, other than the first, makes the count fail, and the other margin has to do.
#include "base/Threads.h"
#include "carrier/formpaper/Detection.h"

#include <array>

namespace formpaper
{
namespace
{
// One row of a margin, counted from the outside. Beyond its end the last pixel repeats.
template <int COLORS> struct MarginRow {
    using Levels = std::array<int, 1 + COLORS>; // luminance, and of a colour pixel its three colours

    MarginRow(const Area &area, const HoleScan &scan, int y)
        : pLum(area.lum.Row(y)), pColors(area.Colors(0, y)), nPixelBytes(area.pixels.PixelBytes()), xStart(scan.xStart),
          xLast(area.lum.nWidth - 1), nDirection(scan.nDirection)
    {
    }

    Levels operator[](int i) const
    {
        const int x = std::clamp(xStart + i * nDirection, 0, xLast);
        Levels levels = {pLum[x]};
        for (int nColor = 0; nColor < COLORS; ++nColor)
            levels[1 + nColor] = pColors[x * nPixelBytes + nColor];
        return levels;
    }

    const std::uint8_t *pLum, *pColors;
    int nPixelBytes, xStart, xLast, nDirection;
};

template <class Test> int LongestRun(Span pixels, const HoleScan &scan, Test isHoleLike)
{
    int nLongest = 0, nRun = 0, nGap = 0;
    const auto endRun = [&] {
        if (nRun >= scan.runs.nBegin && nRun < scan.runs.nEnd)
            nLongest = std::max(nLongest, nRun);
        nRun = nGap = 0;
    };
    for (int i = pixels.nBegin; i < pixels.nEnd; ++i)
        if (isHoleLike(i))
            nRun += std::exchange(nGap, 0) + 1;
        else if (nRun > 0 && ++nGap >= 2 * scan.nGap)
            endRun();
    endRun();
    return nLongest;
}

template <int COLORS> int HoleOfRow(const Area &area, const HoleScan &scan, int y)
{
    const MarginRow<COLORS> row(area, scan, y);
    typename MarginRow<COLORS>::Levels local = {};
    int nBeside = 0;
    for (; nBeside < scan.nWidth && !scan.backing.IsPaper(row[nBeside][0]); ++nBeside)
        std::ranges::transform(local, row[nBeside], local.begin(), std::plus());
    for (int &nLevel : local) {
        const bool bSeen = nBeside >= std::max(scan.nLeastBacking, 1);
        nLevel = std::clamp((bSeen ? (nLevel + nBeside / 2) / nBeside : scan.backing.nLum) + scan.nOffset, 0, 255);
    }

    const int nEdge = nBeside < scan.nWidth ? nBeside : 0, nUsual = scan.backing.nLum + scan.nOffset;
    return LongestRun({nEdge + scan.holes.nBegin, nEdge + scan.holes.nEnd}, scan, [&](int i) {
        const auto levels = row[i];
        bool bAlike = std::min(std::abs(levels[0] - nUsual), std::abs(levels[0] - local[0])) < scan.nTolerance;
        for (int nColor = 1; nColor <= COLORS; ++nColor)
            bAlike = bAlike && std::abs(levels[nColor] - local[nColor]) < scan.nChannelTolerance;
        return bAlike;
    });
}

int Largest(const int *pFrom, int nCount)
{
    return nCount > 0 ? *std::max_element(pFrom, pFrom + nCount) : 0;
}

// The next run of marks from nRow on that has the length of a hole.
std::optional<Span> NextHole(ConstProfile marks, int nRow, Span lengths)
{
    const int nRows = int(marks.size());
    while (nRow < nRows) {
        Span run = {nRow, nRow};
        while (run.nEnd < nRows && marks[run.nEnd] > 0)
            ++run.nEnd;
        if (run.Length() >= lengths.nBegin && run.Length() < lengths.nEnd)
            return run;
        nRow = run.nEnd + 1;
    }
    return std::nullopt;
}

int CenterOf(Span hole)
{
    return (hole.nBegin + hole.nEnd + 1) / 2;
}
} // namespace

bool cfpHolesHistogram(const Area &area, const HoleScan &scan, Profile marks)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    const int nRows = area.lum.nHeight, nRadius = scan.nSmoothing;
    const Buffer<int> widths = MakeBufferRetry<int>(nRows);
    if (!widths)
        return OutWith(scope, LackOfMemory(LOG_HERE, nRows * sizeof(int)));
    const auto pfnHoleOfRow = area.pixels.IsColor() ? HoleOfRow<3> : HoleOfRow<0>;
    ForRows(nRows, [&](int y) { widths[y] = pfnHoleOfRow(area, scan, y); });

    std::ranges::fill(marks, 0);
    for (int y = nRadius; y < nRows - nRadius; ++y) { // a fibre across a hole must not split it
        const int nAbove = Largest(&widths[y - nRadius], nRadius), nBelow = Largest(widths.get() + y + 1, nRadius - 1);
        marks[y] = std::min(nAbove, nBelow) > widths[y] ? (nAbove + nBelow + 1) / 2 : widths[y];
    }
    return true;
}

std::optional<HoleGap> cfpSeekHolePos(ConstProfile marks, const HoleRow &expected)
{
    constexpr int STEPS_FOR_MEAN = 3;
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    const int nShortest = expected.nPitch - expected.nTolerance, nTooLong = expected.nPitch + expected.nTolerance;
    std::optional<Span> hole = NextHole(marks, 0, expected.lengths);
    if (!hole || CenterOf(*hole) >= expected.nPitch + nShortest)
        return std::nullopt;
    const int nSteps = expected.nHoles - (CenterOf(*hole) >= nTooLong);
    for (int n = 1, nMean = 0;; ++n) {
        const Span previous = *hole;
        hole = NextHole(marks, previous.nEnd, expected.lengths);
        if (!hole)
            return std::nullopt;
        const int nStep = CenterOf(*hole) - CenterOf(previous);
        if (nStep < nShortest || nStep >= nTooLong || (n >= STEPS_FOR_MEAN && 2 * std::abs(nStep - nMean) >= nMean))
            return std::nullopt;
        nMean = ((n - 1) * nMean + nStep + n / 2) / n;
        if (n == nSteps)
            return HoleGap{(CenterOf(*hole) + CenterOf(previous)) / 2, (previous.Length() + hole->Length() + 1) / 2};
    }
}
} // namespace formpaper
