// The ends of the top and bottom borders show how wide the document is, also where its sides leave no marks.
#include "crop/borders/search/Corners.h"

namespace crop
{
namespace
{

// One of the four corners: the borders that meet in it.
struct Corner {
    CDCBorder end, side;

    int Outwards() const { return side == CDC_LEFT ? -1 : 1; } // in x
    int Inwards() const { return end == CDC_TOP ? 1 : -1; }    // in y
};

struct Marks {
    ConstPage edges;
    std::uint8_t byMask;

    // Cells off the map count as unmarked, so callers may probe beyond the rim without checking
    // bounds first.
    bool At(int x, int y) const
    {
        return x >= 0 && x < edges.nWidth && y >= 0 && y < edges.nHeight && (edges.Row(y)[x] & byMask);
    }
};

// The row in which the border goes on in this column, if it does.
std::optional<int> BorderRowNear(const Marks &marks, SamplePoint onLine, Corner corner, const CornerLimits &limits)
{
    const auto [x, y] = onLine;
    if (marks.At(x, y))
        return y;
    // A short gap is bridged: a mark up to nCornerGap - 1 columns further out and within one row
    // of the line is enough. The line's own row is returned, not that of the mark, so the line
    // keeps its course.
    for (int nAhead = 1; nAhead < limits.nCornerGap; ++nAhead)
        for (const int dy : {0, 1, -1})
            if (marks.At(x + nAhead * corner.Outwards(), y + dy))
                return y;
    // Further from the line only this column counts, nearer rows before farther ones and the
    // inward one first. Here the row of the mark itself is returned, which shifts the line onto
    // it.
    for (int nRows = 2; nRows < limits.nRowReach; ++nRows)
        for (const int dy : {nRows * corner.Inwards(), -nRows * corner.Inwards()})
            if (marks.At(x, y + dy))
                return y + dy;
    return {};
}

SamplePoint FollowOutward(const BorderSearch &search, Corner corner, SamplePoint point, const EndLimits &limits)
{
    const Marks marks = {search.info.Edges(), limits.byEdgeMask};
    const LineShift shift(search.slant.dSlope);
    const int nWidth = marks.edges.nWidth;
    int nMisses = 0;
    for (int x = point.x + corner.Outwards(); x >= 0 && x < nWidth; x += corner.Outwards()) {
        // Both shifts are taken from the middle column, as in the line search, so their rounding
        // agrees and a point on the found line stays on it.
        const int y = point.y + shift(x - nWidth / 2) - shift(point.x - nWidth / 2);
        if (const std::optional<int> row = BorderRowNear(marks, {x, y}, corner, limits.corners)) {
            // The line is anchored anew at each hit and so can follow a border that drifts from
            // the slant. Only misses in succession add up to nCornerGap.
            point = {x, *row};
            nMisses = 0;
        } else if (++nMisses >= limits.corners.nCornerGap) {
            break;
        }
    }
    // One column beyond the last one that held the border, so x can be -1 or nWidth.
    return {point.x + corner.Outwards(), point.y};
}

// In a row, the column of the left or right border that passes through the point.
int ColumnOfSide(SamplePoint point, int y, const Slant &slant)
{
    return point.x - rd((y - point.y) * slant.dSlope);
}

// Measures the shadow on rows that lead from the corner into the page. With nShadowDistance 10,
// fScaleY 1 and a top corner in row 20 these are rows 30, 32, 34 and so on. One row off the page
// makes the result 0, as does a shadow narrower than nCornerDiffLow.
int ShadowBesideCorner(const BorderSearch &search, Corner corner, SamplePoint point, const CornerLimits &limits)
{
    std::array<SamplePoint, 32> cells;
    const int nRows = std::min(limits.shadow.nShadowRows, int(cells.size()));
    for (int i = 0; i < nRows; ++i) {
        const int y = point.y + corner.Inwards() * (limits.nShadowDistance + i * 2 * rd(search.info.fScaleY));
        if (y < 0 || y >= search.info.SampleHeight)
            return 0;
        cells[i] = {ColumnOfSide(point, y, search.slant), y};
    }
    const int nShadow =
        cdcDetectShadowLR(search.info.Luminance(), corner.side, std::span(cells).first(nRows), limits.shadow, true);
    return nShadow <= -limits.nCornerDiffLow ? nShadow : 0;
}

void MoveSideToCorner(BorderSearch &search, Corner corner, SamplePoint point, const CornerLimits &limits)
{
    SamplePoint &side = search.info.nBorderPos[corner.side];
    const bool bFound = search.nSideFound[corner.side];
    // Compared in the corner's row, and positive if the corner lies further out on either side:
    // with no slant, a left border at 50 and a corner at 44 give (44 - 50) * -1 = 6.
    const int nFurtherOut = (point.x - ColumnOfSide(side, point.y, search.slant)) * corner.Outwards();
    if (bFound && nFurtherOut <= (limits.nDoDetectHorizontal ? rd(limits.nSideMargin * search.slant.dCos) : 0))
        return;
    // The side keeps its row and only slides sideways onto the slanted line through the corner. A
    // side that was merely guessed, with side searches that can't be trusted, takes the corner
    // itself as its point.
    if (bFound || limits.nDoDetectHorizontal)
        side.x = ColumnOfSide(point, side.y, search.slant);
    else
        side = point;
    search.nSideFound[corner.side] = true;

    int &nShadow = search.nSideShadow[corner.side];
    // Shadows are 0 or negative, so a shadow of -4 and a move of 6 are 10 apart.
    const int nOff = std::abs(nShadow - nFurtherOut);
    if (!bFound || nOff >= limits.nCornerDiffMax || (nOff >= limits.nCornerDiffLow && nOff < limits.nCornerDiffHigh)) {
        const bool bMeasure = !limits.nDoKeepSideShadow && limits.nDoDetectHorizontal;
        nShadow = bMeasure ? ShadowBesideCorner(search, corner, point, limits) : 0;
    }
}

} // namespace

SamplePoint GuessedPoint(const CDCInfo &info, CDCBorder border)
{
    const int x = (info.nDocPos_Left + info.nDocPos_Right) / 2, y = (info.nDocPos_Top + info.nDocPos_Bottom) / 2;
    // In the order of PerBorder: top, left, right, bottom.
    const PerBorder<SamplePoint> points = {
        {{x, info.nDocPos_Top}, {info.nDocPos_Left, y}, {info.nDocPos_Right, y}, {x, info.nDocPos_Bottom}}};
    return points[border];
}

void MoveSidesToCorners(BorderSearch &search, CDCBorder end, const CornerRuns &runs, const EndLimits &limits)
{
    for (const CDCBorder side : {CDC_LEFT, CDC_RIGHT})
        if (const std::optional<SamplePoint> &runEnd = side == CDC_LEFT ? runs.left : runs.right) {
            const Corner corner = {end, side};
            const SamplePoint point =
                limits.corners.bFollowOutward ? FollowOutward(search, corner, *runEnd, limits) : *runEnd;
            MoveSideToCorner(search, corner, point, limits.corners);
        }
}

void cdcDetectBottomCorner(BorderSearch &search, std::uint8_t byEdgeMask, int nBandHalf, int nCornerCount)
{
    QM_LOG(LOG_VALUES, "In\n");
    const Marks marks = {search.info.Edges(), byEdgeMask};
    const LineShift shift(search.slant.dSlope);
    const SamplePoint bottom = search.info.nBorderPos[CDC_BOTTOM];
    // With nCornerCount 3 and marks in columns 10 to 14, left becomes column 10 and right column
    // 15, the first one without a mark.
    CornerRuns runs(nCornerCount);
    for (int x = 0; x < marks.edges.nWidth; ++x) {
        const int nRow = bottom.y + shift(x - bottom.x);
        // The band is half open: with nBandHalf 2 around row 100 it covers rows 98 to 101, and its
        // topmost mark is taken.
        int y = nRow - nBandHalf;
        while (y < nRow + nBandHalf && !marks.At(x, y))
            ++y;
        if (y < nRow + nBandHalf)
            runs.Marked({x, y});
        else
            runs.Unmarked({x, nRow});
    }
    for (const CDCBorder border : {CDC_LEFT, CDC_RIGHT})
        if (const std::optional<SamplePoint> &point = border == CDC_LEFT ? runs.left : runs.right) {
            SamplePoint &side = search.info.nBorderPos[border];
            const int nColumn = ColumnOfSide(side, point->y, search.slant);
            // A side that was found moves only outwards, while a guessed one takes the corner's
            // column in either direction. Shadows stay as they are.
            if (!search.nSideFound[border] || (border == CDC_LEFT ? point->x < nColumn : point->x > nColumn))
                side.x = ColumnOfSide(*point, side.y, search.slant);
            search.nSideFound[border] = true;
        }
    QM_LOG(LOG_VALUES, "MsgOut: %d\n", MSG_SUCCESS);
}
} // namespace crop
