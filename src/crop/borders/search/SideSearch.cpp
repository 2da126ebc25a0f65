// The search for the left and the right border. If the rim of the map is densely marked, the document reaches out of
// the scan and the rim is its border. Otherwise a line with the page's slant moves inwards column by column, until the
// last few lines together have enough marks. A line is identified by its column in the row where the document reaches
// furthest out on that side. The first dense line wins, so a vertical streak on the backing can pass for a side. Where
// none is found, the border stays at the first guess.
#include "crop/borders/search/Corners.h"

namespace crop
{
namespace
{

constexpr double STRAIGHT = 0.1f;   // degrees
constexpr double TOUCH_RATIO = 0.6; // of the cells at the rim

struct SideScan {
    CDCBorder side;
    int nOutwards; // in x
    ConstPage edges;
    const int *pnFrame;
    LineShift shift;
    int yReference = 0;
    int yFirst = 0, yEnd = 0; // the rows that count
    int xFirst = 0, xEnd = 0; // and the columns

    int Column(int nLine, int y) const { return nLine - shift(y - yReference); }
    // The cells from this column to the rim. On the left the outermost column is none of them.
    int CellsToRim(int x) const { return side == CDC_LEFT ? x : edges.nWidth - x; }
    bool Holds(int x) const { return x >= xFirst && x < xEnd && CellsToRim(x) >= 1; }
};

SideScan ScanOf(const BorderSearch &search, CDCBorder side)
{
    const CDCInfo &info = search.info;
    const bool bLeft = side == CDC_LEFT;
    SideScan scan = {side, bLeft ? -1 : 1, info.Edges(), search.frame.pnCounts[side], LineShift(search.slant.dSlope)};
    const int nGapRows = tr(info.SampleResolution * (search.SzEOPGap + GAP_MARGIN)); // may show the next sheet
    const bool bWidestAtBottom = bLeft ? search.slant.dAngle > 0 : search.slant.dAngle < 0;
    scan.yReference =
        std::min(bWidestAtBottom ? info.nDocPos_Bottom + nGapRows : info.nDocPos_Top, info.SampleHeight - 1);
    scan.yFirst = std::max(bWidestAtBottom ? info.nDocPos_Top : scan.yReference, 0);
    scan.yEnd = std::max(info.SampleHeight - nGapRows, 0);
    if (bWidestAtBottom)
        scan.yEnd = std::min(scan.yEnd, scan.yReference + 1);
    scan.xFirst = bLeft ? 0 : std::max(info.nDocPos_Left, 0);
    scan.xEnd = bLeft ? std::min(info.nDocPos_Right, info.SampleWidth) : info.SampleWidth;
    return scan;
}

// Counts the marks among nCells cells from this one outwards.
int CountMarks(const SideScan &scan, int x, int y, int nCells, std::uint8_t byMask)
{
    int nMarks = 0;
    for (int i = 0; i < nCells; ++i)
        nMarks += (scan.edges.Row(y)[x + i * scan.nOutwards] & byMask) != 0;
    return nMarks;
}

int MarksInWindow(const SideScan &scan, int x, int y, int nWindow, std::uint8_t byMask)
{
    return CountMarks(scan, x, y, std::min(nWindow, scan.CellsToRim(x)), byMask);
}

// Where the document runs into the rim of the map: the point of the rim that is nearest its corner.
std::optional<SamplePoint> TouchedPoint(const SideScan &scan, double dAngle, const SideLimits &limits,
                                        SamplePoint *pCells)
{
    const int xRim = scan.side == CDC_LEFT ? 0 : scan.edges.nWidth - 1;
    const int nBand = std::min(limits.nBand, scan.edges.nWidth);
    int nMarks = 0, nRows = 0;
    for (int y = scan.yFirst; y < scan.yEnd; ++y)
        if (const int nInRow = CountMarks(scan, xRim - (nBand - 1) * scan.nOutwards, y, nBand, limits.byEdgeMask)) {
            nMarks += nInRow;
            pCells[nRows++] = {xRim, y};
        }
    if (nMarks <= std::max(tr((scan.yEnd - scan.yFirst) * TOUCH_RATIO * nBand), limits.nTouchMin))
        return {};
    if (std::abs(dAngle) < STRAIGHT)
        return pCells[nRows / 2];

    const bool bFromBottom = (dAngle > 0) == (scan.side == CDC_LEFT);
    for (int i = 0; i < scan.edges.nHeight; ++i)
        if (const int y = bFromBottom ? scan.edges.nHeight - 1 - i : i; scan.pnFrame[y] > 0)
            return SamplePoint{xRim, y};
    return pCells[bFromBottom ? 3 * nRows / 4 : nRows / 4];
}

struct LineCount {
    int nHits = 0;       // marks on the line itself
    int nOthers = 0;     // of the second mask, and those credited from FrameProfiles
    int nBeyondLine = 0; // where the rim counts, the border lies so much further out
};

LineCount CountLine(const SideScan &scan, int nLine, const SideLimits &limits)
{
    LineCount count;
    int nSecond = 0;
    for (int y = scan.yFirst; y < scan.yEnd; ++y) {
        const int x = scan.Column(nLine, y);
        if (!scan.Holds(x))
            continue;
        count.nHits += (scan.edges.Row(y)[x] & limits.byEdgeMask) != 0;
        if (limits.byEdgeMask2)
            nSecond += MarksInWindow(scan, x, y, limits.nWindow, limits.byEdgeMask2);
        if (scan.pnFrame[y] <= 0)
            continue;
        const int xLast = x + (limits.nWindow - 1) * scan.nOutwards;
        const bool bAtRim = scan.side == CDC_LEFT ? xLast < EDGE_REACH : xLast >= scan.edges.nWidth - EDGE_REACH;
        if (bAtRim && MarksInWindow(scan, x, y, limits.nWindow, limits.byEdgeMask)) {
            count.nOthers += scan.pnFrame[y];
            count.nBeyondLine = std::min(limits.nWindow, scan.CellsToRim(x)) - 1;
        }
    }
    count.nOthers += nSecond * 3 >> 2;
    return count;
}

struct FoundLine {
    int nLine, nBeyondLine;
};

std::optional<FoundLine> FindLine(const SideScan &scan, const SideLimits &limits)
{
    HitHistory history(limits.nWindow);
    for (int i = 0; i < scan.xEnd - scan.xFirst; ++i) {
        const int nLine = scan.side == CDC_LEFT ? scan.xFirst + i : scan.xEnd - 1 - i;
        const LineCount count = CountLine(scan, nLine, limits);
        history.Push(count.nHits);
        if (history.SumOfNewest(limits.nWindow) + count.nOthers > limits.nHitLimit)
            return FoundLine{nLine, count.nBeyondLine};
    }
    return {};
}

// The cells of the line that have a mark in their window.
std::span<SamplePoint> MarkedCells(const SideScan &scan, int nLine, int nWindow, std::uint8_t byMask,
                                   SamplePoint *pCells)
{
    std::size_t unCount = 0;
    for (int y = scan.yFirst; y < scan.yEnd; ++y)
        if (const int x = scan.Column(nLine, y); scan.Holds(x) && MarksInWindow(scan, x, y, nWindow, byMask))
            pCells[unCount++] = {x, y};
    return {pCells, unCount};
}

bool SearchLine(BorderSearch &search, const SideScan &scan, const SideLimits &limits, SamplePoint *pCells)
{
    const std::optional<FoundLine> found = FindLine(scan, limits);
    if (!found)
        return false;
    std::span<SamplePoint> cells = MarkedCells(scan, found->nLine, limits.nWindow, limits.byEdgeMask, pCells);
    if (cells.empty())
        cells = MarkedCells(scan, found->nLine, limits.nWindow, limits.byEdgeMask2, pCells);
    if (!limits.nDoKeepShadow)
        search.nSideShadow[scan.side] = cdcDetectShadowLR(search.info.Luminance(), scan.side, cells, limits.shadow);

    const int y = cells.empty() ? scan.edges.nHeight / 2 : cells[cells.size() / 2].y;
    const int x =
        found->nLine + tr((scan.yReference - y) * search.slant.dSlope - 0.5) + found->nBeyondLine * scan.nOutwards;
    search.info.nBorderPos[scan.side] = {scan.side == CDC_LEFT ? std::max(x, 0) : std::min(x, scan.edges.nWidth - 1),
                                         y};
    return scan.side == CDC_LEFT || !AreTooClose(search.info, CDC_LEFT, CDC_RIGHT);
}

int SearchSide(BorderSearch &search, CDCBorder side, const SideLimits &limits, const LogPlace &place)
{
    LogScope scope(LOG_VALUES, place, MESSAGES);
    const SideScan scan = ScanOf(search, side);
    const Buffer<SamplePoint> cells = MakeBufferRetry<SamplePoint>(scan.edges.nHeight);
    if (!cells)
        return scope.Out(cdcNoMemory(place, scan.edges.nHeight * sizeof(SamplePoint)));

    search.nSideShadow[side] = 0;
    search.nSideFound[side] = true;
    if (const std::optional<SamplePoint> touched = TouchedPoint(scan, search.slant.dAngle, limits, cells.get())) {
        search.info.nBorderPos[side] = *touched;
    } else if (!SearchLine(search, scan, limits, cells.get())) {
        search.info.nBorderPos[side] = GuessedPoint(search.info, side);
        search.nSideFound[side] = false;
        search.nSideShadow[side] = 0;
    }
    return scope.Out(MSG_SUCCESS);
}

} // namespace

int cdcCroppingLeft(BorderSearch &search, const SideLimits &limits)
{
    return SearchSide(search, CDC_LEFT, limits, LOG_HERE);
}

int cdcCroppingRight(BorderSearch &search, const SideLimits &limits)
{
    return SearchSide(search, CDC_RIGHT, limits, LOG_HERE);
}
} // namespace crop
