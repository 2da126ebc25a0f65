// Peaks, ends and marks of a photograph's histogram.
#include "enhance/gray/PhotoHistogram.h"

#include "base/DeviceGroup.h"
#include "enhance/gray/PhotoLog.h"

#include <algorithm>
#include <numeric>

namespace toning
{
namespace
{
// Starts at nStart and moves to every level of the range that has more pixels.
int Climb(const LevelCounts &counts, int nStart, int nFirst, int nLast)
{
    // The range is cut to real levels, but nStart is read as it comes and must be one. Of equal
    // counts the start wins, then the darker level.
    for (int i = std::max(nFirst, 0); i <= std::min(nLast, 255); ++i)
        if (counts[i] > counts[nStart])
            nStart = i;
    return nStart;
}

void FindPeaksAndEnds(PhotoHistogram &histogram)
{
    const int nThreshold = HighlightThreshold();
    std::uint32_t unTop = 0, unTopHighlight = 0;
    for (int i = 0; i < 256; ++i) {
        const std::uint32_t unCount = histogram.counts[i];
        if (unCount != 0 && i <= histogram.nTopHighlight)
            histogram.nLevelBeg = std::min(histogram.nLevelBeg, i);
        if (unCount != 0 && i >= histogram.nTopHighlight)
            histogram.nLevelEnd = std::max(histogram.nLevelEnd, i);
        // A brighter level takes over with slightly more than 15/16 of the count held so far:
        // after 1600, a count of 1501 is enough, and 1501 is then the one to beat.
        if (unCount > unTop - (unTop >> 4) && i > histogram.nTop) { // of peaks much alike, the brighter
            unTop = unCount;
            histogram.nTop = histogram.nOriTop = i;
        }
        if (i > nThreshold && unCount > unTopHighlight) {
            unTopHighlight = unCount;
            histogram.nTopHighlight = histogram.nOriTopHigh = i;
        }
    }
    // Such takeovers can step down a slope, away from the real summit. Climbing from ten levels
    // below finds the highest count from there up.
    if (const int nFrom = histogram.nTop - 10; nFrom >= 0)
        histogram.nTop = histogram.nOriTop = Climb(histogram.counts, nFrom, nFrom, 255);
    // Initial empties levels 0 and 255, so neither can be an occupied end; these values mean that
    // none was found, and the range becomes the full one.
    if (histogram.nLevelBeg == 255)
        histogram.nLevelBeg = 0;
    if (histogram.nLevelEnd == 0)
        histogram.nLevelEnd = 255;
}

// Fills the gaps that a scanner's own tone curve has left, and the two ends.
void Smooth(LevelCounts &counts)
{
    // Three quarters of the neighbour: 100 pixels at level 1 give 75 here.
    counts[0] = (counts[1] + (counts[1] >> 1)) >> 1;
    // Works in place, so the level before is already smoothed and the one behind is not. An empty
    // level between 40 and 80 first counts as 60, then becomes (60 + 80) / 2 = 70.
    for (int i = 1; i < 255; ++i)
        counts[i] = ((counts[i] ? counts[i] : (counts[i - 1] + counts[i + 1]) >> 1) + counts[i + 1]) >> 1;
    counts[255] = counts[254] >> 1;
}

// ---- Marks ----

enum Slope { TOO_LOW, RISING, FALLING, PEAK, VALLEY };
using Slopes = std::array<Slope, 256>;

// Peaks and valleys must differ from both neighbours. The end levels stand in for their own
// missing neighbour, so they are never either, and a flat summit such as 5, 9, 9, 5 is only
// FALLING.
Slopes SlopesOf(const LevelCounts &counts, std::uint32_t unFloor)
{
    Slopes slopes;
    for (int i = 0; i < 256; ++i) {
        const std::uint32_t unHere = counts[i], unBefore = counts[std::max(i - 1, 0)];
        const std::uint32_t unNext = counts[std::min(i + 1, 255)];
        if (unHere < unFloor)
            slopes[i] = TOO_LOW;
        else if (unHere < unNext)
            slopes[i] = unHere < unBefore ? VALLEY : RISING;
        else
            slopes[i] = unHere > unBefore && unHere > unNext ? PEAK : FALLING;
    }
    return slopes;
}

// A peak or valley between two levels of one slope is a ripple on it. The places are counted from the ripple.
constexpr struct {
    int nBefore, nBehind;
    Slope slope;
} RIPPLES[] = {
    {-1, 2, RISING},  {-2, 1, FALLING}, {-2, 2, RISING}, {-2, 3, RISING},
    {-2, 2, FALLING}, {-2, 3, FALLING}, {-3, 2, RISING}, {-3, 2, FALLING},
};

void FlattenRipples(Slopes &slopes)
{
    // Ripples reach three levels to either side, so the walk stays three away from both ends.
    for (Slope *p = &slopes[3]; p <= &slopes[252]; ++p) {
        const bool bDoubtful = (*p == PEAK && !(p[-1] == RISING && p[1] == FALLING)) ||
                               (*p == VALLEY && !(p[-1] == FALLING && p[-2] == RISING));
        if (!bDoubtful)
            continue;
        for (const auto &ripple : RIPPLES)
            if (p[ripple.nBefore] == ripple.slope && p[ripple.nBehind] == ripple.slope) {
                // The end is left out because it has the slope already. RISING, PEAK, VALLEY,
                // RISING becomes RISING throughout, which removes the valley before the walk gets
                // to it.
                std::fill(p + ripple.nBefore, p + ripple.nBehind, ripple.slope);
                break;
            }
    }
}

struct Flanks {
    int nUp, nDown; // levels
};

// Lengths of the two slopes that meet at a peak or valley. A valley rises to the right and falls
// to the left, a peak the other way round; the left flank of a peak above the main one goes no
// further than the main peak.
Flanks FlanksOf(const LevelCounts &counts, const Slopes &slopes, int nLevel, int nTop)
{
    const auto run = [&](Slope slope, int nStep, int nLowest) {
        int nLength = 0;
        for (int i = nLevel + nStep; i >= nLowest && i <= 255; i += nStep, ++nLength)
            if (slopes[i] != slope && !(slope == RISING ? counts[i] < counts[nLevel] : counts[i] > counts[nLevel]))
                break;
        return nLength;
    };
    if (slopes[nLevel] == VALLEY)
        return {run(RISING, 1, 0), run(FALLING, -1, 0)};
    return {run(RISING, -1, nLevel == nTop ? 0 : nTop), run(FALLING, 1, 0)};
}

// WhiteMark is a histogram of just two peaks that has no mark; nothing is decided by it.
void LogMark(const PhotoHistogram &histogram, const Slopes &slopes, const HighlightMark &mark)
{
    const bool bLow = mark.kind == mark.LOW, bTop = mark.kind == mark.TOP;
    const bool bWhite = mark.kind == mark.NONE && std::ranges::count(slopes, PEAK) == 2;
    if (histogram.nTop == histogram.nTopHighlight)
        QM_LOG_AT(LOG_PHOTO_CASE, "MarkLow=%d,MarkTop=%d,WhiteMark=%d,Point=%d\n", bLow, bTop, bWhite, mark.nLevel);
    else
        QM_LOG_AT(LOG_PHOTO_CASE, "MarkLow=%d,MarkTop=%d,WhiteMark=%d\n", bLow, bTop, bWhite);
}
} // namespace

int HighlightThreshold()
{
    // The level itself still counts as dark; highlights begin one above it.
    return DeviceGroupFlag ? 128 : 173;
}

// The counts come as a copy, so the caller's histogram stays whole and can be measured again.
void Initial(PhotoHistogram &histogram, LevelCounts counts)
{
    const LogScope scope(LOG_PHOTO_STEP, LOG_HERE, PHOTO_STEP);
    counts[0] = counts[255] = 0; // clipped pixels and fill say nothing about the tones
    histogram.counts = counts;
    std::iota(histogram.table.begin(), histogram.table.end(), 0);
    // Must come before Smooth(), which puts counts into empty levels and would blur where the
    // occupied range ends.
    FindPeaksAndEnds(histogram);
    QM_LOG_AT(LOG_PHOTO_VALUES, "LevelBeg=%d,LevelEnd=%d\n", histogram.nLevelBeg, histogram.nLevelEnd);
    Smooth(histogram.counts);
    QM_LOG_AT(LOG_PHOTO_CASE, "top=%d,top_highlight=%d,LevelBeg=%d,LevelEnd=%d,OriTopHigh=%d,OriTop=%d\n",
              histogram.nTop, histogram.nTopHighlight, histogram.nLevelBeg, histogram.nLevelEnd, histogram.nOriTopHigh,
              histogram.nOriTop);
}

void FindMax(PhotoHistogram &histogram)
{
    const LogScope scope(LOG_PHOTO_STEP, LOG_HERE, PHOTO_STEP);
    const auto find = [&](int nFirst, int &nPeak) {
        const int nHighest = Climb(histogram.counts, nFirst, nFirst, 254);
        // An empty range keeps its old peak. nOriTop and nOriTopHigh stay as Initial() set them.
        if (histogram.counts[nHighest] != 0)
            nPeak = nHighest;
    };
    find(0, histogram.nTop);
    find(HighlightThreshold() + 1, histogram.nTopHighlight);
    QM_LOG_AT(LOG_PHOTO_VALUES, "*top=%d\n%23s*top_highlight=%d\n", histogram.nTop, "", histogram.nTopHighlight);
    QM_LOG_AT(LOG_PHOTO_CASE, "top=%d,top_highlight=%d\n", histogram.nTop, histogram.nTopHighlight);
}

CountedPixels ScaleSum(const LevelCounts &counts)
{
    const LogScope scope(LOG_PHOTO_STEP, LOG_HERE, PHOTO_STEP);
    // The dark pixels are also part of unAll, so callers can compare the two as a share.
    const CountedPixels pixels{SumOfCounts(counts, 0, HighlightThreshold()), SumOfCounts(counts, 0, 255)};
    QM_LOG_AT(LOG_PHOTO_VALUES, "*tmp =%u\n%23s*tmp2 =%u\n", pixels.unDark, "", pixels.unAll);
    return pixels;
}

HighlightMark MarkOnIt(const PhotoHistogram &histogram)
{
    const LogScope scope(LOG_PHOTO_STEP, LOG_HERE, PHOTO_STEP);
    // Smoothing may have moved the peaks a little.
    const LevelCounts &counts = histogram.counts;
    const int nTop = Climb(counts, histogram.nTop, histogram.nTop - 2, histogram.nTop + 2);
    const int nHighlight =
        Climb(counts, histogram.nTopHighlight, std::max(histogram.nTopHighlight - 2, HighlightThreshold() + 1),
              histogram.nTopHighlight + 2);
    QM_LOG_AT(LOG_PHOTO_ARGUMENTS, "top_highlight =%d\n%24stop =%d\n", nHighlight, "", nTop);
    // Levels with less than a sixteenth of the highlight peak are too thin to be a peak or valley.
    Slopes slopes = SlopesOf(counts, counts[nHighlight] >> 4);
    FlattenRipples(slopes);

    HighlightMark mark;
    // With separate peaks, only the upper half of the way from the highlight peak to white is
    // searched: a peak at 201 gives 227, so 228 is the lowest level tried.
    const int nBound = nTop == nHighlight ? nTop : ((255 + nHighlight) >> 1) - 1;
    // Runs down from white and stops at the first hit, so the brightest mark wins.
    for (int i = 255; i > nBound && mark.kind == mark.NONE; --i) {
        if (slopes[i] != PEAK && slopes[i] != VALLEY)
            continue;
        const auto [nUp, nDown] = FlanksOf(counts, slopes, i, nTop);
        const bool bBothSides = nUp >= 3 && nDown >= 3;
        // Above 252 fewer than three levels are left for the falling flank, so there a long rise
        // may make up for it: 18 levels up and 2 down are enough at 253.
        if (slopes[i] == PEAK && nUp + nDown >= 20 && (bBothSides || i >= 252))
            mark = {mark.TOP, i};
        else if (slopes[i] == VALLEY && nUp + nDown >= 8 && bBothSides)
            mark = {mark.LOW, i};
    }
    if (DebugLevel != 0)
        LogMark(histogram, slopes, mark);
    return mark;
}

int ValleyAbove(const LevelCounts &counts, int nLevel)
{
    constexpr int FLANK = 5;
    const int nLowest = HighlightThreshold();
    // A valley must keep at least a hundredth of the count at nLevel; a gap that is nearly empty
    // does not qualify.
    const std::uint32_t unFloor = counts[nLevel] / 100;
    // Each flank ends with a step beyond its five levels.
    for (int nValley = std::max(nLevel + 1, nLowest + FLANK); nValley + FLANK < 255; ++nValley) {
        bool bEven = counts[nValley] >= unFloor;
        for (int i = 0; i <= FLANK; ++i)
            bEven &= counts[nValley - i - 1] > counts[nValley - i] && counts[nValley + i + 1] > counts[nValley + i];
        if (bEven)
            return nValley;
    }
    // Without a valley the answer is white itself, which callers get as an ordinary level.
    return 255;
}
} // namespace toning
