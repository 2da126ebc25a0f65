/*
 * Tests one way of judging blank pages, both as a whole and step by step. Judge runs all of it on
 * a drawn page, with the sensitivity and the backing set in a copy of the page's record. The other
 * tests call single steps: the limits, the reading of tones, the painting of the backing and the
 * verdict on one region. Tones have to be read before the backing is painted, as the painting
 * takes them and the page that the reading may have shortened.
 */
#include "analysis/blank/current/Analysis.h"

#include "support/Pages.h"

#include <gtest/gtest.h>

namespace
{
using namespace blank;

// Pages of under 600 pixels are not reduced, so these tests draw what the steps see.
BlankVerdict Judge(const DrawnPage &page, int nSensitivity, int nBacking)
{
    NIDATA ni = page.ni;
    ni.OutImage.BlankThreshold = std::uint8_t(nSensitivity);
    ni.InImage.BackgroundColor = std::uint8_t(nBacking);
    return blank_page2(page.View(), ni);
}

// Two rounds of noise make a peak of a level.
DrawnPage &AddGrain(DrawnPage &page, int nLevels = 3)
{
    return page.AddNoise(nLevels, 1).AddNoise(nLevels, 2);
}

DrawnPage &AddBars(DrawnPage &page, int xLeft, int yTop, int nSide, int nLevel)
{
    // The bars are two pixels wide with gaps of two; a side of 30 gives eight, the last one ending
    // exactly at the side.
    for (int x = 0; x < nSide; x += 4)
        page.Fill(xLeft + x, yTop, 2, nSide, nLevel);
    return page;
}

TEST(BlankCurrent, LimitsFollowTheSensitivity)
{
    LogScope scope(LOG_METHOD, LOG_HERE);
    constexpr struct {
        int nUser, nGradation, nArea, nDifference, nTransition;
    } CASES[] = {{0, 70, 1111, 35, 30},  {1, 70, 1111, 35, 30}, {2, 70, 1080, 35, 25}, {11, 80, 804, 35, 25},
                 {30, 100, 222, 35, 25}, {31, 130, 0, 35, 25},  {60, 170, 0, 35, 25},  {84, 180, 0, 35, 25},
                 {85, 180, 0, 17, 8},    {99, 180, 0, 10, 8},   {100, 180, 0, 1, 8},   {255, 180, 0, -67, 8}};
    // Neighbouring cases enclose the jumps: from 1 to 2 the transition limit falls from 30 to 25,
    // from 30 to 31 the area limit from 222 to 0, from 84 to 85 the difference limit from 35 to
    // 17. The last may go below zero.
    for (const auto &c : CASES) {
        // The page has a size but no pixels, so the limits must come from the numbers alone.
        const Limits limits = LimitsFor({{nullptr, 1000, 1000}, 300, double(c.nUser), 0, 1, scope});
        EXPECT_EQ(std::tuple(limits.nThresholdOfGradation, limits.nAreaTH, limits.nThresholdOfDifference,
                             limits.nThresholdOfTransition),
                  std::tuple(c.nGradation, c.nArea, c.nDifference, c.nTransition))
            << c.nUser;
    }
}

TEST(BlankCurrent, PaintsTheBackingAndLeavesThePaper)
{
    for (const auto &[nPaper, nBacking, nRounded] : {std::tuple(210, 20, 0), std::tuple(120, 225, 255)}) {
        DrawnPage page(300, 400, Format::GRAY, nBacking);
        AddGrain(page.Fill(40, 50, 220, 300, nPaper));
        Page reduced = page.View();
        std::optional<Tones> tones = ReadTones(reduced, nRounded);
        ASSERT_TRUE(tones && tones->nPeaks == 2);
        // Without the band only the backing itself is painted, which the count below relies on.
        tones->edgeBand.reset();
        ASSERT_TRUE(PaintBacking(reduced, nRounded, *tones));
        EXPECT_NEAR(tones->nPaperLevel, nPaper, 3);

        // A pixel is wrong when it is painted inside the inner frame or left unpainted outside it.
        // The paper covers columns 40 to 259, of which 42 to 257 must remain.
        int nWrong = 0; // two pixels of the paper go with the backing
        for (int y = 0; y < 400; ++y)
            for (int x = 0; x < 300; ++x)
                nWrong += (reduced.Row(y)[x] == PAINTED) == (x >= 42 && x < 258 && y >= 52 && y < 348);
        EXPECT_EQ(nWrong, 0);
    }
}

TEST(BlankCurrent, CutsOffLinesOfFilledBacking)
{
    DrawnPage page(300, 400, Format::GRAY, 200);
    AddGrain(page).Fill(0, 300, 300, 100, 90);
    Page reduced = page.View();
    const std::optional<Tones> tones = ReadTones(reduced, 90);
    ASSERT_TRUE(tones);
    // The filling starts at row 300, and two more rows go with it, which leaves 298. Its level
    // stays known as the background peak although its lines are gone.
    EXPECT_EQ(std::tuple(tones->nBackgroundPeak, tones->nPeaks, reduced.nHeight), std::tuple(90, 1, 298));
}

TEST(BlankCurrent, PaintsOverTheShadowOfAnEndOnWhiteBacking)
{
    for (const bool bTop : {true, false}) {
        DrawnPage page(300, 400, Format::GRAY, 215);
        AddGrain(page).Fill(0, bTop ? 30 : 368, 300, 2, 120);
        Page reduced = page.View();
        std::optional<Tones> tones = ReadTones(reduced, 255);
        ASSERT_TRUE(tones && tones->edgeBand);
        ASSERT_TRUE(PaintBacking(reduced, 255, *tones));
        // The shadow covers rows 30 and 31, and the paint reaches three rows further into the
        // page, to 34. At the bottom this is mirrored: 368 less 3 is 365.
        EXPECT_EQ(reduced.Row(bTop ? 34 : 365)[150], PAINTED);
        EXPECT_NE(reduced.Row(bTop ? 35 : 364)[150], PAINTED);
    }
}

TEST(BlankCurrent, ACleanedPageIsJudgedByTheNumberOfItsEdges)
{
    constexpr struct {
        int nUser, nMostDots; // of four edges each
    } CASES[] = {{10, 25}, {30, 12}, {31, 5}};
    for (const auto &c : CASES)
        for (const int nDots : {c.nMostDots, c.nMostDots + 1}) {
            DrawnPage page(400, 400, Format::BW);
            // Dots ten pixels apart share no edges, so 25 of them make 100 edges and pass, while
            // 26 make 104 and do not.
            for (int i = 0; i < nDots; ++i)
                page.Set(50 + 10 * i, 100, 0);
            EXPECT_EQ(Judge(page, c.nUser, 0), BlankIf(nDots == c.nMostDots)) << c.nUser;
        }
}

TEST(BlankCurrent, PrintIsContentAndSpecksAreNot)
{
    DrawnPage paper(400, 400, Format::GRAY, 210);
    AddGrain(paper);
    DrawnPage specks = paper, line = paper, print = paper, faint = paper;
    for (int i = 0; i < 200; ++i)
        specks.Set(30 + i % 20 * 6, 30 + i / 20 * 6, 20);
    EXPECT_EQ(Judge(specks, 50, 0), BLANK);
    EXPECT_EQ(Judge(line.Fill(50, 200, 300, 1, 20), 50, 0), BLANK);
    EXPECT_EQ(Judge(AddBars(print, 100, 100, 30, 20), 50, 0), NOT_BLANK);

    AddBars(faint, 100, 100, 30, 140);
    EXPECT_EQ(Judge(faint, 40, 0), BLANK);
    EXPECT_EQ(Judge(faint, 41, 0), NOT_BLANK);
}

TEST(BlankCurrent, TheGrainOfRoughPaperIsNoContentUnlessTheCallerIsKeen)
{
    DrawnPage page(500, 500, Format::GRAY, 150);
    AddGrain(page, 18);
    EXPECT_EQ(Judge(page, 60, 0), BLANK);
    EXPECT_EQ(Judge(page, 61, 0), NOT_BLANK);
}

TEST(BlankCurrent, SeesPrintOfLittleContrastOnDarkPaper)
{
    DrawnPage page(400, 400, Format::GRAY, 50);
    AddGrain(page, 2);
    // The blank page is judged first, because the bars are then drawn into the same page.
    EXPECT_EQ(Judge(page, 50, 255), BLANK);
    EXPECT_EQ(Judge(AddBars(page, 100, 100, 30, 25), 50, 255), NOT_BLANK);
}

TEST(BlankCurrent, ARegionAtAStepOfToneNearTheTopIsTheShadowOfTheSheet)
{
    const auto isContent = [](int nAbove, int nBacking) {
        DrawnPage page(1000, 600, Format::GRAY, 200);
        AddBars(page.Fill(0, 0, 1000, 30, nAbove), 400, 60, 40, 20);
        LogScope scope(LOG_METHOD, LOG_HERE);
        const Job job{page.View(), 300, 50.0, 0, 1, scope};
        page.Fill(390, 100, 60, 1, 20); // an edge through every column
        std::int64_t llAreaSum = 0;
        return IsContentOnPage({job, nBacking, LimitsFor(job)}, {9, PointList(0), {}}, {500, {}, 400, 60, 440, 100},
                               true, llAreaSum);
    };
    // The strip at the top is 7 levels darker than the paper at 193 and 6 at 194, so the limit
    // lies between them. With a backing of 0 even a step of 7 does not make the region a shadow.
    EXPECT_FALSE(isContent(193, 255));
    EXPECT_TRUE(isContent(194, 255));
    EXPECT_TRUE(isContent(193, 0));
}
} // namespace
