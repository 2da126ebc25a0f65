// Holes come in lines. A weak one gains for each of its kind and size that stands in line with it along the same edge;
// two that overlap are more likely one printed figure, and both lose. What stays under the level's score is dropped.
#include "repair/holes/Steps.h"

namespace holes
{
namespace
{
struct Judge {
    const PHRInfo &info;
    const int nAlignBonus = info.IsDark() ? 64 : 128;
    const int nKeepScore = info.SensitiveLevel * WHOLE / 80;

    bool AreAligned(const Box &a, const Box &b) const
    {
        const auto shareBand = [](int nFirst, int nSecond, int nFarBand) {
            return AreClose(nFirst, nSecond, IN_LINE) &&
                   (std::max(nFirst, nSecond) < BAND || std::min(nFirst, nSecond) > nFarBand);
        };
        return AreOfOneSize(a, b) && (shareBand(a.CenterX(), b.CenterX(), info.Right()) ||
                                      shareBand(a.CenterY(), b.CenterY(), info.Bottom()));
    }

    template <class Holes, class Others> void AddBonus(Holes &holes, const Others &others) const
    {
        for (auto &hole : holes)
            for (const auto &other : others)
                if (hole.nScore < nKeepScore && static_cast<const void *>(&hole) != &other &&
                    AreAligned(hole.Bounds(), other.Bounds()))
                    hole.nScore += nAlignBonus;
    }

    void Penalize(PHRHoleBox &first, PHRHoleBox &second) const
    {
        first.nScore -= 2 * nAlignBonus;
        second.nScore -= 2 * nAlignBonus;
    }

    template <class Holes> void Prune(Holes &holes) const
    {
        for (int i = 0; i < holes.Count();)
            if (holes[i].nScore < nKeepScore)
                holes.ReplaceByLast(i);
            else
                ++i;
    }
};

constexpr int SAME_PLACE = 10;

// In the same columns, with the first reaching beyond the second at the top or the bottom.
bool OverlapVertically(const Box &a, const Box &b)
{
    return AreClose(a.left, b.left, SAME_PLACE) && AreClose(a.right, b.right, SAME_PLACE) &&
           ((a.bottom >= b.top && a.top < b.top) || (a.top <= b.bottom && a.bottom > b.bottom));
}

bool OverlapShifted(const Box &a, const Box &b)
{
    return OverlapVertically(a, b) || OverlapVertically(a.TransposedIf(true), b.TransposedIf(true));
}

void PenalizeEllipses(const Judge &judge, HoleList &ellipses)
{
    for (int i = 0; i < ellipses.Count(); ++i)
        for (int j = i + 1; j < ellipses.Count(); ++j) {
            const Box &a = ellipses[i].box, &b = ellipses[j].box;
            if (AreClose(a.Width(), b.Width(), SAME_PLACE) && AreClose(a.Height(), b.Height(), SAME_PLACE) &&
                OverlapShifted(a, b))
                judge.Penalize(ellipses[i], ellipses[j]);
        }
}

// Each pair is met in both orders, so that circles mostly lose twice. No box overlaps itself in this sense.
void PenalizeCircles(const Judge &judge, HoleList &circles)
{
    for (PHRHoleBox &first : circles)
        for (PHRHoleBox &second : circles)
            if (judge.AreAligned(first.box, second.box) && OverlapShifted(first.box, second.box))
                judge.Penalize(first, second);
}
} // namespace

void KeepLikelyHoles(const PHRInfo &info, HoleLists &lists)
{
    const Judge judge{info};
    // A slot and a double punch look much alike, and vouch for each other.
    judge.AddBonus(lists.ellipses, lists.ellipses);
    judge.AddBonus(lists.ellipses, lists.doubles);
    judge.AddBonus(lists.doubles, lists.doubles);
    judge.AddBonus(lists.doubles, lists.ellipses);
    PenalizeEllipses(judge, lists.ellipses);
    judge.Prune(lists.ellipses);
    judge.Prune(lists.doubles);

    judge.AddBonus(lists.circles, lists.circles);
    PenalizeCircles(judge, lists.circles);
    judge.Prune(lists.circles);

    judge.AddBonus(lists.squares, lists.squares);
    judge.Prune(lists.squares);
}
} // namespace holes
