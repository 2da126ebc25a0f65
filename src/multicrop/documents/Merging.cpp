// A document with a dark stripe or photo across it falls apart into pieces. Two candidates are put together again when
// they have the same skew, stand in line, and either lie nearer than two documents do or make up a card.
#include "multicrop/documents/Documents.h"

namespace multicrop
{
namespace
{
// Whether two ranges are pieces that follow each other from this side on: TOP for one above the other, LEFT for one
// beside the other.
bool ArePieces(const Box &a, const Box &b, Side side, Resolution resolution, double dGapMm)
{
    constexpr double IN_LINE_MM = 4;
    const Side end = Opposite(side);
    const int nDpiAcross = DpiAcross(resolution, side), nDpiAlong = DpiAcross(resolution, StartOf(side));
    for (const Side flank : {StartOf(side), EndOf(side)})
        if (std::abs(a[flank] - b[flank]) > 1 + Pixels(nDpiAlong, IN_LINE_MM))
            return false;
    if (std::min(std::abs(a[end] - b[side]), std::abs(b[end] - a[side])) < Pixels(nDpiAcross, dGapMm))
        return true;

    const Box &first = b[side] >= a[side] ? a : b, &second = b[side] >= a[side] ? b : a;
    const auto Measures = [](int nPixels, int nDpi, double dLeast, double dMost) {
        return nPixels > Pixels(nDpi, dLeast) && nPixels < Pixels(nDpi, dMost);
    };
    // A card that its magnetic stripe parts into a narrow and a wide strip.
    const auto AreStrips = [&](const Box &narrow, const Box &wide) {
        return Measures(LengthOf(narrow, StartOf(side)), nDpiAcross, 2, 8) &&
               Measures(LengthOf(wide, StartOf(side)), nDpiAcross, 33.5, 39.5);
    };
    if (Measures(LengthOf(a, side), nDpiAlong, 82, 88) && Measures(LengthOf(b, side), nDpiAlong, 82, 88) &&
        Measures(std::abs(second[side] - first[end]), nDpiAcross, 9.5, 15.5) && (AreStrips(a, b) || AreStrips(b, a)))
        return true;

    // Both together have about the size of a card, parted along either of its sides.
    const auto IsLongSide = [](int n, int nDpi) { return n > ExactPixels(nDpi, 78) && n < ExactPixels(nDpi, 102); };
    const auto IsShortSide = [](int n, int nDpi) { return n > ExactPixels(nDpi, 46) && n < ExactPixels(nDpi, 65); };
    const int nAcross = std::abs(second[end] - first[side]), nAlong = std::max(LengthOf(a, side), LengthOf(b, side));
    if (IsLongSide(nAcross, nDpiAcross) && IsShortSide(nAlong, nDpiAlong)) {
        const double dAspect = double(std::max(nAcross, nAlong)) / std::min(nAcross, nAlong);
        if (dAspect > 1.3 && dAspect < 1.75)
            return true;
    }
    return IsShortSide(nAcross, nDpiAcross) && IsLongSide(nAlong, nDpiAlong);
}

// An angle of exactly 0 is what a fit falls back on, so the other piece's is the better one.
void Merge(Document &kept, Document piece)
{
    const double theta = kept.range.theta == 0 ? piece.range.theta : kept.range.theta;
    kept.range = {Union(kept.range.TurnedTo(theta).InOwnFrame(), piece.range.TurnedTo(theta).InOwnFrame()), theta};
    kept.box = Union(kept.box, piece.box);
    const ExactPoint own = *NearestToOrigin(kept.corners), other = *NearestToOrigin(piece.corners);
    kept.corners[0] = Whole(other.x + other.y) <= Whole(own.x + own.y) ? other : own;
}
} // namespace

void MergePieces(Documents &documents, Resolution resolution, double dGapMm)
{
    constexpr double SAME_SKEW = 0.022; // radians
    if (dGapMm == 0)
        return;
    for (int nBefore = 0; nBefore != documents.Count();) {
        nBefore = documents.Count();
        for (int i = 1; i < documents.Count(); ++i)
            for (int j = 0; j < i; ++j) {
                const StraightBox &first = documents[j].range;
                const StraightBox second = documents[i].range.TurnedTo(first.theta);
                const Box &a = first.InOwnFrame(), &b = second.InOwnFrame();
                if (std::abs(first.theta - documents[i].range.theta) < SAME_SKEW &&
                    (ArePieces(a, b, TOP, resolution, dGapMm) || ArePieces(a, b, LEFT, resolution, dGapMm))) {
                    Merge(documents[j], documents[i]);
                    documents.Remove(i--);
                }
            }
    }
}
} // namespace multicrop
