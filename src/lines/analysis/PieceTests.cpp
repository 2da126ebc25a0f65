/*
 * Answers questions about what lies around a piece, for the search that decides which label the
 * piece gets; the page map is only read here. A small piece is checked for ink near its centre
 * first, and the marks beside it are then tallied to find the label it takes. For a larger one,
 * the touching marks are listed once, then projected anew at each angle tried, and the test of the
 * profile ends compares those counts with the extents of the same measurement.
 */
#include "lines/analysis/PieceTests.h"

#include <algorithm>
#include <numeric>

namespace lines
{
namespace
{
constexpr WTPoint NEIGHBOURS[] = {{-1, 0}, {1, 0}, {0, -1}, {0, 1}};

bool Holds(const WTBox &box, WTPoint point)
{
    return RangeOf(box, HORIZONTAL).Holds(point.x) && RangeOf(box, VERTICAL).Holds(point.y);
}

// Outside the page it is white.
std::uint8_t PixelAt(const WTImage &map, WTPoint point)
{
    return Holds(BoxOfMap(map), point) ? map.Row(point.y)[point.x] : WT_WHITE;
}

bool IsInk(std::uint8_t byPixel)
{
    return byPixel == UNVISITED || byPixel == KEPT_INK;
}

// The highest of the first eight bins that are not empty.
template <class Bin> int HeightOfEnd(Bin bin, Bin end)
{
    int iHighest = 0;
    for (int nFilled = 0; bin != end && nFilled < 8; ++bin) {
        // Empty bins do not use up the eight, so gaps are passed over: 0, 3, 0, 5 gives 5 with two
        // counted. A half without any filled bin gives 0.
        nFilled += *bin != 0;
        iHighest = std::max(iHighest, *bin);
    }
    return iHighest;
}
} // namespace

std::uint8_t FLRDominantNeighbourMark(const WTImage &map, const WTBox &box, std::uint8_t byLabel)
{
    struct Tally {
        std::uint8_t byMark;
        int nCount;
    } aTallies[3] = {{KEPT_INK, 0}}; // in the order in which the three marks are met
    for (int y = box.iTop; y <= box.iBottom; ++y) {
        for (int x = box.iLeft; x <= box.iRight; ++x) {
            if (map.Row(y)[x] != byLabel)
                continue;
            for (const WTPoint step : NEIGHBOURS) {
                const std::uint8_t byMark = PixelAt(map, {x + step.x, y + step.y}) & ANY_MARK;
                if (byMark == 0)
                    continue;
                // The first slot has no count either, so the first mark met takes it over. There
                // must be no more than three different marks, since a fourth would find no slot.
                Tally &tally =
                    *std::ranges::find_if(aTallies, [=](const Tally &t) { return t.byMark == byMark || !t.nCount; });
                tally = {byMark, tally.nCount + 1};
            }
        }
    }
    return std::ranges::max_element(aTallies, {}, &Tally::nCount)->byMark;
}

// The square is searched row by row. Where it reaches above the page, the top row is looked at only as far sideways as
// it is above the centre.
bool FLRTestInkNearby(const WTImage &map, WTPoint centre, int iDistance)
{
    const auto [xCentre, yCentre] = centre;
    for (int y = std::max(yCentre - iDistance, 0); y <= std::min(yCentre + iDistance, map.iHeight - 1); ++y) {
        // With a distance of 16 and a centre in row 5, row 0 is searched 5 pixels to each side,
        // row 1 the full 16.
        const int iReach = y == 0 ? std::min(iDistance, yCentre) : iDistance;
        const std::uint8_t *const pRow = map.Row(y);
        int nInk = y == yCentre && IsInk(pRow[xCentre]) ? -1 : 0; // the centre does not count
        for (int x = std::max(xCentre - iReach, 0); x <= std::min(xCentre + iReach, map.iWidth - 1); ++x)
            nInk += IsInk(pRow[x]);
        if (nInk > 0)
            return true;
    }
    return false;
}

void FLRListTouchingMarks(const WTImage &map, std::span<const WTRun> runs, std::uint8_t byLabel, const WTBox &box,
                          List<WTPoint> &marks)
{
    // A mark is added from the first of its neighbours that has the label, which is the one at NEIGHBOURS[iFrom].
    const auto add = [&](WTPoint mark, int iFrom) {
        const auto hasLabel = [&](WTPoint step) { return PixelAt(map, {mark.x + step.x, mark.y + step.y}) == byLabel; };
        if (std::none_of(NEIGHBOURS, NEIGHBOURS + iFrom, hasLabel))
            Need(marks.Add(mark));
    };
    for (const WTRun &run : runs) {
        // The order must match NEIGHBOURS: the pixel to the right of a run has the run on its
        // left, and so on. A mark with runs to its left and above is thus added at iFrom 0 and
        // passed over at 2.
        const WTRun aBeside[] = {{run.y, run.xLast + 1, run.xLast + 1},
                                 {run.y, run.xFirst - 1, run.xFirst - 1},
                                 {run.y + 1, run.xFirst, run.xLast},
                                 {run.y - 1, run.xFirst, run.xLast}};
        for (int iFrom = 0; iFrom < 4; ++iFrom) {
            const auto [y, xFirst, xLast] = aBeside[iFrom];
            // Runs may lie outside the box, but the box itself must lie on the map, as its rows
            // are read unchecked.
            if (y < box.iTop || y > box.iBottom)
                continue;
            const std::uint8_t *const pRow = map.Row(y);
            for (int x = std::max(xFirst, box.iLeft), xEnd = std::min(xLast, box.iRight); x <= xEnd; ++x)
                if (pRow[x] & ANY_LINE)
                    add({x, y}, iFrom);
        }
    }
}

void FLRProjectObjectAndMarks(FLRPiece &piece, int iAngle)
{
    // Has to come first, because the marks are binned with the shifts of this angle.
    FLRMeasureObject(piece, iAngle);
    for (const Axis axis : AXES) {
        const FLRProjection &projection = piece.Along(axis);
        List<int> &profile = piece.aMarkProfiles[axis];
        Refill(profile, projection.profile.Count());
        for (const WTPoint mark : piece.touchingMarks) {
            const auto [iAlong, iAcross] = PointOf(mark.x - piece.iLeft, mark.y - piece.iTop, axis);
            ++profile[iAlong + projection.shifts[iAcross]];
        }
    }
}

bool FLRTestProfileEnds(const FLRPiece &piece, const FLRParams &params, Axis axis)
{
    if (2 * piece.Along(axis).iExtent > params.iMinLineLength)
        return false;
    const std::span<const int> marks = piece.aMarkProfiles[axis];
    // Ten bins are split into 0 to 5 and 6 to 9. With one or two bins the second half is empty,
    // and the test fails.
    const auto middle = marks.begin() + std::ptrdiff_t(marks.size() / 2 + 1);
    const int iLower =
        std::min(HeightOfEnd(marks.begin(), middle), HeightOfEnd(marks.rbegin(), std::reverse_iterator(middle)));
    return iLower > 0 && piece.Across(axis).iExtent < iLower + params.iOneMillimetre;
}

bool FLRTestProfileWindow(std::span<const int> profile, int nWindow)
{
    // Of 40 pixels 38 are needed. An empty profile needs none and passes.
    const int nNeeded = int(std::reduce(profile.begin(), profile.end()) * 0.95 + 0.5);
    int nInWindow = 0;
    for (int i = 0; i < std::ssize(profile) && nInWindow < nNeeded; ++i)
        nInWindow += profile[i] - (i >= nWindow ? profile[i - nWindow] : 0);
    return nInWindow >= nNeeded;
}

bool FLRTestLineOnBothSides(const WTImage &map, const WTBox &box, Axis axis)
{
    const DirectedMap pixels(map, axis);
    const FLRRange along = RangeOf(box, axis), across = RangeOf(box, Other(axis));
    // The box has to take in the pixels beside the piece, or its ends would show no marks.
    return pixels.HasAny(along.iStart, across, REMOVED_LINE) && pixels.HasAny(along.iEnd, across, REMOVED_LINE);
}
} // namespace lines
