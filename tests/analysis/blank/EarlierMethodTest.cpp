#include "analysis/blank/earlier/Steps.h"

#include "support/Pages.h"

#include <gtest/gtest.h>

namespace
{
using namespace blank;

// Each has one transition in either direction, if they lie more than a jump apart.
void AddDots(DrawnPage &page, int xLeft, int yTop, int nDots)
{
    for (int i = 0; i < nDots; ++i)
        page.Set(xLeft + i % 10 * 8, yTop + i / 10, 0);
}

TEST(BlankEarlier, CropFindsThePaperToAThirtieth)
{
    DrawnPage page(600, 300, Format::GRAY, 0);
    EXPECT_EQ(crop(page.View()), (Bounds{0, 0, 599, 299}));
    EXPECT_EQ(crop(page.Fill(130, 95, 320, 110, 255).View()), (Bounds{140, 100, 440, 200}));

    // Columns add their colours up, lines do not.
    EXPECT_EQ(crop(DrawnPage(600, 300, Format::RGB, {12, 12, 13}).View()), (Bounds{0, 0, 580, 299}));
    // One bright line is no page.
    EXPECT_EQ(crop(DrawnPage(600, 300, Format::GRAY, 0).Fill(0, 100, 600, 1, 255).View()), (Bounds{0, 0, 599, 299}));
}

TEST(BlankEarlier, TheGroundIsTheLastPixelOrThePeakAboveTheBacking)
{
    DrawnPage page(200, 100, Format::GRAY, 210);
    page.Fill(0, 10, 200, 2, 209).Fill(0, 20, 200, 2, 211).Fill(0, 40, 200, 60, 128);
    Ground ground = find_ground(page.View());
    EXPECT_EQ(std::tuple(ground.nLevel, ground.nRows, ground.nPeakWidth), std::tuple(210, 39, 3));

    EXPECT_EQ(find_ground(page.Fill(0, 0, 200, 30, 255).View()).nLevel, -1);

    page.Set(199, 99, 129);
    ground = find_ground(page.View());
    EXPECT_EQ(std::tuple(ground.nLevel, ground.nRows, ground.nPeakWidth), std::tuple(129, 100, 0));
}

TEST(BlankEarlier, ABandDecidesAtFourPercentOfAWindow)
{
    for (const int nDots : {655, 656}) {
        DrawnPage page(800, 800, Format::GRAY, 230);
        page.Set(129, 140, 0); // where the second window of the top band begins
        AddDots(page, 140, 150, nDots);
        const Search search = PlanSearch(page.View(), 300, 0.25, 255);
        EXPECT_EQ(SearchBands(search), BlankIf(nDots < 656));
    }
}

TEST(BlankEarlier, EachQuadrantCountsBesideItsOwnLine)
{
    // At this sensitivity there is one column a quadrant, at 1/4 or 3/4 of the 1000 pixels that lines may lie in.
    constexpr struct {
        Quadrant quadrant;
        int xLine, yDark, yDots;
    } CASES[] = {{Quadrant::BOTTOM_RIGHT, 750, 560, 570},
                 {Quadrant::BOTTOM_LEFT, 250, 560, 570},
                 {Quadrant::TOP_LEFT, 250, 440, 400},
                 {Quadrant::TOP_RIGHT, 750, 440, 400}};
    for (const auto &c : CASES)
        for (const int nDots : {162, 163}) { // with the pixel on the line, 164 are 1 % of a window
            DrawnPage page(1256, 1128, Format::GRAY, 230);
            page.Set(c.xLine, c.yDark, 0);
            AddDots(page, c.xLine - 100, c.yDots, nDots);
            const Search search = PlanSearch(page.View(), 300, 0.5, 255);
            for (const auto &other : CASES)
                EXPECT_EQ(CountTransitionNumber(search, other.quadrant), BlankIf(&other != &c || nDots < 163));
        }
}

TEST(BlankEarlier, ARowUnderAWhiteOneScoresOnePass)
{
    DrawnPage page(40, 31);
    EXPECT_EQ(ContentScore(page.View(), 255), 30);
    for (int x = 0; x < 40; x += 2) {
        page.Set(x, 5, 0);
        page.Set(x, 30, 0); // alone in its row of blocks, and so white
    }
    EXPECT_EQ(ContentScore(page.View(), 255), 33);
}

TEST(BlankEarlier, FaintContrastCountsOnDarkGroundOnly)
{
    DrawnPage page(200, 100, Format::GRAY, 190);
    page.Fill(52, 50, 2, 10, 150); // a spread of 16
    EXPECT_EQ(ContentScore(page.View(), 160), 99);
    EXPECT_GT(ContentScore(page.View(), 159), 99);
}
} // namespace
