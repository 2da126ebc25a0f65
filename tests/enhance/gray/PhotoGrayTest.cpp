#include "enhance/GrayQuality.h"

#include "base/DeviceGroup.h"
#include "enhance/gray/Hills.h"
#include "enhance/gray/PhotoHistogram.h"
#include "enhance/gray/PhotoLog.h"
#include "enhance/gray/PhotoSample.h"
#include "support/DebugLog.h"
#include "support/Pages.h"
#include "support/ScarceMemory.h"

#include <gtest/gtest.h>
#include <numeric>

using namespace toning;

namespace
{
// Dark on the left and bright on the right.
DrawnPage PhotoOfHills(const std::vector<HistogramHill> &hills, bool bPrint)
{
    const std::vector<std::uint8_t> levels = LevelsOfHills(hills);
    DrawnPage page(1000, 100);
    for (std::size_t i = 0; i < page.pixels.size(); ++i)
        page.pixels[i % 100 * 1000 + i / 100] = levels[i * levels.size() / page.pixels.size()];
    return bPrint ? page.Print(150, 10, 700, 80, 60) : page;
}

TEST(PhotoGray, EveryCaseHasItsTones)
{
    // The sums of the result's levels come from a second version that takes no short cuts.
    const struct {
        std::string name;
        std::vector<HistogramHill> hills;
        bool bPrint;
        int nSum;
    } CASES[] = {
        {"A1", {{200, 20, 120}, {100, 25, 8000}}, true, 6876013},
        {"A21", {{120, 130, 5000}, {250, 20, 1000}}, true, 11692844},
        {"A22", {{150, 20, 400}, {50, 110, 120}}, true, 14517591},
        {"B21", {{250, 40, 400}, {220, 100, 600}, {90, 50, 1600}}, false, 9146026},
        {"B221a", {{200, 25, 2000}, {40, 50, 200}, {230, 5, 400}}, false, 20634460},
        {"B221b", {{220, 15, 1400}, {190, 5, 8000}}, true, 20784687},
        {"B222A", {{250, 10, 7000}, {90, 90, 200}}, false, 21949501},
        {"B222A", {{250, 15, 1400}}, true, 22269306},
        {"B222B1", {{200, 5, 1000}, {240, 15, 900}, {100, 100, 100}}, false, 18213179},
        {"B222B2", {{190, 10, 1400}}, false, 22999990},
        {"B222B2", {{190, 15, 4000}}, true, 23105120},
        {"C1", {{170, 5, 1000}, {176, 3, 500}}, false, 17150068},
        {"C2", {{240, 5, 1000}, {180, 110, 7000}, {240, 5, 60}}, false, 14225223},
        {"C3", {{190, 20, 600}, {210, 120, 30}, {230, 5, 210}}, true, 17213010},
        {"C4", {{220, 130, 180}}, true, 16540038},
        {"C5", {{60, 20, 800}, {170, 25, 3000}}, false, 18350640},
    };
    for (const auto &c : CASES) {
        const DebugLog log(LOG_PHOTO_CASE);
        DrawnPage result(1000, 100);
        ASSERT_EQ(PhotoGray(PhotoOfHills(c.hills, c.bPrint).Padded(3).View(), result.View()), 0);
        EXPECT_NE(log.Text().find("Case " + c.name + "\n"), std::string::npos) << c.name;
        EXPECT_EQ(std::accumulate(result.pixels.begin(), result.pixels.end(), 0), c.nSum) << c.name;
    }
}

TEST(PhotoGray, TheDeviceGroupTakesDarkerPaperForHighlights)
{
    for (const bool bGroup : {false, true}) {
        DrawnPage page = PhotoOfHills({{150, 10, 900}}, false);
        DeviceGroupFlag = bGroup;
        PhotoGray(page.View(), page.View());
        DeviceGroupFlag = false;
        EXPECT_EQ(page.At(500, 50), Colour(bGroup ? 150 + 255 - 180 : 150));
    }
}

TEST(PhotoGray, WithoutMemoryThePageIsCopied)
{
    DrawnPage page = PhotoOfHills({{200, 30, 900}}, true), result(1000, 100);
    const ScarceMemory none(0);
    EXPECT_EQ(PhotoGray(page.View(), result.View()), ERR_LOWMEMORY);
    EXPECT_EQ(result.pixels, page.pixels);
}

TEST(PhotoSample, Sizes)
{
    constexpr int CASES[][4] = {
        {3508, 30, 1169, 10}, {1000, 6, 1000, 6}, {999, 7, 2997, 21}, {4, 500, 16, 2000}, {5000, 2, 1000, 1}};
    for (const auto &[nWidth, nHeight, nSampleWidth, nSampleHeight] : CASES) {
        const PageBuffer sample = ReduceEnlarge(DrawnPage(nWidth, nHeight).View());
        EXPECT_EQ(std::pair(sample.nWidth, sample.nHeight), std::pair(nSampleWidth, nSampleHeight));
    }
}

TEST(PhotoSample, BandsAndFill)
{
    DrawnPage page = DrawnPage(100, 100, Format::GRAY, 200).Fill(0, 88, 100, 12, 20).Fill(0, 0, 100, 9, 170);
    EXPECT_EQ(CheckEdge(page.View()), (std::array{0, 12, 0, 0})); // the top is too much like the page
    EXPECT_EQ(CountFillRows(page.View()), 12);
    EXPECT_EQ(CountDarkBorder(page.View()), 10u * 100 + 2 * 20);
}

TEST(PhotoSample, PrintCountsInTheBodyOfThePage)
{
    const DrawnPage paper(600, 600, Format::GRAY, 220);
    const DrawnPage letter = DrawnPage(paper).Print(100, 200, 400, 200);
    EXPECT_TRUE(CheckWord(letter.View(), 0, 220));
    EXPECT_FALSE(CheckWord(letter.View(), 599, 220));
    EXPECT_FALSE(CheckWord(paper.View(), 0, 220));
    EXPECT_FALSE(CheckWord(DrawnPage(paper).Print(0, 0, 600, 60).View(), 0, 220));
}

TEST(PhotoSample, ABlackWedgeMustBeFilled)
{
    DrawnPage page = DrawnPage(50, 50, Format::GRAY, 128).Fill(40, 0, 10, 1, 0).Fill(49, 0, 1, 10, 0);
    page.Fill(0, 45, 7, 5, 0).Fill(0, 0, 3, 1, 255);
    EXPECT_EQ(CutCorner(page.View()).nFound, 1);
    const CornerWedges black = CutCornerBlack(page.View());
    EXPECT_EQ(black.nFound, 4);
    EXPECT_EQ(std::pair(black.runs[2].nRows, black.runs[2].nColumns), std::pair(5, 7));
}

TEST(PhotoHistogram, AValleyNeedsEvenFlanks)
{
    LevelCounts counts;
    for (int i = 0; i < 256; ++i)
        counts[i] = 50 + std::abs(i - 230);
    EXPECT_EQ(ValleyAbove(counts, 200), 230);
    EXPECT_EQ(ValleyAbove(counts, 230), 255);
    counts[236] = counts[235];
    EXPECT_EQ(ValleyAbove(counts, 200), 255);
}
} // namespace
