// Which segments of a band are ruled line. The longest are judged first.
//
// By the growth rule a clean segment is a seed, and its line grows both ways over segments like it, across strokes of
// up to 3.2 mm but not across a position without ink. The length of the grown line decides for all of them. By the
// neighbour rule, for the short strokes between lines that are marked already, a straight segment is line when marks
// touch both its ends and it is no thicker than its neighbour or, without one, when it ends on two crossing lines.
#include "lines/band/EndProbe.h"
#include "lines/band/LineWork.h"

#include <cstdlib>

namespace lines
{
namespace
{
using Segment = FLRLineSegment;

constexpr int BACKWARDS = -1, FORWARDS = 1;

// The ends of a segment in coordinates that grow in the way of the walk.
int NearEnd(const Segment &segment, int iWay)
{
    return iWay == FORWARDS ? segment.iStart : -segment.iEnd;
}

int FarEnd(const Segment &segment, int iWay)
{
    return iWay == FORWARDS ? segment.iEnd : -segment.iStart;
}

int MeanAngle(const Segment &segment)
{
    return (segment.iLowerEdgeAngle + segment.iUpperEdgeAngle) / 2;
}

int Disagreement(const Segment &segment)
{
    return std::abs(segment.iLowerEdgeAngle - segment.iUpperEdgeAngle);
}

bool HasParallelEdges(const Segment &segment)
{
    return Disagreement(segment) < FLRParams::iLimit3600;
}

bool IsStraightBar(const Segment &segment)
{
    return (segment.wFlags & STRAIGHT) && (segment.wFlags & UNIFORM) && HasParallelEdges(segment);
}

bool IsClean(const Segment &segment, int nLeastQuality)
{
    constexpr int THICKNESS_SPREAD = 4; // pixels at any resolution
    return (segment.wFlags & UNIFORM) && segment.iLowerEdgeQuality >= nLeastQuality &&
           segment.iUpperEdgeQuality >= nLeastQuality &&
           segment.iThickQuarterMean < segment.iThinQuarterMean + THICKNESS_SPREAD;
}

class Judge
{
  public:
    Judge(const FLRPage &page, FLRLineWork &work)
        : m_page(page), m_params(page.params), m_work(work), m_bRequested(page.request.Removes(work.axis))
    {
    }

    void ByGrowth(Segment &seed) const
    {
        if (!IsClean(seed, FLRParams::iPercent86))
            return;
        const int iUsualLength = FLRProjectLength(m_params.iMinLineLength, MeanAngle(seed));
        if (seed.Length() > iUsualLength)
            GrowLongSeed(seed);
        else if (IsStraightBar(seed))
            GrowShortSeed(seed, iUsualLength);
    }

    void ByNeighbours(Segment &segment) const
    {
        if (!IsStraightBar(segment) || !(segment.wFlags & ENDS_MARKED))
            return;
        bool bHasNeighbour = false, bIsLine = false;
        for (const int iWay : {BACKWARDS, FORWARDS}) {
            const Segment *const pOther = Next(&segment, iWay);
            if (!pOther || !((pOther->wFlags & TO_REMOVE) || HasParallelEdges(*pOther)))
                continue;
            // The one that follows counts however far away it is.
            if (iWay == BACKWARDS && segment.iStart >= pOther->iEnd + m_params.iGapLength)
                continue;
            bHasNeighbour = true;
            bIsLine |= IsClean(segment, FLRParams::iPercent90) && IsNoThicker(segment, *pOther);
        }
        if (bHasNeighbour ? bIsLine : EndsOnCrossingLines(segment))
            segment.wFlags |= VerdictOf(segment, segment.Length());
    }

  private:
    Segment *Next(Segment *pSegment, int iWay) const
    {
        const Segment *const pLast = iWay == FORWARDS ? &m_work.segments.Last() : &m_work.segments[0];
        return pSegment == pLast ? nullptr : pSegment + iWay;
    }

    static bool FollowsBreak(const Segment *pSegment, int iWay)
    {
        return NearEnd(*pSegment, iWay) - FarEnd(pSegment[-iWay], iWay) - 1 > FLRParams::iMaxGap;
    }

    bool IsNoThicker(const Segment &segment, const Segment &other) const
    {
        const int iTolerance = m_params.iOneMillimetre;
        return segment.iThickQuarterMean < other.iThickQuarterMean + iTolerance &&
               segment.iThinQuarterMean < other.iThinQuarterMean + iTolerance &&
               segment.iMeanThickness < other.iMeanThickness + iTolerance;
    }

    int RequestedLength(const Segment &segment) const { return m_page.request.ProjectedLength(MeanAngle(segment)); }

    std::uint16_t VerdictOf(const Segment &segment, int iLength) const
    {
        return !m_bRequested ? OTHER_DIRECTION : iLength > RequestedLength(segment) ? TO_REMOVE : TOO_SHORT;
    }

    // How far segments like the seed follow one another. Notes whether one of them has a verdict.
    int ReachOfLikes(Segment &seed, int iWay, bool &bJudged) const
    {
        int iReach = FarEnd(seed, iWay);
        for (Segment *p = Next(&seed, iWay); p; p = Next(p, iWay)) {
            if (FollowsBreak(p, iWay) || iReach + m_params.iGapLength <= NearEnd(*p, iWay))
                break;
            const bool bHasVerdict = p->wFlags & ANY_VERDICT;
            if (p->byClass == seed.byClass && IsNoThicker(*p, seed) && IsNoThicker(seed, *p) &&
                (bHasVerdict || HasParallelEdges(*p))) {
                iReach = FarEnd(*p, iWay);
                bJudged |= bHasVerdict;
            }
        }
        return iReach;
    }

    // Joins segments to the seed's line, and tells how far it reaches then. It goes on behind one short segment with
    // crooked edges as if that were part of it.
    int Grow(Segment &seed, int iWay) const
    {
        const auto isThin = [&](const Segment &segment) {
            return segment.iMeanThickness * 10 < seed.iThickQuarterMean * FLRParams::iFactor20;
        };
        int iReach = FarEnd(seed, iWay), nSkipped = 0, iSkippedTo = 0;
        for (Segment *p = Next(&seed, iWay); p; p = Next(p, iWay)) {
            if (FollowsBreak(p, iWay)) {
                p->iLinkMark = LinkMark::END;
                break;
            }
            if ((p->wFlags & TAKEN_UP) && iWay == FORWARDS)
                break;
            if ((p->wFlags & TAKEN_UP) || p->byClass != seed.byClass) {
                p->iLinkMark = LinkMark::PASSED;
                continue;
            }
            if (!IsClean(*p, FLRParams::iPercent86) || !IsNoThicker(*p, seed))
                continue;
            if ((nSkipped == 1 ? iSkippedTo : iReach) + m_params.iGapLength <= NearEnd(*p, iWay))
                break;
            if (p->Length() < m_params.iMinCandidateLength && Disagreement(*p) >= FLRParams::iLimit3200) {
                iSkippedTo = FarEnd(*p, iWay);
                ++nSkipped;
                continue;
            }
            nSkipped = 0;
            if (const Segment *const pBehind = Next(p, iWay); isThin(*p) || (pBehind && !isThin(*pBehind))) {
                p->wFlags |= TAKEN_UP;
                p->iLinkMark = LinkMark::JOINED;
                iReach = FarEnd(*p, iWay);
            }
        }
        return iReach;
    }

    int GrownLength(Segment &seed) const
    {
        const int iFirst = -Grow(seed, BACKWARDS);
        return Grow(seed, FORWARDS) - iFirst + 1;
    }

    // Also to what has joined earlier seeds, up to the next break that a line has grown to.
    void Spread(Segment &seed, std::uint16_t wVerdict) const
    {
        for (const int iWay : {BACKWARDS, FORWARDS})
            for (Segment *p = Next(&seed, iWay); p && p->iLinkMark != LinkMark::END; p = Next(p, iWay))
                if (p->iLinkMark == LinkMark::JOINED)
                    p->wFlags |= wVerdict;
    }

    void GrowLongSeed(Segment &seed) const
    {
        std::uint16_t wVerdict = VerdictOf(seed, seed.Length());
        seed.iLinkMark = wVerdict == TO_REMOVE ? LinkMark::PASSED : LinkMark::JOINED;
        const int iLength = GrownLength(seed); // whatever the verdict is, the line takes up its segments
        if (wVerdict == TOO_SHORT && iLength >= RequestedLength(seed))
            wVerdict = TO_REMOVE;
        seed.wFlags |= wVerdict;
        Spread(seed, wVerdict);
    }

    void GrowShortSeed(Segment &seed, int iUsualLength) const
    {
        bool bBesideVerdict = false;
        const int iFirst = -ReachOfLikes(seed, BACKWARDS, bBesideVerdict);
        const int iWithLikes = ReachOfLikes(seed, FORWARDS, bBesideVerdict) - iFirst + 1;
        if (iWithLikes <= m_params.iMinCandidateLength ||
            std::int64_t(iWithLikes) * 10 <= seed.iMeanThickness * FLRParams::iLengthRatio80)
            return;
        if (bBesideVerdict) {
            seed.wFlags |= VerdictOf(seed, iWithLikes);
            return;
        }
        seed.iLinkMark = LinkMark::JOINED;
        const int iLength = GrownLength(seed);
        const bool bAsRequested = iLength >= RequestedLength(seed);
        if (m_bRequested ? iLength < iUsualLength : !bAsRequested)
            return;
        // Its other flags go: later lines grow past this segment, in both ways, and do not take it up again.
        seed.wFlags = !m_bRequested ? OTHER_DIRECTION : bAsRequested ? TO_REMOVE : TOO_SHORT;
        Spread(seed, seed.wFlags);
    }

    bool EndsOnCrossingLines(const Segment &segment) const
    {
        constexpr int LAST_UPRIGHT_ANGLE = 144999;
        const auto middleAt = [&](int i) { return (m_work.CrossRunAt(i).iStart + m_work.CrossRunAt(i).iEnd) / 2; };
        const int iInset = segment.iMeanThickness / 2;
        const Axis axis = m_work.axis;
        const int iAngle = FLRProbeAngle(m_work.iLineAngle, axis, LAST_UPRIGHT_ANGLE).value_or(m_work.iLineAngle);
        return FLRTestEndProbes(m_page, segment.iMeanThickness,
                                {Other(axis), iAngle, middleAt(segment.iStart), segment.iStart + iInset},
                                {Other(axis), iAngle, middleAt(segment.iEnd), segment.iEnd - iInset});
    }

    const FLRPage &m_page;
    const FLRParams &m_params;
    FLRLineWork &m_work;
    const bool m_bRequested;
};
} // namespace

void FLRJudgeSegments(const FLRPage &page, FLRLineWork &work)
{
    const Judge judge(page, work);
    for (const int i : work.lineClassList) {
        Segment &segment = work.segments[i];
        if (segment.wFlags & TAKEN_UP)
            continue;
        segment.wFlags |= TAKEN_UP;
        if (work.wPassKind == PassKind::STROKES)
            judge.ByNeighbours(segment);
        else
            judge.ByGrowth(segment);
    }
}
} // namespace lines
