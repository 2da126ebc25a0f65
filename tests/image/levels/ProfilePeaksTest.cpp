/*
 * Feeds histograms drawn from triangular peaks to four functions that look for peaks, their widths
 * and their number, and compares the results with values that can be read off the slopes. Outputs
 * are preset to values that give away whether they were written. The region test also passes
 * pixels, whose counts are added to the histogram before its peaks are sought.
 */
#include "image/levels/ProfilePeaks.h"

#include <algorithm>
#include <cstdlib>
#include <gtest/gtest.h>
#include <vector>

namespace
{
using Values = std::vector<std::int32_t>;

// A peak that falls by nSlope a level on each side.
struct Tent {
    int nLevel, nCount, nSlope;
};

// Where tents overlap the higher one counts, not their sum, and levels outside all tents stay at
// 0.
Values Draw(const std::vector<Tent> &tents)
{
    Values hist(256);
    for (int i = 0; i < 256; ++i)
        for (const Tent &tent : tents)
            hist[i] = std::max(hist[i], tent.nCount - tent.nSlope * std::abs(i - tent.nLevel));
    return hist;
}
} // namespace

TEST(ProfilePeaks, FindsTheHighestAndHowFarItReaches)
{
    // The left reach keeps this value in the cases where no end is found on that side.
    constexpr unsigned PRESET = 3;
    Values rising(256), broken = Draw({{245, 1000, 100}});
    for (int i = 0; i < 256; ++i)
        rising[i] = i;
    broken[250] = 900; // up again, but not above the peak
    // The right reach is the distance to the first level that is low enough, the left reach one
    // more. In the uneven case the flat tent ends at 138 and 78, which are 38 and 22 away from the
    // peak at 100, hence 38 and 23. With the higher total the 100 pixels at distance 9 are already
    // low enough.
    const struct {
        const char *szName;
        Values hist;
        int nTotal;
        unsigned unSymmetric, unRight, unLeft;
    } CASES[] = {
        {"one tent", Draw({{100, 1000, 100}}), 37037, 1, 10, 11}, // low is 99: only empty levels are below it
        {"a higher total ends it sooner", Draw({{100, 1000, 100}}), 74444, 1, 9, 10},
        {"the higher of two", Draw({{60, 500, 50}, {180, 800, 20}}), 1000, 1, 40, 41},
        {"the first of equal ones", Draw({{60, 500, 50}, {180, 500, 50}}), 1000, 1, 10, 11},
        {"uneven", Draw({{100, 1000, 100}, {108, 600, 20}}), 1000, 0, 38, 23},
        {"ten lower levels, but not in a row", broken, 1000, 1, 10, 11},
        {"no ten lower levels after it", Draw({{250, 1000, 10}}), 1000, 0, 255, PRESET},
        {"rises to the end", rising, 32640, 0, 255, PRESET},
        {"falls from level 0", Draw({{0, 1000, 125}}), 1000, 1, 8, PRESET},
        {"empty", Values(256), 0, 0, 255, PRESET},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        // The flag is expected to be 0 or 1 in each case, so a 7 left over shows that it wasn't
        // set.
        unsigned unSymmetric = 7, unRight = PRESET, unLeft = PRESET;
        FindProfilePeaks(c.hist.data(), c.nTotal, &unSymmetric, &unRight, &unLeft);
        EXPECT_EQ(unSymmetric, c.unSymmetric);
        EXPECT_EQ(unRight, c.unRight);
        EXPECT_EQ(unLeft, c.unLeft);
    }
}

TEST(ProfilePeaks, MeasuresTwoWidths)
{
    constexpr int UNWRITTEN = -1;
    const Values apart = Draw({{60, 500, 50}, {180, 800, 100}}), merged = Draw({{60, 500, 5}, {80, 500, 5}});
    // A width includes the peak: 60 falls to nothing 10 levels away on both sides, hence 21. With
    // the larger total a count of 100 ends the first peak, 8 levels away, but not the second,
    // which has 100 at distance 7 and goes on to 8. In the sums the first number is the left part
    // with the peak itself, and 100 stands for a side without an end of its own. With a total of 0
    // no count is low enough and neither width is written.
    const struct {
        const char *szName;
        const Values &hist;
        int nTotal, nFirst, nSecond, nFirstWidth, nSecondWidth;
    } CASES[] = {
        {"apart", apart, 400, 60, 180, 21, 17},
        {"the first ends at the limit, the second below", apart, 40000, 60, 180, 17, 17},
        {"merged, the first down to level 0", merged, 4000, 60, 80, 62 + 100, 100 + 99},
        {"no second", apart, 400, 60, 0, 11 + 100, 0},
        {"no first", apart, 400, 0, 180, 0, 17},
        {"nothing is below 0", apart, 0, 60, 180, UNWRITTEN, UNWRITTEN},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        int nFirstWidth = UNWRITTEN, nSecondWidth = UNWRITTEN;
        MeasureTwoPeakWidths(c.hist.data(), c.nTotal, c.nFirst, c.hist[c.nFirst], c.nSecond, c.hist[c.nSecond],
                             &nFirstWidth, &nSecondWidth);
        EXPECT_EQ(nFirstWidth, c.nFirstWidth);
        EXPECT_EQ(nSecondWidth, c.nSecondWidth);
    }
}

TEST(ProfilePeaks, TellsTwoCleanPeaks)
{
    // The position of the paper decides what is allowed beside it: with paper at 200 a second peak
    // of 600 is too high, with paper at 100 the same peak at 200 is required. A third peak spoils
    // the result at 130 but not at 80, close to the second one at 60.
    const struct {
        const char *szName;
        std::vector<Tent> tents;
        unsigned unTwoPeaks;
    } CASES[] = {
        {"paper and print", {{60, 400, 40}, {200, 1000, 100}}, 1},
        {"print too high", {{60, 600, 60}, {200, 1000, 100}}, 0},
        {"mid-gray paper wants a second", {{100, 1000, 100}}, 0},
        {"mid-gray paper with a second", {{100, 1000, 100}, {200, 600, 60}}, 1},
        {"the second below where the first was confirmed", {{100, 1000, 40}, {200, 400, 40}}, 1},
        {"wide", {{200, 1000, 30}}, 0},
        {"uneven", {{200, 1000, 100}, {211, 600, 20}}, 0},
        {"a third", {{60, 400, 40}, {130, 300, 30}, {200, 1000, 100}}, 0},
        {"a third beside the second", {{60, 400, 50}, {80, 300, 30}, {200, 1000, 100}}, 1},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        unsigned unTwoPeaks = 7;
        DetectTwoPeakHistogram(Draw(c.tents).data(), 1000, &unTwoPeaks);
        EXPECT_EQ(unTwoPeaks, c.unTwoPeaks);
    }
}

TEST(ProfilePeaks, CountsARegion)
{
    // The region is the inner 3 x 2 pixels.
    const std::vector<std::uint8_t> map = {9, 9, 9, 9, 9, 9, 20, 200, 20, 9, 9, 30, 30, 201, 9, 9, 9, 9, 9, 9};
    struct Result {
        int nPixels, nDarkLevel, nDarkCount, nBrightLevel, nBrightCount;
        bool operator==(const Result &) const = default;
    };
    // The histogram is taken by value because the region is counted into it.
    const auto measure = [&](Values hist, int nLeft, int nTop, int nRight, int nBottom) {
        // The pixel number starts at 1000 to show that it is added to, while the levels and counts
        // are overwritten, even by 0 for a region without columns.
        Result r = {1000, -1, -1, -1, -1};
        RegionHistogramPeaks(PackedView(map.data(), 5, 5).Region(nLeft, nTop, nRight - nLeft + 1, nBottom - nTop + 1),
                             hist.data(), &r.nPixels, &r.nDarkLevel, &r.nDarkCount, &r.nBrightLevel, &r.nBrightCount);
        return r;
    };
    EXPECT_EQ(measure(Values(256), 1, 1, 3, 2), (Result{1006, 30, 2, 201, 1}));         // the last of equal ones
    EXPECT_EQ(measure(Draw({{200, 5, 5}}), 1, 1, 3, 2), (Result{1006, 30, 2, 200, 6})); // on top of what was there
    EXPECT_EQ(measure(Draw({{90, 5, 5}}), 2, 1, 1, 2), (Result{1000, 0, 0, 0, 0}));     // no columns

    // Only dark pixels: the other peak is the highest lower one that stands free.
    EXPECT_EQ(measure(Draw({{9, 20, 20}, {50, 8, 8}, {56, 7, 7}, {90, 6, 6}, {110, 30, 30}}), 0, 0, 4, 0),
              (Result{1005, 9, 25, 50, 8}));
    // The single pixel raises level 200 to 9. The other peak is then the higher of the two
    // remaining levels, 255 with 3, and is reported as the dark one although it is brighter.
    EXPECT_EQ(measure(Draw({{250, 1, 1}, {255, 3, 3}, {200, 8, 8}}), 2, 1, 2, 1), (Result{1001, 255, 3, 200, 9}));
}
