// A cell is swept along its longer side. At each step a straight run leads from that side to the opposite one, in the
// form as in the scan, and the pixels of the run are sampled at even distances. Which way the runs go changes only the
// rounding of the positions; the pixels are made row by row either way.
#include "marks/forms/correction/Warp.h"

#include "marks/forms/correction/Sampling.h"
#include "platform/Vectors.h"

#include <algorithm>

namespace omr
{
namespace
{
constexpr int FRACTION_BITS = 12;
constexpr double OUTSIDE = -1;

// In the scan: where it begins, and how far it leads.
struct Run {
    double x, y, dx, dy;
};

// From the side between the corners 0 and nAlong to the opposite one, at the share dAlong of their length.
Run RunAt(const Quad &quad, int nAlong, double dAlong)
{
    const auto between = [=](double dFrom, double dTo) { return dFrom + dAlong * (dTo - dFrom); };
    const OMRPoint farStart = quad[3 - nAlong], farEnd = quad[3];
    const double x = between(quad[0].x, quad[nAlong].x), y = between(quad[0].y, quad[nAlong].y);
    return {x, y, between(farStart.x, farEnd.x) - x, between(farStart.y, farEnd.y) - y};
}

VECTOR_FORMS void StepAlongRun(double *pdPositions, double dStart, double dWay, int nFirstStep, double dSteps,
                               int nCount)
{
#pragma omp simd
    for (int i = 0; i < nCount; ++i)
        pdPositions[i] = dStart + (nFirstStep + i) * dWay / dSteps;
}

VECTOR_FORMS void StepOnRuns(double *pdPositions, const double *pdStarts, const double *pdWays, int nStep,
                             double dSteps, int nCount)
{
#pragma omp simd
    for (int i = 0; i < nCount; ++i)
        pdPositions[i] = pdStarts[i] + nStep * pdWays[i] / dSteps;
}

// What is to be drawn of a cell. It begins in the cell's first column.
struct CellPart {
    Sampling sampling;
    const Quad &inScan;
    double dWidth, dHeight; // of the whole cell
    Page pixels;            // of the form
    int nFirstRow;          // in the cell

    int StretchAt(int x) const { return std::min(STRETCH, pixels.nWidth - x); }
    void Sample(const Positions &positions, int x, int y) const
    {
        SampleStretch(sampling, positions, StretchAt(x), pixels.Row(y) + x * pixels.PixelBytes());
    }
};

void DrawWithLevelRuns(const CellPart &part)
{
    Positions positions;
    for (int y = 0; y < part.pixels.nHeight; ++y) {
        const Run run = RunAt(part.inScan, 2, (part.nFirstRow + y) / part.dHeight);
        for (int x = 0; x < part.pixels.nWidth && run.dx != 0; x += part.StretchAt(x)) {
            StepAlongRun(positions.adX, run.x, run.dx, x, part.dWidth, part.StretchAt(x));
            StepAlongRun(positions.adY, run.y, run.dy, x, part.dWidth, part.StretchAt(x));
            part.Sample(positions, x, y);
        }
    }
}

void DrawWithUprightRuns(const CellPart &part)
{
    Positions starts, ways, positions;
    for (int x = 0; x < part.pixels.nWidth; x += part.StretchAt(x)) {
        for (int i = 0; i < part.StretchAt(x); ++i) {
            const Run run = RunAt(part.inScan, 1, (x + i) / part.dWidth);
            starts.adX[i] = run.x;
            starts.adY[i] = run.dy != 0 ? run.y : OUTSIDE;
            ways.adX[i] = run.dx;
            ways.adY[i] = run.dy;
        }
        for (int y = 0; y < part.pixels.nHeight; ++y) {
            StepOnRuns(positions.adX, starts.adX, ways.adX, part.nFirstRow + y, part.dHeight, part.StretchAt(x));
            StepOnRuns(positions.adY, starts.adY, ways.adY, part.nFirstRow + y, part.dHeight, part.StretchAt(x));
            part.Sample(positions, x, y);
        }
    }
}
} // namespace

void OMRWarpCell(const ConstPage &scan, const Cell &cell, const Page &form, int yFrom, int yTo)
{
    const int nTop = std::max(cell.nTop, yFrom), nBottom = std::min(cell.nBottom, yTo - 1);
    const int nRight = std::min(cell.nRight, form.nWidth - 1);
    if (cell.nRight <= cell.nLeft || cell.nBottom <= cell.nTop || nRight < cell.nLeft || nBottom < nTop)
        return;
    const CellPart part = {.sampling = {scan, scan.nWidth - 1.0, scan.nHeight - 2.0, FRACTION_BITS},
                           .inScan = cell.inScan,
                           .dWidth = double(cell.nRight - cell.nLeft),
                           .dHeight = double(cell.nBottom - cell.nTop),
                           .pixels = form.Region(cell.nLeft, nTop, nRight - cell.nLeft + 1, nBottom - nTop + 1),
                           .nFirstRow = nTop - cell.nTop};
    (part.dWidth >= part.dHeight ? DrawWithUprightRuns : DrawWithLevelRuns)(part);
}
} // namespace omr
