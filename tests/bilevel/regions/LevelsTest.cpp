/*
 * Checks three steps on made-up input with fixed expected values: how a histogram yields peaks,
 * valleys and a black level, which pixels get into that histogram, and which colour channel is
 * chosen. The histogram cases are drawn as line graphs and handed straight to the analysis,
 * together with a page that has no pixels. The counting case builds real rows instead, and the
 * channel case fills a colour page with repeatable noise.
 */
#include "bilevel/regions/Steps.h"

#include <gtest/gtest.h>
#include <numeric>
#include <random>
#include <vector>

using namespace bilevel;

namespace
{
using Bytes = std::vector<std::uint8_t>;
using Points = std::vector<std::pair<int, int>>;

// The numbers of pixels of each level run in straight lines between these points.
std::uint32_t Fill(std::uint32_t (&hist)[PEAK_HISTOGRAM], const Points &points)
{
    std::uint32_t unTotal = 0;
    for (std::size_t i = 1; i < points.size(); ++i)
        for (int n = points[i - 1].first; n < points[i].first; ++n) {
            // Level n gets its integer share of the rise: between {10, 100} and {40, 2000}, level
            // 11 holds 100 + 1900 * 1 / 30 = 163. The right end belongs to the next run, so two
            // points on one level make a jump, and the last point itself writes nothing.
            const int nRise = points[i].second - points[i - 1].second, nRun = points[i].first - points[i - 1].first;
            unTotal += hist[n] = std::uint32_t(points[i - 1].second + nRise * (n - points[i - 1].first) / nRun);
        }
    return unTotal;
}

PageStudy PageOf(const Bytes &gray, int nWidth, int nHeight)
{
    PageStudy page{nWidth, nHeight, 1, 4};
    page.context.nSensitivity = 20;
    page.context.nSensitivityHalf = 10;
    page.context.ImageArea = {0, 0, nWidth, nHeight};
    page.pGray = gray.data();
    page.llGrayStride = nWidth;
    return page;
}
} // namespace

TEST(RegionLevels, PartPrintFromPaper)
{
    const Points printed{{10, 100},  {40, 2000},   {70, 150},  {100, 100}, {130, 150},
                         {190, 200}, {220, 20000}, {250, 100}, {256, 100}};
    const Points paper{{150, 0}, {190, 9000}, {230, 100}, {256, 100}};
    // Three lone spikes: 2000 at level 0, 5000 at 100 and 9000 at 255.
    const Points pure{{0, 2000}, {1, 0}, {100, 0}, {100, 5000}, {101, 0}, {255, 0}, {255, 9000}, {256, 0}};
    const struct {
        const char *szName;
        Points points;
        int nBacking;
        int nFirstPeak, nBlack, nParting;
    } PAGES[] = {
        {"print and paper on dark backing", printed, 20, 40, 40, 160},
        {"paper on light backing", paper, 240, 190, 127, 151},
        {"pure levels", pure, 255, 0, 63, 127},
    };
    for (const auto &c : PAGES) {
        SCOPED_TRACE(c.szName);
        std::uint32_t hist[PEAK_HISTOGRAM]{};
        const std::uint32_t unTotal = Fill(hist, c.points);
        PageStudy page = PageOf({}, 100, 100);
        page.byMean = 200;
        page.byBacking = std::uint8_t(c.nBacking);
        AnalyseHistogramLevels(page, hist, unTotal);
        EXPECT_EQ(page.context.peak[0], c.nFirstPeak);
        EXPECT_EQ(page.byBlack, c.nBlack);
        EXPECT_EQ(page.context.valley[9], c.nParting);
    }
}

// The backing at the ends of a row does not count, nor does a row that is all backing; the row below the page is black.
TEST(RegionLevels, CountPaperWithoutTheBacking)
{
    constexpr int WIDTH = 70;
    // Level 25 is only five away from the backing at 20, so it passes for backing at the row ends.
    Bytes gray(WIDTH * 3, 25);
    std::fill_n(&gray[20], 10, 200);
    gray[24] = 25; // between paper
    gray[2 * WIDTH + 69] = 90;
    PageStudy page = PageOf(gray, WIDTH, 3);
    page.byBacking = 20;
    page.thumbnail = MakeRows<std::uint8_t>(page.nThumbnailHeight + 1, page.nThumbnailWidth + 16, ZERO_FILLED);
    std::uint32_t hist[PEAK_HISTOGRAM]{};
    PadReduce(page, gray.data(), WIDTH, 1, 0, hist);
    EXPECT_EQ(hist[200], 9u);
    EXPECT_EQ(hist[25], 1u);
    EXPECT_EQ(hist[90], 1u);
    // The row after the last one adds 70 zeros, too dark to pass for backing.
    EXPECT_EQ(hist[0], std::uint32_t(WIDTH));
    EXPECT_EQ(std::accumulate(std::begin(hist), std::end(hist), 0u), 11u + WIDTH);
}

TEST(RegionLevels, ChooseTheChannelThatDiffers)
{
    constexpr int WIDTH = 200, HEIGHT = 200;
    const struct {
        std::uint8_t abyPaper[3], abyPrint[3];
        int nChannel;
    } PAGES[] = {
        {{230, 180, 180}, {230, 180, 180}, 1}, {{180, 230, 180}, {180, 230, 180}, 2},
        {{180, 180, 230}, {180, 180, 230}, 3}, {{210, 210, 210}, {60, 60, 60}, 0},
        {{230, 150, 190}, {230, 150, 190}, 0}, // the others differ as well
    };
    for (const auto &c : PAGES) {
        // The fixed seed gives each case the same noise of 0 to 6, which cannot overflow a byte on
        // top of 230.
        std::mt19937 random(1);
        Bytes pixels;
        for (int i = 0; i < WIDTH * HEIGHT; ++i)
            for (int n = 0; n < 3; ++n)
                pixels.push_back(
                    std::uint8_t((i / 9 % 4 == 0 ? c.abyPrint : c.abyPaper)[n] + random() % 4 + random() % 4));
        const int nChannel = ChooseChannel(PageOf({}, WIDTH, HEIGHT), pixels.data(), 3 * WIDTH, 3);
        EXPECT_EQ(nChannel, c.nChannel);
    }
}
