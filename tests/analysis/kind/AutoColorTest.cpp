/*
 * Pins down when a page counts as color, and which paper color is found behind its print. Small
 * synthetic sheets with one stroke, patch or tint go through the color histograms or, by way of
 * IsColor, through the whole decision. IsColor puts threshold and mode into the page's own
 * settings first, since the decision reads them from there. Many checks come in pairs that lie one
 * pixel, row or threshold step apart, so that a shifted limit shows up. A last group runs whole
 * scans with noise.
 */
#include "analysis/kind/AutoColor.h"

#include "analysis/kind/PaperColor.h"
#include "support/DebugLog.h"
#include "support/Scans.h"
#include "support/Team.h"

#include <gtest/gtest.h>

using namespace pagekind;

namespace
{
constexpr Colour RED(220, 30, 30), CREAM(240, 220, 180);

// Takes the page by value, so that its settings can be changed without touching the caller's. A
// failed call is reported on its own, as its status would otherwise pass for a page without color.
bool IsColor(DrawnPage page, int nThreshold = 0, int nModeBits = 0)
{
    page.ni.OutImage.ACThreshold = std::uint8_t(nThreshold);
    page.ni.OutImage.OutMode = std::uint16_t(nModeBits);
    const Outcome verdict = AutoColor(page.View(), page.ni);
    EXPECT_FALSE(verdict.Failed());
    return verdict.lStatus == SS_COLORPAGE;
}

DrawnPage Sheet(Colour paper = 250, int nHeight = 200)
{
    return {200, nHeight, Format::RGB, paper};
}
} // namespace

TEST(PaperColor, IsThePeakOfEachHistogram)
{
    EXPECT_EQ(AutoColorHSVHistograms(Sheet().View()), (Hsv{1, 1, 1}));
    // Cream is (40, 25, 94). Three sums hold a lone bin, and the lowest wins.
    EXPECT_EQ(AutoColorHSVHistograms(Sheet(CREAM).View()), (Hsv{39, 24, 93}));
}

TEST(PaperColor, TakesItsValueFromTheFirstFourPixelsOfItsHueAndSaturation)
{
    constexpr Colour PAPER(240, 221, 180);                // found as (40, 24, 93)
    constexpr Colour DIM(125, 115, 95), DARK(50, 46, 38); // (40, 24, 49) and (40, 24, 19)
    const auto valueOf = [](const DrawnPage &page) { return AutoColorHSVHistograms(page.Padded(5).View()).nValue; };
    // The run counts, not the number of pixels: nine rows of three leave the value at 93, while a
    // single row of four brings it down to 49. The third check shows that a run may go on from the
    // end of one row to the start of the next.
    EXPECT_EQ(valueOf(Sheet(PAPER).Fill(5, 5, 3, 9, DIM)), 93);
    EXPECT_EQ(valueOf(Sheet(PAPER).Fill(5, 5, 4, 1, DIM)), 49);
    EXPECT_EQ(valueOf(Sheet(PAPER).Fill(198, 5, 2, 1, DIM).Fill(0, 6, 2, 1, DIM)), 49);
    EXPECT_EQ(valueOf(Sheet(PAPER).Fill(5, 5, 6, 1, DIM).Fill(7, 5, 2, 1, DARK)), 49);
    EXPECT_EQ(valueOf(Sheet(PAPER).Fill(5, 5, 6, 1, DIM).Fill(7, 5, 3, 1, DARK)), 93);
    // From 49 by way of the commoner 58 to the still commoner 67; 77 is out of reach.
    EXPECT_EQ(
        valueOf(Sheet(PAPER).Fill(5, 5, 4, 1, DIM).Fill(0, 9, 5, 1, 148).Fill(0, 10, 6, 1, 171).Fill(0, 11, 7, 1, 197)),
        67);
}

TEST(AutoColor, WantsAScoreOf64TimesTheThreshold)
{
    // A stroke of n pixels scores 2 + 3 + ... + n: 2345 and 2414, and the usual threshold asks for 2368.
    for (const int nThreshold : {0, 37, 100}) {
        // Thresholds 0 and 100 behave like 37, whose limit is 37 * 64 = 2368. At 36 the limit is
        // 2304, which the 2345 points of 68 pixels do reach.
        EXPECT_FALSE(IsColor(Sheet().Fill(10, 50, 68, 1, RED), nThreshold));
        EXPECT_TRUE(IsColor(Sheet().Fill(10, 50, 69, 1, RED), nThreshold));
    }
    EXPECT_TRUE(IsColor(Sheet().Fill(10, 50, 68, 1, RED), 36));
    EXPECT_FALSE(IsColor(Sheet(250, 3000).Fill(10, 0, 1, 3000, RED))); // a streak one pixel wide never scores
}

TEST(AutoColor, SmallPagesNeedLessAndTinyOnesNeverHaveColor)
{
    // Thirty red pixels are enough here, where a stroke of 68 on a larger sheet was not. Four rows
    // or two columns are too few, however long the page is.
    EXPECT_TRUE(IsColor(DrawnPage(6, 5, Format::RGB, RED)));
    EXPECT_FALSE(IsColor(DrawnPage(600, 4, Format::RGB, RED)));
    EXPECT_FALSE(IsColor(DrawnPage(2, 600, Format::RGB, RED)));
}

TEST(AutoColor, FringesOfDarkPrintDoNotCountInAnyRow)
{
    for (const int nThreads : {1, 4}) {
        const OnTeam team(nThreads);
        // The answers must be the same with one thread and with four, so rows next to a division
        // of the work still have to see the dark line beyond it. For y = 2 and y = 297 a distance
        // of three puts that line outside the page, and the stroke counts there too.
        for (const int y : {2, 127, 128, 129, 130, 131, 297})
            for (const int nBelow : {-3, -2, -1, 1, 2, 3}) {
                const DrawnPage page = Sheet(250, 300).Fill(10, y, 100, 1, RED).Fill(10, y + nBelow, 100, 1, 20);
                EXPECT_EQ(IsColor(page.Padded(3)), std::abs(nBelow) == 3) << y << " " << nBelow;
            }
    }
    // Solid red in the outer two rows at top and bottom does not count either.
    EXPECT_FALSE(IsColor(Sheet().Fill(0, 0, 200, 2, RED).Fill(0, 198, 200, 2, RED)));
}

TEST(AutoColor, TintedPaperIsColorUnlessTheBackgroundIsAllowedFor)
{
    EXPECT_TRUE(IsColor(Sheet(CREAM)));
    EXPECT_FALSE(IsColor(Sheet(CREAM).Print(10, 10, 180, 180), 0, AUTOCOLOR_BACKGROUND));
    EXPECT_TRUE(IsColor(Sheet(CREAM).Fill(20, 20, 40, 40, RED), 0, AUTOCOLOR_BACKGROUND));
}

TEST(AutoColor, HuesWrapRoundAt360)
{
    constexpr Colour ROSE(240, 185, 180);                                                              // hue 5
    // Round the circle 353 is only 12 away from the paper's 5, where plain subtraction would give
    // 348. The second patch is 35 away and counts as a color of its own.
    EXPECT_FALSE(IsColor(Sheet(ROSE).Fill(20, 20, 40, 40, {240, 160, 170}), 0, AUTOCOLOR_BACKGROUND)); // 353
    EXPECT_TRUE(IsColor(Sheet(ROSE).Fill(20, 20, 40, 40, {240, 160, 200}), 0, AUTOCOLOR_BACKGROUND));  // 330
}

TEST(AutoColor, ShowsWhatScoredInADebugImage)
{
    const DebugLog log(DEBUG_IMAGES | 1);
    EXPECT_FALSE(IsColor(Sheet().Fill(10, 50, 3, 1, RED)));
    // The length is given because the string holds zero bytes and would otherwise end at the first
    // of them.
    const std::string marked("\xDC\x1E\x1E\0\xFF\0\0\xFF\0\xFA", 10);
    EXPECT_NE(log.Text("autocolor_out.tif").find(marked), std::string::npos);
}

TEST(AutoColor, AgreesWithTheContentOfWholePages)
{
    // The end of the name carries the expected answer. The gray receipt is turned into RGB as
    // well, so the format cannot give it away.
    for (const std::string name : {"red-print-colour", "card-colour", "form-colour", "receipt-gray"})
        EXPECT_EQ(IsColor(ScanNamed(name).As(Format::RGB).AddNoise(3)), name.ends_with("colour")) << name;
}
