// The page becomes a grid of 200 cells on its shorter side, in which all but nearly white cells are dark. Long dark
// runs are the ruled lines; a straight line is fitted to each, and the median of their slopes gives the angle, to about
// 0.2 degree. Beyond a few degrees the runs of a thin line get too short. On paper darker than 250 the only lines are
// the edges of the grid, and the angle is 0.
#include "marks/forms/correction/Angle.h"

#include "base/List.h"
#include "base/Threads.h"
#include "image/maps/Regions.h"
#include "marks/forms/Common.h"
#include "marks/forms/correction/Sampling.h"
#include "marks/forms/layout/CellGrid.h"

#include <cmath>

namespace omr
{
namespace
{
constexpr int BRIGHT_FROM = 250, SHORTEST_RUN = 15;
constexpr LogWording DETECTION = {
    .szIn = "Angle detection start!\n", .szOut = "Angle detection end!\n", .head = LogHead::TICKS};

// A grid as the lines of one direction see it.
struct LineView {
    Page grid;
    bool bUpright;

    int Length() const { return bUpright ? grid.nHeight : grid.nWidth; }
    int Lines() const { return bUpright ? grid.nWidth : grid.nHeight; }
    std::uint8_t &At(int nLine, int nAlong) const
    {
        return bUpright ? grid.Row(nAlong)[nLine] : grid.Row(nLine)[nAlong];
    }
};

void DropShortRuns(const LineView &view)
{
    for (int nLine = 0; nLine < view.Lines(); ++nLine)
        for (int nFrom = 0, nTo = 0; nFrom < view.Length(); nFrom = ++nTo) {
            while (nTo < view.Length() && view.At(nLine, nTo) == 0)
                ++nTo;
            for (int i = nFrom; i < nTo && nTo - nFrom < SHORTEST_RUN; ++i)
                view.At(nLine, i) = 255;
        }
}

// Of a thick line the two edges remain.
void HollowOut(const LineView &view)
{
    for (int i = 0; i < view.Length(); ++i) {
        bool bDarkBefore = view.At(0, i) == 0;
        for (int nLine = 1; nLine < view.Lines() - 1; ++nLine) {
            const bool bDark = view.At(nLine, i) == 0;
            if (bDarkBefore && bDark && view.At(nLine + 1, i) == 0)
                view.At(nLine, i) = 255;
            bDarkBefore = bDark;
        }
    }
}

// By least squares. Level and upright lines of one page give the same.
double SlopeOf(const RegionList &regions, const RegionRecord &line, bool bUpright)
{
    const auto forCells = [&](auto visit) {
        for (int y = line.minY; y <= line.maxY; ++y)
            for (int x = line.minX; x <= line.maxX; ++x)
                if (regions.labels[std::size_t(y) * regions.width + x] == std::uint32_t(line.label))
                    visit(x, y);
    };
    double dMeanX = 0, dMeanY = 0, dProducts = 0, dSquares = 0;
    forCells([&](int x, int y) { dMeanX += x, dMeanY += y; });
    dMeanX /= line.pixels;
    dMeanY /= line.pixels;
    forCells([&](int x, int y) {
        const double dx = x - dMeanX, dy = y - dMeanY;
        dProducts += dx * dy;
        dSquares += bUpright ? dy * dy : dx * dx;
    });
    return (bUpright ? -dProducts : dProducts) / dSquares;
}

bool AddSlopes(const ConstPage &grid, bool bUpright, List<double> &slopes)
{
    const PageBuffer lines = CopyOfPage(grid);
    if (!lines)
        return false;
    const LineView view{lines, bUpright};
    DropShortRuns(view);
    HollowOut(view);
    RegionList regions;
    if (RegionLabel(lines, &regions) != 0)
        return false;
    for (const RegionRecord &line : std::span(&regions.records[1], regions.count))
        if ((bUpright ? line.height : line.width) >= view.Length() >> 1 &&
            !slopes.Add(SlopeOf(regions, line, bUpright)))
            return false;
    return true;
}

// The one nearest to all others. Of the two medians of an even number it is the rounding of the sums that chooses.
double MostCentral(List<double> &slopes)
{
    std::ranges::sort(slopes);
    return std::ranges::min(slopes, {}, [&](double dSlope) {
        double dSpread = 0;
        for (const double dOther : slopes)
            dSpread += std::abs(dSlope - dOther);
        return dSpread;
    });
}

bool FindSlopes(const ConstPage &gray, List<double> &slopes)
{
    const int nShorter = std::min(gray.nWidth, gray.nHeight);
    if (nShorter <= GRID_CELLS)
        return true;
    const auto axis = [=](int nPixels) {
        const int nCells = int(std::int64_t(nPixels) * GRID_CELLS / nShorter);
        return GridAxis{nCells, double(nPixels - 1) / nCells};
    };
    const PageBuffer grid = CellMeans(gray, axis(gray.nWidth), axis(gray.nHeight));
    if (!grid)
        return false;
    SplitCells(grid, BRIGHT_FROM);
    return AddSlopes(grid, true, slopes) && AddSlopes(grid, false, slopes);
}

struct Position {
    double x, y;
};

// Positions come from one addition after the other, whose rounding is part of the result.
void RotateRow(const Sampling &sampling, std::uint8_t *pRow, Position position, double dSin, double dCos)
{
    const ConstPage &page = sampling.page;
    std::memset(pRow, 255, page.RowBytes());
    Positions positions;
    for (int x = 0; x < page.nWidth; x += STRETCH) {
        const int nCount = std::min(STRETCH, page.nWidth - x);
        for (int i = 0; i < nCount; ++i, position.x += dCos, position.y -= dSin) {
            positions.adX[i] = position.x;
            positions.adY[i] = position.y;
        }
        SampleStretch(sampling, positions, nCount, pRow + x * page.PixelBytes());
    }
}
} // namespace

int OMRAngleDetection(const ConstPage &gray, double &dAngle)
{
    constexpr double DEGREES = 57.29577951308238;
    const LogScope scope(LOG_API, LOG_HERE, DETECTION);
    List<double> slopes;
    if (!FindSlopes(gray, slopes)) {
        LogNoMemory(LOG_HERE);
        QM_LOG(TIMED, "Angle detection fail!\n");
        return ERR_LOWMEMORY;
    }
    if (!slopes.IsEmpty())
        dAngle = std::atan(MostCentral(slopes)) * DEGREES;
    return 0;
}

PageBuffer OMRRotateImage(const ConstPage &page, double dAngle)
{
    constexpr double RADIANS = 0.017453292519943278; // a little below pi / 180
    constexpr int FRACTION_BITS = 8;
    PageBuffer turned = MakePage(page.nWidth, page.nHeight, page.format);
    const Buffer<Position> starts = MakeBuffer<Position>(page.nHeight);
    if (!turned || !starts)
        return {};
    const double dSin = std::sin(dAngle * -RADIANS), dCos = std::cos(dAngle * -RADIANS);
    const int cx = page.nWidth / 2, cy = page.nHeight / 2;
    starts[0] = {cx - (cy * dSin + cx * dCos), cx * dSin - cy * dCos + cy};
    for (int y = 1; y < page.nHeight; ++y)
        starts[y] = {starts[y - 1].x + dSin, starts[y - 1].y + dCos};
    const Sampling sampling = {page, std::nextafter(double(page.nWidth), 0), std::nextafter(double(page.nHeight), 0),
                               FRACTION_BITS};
    ForRows(page.nHeight, [&](int y) { RotateRow(sampling, turned.Row(y), starts[y], dSin, dCos); });
    return turned;
}
} // namespace omr
