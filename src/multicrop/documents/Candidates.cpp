// Drops the blobs that cannot be documents, and makes one of all the others where the scan holds a single document.
// Sizes are pixels of the label image, hundredths of an inch.
#include "multicrop/documents/Documents.h"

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

bool HasCardSize(const Document &candidate)
{
    const Box &box = candidate.box;
    const int nLong = std::max(Width(box), Height(box)), nShort = std::min(Width(box), Height(box));
    return Perimeter(box) > CARD_LEAST_PERIMETER && Perimeter(box) < CARD_MOST_PERIMETER && nLong < CARD_LONGEST_SIDE &&
           nLong > CARD_LONG_SIDE && nShort > CARD_SHORT_SIDE;
}

void RemoveSpecksBesideCard(Documents &candidates)
{
    constexpr int SPECK = 27;
    if (std::ranges::any_of(candidates, HasCardSize))
        RemoveWhere(candidates, [](const Document &c) { return Width(c.box) < SPECK && Height(c.box) < SPECK; });
}

void JoinAll(Documents &candidates)
{
    for (const Document &candidate : candidates)
        candidates[0].box = Union(candidates[0].box, candidate.box);
    candidates.Shorten(1);
}

// Joins pieces while they are no larger than so many cards either way; a larger piece than the first starts anew.
void JoinPiecesOfCard(Documents &candidates, int nCards)
{
    const int nLongest = nCards * CARD_LONGEST_SIDE, nMostPerimeter = nCards * CARD_MOST_PERIMETER;
    if (candidates.Count() > 1)
        RemoveWhere(candidates, [&](const Document &c) { return Width(c.box) > nLongest || Height(c.box) > nLongest; });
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

// When an earlier one goes, the one that takes the place of the later is looked at next.
void RemoveContained(Documents &documents, Box Document::*pBox)
{
    for (int i = 1; i < documents.Count(); ++i)
        for (int j = 0; j < i && i < documents.Count();) {
            const bool bLaterWithin = LiesWithin(documents[i].*pBox, documents[j].*pBox);
            if (bLaterWithin || LiesWithin(documents[j].*pBox, documents[i].*pBox)) {
                documents.Remove(bLaterWithin ? i : j);
                j = 0;
            } else {
                ++j;
            }
        }
}

void FilterCandidates(const Scene &scene, Documents &candidates)
{
    const MultiCropRequest &request = scene.request;
    RemoveWhere(candidates, [&](const Document &candidate) {
        return LiesInBorderBand(scene, candidate.box) && IsDarkSpeck(scene.images.testArea, candidate.box);
    });
    if (request.option == MCD_DETECT_ONLY && !IsWhitePlate(request))
        RemoveSpecksBesideCard(candidates);
    if (IsSingleFull(request) && request.IsIDCard)
        JoinPiecesOfCard(candidates, IsWhitePlate(request) ? 2 : 1);
    else if (IsSingleFull(request))
        JoinAll(candidates);
}
} // namespace multicrop
