// Slots with round ends, which the interface calls ellipses. The best half circle is looked for at both ends of the
// candidate; the better one stays, and the other end is moved pixel by pixel. Only slots of 40 to 60 pixels in width (5
// to 7.5 mm) that run along the rows or the columns are found.
#include "repair/holes/Shapes.h"

namespace holes
{
namespace
{
constexpr int MARGIN = 5;
constexpr int LEAST_STRAIGHT = 10;

int PHRHalfCircleScore(const EdgeCounts &edges, const Disc &cap, Half half)
{
    const Tally inside = edges.Of(cap.Shrunk(OUTLINE), half), ring = edges.Of(cap, half) - inside;
    return ring.Reaches(WHOLE / 2) ? Weights().Score(ring, inside) : 0;
}

// A row of a side counts in full when there is an edge anywhere in the six pixels round it: the sides may slant a bit.
Tally TallyOfSides(const EdgeCounts &edges, const Slot &slot)
{
    const Box straight = slot.Straight(0).TransposedIf(slot.Lies());
    Tally sides;
    for (int y = straight.top; y <= straight.bottom; ++y)
        for (const int x : {straight.left - 2, straight.right - 3}) {
            const Box strip = Box{x, y, x + 5, y}.TransposedIf(slot.Lies()).Within(edges.Page());
            sides = sides + Tally{edges.Of(strip).nEdges > 0 ? OUTLINE : 0, OUTLINE};
        }
    return sides;
}

int PHREllipseScore(const EdgeCounts &edges, const Slot &slot, const Weights &weights)
{
    const auto bothCaps = [&](int nRim) {
        return edges.Of(slot.FirstCap().Shrunk(nRim), slot.FirstHalf()) +
               edges.Of(slot.LastCap().Shrunk(nRim), slot.LastHalf());
    };
    const Tally insideCaps = bothCaps(OUTLINE), rings = bothCaps(0) - insideCaps;
    if (!rings.Reaches(WHOLE / 4))
        return 0;
    const Tally outline = rings + TallyOfSides(edges, slot);
    return outline.Reaches(WHOLE / 2) ? weights.Score(outline, insideCaps + edges.Of(slot.Straight(OUTLINE))) : 0;
}

PHRHoleBox BestCap(const EdgeCounts &edges, const Box &square, Half half, int nFrom, int nTo)
{
    PHRHoleBox best = {{}, 0};
    for (int d = nFrom; d >= nTo; --d)
        for (int y = square.top; y + d - 1 <= square.bottom; ++y)
            for (int x = square.left; x + d - 1 <= square.right; ++x)
                if (const int nScore = PHRHalfCircleScore(edges, {x, y, d}, half); nScore > best.nScore)
                    best = {Disc{x, y, d}.Bounds(), nScore};
    return best;
}
} // namespace

PHRHoleBox PHRFindEllipse(const EdgeCounts &edges, const Box &around, const Weights &weights)
{
    const Slot window = {around.Grown(MARGIN).Within(edges.Page())};
    const bool bLies = window.Lies();
    const Box candidate = around.TransposedIf(bLies), room = window.box.TransposedIf(bLies); // both upright
    const int nFrom = std::min(candidate.Width() + 5, 60), nTo = std::max(candidate.Width() - 5, 40);
    const PHRHoleBox first = BestCap(edges, window.FirstCap().Bounds(), window.FirstHalf(), nFrom, nTo);
    const PHRHoleBox last = BestCap(edges, window.LastCap().Bounds(), window.LastHalf(), nFrom, nTo);

    PHRHoleBox best;
    const auto rate = [&](const Box &upright) {
        const Box box = upright.TransposedIf(bLies);
        if (const int nScore = PHREllipseScore(edges, {box}, weights); nScore > best.nScore)
            best = {box, nScore};
    };
    if (first.nScore > 0 && first.nScore >= last.nScore) {
        const Box cap = first.box.TransposedIf(bLies);
        for (int y = room.bottom; y >= std::max(cap.bottom + LEAST_STRAIGHT, candidate.bottom - MARGIN); --y)
            rate({cap.left, cap.top, cap.right, y});
    } else if (last.nScore > 0) {
        const Box cap = last.box.TransposedIf(bLies);
        for (int y = room.top; y <= std::min(cap.top - LEAST_STRAIGHT, candidate.top + MARGIN); ++y)
            rate({cap.left, y, cap.right, cap.bottom});
    }
    return best;
}
} // namespace holes
