// Marks what lies outside the document in the region plane. The outside is first cleared up to the four borders, line
// by line, and then flood-filled wherever no marks stop it. Through a gap in the marks of an edge the fill runs into
// the document.
#include "crop/borders/RegionBorders.h"

namespace crop
{
namespace
{

constexpr double EDGE_RANGE = 0.02;        // inches: so near a mark a cell belongs to the edge
constexpr int LEAST_SHADOW_THRESHOLD = 24; // on a darker backing a shadow cannot be told

bool Holds(const ConstPage &plane, SamplePoint cell)
{
    return cell.x >= 0 && cell.x < plane.nWidth && cell.y >= 0 && cell.y < plane.nHeight;
}

// Whether a mark lies within EDGE_RANGE of the cell: in its row with bInRow, else in its column.
bool IsNearMark(const RegionPlanes &planes, SamplePoint cell, bool bInRow)
{
    const int nReach = std::clamp(rd(planes.nResolution * EDGE_RANGE), 1, CDC_EDGE_FRAME) - 1;
    for (int i = -nReach; i <= nReach; ++i) {
        const SamplePoint near = {cell.x + (bInRow ? i : 0), cell.y + (bInRow ? 0 : i)};
        if (Holds(planes.edges, near) && (planes.edges.Row(near.y)[near.x] & planes.byEdgeMask))
            return true;
    }
    return false;
}

// One column (top, bottom) or row of the planes, counted from the rim of that border.
struct Crossing {
    const RegionPlanes &planes;
    CDCBorder border;
    int nAlong;

    bool IsColumn() const { return IsTopOrBottom(border); }
    int Length() const { return IsColumn() ? planes.region.nHeight : planes.region.nWidth; }
    // From a row or column to its depth, and back.
    int Depth(int nAcross) const { return border == CDC_TOP || border == CDC_LEFT ? nAcross : Length() - 1 - nAcross; }
    SamplePoint Cell(int nDepth) const
    {
        return IsColumn() ? SamplePoint{nAlong, Depth(nDepth)} : SamplePoint{Depth(nDepth), nAlong};
    }
    std::uint8_t &Region(int nDepth) const { return planes.region.Row(Cell(nDepth).y)[Cell(nDepth).x]; }
    bool IsEdge(int nDepth) const { return IsNearMark(planes, Cell(nDepth), IsColumn()); }
};

void ClearUpToEdge(const Crossing &crossing, int nLine)
{
    const bool bFromFirst = crossing.border == CDC_TOP || crossing.border == CDC_LEFT;
    int nDepth = std::clamp(crossing.Depth(nLine), 0, crossing.Length() - (bFromFirst ? 0 : 1));
    while (nDepth > 0 && crossing.IsEdge(nDepth))
        --nDepth;
    const int nOutside = crossing.border == CDC_RIGHT ? nDepth + 1 : nDepth;
    for (int i = 0; i < nOutside; ++i)
        crossing.Region(i) = REGION_OUTSIDE;
    for (; nDepth < crossing.Length(); ++nDepth)
        if (std::exchange(crossing.Region(nDepth), REGION_OUTSIDE) != REGION_OUTSIDE && crossing.IsEdge(nDepth))
            break;
}

// Clears the first neighbour that the outside can flow into.
bool FlowOn(const RegionPlanes &planes, SamplePoint from, SamplePoint *pTo)
{
    for (const SamplePoint step : {SamplePoint{-1, 0}, {1, 0}, {0, -1}, {0, 1}}) {
        const SamplePoint to = {from.x + step.x, from.y + step.y};
        if (Holds(planes.region, to) && planes.region.Row(to.y)[to.x] != REGION_OUTSIDE &&
            !IsNearMark(planes, to, true) && !IsNearMark(planes, to, false)) {
            planes.region.Row(to.y)[to.x] = REGION_OUTSIDE;
            *pTo = to;
            return true;
        }
    }
    return false;
}

// A depth-first flood fill with a stack of limited size. When the stack is full a cell is cleared but not followed, so
// the order of the steps affects the result.
void FlowFrom(const RegionPlanes &planes, SamplePoint source, SamplePoint *pPath, int nLongestPath)
{
    pPath[0] = source;
    for (int nLast = 0; nLast >= 0;) {
        SamplePoint next;
        if (!FlowOn(planes, pPath[nLast], &next))
            --nLast;
        else if (nLast < nLongestPath)
            pPath[++nLast] = next;
    }
}

// Extends the outside through shadows. From each dark cell that is outside in `before`, clears the dark cells below it
// (nInwards 1) or above it (-1), fewer than nWidth of them.
void ClearShadow(const ConstPage &before, const Page &region, const RegionShadows &shadows, int nInwards, int nWidth)
{
    const auto IsDark = [&](int x, int y) { return shadows.luminance.Row(y)[x] < shadows.nThreshold; };
    for (int y = 0; y < region.nHeight; ++y)
        for (int x = 0; x < region.nWidth; ++x) {
            if (before.Row(y)[x] != REGION_OUTSIDE || !IsDark(x, y))
                continue;
            for (int i = 1; i < nWidth; ++i) {
                const int nRow = y + i * nInwards;
                if (!Holds(region, {x, nRow}) || before.Row(nRow)[x] == REGION_OUTSIDE || !IsDark(x, nRow))
                    break;
                region.Row(nRow)[x] = REGION_OUTSIDE;
            }
        }
}

int FillOutside(const RegionPlanes &planes)
{
    const Page &region = planes.region;
    const int nLongestPath = 4 * planes.nResolution * planes.nResolution;
    const Buffer<SamplePoint> path = MakeBufferRetry<SamplePoint>(nLongestPath + 1);
    if (!path)
        return cdcNoMemory(LOG_HERE, (nLongestPath + 1) * sizeof(SamplePoint));
    for (int y = 0; y < region.nHeight; ++y)
        for (int x = 0; x < region.nWidth; ++x)
            if (region.Row(y)[x] == REGION_OUTSIDE && !(planes.edges.Row(y)[x] & planes.byEdgeMask))
                FlowFrom(planes, {x, y}, path.get(), nLongestPath);
    return MSG_SUCCESS;
}

void FillShadows(const Page &region, const RegionShadows &shadows)
{
    if (shadows.nThreshold < LEAST_SHADOW_THRESHOLD || std::min(shadows.nTop, shadows.nBottom) >= 0)
        return;
    const PageBuffer before = CopyOfPage(region);
    if (!before) {
        QM_LOG(LOG_API, "Warning!! Memory allocation failed. Skip shadow filling.\n");
        return;
    }
    ClearShadow(before, region, shadows, 1, -shadows.nTop);
    ClearShadow(before, region, shadows, -1, -shadows.nBottom);
}

} // namespace

RegionPlanes PlanesOf(const CDCInfo &info)
{
    return {info.Region(), info.Edges(), CELL_ANY_MARK, info.SampleResolution};
}

void cdcSetROIBorders(const RegionPlanes &planes, const PerBorder<bool> &doSide, const PerBorder<SamplePoint> &points,
                      double dSlope)
{
    QM_LOG(LOG_VALUES, "In\n");
    const LineShift shift(dSlope);
    const auto Stray = [&](int nCells) { return nCells < 0 ? -shift(-nCells) : shift(nCells); }; // the same both ways
    for (const CDCBorder border : CDC_BORDERS) {
        if (!doSide[border])
            continue;
        const SamplePoint point = points[border];
        if (IsTopOrBottom(border))
            for (int x = 0; x < planes.region.nWidth; ++x)
                ClearUpToEdge({planes, border, x}, point.y + Stray(x - point.x));
        else
            for (int y = 0; y < planes.region.nHeight; ++y)
                ClearUpToEdge({planes, border, y}, point.x - Stray(y - point.y));
    }
    QM_LOG(LOG_VALUES, "MsgOut: %d\n", MSG_SUCCESS);
}

void OutlineRegion(const BorderSearch &search)
{
    cdcSetROIBorders(PlanesOf(search.info), search.nSideFound, search.info.nBorderPos, search.slant.dSlope);
}

int cdcFillROIBorders(const RegionPlanes &planes, const RegionShadows &shadows)
{
    QM_LOG(LOG_VALUES, "In\n");
    const int nMessage = FillOutside(planes);
    if (nMessage == MSG_SUCCESS)
        FillShadows(planes.region, shadows);
    QM_LOG(LOG_VALUES, "MsgOut: %d\n", nMessage);
    return nMessage;
}
} // namespace crop
