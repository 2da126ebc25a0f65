// Whether a region is print or a few specks. In print, more than a quarter of the lines, or of the columns, of the
// region's box cross several edges each.
#include "analysis/blank/current/Analysis.h"

#include <cstdlib>

namespace blank
{
namespace
{
constexpr int STRONG = 4;      // a line or column counts from so many transitions on
constexpr int GLARE = 250;     // a line or column with a brighter pixel never counts
constexpr int SHADOW_STEP = 6; // levels between the two sides of a sheet's edge

// The right column and the bottom line are not part of the box.
struct Box {
    int nLeft, nTop, nRight, nBottom;

    int Width() const { return std::abs(nRight - nLeft); }
    int Height() const { return std::abs(nBottom - nTop); }
    int ColumnQuota() const { return Width() / 4 + 1; }
    int LineQuota() const { return Height() / 4 + 1; }
    Box Inside(const ConstPage &page, int nMargin) const
    {
        return {std::max(nLeft, nMargin), std::max(nTop, nMargin), std::min(nRight, page.nWidth - nMargin - 1),
                std::min(nBottom, page.nHeight - nMargin - 1)};
    }
};

// The three colours of a pixel; on a gray page it and the two to its right. Beyond an edge lies the pixel at that edge.
class Triples
{
  public:
    explicit Triples(const ConstPage &page)
        : m_page(page), m_nPixelBytes(page.PixelBytes()), m_nRed(LayoutOf(page.format).nRed)
    {
    }

    std::array<int, 3> At(int x, int y) const
    {
        const std::uint8_t *pRow = m_page.Row(std::min(y, m_page.nHeight - 1)) + m_nRed;
        const int nFirst = std::min(x, m_page.nWidth - 1) * m_nPixelBytes;
        const int nLast = m_page.nWidth * m_nPixelBytes - 1;
        return {pRow[nFirst], pRow[std::min(nFirst + 1, nLast)], pRow[std::min(nFirst + 2, nLast)]};
    }

  private:
    ConstPage m_page;
    int m_nPixelBytes, m_nRed;
};

bool IsTransition(const std::array<int, 3> &one, const std::array<int, 3> &other, const Limits &limits)
{
    for (int i = 0; i < 3; ++i)
        if (std::abs(one[i] - other[i]) > limits.nThresholdOfTransition &&
            std::min(one[i], other[i]) < limits.nThresholdOfGradation)
            return true;
    return false;
}

// Counts, up to STRONG, the pixels of a line or column that make a transition with the next pixel or the third from
// them. Returns 0 when it meets glare.
int CountTransitions(const Triples &page, Point at, Point step, int nLength, const Limits &limits)
{
    int nTransitions = 0;
    for (int i = 0; i < nLength; ++i, at = {at.x + step.x, at.y + step.y}) {
        const std::array<int, 3> pixel = page.At(at.x, at.y);
        if (pixel[1] > GLARE)
            return 0;
        if (nTransitions < STRONG)
            nTransitions += IsTransition(pixel, page.At(at.x + step.x, at.y + step.y), limits) ||
                            IsTransition(pixel, page.At(at.x + 3 * step.x, at.y + 3 * step.y), limits);
    }
    return nTransitions;
}

struct ColumnCounts {
    int nStrong = 0;
    int nWeak = 0; // with any transition
};

ColumnCounts CountColumns(const Triples &page, const Box &box, const Limits &limits)
{
    ColumnCounts columns;
    for (int x = box.nLeft; x < box.nRight; ++x) {
        const int nTransitions = CountTransitions(page, {x, box.nTop}, {0, 1}, box.nBottom - box.nTop, limits);
        columns.nStrong += nTransitions >= STRONG;
        columns.nWeak += nTransitions > 0;
    }
    return columns;
}

bool HasDenseLines(const Triples &page, const Box &box, const Limits &limits)
{
    if (box.LineQuota() < limits.nMinWidth)
        return false;
    int nStrong = 0;
    for (int y = box.nTop; y < box.nBottom && nStrong < box.LineQuota(); ++y)
        nStrong += CountTransitions(page, {box.nLeft, y}, {1, 0}, box.nRight - box.nLeft, limits) >= STRONG;
    return nStrong >= box.LineQuota();
}

// The mean of the green channel or of the gray level; nothing for a box without pixels.
std::optional<int> MeanLevel(const Triples &page, const Box &box)
{
    if (box.nLeft >= box.nRight || box.nTop >= box.nBottom)
        return {};
    std::int64_t llSum = 0;
    for (int y = box.nTop; y < box.nBottom; ++y)
        for (int x = box.nLeft; x < box.nRight; ++x)
            llSum += page.At(x, y)[1];
    return int(llSum / (std::int64_t(box.Width()) * box.Height()));
}

// True when the region is only the shadow of the sheet's edge. The backing is not black, the box lies within 20 mm of
// an end of the page, an edge crosses most of its columns, and the tones above and below it differ.
bool IsShadowOfSheet(const Analysis &analysis, std::int64_t llPoints, const Box &box, int nWeakColumns)
{
    const ConstPage &page = analysis.job.page;
    const int n20mm = analysis.limits.nWidth20mm;
    const bool bNearEnd = box.nTop > page.nHeight - n20mm || box.nBottom < n20mm;
    if (llPoints >= 1.5 * page.nWidth || analysis.nBacking <= 50 || !bNearEnd || nWeakColumns <= 3 * box.ColumnQuota())
        return false;
    const auto meanOfLines = [&](int yFrom, int yTo) {
        return MeanLevel(Triples(page), {n20mm, yFrom, page.nWidth - n20mm, yTo});
    };
    const std::optional<int> below = meanOfLines(box.nBottom + 50, std::min(box.nBottom + 100, page.nHeight - 2));
    if (!below)
        return false;
    const std::optional<int> above = box.nTop >= 100 ? meanOfLines(0, box.nTop - 50) : meanOfLines(1, box.nTop / 2);
    return above && std::abs(*below - *above) > SHADOW_STEP;
}

// How many of nLanes lanes, nAcross bytes apart, have enough pixels that differ from the one nToOther bytes on.
int CountStrongLanes(const std::uint8_t *pFirst, int nLanes, std::ptrdiff_t nAcross, int nLength, std::ptrdiff_t nAlong,
                     std::ptrdiff_t nToOther)
{
    int nStrong = 0;
    for (int nLane = 0; nLane < nLanes; ++nLane) {
        const std::uint8_t *pLane = pFirst + nLane * nAcross;
        int nTransitions = 0;
        for (int i = 0; i < nLength; ++i)
            nTransitions += pLane[i * nAlong] != pLane[i * nAlong + nToOther];
        nStrong += nTransitions >= STRONG;
    }
    return nStrong;
}
} // namespace

bool IsDenseInLevels(const ConstPage &levels, int nEdgeMargin, const ContentRegion &region, bool bLargest)
{
    const Box box =
        Box{region.nLeft - 3, region.nTop - 3, region.nRight + 3, region.nBottom + 3}.Inside(levels, nEdgeMargin);
    const std::uint8_t *pCorner = levels.Row(box.nTop) + box.nLeft;
    const std::ptrdiff_t nLine = levels.nBytesPerLine, nBelow = bLargest ? nLine : nLine + 1;
    return CountStrongLanes(pCorner, box.Height(), nLine, box.Width(), 1, 1) >= box.LineQuota() ||
           CountStrongLanes(pCorner, box.Width(), 1, box.Height(), nLine, nBelow) >= box.ColumnQuota();
}

bool IsContentOnPage(const Analysis &analysis, const Information &information, const ContentRegion &region,
                     bool bLargest, std::int64_t &llAreaSum)
{
    const Limits &limits = analysis.limits;
    const Triples page(analysis.job.page);
    const auto onPage = [&](int nReduced) { return (nReduced + 1) * analysis.nScale; };
    const Box box =
        Box{onPage(region.nLeft) - 5, onPage(region.nTop) - 5, onPage(region.nRight) + 7, onPage(region.nBottom) + 7}
            .Inside(analysis.job.page, analysis.nScale * information.nEdgeMargin);

    const ColumnCounts columns = CountColumns(page, box, limits);
    const bool bDenseColumns = box.ColumnQuota() >= limits.nMinWidth && columns.nStrong >= box.ColumnQuota();
    if (!bDenseColumns && !HasDenseLines(page, box, limits))
        return false;

    llAreaSum += std::int64_t(box.Width()) * box.Height();
    const double dDensity = region.nPoints / double(llAreaSum) * (bLargest ? limits.dResolutionArea : 100.0);
    if (llAreaSum <= limits.nAreaTH || dDensity < 1.0)
        return false;
    return !IsShadowOfSheet(analysis, information.list.llCount, box, columns.nWeak);
}
} // namespace blank
