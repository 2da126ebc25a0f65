// Carries the eight edge points from the label image into the gray image, and moves each onto the edge that shows
// there within a millimetre. Where none shows, a point stays where the scale puts it.
#include "multicrop/fit/Fit.h"

namespace multicrop
{
namespace
{
// A point at the rim of the test area gets back the margin that was cut off there.
Point ToGray(const Fit &fit, Point point)
{
    constexpr int RIM = 2;
    const AnalysisImages &images = fit.images;
    for (const Side start : {LEFT, TOP}) {
        const Side end = Opposite(start);
        int &n = point.Across(start);
        if (n <= RIM)
            n -= images.reduce[start];
        if (n >= BorderOf(fit.labels)[end] - RIM)
            n += images.reduce[end];
        n = std::clamp(Whole((n + images.reduce[start]) * images.ScaleRatio.Across(start)), 0, BorderOf(fit.gray)[end]);
    }
    return point;
}

// The lines round a point from the outside in, each read from the point's end of the side.
class Window
{
  public:
    Window(const Fit &fit, EdgePoint point, Point centre) : m_fit(fit), m_side(SideOf(point)), m_gray(fit.gray, m_side)
    {
        const auto Round = [](int nCentre, int nReach, int nLeast, int nMost, bool bUpward) {
            const int nLow = std::max(nCentre - nReach, nLeast), nHigh = std::min(nCentre + nReach, nMost);
            return bUpward ? Walk{nLow, nHigh} : Walk{nHigh, nLow, -1};
        };
        lines = Round(centre.Across(m_side), fit.PixelsAcross(m_side, 1), 0, m_gray.nDepth - 1, IsStart(m_side));
        along =
            Round(centre.Along(m_side), fit.PixelsAcross(StartOf(m_side), 1), 1, m_gray.nLength - 2, IsFirstEnd(point));
    }

    Walk lines, along;

    // On this line and the next, against the pixels read before.
    bool IsForeground(int nLine, int n) const
    {
        const int nNext = nLine + lines.nStep, nBefore = n - along.nStep;
        return m_fit.IsForeground(m_gray(nLine, n), m_gray(nLine, nBefore)) &&
               m_fit.IsForeground(m_gray(nNext, n), m_gray(nNext, nBefore));
    }

    Point At(int nLine, int n) const { return PointAt(m_side, nLine, n); }

  private:
    const Fit &m_fit;
    Side m_side;
    SideView m_gray;
};

std::optional<Point> FirstRun(const Window &window)
{
    for (int nLine = window.lines.nFirst; window.lines.Holds(nLine); nLine += window.lines.nStep)
        for (int n = window.along.nFirst, nRun = 0; window.along.Holds(n); n += window.along.nStep) {
            nRun = window.IsForeground(nLine, n) ? nRun + 1 : 0;
            if (nRun == EDGE_RUN)
                return window.At(nLine, n);
        }
    return std::nullopt;
}

// The first foreground of the first line that has enough of it, or clearly more than the line before.
std::optional<Point> FirstWideLine(const Window &window, int nEnough)
{
    constexpr int WIDER = 2;
    int nBefore = 0;
    for (int nLine = window.lines.nFirst; window.lines.Holds(nLine); nLine += window.lines.nStep) {
        int nCount = 0, nFirst = 0;
        for (int n = window.along.nFirst; window.along.Holds(n); n += window.along.nStep) {
            if (!window.IsForeground(nLine, n))
                continue;
            if (++nCount == 1)
                nFirst = n;
            if (nCount >= nEnough || (nBefore != 0 && nCount > nBefore + WIDER))
                return window.At(nLine, nFirst);
        }
        nBefore = nCount;
    }
    return std::nullopt;
}
} // namespace

void MoveEdgePointsToGray(Fit &fit)
{
    const int nWideLine = 3 * fit.images.resolution.nX / TEST_DPI;
    for (int i = 0; i < EDGE_POINTS; ++i) {
        const Point scaled = ToGray(fit, fit.points[i]);
        const Window window(fit, EdgePoint(i), scaled);
        fit.points[i] = (i == BOTTOM_LEFT ? FirstWideLine(window, nWideLine) : FirstRun(window)).value_or(scaled);
    }
    LogEdgePoints(fit, "coordinate based on raw_image:  \n  ");
}
} // namespace multicrop
