/*
 * Checks how a histogram of levels is smoothed and then divided into peaks. The blur works in
 * whole numbers, and a survey walks the counts, measures each peak from valley to valley and notes
 * whether neighbours are linked. Short lists of counts are placed at a chosen level, so that every
 * height, foot and area can be added up by hand.
 */
#include "color/detection/Peaks.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

using namespace bgp;

namespace
{
constexpr PeakRule RULE = {.llPeakHeight = 50, .llFootHeight = 10, .llSmallestArea = 100};

// The list must end at level 255 or before, as the copy does not check for room.
LevelHistogram CountsFrom(int nFirstLevel, const std::vector<int> &counts)
{
    LevelHistogram all = {};
    std::ranges::copy(counts, all.begin() + nFirstLevel);
    return all;
}

TEST(ColorPeaks, BlurSpreadsByTheKernelAndSparesLowCounts)
{
    // The five results add up to 14610, not 16384, so the blur does not preserve the total. In the
    // next case the part that would fall below level 0 is lost.
    EXPECT_EQ(bgpGaussianBlur(CountsFrom(100, {16384}), 2), CountsFrom(98, {73, 3964, 6536, 3964, 73}));
    EXPECT_EQ(bgpGaussianBlur(CountsFrom(0, {16384}), 1), CountsFrom(0, {13073, 1769}));
    // Counts up to 10 stay as they are but still feed their neighbours: the 10 adds 10 * 1769 /
    // 16384, which lifts 13073 to 13074.
    EXPECT_EQ(bgpGaussianBlur(CountsFrom(100, {10, 16384}), 1, 10), CountsFrom(100, {10, 13074}));
    EXPECT_EQ(bgpGaussianBlur(CountsFrom(255, {1 << 30}), 8)[255], std::int64_t(1634) << 16);
}

TEST(ColorPeaks, APeakReachesToItsValleysAndAlongItsSlopes)
{
    const PeakSurvey survey = bgpGetCOIInfo(CountsFrom(100, {5, 60, 90, 100, 70, 30, 8}), RULE);
    ASSERT_TRUE(survey.largest);
    EXPECT_EQ(survey.largest->nLevel, 103);
    EXPECT_EQ(survey.largest->nBelow, 2 + 3); // 2 * 60 / (100 - 60) beyond the valley
    EXPECT_EQ(survey.largest->nAbove, 3);
    // The lower valley is the 60 at level 101, the last one above the foot, while the upper one is
    // the 8 at level 106. From 60 to 8 the counts add up to 358, and the slope beyond the lower
    // valley adds 45.
    EXPECT_EQ(survey.largest->llArea, 358 + 60 * 3 / 4);
    EXPECT_EQ(survey.largest->llValleySum, 68);
    EXPECT_FALSE(survey.second);
}

TEST(ColorPeaks, CountsPeaksAndLinks)
{
    // "too small" has a peak of 60 but an area of at most 77, so it is counted and yet cannot be
    // the largest, which -1 stands for. A flat top is placed at its later level. A valley of 30
    // between 200 and 300 links the peaks and 29 does not.
    const struct {
        const char *szName;
        LevelHistogram counts;
        int nPeaks, nLinks, nLargest;
    } CASES[] = {
        {"too low", CountsFrom(100, {30, 45, 49, 40, 30}), 0, 0, -1},
        {"too small", CountsFrom(100, {12, 60, 5}), 1, 0, -1},
        {"flat top", CountsFrom(100, {20, 100, 100, 20}), 1, 0, 102},
        {"shallow valley", CountsFrom(100, {90, 200, 30, 150, 300, 20}), 2, 1, 104},
        {"deep valley", CountsFrom(100, {90, 200, 29, 150, 300, 20}), 2, 0, 104},
        {"valley below the foot", CountsFrom(100, {150, 300, 20, 0, 0, 90, 200, 20}), 2, 0, 101},
        {"clipped to white", CountsFrom(252, {20, 60, 100, 400}), 1, 0, 255},
        {"white beside a peak", CountsFrom(248, {90, 200, 20, 0, 20, 60, 100, 400}), 2, 0, 255},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        const PeakSurvey survey = bgpGetCOIInfo(c.counts, RULE);
        EXPECT_EQ(survey.nPeaks, c.nPeaks);
        EXPECT_EQ(survey.nLinks, c.nLinks);
        EXPECT_EQ(survey.largest ? survey.largest->nLevel : -1, c.nLargest);
    }
}

TEST(ColorPeaks, AValleyBelongsToTheLaterPeak)
{
    const LevelHistogram counts = CountsFrom(100, {90, 200, 30, 150, 300, 20});
    EXPECT_EQ(PeakAround(counts, RULE, 100).value().nLevel, 101);
    EXPECT_EQ(PeakAround(counts, RULE, 102).value().nLevel, 104);
    EXPECT_TRUE(PeakAround(counts, RULE, 102).value().bLinked);
    EXPECT_FALSE(PeakAround(counts, RULE, 99));
}
} // namespace
