// Each of the 16 x 16 cells of a flat page takes its pixels from between its four nodes, bilinearly in 1/128 pixel. The
// first and the last row of a cell lie on its nodes, so a row and a column are doubled wherever two cells meet.
#include "repair/books/Flattening.h"

#include "base/Threads.h"
#include "image/PixelFormats.h"
#include "repair/Pixels.h"

#include <algorithm>
#include <cmath>

namespace books
{
namespace
{
constexpr int CELLS = BSCPageGrid::CELLS;
constexpr int FRACTION_BITS = 7, ONE = 1 << FRACTION_BITS;

// Two neighbouring columns or rows of the source. Outside it both weights are 0.
struct Neighbours {
    int anPlaces[2] = {}, anWeights[2] = {};
};

Neighbours NeighboursOf(double dPlace, int nLength)
{
    const auto llPlace = std::int64_t(dPlace), llFirst = llPlace >> FRACTION_BITS;
    if (llFirst < -1 || llFirst >= nLength)
        return {};
    const int nFirst = int(llFirst), nFraction = int(llPlace & (ONE - 1));
    return {{std::max(nFirst, 0), std::min(nFirst + 1, nLength - 1)}, {ONE - nFraction, nFraction}};
}

void SamplePixel(const ConstPage &src, const Neighbours &columns, const Neighbours &rows, std::uint8_t *pTo, Format to)
{
    const auto channel = [&](int nByte) {
        int nSum = 0;
        for (const int j : {0, 1})
            for (const int i : {0, 1})
                nSum += src.Row(rows.anPlaces[j])[columns.anPlaces[i] * src.PixelBytes() + nByte] * rows.anWeights[j] *
                        columns.anWeights[i];
        return std::uint8_t(nSum >> 2 * FRACTION_BITS);
    };
    const PixelLayout from = LayoutOf(src.format);
    const std::uint8_t abyColor[] = {channel(from.nRed), channel(from.nGreen), channel(from.nBlue)};
    if (to == Format::GRAY)
        *pTo = WeighGray(abyColor[0], abyColor[1], abyColor[2]); // of a gray source, its level
    else
        std::ranges::copy(abyColor, pTo + LayoutOf(to).nRed);
}

// The steps from the first row or column of a cell to its last. A single one lies on the first nodes.
int StepsOf(int nLength)
{
    return std::max(nLength - 1, 1);
}

void WarpCell(const ConstPage &src, const SCPoint *pLeftNodes, const SCPoint *pRightNodes, const Page &cell)
{
    const int nDown = StepsOf(cell.nHeight), nAcross = StepsOf(cell.nWidth);
    const double dPerRow = 1.0 / nDown, dPerColumn = 1.0 / nAcross;
    for (int y = 0; y < cell.nHeight; ++y) {
        const auto inRow = [&](const SCPoint *pNodes, std::int32_t SCPoint::*pAxis) {
            return double(std::int64_t(nDown - y) * (pNodes[0].*pAxis) + std::int64_t(y) * (pNodes[1].*pAxis)) *
                   dPerRow;
        };
        const double dLeftX = inRow(pLeftNodes, &SCPoint::x), dRightX = inRow(pRightNodes, &SCPoint::x);
        const double dLeftY = inRow(pLeftNodes, &SCPoint::y), dRightY = inRow(pRightNodes, &SCPoint::y);
        for (int x = 0; x < cell.nWidth; ++x) {
            const auto between = [&](double dLeft, double dRight) {
                return (x * dRight + (nAcross - x) * dLeft) * ONE * dPerColumn;
            };
            SamplePixel(src, NeighboursOf(between(dLeftX, dRightX), src.nWidth),
                        NeighboursOf(between(dLeftY, dRightY), src.nHeight), cell.Row(y) + x * cell.PixelBytes(),
                        cell.format);
        }
    }
}

int Distance(SCPoint a, SCPoint b)
{
    const double dX = double(a.x) - b.x, dY = double(a.y) - b.y;
    return int(std::sqrt(dX * dX + dY * dY));
}

// How far page 1 lies along the binding from page 0, measured at the end where page 0 is the wider.
int ShiftAlongBinding(const PageGrids &grids, bool bVertical)
{
    const auto node = [&](int nPage, int nAlong, int nAcross) {
        const SCPoint place = BSCBindingLine::PointOf(bVertical, nAlong, nAcross);
        return grids[nPage].aNodes[place.x][place.y];
    };
    const auto widthAt = [&](int nAlong) { return Distance(node(0, nAlong, 0), node(0, nAlong, CELLS)); };
    const int nEnd = widthAt(0) > widthAt(CELLS) ? 0 : CELLS;
    const SCPoint first = node(0, nEnd, CELLS), second = node(1, nEnd, 0);
    return (bVertical ? second.y < first.y : second.x < first.x) ? -Distance(first, second) : Distance(first, second);
}
} // namespace

void BSCMeshWarpPage(const ConstPage &src, const BSCPageGrid &grid, const Page &dst)
{
    if (!src.IsColor() && dst.IsColor())
        return;
    const auto boundOf = [](std::int64_t llCell, int nLength) { return int(llCell * nLength / CELLS); };
    ForRows(CELLS, [&](int nRow) {
        const int y = boundOf(nRow, dst.nHeight), nHeight = boundOf(nRow + 1, dst.nHeight) - y;
        for (int nColumn = 0; nColumn < CELLS; ++nColumn) {
            const int x = boundOf(nColumn, dst.nWidth), nWidth = boundOf(nColumn + 1, dst.nWidth) - x;
            WarpCell(src, &grid.aNodes[nColumn][nRow], &grid.aNodes[nColumn + 1][nRow],
                     dst.Region(x, y, nWidth, nHeight));
        }
    });
}

PageBuffer BSCFlattenTwoPages(const ConstPage &src, bool bVertical, const PageGrids &grids, Format desFormat)
{
    const int nShift = ShiftAlongBinding(grids, bVertical);
    const SCPoint aOffsets[] = {
        BSCBindingLine::PointOf(bVertical, std::max(-nShift, 0), 0),
        BSCBindingLine::PointOf(bVertical, std::max(nShift, 0), bVertical ? grids[0].nWidth : grids[0].nHeight)};
    PageBuffer flat =
        MakePage(std::max(aOffsets[0].x + grids[0].nWidth, aOffsets[1].x + grids[1].nWidth),
                 std::max(aOffsets[0].y + grids[0].nHeight, aOffsets[1].y + grids[1].nHeight), desFormat, ZERO_FILLED);
    if (!flat) {
        repair::NoMemory(LOG_HERE);
        return {};
    }
    for (const int i : {0, 1})
        BSCMeshWarpPage(src, grids[i], flat.Region(aOffsets[i].x, aOffsets[i].y, grids[i].nWidth, grids[i].nHeight));
    return flat;
}
} // namespace books
