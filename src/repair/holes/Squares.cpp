// The rectangular holes of a comb or wire binding. Each side is the densest stripe of edge pixels in its half of a
// window round the candidate, and every box within a pixel of these four is rated. A skewed page has no such stripes:
// the candidate's own sides are then taken.
#include "repair/holes/Shapes.h"

namespace holes
{
namespace
{
constexpr int DOWN = 1, UP = -1;

int PHRSquareScore(const EdgeCounts &edges, const Box &box, const Weights &weights)
{
    const Tally inside = edges.Of(box.Grown(-OUTLINE)), frame = edges.Of(box) - inside;
    return frame.Reaches(WHOLE / 2) ? weights.Score(frame, inside) : 0;
}

// The outer row of the densest stripe of three rows, from the top of the window down or from its bottom up to the
// middle. A dense stripe at the very border belongs to something larger than the hole, and ends the search.
int FindSide(const EdgeCounts &edges, const Box &area, bool bTransposed, int nStep, int yOtherwise)
{
    const Box window = area.TransposedIf(bTransposed);
    const auto edgesAt = [&](int y) {
        const int yTop = nStep == DOWN ? y : y - (OUTLINE - 1);
        return edges.Of(Box{window.left, yTop, window.right, yTop + OUTLINE - 1}.TransposedIf(bTransposed)).nEdges;
    };
    const int yBorder = nStep == DOWN ? window.top : window.bottom;
    int nMost = OUTLINE * window.Width() / 2, ySide = yOtherwise; // dense is more than half
    if (edgesAt(yBorder) > nMost)
        return ySide;
    for (int y = yBorder + nStep; (window.CenterY() - y) * nStep >= OUTLINE; y += nStep)
        if (const int nEdges = edgesAt(y); nEdges > nMost) {
            nMost = nEdges;
            ySide = y;
        }
    return ySide;
}

bool HasSizeOfHole(const Box &box)
{
    return box.SidesWithin(18, 80) && std::max(box.Width(), box.Height()) >= 30 &&
           std::min(box.Width(), box.Height()) <= 50;
}
} // namespace

PHRHoleBox PHRFindSquare(const EdgeCounts &edges, const Box &around, const Weights &weights)
{
    const Box window = around.Grown(10).Within(edges.Page());
    const Box sides = {
        FindSide(edges, window, true, DOWN, around.left), FindSide(edges, window, false, DOWN, around.top),
        FindSide(edges, window, true, UP, around.right), FindSide(edges, window, false, UP, around.bottom)};
    const Box outer = sides.Grown(1).Within(edges.Page()), inner = sides.Grown(-1);
    PHRHoleBox best;
    for (int xLeft = outer.left; xLeft <= inner.left; ++xLeft)
        for (int xRight = inner.right; xRight <= outer.right; ++xRight)
            for (int yTop = outer.top; yTop <= inner.top; ++yTop)
                for (int yBottom = inner.bottom; yBottom <= outer.bottom; ++yBottom) {
                    const Box box = {xLeft, yTop, xRight, yBottom};
                    const int nScore = HasSizeOfHole(box) ? PHRSquareScore(edges, box, {}) : NO_SCORE;
                    if (nScore > best.nScore)
                        best = {box, nScore};
                }
    if (best.nScore > 0)
        best.nScore = PHRSquareScore(edges, best.box, weights);
    return best;
}
} // namespace holes
