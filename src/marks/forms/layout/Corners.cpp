/*
 * Picks the mark nearest to each corner of a page, turns the set of corners found into a code, and
 * cuts out the gray page between the marks' centres. Marks are measured in full-size pixels, while
 * the gray page is smaller by nShift. Page sizes are therefore shifted up for the search, and the
 * resulting coordinates shifted down for the cut.
 */
#include "marks/forms/layout/Corners.h"

#include <algorithm>
#include <cstdlib>

namespace omr
{
namespace
{
constexpr int LT = 1, RT = 2, LB = 4, RB = 8; // a bit for each corner, by its number

// Marks at corners 0, 1 and 3 give 1 + 2 + 8 = 11, the entry without a bottom left. A mask that is
// not listed, such as two diagonal corners, frames nothing.
constexpr struct CornerCode {
    int nCorners, nCode;
} CODES[] = {
    {LT | RT | LB | RB, OMRCORNERS_ALL},
    {LT | RT, OMRCORNERS_TOP},
    {LT | LB, OMRCORNERS_LEFT},
    {RT | RB, OMRCORNERS_RIGHT},
    {LB | RB, OMRCORNERS_BOTTOM},
    {RT | LB | RB, OMRCORNERS_NOT_TOPLEFT},
    {LT | LB | RB, OMRCORNERS_NOT_TOPRIGHT},
    {LT | RT | RB, OMRCORNERS_NOT_BOTTOMLEFT},
    {LT | RT | LB, OMRCORNERS_NOT_BOTTOMRIGHT},
};

using Found = std::array<const OMRMarkBox *, 4>;

const OMRMarkBox *NearestMark(std::span<const OMRMarkBox> marks, int nCorner, int nWidth, int nHeight, int nLimit)
{
    const OMRMarkBox *pNearest = nullptr;
    // More than the sum for any centre on the page, so nLimit alone decides whether a corner stays
    // empty. On a tie the earlier mark stays.
    int nLeast = nWidth + nHeight;
    for (const OMRMarkBox &mark : marks) {
        const int dx = std::abs(mark.nCenterX - (nCorner & AT_RIGHT ? nWidth - 1 : 0));
        const int dy = std::abs(mark.nCenterY - (nCorner & AT_BOTTOM ? nHeight - 1 : 0));
        if (dx < nLimit && dy < nLimit && dx + dy < nLeast) {
            nLeast = dx + dy;
            pNearest = &mark;
        }
    }
    return pNearest;
}

// Along the right and the bottom edge only one of the two ways to miss each other is refused.
bool LieInLine(const Found &found)
{
    const auto [pLT, pRT, pLB, pRB] = found;
    // A pair with a mark missing passes. Sharing a single column or row is enough.
    return (!pLT || !pLB || (pLT->nRight >= pLB->nLeft && pLB->nRight >= pLT->nLeft)) &&
           (!pLT || !pRT || (pLT->nBottom >= pRT->nTop && pRT->nBottom >= pLT->nTop)) &&
           (!pRT || !pRB || pRT->nRight >= pRB->nLeft) && (!pLB || !pRB || pLB->nBottom >= pRB->nTop);
}

// The centre of the side's two marks that lies nearer to the edge, or the edge itself.
int Outermost(const OMRMarkBox *pFirst, const OMRMarkBox *pSecond, int OMRMarkBox::*pCenter, int nEdge)
{
    if (!pFirst && !pSecond)
        return nEdge;
    // A lone mark stands in for its missing partner. Centres 40 and 46 give 40 at the left edge;
    // at the right edge the larger counts, but never beyond nEdge, so that the cut stays on the
    // page.
    const int nFirst = (pFirst ? pFirst : pSecond)->*pCenter, nSecond = (pSecond ? pSecond : pFirst)->*pCenter;
    return nEdge == 0 ? std::min(nFirst, nSecond) : std::min(std::max(nFirst, nSecond), nEdge);
}

ConstPage PageBetween(const Found &found, const ConstPage &gray, int nShift)
{
    const auto [pLT, pRT, pLB, pRB] = found;
    const int x0 = Outermost(pLT, pLB, &OMRMarkBox::nCenterX, 0) >> nShift;
    const int y0 = Outermost(pLT, pRT, &OMRMarkBox::nCenterY, 0) >> nShift;
    // A gray page 500 wide with a shift of 1 has its edge at 999, which shifts back to 499, its
    // last column.
    const int x1 = Outermost(pRT, pRB, &OMRMarkBox::nCenterX, (gray.nWidth << nShift) - 1) >> nShift;
    const int y1 = Outermost(pLB, pRB, &OMRMarkBox::nCenterY, (gray.nHeight << nShift) - 1) >> nShift;
    QM_LOG(TIMED, "Copy Template Image (%d,%d)-(%d,%d) width is %d, height is %d.\n", x0, y0, x1, y1, x1 - x0 + 1,
           y1 - y0 + 1);
    return x0 <= x1 && y0 <= y1 ? gray.Region(x0, y0, x1 - x0 + 1, y1 - y0 + 1) : ConstPage();
}
} // namespace

std::optional<CornerMarks> FindCornerMarks(std::span<const OMRMarkBox> marks, const ConstPage &gray, int nShift,
                                           int nLimit)
{
    CornerMarks corners = {};
    Found found;
    int nCorners = 0;
    for (int n = 0; n < 4; ++n) {
        found[n] = NearestMark(marks, n, gray.nWidth << nShift, gray.nHeight << nShift, nLimit);
        // The pointer leads into marks, so the difference is the mark's place in the caller's
        // list.
        corners.anMarks[n] = found[n] ? int(found[n] - marks.data()) : NO_MARK;
        nCorners |= found[n] ? 1 << n : 0;
    }
    const CornerCode *pCode = std::ranges::find(CODES, nCorners, &CornerCode::nCorners);
    if (pCode != std::end(CODES) && LieInLine(found)) {
        corners.nCode = pCode->nCode;
        corners.between = PageBetween(found, gray, nShift);
    }
    // The page stays empty when no code matched, when the marks are out of line and when their
    // centres cross, so one test covers all three.
    if (corners.between)
        return corners;
    QM_LOG(TIMED, "use size fail.\n");
    return std::nullopt;
}
} // namespace omr
