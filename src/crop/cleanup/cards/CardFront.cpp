// The front of the identity card, by its red print: the flag with the seal beside it, the flag's lower half, and the
// number at the bottom right. These also tell its two ends; top and bottom are where its tinted paper begins.
//
// Rows of the mask of red print are scored against a template for each of the three, with the card upright and then
// upside down; all three must match. The templates are positions in samples, so the card must be straight and at its
// true resolution.
#include "crop/cleanup/cards/CardPattern.h"

namespace crop
{
namespace
{
constexpr TemplateRun FLAG_TOP[] = {{10, -1}, {34, 4}, {58, -1}, {106, 1}, {140, -1}, {202, 0}};
constexpr TemplateRun FLAG_BOTTOM[] = {{10, 4}, {58, -1}, {106, 0}, {140, -1}, {202, 0}};
constexpr TemplateRun NUMBER[] = {{20, -1}, {220, 2}, {290, 0}};

constexpr int END_EDGE_ABOVE = 140; // edge points that make an end of the card

// The card in one of the two ways in which it may lie, seen upright.
struct Placing {
    EdgeView<const std::uint8_t> mask;
    CardProfile edges;
    int nTop = 0, nLeft = 0, nRight = 0;
};

// The first place from nFrom on, in steps of nStep, where nPrint places of print follow one of paper.
std::optional<int> FindPrint(const CardVotes &votes, int nFrom, int nStep, int nTo, int nPrint)
{
    for (int i = nFrom; i != nTo; i += nStep)
        if (votes[i] <= -2 && votes[i + nStep] >= 2 && votes[i + nPrint * nStep] >= 2)
            return i;
    return {};
}

// The first of the lines from nFrom to nTo that has more edge points than that.
std::optional<int> FindEdge(const CardProfile &edges, int nFrom, int nStep, int nTo, int nAbove)
{
    for (int i = nFrom; (nTo - i) * nStep >= 0; i += nStep)
        if (edges[i] > nAbove)
            return i;
    return {};
}

// Finds the card by the top of the flag. Its position is the mean of all positions that were the best so far, weighted
// by their scores. Lengthwise the first print on the line decides instead, where that puts the card's end near the
// page's.
bool FindFlag(Placing &card, int nTolerance)
{
    int nBest = 792, nWeight = 0, nTopSum = 0, nLeftSum = 0;
    for (int nTop = 0; nTop < nTolerance; ++nTop) {
        const CardVotes votes = cdcGetDataLine(card.mask, 24 + nTop, PRINT_RED);
        for (int nShift = -nTolerance; nShift < nTolerance; ++nShift) {
            const int nScore = votes.Score(FLAG_TOP, nShift);
            if (nScore < nBest)
                continue;
            nBest = nScore;
            nWeight += nScore;
            nTopSum += nTop * nScore;
            nLeftSum += nShift * nScore;
            card.nTop = RoundedMean(nTopSum, nWeight);
            const std::optional<int> print = FindPrint(votes, 0, 1, votes.nExtent - 1, 1);
            card.nLeft = print && *print - 31 < CARD_SLACK ? *print - 31 : RoundedMean(nLeftSum, nWeight);
        }
    }
    card.nRight = card.nLeft + CARD_SAMPLES;
    return nWeight > 0;
}

// An end of the card shows in the print next to it and in the edge outside that print. One of the two must lie near the
// position known so far.
bool SettleLeftEnd(Placing &card, const CardVotes &votes, int)
{
    const std::optional<int> print = FindPrint(votes, 0, 1, votes.nExtent - 2, 2);
    const std::optional<int> edge =
        FindEdge(card.edges, print ? *print + 6 : card.nLeft + CARD_SLACK, -1, 0, END_EDGE_ABOVE);
    const int nByPrint = print.value_or(0) - 5;
    const bool bPrint = print && std::abs(card.nLeft - nByPrint) < 16,
               bEdge = edge && std::abs(card.nLeft - *edge) < 16;
    if (bEdge && *edge < CARD_SLACK)
        card.nLeft = bPrint && nByPrint < CARD_SLACK ? std::max(nByPrint, *edge) : *edge;
    else if (bPrint)
        card.nLeft = nByPrint;
    return bPrint || bEdge;
}

bool SettleRightEnd(Placing &card, const CardVotes &votes, int nShift)
{
    const int nLast = votes.nExtent - 1, nNearEnd = votes.nExtent - CARD_SLACK;
    const std::optional<int> print = FindPrint(votes, nLast, -1, 2, 2);
    const std::optional<int> edge =
        FindEdge(card.edges, print ? *print - 6 : card.nRight - CARD_SLACK, 1, nLast, END_EDGE_ABOVE);
    const int nByPrint = print.value_or(0) + 8;
    const bool bPrint = print && std::abs(card.nRight - nByPrint) < 20,
               bEdge = edge && std::abs(card.nRight - *edge) < 20;
    if (bEdge && *edge >= nNearEnd)
        card.nRight = bPrint && nByPrint >= nNearEnd ? std::min(nByPrint, *edge) : *edge;
    else if (bPrint)
        card.nRight = nByPrint;
    else if (bEdge)
        card.nRight = nShift + CARD_SAMPLES;
    return bPrint || bEdge;
}

struct Stage {
    std::span<const TemplateRun> runs;
    int nDepth;                  // of the print, below the card's top
    int nLineRange, nShiftRange; // it is sought so far to each side
    int nLeastScore;
    bool (*pfnSettleEnd)(Placing &, const CardVotes &, int nShift);
};

constexpr Stage STAGES[] = {
    {FLAG_BOTTOM, 40, 8, 8, 664, SettleLeftEnd},
    {NUMBER, 180, 20, 16, 748, SettleRightEnd},
};

bool PassStage(Placing &card, const Stage &stage)
{
    int nBest = stage.nLeastScore;
    bool bPassed = false;
    for (int nTop = card.nTop - stage.nLineRange; nTop < card.nTop + stage.nLineRange; ++nTop) {
        const CardVotes votes = cdcGetDataLine(card.mask, stage.nDepth + nTop, PRINT_RED);
        // The loop's upper bound follows card.nLeft, which pfnSettleEnd may change.
        for (int nShift = card.nLeft - stage.nShiftRange; nShift < card.nLeft + stage.nShiftRange; ++nShift) {
            const int nScore = votes.Score(stage.runs, nShift);
            if (nScore >= nBest && stage.pfnSettleEnd(card, votes, nShift)) {
                nBest = nScore;
                bPassed = true;
            }
        }
    }
    return bPassed;
}

std::optional<SampleSpan> FindEnds(const CardPage &page, const ConstPage &redMask, bool bTurned)
{
    const CardProfile &edges = page.along.edges;
    Placing card{ViewOfCard(redMask, page.longAxis, bTurned), bTurned ? edges.Reversed() : edges};
    if (!FindFlag(card, page.nTolerance))
        return {};
    for (const Stage &stage : STAGES)
        if (!PassStage(card, stage))
            return {};
    return SampleSpan{bTurned ? edges.nExtent - card.nRight - 1 : card.nLeft, card.nRight - card.nLeft + 1};
}

// Where the tinted paper begins, from the start of the profile: at the first line of a run of well tinted lines, or at
// the strongest line of a long run of faint ones. Only a count below nGapBelow ends a run; weak lines above that are
// skipped.
std::optional<int> FindTint(const CardProfile &colors, int nWindow, int nGapBelow)
{
    struct Run {
        int nStart = -1, nLines = 0, nWeakLines = 0;
        int nMost = 0, nMostAt = 0;
    } run;
    for (int i = 0; i < nWindow; ++i) {
        if (colors[i] < nGapBelow) {
            run = {};
            continue;
        }
        if (run.nStart < 0 && colors[i] >= 70)
            run.nStart = i;
        if (colors[i] < 40) {
            ++run.nWeakLines;
        } else {
            ++run.nLines;
            if (colors[i] > run.nMost) {
                run.nMost = colors[i];
                run.nMostAt = i;
            }
        }
        if (run.nStart >= 0 && (run.nLines >= 16 || (run.nLines + run.nWeakLines >= 24 && run.nWeakLines < 12)))
            return run.nStart;
        if (run.nLines >= 30)
            return run.nMostAt;
    }
    return {};
}

// Where the tint begins, or at a straight edge just inside that.
std::optional<int> FindLongSide(const CardProfile &colors, const CardProfile &edges, int nTolerance, int nGapBelow)
{
    const std::optional<int> tint = FindTint(colors, nTolerance + 16, nGapBelow);
    return tint ? FindEdge(edges, *tint + 6, -1, *tint + 1, 180).value_or(*tint) : tint;
}

SampleSpan SnapToEdges(SampleSpan ends, const CardProfile &edges)
{
    const int nBehind = ends.nFirst + ends.nSize;
    const int nFirst = FindEdge(edges, ends.nFirst + 4, -1, ends.nFirst - 4, 120).value_or(ends.nFirst);
    return {nFirst, FindEdge(edges, nBehind - 4, 1, nBehind + 4, 120).value_or(nBehind) - nFirst};
}
} // namespace

std::optional<SampleRectangle> cdcCheckTaiwanIDCardFront(const CardPage &page, const ConstPage &redMask)
{
    const LogScope scope(LOG_VALUES, LOG_HERE);
    std::optional<SampleSpan> ends = FindEnds(page, redMask, false);
    if (!ends && !(ends = FindEnds(page, redMask, true)))
        return {};
    const auto &[edges, colors] = page.across;
    const std::optional<int> near = FindLongSide(colors, edges, page.nTolerance, 40);
    const std::optional<int> far = FindLongSide(colors.Reversed(), edges.Reversed(), page.nTolerance, 10);
    if (!near || !far)
        return {};
    return page.Rectangle(SnapToEdges(*ends, page.along.edges), {*near, colors.nExtent - *near - *far});
}
} // namespace crop
