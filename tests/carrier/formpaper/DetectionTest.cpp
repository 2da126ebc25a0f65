/*
 * Checks the single steps of form paper detection on small inputs made by hand. Drawn pages go
 * through the steps that read pixels, and profiles, which are plain lists of numbers, through
 * those that look for the outer peaks, a place to cut and the gap after a number of holes. Many
 * checks come in pairs on either side of a limit.
 */
#include "carrier/formpaper/Detection.h"

#include "carrier/formpaper/StreamRows.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

using namespace formpaper;

namespace
{
std::vector<int> ProfileWith(int nLength, std::initializer_list<std::pair<int, int>> entries, int nElsewhere = 0)
{
    std::vector<int> profile(nLength, nElsewhere);
    for (const auto &[i, nValue] : entries)
        profile[i] = nValue;
    return profile;
}

Area AreaOf(const DrawnPage &gray)
{
    return {gray.View(), gray.View()};
}
} // namespace

TEST(FormPaperDetection, SeesTheSameLuminanceInEveryColourLayout)
{
    for (const Format format : {Format::RGB, Format::RGBX, Format::XRGB, Format::BGR, Format::BGRX}) {
        SCOPED_TRACE(int(format));
        std::uint8_t abyPixel[4] = {};
        abyPixel[LayoutOf(format).nRed] = 200;
        abyPixel[LayoutOf(format).nGreen] = 100;
        abyPixel[LayoutOf(format).nBlue] = 10;
        StreamRows stream;
        ASSERT_TRUE(stream.Start(1, format, 1) && stream.Append(PackedView(abyPixel, 1, 1, format), 0));
        // Three different levels show a swap of channels: with the usual weights of 0.299, 0.587
        // and 0.114 they give 119.64, but 84.49 with red and blue exchanged.
        EXPECT_EQ(stream.Rows({0, 1}).lum.Row(0)[0], 120);
    }
}

TEST(FormPaperDetection, MeasuresTheBackingOnFourEvenRowsOrMore)
{
    const auto measure = [](int nRowsOfBacking, int nSpeck) {
        DrawnPage page(100, 30, Format::GRAY, 200);
        page.Fill(0, 0, 100, nRowsOfBacking, 2).Set(50, 1, nSpeck);
        return cfpDetectBackground(AreaOf(page), 16, 2, 8);
    };
    EXPECT_EQ(measure(7, 2), std::nullopt);
    EXPECT_EQ(measure(8, 2), (Backing{2, 16}));
    EXPECT_EQ(measure(8, 42), (Backing{2, 48}));
    EXPECT_EQ(measure(20, 255), (Backing{2, 255}));
}

TEST(FormPaperDetection, FindsTheOutermostPeaksThatAreFarEnoughApart)
{
    const std::vector<int> profile = ProfileWith(60, {{3, 20}, {10, 50}, {11, 50}, {30, 200}, {49, 50}, {50, 50}});
    // The 50s at 10 and 11 make up 100 together, as do those at 49 and 50, while the 20 at 3 is
    // passed over. From 11 to 48 it is 37, so a least distance of 38 fails.
    EXPECT_EQ(cfpGetPosition(profile, {1, 2, 100, 37}), (Span{11, 48}));
    EXPECT_EQ(cfpGetPosition(profile, {1, 2, 100, 38}), std::nullopt);
    EXPECT_EQ(cfpGetPosition(profile, {1, 2, 201}), std::nullopt);
    // What lies at the very end counts as going on beyond it.
    EXPECT_EQ(cfpGetPosition(ProfileWith(60, {{0, 40}, {59, 40}}), {1, 2, 100}), (Span{0, 59}));
}

TEST(FormPaperDetection, CutsAtTheGapOrLineNearestTheMiddle)
{
    const std::vector<int> print = ProfileWith(40, {{13, 1}, {14, 1}, {15, 1}, {25, 0}, {26, 0}, {27, 0}}, 50);
    // The gap round 14 adds up to 3, which is below 4 but not below 3; then the empty one round 26
    // is taken.
    EXPECT_EQ(cfpGetEdgePosition_Blank(print, 2, 4), 14);
    EXPECT_EQ(cfpGetEdgePosition_Blank(print, 2, 3), 26);
    EXPECT_EQ(cfpGetEdgePosition_Blank(print, 3, 3), std::nullopt);

    const std::vector<int> lines = ProfileWith(40, {{5, 90}, {28, 40}, {30, 40}});
    // The 40s at 28 and 30 count together as 80, and 28 is nearer the middle than 5. With 81 only
    // the 90 at 5 is left.
    EXPECT_EQ(cfpGetEdgePosition_CutLine(lines, 2, 80, 3), 28);
    EXPECT_EQ(cfpGetEdgePosition_CutLine(lines, 2, 81, 3), 5);
    EXPECT_EQ(cfpGetEdgePosition_CutLine(lines, 2, 91, 3), std::nullopt);
    const std::vector<int> besidePrint = ProfileWith(40, {{5, 90}, {22, 90}, {23, 90}});
    EXPECT_EQ(cfpGetEdgePosition_CutLine(besidePrint, 2, 80, 4), 22);
    EXPECT_EQ(cfpGetEdgePosition_CutLine(besidePrint, 2, 80, 3), 5);
    EXPECT_EQ(cfpGetEdgePosition_CutLine(ProfileWith(40, {{38, 90}}), 2, 80, 3), std::nullopt);
}

TEST(FormPaperDetection, CountsHolesAtTheirPitchAndMissesOnlyTheFirst)
{
    const auto endAfter = [](std::initializer_list<int> centers, int nLengthOfThird = 10) {
        std::vector<int> marks(400);
        for (int n = 0; const int nCenter : centers) {
            const int nLength = ++n == 3 ? nLengthOfThird : 10;
            std::fill_n(marks.begin() + nCenter - nLength / 2, nLength, 7);
        }
        const std::optional<HoleGap> gap = cfpSeekHolePos(marks, {5, {8, 20}, 50, 6});
        return gap ? gap->nPosition : -1;
    };
    // The position is midway between the fifth hole at 225 and the sixth at 275. It stays the same
    // if the hole at 25 is missing, as that one still counts.
    EXPECT_EQ(endAfter({25, 75, 125, 175, 225, 275, 325}), 250);
    EXPECT_EQ(endAfter({75, 125, 175, 225, 275, 325}), 250);
    EXPECT_EQ(endAfter({94, 144, 194, 244, 294, 344}), -1);
    EXPECT_EQ(endAfter({25, 75, 125, 175, 225}), -1);
    EXPECT_EQ(endAfter({25, 69, 124, 175, 225, 275}), 250);
    EXPECT_EQ(endAfter({25, 75, 131, 181, 231, 281}), -1);
    EXPECT_EQ(endAfter({25, 75, 125, 175, 225, 275, 325}, 20), -1);
}

TEST(FormPaperDetection, MarksAHoleAcrossAFibreButNoLongerStain)
{
    DrawnPage page(100, 30, Format::GRAY, 230);
    page.Fill(0, 0, 20, 30, 30).Fill(35, 5, 12, 9, 25).Fill(35, 9, 12, 1, 230).Fill(40, 5, 1, 9, 230);
    page.Fill(30, 20, 32, 5, 25);
    std::vector<int> marks(30, -1);
    // marks starts at -1, so a row left out would show. Row 9 has no dark pixel, yet counts 12
    // like its neighbours; the stain, 32 wide, gives 0.
    ASSERT_TRUE(cfpHolesHistogram(AreaOf(page), {0, 80, 1, {4, 60}, {8, 32}, 1, 2, 20, {30, 16}, -8, 16, 20}, marks));
    for (int y = 0; y < 30; ++y)
        EXPECT_EQ(marks[y], y >= 5 && y < 14 ? 12 : 0) << y;
}
