// The two ways in which a photograph's tone table changes: highlights are lifted to white, and the occupied levels are
// stretched. The counts move along, so that the next step sees the picture as it will be.
#include "base/DeviceGroup.h"
#include "enhance/gray/PhotoHistogram.h"
#include "enhance/gray/PhotoLog.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace toning
{
namespace
{
struct Range {
    int nBegin, nEnd; // both belong to it
    // One less than the number of levels: 10 to 20 gives 10.
    int Width() const { return nEnd - nBegin; }
};

// The first level from nFrom on, up or down, that passes the test.
template <class Test> std::optional<int> FirstLevel(int nFrom, int nTo, int nStep, Test test)
{
    // Multiplying by nStep, which is 1 or -1, turns the comparison round for a walk downwards. The
    // test runs once per level and in order until it first passes; tests that add up a sum rely on
    // that.
    for (int i = nFrom; i * nStep <= nTo * nStep; i += nStep)
        if (test(i))
            return i;
    return std::nullopt;
}

// Reaches multiplies instead of dividing: of 1,000,000 pixels, 5000 reach a part of 200. When
// unPixels is 0, even an empty sum reaches any part.
struct Stretching {
    const PhotoHistogram &histogram;
    const LevelCounts &counts;
    std::uint32_t unPixels; // against which sums are weighed
    int nEndLevels;         // so many levels beyond its first make an end of the range

    // Whether the sum is at least 1 / unPart of the pixels.
    bool Reaches(std::uint32_t unSum, std::uint32_t unPart) const { return unPart * unSum >= unPixels; }
    double Trace() const { return unPixels * 0.0001; }
    int DarkEndOf(const Range &range) const { return std::min(range.nBegin + nEndLevels, 255); }
};

Range OccupiedRange(const LevelCounts &counts)
{
    // The begin is the first filled level right after an empty one: pixels at 0 and next at 30
    // give 30. If it lies above 128 while level 0 has pixels, the range starts at 0 after all.
    // Empty counts give 0 to 255.
    const int nBegin = FirstLevel(1, 255, 1, [&](int i) { return counts[i - 1] == 0 && counts[i] != 0; }).value_or(0);
    const int nEnd = FirstLevel(255, 0, -1, [&](int i) { return counts[i] != 0; }).value_or(255);
    return {counts[0] != 0 && nBegin > 128 ? 0 : nBegin, nEnd};
}

// Walks inwards to the first level with pixels to speak of; 0 when there is none.
int SkipTraces(const Stretching &work, int nFrom, int nTo, int nStep)
{
    // With 1,000,000 pixels the trace is 100 and a level needs 20. Below 10,000 the trace rounds
    // to 0, unRun is then just the first level's own count, and the walk stops at nFrom.
    std::uint32_t unRun = std::uint32_t(work.Trace());
    const std::uint32_t unEnough = std::max(unRun / 5, 10u);
    const auto isEnough = [&](int i) {
        unRun += work.counts[i];
        return work.counts[i] >= std::min(unEnough, unRun);
    };
    return FirstLevel(nFrom, nTo, nStep, isEnough).value_or(0);
}

// Twenty thin levels make an end sparse, however many pixels the others hold.
bool IsSparse(const Stretching &work, int nFirst, int nLast, std::uint32_t unFew)
{
    const auto nThinLevels = std::count_if(work.counts.begin() + nFirst, work.counts.begin() + nLast + 1,
                                           [=](std::uint32_t unCount) { return unCount <= unFew; });
    return nThinLevels >= 20 || SumOfCounts(work.counts, nFirst, nLast) < work.Trace();
}

Range WithoutSparseEnds(const Stretching &work, const Range &occupied)
{
    const auto isFilled = [&](int i) { return work.counts[i] > 100; };
    Range range{SkipTraces(work, occupied.nBegin, 255, 1), SkipTraces(work, occupied.nEnd, 1, -1)};
    // A sparse end moves on to the next level with more than 100 pixels, and stays if there is
    // none.
    if (IsSparse(work, range.nBegin, work.DarkEndOf(range), 50))
        range.nBegin = FirstLevel(range.nBegin + 1, 255, 1, isFilled).value_or(range.nBegin);
    // Below nEndLevels the window under the end would start at a negative level, so such an end is
    // taken as sparse whenever any pixels are weighed.
    if (range.nEnd < work.nEndLevels ? work.Trace() > 0 : IsSparse(work, range.nEnd - work.nEndLevels, range.nEnd, 10))
        range.nEnd = FirstLevel(range.nEnd - 1, 0, -1, isFilled).value_or(range.nEnd);
    return range;
}

bool IsFullStretchDue(const Stretching &work, const Range &range)
{
    const LevelCounts &counts = work.counts;
    // White with two thirds of the main peak's pixels or more, say 6000 against 9000, would pass
    // for a bright end by itself, so 254 is counted in its place.
    const bool bWhiteIsFill = 3 * counts[255] >= 2 * counts[work.histogram.nTop];
    std::uint32_t unDark = 0, unBright = 0;
    for (int i = range.nBegin; i <= work.DarkEndOf(range); ++i) {
        unDark += counts[i];
        // Both ends are walked in step: in 20 to 240, level 25 goes with 235. Stopping at nEnd
        // keeps the mirrored level from falling below the begin.
        if (const int nMirrored = range.nEnd - (i - range.nBegin); i <= range.nEnd)
            unBright += counts[nMirrored == 255 && bWhiteIsFill ? 254 : nMirrored];
        if ((range.Width() >= 100 && work.Reaches(unDark, 200) && work.Reaches(unBright, 200)) ||
            (range.Width() >= 170 && (work.Reaches(unDark, 10) || work.Reaches(unBright, 10))))
            return true;
    }
    return false;
}

// Gives up half a percent of the pixels at each end.
Range Clipped(const Stretching &work, Range range, std::uint32_t unKnownDark)
{
    std::uint32_t unSum = unKnownDark;
    // Adds the level and tests in one go. Of 1,000,000 pixels 5000 are enough: 3000, 1500 and 1000
    // at levels 10, 11 and 12 move the begin to 12, but with 2000 known dark pixels it stays at
    // 10.
    const auto isEnough = [&](int i) { return work.Reaches(unSum += work.counts[i], 200); };
    const int nDarkEnd = work.DarkEndOf(range);
    // Pixels that are too few still move the begin to the last level walked; only a sum of 0
    // leaves it. The bright end, by contrast, stays when its sum falls short.
    if (const std::optional<int> level = FirstLevel(range.nBegin, nDarkEnd, 1, isEnough); level || unSum != 0)
        range.nBegin = level.value_or(nDarkEnd);
    // The test shares this sum, so the bright walk must start from 0 again.
    unSum = 0;
    if (range.nEnd >= work.nEndLevels)
        range.nEnd = FirstLevel(range.nEnd, std::max(range.nEnd - work.nEndLevels, range.nBegin + 1), -1, isEnough)
                         .value_or(range.nEnd);
    return range;
}

struct Plan {
    Range range;
    bool bFull; // else the levels from the end of the range on stay
};

std::optional<Plan> PlanShadows(const Stretching &work, const Range &occupied, std::uint32_t unSamplePixels)
{
    const PhotoHistogram &histogram = work.histogram;
    const LevelCounts &counts = work.counts;
    const bool bMostlyWhite = counts[255] + SumOfCounts(counts, 250, 255) >= 0.8 * unSamplePixels;
    if (occupied.Width() < (bMostlyWhite ? 84 : 63))
        return std::nullopt;

    Range range = occupied;
    // The end moves down to where the counts have dropped to an eighth of those at 254: with 800
    // there, to the first level with 100 or fewer.
    if (histogram.nTopHighlight == histogram.nTop && histogram.nOriTop != histogram.nOriTopHigh)
        range.nEnd = FirstLevel(254, 0, -1, [&](int i) { return counts[i] <= counts[254] >> 3; }).value_or(range.nEnd);
    if (range.Width() < 170)
        return Plan{range, false};

    // A width of at least 170 puts the begin at 85 or lower, so this index stays inside the
    // counts. From here on the occupied range is used, not the end moved above.
    const int nDarkEnd = occupied.nBegin + work.nEndLevels;
    const std::uint32_t unDark = SumOfCounts(counts, occupied.nBegin, nDarkEnd);
    const std::uint32_t unBright = SumOfCounts(counts, occupied.nEnd - nDarkEnd, occupied.nEnd - occupied.nBegin);
    if (std::min(unDark, unBright) >= 0.005 * work.unPixels)
        return Plan{Clipped(work, occupied, 0), true};
    return Plan{occupied, false};
}

std::optional<Plan> PlanStretch(const PhotoHistogram &histogram, const PhotoSize &size, ToneStretch stretch,
                                std::uint32_t unKnownDark)
{
    // Option 2 turns 1,000,000 pixels into 62,500. From 16 on the shift would reach the 32 bits of
    // the number, which is undefined, so 0 is used.
    const Stretching work{histogram, histogram.counts, size.nOption < 16 ? size.unPixels >> 2 * size.nOption : 0,
                          DeviceGroupFlag ? 30 : 35};
    const Range occupied = OccupiedRange(histogram.counts);
    QM_LOG_AT(LOG_PHOTO_VALUES, "OriBeg= %d%26sOriEnd= %d\n", occupied.nBegin, "", occupied.nEnd);
    if (stretch == ToneStretch::SHADOWS_IF_DUE)
        return PlanShadows(work, occupied, size.unPixels);
    if (stretch == ToneStretch::SHADOWS)
        return Plan{Clipped(work, occupied, unKnownDark), false};

    const Range range = WithoutSparseEnds(work, occupied);
    QM_LOG_AT(LOG_PHOTO_VALUES, "begin = %d%26send= %d\n", range.nBegin, "", range.nEnd);
    if (stretch == ToneStretch::FULL_IF_DUE && !IsFullStretchDue(work, range))
        return std::nullopt;
    return Plan{Clipped(work, range, 0), true};
}

void StretchTable(ToneTable &table, const Plan &plan)
{
    const auto [nBegin, nEnd] = plan.range;
    // With 20 to 220, level 120 becomes 100 * 255 / 200 = 127 in a full stretch and 100 * 220 /
    // 200 = 110 otherwise. Only levels strictly between the ends are divided, so the divisor is
    // never 0.
    for (std::uint8_t &byLevel : table) {
        if (byLevel >= nEnd && !plan.bFull)
            continue;
        if (byLevel <= nBegin)
            byLevel = 0;
        else if (byLevel >= nEnd)
            byLevel = 255;
        else
            byLevel = std::uint8_t((byLevel - nBegin) * (plan.bFull ? 255 : nEnd) / (nEnd - nBegin));
    }
    // Once white is reached, the table must not fall again. Entry 0 is left out of the search, or
    // a white there would make the whole table white.
    std::fill(std::find(table.begin() + 1, table.end(), 255), table.end(), 255);
}

// Both ends of the range gather the pixels beyond them.
void MoveCounts(PhotoHistogram &histogram, const Range &range)
{
    // The old counts are set aside first, because levels move onto slots that are still to be
    // read.
    const LevelCounts before = std::exchange(histogram.counts, {});
    for (int i = range.nBegin; i <= range.nEnd; ++i)
        histogram.counts[histogram.table[i]] = i == range.nBegin ? SumOfCounts(before, 0, i)
                                               : i == range.nEnd ? SumOfCounts(before, i, 255)
                                                                 : before[i];
}
} // namespace

void auto_level(PhotoHistogram &histogram, const PhotoSize &size, ToneStretch stretch, std::uint32_t unKnownDark)
{
    LogScope scope(LOG_PHOTO_STEP, LOG_HERE, PHOTO_STEP);
    if (histogram.nTop <= 10) {
        QM_LOG_AT(LOG_PHOTO_VALUES, "top <= 10\n");
        return;
    }
    const std::optional<Plan> plan = PlanStretch(histogram, size, stretch, unKnownDark);
    if (plan) {
        const bool bBecameFull = plan->bFull && stretch == ToneStretch::SHADOWS_IF_DUE;
        QM_LOG_AT(LOG_PHOTO_VALUES, "option=%d, AdjustBegin=%d, AdjustEnd=%d\n",
                  OptionOf(bBecameFull ? ToneStretch::FULL_IF_DUE : stretch, unKnownDark), plan->range.nBegin,
                  plan->range.nEnd);
        // The table comes first, since MoveCounts looks up in it where each level goes. The peaks
        // are not updated here: FindMax has to run before they are read again.
        StretchTable(histogram.table, *plan);
        MoveCounts(histogram, plan->range);
    }
    // The tag is 1 when no stretch was due and nothing has changed.
    scope.OutAs("out (tag=%d)\n\n", !plan);
}

void highlight_up(PhotoHistogram &histogram, int nLevel)
{
    const LogScope scope(LOG_PHOTO_STEP, LOG_HERE, PHOTO_STEP);
    const LevelCounts before = std::exchange(histogram.counts, {});
    // With nLevel 240 the lift is 15: 100 becomes 115 and 240 becomes 255. Entries up to nLevel
    // must not exceed nLevel, or the sum wraps round in eight bits.
    for (int i = 0; i < 256; ++i)
        histogram.table[i] = i > nLevel ? 255 : std::uint8_t(histogram.table[i] + 255 - nLevel);
    for (int i = 0; i < nLevel; ++i)
        histogram.counts[histogram.table[i]] = before[i];
    // Takes nLevel itself and all above it, which the loop leaves out.
    histogram.counts[255] = SumOfCounts(before, nLevel, 255);
}
} // namespace toning
