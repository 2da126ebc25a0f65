// From contours to holes, in passes. Rows of five or more are taken first, and each edge's row is squares or circles as
// a whole. At the sensitive levels every contour of the right size and colour is then listed as an irregular hole. What
// is left is tried singly as a slot, a double punch and a circle; squares are found in rows only. Boxes that are dealt
// with are marked in the edge mask, so that a look at its centre tells whether a contour is new.
// A hole that is open to the edge of the page has no contour of its own, and is found only as part of a row.
#include "repair/holes/Shapes.h"
#include "repair/holes/Steps.h"
#include "repair/Pixels.h"

#include <span>

namespace holes
{
namespace
{
// Given for the usual sensitive level of 80; at the others all change in proportion.
struct Scoring {
    Weights weights, ellipseWeights;
    int nMinScore;    // of a single hole
    int nStrongScore; // a row needs many holes of this score
};

constexpr Scoring ON_DARK = {{1536, 5120}, {1689, 3276}, 819, 716}, ON_LIGHT = {{1382, 1638}, {1382, 1638}, 614, 512};
constexpr int STRONG_SHARE = 716; // of a row, about 70 %

Scoring ScoringFor(const PHRInfo &info)
{
    const double dFactor = info.SensitiveLevel * 0.0125;
    Scoring s = info.IsDark() ? ON_DARK : ON_LIGHT;
    for (int *pn : {&s.weights.nOutline, &s.weights.nInside, &s.ellipseWeights.nOutline, &s.ellipseWeights.nInside,
                    &s.nMinScore, &s.nStrongScore})
        *pn = int(*pn * dFactor);
    return s;
}

enum Side { TOP, BOTTOM, LEFT, RIGHT, SIDES };

// The holes of one shape that were found in a row.
struct RowReading {
    HoleList holes;
    int nStrong, nScoreSum;
};

struct RowWork {
    BoxRow group, aRows[SIDES];
    RowReading squares, circles;
};

using Contours = std::span<const SCContourRecord>;

struct Search {
    const PHRInfo &info;
    const EdgeCounts &edges;
    const Scoring scoring;
    const Contours aContours[2]; // the inner ones first
    HoleLists &lists;
};

Box BoxOf(const SCContourRecord &contour)
{
    return {contour.minX, contour.minY, contour.maxX, contour.maxY};
}

// A box that completes a row may begin outside the page.
void PHRMarkBox(const Page &mask, const Box &box, std::uint8_t byFlag)
{
    const Box within = box.Within(holes::BoxOf(mask));
    for (int y = within.top; y <= within.bottom; ++y)
        for (int x = within.left; x <= within.right; ++x)
            mask.Row(y)[x] |= byFlag;
}

bool IsMarked(const Search &search, const Box &box, std::uint8_t byFlags)
{
    return search.info.edgeMask.Row(std::max(box.CenterY(), 0))[std::max(box.CenterX(), 0)] & byFlags;
}

template <class Holes> void ListHole(const Search &search, Holes &list, const PHRHoleBox &hole)
{
    list.Add(hole);
    PHRMarkBox(search.info.edgeMask, hole.box, PHR_MASK_HOLE);
}

bool CouldBeRound(const Box &box, int nLeastSide)
{
    return box.SidesWithin(nLeastSide, LARGEST_DISC) && 2 * box.Width() >= box.Height() &&
           2 * box.Height() >= box.Width();
}

// The seed and the contours in line with it. If they are a row, it replaces any earlier one of its side.
void TryRow(const Search &search, Contours contours, const SCContourRecord &seed, bool bVertical, RowWork &work)
{
    const PHRInfo &info = search.info;
    const auto across = [=](const SCContourRecord &contour) { return bVertical ? contour.centerX : contour.centerY; };
    const auto isInBand = [&](const SCContourRecord &contour) {
        return across(contour) < BAND || across(contour) > (bVertical ? info.Right() : info.Bottom());
    };
    if (!isInBand(seed))
        return;
    BoxRow &group = work.group;
    group.Shorten(0);
    group.Add(BoxOf(seed));
    for (const SCContourRecord &other : contours)
        if (&other != &seed && AreClose(across(other), across(seed), IN_LINE) && isInBand(other) &&
            AreOfOneSize(BoxOf(other), BoxOf(seed)) && !IsMarked(search, BoxOf(other), PHR_MASK_ROW))
            group.Add(BoxOf(other));
    if (!PHRCompleteHoleRow(info.gray.nWidth, info.gray.nHeight, bVertical, group))
        return;
    const bool bFirstSide = across(seed) < BAND;
    work.aRows[bVertical ? (bFirstSide ? LEFT : RIGHT) : (bFirstSide ? TOP : BOTTOM)] = group;
    for (const Box &box : group)
        PHRMarkBox(info.edgeMask, box, PHR_MASK_ROW);
}

void FindRows(const Search &search, RowWork &work)
{
    for (const Contours contours : search.aContours)
        for (const SCContourRecord &seed : contours)
            if (!IsMarked(search, BoxOf(seed), PHR_MASK_ROW))
                for (const bool bVertical : {true, false})
                    TryRow(search, contours, seed, bVertical, work);
}

// find(box) gives the hole of one shape round a box of the row.
template <class Find>
void ReadRow(const Search &search, const BoxRow &row, RowReading &reading, Find find,
             bool (*pfnCheckInterior)(const PHRInfo &, const Box &))
{
    reading.holes.Shorten(0);
    reading.nStrong = reading.nScoreSum = 0;
    for (const Box &box : row) {
        if (IsMarked(search, box, PHR_MASK_HOLE))
            continue;
        const PHRHoleBox hole = find(box);
        if (hole.nScore <= 0 || !pfnCheckInterior(search.info, hole.box))
            continue;
        reading.holes.Add(hole);
        reading.nScoreSum += hole.nScore;
        reading.nStrong += hole.nScore >= search.scoring.nStrongScore;
    }
}

// This pass and the two after it give false when a list has no more room.
bool ListRow(const Search &search, const BoxRow &row, RowReading &squares, RowReading &circles)
{
    const Weights &weights = search.scoring.weights;
    const auto findSquare = [&](const Box &box) {
        return box.SidesWithin(15, 90) ? PHRFindSquare(search.edges, box, weights) : PHRHoleBox();
    };
    const auto findCircle = [&](const Box &box) {
        return CouldBeRound(box, 20) ? PHRFindCircle(search.edges, box, 30, weights) : PHRHoleBox();
    };
    ReadRow(search, row, squares, findSquare, PHRCheckSquareInterior);
    ReadRow(search, row, circles, findCircle, PHRCheckCircleInterior);

    const bool bSquares =
        std::pair(squares.nStrong, squares.nScoreSum) >= std::pair(circles.nStrong, circles.nScoreSum);
    const RowReading &better = bSquares ? squares : circles;
    if (better.nStrong * WHOLE < STRONG_SHARE * row.Count())
        return true;
    HoleList &list = bSquares ? search.lists.squares : search.lists.circles;
    if (better.holes.Count() > list.Room())
        return false;
    for (const PHRHoleBox &hole : better.holes)
        ListHole(search, list, hole);
    return true;
}

// Holes of a row are listed here once more.
bool ListIrregular(const Search &search)
{
    const int nBelow = 40 - search.info.SensitiveLevel, nIrregularMin = 13 - nBelow / 4,
              nIrregularMax = 95 + nBelow / 8;
    for (const Contours contours : search.aContours)
        for (const SCContourRecord &contour : contours) {
            const PHRHoleBox hole = {BoxOf(contour), search.scoring.nMinScore};
            if (hole.box.SidesWithin(nIrregularMin, nIrregularMax) &&
                PHRCheckColorBackground(search.info, hole.box, hole.nScore))
                ListHole(search, search.lists.irregular, hole);
            if (search.lists.irregular.IsFull())
                return false;
        }
    return true;
}

// Only a shape with the best score is listed. If its inside fails the check, no shape with a lower score is tried.
void ListBestShape(const Search &search, const Box &box)
{
    const Scoring &scoring = search.scoring;
    PHRHoleBox ellipse, circle;
    PHRDoubleHoleBox pair;
    if (box.SidesWithin(30, 120))
        ellipse = PHRFindEllipse(search.edges, box, scoring.ellipseWeights);
    if (box.SidesWithin(30, 130))
        pair = PHRFindDoublePunch(search.edges, box, scoring.weights);
    if (CouldBeRound(box, 30))
        circle = PHRFindCircle(search.edges, box, 40, scoring.weights);

    const int nBest = std::max({ellipse.nScore, pair.nScore, circle.nScore});
    if (nBest < scoring.nMinScore)
        return;
    if (ellipse.nScore == nBest && PHRCheckEllipseInterior(search.info, ellipse.box)) {
        ListHole(search, search.lists.ellipses, ellipse);
    } else if (pair.nScore == nBest && PHRCheckDoubleInterior(search.info, pair.first, pair.second)) {
        search.lists.doubles.Add(pair);
        PHRMarkBox(search.info.edgeMask, pair.first, PHR_MASK_HOLE);
        PHRMarkBox(search.info.edgeMask, pair.second, PHR_MASK_HOLE);
    } else if (circle.nScore == nBest && PHRCheckCircleInterior(search.info, circle.box)) {
        ListHole(search, search.lists.circles, circle);
    }
}

bool ListSingles(const Search &search)
{
    const HoleLists &lists = search.lists;
    for (const Contours contours : search.aContours)
        for (const SCContourRecord &contour : contours) {
            if (IsMarked(search, BoxOf(contour), PHR_MASK_HOLE))
                continue;
            ListBestShape(search, BoxOf(contour));
            if (lists.ellipses.IsFull() || lists.doubles.IsFull() || lists.circles.IsFull())
                return false;
        }
    return true;
}
} // namespace

int PHRHoleDetect(const PHRInfo &info, const SCContourContext &contours, HoleLists &lists)
{
    const EdgeCounts edges(info.edgeMask);
    const Buffer<RowWork> work = MakeBuffer<RowWork>(1, ZERO_FILLED);
    if (!edges || !work)
        return repair::NoMemory(LOG_HERE);
    const auto all = [](const SCContourList &list) { return Contours(list.records.get(), std::size_t(list.count)); };
    const Search search{info, edges, ScoringFor(info), {all(contours.inner), all(contours.outer)}, lists};

    FindRows(search, work[0]);
    for (const BoxRow &row : work[0].aRows)
        if (!ListRow(search, row, work[0].squares, work[0].circles))
            return ERR_LOWMEMORY;
    if ((info.IsSensitive() && !ListIrregular(search)) || !ListSingles(search))
        return ERR_LOWMEMORY;
    KeepLikelyHoles(info, lists);
    return 0;
}
} // namespace holes
