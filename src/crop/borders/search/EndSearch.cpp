// The search for the top and the bottom border. A line with the page's slant moves inwards row by row, and is
// identified by its row in the middle column. It stops at a sharp edge, where a few lines in a row have many marks, or
// at a faint one, where a deep band of lines has some. The marks along that line then give the border's point, its
// shadow and its corners. Where neither is found, the border stays at the first guess.
#include "crop/borders/search/Corners.h"

namespace crop
{
namespace
{

constexpr double CENTRAL_BONUS = 0.4; // at the top, marks in the middle inch count so much more

struct EndScan {
    CDCBorder end;
    int nOutwards; // in y
    ConstPage edges;
    const int *pnFrame;
    LineShift shift;
    int nFirstLine = 0, nLines = 0;
    int yFirst = 0; // rows above it do not count
    int xCentralFirst = 0, xCentralEnd = 0;
    int nCenterHalf = 0;

    int Middle() const { return edges.nWidth / 2; }
    int Row(int nLine, int x) const { return nLine + shift(x - Middle()); }
    bool Holds(int y) const { return y >= yFirst && y < edges.nHeight; }
    bool Skips(int x) const { return x >= Middle() - nCenterHalf && x < Middle() + nCenterHalf; }
    int CellsToRim(int y) const { return end == CDC_TOP ? y + 1 : edges.nHeight - y; }
};

EndScan ScanOf(const BorderSearch &search, CDCBorder end, const EndLimits &limits)
{
    const CDCInfo &info = search.info;
    const int nInch = info.SampleResolution, nHeight = info.SampleHeight, nShortest = ShortestSide(info);
    const bool bTrustGuess = info.nDocPos_Bottom - info.nDocPos_Top > 4 * nInch;
    EndScan scan = {end, end == CDC_TOP ? -1 : 1, info.Edges(), search.frame.pnCounts[end],
                    LineShift(search.slant.dSlope)};
    scan.nCenterHalf = limits.nCenterHalf;
    if (end == CDC_TOP) {
        const int nEndLine = (bTrustGuess ? std::min(info.nDocPos_Bottom, nHeight) : nHeight) - nShortest;
        scan.nFirstLine = -limits.nTopReach;
        scan.nLines = (nEndLine < nShortest ? nHeight - 1 : nEndLine) - scan.nFirstLine;
        scan.xCentralFirst = std::max((info.SampleWidth - nInch) / 2, 0);
        scan.xCentralEnd = scan.xCentralFirst + nInch;
    } else {
        const int nEndLine = (bTrustGuess ? std::max(info.nDocPos_Top, 0) : 0) + nShortest;
        scan.yFirst = nHeight - nShortest < nEndLine ? 1 : nEndLine;
        scan.nFirstLine = tr((search.SzEOPGap + GAP_MARGIN) * nInch) + nHeight;
        scan.nLines = scan.nFirstLine - scan.yFirst;
    }
    return scan;
}

// The row of the first mark in the window of this cell, which lies outwards (1) or inwards (-1) of it.
std::optional<int> MarkInWindow(const EndScan &scan, int x, int y, int nOutwards, const EndLimits &limits)
{
    const int nCells = std::min(limits.nWindow, scan.CellsToRim(y));
    for (int i = 0; i < nCells; ++i) {
        const int nRow = y + i * nOutwards * scan.nOutwards;
        if ((nOutwards > 0 || scan.Holds(nRow)) && (scan.edges.Row(nRow)[x] & limits.byEdgeMask))
            return nRow;
    }
    return {};
}

bool HasMarkNear(const EndScan &scan, int nLine, int x, const EndLimits &limits)
{
    const int y = scan.Row(nLine, x);
    return scan.Holds(y) && (MarkInWindow(scan, x, y, 1, limits) || MarkInWindow(scan, x, y, -1, limits));
}

bool WindowReachesRim(const EndScan &scan, int y, int nWindow)
{
    return scan.CellsToRim(y) - std::min(nWindow, scan.CellsToRim(y)) < EDGE_REACH;
}

// Whether the scan begins within the sheet before.
bool HasMarksAtVeryTop(const EndScan &scan, int nLinesAbove, const EndLimits &limits)
{
    HitHistory history(limits.nWindow);
    for (int nLine = -nLinesAbove; nLine < 0; ++nLine) {
        int nHits = 0;
        for (int x = 0; x < scan.edges.nWidth; ++x)
            if (const int y = scan.Row(nLine, x); y >= limits.nWindow && y < scan.edges.nHeight)
                nHits += (scan.edges.Row(y)[x] & limits.byEdgeMask) != 0;
        history.Push(nHits);
        if (history.SumOfNewest(limits.nWindow) > limits.nCornerRun)
            return true;
    }
    return false;
}

struct LineCount {
    int nHits = 0, nCentralHits = 0;
    int nAtRim = 0; // marks credited from FrameProfiles, where the document leaves the scan
};

LineCount CountLine(const EndScan &scan, int nLine, const EndLimits &limits)
{
    LineCount count;
    for (int x = 0; x < scan.edges.nWidth; ++x) {
        const int y = scan.Row(nLine, x);
        if (!scan.Holds(y) || scan.Skips(x))
            continue;
        if (scan.edges.Row(y)[x] & limits.byEdgeMask) {
            ++count.nHits;
            count.nCentralHits += x >= scan.xCentralFirst && x < scan.xCentralEnd;
        }
        if (scan.pnFrame[x] > 0 && WindowReachesRim(scan, y, limits.nWindow) && MarkInWindow(scan, x, y, 1, limits))
            count.nAtRim += scan.pnFrame[x];
    }
    return count;
}

// How many lines back a faint band began, the newest line being 1. It begins with its first line that is not empty or,
// if all are, with the line that has the most marks.
int StartOfBand(const HitHistory &history, int nNewestHits, const EndLimits &limits)
{
    for (int nBack = history.Lines() - 1; nBack > 0; --nBack)
        if (history[nBack] > limits.nCornerRun)
            return nBack + 1;
    int nFullest = std::min(limits.nBandDepth, history.Lines()) - 1;
    for (int nBack = nFullest - 1; nBack > 0; --nBack)
        if (history[nBack] > history[nFullest])
            nFullest = nBack;
    return nNewestHits > history[nFullest] ? 1 : nFullest + 1;
}

struct FoundLine {
    int nLine;
    int nBandStart; // 0 for a sharp edge
};

std::optional<FoundLine> FindLine(const EndScan &scan, bool bWaiting, const EndLimits &limits)
{
    const LineShift bonus(CENTRAL_BONUS);
    HitHistory history(2 * limits.nBandDepth);
    int nInBand = 0;
    for (int i = 0; i < scan.nLines; ++i) {
        const int nLine = scan.nFirstLine - i * scan.nOutwards;
        const LineCount count = CountLine(scan, nLine, limits);
        nInBand += count.nHits - history.Push(count.nHits + bonus(count.nCentralHits));
        const int nInWindow = count.nAtRim + history.SumOfNewest(limits.nWindow);
        if (bWaiting) {
            bWaiting = nInWindow > limits.nCornerRun;
            if (!bWaiting) {
                history.Clear();
                nInBand = 0;
            }
        } else if (nInWindow > limits.nHitLimit) {
            return FoundLine{nLine, 0};
        } else if (nInBand > limits.nBandLimit) {
            return FoundLine{nLine, StartOfBand(history, count.nHits, limits)};
        }
    }
    return {};
}

// What lies along the line that was found.
struct LineMarks {
    std::span<SamplePoint> cells; // those of the line that have a mark in their window
    int nBeyondLine;              // where the document leaves the scan, its border lies so much further out
    CornerRuns runs;
};

LineMarks MarksAlong(const EndScan &scan, int nLine, const EndLimits &limits, SamplePoint *pCells)
{
    LineMarks marks = {{}, 0, CornerRuns(limits.corners.nCornerCount)};
    std::size_t unCount = 0;
    for (int x = 0; x < scan.edges.nWidth; ++x) {
        const int y = scan.Row(nLine, x);
        if (!scan.Holds(y) || scan.Skips(x))
            continue;
        if (const std::optional<int> outside = MarkInWindow(scan, x, y, 1, limits)) {
            pCells[unCount++] = {x, y};
            marks.runs.Marked({x, *outside});
            if (WindowReachesRim(scan, y, limits.nWindow))
                marks.nBeyondLine = std::min(limits.nWindow, scan.CellsToRim(y)) - 1;
        } else if (const std::optional<int> inside = MarkInWindow(scan, x, y, -1, limits)) {
            marks.runs.Marked({x, *inside}, false);
        } else {
            // The document may have ended in the skipped middle. A corner behind that would move the side out onto the
            // backing, and one before it would cut the paper.
            int xCorner = x;
            while (scan.Skips(xCorner - 1) && !HasMarkNear(scan, nLine, xCorner - 1, limits))
                --xCorner;
            marks.runs.Unmarked({xCorner, scan.Row(nLine, xCorner)});
        }
    }
    marks.cells = {pCells, unCount};
    return marks;
}

// The column of the border's point: that of the median marked cell or, at the top, of the marked cell nearest the
// middle of the map.
int ColumnOfPoint(const EndScan &scan, std::span<const SamplePoint> cells)
{
    if (cells.empty())
        return scan.Middle();
    int x = cells[cells.size() / 2].x;
    if (scan.end == CDC_TOP)
        for (const SamplePoint &cell : cells)
            if (std::abs(cell.x - scan.Middle()) < std::abs(x - scan.Middle()))
                x = cell.x;
    return x;
}

bool SearchLine(BorderSearch &search, const EndScan &scan, const EndLimits &limits, SamplePoint *pCells)
{
    CDCInfo &info = search.info;
    const bool bTop = scan.end == CDC_TOP;
    const bool bWaiting = bTop && limits.nDoWaitTopClear && HasMarksAtVeryTop(scan, ShortestSide(info), limits);
    const std::optional<FoundLine> found = FindLine(scan, bWaiting, limits);
    if (!found)
        return false;

    const LineMarks marks = MarksAlong(scan, found->nLine, limits, pCells);
    const int x = ColumnOfPoint(scan, marks.cells);
    const int y = found->nLine - tr((scan.Middle() - x) * search.slant.dSlope - 0.5) +
                  (marks.nBeyondLine + found->nBandStart) * scan.nOutwards;
    info.nBorderPos[scan.end] = {x, bTop ? std::max(y, 0) : std::min(y, info.SampleHeight - 1)};
    if (!bTop && AreTooClose(info, CDC_TOP, CDC_BOTTOM))
        return false;
    if (found->nBandStart == 0 && !limits.nDoKeepShadow)
        search.nSideShadow[scan.end] = cdcDetectShadowTB(info.Luminance(), scan.end, marks.cells, limits.shadow);
    if (limits.nDoCropCorners)
        MoveSidesToCorners(search, scan.end, marks.runs, limits);
    return true;
}

int SearchEnd(BorderSearch &search, CDCBorder end, const EndLimits &limits, const LogPlace &place)
{
    LogScope scope(LOG_VALUES, place, MESSAGES);
    CDCInfo &info = search.info;
    const Buffer<SamplePoint> cells = MakeBufferRetry<SamplePoint>(info.SampleWidth);
    if (!cells)
        return scope.Out(cdcNoMemory(place, info.SampleWidth * sizeof(SamplePoint)));

    search.nSideShadow[end] = 0;
    search.nSideFound[end] = SearchLine(search, ScanOf(search, end, limits), limits, cells.get());
    if (!search.nSideFound[end]) {
        info.nBorderPos[end] = GuessedPoint(info, end);
        if (end == CDC_TOP && info.nHasJunction) // what lies above is the sheet before
            info.nBorderPos[end].y = std::max(info.nDocPos_Top, info.nJunctionRow);
    }
    return scope.Out(MSG_SUCCESS);
}

} // namespace

int cdcCroppingTop(BorderSearch &search, const EndLimits &limits)
{
    return SearchEnd(search, CDC_TOP, limits, LOG_HERE);
}

int cdcCroppingBottom(BorderSearch &search, const EndLimits &limits)
{
    return SearchEnd(search, CDC_BOTTOM, limits, LOG_HERE);
}
} // namespace crop
