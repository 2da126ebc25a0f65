/*
 * Checks how a page is cut into blocks and what is read from one: the levels that count as ink,
 * the outlines taken for characters and the direction of the lines. Tiling is tested by its
 * numbers alone; the later tests draw a small page and let ReadBlock take it through the steps.
 * Which outlines survive depends on the block's place, as one on a seam keeps only what crosses
 * that seam.
 */
#include "analysis/orientation/Lettering.h"

#include <gtest/gtest.h>

namespace
{
constexpr AOPSearchArea ALL_OF_A4{{0, 0, 2479, 3507}, {}};

InkBand BandOf(const DrawnPage &page)
{
    AOPBlock block{0, 0, false, false};
    AOPBlockThresholds(page.View(), 1, block);
    return block.band;
}
} // namespace

TEST(OrientationBlocks, BeginInTheMiddleAndSpreadOverThePage)
{
    // Blocks are 600 pixels wide and high, so A4 takes 5 columns and 6 rows.
    const AOPTiling plain = AOPTileBlocks(2480, 3508, 1, ALL_OF_A4, false);
    ASSERT_EQ(plain.nCount, 30);
    const std::pair<int, int> FIRST[] = {{1200, 1200}, {1200, 0}, {1200, 2400}, {0, 1200}, {1800, 1200}, {0, 0}};
    for (int i = 0; const auto &corner : FIRST) {
        EXPECT_EQ(std::pair(plain.blocks[i].nLeft, plain.blocks[i].nTop), corner) << i;
        ++i;
    }
    const AOPTiling overlapping = AOPTileBlocks(2480, 3508, 1, ALL_OF_A4, true);
    // Overlapping blocks also start half way between the others: 2 * 5 - 1 = 9 columns by 2 * 6 -
    // 1 = 11 rows.
    EXPECT_EQ(overlapping.nCount, 99);
    EXPECT_TRUE(overlapping.blocks[0].bOnVerticalSeam && overlapping.blocks[0].bOnHorizontalSeam);
    EXPECT_EQ(AOPTileBlocks(2480, 3508, ScaleOfResolution(599), ALL_OF_A4, false).nCount, 30);
    // From 600 dpi on a block measures 1200 pixels, which leaves 3 by 3.
    EXPECT_EQ(AOPTileBlocks(2480, 3508, ScaleOfResolution(600), ALL_OF_A4, false).nCount, 9);
}

TEST(OrientationBlocks, LeaveOutWhatHasNoPartOfTheArea)
{
    // Bounds include their last pixel: column 1200 alone brings in a third column of blocks, 3 * 6
    // = 18. In the next line the excluded part stops one row short of 1199, so only the two blocks
    // of the top row are wholly covered and dropped.
    EXPECT_EQ(AOPTileBlocks(2480, 3508, 1, {{0, 0, 1200, 3507}, {}}, false).nCount, 18);
    EXPECT_EQ(AOPTileBlocks(2480, 3508, 1, {ALL_OF_A4.within, {0, 0, 1199, 1198}}, false).nCount, 28);
}

TEST(OrientationBlocks, InkIsWhatThePaperIsNot)
{
    // The limit of 120 is half way between 40 and 200. In black and white an even split still
    // takes black for ink; one more black row makes white the ink.
    EXPECT_EQ(BandOf(DrawnPage(300, 300, Format::GRAY, 200).Fill(0, 0, 90, 90, 40)), (InkBand{-1, 120}));
    EXPECT_EQ(BandOf(DrawnPage(300, 300, Format::GRAY, 40).Fill(0, 0, 90, 90, 200)), (InkBand{120, 256}));
    EXPECT_EQ(BandOf(DrawnPage(300, 300, Format::BW).Fill(0, 0, 300, 150, 0)), (InkBand{-1, 128}));
    EXPECT_EQ(BandOf(DrawnPage(300, 300, Format::BW).Fill(0, 0, 300, 151, 0)), (InkBand{128, 256}));
    EXPECT_EQ(BandOf(DrawnPage(3, 3, Format::GRAY, 200)), InkBand{}) << "nothing is left of one sample";
    EXPECT_LT(BandOf(DrawnPage(600, 600, Format::GRAY, 128).AddNoise(10)).nUpper, 118) << "not through the paper";
}

TEST(OrientationBlocks, NeedTenSamplesOfInk)
{
    EXPECT_FALSE(ReadBlock(DrawnPage(64, 64, Format::BW).Fill(9, 9, 9, 1, 0)).bUsable);
    EXPECT_TRUE(ReadBlock(DrawnPage(64, 64, Format::BW).Fill(9, 9, 10, 1, 0)).bUsable);
}

TEST(OrientationBlocks, CharactersAreWholeOutlinesWithTheirHoles)
{
    DrawnPage page(200, 100, Format::BW);
    page.Fill(20, 20, 10, 10, 0).Fill(22, 22, 6, 6, 255); // under a millimetre
    page.Fill(50, 21, 11, 11, 0).Fill(80, 30, 1, 1, 0).Fill(0, 50, 20, 20, 0);
    const ReadBlock block(page);
    ASSERT_EQ(block.Characters().size(), 2u);
    // A square of 10 has 36 pixels along its edge, and the outline holds one point more. The
    // single dot and the square cut off by the page's edge are no characters.
    EXPECT_EQ(block.Characters()[0].Points().size(), 37u);
    EXPECT_EQ(block.Characters()[0].nHoles, 1);
    ASSERT_EQ(block.Candidates().size(), 1u);
    EXPECT_EQ(block.Candidates()[0].pOutline->minX, 50);
    EXPECT_EQ(block.Direction(), NO_DIRECTION);
}

TEST(OrientationBlocks, OneOnASeamKeepsOnlyWhatCrossesIt)
{
    // The block starts at 300, so its seam lies at 600. The first square is whole but clear of the
    // seam and is left to another block; the second runs from 590 to 609, which is 290 within the
    // block.
    const DrawnPage page = DrawnPage(900, 100, Format::BW).Fill(400, 20, 20, 20, 0).Fill(590, 20, 20, 20, 0);
    const ReadBlock block(page, {300, 0, true, false}); // begins in the middle of a byte
    ASSERT_EQ(block.Characters().size(), 1u);
    EXPECT_EQ(block.Characters()[0].pOutline->minX, 290);
}

TEST(OrientationBlocks, LinesRunWhereTheGapsAreClearest)
{
    for (const auto &[dSkew, nDirection] : {std::pair{0.0, 0}, {10.5, 350}, {-10.5, 10}, {90.0, 90}}) {
        const int nFound = ReadBlock(ScanOf(LetteredPage(), {.dAngle = dSkew, .backing = 240})).Direction();
        // Lines have no up or down, so directions are compared modulo 180. The 45 keeps values
        // near 0 away from the wrap: 359 becomes 44 beside 45, where it would otherwise be 179
        // beside 0.
        EXPECT_NEAR((nFound + 45) % 180, (nDirection + 45) % 180, 1) << dSkew;
    }
}
