// Discs as spans of rows, and the edge pixels under them. The outline of a round hole is its disc without the disc that
// lies three pixels further in, so that a score takes two subtractions a row and no look at single pixels.
#pragma once

#include "repair/holes/Records.h"

#include <array>

namespace holes
{
constexpr int OUTLINE = 3; // its thickness
constexpr int SMALLEST_DISC = 20, LARGEST_DISC = 90;

// The part of a disc that counts. With an odd diameter the middle row or column belongs to both halves.
enum class Half { BOTH, TOP, BOTTOM, LEFT, RIGHT };

// For each diameter and row: how many pixels of the row lie left of the disc, and as many right of it.
extern const std::array<std::array<std::uint8_t, LARGEST_DISC>, LARGEST_DISC + 1> DISC_INSETS;

// The disc in the square of side d whose top left pixel is (x, y).
struct Disc {
    int x, y, d;

    static Disc In(const Box &square) { return {square.left, square.top, square.Width()}; }
    Box Bounds() const { return {x, y, x + d - 1, y + d - 1}; }
    Disc Shrunk(int n) const { return {x + n, y + n, d - 2 * n}; }
    int Left(int yRow) const { return x + DISC_INSETS[d][yRow - y]; }
    int Right(int yRow) const { return x + d - 1 - DISC_INSETS[d][yRow - y]; }
    bool Contains(int xPixel, int yPixel) const
    {
        return yPixel >= y && yPixel < y + d && xPixel >= Left(yPixel) && xPixel <= Right(yPixel);
    }

    // Calls span(y, left, right) for each row. A disc under the smallest has none.
    template <class Span> void ForSpans(Half half, Span span) const
    {
        if (d < SMALLEST_DISC)
            return;
        const int nCut = d / 2;
        const Box part = {x + (half == Half::RIGHT ? nCut : 0), y + (half == Half::BOTTOM ? nCut : 0),
                          x + d - 1 - (half == Half::LEFT ? nCut : 0), y + d - 1 - (half == Half::TOP ? nCut : 0)};
        for (int yRow = part.top; yRow <= part.bottom; ++yRow)
            span(yRow, std::max(Left(yRow), part.left), std::min(Right(yRow), part.right));
    }
};

// Of a figure on the edge mask.
struct Tally {
    int nEdges = 0, nPixels = 0;

    Tally operator+(const Tally &other) const { return {nEdges + other.nEdges, nPixels + other.nPixels}; }
    Tally operator-(const Tally &other) const { return {nEdges - other.nEdges, nPixels - other.nPixels}; }
    bool Reaches(int nShare) const { return nEdges * WHOLE >= nPixels * nShare; }
};

// Running sums of the edge bit along each row. They are kept in bytes and wrap round, which does no harm to figures
// under 256 pixels in width. Figures lie within the mask.
class EdgeCounts
{
  public:
    explicit EdgeCounts(const ConstPage &edgeMask);
    explicit operator bool() const { return bool(m_sums); } // false without memory

    const Box &Page() const { return m_page; }
    Tally Of(const Box &box) const;
    Tally Of(const Disc &disc, Half half = Half::BOTH) const;
    Tally OfUnion(const Disc &first, const Disc &second) const;

    // The edge pixels of the disc and of those 1, 2, 3... pixels to its right. Only the first must lie within the mask;
    // the counts of those that do not mean nothing.
    static constexpr int ABREAST = 32;
    using Abreast = std::array<std::uint16_t, ABREAST>;
    Abreast OfDiscsAbreast(const Disc &first) const;

  private:
    Tally OfSpan(int y, int xLeft, int xRight) const
    {
        return {std::uint8_t(m_sums.Row(y)[xRight + 1] - m_sums.Row(y)[xLeft]), xRight - xLeft + 1};
    }

    Box m_page;
    PageBuffer m_sums; // of the pixels left of a column
};
} // namespace holes
