// Round holes, and holes that were punched twice. Every diameter is tried at every place of a window round the
// candidate; of equal scores the larger circle wins, then the upper, then the left one. Circles of more than 80 pixels
// (10 mm) are not found.
#include "repair/holes/Shapes.h"

namespace holes
{
namespace
{
// What a circle needs to score at all.
struct Demands {
    int nRingShare;  // of its outline on edges
    int nInnerRatio; // edge pixels on the outline for each one inside
};

constexpr Demands SINGLE = {WHOLE / 2, WHOLE}, ONE_OF_TWO = {WHOLE / 4, WHOLE / 2};

int PHRCircleScore(const Tally &whole, const Tally &inside, const Demands &demands, const Weights &weights = {})
{
    const Tally ring = whole - inside;
    if (!ring.Reaches(demands.nRingShare) || ring.nEdges * WHOLE < inside.nEdges * demands.nInnerRatio)
        return 0;
    return weights.Score(ring, inside);
}

// Replaces the best by any better circle of diameter d that lies within the area and for which allowed(x, y) holds.
template <class Allowed>
void TryCircles(const EdgeCounts &edges, const Box &area, int d, const Demands &demands, PHRHoleBox &best,
                Allowed allowed)
{
    if (d > area.Width() || d > area.Height())
        return;
    const Disc first = {area.left, area.top, d};
    const int nWholePixels = edges.Of(first).nPixels, nInsidePixels = edges.Of(first.Shrunk(OUTLINE)).nPixels;
    const int xLast = area.right - d + 1, yLast = area.bottom - d + 1;
    for (int y = area.top; y <= yLast; ++y)
        for (int x = area.left; x <= xLast; x += EdgeCounts::ABREAST) {
            const EdgeCounts::Abreast whole = edges.OfDiscsAbreast({x, y, d});
            const EdgeCounts::Abreast inside = edges.OfDiscsAbreast(Disc{x, y, d}.Shrunk(OUTLINE));
            for (int i = 0; i < EdgeCounts::ABREAST && x + i <= xLast; ++i) {
                const int nScore = PHRCircleScore({whole[i], nWholePixels}, {inside[i], nInsidePixels}, demands);
                if (nScore > best.nScore && allowed(x + i, y))
                    best = {Disc{x + i, y, d}.Bounds(), nScore};
            }
        }
}

constexpr auto ANYWHERE = [](int, int) { return true; };

// The two circles are rated as one figure: what lies inside either is no outline.
int PHRDoublePunchScore(const EdgeCounts &edges, const Disc &first, const Disc &second, const Weights &weights)
{
    const Tally inside = edges.OfUnion(first.Shrunk(OUTLINE), second.Shrunk(OUTLINE));
    const Tally outline = edges.OfUnion(first, second) - inside;
    return outline.Reaches(WHOLE / 2) ? weights.Score(outline, inside) : 0;
}
} // namespace

PHRHoleBox PHRFindCircle(const EdgeCounts &edges, const Box &around, int nSmallest, const Weights &weights)
{
    const Box window = around.Grown(10).Within(edges.Page());
    const int nFrom = std::min(std::max(around.Width(), around.Height()) + 5, 80);
    const int nTo = std::max(std::min(around.Width(), around.Height()) - 5, nSmallest);
    PHRHoleBox best;
    for (int d = nFrom; d >= nTo; --d)
        TryCircles(edges, window, d, SINGLE, best, ANYWHERE);
    if (best.nScore > 0) {
        const Disc disc = Disc::In(best.box);
        best.nScore = PHRCircleScore(edges.Of(disc), edges.Of(disc.Shrunk(OUTLINE)), SINGLE, weights);
    }
    return best;
}

PHRDoubleHoleBox PHRFindDoublePunch(const EdgeCounts &edges, const Box &around, const Weights &weights)
{
    constexpr int MARGIN = 5, LEAST_SCORE = WHOLE / 4, LEAST_SHIFT = 10;
    const Box window = around.Grown(MARGIN).Within(edges.Page());
    const auto [nShorter, nLonger] = std::minmax({window.Width(), window.Height()});
    const int nTo = std::max(nLonger / 2 - 5, 40);
    PHRDoubleHoleBox best;
    for (int d = std::min(nShorter, 60); d >= nTo; --d) {
        Box firstEnd = window; // the upper or the left one
        if (window.Width() < window.Height())
            firstEnd.bottom = around.top + MARGIN + d;
        else
            firstEnd.right = around.left + MARGIN + d;
        PHRHoleBox first, second;
        TryCircles(edges, firstEnd.Within(edges.Page()), d, ONE_OF_TWO, first, ANYWHERE);
        if (first.nScore < LEAST_SCORE)
            continue;
        TryCircles(edges, window, d, ONE_OF_TWO, second, [&](int x, int y) {
            const int dx = x - first.box.left, dy = y - first.box.top, nShiftSquared = dx * dx + dy * dy;
            return nShiftSquared >= LEAST_SHIFT * LEAST_SHIFT && nShiftSquared < (d - 1) * (d - 1);
        });
        if (second.nScore < LEAST_SCORE)
            continue;
        const int nScore = PHRDoublePunchScore(edges, Disc::In(first.box), Disc::In(second.box), weights);
        if (nScore > best.nScore)
            best = {first.box, second.box, nScore};
    }
    return best;
}
} // namespace holes
