/*
 * Checks the operations on histograms of 256 levels: two kinds of smoothing, the threshold between
 * two classes, the search for peaks and the adding up. Hist builds a histogram from a few counts,
 * so inputs and results can be written as short lists. Counts of HUGE_COUNT make sure that the
 * sums inside are wider than 32 bits.
 */
#include "image/levels/Histogram.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <initializer_list>
#include <vector>

namespace
{
using Values = std::vector<std::int32_t>;

// These counts from that level on; all others are 0.
Values Hist(int nLevel, std::initializer_list<std::int32_t> counts)
{
    Values hist(256);
    std::copy(counts.begin(), counts.end(), hist.begin() + nLevel);
    return hist;
}

// Two of them leave 32 bits.
constexpr std::int32_t HUGE_COUNT = 1'500'000'000;
} // namespace

TEST(Histogram, SmoothHistogramTakesTenPasses)
{
    Values hist = Hist(128, {1024});
    SmoothHistogram(hist.data());
    // The shape is close to the binomial one: the middle would be 1024 * C(20, 10) / 2^20 = 180.4
    // and comes out as 179. Rounding down in the passes loses 23 of the 1024 counts and ends the
    // tails after six levels.
    EXPECT_EQ(hist, Hist(122, {3, 14, 36, 74, 121, 163, 179, 163, 121, 74, 36, 14, 3}));

    hist = Hist(0, {90000});
    hist[255] = 90000;
    Values smooth = Hist(0, {23483, 20359, 14595, 8601, 4126, 1585, 475, 107, 16, 1});
    for (int i = 0; i < 10; ++i)
        smooth[255 - i] = smooth[i];
    SmoothHistogram(hist.data());
    EXPECT_EQ(hist, smooth);

    hist.assign(256, HUGE_COUNT);
    SmoothHistogram(hist.data());
    // A flat histogram must stay flat, at both ends too.
    EXPECT_EQ(hist, Values(256, HUGE_COUNT));
}

TEST(Histogram, SmoothHistogram5LosesWhatFallsOverTheEnds)
{
    const struct {
        // The weights are 1, 4, 6, 4, 1 in sixteenths, and the share beyond level 0 or 255 is
        // dropped. Results are rounded towards minus infinity: 6 * 3 / 16 gives 1, but -1 / 16
        // gives -1.
        Values before, after;
    } CASES[] = {{Hist(100, {16}), Hist(98, {1, 4, 6, 4, 1})},
                 {Hist(0, {16}), Hist(0, {6, 4, 1})},
                 {Hist(1, {16}), Hist(0, {4, 6, 4, 1})},
                 {Hist(255, {16}), Hist(253, {1, 4, 6})},
                 {Hist(100, {3}), Hist(100, {1})},
                 {Hist(100, {-1}), Hist(98, {-1, -1, -1, -1, -1})}};
    for (const auto &c : CASES) {
        SCOPED_TRACE(&c - CASES);
        Values hist = c.before;
        SmoothHistogram5(hist.data());
        EXPECT_EQ(hist, c.after);
    }
    Values large(256, HUGE_COUNT);
    SmoothHistogram5(large.data());
    EXPECT_EQ(large[128], HUGE_COUNT);
}

TEST(Histogram, ThresholdPartsTwoClasses)
{
    const struct {
        // The threshold is the last level of the lower class. In the third case levels 10 to 12
        // have the mean 44 / 4 = 11 and levels 19 and 20 the mean 77 / 4 = 19.25. With fewer than
        // two levels in use the result is 0 and the means stay untouched.
        Values hist;
        int nThreshold;
        double dLowerMean, dUpperMean;
    } CASES[] = {{Hist(0, {}), 0, -1, -1},
                 {Hist(77, {5}), 0, -1, -1},
                 {Hist(10, {1, 2, 1, 0, 0, 0, 0, 0, 0, 3, 1}), 12, 11, 19.25},
                 {Hist(254, {HUGE_COUNT, HUGE_COUNT}), 254, 254, 255}};
    for (const auto &c : CASES) {
        SCOPED_TRACE(&c - CASES);
        double dLowerMean = -1, dUpperMean = -1;
        EXPECT_EQ(HistogramStatistics(c.hist.data(), &dLowerMean, &dUpperMean), c.nThreshold);
        EXPECT_EQ(dLowerMean, c.dLowerMean);
        EXPECT_EQ(dUpperMean, c.dUpperMean);
    }
}

TEST(Histogram, ListsPeaksByTheirMiddle)
{
    constexpr unsigned NONE = 999;
    Values rising(256), zigzag(256);
    for (int i = 0; i < 256; ++i) {
        rising[i] = i / 2; // the last two are level
        zigzag[i] = i % 2;
    }
    std::vector<unsigned> odd;
    for (unsigned i = 1; i < 256; i += 2)
        odd.push_back(i);
    // A flat top is listed by its middle, rounded down: levels 3 and 4 give 3. The highest level
    // is the start of such a top, so 1 goes with peak 2. A rise that ends level at 255 gives 255
    // for both. Without counts unHighest keeps its old value.
    const struct {
        Values hist;
        std::vector<unsigned> peaks;
        unsigned unHighest;
    } CASES[] = {{Hist(0, {}), {}, NONE},
                 {Hist(0, {0, 5, 5, 5}), {2}, 1},
                 {Hist(0, {4, 3, 3, 9, 9, 8, 9, 0, 1}), {0, 3, 6, 8}, 3},
                 {rising, {255}, 255},
                 {zigzag, odd, 1}};
    for (const auto &c : CASES) {
        SCOPED_TRACE(&c - CASES);
        // Two peaks need a lower level between them, so 256 levels hold at most 128, which the
        // zigzag reaches.
        unsigned aunPeaks[128], unCount = NONE, unHighest = NONE;
        FindHistogramPeaks(c.hist.data(), aunPeaks, &unCount, &unHighest);
        ASSERT_EQ(unCount, c.peaks.size());
        EXPECT_EQ(std::vector<unsigned>(aunPeaks, aunPeaks + unCount), c.peaks);
        EXPECT_EQ(unHighest, c.unHighest);
        FindHistogramPeaks(c.hist.data(), aunPeaks, &unCount, nullptr);
        EXPECT_EQ(unCount, c.peaks.size());
    }
}

TEST(Histogram, Accumulates)
{
    Values sum = Hist(254, {1, 2});
    int nTotal = 3;
    // The total grows by the count passed in, 3 + 40 = 43, next to the sum for each level.
    AccumulateHistogram(Hist(255, {40}).data(), 40, sum.data(), &nTotal);
    EXPECT_EQ(sum, Hist(254, {1, 42}));
    EXPECT_EQ(nTotal, 43);
}
