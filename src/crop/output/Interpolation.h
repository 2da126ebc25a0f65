// Each row of the output is a straight line through the source, whatever the skew and the right angle it is turned by.
// Its pixels are mixed from the four source pixels round each point, in fixed point.
#pragma once

#include "crop/borders/Slant.h"
#include "crop/engine/Records.h"

namespace crop
{
constexpr int POSITION_BITS = 11, POSITION_ONE = 1 << POSITION_BITS; // the fraction of a source position

// The skew in such fractions.
struct FixedTurn {
    int nSinX, nSinY, nCos;
};

inline FixedTurn FixedTurnOf(const PixelSlant &slant)
{
    return {tr(slant.dSinX * POSITION_ONE), tr(slant.dSinY * POSITION_ONE), tr(slant.dCos * POSITION_ONE)};
}

struct Span {
    int nFirst = 0, nEnd = 0;

    int Length() const { return nEnd - nFirst; }
};

struct SourceLine {
    std::int64_t llX, llY; // of output pixel 0
    int dx, dy;            // from one to the next

    std::int64_t X(int i) const { return llX + std::int64_t(i) * dx; }
    std::int64_t Y(int i) const { return llY + std::int64_t(i) * dy; }
    // The source pixel in which the point lies.
    CDCPoint Pixel(int i) const { return {int(X(i) >> POSITION_BITS), int(Y(i) >> POSITION_BITS)}; }
    // The output pixels whose source pixel lies in these columns and rows. Even an empty result lies within `pixels`.
    Span Within(Span pixels, Span columns, Span rows) const;
};

// The page with the rows kept above it, which count down from -1, and those that follow it.
struct JoinedSource {
    SourceRows page;      // its row table is valid for all of `rows`, negative ones included
    Span rows;            // kept rows, the page's own, and those that follow
    CDCColumnMap columns; // where bad columns are to be filled, else empty

    Span Columns() const { return {0, page.nWidth}; }
    // The column that is read in place of x, which may lie outside the page.
    int ColumnFor(int x) const
    {
        if (!columns.pPOIPos)
            return std::clamp(x, 0, page.nWidth - 1);
        return columns.pPOIPos[std::clamp(x, -1, page.nWidth)];
    }
};

class Interpolation
{
  public:
    // The output is gray for a gray source, else any layout of colour. False when there is no memory.
    Interpolation(const JoinedSource &source, Format output);
    explicit operator bool() const { return m_bReady; }

    // All these pixels of the row lie within the source. A fourth byte becomes 0.
    void Render(const SourceLine &line, Span pixels, std::uint8_t *pRow) const;

  private:
    void FindEvenRows();
    bool FindFilledColumns();
    void RenderPlainly(const SourceLine &line, Span pixels, std::uint8_t *pRow) const;
    Span RenderQuickly(const SourceLine &line, Span pixels, std::uint8_t *pRow) const;

    JoinedSource m_source;
    Format m_output;
    ConstPage m_even;      // the page from its top, as far as its rows are evenly spaced
    Buffer<Span> m_filled; // columns whose pixels take from a bad one
    int m_nFilled = 0;
    bool m_bReady;
};
} // namespace crop
