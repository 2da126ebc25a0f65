/*
 * Checks that a card is recognised by where its print lies, on either side and either way up. Card
 * draws the fields of one side as hatched bars, and Detect returns 1 for a card and 0 for anything
 * else. The tests then take bars away, add one, scatter dust or cut the page down to find where
 * recognition ends. The bars must match the field positions that the detector expects, so the two
 * tables can't be altered freely.
 */
#include "analysis/kind/ChinaIDCard.h"

#include "support/DebugLog.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

namespace
{
struct Bar {
    int x, y, nWidth, nHeight; // on a card of 500 x 315
};

const std::vector<Bar> FRONT = {{44, 46, 118, 16},  {44, 84, 170, 16},  {44, 122, 210, 16},
                                {44, 164, 250, 16}, {44, 263, 400, 18}, {350, 60, 100, 160}};
const std::vector<Bar> REAR = {
    {42, 42, 60, 62}, {165, 32, 262, 26}, {153, 90, 292, 35}, {126, 234, 200, 11}, {126, 275, 280, 12}};

// The bars are hatched, so that they are covered only once the print has been thickened.
DrawnPage Card(const std::vector<Bar> &bars, int nScale = 1, bool bTurned = false)
{
    DrawnPage card(500 * nScale, 315 * nScale, Format::RGB, {200, 220, 235});
    for (const Bar &bar : bars)
        for (int x = bar.x; x < bar.x + bar.nWidth; x += 7)
            card.Fill((bTurned ? 498 - x : x) * nScale, (bTurned ? 315 - bar.y - bar.nHeight : bar.y) * nScale,
                      2 * nScale, bar.nHeight * nScale, 40);
    return card;
}

int Detect(const DrawnPage &page)
{
    return DetectChinaIDCardMain(page.View(), 300);
}
} // namespace

TEST(ChinaIDCard, KnowsBothSidesEitherWayUp)
{
    for (const auto &bars : {FRONT, REAR})
        for (const bool bTurned : {false, true}) {
            EXPECT_EQ(Detect(Card(bars, 1, bTurned).As(Format::GRAY).Padded(3)), 1);
            // The resolution passed on stays at 300 while the card doubles in size, so the fields
            // must be found in proportion to the page.
            EXPECT_EQ(Detect(Card(bars, 2, bTurned).Padded(1)), 1);
        }
}

TEST(ChinaIDCard, WantsEveryBarAndNoMore)
{
    // The index runs one past the last bar. Up to there one bar is missing in turn, and the extra
    // round adds a bar where the card should be empty.
    for (const auto &bars : {FRONT, REAR})
        for (std::size_t i = 0; i <= bars.size(); ++i) {
            std::vector<Bar> changed = bars;
            if (i < bars.size())
                changed.erase(changed.begin() + i);
            else
                changed.push_back({50, 160, 230, 80});
            EXPECT_EQ(Detect(Card(changed)), 0) << i;
        }
}

TEST(ChinaIDCard, DustIsNoPrint)
{
    DrawnPage card = Card(FRONT);
    for (int y = 3; y < 312; y += 6)
        for (int x = 3; x < 497; x += 6)
            card.Set(x, y, 40);
    EXPECT_EQ(Detect(card), 1);
}

TEST(ChinaIDCard, APageThatCannotHoldTheFieldsIsNoCard)
{
    const DrawnPage card = Card(FRONT);
    // 479 and 295 are the smallest values that still give a card; one less in either is refused
    // although the bars themselves end at 450 and 281.
    EXPECT_EQ(Detect(DrawnPage(card.View().Region(0, 0, 479, 295))), 1);
    EXPECT_EQ(Detect(DrawnPage(card.View().Region(0, 0, 478, 295))), 0);
    EXPECT_EQ(Detect(DrawnPage(card.View().Region(0, 0, 479, 294))), 0);
    EXPECT_EQ(Detect(DrawnPage(1, 3000)), 0);
}

TEST(ChinaIDCard, LogsTheSharesOfTheSideFound)
{
    const DebugLog log(DEBUG_IMAGES | 1);
    EXPECT_EQ(Detect(Card(REAR, 1, true)), 1);
    EXPECT_NE(log.Text().find("ID_Rear_Avg[14] = 0.000000\n"), std::string::npos);
    // Only the side that matched may be logged, so a rear side must leave no front figures behind.
    EXPECT_EQ(log.Text().find("ID_Front_Avg"), std::string::npos);
    EXPECT_NE(log.Text("DetectChinaIDCard_ucp50dpiGrayImg_ROI_ChinaIDCard_rearside.tif"), "");
}
