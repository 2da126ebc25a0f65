// Rows of fields, and the pieces that lines leave.
#include "lines/row/Row.h"
#include "LabelMap.h"
#include "lines/analysis/PieceTests.h"
#include "lines/object/Bands.h"
#include "lines/row/Ranges.h"

#include <gtest/gtest.h>

using namespace lines;

TEST(FormLineRanges, AreListedAndIntersected)
{
    using Bytes = std::vector<std::uint8_t>;
    // Both ends of a range belong to it, so {5, 5} is one bin long. The second argument bounds the
    // search, and ranges that reach beyond it leave no gap there.
    EXPECT_EQ(AsVector(FLRListGaps(Ranges{{1, 2}, {5, 5}}, {0, 7})), (Ranges{{0, 0}, {3, 4}, {6, 7}}));
    EXPECT_EQ(AsVector(FLRListGaps(Ranges{{0, 2}, {5, 8}}, {1, 7})), (Ranges{{3, 4}}));
    EXPECT_EQ(AsVector(FLRIntersectRanges(Ranges{{0, 10}, {20, 30}}, Ranges{{10, 25}})), (Ranges{{10, 10}, {20, 25}}));
    // The first argument is the position of the first byte and is added to each index.
    EXPECT_EQ(AsVector(FLRListZeroRuns(100, Bytes{0, 0, 3, 0, 1, 0})), (Ranges{{100, 101}, {103, 103}, {105, 105}}));
    EXPECT_EQ(AsVector(FLRListRunsOnLine(50, Bytes{1, 0, 0, 0, 1, 0, 0}, 2)), (Ranges{{51, 54}}));
}

TEST(FormLineRow, HasItsFreeStretchesMarkedOrGivenBack)
{
    for (const Axis axis : AXES) {
        LabelMap map(500, 500);
        const auto draw = [&](FLRRange along, FLRRange across) {
            // Turns the drawing by its axis, so both directions are tested on the same figures.
            const WTBox box = BoxOf(along, across, axis);
            map.Fill(box.iLeft, box.iTop, box.iRight - box.iLeft + 1, box.iBottom - box.iTop + 1);
        };
        draw({0, 499}, {0, 2});
        draw({0, 499}, {80, 82});
        // The strokes leave fields of 197, 47 and 244 pixels. Two lines of 3 rows make 6 pixels
        // for each column, and only the first and last field count.
        for (const int iStroke : {0, 200, 250, 497}) // the field from 203 to 249 is too short
            draw({iStroke, iStroke + 2}, {0, 82});
        FLRObject object = map.ObjectAt(0, 0);
        ASSERT_EQ(FLRFindRowLines(object, axis), 2);
        const std::vector<int> none(83);
        const std::optional row = FLRListSegmentsAndGaps(object, {object.Across(axis).shifts, none}, axis);
        EXPECT_FALSE(FLRCompareGapSections(*row));
        FLRMarkLineStretches(map.page, object, *row);
        // Stretches along the horizontal axis are marked as removed, those along the vertical one
        // go back to UNVISITED; iNumOfMarkedPixels counts them either way.
        EXPECT_EQ(map.Count(axis == HORIZONTAL ? REMOVED_LINE : UNVISITED), 6 * (197 + 244));
        EXPECT_EQ(object.iNumOfMarkedPixels, 6 * (197 + 244));
    }
}

TEST(FormLineRow, CountsAStretchWithItsCloseNeighbours)
{
    const LabelMap map(1, 1, {.byRemoveMode = REMOVE_HORIZONTAL_LINES}); // 8 mm are 94 pixels, 3.2 mm 38
    // The stretch has 90 pixels, short of 94. A neighbour 38 away does not help, but one 37 away
    // adds its 4 and reaches the limit.
    EXPECT_EQ(FLRLineMarkValue(map.page, {0, 89}, Ranges{{0, 89}, {128, 130}}, 0, HORIZONTAL), KEPT_INK);
    EXPECT_EQ(FLRLineMarkValue(map.page, {0, 89}, Ranges{{0, 89}, {127, 130}}, 0, HORIZONTAL), REMOVED_LINE);
    // Long enough for a line by itself, but only horizontal ones are to go, so it is kept as a
    // line and not as ink.
    EXPECT_EQ(FLRLineMarkValue(map.page, {0, 93}, {}, 90000, VERTICAL), KEPT_LINE);
}

TEST(FormLinePieces, LookAtTheMarksAndTheInkRoundThem)
{
    LabelMap map(60, 60);
    const WTImage &image = map.page.map;
    const WTBox speck = {30, 32, 30, 32}, widened = {29, 33, 29, 33};
    map.Fill(30, 30, 3, 3, 2);
    EXPECT_EQ(FLRDominantNeighbourMark(image, speck, 2), KEPT_INK);
    map.Fill(0, 30, 30, 3, REMOVED_LINE).Fill(33, 30, 20, 3, KEPT_LINE);
    // Three removed and three kept pixels touch the speck, and the tie goes to the removed ones.
    EXPECT_EQ(FLRDominantNeighbourMark(image, speck, 2), REMOVED_LINE);
    EXPECT_FALSE(FLRTestLineOnBothSides(image, widened, HORIZONTAL));
    // The pixel below makes it four kept against three removed, as the one at the corner touches
    // only diagonally. Both lie on the widened box, one in its bottom and one in its top row, so
    // there is now line on both sides. The ink is 24 away in x and in y.
    map.Fill(30, 33, 1, 1, KEPT_LINE).Fill(33, 29, 1, 1, REMOVED_LINE).Fill(55, 7, 1, 1, KEPT_INK);
    EXPECT_EQ(FLRDominantNeighbourMark(image, speck, 2), KEPT_LINE);
    EXPECT_TRUE(FLRTestLineOnBothSides(image, widened, HORIZONTAL));
    EXPECT_TRUE(FLRTestInkNearby(image, {31, 31}, 24));
    EXPECT_FALSE(FLRTestInkNearby(image, {31, 31}, 23));

    // A mark in a notch has three neighbours and counts once; the one at the corner has none.
    map.Fill(31, 30, 1, 1, REMOVED_LINE);
    List<WTPoint> marks;
    FLRListTouchingMarks(image, std::vector<WTRun>{{30, 30, 30}, {30, 32, 32}, {31, 30, 32}, {32, 30, 32}}, 2, widened,
                         marks);
    // Three at the left, three at the right, one below and one in the notch.
    EXPECT_EQ(marks.Count(), 8);

    // The best two adjacent bins hold 19 of 20 here, but only 18 of 20 in the next case.
    EXPECT_TRUE(FLRTestProfileWindow(std::vector{1, 0, 9, 10, 0}, 2));
    EXPECT_FALSE(FLRTestProfileWindow(std::vector{2, 0, 9, 9, 0}, 2));
}
