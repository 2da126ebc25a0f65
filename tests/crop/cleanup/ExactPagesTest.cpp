// The edge clean-up to the last bit. The checksums were confirmed by a second, independently written version.
#include "crop/cleanup/DrawnCards.h"

#include <gtest/gtest.h>
#include <zlib.h>

namespace
{
// Slanted shadows, a notch, a bar that runs into the margin, and a coloured field.
DrawnPage RaggedSheet()
{
    DrawnPage page(930, 1050, Format::RGB, {232, 224, 205}, 150);
    page.Print(40, 30, 850, 900).Fill(300, 500, 630, 200, {120, 160, 220});
    for (int x = 0; x < 930; ++x)
        page.Fill(x, 0, 1, 14 - x / 50 + x % 3, 25).Fill(x, 1050 - x / 70, 1, 20, {35, 28, 22});
    for (int y = 0; y < 1050; ++y)
        page.Fill(0, y, 4 + y / 90 % 4, 1, 40);
    page.Fill(400, 0, 12, 30, 25).Fill(0, 300, 120, 40, 15);
    FoldCorners(page, 8, 35);
    return page.AddNoise(5);
}

DrawnPage RoundCard()
{
    DrawnPage card(1011, 638, Format::RGB, {200, 215, 240});
    RoundCorners(card, 7, 37);
    FoldCorners(card, 8, 25, 60);
    return card.AddNoise(9);
}

DrawnPage CardFront()
{
    return IDCardInPouch(true).AddNoise(3);
}

DrawnPage TurnedCardRear()
{
    return TurnedPage(IDCardInPouch(false, 23, 41)).AddNoise(3);
}

TEST(EdgeCleanup, GivesTheKnownBytes)
{
    constexpr struct {
        DrawnPage (*pfnDraw)();
        Format format;
        std::uint8_t byMode;
        std::uint16_t unBand;
        std::uint32_t unChecksum;
    } CASES[] = {
        {RaggedSheet, Format::GRAY, EDGE_AUTOMODE, 0, 0x4BFADD40},
        {RaggedSheet, Format::GRAY, EDGE_AUTOMODE, 20, 0x9666D0FD},
        {RaggedSheet, Format::RGB, EDGE_AUTOMODE, 12, 0xFA2F2F6B},
        {RaggedSheet, Format::RGB, EDGE_AUTOTEARMODE, 0, 0x527F9D61},
        {RaggedSheet, Format::RGB, EDGE_AUTOTEARMODE | EDGE_DETECTDOCUMENTCOLOR, 30, 0xBAED2349},
        {RaggedSheet, Format::RGB, EDGE_FIXMODE | EDGE_DETECTDOCUMENTCOLOR, 9, 0x75CC0436},
        {RoundCard, Format::GRAY, EDGE_FILLROUNDCORNER, 0, 0x10058508},
        {RoundCard, Format::RGB, EDGE_FILLCORNER, 0, 0x710EBA84},
        {CardFront, Format::RGB, EDGE_TAIWANIDCARD, 0, 0x4D4095F0},
        {TurnedCardRear, Format::RGB, EDGE_TAIWANIDCARD | EDGE_FIXMODE, 5, 0x762510EA},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(&c - CASES);
        DrawnPage page = c.pfnDraw().As(c.format);
        NIOUTIMAGE &out = page.ni.OutImage;
        page.ni.InImage.BackgroundColor = 30;
        out.EdgeCleanup = c.byMode;
        out.Edge = {c.unBand, c.unBand, c.unBand, c.unBand};
        out.Gray.BackgroundColor = out.Color.BackgroundColorR = out.Color.BackgroundColorG = 250;
        Result result;
        ASSERT_EQ(Call(EdgeCleanup, page.data(), &result.pDes, &page.ni), SUCCESS);
        EXPECT_EQ(crc32_z(0, result.pDes, result.View(page.ni, c.format).Extent()), c.unChecksum);
    }
}
} // namespace
