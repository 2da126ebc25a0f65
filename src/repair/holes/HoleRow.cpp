// Rows of holes, as a comb or ring binding leaves them. Boxes are a row when there are five or more, they span most of
// the edge, and most of the gaps between them are alike. Those that do not fit the gap are dropped, and boxes of the
// mean size are put in wherever a hole should be, so that holes are found whose contour has merged with print.
// The steps are written for a row along the top or bottom edge; a vertical one is transposed.
#include "repair/holes/Steps.h"

namespace holes
{
namespace
{
constexpr int LEAST_BOXES = 5;
constexpr int TOLERANCE = 20;   // of a gap, and the smallest gap
constexpr int LEAST_SPAN = 716; // a share of the edge, about 70 %

bool HoldsCenter(const Box &box, const Box &other)
{
    return box.left <= other.CenterX() && other.CenterX() < box.right && box.top <= other.CenterY() &&
           other.CenterY() < box.bottom;
}

// Of two contours of one hole the larger stays.
void RemoveNested(BoxRow &row)
{
    const auto area = [&](int i) { return row[i].Width() * row[i].Height(); };
    for (int i = 0; i < row.Count(); ++i)
        for (int j = i + 1; j < row.Count(); ++j)
            if (HoldsCenter(row[i], row[j]) || HoldsCenter(row[j], row[i])) {
                row.ReplaceByLast(area(j) < area(i) ? j : i);
                j = i; // all pairs of this place again
            }
}

// By selection: where boxes begin in the same column, another sort would give other gaps.
void SortByLeft(BoxRow &row)
{
    for (Box *pBox = row.begin(); pBox != row.end(); ++pBox)
        std::swap(*pBox, *std::ranges::min_element(pBox, row.end(), {}, &Box::left));
}

bool SpansEdge(int xFrom, int xTo, int nEdge)
{
    return std::int64_t(xTo - xFrom) * WHOLE >= std::int64_t(LEAST_SPAN) * nEdge;
}

// To the box before, or with 2 steps to the one before that.
int GapBefore(const BoxRow &row, int k, int nSteps = 1)
{
    return row[k].left - row[k - nSteps].right;
}

// The mean of the gaps that most resemble one of them; 0 where they are too few.
int DominantGap(const BoxRow &row, int nMostSteps)
{
    int nMost = 0, nGap = 0;
    for (int k = 1; k < row.Count(); ++k) {
        int nCount = 0;
        std::int64_t llSum = 0;
        for (int nSteps = 1; nSteps <= nMostSteps; ++nSteps)
            for (int m = nSteps; m < row.Count(); ++m)
                if (const int nOther = GapBefore(row, m, nSteps); AreClose(nOther, GapBefore(row, k), TOLERANCE)) {
                    ++nCount;
                    llSum += nOther;
                }
        if (nCount > nMost) {
            nMost = nCount;
            nGap = int(llSum / nCount);
        }
    }
    return nMost >= LEAST_BOXES - 1 && nMost * 4 >= (row.Count() - 1) * 3 ? nGap : 0;
}

void KeepFitting(BoxRow &row, int nGap)
{
    bool abFits[PHR_MAX_HOLES] = {};
    for (int k = 1; k < row.Count(); ++k) {
        for (int nTimes = 1; nTimes <= 3; ++nTimes)
            if (AreClose(GapBefore(row, k), nTimes * nGap, TOLERANCE))
                abFits[k - 1] = abFits[k] = true;
        if (k >= 2 && AreClose(GapBefore(row, k, 2), nGap, TOLERANCE))
            abFits[k - 2] = abFits[k] = true;
    }
    int nKept = 0;
    for (int k = 0; k < row.Count(); ++k)
        if (abFits[k])
            row[nKept++] = row[k];
    row.Shorten(nKept);
}

void AddMissing(BoxRow &row, int nGap, const Box &page)
{
    std::int64_t llWidths = 0, llHeights = 0, llTops = 0;
    for (const Box &box : row) {
        llWidths += box.Width();
        llHeights += box.Height();
        llTops += box.top;
    }
    const int nWidth = int(llWidths / row.Count()), nPitch = nWidth + nGap - 1;
    const int yTop = int(llTops / row.Count()), yBottom = yTop + int(llHeights / row.Count()) - 1;
    if (yBottom > page.bottom)
        return;
    const auto endingAt = [=](int x) { return Box{x - nWidth + 1, yTop, x, yBottom}; };

    for (int x = row[0].left - nPitch; x >= 0 && !row.IsFull(); x -= nPitch)
        row.Insert(0, endingAt(x + nWidth - 1));
    for (int k = row.Count() - 1; k > 0; --k)
        while (GapBefore(row, k) >= nGap + TOLERANCE && !row.IsFull())
            row.Insert(k, endingAt(row[k].left - nGap));
    for (int x = row[row.Count() - 1].right + nPitch; x <= page.right && !row.IsFull(); x += nPitch)
        row.Add(endingAt(x));
}

bool CompleteRow(BoxRow &row, const Box &page, int nMostSteps)
{
    // Most groups end here, before the steps whose time grows with the square of their size.
    if (row.Count() < LEAST_BOXES || !SpansEdge(std::ranges::min(row, {}, &Box::left).left,
                                                std::ranges::max(row, {}, &Box::right).right, page.Width()))
        return false;
    RemoveNested(row);
    SortByLeft(row);
    if (row.Count() < LEAST_BOXES || !SpansEdge(row[0].left, row[row.Count() - 1].right, page.Width()))
        return false;
    const int nGap = DominantGap(row, nMostSteps);
    if (nGap < TOLERANCE)
        return false;
    KeepFitting(row, nGap);
    if (row.Count() < 2)
        return false;
    AddMissing(row, nGap, page);
    return row.Count() >= LEAST_BOXES;
}
} // namespace

bool PHRCompleteHoleRow(int nWidth, int nHeight, bool bVertical, BoxRow &group)
{
    const auto transpose = [&] {
        for (Box &box : group)
            box = box.TransposedIf(bVertical);
    };
    transpose();
    // Only along the top and the bottom does a gap count that reaches over a stray box.
    const bool bRow = CompleteRow(group, Box{0, 0, nWidth - 1, nHeight - 1}.TransposedIf(bVertical), bVertical ? 1 : 2);
    transpose();
    return bRow;
}
} // namespace holes
