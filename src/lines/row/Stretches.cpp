// The stretches of a row that no stroke crosses. Two sample rows beside the lines propose them, each line must have ink
// over a stretch, and at last every row of the gaps narrows them. All of the object's pixels in a stretch are line.
#include "lines/row/Ranges.h"
#include "lines/row/Row.h"

namespace lines
{
namespace
{
int ThirdOfWay(int iFrom, int iTo)
{
    return (2 * iFrom + iTo) / 3;
}

// Beside a single line on the side that has more room, else between the lines.
std::pair<int, int> SampleRows(std::span<const FLRRange> lines, FLRRange box)
{
    if (lines.size() == 1) {
        const auto [iLine, iEdge] = box.iEnd - lines[0].iEnd > lines[0].iStart - box.iStart
                                        ? std::pair(lines[0].iEnd, box.iEnd)
                                        : std::pair(lines[0].iStart, box.iStart);
        return {ThirdOfWay(iLine, iEdge), ThirdOfWay(iEdge, iLine)};
    }
    const std::size_t iLast = lines.size() - 1;
    return {ThirdOfWay(lines[0].iEnd, lines[1].iStart), ThirdOfWay(lines[iLast].iStart, lines[iLast - 1].iEnd)};
}

// A row of the line is full with ink at 8 tenths of the positions, and partial with 4 tenths.
bool IsCovered(const FLRProjectedImage &image, FLRRange line, FLRRange stretch)
{
    constexpr int ALWAYS_FORGIVEN = 8; // positions
    const int nMost = stretch.Length() - ALWAYS_FORGIVEN;
    const int nForFull = std::min(8 * stretch.Length() / 10, nMost);
    const int nForPartial = std::min(4 * stretch.Length() / 10, nMost);
    int nFull = 0, nAtLeastPartial = 0;
    for (int i = line.iStart; i <= line.iEnd; ++i) {
        const auto nInked = std::ranges::count(image.Row(i, stretch), 1);
        nFull += nInked >= nForFull;
        nAtLeastPartial += nInked >= nForPartial;
    }
    const int nHalf = line.Length() / 2;
    return nFull >= nHalf || (nFull > 0 && nAtLeastPartial >= nHalf);
}

void MarkStretch(const WTImage &map, FLRObject &object, const FLRRow &row, FLRRange stretch, std::uint8_t byMark)
{
    const WTBox box = FLRMapRangeToPage(object, row, stretch);
    for (const WTRun &run : object.runs) {
        if (run.y < box.iTop || run.y > box.iBottom)
            continue;
        std::uint8_t *const pRow = map.Row(run.y);
        for (int x = std::max(run.xFirst, box.iLeft); x <= std::min(run.xLast, box.iRight); ++x) {
            const auto [iAlong, iAcross] = PointOf(x - object.iLeft, run.y - object.iTop, row.axis);
            if (stretch.Holds(row.shear.Along(iAlong, row.shear.Across(iAlong, iAcross)))) {
                pRow[x] = byMark;
                ++object.iNumOfMarkedPixels;
            }
        }
    }
}
} // namespace

FLRRangeList FLRScanBetweenLines(const FLRPage &page, const FLRRow &row)
{
    const int iMinLength = std::max(page.params.iMinLineLength, page.request.iLinePixelLength);
    const auto freeOn = [&](int i) { return FLRListRunsOnLine(row.image.along.iStart, row.image.Row(i), iMinLength); };
    const auto [iFirst, iSecond] = SampleRows(row.lines, row.image.across);
    return FLRIntersectRanges(freeOn(iFirst), freeOn(iSecond));
}

FLRRangeList FLRFilterCoveredRanges(const FLRRow &row, std::span<const FLRRange> candidates)
{
    FLRRangeList covered;
    for (const FLRRange stretch : candidates)
        if (std::ranges::all_of(row.lines, [&](FLRRange line) { return IsCovered(row.image, line, stretch); }))
            Need(covered.Add(stretch));
    return covered;
}

// The first and the last row of a gap may have the ragged edge of a line, and are left out.
FLRRangeList FLRClearRangesByGaps(const FLRRow &row, FLRRangeList ranges)
{
    if (row.gaps.IsEmpty())
        return ranges;
    const int iBase = row.image.along.iStart;
    List<std::uint8_t> blocked;
    Refill<std::uint8_t>(blocked, row.image.along.Length(), 1);
    for (const FLRRange range : ranges)
        std::fill_n(&blocked[range.iStart - iBase], range.Length(), 0);
    for (const FLRRange gap : row.gaps)
        for (int i = gap.iStart + 1; i < gap.iEnd; ++i)
            std::ranges::transform(blocked, row.image.Row(i), blocked.begin(), std::bit_or());
    return FLRListZeroRuns(iBase, blocked);
}

std::uint8_t FLRLineMarkValue(const FLRPage &page, FLRRange stretch, std::span<const FLRRange> all, int iAngle,
                              Axis axis)
{
    FLRRange joined = stretch;
    for (const FLRRange other : all) {
        if (other.iEnd < stretch.iStart && stretch.iStart - other.iEnd <= page.params.iGapLength)
            joined.iStart = other.iStart;
        else if (other.iStart > stretch.iEnd && other.iStart - stretch.iEnd <= page.params.iGapLength)
            joined.iEnd = other.iEnd;
    }
    return joined.Length() < page.RequiredLength(iAngle) ? KEPT_INK : page.request.LabelOfLine(axis);
}

// The shifts of a shear only rise or only fall, so the extremes are at the ends.
WTBox FLRMapRangeToPage(const FLRObject &object, const FLRRow &row, FLRRange stretch)
{
    const auto before = [&](FLRRange sheared, std::span<const int> shifts, FLRRange shifted, Axis axis) {
        const auto [iLeast, iMost] = std::minmax(shifts[shifted.iStart], shifts[shifted.iEnd]);
        const int iLast = RangeOf(object, axis).Length() - 1;
        return FLRRange{std::clamp(sheared.iStart - iMost, 0, iLast), std::clamp(sheared.iEnd - iLeast, 0, iLast)};
    };
    const FLRRange along = before(stretch, row.shear.shiftB, row.image.across, row.axis);
    const FLRRange across = before(row.image.across, row.shear.shiftA, along, Other(row.axis));
    const WTBox box = BoxOf(along, across, row.axis);
    return {box.iLeft + object.iLeft, box.iRight + object.iLeft, box.iTop + object.iTop, box.iBottom + object.iTop};
}

void FLRMarkLineStretches(const FLRPage &page, FLRObject &object, const FLRRow &row)
{
    const FLRRangeList stretches =
        FLRClearRangesByGaps(row, FLRFilterCoveredRanges(row, FLRScanBetweenLines(page, row)));
    for (const FLRRange stretch : stretches) {
        const std::uint8_t byMark = row.axis == VERTICAL
                                        ? UNVISITED
                                        : FLRLineMarkValue(page, stretch, stretches, object.iMeasuredAngle, row.axis);
        if (byMark != KEPT_INK)
            MarkStretch(page.map, object, row, stretch, byMark);
    }
}
} // namespace lines
