#include "base/Threads.h"
#include "crop/cleanup/Cleanup.h"
#include "crop/cleanup/erosion/PageSurvey.h"
#include "crop/cleanup/erosion/SideErosion.h"
#include "crop/engine/Common.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

using namespace crop;

namespace
{
constexpr int WIDTH = 620, HEIGHT = 700, PAPER = 220, SHADOW = 25;
constexpr Resolution DPI = {100, 100};
const Colour MARK(255, 0, 255);

DrawnPage Sheet(Format format = Format::RGB, Colour paper = PAPER)
{
    return DrawnPage(WIDTH, HEIGHT, format, paper, DPI.nX);
}

BorderErosion Marking()
{
    return {
        .paint = BorderPaint::GIVEN_COLOR, .color = {255, 0, 255}, .depth = {0.2, 0.2, 0.2, 0.2}, .nThreshold = 104};
}

int MarkedFromTop(const DrawnPage &page, int x)
{
    int y = 0;
    while (y < page.Height() && page.At(x, y) == MARK)
        ++y;
    return y;
}

std::pair<int, int> DarkestAndBrightest(const DrawnPage &page)
{
    const ConstPage gray = page.View();
    const auto [pLeast, pMost] = std::minmax_element(gray.pPixels, gray.pPixels + gray.Extent());
    return {*pLeast, *pMost};
}

TEST(DarkBorders, TheFactorBendsTheThreshold)
{
    EXPECT_EQ(cdcEdgeFillBGFactorScale(-20), 0.6615384615384615);
    EXPECT_EQ(cdcEdgeFillBGFactorScale(-9), 0.6953846153846153);
    EXPECT_EQ(cdcEdgeFillBGFactorScale(5), 1.1923076923076923);
    EXPECT_EQ(cdcEdgeFillBGFactorScale(100), 1.3846153846153846);
    constexpr int BENT[][3] = {{24, 46, 24},   {64, 94, 31},    {96, 126, 58},
                               {128, 155, 90}, {160, 182, 126}, {192, 192, 166}};
    for (const auto &[nThreshold, nMore, nLess] : BENT) {
        EXPECT_EQ(BendThreshold(nThreshold, cdcEdgeFillBGFactorScale(10)), nMore);
        EXPECT_EQ(BendThreshold(nThreshold, cdcEdgeFillBGFactorScale(-10)), nLess);
        EXPECT_EQ(BendThreshold(nThreshold, cdcEdgeFillBGFactorScale(0)), nThreshold);
    }
}

TEST(DarkBorders, WhatIsBrightInInfraredLiesOutside)
{
    const std::uint8_t abyRow[] = {255, 176, 175, 255, 200, 200, 200};
    const ConstPage row = PackedView(abyRow, 7, 1);
    EXPECT_EQ(cdcDetectOutOfIRImage(ViewFromSide(row, CDC_LEFT), 0, 176, 7), 2);
    EXPECT_EQ(cdcDetectOutOfIRImage(ViewFromSide(row, CDC_RIGHT), 0, 176, 7), 4);
    EXPECT_EQ(cdcDetectOutOfIRImage(ViewFromSide(row, CDC_RIGHT), 0, 176, 3), 3);
}

TEST(DarkBorders, BecomeThePaperBesideThem)
{
    for (const Format format : {Format::GRAY, Format::RGB, Format::XRGB})
        for (const BorderPaint paint : {BorderPaint::PAPER_BESIDE, BorderPaint::DOCUMENT_COLOR}) {
            DrawnPage page = Sheet(format, SHADOW).Fill(2, 8, WIDTH - 4, HEIGHT - 11, PAPER);
            ASSERT_EQ(QMEdgeClean(page.View(), DPI, {.paint = paint, .depth = {0.1, 0.1, 0.1, 0.1}}), MSG_SUCCESS);
            const auto [nLeast, nMost] = DarkestAndBrightest(page.As(Format::GRAY));
            EXPECT_NEAR(nLeast, PAPER - 6, 1); // the grain
            EXPECT_NEAR(nMost, PAPER + 6, 1);
            EXPECT_EQ(page.At(12, 12), Colour(PAPER));
        }
}

TEST(DarkBorders, ThePaintFollowsThePaperAndGoesOnPastPrint)
{
    DrawnPage page = Sheet(Format::GRAY).Fill(300, 0, WIDTH, HEIGHT, 160).Fill(0, 0, WIDTH, 5, SHADOW);
    page.Fill(100, 7, 60, 10, SHADOW);
    cdcErodeDarkBorder(page.View(), DPI, {.depth = {0.1, 0.1, 0.1, 0.1}, .nThreshold = 104});
    EXPECT_NEAR(page.At(50, 2).Level(), PAPER, 6);
    EXPECT_NEAR(page.At(130, 2).Level(), PAPER, 6);
    EXPECT_NEAR(page.At(500, 2).Level(), 160, 6);
    EXPECT_EQ(page.At(130, 14).Level(), SHADOW);
}

TEST(DarkBorders, ThePaperBesideTheirEndsDoesNotTintThePaint)
{
    DrawnPage page = Sheet(Format::GRAY, 250).Fill(200, 0, 200, 40, 205).Fill(200, 0, 200, 4, SHADOW);
    cdcErodeDarkBorder(page.View(), DPI, {.depth = {0.1, 0.1, 0.1, 0.1}, .nThreshold = 104});
    for (int y = 0; y < 4; ++y)
        EXPECT_NEAR(page.At(200, y).Level(), 205, 6);
}

// A strip of backing at one end, with the soft edge that a blurred or turned scan has. The left and the right border
// run along it, and find nothing but that edge beside them.
TEST(DarkBorders, TheShallowerOneIsBelievedWhereTwoMeet)
{
    for (const bool bAtTop : {false, true})
        for (const Format format : {Format::GRAY, Format::RGB}) {
            DrawnPage page = Sheet(format);
            for (int x = 0; x < WIDTH; ++x) {
                const int nStrip = 5 - x / 40 % 2;
                page.Fill(x, bAtTop ? 0 : HEIGHT - nStrip, 1, nStrip, SHADOW);
                page.Fill(x, bAtTop ? nStrip : HEIGHT - nStrip - 1, 1, 1, 108);
            }
            cdcErodeDarkBorder(page.View(), DPI, {.depth = {0.1, 0.1, 0.1, 0.1}, .nThreshold = 104});
            EXPECT_NEAR(DarkestAndBrightest(page.As(Format::GRAY)).first, PAPER - 6, 1) << bAtTop << int(format);
        }
}

TEST(DarkBorders, AreToldFromPrintByTheirShape)
{
    constexpr struct {
        const char *szName;
        int nBand;           // rows of shadow all along the top
        int nWidth, nHeight; // of a dark patch at the top edge, round the column that is looked at
        bool bStrong;
        int nPainted;
    } CASES[] = {
        {"a band, and two rows more", 6, 0, 0, false, 8}, {"a narrow bump is bridged", 6, 10, 18, false, 7},
        {"a wide one stays", 6, 120, 18, false, 19},      {"a short piece too deep", 6, 40, 28, false, 12},
        {"a piece under an inch", 0, 90, 6, false, 0},    {"a longer piece", 0, 110, 6, false, 7},
        {"a tear may be short", 0, 10, 18, true, 19},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        DrawnPage page =
            Sheet().Fill(0, 0, WIDTH, c.nBand, SHADOW).Fill(300 - c.nWidth / 2, 0, c.nWidth, c.nHeight, SHADOW);
        BorderErosion erosion = Marking();
        erosion.bStrong = c.bStrong;
        ASSERT_EQ(cdcErodeDarkBorder(page.View(), DPI, erosion), MSG_SUCCESS);
        EXPECT_EQ(MarkedFromTop(page, 300), c.nPainted);
    }
}

// The border is deeper than it may be, so what lies behind it decides.
TEST(DarkBorders, EndInPaperWhereTheyAreDeep)
{
    DrawnPage band = Sheet().Fill(0, 0, WIDTH, 90, 90), slanted = Sheet(), corner = Sheet();
    for (int x = 60; x < WIDTH - 60; x += 14)
        band.Fill(x, 24, 5, 12, 240).Fill(x + 5, 24, 5, 2, 240);
    for (int x = 0; x < WIDTH; ++x)
        slanted.Fill(x, 0, 1, 10 + x / 30, SHADOW);
    for (int x = 0; x < 80; ++x)
        corner.Fill(x, 0, 1, 80 - x, SHADOW);
    const struct {
        const char *szName;
        DrawnPage page;
        int x, nPainted;
    } CASES[] = {
        {"a band with light print", band, 300, 0},
        {"a dark picture", Sheet().Fill(200, 0, 200, 300, 90), 300, 0},
        {"backing above a slanted sheet", slanted, 450, 27},
        {"the same above a picture", DrawnPage(slanted).Fill(20, 40, WIDTH - 40, 300, 60), 450, 27},
        {"a missing corner", corner, 45, 33},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        DrawnPage page = c.page;
        ASSERT_EQ(cdcErodeDarkBorder(page.View(), DPI, Marking()), MSG_SUCCESS);
        EXPECT_EQ(MarkedFromTop(page, c.x), c.nPainted);
    }
}

TEST(DarkBorders, ColouredBandsAndDarkStripsAreTheDocument)
{
    for (DrawnPage page : {Sheet().Fill(0, 0, WIDTH, 6, {10, 10, 150}), Sheet().Fill(0, 0, WIDTH, 30, SHADOW)}) {
        cdcErodeDarkBorder(page.View(), DPI, Marking());
        EXPECT_EQ(MarkedFromTop(page, 300), 0);
    }
}

TEST(DarkBorders, WhatTheMaskShowsOutsideIsPaintedUpToTheDepth)
{
    DrawnPage mask(WIDTH, HEIGHT);
    mask.Fill(100, 0, 50, 9, 0).Fill(200, 0, 50, 60, 0).Fill(400, 0, 50, 9, 1);
    for (const bool bStrong : {false, true}) {
        DrawnPage page = Sheet();
        BorderErosion erosion = Marking();
        erosion.mask = mask.View();
        erosion.bStrong = bStrong;
        erosion.nBacking = 20;
        cdcErodeDarkBorder(page.View(), DPI, erosion);
        EXPECT_EQ(MarkedFromTop(page, 120), 11);
        EXPECT_EQ(MarkedFromTop(page, 220), 22);
        EXPECT_EQ(MarkedFromTop(page, 420), bStrong ? 11 : 0);
    }
}

TEST(DarkBorders, SmallPagesAreLeftAloneUnlessUnlimited)
{
    const struct {
        const char *szName;
        DrawnPage page;
        int nUnlimited;
    } CASES[] = {
        {"a card", DrawnPage(340, 210, Format::RGB, PAPER), MSG_SUCCESS},
        {"half black", DrawnPage(400, 500, Format::RGB, PAPER).Fill(0, 200, 400, 300, 10), MSG_SUCCESS},
        {"under 0.8 inch", DrawnPage(600, 79, Format::RGB, PAPER), CDC_TOOSMALL},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        DrawnPage page = c.page;
        page.Fill(0, 0, page.Width(), 6, SHADOW);
        BorderErosion erosion = Marking();
        EXPECT_EQ(cdcErodeDarkBorder(page.View(), DPI, erosion), CDC_TOOSMALL);
        EXPECT_EQ(MarkedFromTop(page, 150), 0);
        erosion.bUnlimited = true;
        EXPECT_EQ(cdcErodeDarkBorder(page.View(), DPI, erosion), c.nUnlimited);
        EXPECT_EQ(MarkedFromTop(page, 150), c.nUnlimited == MSG_SUCCESS ? 9 : 0);
    }
}

TEST(DarkBorders, TheThresholdFollowsPaperAndBacking)
{
    const auto thresholdOf = [](int nPaper, int nBacking) {
        return SurveyPage(Sheet(Format::RGB, nPaper).View(), DPI, {.bAdaptive = true, .nBacking = nBacking}).nThreshold;
    };
    EXPECT_NEAR(thresholdOf(220, 20), 143, 1);
    EXPECT_NEAR(thresholdOf(140, 20), 91, 1);
    EXPECT_EQ(thresholdOf(220, 135), 153);
}

TEST(DarkBorders, PaddingAndThreadsChangeNothing)
{
    const DrawnPage scan = ScanOf(Sheet().Print(4, 4, WIDTH - 8, HEIGHT - 8), {.dAngle = 0.7, .nMargin = 2});
    DrawnPage alone = scan, shared = scan.Padded(7);
    const BorderErosion erosion{.depth = {0.3, 0.3, 0.3, 0.3}};
    const int nTeam = TeamSize();
    SetTeamSize(1);
    QMEdgeClean(alone.View(), DPI, erosion);
    SetTeamSize(4);
    QMEdgeClean(shared.View(), DPI, erosion);
    SetTeamSize(nTeam);
    EXPECT_FALSE(SamePixels(alone.View(), scan.View()));
    EXPECT_TRUE(SamePixels(alone.View(), shared.View()));
}
} // namespace
