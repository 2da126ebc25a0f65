/*
 * Tests the two steps that turn an edge map into an angle: cdcFindInitPositions boxes in the
 * document, and cdcGetSkewedAngle searches for the slope from that box. Maps are mostly drawn
 * directly, while one test detects the edges of a rotated sheet and goes through both steps. Where
 * an angle is read, the variable starts at 99, so a search that writes nothing can be told from
 * one that finds 0.
 */
#include "crop/edges/Maps.h"
#include "crop/engine/Common.h"

#include <gtest/gtest.h>

using namespace crop;

namespace
{

// The order is top, left, right, bottom, so index 1 is the left side. The position is filled even
// when the message is CDC_NOEDGE: an empty map gives a box just inside its rim.
std::vector<int> PositionIn(const DrawnPage &map, int nMessage = MSG_SUCCESS)
{
    DocPosition position;
    EXPECT_EQ(cdcFindInitPositions(map.View(), &position), nMessage);
    return {position.nTop, position.nLeft, position.nRight, position.nBottom};
}

TEST(InitialPosition, LiesRoundTheDocument)
{
    DrawnPage map = BlankMap(400, 900);
    EXPECT_EQ(PositionIn(map, CDC_NOEDGE), (std::vector{1, 1, 399, 899}));
    map.Fill(95, 120, 200, 600, CELL_OFF_BACKING);
    EXPECT_EQ(PositionIn(map), (std::vector{70, 80, 300, 730}));
    // Nine cells by three leave the left side at 80. One more row on the same spot makes the mark
    // count, and the side moves out to 1.
    map.Fill(20, 300, 9, 3, CELL_EDGE);
    EXPECT_EQ(PositionIn(map)[1], 80) << "a speck";
    map.Fill(20, 300, 9, 4, CELL_EDGE);
    EXPECT_EQ(PositionIn(map)[1], 1);
}

TEST(InitialPosition, ProbesANarrowDocumentCloselyAndWidensAShortOne)
{
    // The document covers columns 35 to 69 and rows 300 to 499. Left and right land inside it, at
    // 39 and 60, while top and bottom move 120 rows above and 80 below.
    EXPECT_EQ(PositionIn(BlankMap(400, 900).Fill(35, 300, 35, 200, CELL_EDGE)), (std::vector{180, 39, 60, 580}));
}

TEST(SkewAngle, IsFoundToATenthOfADegree)
{
    for (const double dClockwise : {0.0, 0.4, -1.0, 5.7, -12.3, 30.0, -44.0}) {
        SCOPED_TRACE(dClockwise);
        const DrawnPage sample =
            ScanOf(DrawnPage(500, 700).Print(40, 40, 400, 600), {.dAngle = dClockwise, .nMargin = 30});
        DrawnPage map = BlankMap(sample.Width(), sample.Height());
        cdcGetDocEdges(sample.View(), map.View(), {.nLumDiff = 18, .nLumVDiff = 18});
        SkewSearch search = {.nMinSupport = 100};
        ASSERT_EQ(cdcFindInitPositions(map.View(), &search.position), MSG_SUCCESS);
        double dAngle = 99;
        ASSERT_TRUE(cdcGetSkewedAngle(map.View(), search, &dAngle));
        // The angle found is the one that would turn the sheet back, hence the minus.
        EXPECT_NEAR(dAngle, -dClockwise, 0.11);
        EXPECT_EQ(dAngle, double(float(dAngle)));
    }
}

// A level line, and to its right a shorter edge that rises by one in ten.
double AngleWithLineIn(int nRow, bool bJunction)
{
    // The level line is 200 cells long and the slanted edge 160, so the line wins unless it is
    // left out. One in ten is 5.7 degrees.
    DrawnPage map = BlankMap(400, 400).Fill(0, nRow, 200, 1, CELL_EDGE);
    for (int x = 240; x < 400; ++x)
        map.Fill(x, 300 - x / 10, 1, 2, CELL_EDGE);
    double dAngle = 99;
    cdcGetSkewedAngle(map.View(), {.position = {1, 1, 399, 399}, .bHasJunction = bJunction, .nJunctionRow = nRow},
                      &dAngle);
    return dAngle;
}

TEST(SkewAngle, IsNotMisledByTheRimOfTheScanNorByTheSeam)
{
    // Row 7 still counts and gives 0. Row 6 is ignored as rim, and row 20 is ignored once it is
    // named as the junction.
    EXPECT_EQ(AngleWithLineIn(7, false), 0);
    EXPECT_NEAR(AngleWithLineIn(6, false), 5.7, 0.21);
    EXPECT_NEAR(AngleWithLineIn(20, true), 5.7, 0.21);
}

TEST(SkewAngle, NeedsEdgesOfTheKindAskedFor)
{
    const DrawnPage map = BlankMap(200, 200).Fill(20, 20, 160, 160, CELL_OFF_BACKING);
    double dAngle = 99;
    EXPECT_FALSE(cdcGetSkewedAngle(map.View(), {.byEdgeMask = CELL_ANY_EDGE, .position = {1, 1, 199, 199}}, &dAngle));
    EXPECT_EQ(dAngle, 99);
    EXPECT_TRUE(cdcGetSkewedAngle(map.View(), {.position = {1, 1, 199, 199}}, &dAngle));
}

} // namespace
