// Drops the blobs that cannot be documents, and makes one of all the others where the scan holds a single document.
// Sizes are pixels of the label image, hundredths of an inch.
#include "multicrop/documents/Documents.h"

#include <cstring>
#include <tuple>

namespace multicrop
{
namespace
{
// What an identity card may measure in its upright box, however it lies.
constexpr int CARD_LONGEST_SIDE = 433, CARD_LONG_SIDE = 307, CARD_SHORT_SIDE = 181;
constexpr int CARD_LEAST_PERIMETER = 976, CARD_MOST_PERIMETER = 1614;

int Perimeter(const Box &box)
{
    return 2 * (Width(box) + Height(box));
}

bool LiesWithin(const Box &inner, const Box &outer)
{
    return inner.right <= outer.right + 1 && inner.bottom <= outer.bottom + 1 && inner.left >= outer.left - 1 &&
           inner.top >= outer.top - 1;
}

// When an earlier one goes, the one that takes the place of the later is looked at next.
template <class T, class Test> void RemoveContained(List<T> &list, Test liesWithin)
{
    for (int i = 1; i < list.Count(); ++i)
        for (int j = 0; j < i && i < list.Count();) {
            const bool bLaterWithin = liesWithin(list[i], list[j]);
            if (bLaterWithin || liesWithin(list[j], list[i])) {
                list.Remove(bLaterWithin ? i : j);
                j = 0;
            } else {
                ++j;
            }
        }
}

bool ShowsIn(const ConstPage &labels, const Blob &outline, const Box &area)
{
    const Box seen = ClippedTo(area, BorderOf(labels));
    for (int y = seen.top; y <= seen.bottom; ++y)
        if (std::memchr(labels.Row(y) + seen.left, outline.area_color, Width(seen) + 1))
            return true;
    return false;
}

// The upright box of a skewed paper has empty corners, in which another may lie. An outline that has no dents and shows
// on two opposite sides of a box runs round what is in it, or through it.
bool IsEnclosed(const ConstPage &labels, const Blob &inner, const Blob &outer)
{
    const auto Shows = [&](Side side) { // beyond this side of the box
        Box strip = inner.box;
        const Side start = IsVertical(side) ? LEFT : TOP;
        std::tie(strip[start], strip[Opposite(start)]) = std::minmax(inner.box[side], outer.box[side]);
        return ShowsIn(labels, outer, strip);
    };
    return (Shows(LEFT) && Shows(RIGHT)) || (Shows(TOP) && Shows(BOTTOM));
}

bool LiesInBorderBand(const Scene &scene, const Box &box)
{
    constexpr double BAND_MM = 7;
    return std::ranges::any_of(SIDES, [&](Side side) {
        const int nBand = Whole(ExactPixels(DpiAcross(scene.images.resolution, side), BAND_MM) /
                                scene.images.ScaleRatio.Across(side));
        return std::abs(box[Opposite(side)] - BorderOf(scene.label_image)[side]) < nBand;
    });
}

// Along the middle row and the middle column of the box. The label image has a frame that the test area lacks.
bool IsDarkSpeck(const ConstPage &testArea, const Box &box)
{
    constexpr int DARK = 40;
    for (const Side side : {TOP, LEFT}) {
        const SideView view(testArea, side);
        const int nMiddle = (box[side] + box[Opposite(side)]) / 2;
        for (int nAlong = box[StartOf(side)]; nAlong < box[EndOf(side)]; ++nAlong)
            if (view(nMiddle - 1, nAlong - 1) > DARK)
                return false;
    }
    return true;
}

bool HasCardSize(const Blob &candidate)
{
    const Box &box = candidate.box;
    const int nLong = std::max(Width(box), Height(box)), nShort = std::min(Width(box), Height(box));
    return Perimeter(box) > CARD_LEAST_PERIMETER && Perimeter(box) < CARD_MOST_PERIMETER && nLong < CARD_LONGEST_SIDE &&
           nLong > CARD_LONG_SIDE && nShort > CARD_SHORT_SIDE;
}

bool IsSpeck(const Blob &candidate)
{
    constexpr int SPECK = 27;
    return Width(candidate.box) < SPECK && Height(candidate.box) < SPECK;
}

void RemoveSpecksBesideCard(Blobs &candidates)
{
    if (std::ranges::any_of(candidates, HasCardSize))
        RemoveWhere(candidates, IsSpeck);
}

// Dust and fibres would make a document larger by all the backing between. But where small pieces lie within half an
// inch of each other they are white print on a black page, and all of it stays.
void RemoveStraySpecks(const ConstPage &labels, Blobs &candidates)
{
    constexpr int DOCUMENT_PERIMETER = 500, REACH = 50;
    const auto pPieces = std::partition(candidates.begin(), candidates.end(),
                                        [](const Blob &c) { return Perimeter(c.box) > DOCUMENT_PERIMETER; });
    const auto IsNearAny = [&](const Blob &piece, std::span<const Blob> others) {
        const Box &box = piece.box;
        const Box reach = {box.left - REACH, box.top - REACH, box.right + REACH, box.bottom + REACH};
        return std::ranges::any_of(others, [&](const Blob &other) { return ShowsIn(labels, other, reach); });
    };
    for (auto p = pPieces; p != candidates.end(); ++p)
        if (IsNearAny(*p, {pPieces, p}))
            return;
    if (pPieces != candidates.begin())
        RemoveWhere(candidates, [&](const Blob &c) {
            return IsSpeck(c) && !IsNearAny(c, {candidates.begin(), pPieces});
        });
}

void JoinAll(const ConstPage &labels, Blobs &candidates)
{
    RemoveStraySpecks(labels, candidates);
    for (const Blob &candidate : candidates)
        candidates[0].box = Union(candidates[0].box, candidate.box);
    candidates.Shorten(1);
}

// Joins pieces while they are no larger than so many cards either way; a larger piece than the first starts anew.
void JoinPiecesOfCard(Blobs &candidates, int nCards)
{
    const int nLongest = nCards * CARD_LONGEST_SIDE, nMostPerimeter = nCards * CARD_MOST_PERIMETER;
    if (candidates.Count() > 1)
        RemoveWhere(candidates, [&](const Blob &c) { return Width(c.box) > nLongest || Height(c.box) > nLongest; });
    if (candidates.Count() <= 1)
        return;
    const int nFirst = Perimeter(candidates[0].box) > nMostPerimeter ? 1 : 0;
    Box card = candidates[nFirst].box;
    const int nFirstPerimeter = Perimeter(card);
    for (int k = nFirst; k < candidates.Count(); ++k) {
        const Box &piece = candidates[k].box;
        if (Perimeter(Union(card, piece)) <= nMostPerimeter)
            card = Union(card, piece);
        else if (nFirstPerimeter < Perimeter(piece))
            card = piece;
    }
    candidates[0].box = card;
    candidates.Shorten(1);
}
} // namespace

void RemoveEnclosed(const Scene &scene, Blobs &candidates)
{
    const bool bOneDocument = IsSingleFull(scene.request); // all will be joined anyway
    RemoveContained(candidates, [&](const Blob &inner, const Blob &outer) {
        return LiesWithin(inner.box, outer.box) && (bOneDocument || IsEnclosed(scene.label_image, inner, outer));
    });
}

// A piece of a document may have been measured a little beyond it, but papers do not lie on one another.
void RemoveCovered(Documents &documents, Resolution resolution)
{
    constexpr double SLACK_MM = 2;
    RemoveContained(documents, [&](const Document &inner, const Document &outer) {
        const Box range = inner.range.InFrameOf(outer.range), &limits = outer.range.InOwnFrame();
        return std::ranges::all_of(SIDES, [&](Side side) {
            return (limits[side] - range[side]) * Inward(side) <= Pixels(DpiAcross(resolution, side), SLACK_MM);
        });
    });
}

void FilterCandidates(const Scene &scene, Blobs &candidates)
{
    const MultiCropRequest &request = scene.request;
    RemoveWhere(candidates, [&](const Blob &candidate) {
        return LiesInBorderBand(scene, candidate.box) && IsDarkSpeck(scene.images.testArea, candidate.box);
    });
    if (request.OnlyDetects() && !IsWhitePlate(request))
        RemoveSpecksBesideCard(candidates);
    if (IsSingleFull(request) && request.IsIDCard)
        JoinPiecesOfCard(candidates, IsWhitePlate(request) ? 2 : 1);
    else if (IsSingleFull(request))
        JoinAll(scene.label_image, candidates);
}
} // namespace multicrop
