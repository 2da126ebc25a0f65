// Edges of the document that the searches miss, since they leave no marks in the edge map: those that lie at the
// sheet's own edges, whose marks are cleared, and those of paper or dark print that looks like the film. Torn edges
// have marks, but too few on any one line.
#include "carrier/document/DocumentSearch.h"

#include <array>

namespace carrier
{
namespace
{
// Lines along a side, counted inwards from the sheet's own edge.
struct Lines {
    int nFirst, nCount;
};

struct Rows {
    int nFirst, nEnd;
};

// The median of where they meet.
int LevelAlong(const DocumentSearch &work, CDCBorder side, Rows rows, Lines lines)
{
    const ConstPage luminance = work.info.Luminance();
    const LineShift shift(work.slant.dSlope);
    const SamplePoint edge = work.outline[side];
    std::array<int, 256> counts = {};
    int nSamples = 0;
    for (int y = rows.nFirst; y < std::min(rows.nEnd, luminance.nHeight); ++y)
        for (int i = 0; i < lines.nCount; ++i)
            if (const int x = edge.x + (lines.nFirst + i) * Inwards(side) - shift(y - edge.y);
                x >= 0 && x < luminance.nWidth) {
                ++counts[luminance.Row(y)[x]];
                ++nSamples;
            }
    int nLevel = 0;
    for (int nUpTo = counts[0]; nLevel < 255 && 2 * nUpTo < nSamples; nUpTo += counts[nLevel])
        ++nLevel;
    return nLevel;
}

// The border that was found, counted like Lines.
int LineOfBorder(const DocumentSearch &work, CDCBorder side)
{
    const SamplePoint edge = work.outline[side], found = work.points[side];
    return (found.x - edge.x + LineShift(work.slant.dSlope)(found.y - edge.y)) * Inwards(side);
}

// Nothing where the border that was found is far from the sheet's edge, or right.
std::optional<int> FirstLineOfPaper(const DocumentSearch &work, CDCBorder side, Rows rows)
{
    constexpr int NEAR_EDGE = 12, FAR_FROM_EDGE = 44, INTO_PAPER = 4, STRIP = 8;
    constexpr int OUTSIDE = 2, PAPER_LINES = OUTSIDE + 2; // the backing may look like paper, but shows in fewer lines
    constexpr int LEAST_STEP = 3;                         // from film to paper
    const int nFound = LineOfBorder(work, side);
    if (nFound > FAR_FROM_EDGE)
        return {};
    const int nFilm = work.film.nSheetLum;
    const int nPaper = LevelAlong(work, side, rows, {std::max(nFound + INTO_PAPER, NEAR_EDGE), STRIP});
    const auto isOther = [=](int nLevel) { return std::abs(nLevel - nPaper) >= LEAST_STEP; };
    if (!isOther(nFilm) || (nFound >= NEAR_EDGE && isOther(LevelAlong(work, side, rows, {nFound - 1, 1}))))
        return {};
    for (int nLine = -OUTSIDE, nInPaper = 0; nLine <= FAR_FROM_EDGE; ++nLine) {
        const int nLevel = LevelAlong(work, side, rows, {nLine, 1});
        nInPaper = std::abs(nLevel - nPaper) < std::abs(nLevel - nFilm) ? nInPaper + 1 : 0;
        if (nInPaper == PAPER_LINES)
            return nLine - PAPER_LINES;
    }
    return {};
}

// How many rows a side has marks beyond the end that was found, but for short gaps.
int RowsAlongSide(const DocumentSearch &work, CDCBorder side, CDCBorder end)
{
    constexpr int BESIDE = 3, LONGEST_GAP = 8;
    const Page edges = work.info.Edges();
    const LineShift shift(work.slant.dSlope);
    const SamplePoint point = work.points[side], from = work.points[end], outermost = work.outermost[end];
    const int yFrom = from.y + shift(point.x - from.x), yOutermost = outermost.y + shift(point.x - outermost.x);
    const int nRows = (yFrom - yOutermost) * Inwards(end);
    int nSeen = 0;
    for (int i = 0; i < nRows && i <= nSeen + LONGEST_GAP; ++i) {
        const int y = yFrom - i * Inwards(end), x = point.x - shift(y - point.y);
        if (y < 0 || y >= edges.nHeight)
            break;
        const std::uint8_t *pFirst = edges.Row(y) + std::clamp(x - BESIDE, 0, edges.nWidth);
        const std::uint8_t *pEnd = edges.Row(y) + std::clamp(x + BESIDE + 1, 0, edges.nWidth);
        if (std::any_of(pFirst, pEnd, [](std::uint8_t byCell) { return byCell & CELL_ANY_EDGE; }))
            nSeen = i;
    }
    return nSeen;
}

// Where the marks along a side may be those of the sheet's own edge. A side that was not searched counts where the
// outline had it, since it may have moved to a fold.
bool IsBesideEdgeOfSheet(const DocumentSearch &work, CDCBorder side)
{
    constexpr int BESIDE = 12;
    const SheetEdges sheet = EdgesOfSheet(work);
    const SamplePoint corner = side == CDC_LEFT ? sheet.left : sheet.right;
    const SamplePoint point = work.bOnSheet[side] ? work.points[side] : work.outermost[side];
    const int xOfSheet = corner.x - LineShift(work.slant.dSlope)(point.y - corner.y);
    return (point.x - xOfSheet) * Inwards(side) < BESIDE;
}
} // namespace

// People push the fold to the edge of the sheet, where film then stays between the halves, or print passes for the
// fold. The levels along the side still tell paper from film. Further in, they correct only a border that lies within
// paper. Where the page lies askew, its outermost end counts: better film between the halves than lost print.
std::optional<SamplePoint> FoldBeside(const DocumentSearch &work, CDCBorder side)
{
    constexpr int LEAST_LEAN = 3;
    const int yTop = std::max(work.points[CDC_TOP].y, 0), yBottom = work.points[CDC_BOTTOM].y, nRows = yBottom - yTop;
    std::optional<int> fold = FirstLineOfPaper(work, side, {yTop, yTop + nRows / 2});
    const int nStraight = fold.value_or(LineOfBorder(work, side));
    for (const Rows &end : {Rows{yTop, yTop + nRows / 8}, Rows{yBottom - nRows / 8, yBottom}})
        if (const std::optional<int> atEnd = FirstLineOfPaper(work, side, end);
            atEnd && *atEnd <= nStraight - LEAST_LEAN)
            fold = std::min(*atEnd, fold.value_or(*atEnd));
    if (!fold)
        return {};
    const SamplePoint edge = work.outline[side];
    return SamplePoint{edge.x + *fold * Inwards(side), edge.y};
}

// A side beside the edge of the sheet counts only where both lie there and paper looks like the film: then it is better
// to keep some film than to lose print.
int RowsBeyond(const DocumentSearch &work, CDCBorder end)
{
    const bool bLeftIsClear = !IsBesideEdgeOfSheet(work, CDC_LEFT);
    const bool bRightIsClear = !IsBesideEdgeOfSheet(work, CDC_RIGHT);
    const bool bBoth = work.filmRange.bHidesPaper && !bLeftIsClear && !bRightIsClear;
    return std::max(bBoth || bLeftIsClear ? RowsAlongSide(work, CDC_LEFT, end) : 0,
                    bBoth || bRightIsClear ? RowsAlongSide(work, CDC_RIGHT, end) : 0);
}

// The marks of an edge that is torn, or lies askew, are spread over so many lines that the search meets enough of them
// only within the paper. In some rows, or columns, that then goes on beyond the border, up to a mark. A streak of dirt
// has none there.
int PaperBeyond(const DocumentSearch &work, CDCBorder border)
{
    constexpr int LEAST_WIDTH = 8, LEAST = 4; // else it may be a speck
    if (!work.filmRange.IsClearOfPaper())
        return 0;
    const ConstPage luminance = work.info.Luminance(), edges = work.info.Edges();
    const auto isPaper = [&](int x, int y) {
        return x >= 0 && x < luminance.nWidth && y >= 0 && y < luminance.nHeight &&
               luminance.Row(y)[x] > work.filmRange.nHalfway;
    };
    const auto &[top, left, right, bottom] = work.points;
    const SamplePoint point = work.points[border];
    const LineShift shift(Slant(work.bank.Results().dSkewAngle).dSlope); // as the page will be cut
    const bool bEnd = IsTopOrBottom(border);
    const int dx = bEnd ? 0 : -Inwards(border), dy = bEnd ? -Inwards(border) : 0;
    std::array<int, LEAST_WIDTH> furthest = {};
    for (int i = bEnd ? left.x : top.y; i < (bEnd ? right.x : bottom.y); ++i) {
        int x = bEnd ? i : point.x - shift(i - point.y), y = bEnd ? point.y + shift(i - point.x) : i;
        int nMarked = 0;
        for (int n = 1; isPaper(x += dx, y += dy); ++n)
            if (edges.Row(y)[x] & CELL_ANY_EDGE)
                nMarked = n;
        int &nLeast = *std::ranges::min_element(furthest);
        nLeast = std::max(nLeast, nMarked);
    }
    const int nBeyond = *std::ranges::min_element(furthest);
    return nBeyond < LEAST ? 0 : nBeyond;
}
} // namespace carrier
