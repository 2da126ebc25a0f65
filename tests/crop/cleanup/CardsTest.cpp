#include "crop/cleanup/Cleanup.h"
#include "crop/cleanup/DrawnCards.h"
#include "crop/engine/Common.h"

#include <gtest/gtest.h>

using namespace crop;

namespace
{
FoundCard Find(const DrawnPage &page, const CardSearch &search = {})
{
    return QMLaminatorFixedSize(page.View(), ResolutionOf(page.ni), search);
}

void ExpectAt(const FoundCard &card, int x, int y, int nWidth, int nHeight, int nWithin)
{
    EXPECT_EQ(card.nMessage, MSG_SUCCESS);
    EXPECT_TRUE(card.bFound);
    EXPECT_NEAR(card.x, x, nWithin);
    EXPECT_NEAR(card.y, y, nWithin);
    EXPECT_NEAR(card.x + card.nWidth, x + nWidth, nWithin);
    EXPECT_NEAR(card.y + card.nHeight, y + nHeight, nWithin);
}

TEST(IDCard, BothFacesAreFoundWhicheverWayTheyLie)
{
    for (const bool bFront : {true, false}) {
        int x = 30, y = 40, nWidth = ID_CARD_WIDTH, nHeight = ID_CARD_HEIGHT;
        DrawnPage page = IDCardInPouch(bFront, x, y);
        for (int nTurns = 0; nTurns < 4; ++nTurns) {
            SCOPED_TRACE(testing::Message() << (bFront ? "front, " : "rear, ") << nTurns << " turns");
            const FoundCard card = Find(page);
            EXPECT_EQ(card.nDocType, bFront ? CARD_FRONT : CARD_REAR);
            ExpectAt(card, x, y, nWidth, nHeight, 6);
            x = page.Height() - std::exchange(y, x) - nHeight;
            std::swap(nWidth, nHeight);
            page = TurnedPage(page);
        }
    }
}

TEST(IDCard, TheBorderMayReachBeyondThePage)
{
    const FoundCard card = Find(IDCardInPouch(false, 10, 30).As(Format::XRGB).Padded(5), {CDCLFS_TaiwanIDwBorder});
    ExpectAt(card, -10, 10, ID_CARD_WIDTH + 40, ID_CARD_HEIGHT + 40, 4);
}

TEST(IDCard, OtherPagesComeBackWhole)
{
    const struct {
        const char *szName;
        DrawnPage page;
        int nMessage;
    } CASES[] = {
        {"blank", DrawnPage(700, 440, Format::RGB, {235, 215, 190}, 200), MSG_SUCCESS},
        {"all red", DrawnPage(700, 440, Format::RGB, {210, 40, 40}, 200), MSG_SUCCESS},
        {"gray", IDCardInPouch(true).As(Format::GRAY), CDC_NOTFITTING},
        {"the shortest", DrawnPage(620, 440, Format::RGB, {}, 200), MSG_SUCCESS},
        {"too short", DrawnPage(618, 440, Format::RGB, {}, 200), CDC_NOTFITTING},
        {"the longest", DrawnPage(810, 440, Format::RGB, {}, 200), MSG_SUCCESS},
        {"too long", DrawnPage(812, 440, Format::RGB, {}, 200), CDC_NOTFITTING},
        {"49 dpi", DrawnPage(170, 105, Format::RGB, {}, 49), MSG_NOTSUPPORT},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        const FoundCard card = Find(c.page);
        EXPECT_EQ(card.nMessage, c.nMessage);
        EXPECT_FALSE(card.bFound);
        EXPECT_EQ(std::tuple(card.x, card.y, card.nWidth, card.nHeight),
                  std::tuple(0, 0, c.page.Width(), c.page.Height()));
    }
}

TEST(FixedSizeDocument, IsFoundByItsFourEdges)
{
    DrawnPage page(880, 460, Format::GRAY, 60, 200);
    page.Fill(50, 20, 800, 400, 240);
    CardSearch search{.nType = CDCLFS_GivenSize, .dLong = 4, .dShort = 2, .dBorderLong = 0.3, .dBorderShort = 0.3};
    ExpectAt(Find(page, search), 50, 20, 800, 400, 3);
    ExpectAt(Find(TurnedPage(page), search), 40, 50, 400, 800, 3);

    search.dBorderLong = 0.2; // the left edge lies further in
    EXPECT_FALSE(Find(page, search).bFound);
    search.dBorderLong = 0.1;
    EXPECT_EQ(Find(page, search).nMessage, CDC_NOTFITTING);
    search.dShort = 0.9;
    EXPECT_EQ(Find(page, search).nMessage, MSG_NOTSUPPORT);
}
} // namespace
