// Measuring the two pages of a book. The angle of a page is the whole degree at which the outlines of its print fall
// most into one column and one row. Its mesh is a straight one over the print, up to the binding: the curve of the
// paper is not measured. Each page is handled in a frame of its own, turned so that x runs from its outer edge to the
// binding and y along the binding.
#include "image/Geometry.h"
#include "repair/books/Flattening.h"
#include "repair/Pixels.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace books
{
namespace
{
constexpr int CELLS = BSCPageGrid::CELLS, CELL_BITS = 4;

// With cosine and sine in 1/1024.
class Turn
{
  public:
    explicit Turn(int nDegrees)
        : m_llCos(std::int64_t(std::cos(nDegrees * DEGREE) * 1024)),
          m_llSin(std::int64_t(std::sin(nDegrees * DEGREE) * 1024))
    {
    }
    SCPoint Of(SCPoint point) const { return By(point, m_llSin); }
    SCPoint Back(SCPoint point) const { return By(point, -m_llSin); }

  private:
    static constexpr double DEGREE = 0.017453292519943295;

    SCPoint By(SCPoint p, std::int64_t llSin) const
    {
        return {int((p.x * m_llCos - p.y * llSin) >> 10), int((p.y * m_llCos + p.x * llSin) >> 10)};
    }

    std::int64_t m_llCos, m_llSin;
};

std::span<const SCContourRecord> OuterOf(const SCContourContext &contours)
{
    return {contours.outer.records.get(), std::size_t(contours.outer.count)};
}

std::span<const SCPoint> PointsOf(const SCContourRecord &contour)
{
    return {contour.points, std::size_t(contour.count)};
}

std::array<SCPoint, 4> CornersOf(const SCContourRecord &c)
{
    return {{{c.minX, c.minY}, {c.maxX, c.minY}, {c.minX, c.maxY}, {c.maxX, c.maxY}}};
}

// The page whose angle a contour tells; -1 near the frame, and near the binding, where the paper bends.
int PageToldBy(const SCContourRecord &contour, std::int64_t llWidth, std::int64_t llHeight, const BSCBindingLine &line)
{
    const double dA = line.nA, dB = line.nB;
    const auto llNear = std::int64_t(std::sqrt(dA * dA + dB * dB) * double(llWidth + llHeight) * 0.125);
    if (contour.minX < llWidth / 64 || contour.maxX > 63 * llWidth / 64 || contour.minY < llHeight / 64 ||
        contour.maxY > 63 * llHeight / 64 || std::ranges::any_of(CornersOf(contour), [&](SCPoint corner) {
            return std::abs(line.ValueAt(corner)) < llNear;
        }))
        return -1;
    const std::int64_t llSide = line.ValueAt({contour.centerX, contour.centerY});
    return (line.nC > 0 ? llSide : -llSide) > 0 ? 0 : 1;
}

// A page in its own frame.
struct TurnedPage {
    Turn turn;
    SCPoint aBindingEnds[2];
    int xOuter = 0, yTop = 0, yBottom = 0;

    SCPoint BindingAt(int y) const
    {
        const auto &[first, second] = aBindingEnds;
        if (first.y == second.y)
            return {first.x, y};
        LineEquation line;
        LineThroughPoints(first.x, first.y, second.x, second.y, &line);
        return BSCBindingLine{line.a, line.b, line.c, true}.PointAt(y);
    }
};

TurnedPage MeasurePage(const ConstPage &sideMask, const SCContourContext &contours, const BSCBindingLine &line,
                       int nPage, int nAngle)
{
    const Turn turn(nAngle + 180 * nPage - (line.bVertical ? 0 : 90));
    const int nFar = sideMask.nWidth + sideMask.nHeight;
    TurnedPage page = {turn,
                       {turn.Of(line.PointAt(0)), turn.Of(line.PointAt(LengthAlong(sideMask, line.bVertical) - 1))},
                       nFar,
                       nFar,
                       -nFar};
    const auto isOnPage = [&](SCPoint point) { return (sideMask.Row(point.y)[point.x] & BEYOND_BINDING) == nPage; };
    const auto take = [&](SCPoint point) {
        const SCPoint turned = turn.Of(point);
        page.xOuter = std::min(page.xOuter, turned.x);
        page.yTop = std::min(page.yTop, turned.y);
        page.yBottom = std::max(page.yBottom, turned.y);
    };
    for (const SCContourRecord &contour : OuterOf(contours))
        if (std::ranges::any_of(CornersOf(contour), isOnPage))
            for (const SCPoint point : PointsOf(contour))
                if (isOnPage(point))
                    take(point);
    if (page.yTop > page.yBottom)
        for (const int nEnd : {0, LengthAlong(sideMask, line.bVertical) - 1})
            take(BSCBindingLine::PointOf(line.bVertical, nEnd, nPage * (LengthAcross(sideMask, line.bVertical) - 1)));
    return page;
}

// Both pages get the stretch of the binding that either covers. Page 1 is upside down to page 0, whose top is the upper
// end of a vertical binding and the right end of a horizontal one.
void ShareBinding(TurnedPage &first, TurnedPage &second, bool bVertical)
{
    const auto endOf = [](const TurnedPage &page, int y) { return page.turn.Back(page.BindingAt(y)); };
    const auto down = [=](SCPoint point) { return bVertical ? point.y : -point.x; };
    const SCPoint top = std::ranges::min(endOf(second, second.yBottom), endOf(first, first.yTop), {}, down);
    const SCPoint bottom = std::ranges::max(endOf(second, second.yTop), endOf(first, first.yBottom), {}, down);
    first.yTop = first.turn.Of(top).y;
    first.yBottom = first.turn.Of(bottom).y;
    second.yTop = second.turn.Of(bottom).y;
    second.yBottom = second.turn.Of(top).y;
}

// Node n of the 17 from one point to the other.
SCPoint Between(SCPoint from, SCPoint to, int n)
{
    return {((CELLS - n) * from.x + n * to.x) >> CELL_BITS, ((CELLS - n) * from.y + n * to.y) >> CELL_BITS};
}

BSCPageGrid GridOf(const TurnedPage &page, int nPage, bool bVertical)
{
    const SCPoint topInner = page.BindingAt(page.yTop), bottomInner = page.BindingAt(page.yBottom);
    const int nAcross = std::max(std::max(topInner.x, bottomInner.x) - page.xOuter + 1, 0);
    const int nAlong = std::max(page.yBottom - page.yTop + 1, 0);
    BSCPageGrid grid = {{}, bVertical ? nAcross : nAlong, bVertical ? nAlong : nAcross};
    for (int c = 0; c <= CELLS; ++c)
        for (int r = 0; r <= CELLS; ++r) {
            SCPoint node = bVertical ? SCPoint{c, r} : SCPoint{r, CELLS - c};
            if (nPage == 1)
                node = {CELLS - node.x, CELLS - node.y};
            const SCPoint top = Between({page.xOuter, page.yTop}, topInner, node.x);
            const SCPoint bottom = Between({page.xOuter, page.yBottom}, bottomInner, node.x);
            grid.aNodes[c][r] = page.turn.Back(Between(top, bottom, node.y));
        }
    return grid;
}
} // namespace

std::optional<PageAngles> BSCPageAngles(int nWidth, int nHeight, const BSCBindingLine &line,
                                        const SCContourContext &contours)
{
    const int nReach = int(std::sqrt(double(nWidth) * nWidth + double(nHeight) * nHeight)) + 1;
    const Buffer<int> counts = MakeRows<int>(4, nReach);
    if (!counts) {
        repair::NoMemory(LOG_HERE);
        return std::nullopt;
    }
    const std::span columns(counts.get(), 2 * std::size_t(nReach)), rows(columns.end(), columns.size());
    PageAngles angles = {};
    for (const int nPage : {0, 1})
        for (int nAngle = -45, nBest = 0; nAngle < 45; ++nAngle) {
            const Turn turn(nAngle);
            std::fill_n(counts.get(), 2 * columns.size(), 0);
            for (const SCContourRecord &contour : OuterOf(contours))
                if (PageToldBy(contour, nWidth, nHeight, line) == nPage)
                    for (const SCPoint point : PointsOf(contour)) {
                        ++columns[turn.Of(point).x + nReach];
                        ++rows[turn.Of(point).y + nReach];
                    }
            if (const int nScore = std::ranges::max(columns) + std::ranges::max(rows); nScore > nBest) {
                nBest = nScore;
                angles[nPage] = nAngle;
            }
        }
    return angles;
}

PageGrids BSCBuildPageGrids(const ConstPage &sideMask, const SCContourContext &contours, const BSCBindingLine &line,
                            const PageAngles &angles)
{
    TurnedPage first = MeasurePage(sideMask, contours, line, 0, angles[0]);
    TurnedPage second = MeasurePage(sideMask, contours, line, 1, angles[1]);
    ShareBinding(first, second, line.bVertical);
    return {GridOf(first, 0, line.bVertical), GridOf(second, 1, line.bVertical)};
}
} // namespace books
