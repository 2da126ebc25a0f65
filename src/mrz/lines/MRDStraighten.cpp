// Every column is resampled by itself: shifted above the first line and below the last, stretched between two lines.
// What would come from outside the strip is black in the gray strip and paper in the other. A pixel that any ink
// reaches becomes ink, so strokes grow by up to a row.
#include "mrz/lines/MRDStraighten.h"

#include "base/Threads.h"

#include <algorithm>

namespace mrz
{
namespace
{
template <class SourceRow> void ResampleRow(const Strips &src, const Strips &dst, int y, SourceRow sourceRow)
{
    const int nWidth = src.Width();
    const std::uint8_t *const pGray = src.gray.pPixels, *const pBW = src.bw.pPixels;
    std::uint8_t *const pNewGray = dst.gray.Row(y), *const pNewBW = dst.bw.Row(y);
    for (int x = 0; x < nWidth; ++x) {
        const double dRow = sourceRow(x);
        // Interpolation reads row nRow and the one after it, so the limit keeps nRow + 1 within
        // the strip. A dRow between -1 and 0 is truncated to row 0 and leaves a negative fraction.
        if (dRow > -1 && dRow < STRIP_ROWS - 1) {
            const int nRow = int(dRow);
            const std::size_t nAt = std::size_t(nRow) * nWidth + x;
            pNewGray[x] = Interpolate(pGray + nAt, nWidth, dRow - nRow);
            pNewBW[x] = Interpolate(pBW + nAt, nWidth, dRow - nRow) != 0 ? INK : 0;
        } else {
            pNewGray[x] = pNewBW[x] = 0;
        }
    }
}
} // namespace

// Column xTo is left out, so pieces that share an end do not overlap. The curve's bounds are not
// checked here; callers must keep to them.
void DrawSlope(std::span<double> curve, int xFrom, int xTo, double dX, double dY, double dSlope)
{
    for (int x = xFrom; x < xTo; ++x)
        curve[x] = (x - dX) * dSlope + dY;
}

void CurveThroughBoxes(std::span<const MRDCharBox> boxes, std::span<double> curve)
{
    std::ranges::fill(curve, 0);
    for (std::size_t i = 1; i < boxes.size(); ++i) {
        const MRDCharBox &a = boxes[i - 1], &b = boxes[i];
        const int nRun = int(b.CenterX() - a.CenterX()), nRise = int(b.CenterY() - a.CenterY());
        // The first and last pieces run on to the edges. Centres (10, 40) and (30, 45) give a
        // slope of 0.25, so column 0 gets 37.5. Boxes at the same column get a level piece instead
        // of a division by zero.
        const int xFrom = i == 1 ? 0 : int(a.CenterX());
        const int xTo = i + 1 == boxes.size() ? int(curve.size()) : int(b.CenterX());
        DrawSlope(curve, xFrom, xTo, a.CenterX(), a.CenterY(), nRun == 0 ? 0 : double(nRise) / nRun);
    }
    for (const MRDCharBox &box : boxes)
        std::ranges::fill(curve.subspan(box.nLeft, box.Width()), box.CenterY());
}

void Straighten(Strips &strips, StripWork &work, std::span<const double> rows)
{
    const int nLast = int(rows.size()) - 1;
    // Each call writes only row y of the spare strips and reads the old ones, so the rows can be
    // done in any order.
    ForRows(STRIP_ROWS, [&](int y) {
        // Takes output row y from as far off the curve as y is off the line's target row: with
        // target 40 and curve 43, row 38 is read from row 41.
        const auto shiftWith = [&](int nLine) {
            const double *const pdCurve = work.Curve(nLine).data(), dRow = rows[nLine];
            ResampleRow(strips, work.spare, y, [=](int x) { return y - (dRow - pdCurve[x]); });
        };
        // Exactly on a target row this yields that line's curve, so it joins the shifted parts
        // without a jump. Targets 40 and 90 with curves 43 and 88 give 65.5 for row 65. The
        // targets must ascend, as their distance is the divisor.
        const auto stretchBelow = [&](int nLine) {
            const double *const pdUpper = work.Curve(nLine).data(), *const pdLower = work.Curve(nLine + 1).data();
            const double dDistance = rows[nLine + 1] - rows[nLine], dBelow = y - rows[nLine];
            ResampleRow(strips, work.spare, y,
                        [=](int x) { return (pdLower[x] - pdUpper[x]) / dDistance * dBelow + pdUpper[x]; });
        };
        if (y < rows[0])
            shiftWith(0);
        else if (nLast == 1 ? y <= rows[1] : y < rows[1])
            stretchBelow(0);
        else if (y >= rows[nLast])
            shiftWith(nLast);
        else
            stretchBelow(1);
    });
    // The old pixels become the spare memory of the next call, so nothing is copied.
    std::swap(strips, work.spare);
}
} // namespace mrz
