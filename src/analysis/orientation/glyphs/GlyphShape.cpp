/*
 * Turns an outline level, stretches it to the glyph box and joins its corners to a closed chain,
 * from which the depths of the four sides are read and classified. The form upside down is
 * mirrored from this one, so MeasureGlyph must have succeeded before HalfTurnGlyph. To tell an S
 * from a 5, a walk round the chain looks for landmarks in a fixed order.
 */
#include "analysis/orientation/glyphs/GlyphShape.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

namespace orientation
{
namespace
{
void MeasureSides(GlyphShape &shape)
{
    // The start values lie at the far side, so that any point can replace them. A column or row
    // without points keeps the full depth of 99 from both sides.
    std::array<std::uint8_t, GLYPH_BOX + 1> topmost, bottommost{}, leftmost, rightmost{};
    topmost.fill(GLYPH_BOX);
    leftmost.fill(GLYPH_BOX);
    for (int i = 0, nPoints = shape.chain.nPoints; i < nPoints; ++i) {
        const std::uint8_t x = shape.chain.x[i], y = shape.chain.y[i];
        topmost[x] = std::min(topmost[x], y);
        bottommost[x] = std::max(bottommost[x], y);
        leftmost[y] = std::min(leftmost[y], x);
        rightmost[y] = std::max(rightmost[y], x);
    }
    for (int i = 0; i <= 10; ++i) {
        const int nPlace = i * GLYPH_BOX / 10;
        shape.top[i] = topmost[nPlace];
        shape.bottom[i] = GLYPH_BOX - bottommost[nPlace];
        shape.left[i] = leftmost[nPlace];
        shape.right[i] = GLYPH_BOX - rightmost[nPlace];
    }
    for (GlyphSide *pSide : {&shape.top, &shape.bottom, &shape.left, &shape.right})
        pSide->Classify();
}

// The code is copied with the depths and stays right, because Classify treats both ends of a side
// alike. If a test there became lopsided, Classify would have to be called again.
GlyphSide Reversed(GlyphSide side)
{
    std::ranges::reverse(side);
    return side;
}

// Walks once round a chain from the left end of its top edge, and finds landmarks on it, each after the one before.
class ChainWalk
{
  public:
    explicit ChainWalk(const GlyphShape &shape) : m_chain(shape.chain), m_nShift(shape.bHalfTurned)
    {
        for (int i = 0, nLeftmost = GLYPH_BOX + 1; i < m_chain.nPoints; ++i)
            if (m_chain.y[i] == 0 && m_chain.x[i] < nLeftmost) {
                nLeftmost = m_chain.x[i];
                m_nAt = i;
            }
        // The point just before the start. The walk stops there without looking at it. The chain
        // must not be empty, or this divides by zero.
        m_nEnd = (m_nAt + m_chain.nPoints - 1) % m_chain.nPoints;
    }

    // The best of the points in a zone. Where there is none the walk goes on from the chain's first point.
    template <class Zone, class Better> std::optional<SCPoint> Find(Zone isInZone, Better isBetter)
    {
        std::optional<SCPoint> best;
        for (int i = std::exchange(m_nAt, 0); i != m_nEnd; i = i + 1 < m_chain.nPoints ? i + 1 : 0)
            if (isInZone(At(i)) && (!best || isBetter(At(i), *best))) {
                best = At(i);
                m_nAt = i;
            }
        return best;
    }

    // Column 50 of the upright chain is 49 upside down, and the shift makes it 50 again, so the
    // zones catch the same points both ways up.
    SCPoint At(int i) const { return {m_chain.x[i] + m_nShift, m_chain.y[i] + m_nShift}; }

  private:
    const GlyphChain &m_chain;
    const int m_nShift; // upside down the zones are mirrored about 50, and the chain about 49.5
    int m_nAt = 0, m_nEnd = 0;
};

bool IsUpAndLeftOf(SCPoint point, SCPoint other)
{
    return point.x < other.x && point.y < other.y;
}
} // namespace

bool GlyphChain::AddLine(SCPoint from, SCPoint to)
{
    // The longer distance sets the number of steps, so neither coordinate moves by more than one
    // and no gap is left. From (0,0) to (4,2) it adds (0,0), (1,0), (2,1) and (3,1). Two equal
    // points add nothing, and no division takes place.
    const int dx = to.x - from.x, dy = to.y - from.y, nSteps = std::max(std::abs(dx), std::abs(dy));
    const int nFirst = nPoints;
    if (nFirst + nSteps > CAPACITY)
        return false;
    for (int i = 0; i < nSteps; ++i) {
        x[nFirst + i] = std::uint8_t(from.x + i * dx / nSteps);
        y[nFirst + i] = std::uint8_t(from.y + i * dy / nSteps);
    }
    nPoints = nFirst + nSteps;
    return true;
}

int GlyphSide::Least(int nFrom, int nTo) const
{
    return *std::min_element(begin() + nFrom, begin() + nTo + 1);
}

int GlyphSide::Most(int nFrom, int nTo) const
{
    return *std::max_element(begin() + nFrom, begin() + nTo + 1);
}

// The order counts, since a side may pass more than one test. A middle of 5 between ends of 12 is
// a BUMP even if the places from 2 to 8 are all below 10. A middle of 35 between ends of 20 is a
// NOTCH.
void GlyphSide::Classify()
{
    const int nMiddle = (*this)[5];
    if (nMiddle > 50 || nMiddle > std::max({30, Most(0, 1), Most(9, 10)}))
        m_code = Code::NOTCH;
    else if (nMiddle < std::min({10, Least(0, 1), Least(9, 10)}))
        m_code = Code::BUMP;
    else if (Most(2, 8) < 10)
        m_code = Code::FLAT;
    else
        m_code = Most(1, 9) < 30 ? Code::NEARLY_FLAT : Code::NONE;
}

bool MeasureGlyph(std::span<const SCPoint> outline, const LineTurn &turn, GlyphShape &shape)
{
    // The outline must not have more than MAX_CONTOUR_POINTS points.
    std::array<SCPoint, MAX_CONTOUR_POINTS> room;
    const std::span points(room.data(), outline.size());
    // The scale of the whole-number sine and cosine is left in, as it cancels out in the division
    // by width and height.
    std::ranges::transform(outline, points.begin(), [&](SCPoint p) {
        return SCPoint{turn.nCosine * p.x - turn.nSine * p.y, turn.nSine * p.x + turn.nCosine * p.y};
    });
    int nLeft, nRight, nTop, nBottom;
    SCContourBoundingBox(points.data(), int(points.size()), &nLeft, &nRight, &nTop, &nBottom);
    const int nWidth = std::max(nRight - nLeft, 1), nHeight = std::max(nBottom - nTop, 1);
    if (nHeight < nWidth / 3 || nWidth < nHeight / 3)
        return false;
    for (SCPoint &point : points)
        point = {(point.x - nLeft) * GLYPH_BOX / nWidth, (point.y - nTop) * GLYPH_BOX / nHeight};

    shape.bHalfTurned = false;
    // AddLine appends, so a shape that is used again has to be emptied first.
    shape.chain.nPoints = 0;
    for (std::size_t i = 0; i < points.size(); ++i)
        if (!shape.chain.AddLine(points[i], points[i + 1 < points.size() ? i + 1 : 0]))
            return false;
    MeasureSides(shape);
    return true;
}

// The two must be different objects, since sides of the first are still read after sides of the
// second are written.
void HalfTurnGlyph(const GlyphShape &shape, GlyphShape &turned)
{
    const auto mirror = [](std::uint8_t byPlace) { return std::uint8_t(GLYPH_BOX - byPlace); };
    const int nPoints = turned.chain.nPoints = shape.chain.nPoints;
    std::transform(shape.chain.x.begin(), shape.chain.x.begin() + nPoints, turned.chain.x.begin(), mirror);
    std::transform(shape.chain.y.begin(), shape.chain.y.begin() + nPoints, turned.chain.y.begin(), mirror);
    turned.top = Reversed(shape.bottom);
    turned.bottom = Reversed(shape.top);
    turned.left = Reversed(shape.right);
    turned.right = Reversed(shape.left);
    turned.bHalfTurned = !shape.bHalfTurned;
}

bool CurlsLikeAnS(const GlyphShape &shape)
{
    const auto upperRight = [](SCPoint p) { return p.x > 50 && p.y < 40; };
    const auto lowerLeftEdge = [](SCPoint p) { return p.x < 10 && p.y > 50; };
    const auto middleColumn = [](SCPoint p) { return p.x == 50 && p.y > 30 && p.y < 70; };
    const auto middleRows = [](SCPoint p) { return p.y > 20 && p.y < 70; };
    const auto isLeftOf = [](SCPoint p, SCPoint best) { return p.x < best.x; };

    ChainWalk walk(shape);
    const auto tip = walk.Find(upperRight, [](SCPoint p, SCPoint best) { return IsUpAndLeftOf(best, p); });
    if (!tip)
        return false;
    const SCPoint first = walk.At(0);
    const SCPoint underTip = walk.Find(upperRight, IsUpAndLeftOf).value_or(first);
    // Only the move matters here: the walk has to be past the lower left edge before it looks for
    // the spine, or it could take an earlier crossing of the middle column.
    walk.Find(lowerLeftEdge, isLeftOf);
    const SCPoint spine = walk.Find(middleColumn, [](SCPoint p, SCPoint best) { return p.y < best.y; }).value_or(first);
    const SCPoint back = walk.Find(middleRows, isLeftOf).value_or(first);
    return IsUpAndLeftOf(underTip, *tip) && IsUpAndLeftOf(back, spine);
}
} // namespace orientation
