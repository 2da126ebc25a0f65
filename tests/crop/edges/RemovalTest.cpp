/*
 * Checks the functions that clear edge marks again: below or beside a sheet, beyond a slanted
 * side, or where a run touches the map border, and the masks that grow and shrink a single bit.
 * Maps usually start full of marks, so what is left shows the line of the cut. FirstMark and
 * LastMark read that line off one column, and PictureOf shows small maps whole. Running out of
 * memory is tested too.
 */
#include "base/Outcome.h"
#include "crop/edges/Maps.h"
#include "support/ScarceMemory.h"

#include <gtest/gtest.h>

namespace
{

// Returns the height of the map for a column without marks; LastMark returns -1 for one.
int FirstMark(const DrawnPage &map, int x)
{
    int y = 0;
    while (y < map.Height() && !CellAt(map, x, y))
        ++y;
    return y;
}

int LastMark(const DrawnPage &map, int x)
{
    int y = map.Height() - 1;
    while (y >= 0 && !CellAt(map, x, y))
        --y;
    return y;
}

TEST(RemoveLastEdgeBottom, ClearsDownToTheEdgeOfTheSheetBefore)
{
    // With 0.33 of the 100 rows as margin, the level sheet clears down to 40 + 33 = 73. At 0.5
    // degrees the cut is level, and the higher end decides: 30 + 33 = 63. At 10 degrees it rises
    // 17 rows in 100 columns: 73, 56, 39. A cut that leaves the map at the top stops at row 0.
    constexpr struct {
        const char *szName;
        double dAngle;
        int nLeftRow, nBottomRow, nFirst, nMiddle, nLast;
    } SHEETS[] = {{"level", 0.5, 40, 41, 73, 73, 73},  {"level, ends higher", 0.5, 40, 30, 63, 63, 63},
                  {"rising", 10, 40, 40, 73, 56, 39},  {"rising out of the map", 20, 10, 10, 43, 8, 0},
                  {"falling", -10, 0, 30, 34, 52, 64}, {"above the map", -10, -200, -160, 0, 0, 0}};
    for (const auto &c : SHEETS) {
        SCOPED_TRACE(c.szName);
        DrawnPage map = BlankMap(201, 100, CELL_EDGE);
        cdcRemoveLastEdgeBottom(map.View(), c.dAngle, c.nLeftRow, c.nBottomRow, 0.33);
        EXPECT_EQ(FirstMark(map, 0), c.nFirst);
        EXPECT_EQ(FirstMark(map, 100), c.nMiddle);
        EXPECT_EQ(FirstMark(map, 200), c.nLast);
    }
}

TEST(RemoveLastEdgeBottom, SparesWhatLiesBesideASteepSheet)
{
    // Its lowest corner is in column 100 and row 80.
    for (const double dAngle : {30.0, -30.0}) {
        DrawnPage map = BlankMap(201, 100, CELL_EDGE);
        // The bottom edge meets column 0 at 80 + 100 * tan 30 = 138, or at 22 when it slopes the
        // other way.
        cdcRemoveLastEdgeBottom(map.View(), dAngle, dAngle > 0 ? 138 : 22, 80, 0);
        const int nAlongBottom = dAngle > 0 ? 1 : -1;
        EXPECT_EQ(CellAt(map, 100, 70), 0);
        // Fifty columns along the bottom edge it has risen 29 rows to 51, so row 45 is cleared and
        // row 57 kept. On the short side the edge climbs 1.73 rows a column: 15 columns out it is
        // at 54, 25 columns out at 37, which puts row 45 beyond the sheet.
        EXPECT_EQ(CellAt(map, 100 + 50 * nAlongBottom, 45), 0);
        EXPECT_EQ(CellAt(map, 100 + 50 * nAlongBottom, 57), CELL_EDGE);
        EXPECT_EQ(CellAt(map, 100 - 15 * nAlongBottom, 45), 0);
        EXPECT_EQ(CellAt(map, 100 - 25 * nAlongBottom, 45), CELL_EDGE);
    }
}

TEST(SeekAndRemoveEdgeBottom, CutsAboveTheGapOrElseWhereItIsTold)
{
    GapSearch search = {.nCentreX = 50, .nFallbackRow = 170, .nSearchRows = 80, .nWindowRows = 30, .nMaxBusyRows = 4};
    DrawnPage map = BlankMap(100, 200, 1).Fill(0, 180, 100, 20, CELL_EDGE);
    cdcSeekAndRemoveEdgeBottom(map.View(), search);
    // The window of rows 154 to 183 takes in four edge rows, 180 to 183, as many as nMaxBusyRows
    // allows. The cut is made 12 rows above its start, at 142.
    EXPECT_EQ(LastMark(map, 7), 154 - 4 - 8 - 1);

    search.dAngle = 10;
    // With edges everywhere there is no gap, so the cut goes through the fallback row 170 at the
    // centre column and slants with the angle on both sides.
    map = BlankMap(100, 200, CELL_EDGE);
    cdcSeekAndRemoveEdgeBottom(map.View(), search);
    EXPECT_EQ(LastMark(map, 0), 178);
    EXPECT_EQ(LastMark(map, 50), 169);
    EXPECT_EQ(LastMark(map, 99), 160);
}

TEST(RemoveEdgeSide, ClearsOutsideTheSlantedLine)
{
    DrawnPage map = BlankMap(4, 6, CELL_EDGE);
    cdcRemoveEdgeSide(map.View(), 45, 1, 1);
    EXPECT_EQ(PictureOf(map), "####\n.###\n..##\n...#\n....\n....\n");
    map = BlankMap(4, 6, CELL_EDGE);
    cdcRemoveEdgeSide(map.View(), -45, 3, 1);
    EXPECT_EQ(PictureOf(map), "####\n###.\n##..\n#...\n....\n....\n");
}

TEST(Masks, OneBitGrowsAndShrinksAndTheRimRepeatsItself)
{
    DrawnPage map = BlankMap(8, 4, 1).Fill(1, 0, 1, 1, 0x41), eroded = BlankMap(8, 4);
    // Source and target are the same map here, so the dilation must not feed on cells it has just
    // written: from column 1 a reach of 2 ends at column 3.
    ASSERT_EQ(cdcDilateMask(map.View(), map.View(), 0x40, 2), MSG_SUCCESS);
    EXPECT_EQ(PictureOf(map, 0x40), "####....\n####....\n####....\n........\n");
    ASSERT_EQ(cdcErodeMask(map.View(), eroded.View(), 0x40, 1), MSG_SUCCESS);
    // The block touching the top left corner loses its right column and bottom row only, because
    // cells beyond the rim count as copies of the rim. The other bits are carried over into the
    // blank target.
    EXPECT_EQ(eroded.pixels, BlankMap(8, 4, 1).Fill(0, 0, 3, 2, 0x41).pixels);
}

TEST(Masks, StayAsTheyAreWithoutMemory)
{
    const DrawnPage before = BlankMap(8, 4).Fill(3, 1, 1, 1, CELL_STRONG_EDGE);
    DrawnPage map = before;
    // With no block, and then with one, the call must fail, release what it got and leave the map
    // alone.
    for (const int nBlocks : {0, 1}) {
        const ScarceMemory memory(nBlocks);
        EXPECT_EQ(cdcGetDocBGRegionEdgesOnly(map.View()), MSG_LOWMEMORY);
        EXPECT_EQ(ScarceMemory::Live(), 0);
    }
    const ScarceMemory memory(0);
    EXPECT_EQ(cdcDilateMask(map.View(), map.View(), CELL_STRONG_EDGE, 1), MSG_LOWMEMORY);
    EXPECT_EQ(map.pixels, before.pixels);
}

TEST(Masks, RunsFromTheBorderGoColumnsFirst)
{
    // Column 0 has a run from the top border, and clearing it first cuts the run in row 1 off from
    // the left border, so columns 1 and 2 survive. Rows first would have taken them as well.
    DrawnPage map = BlankMap(8, 5).Fill(0, 0, 1, 2, 0x40).Fill(1, 1, 2, 1, 0x40).Fill(5, 3, 3, 1, 0x40);
    cdcRemoveImageBorder(map.View());
    EXPECT_EQ(PictureOf(map), "........\n.##.....\n........\n........\n........\n");
}

} // namespace
