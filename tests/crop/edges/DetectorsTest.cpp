/*
 * Draws small gray or colour pages, runs one edge detector over each and compares the map it fills
 * with hand-worked cells or a picture of '#' and '.'. Sample values sit on both sides of a limit,
 * so a changed comparison or rounding shows up as a changed cell. Detect covers the detectors that
 * take a sample, a map and one search argument; those that also need a region, a channel or a
 * second map are called directly. The last test runs several detectors over tiny windows and looks
 * at the frame around them.
 */
#include "base/Outcome.h"
#include "crop/edges/Maps.h"

#include <gtest/gtest.h>

namespace
{

constexpr EdgeSearch PLAIN = {.nLumDiff = 18, .nLumVDiff = 18};
// Tests copy this and change the level, the side range or the line levels; members not named here
// keep their defaults.
constexpr EdgeSearch ON_BLACK = {
    .nLumDiff = 18, .nLumVDiff = 18, .bBackingKnown = true, .bUseBackingLevel = true, .nBacking = 20};

// Search is a template parameter because some detectors take a struct and others a bare threshold.
// The map starts at 0, so a mark found in it was put there by the detector. What the detector
// returns is dropped.
template <class Detector, class Search>
DrawnPage Detect(Detector detector, const DrawnPage &sample, const Search &search)
{
    DrawnPage map = BlankMap(sample.Width(), sample.Height());
    detector(sample.View(), map.View(), search);
    return map;
}

TEST(DocEdges, GradesAStepByItsHeight)
{
    // Three times the step against 34 and 43 from row to row, against 49 and 62 from column to column.
    constexpr struct {
        int nStep, nDown, nAcross;
    } STEPS[] = {{11, 0, 0},
                 {12, CELL_EDGE, 0},
                 {14, CELL_EDGE, 0},
                 {15, CELL_STRONG_EDGE, 0},
                 {16, CELL_STRONG_EDGE, 0},
                 {17, CELL_STRONG_EDGE, CELL_EDGE},
                 {20, CELL_STRONG_EDGE, CELL_EDGE},
                 {-21, CELL_STRONG_EDGE, CELL_STRONG_EDGE}};
    for (const auto &c : STEPS) {
        SCOPED_TRACE(c.nStep);
        // The changed block starts at column 40 and row 6, so a step of 12 gives 36, over 34, and
        // marks rows 5 and 6. A step of 16 gives 48, still under 49, and leaves column 39 empty.
        // In the last column just the bits of CELL_STRONG_EDGE remain.
        const DrawnPage map = Detect(cdcGetDocEdges, BlankMap(90, 12, 100).Fill(40, 6, 50, 6, 100 + c.nStep), PLAIN);
        EXPECT_EQ(CellAt(map, 60, 5), c.nDown);
        EXPECT_EQ(CellAt(map, 60, 6), c.nDown);
        EXPECT_EQ(CellAt(map, 89, 6), c.nDown & CELL_STRONG_EDGE);
        EXPECT_EQ(CellAt(map, 39, 9), c.nAcross);
        EXPECT_EQ(CellAt(map, 60, 9), 0);
    }
}

TEST(DocEdges, TakesAWeakGradientOnlyWhenTheCellsFurtherOutConfirmIt)
{
    // Columns 9 to 11 add up to 3 * 10 = 30, short of 34. The steps of 13 and 12 in columns 8 and
    // 12 then tip the same cell over to CELL_EDGE.
    DrawnPage sample = BlankMap(21, 3, 100).Fill(9, 2, 3, 1, 110);
    EXPECT_EQ(CellAt(Detect(cdcGetDocEdges, sample, PLAIN), 10, 1), 0);
    sample.Fill(8, 2, 1, 1, 113).Fill(12, 2, 1, 1, 112);
    EXPECT_EQ(CellAt(Detect(cdcGetDocEdges, sample, PLAIN), 10, 1), CELL_EDGE);
}

TEST(DocEdges, MarksWhatIsOffTheBackingBetweenTheSideBands)
{
    EdgeSearch search = ON_BLACK;
    search.nSideRange = 3;
    const DrawnPage sample = BlankMap(14, 6, 20).Fill(0, 0, 8, 4, 200).Fill(10, 3, 1, 1, 200);
    EXPECT_EQ(PictureOf(Detect(cdcGetDocEdges, sample, search), CELL_OFF_BACKING), "...######.....\n"
                                                                                   "...#####......\n"
                                                                                   "...#####......\n"
                                                                                   "...####.......\n"
                                                                                   "..............\n"
                                                                                   "..............\n");
    // A band of 500 is wider than the map, so no cell lies between the two bands and the backing
    // level marks nothing. Cell (7, 1), marked above, is now empty, and (5, 3) has its strong edge
    // from the lower end of the bright block alone.
    search.nSideRange = 500;
    const DrawnPage map = Detect(cdcGetDocEdges, sample, search);
    EXPECT_EQ(CellAt(map, 5, 3), CELL_STRONG_EDGE);
    EXPECT_EQ(CellAt(map, 7, 1), 0);
}

TEST(DocEdges, OnLinePairsACellMustDifferFromBothLines)
{
    // The page is 100 throughout. Column 1 equals its second line, and column 3 is 22 away from
    // its first, so both stay empty; column 4 is 23 away and is marked. The backing level of 20
    // plays no part, or columns 1 and 3 would be marked too.
    const int anLine[] = {40, 200, 40, 122, 123}, anComLine[] = {40, 100, 200, 200, 200};
    EdgeSearch search = ON_BLACK;
    search.pnLineBg = anLine;
    search.pnLineComBg = anComLine;
    EXPECT_EQ(PictureOf(Detect(cdcGetDocEdges, BlankMap(5, 2, 100), search)), "#.#.#\n#.#.#\n");
}

TEST(DocEdgesV, LooksDownSingleColumnsAndMarksBrightPixels)
{
    EdgeSearch search = ON_BLACK;
    search.nBacking = 30;
    DrawnPage sample = BlankMap(5, 3, 30);
    // Columns 0 to 2 change in row 2 and so test the step seen from row 1: 17 is nothing, 18 an
    // edge, 23 a strong one. Columns 3 and 4 change in row 1 itself, where 86 is 56 above the
    // backing and passes, while 87 is marked as off it.
    sample.Fill(0, 2, 1, 1, 47).Fill(1, 2, 1, 1, 48).Fill(2, 2, 1, 1, 53).Fill(3, 1, 1, 1, 86).Fill(4, 1, 1, 1, 87);
    const DrawnPage map = Detect(cdcGetDocEdgesV, sample, search);
    // Bytes 5 to 9 are row 1 of a map five cells wide.
    EXPECT_EQ(std::vector(map.data() + 5, map.data() + 10),
              (std::vector<std::uint8_t>{0, CELL_EDGE, CELL_STRONG_EDGE, 0, CELL_OFF_BACKING}));
}

TEST(ChromaEdges, TakeABlockOfColourButNoThinLine)
{
    // The threshold is 9, so 9 is no colour and 10 is. The column one cell wide disappears from
    // both maps. The pair in the last row survives in the first detector but not in the second,
    // which is the difference between them.
    const DrawnPage sample = BlankMap(10, 5, 9).Fill(2, 0, 1, 5, 10).Fill(5, 1, 2, 2, 10).Fill(8, 4, 2, 1, 10);
    EXPECT_EQ(PictureOf(Detect(cdcGetDocEdgesChrominance, sample, 9)),
              "..........\n.....##...\n.....##...\n..........\n........##\n");
    EXPECT_EQ(PictureOf(Detect(cdcGetEdgesChrominance, sample, 9)),
              "..........\n.....##...\n.....##...\n..........\n..........\n");
}

TEST(BackingEdges, FindStreaksOnlyWhenAskedAndOddEnds)
{
    const DrawnPage sample = BlankMap(10, 3, 50).Fill(5, 0, 5, 3, 81);
    BackingEdgeSearch search = {.nLumDiff = 18, .nLeft = 50, .nRight = 50};
    EXPECT_EQ(PictureOf(Detect(cdcGetEdges, sample, search)), "..........\n....##....\n..........\n");
    // With the horizontal search off, the step of 31 between columns 4 and 5 goes unmarked. The
    // end check compares the outer cells with nLeft and nRight: 81 against 50 marks the last one,
    // 50 against 50 leaves the first alone.
    search.bDetectHorizontal = false;
    search.bCheckEnds = true;
    EXPECT_EQ(PictureOf(Detect(cdcGetEdges, sample, search)), "..........\n.........#\n..........\n");
}

TEST(IREdges, KeepTheEdgesOfDarkAreasAndMaskTheOtherMarks)
{
    // With a level of 176, the block of 50 is dark, while the block of 180 still counts as backing
    // and its rim gives no edge. The single black pixel is dark but too small to count.
    const DrawnPage sample = BlankMap(40, 20, 255).Fill(20, 10, 20, 10, 50).Fill(5, 3, 1, 1, 0).Fill(0, 14, 10, 6, 180);
    const DrawnPage ir = Detect(cdcGetDocIREdges, sample, 176);
    EXPECT_EQ(CellAt(ir, 30, 10), CELL_ANY_EDGE | CELL_OFF_BACKING);
    EXPECT_EQ(CellAt(ir, 20, 15), CELL_ANY_EDGE | CELL_OFF_BACKING);
    EXPECT_EQ(CellAt(ir, 30, 9), 0) << "no dark area beside it";
    EXPECT_EQ(CellAt(ir, 5, 2), 0) << "dust";
    EXPECT_EQ(CellAt(ir, 5, 14), 0) << "a step within the backing";

    // The merge uses the infrared map as a mask: inside the dark block the cell becomes
    // CELL_ANY_REGION, outside it the colour mark is wiped.
    DrawnPage map = BlankMap(40, 20, CELL_COLORFUL);
    cdcMergeIREdges(ir.View(), map.View());
    EXPECT_EQ(CellAt(map, 30, 15), CELL_ANY_REGION);
    EXPECT_EQ(CellAt(map, 5, 5), 0);
}

TEST(BlackBackingEdge, ReachesTheFirstColumnAndStaysInTheRegion)
{
    const DrawnPage sample = BlankMap(10, 4, 235), roi = BlankMap(10, 4, 255).Fill(5, 0, 1, 4, 0).Fill(9, 0, 1, 4, 0);
    DrawnPage map = BlankMap(10, 4);
    // White of 235 is 165 above a backing of 70, which marks nothing, and 166 above one of 69,
    // which does. The region passed to the second call is 0 in columns 5 and 9, and these stay
    // empty in the picture.
    cdcGetBlackBackgroundEdge(sample.View(), {}, map.View(), {.nLumDiff = 6, .nBacking = 70}, 1);
    EXPECT_EQ(map.pixels, BlankMap(10, 4).pixels);
    cdcGetBlackBackgroundEdge(sample.View(), roi.View(), map.View(), {.nLumDiff = 6, .nBacking = 69}, 1);
    EXPECT_EQ(PictureOf(map, 1), "..###.##..\n#####.###.\n#####.###.\n..###.##..\n");
}

TEST(RegionEdges, KeepAnEdgeThatHasALongRunOfMarksCloseBy)
{
    // The edge is at (300, 300). A run of 35 is long enough and 34 is not. A run may end at 293 or
    // begin at 307, but not at 292 or 308. It has to lie in the row or the column of the edge, so
    // the big block that touches it at a corner does not help.
    constexpr struct {
        int x, y, nWidth, nHeight;
        bool bStays;
    } RUNS[] = {{265, 300, 35, 1, true},  {266, 300, 34, 1, false}, {250, 300, 44, 1, true},
                {250, 300, 43, 1, false}, {307, 300, 35, 1, true},  {308, 300, 40, 1, false},
                {300, 301, 1, 35, true},  {300, 0, 1, 300, true},   {301, 301, 40, 40, false}};
    for (const auto &c : RUNS) {
        DrawnPage map = BlankMap(345, 345).Fill(c.x, c.y, c.nWidth, c.nHeight, CELL_OFF_BACKING);
        map.Set(300, 300, CELL_EDGE | 1);
        ASSERT_EQ(cdcGetDocBGRegionEdgesOnly(map.View()), MSG_SUCCESS);
        // A refused edge loses its edge bit and keeps the others, here the 1.
        EXPECT_EQ(CellAt(map, 300, 300), c.bStays ? CELL_EDGE | 1 : 1) << "run " << &c - RUNS;
    }
}

TEST(ChannelEdges, MarkTheChannelThatLeadsAndAllThatIsNotDarkGray)
{
    DrawnPage rgb(5, 1, Format::RGB);
    int x = 0;
    for (const Colour colour : {Colour(50, 10, 10), Colour(49, 10, 10), Colour(150, 151, 0), Colour(55), Colour(56)})
        rgb.Set(x++, 0, colour);
    const auto marks = [&](int nChannel, int nThreshold) {
        DrawnPage map = BlankMap(5, 1);
        cdcGetRGBChEdges(rgb.View(), map.View(), nChannel, 0x10, nThreshold, 56);
        return PictureOf(map, 0x10);
    };
    // The leads over the other two channels are added up: 40 + 40 = 80 is enough, 39 + 39 = 78 is
    // not. In the third colour the first channel has -1 + 150 = 149, yet stays unmarked because
    // the second is larger.
    EXPECT_EQ(marks(1, 80), "#....\n");
    EXPECT_EQ(marks(2, 80), "..#..\n");
    // Channel 0 also takes gray from level 56 up, so 55 is left out and 56 marked.
    EXPECT_EQ(marks(0, 80), "#.#.#\n");
}

TEST(Detectors, StayInsideWindowsOfAnySize)
{
    for (int nWidth = 1; nWidth < 7; ++nWidth)
        for (int nHeight = 1; nHeight < 5; ++nHeight) {
            const DrawnPage sample = BlankMap(nWidth, nHeight, 128).AddNoise(127);
            // The window lies one cell inside a blank frame. Clearing the window afterwards must
            // give back a wholly blank map, so a mark written beyond the window fails the
            // comparison.
            DrawnPage framed = BlankMap(nWidth + 2, nHeight + 2);
            const Page map = framed.View().Region(1, 1, nWidth, nHeight);
            cdcGetDocEdges(sample.View(), map, ON_BLACK);
            cdcGetDocEdgesV(sample.View(), map, ON_BLACK);
            cdcGetDocEdgesChrominance(sample.View(), map, 9);
            cdcGetEdgesChrominance(sample.View(), map, 9);
            cdcGetEdges(sample.View(), map, {.nLumDiff = 8, .bCheckEnds = true});
            cdcGetBlackBackgroundEdge(sample.View(), {}, map, {.nSideRange = 9}, 1);
            EXPECT_EQ(cdcGetDocBGRegionEdgesOnly(map), MSG_SUCCESS);
            EXPECT_EQ(cdcGetDocIREdges(sample.View(), map, 176), MSG_SUCCESS);
            EXPECT_EQ(framed.Fill(1, 1, nWidth, nHeight, 0).pixels, BlankMap(nWidth + 2, nHeight + 2).pixels);
        }
}

} // namespace
