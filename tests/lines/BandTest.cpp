// One candidate line, from its cross runs to its marks.
#include "LabelMap.h"
#include "lines/band/EndProbe.h"
#include "lines/band/LineWork.h"

#include <gtest/gtest.h>
#include <map>

using namespace lines;

TEST(FormLineCrossRuns, ReachBeyondTheBandButNotBeyondThePage)
{
    // Column 1 has two runs with a gap of two rows, column 2 a run that starts three rows above
    // the band, and columns 3 and 4 a pixel outside it.
    LabelMap map(5, 200);
    map.Fill(0, 0, 1, 200).Fill(1, 100, 1, 3).Fill(1, 105, 1, 4).Fill(2, 97, 1, 5).Fill(3, 97, 2, 1);
    const FLRObject object = map.ObjectAt(0, 0);
    FLRLineWork work;
    FLRScanCandidateLine(map.page.map, object, work, {100, 110}, HORIZONTAL);
    // Both ends are included. Column 1 gives 100 to 106, since its 3 + 4 pixels count and the gap
    // does not. The full column starts 80 rows above the band and is cut to 79 pixels. An empty
    // column is -1 to -2, which has length 0.
    EXPECT_EQ(AsVector(work.crossRuns), (Ranges{{20, 98}, {100, 106}, {97, 101}, {-1, -2}, {-1, -2}}));
    EXPECT_EQ(work.wCrossRunHist[0], 2);
    // The band goes on past the last row, 199, without reading there.
    FLRScanCandidateLine(map.page.map, object, work, {190, 230}, HORIZONTAL);
    EXPECT_EQ(work.crossRuns[0], (FLRRange{110, 188}));
}

TEST(FormLineCrossRuns, GiveOneOrTwoThicknesses)
{
    // Lengths 3 to 5 join over the weak 4, while 2 and 8 stay apart, with the more frequent one
    // first. A length of 40 is no line however often it occurs, and 70,000 is more than 16 bits
    // hold. Without any runs the range is 1 to 1.
    const struct {
        std::map<int, int> counts;
        FLRRange rangeA, rangeB;
    } CASES[] = {
        {{{3, 50}, {4, 30}, {40, 500}}, {3, 4}, NO_RANGE},
        {{{2, 40}, {3, 10}, {8, 30}, {9, 5}}, {2, 3}, {8, 9}},
        {{{2, 30}, {8, 70000}}, {8, 8}, {2, 2}},
        {{{3, 40}, {4, 5}, {5, 30}}, {3, 5}, NO_RANGE},
        {{}, {1, 1}, NO_RANGE},
    };
    for (const auto &c : CASES) {
        FLRLineWork work;
        for (const auto &[iLength, nCount] : c.counts)
            work.wCrossRunHist[iLength] = nCount;
        ASSERT_TRUE(FLRThicknessRanges(work, FLRParams(300)));
        EXPECT_EQ(work.rangeA, c.rangeA);
        EXPECT_EQ(work.rangeB, c.rangeB);
        EXPECT_FALSE(FLRThicknessRanges(work, FLRParams(38)));
    }
}

TEST(FormLineSegments, AreMeasuredWithoutTheirEnds)
{
    Ranges runs;
    // Each run starts one pixel higher than the last, which makes the slope of -45 degrees. With
    // both ends included, the two runs at either end are 21 thick, then 15 runs are 3 and 5 are 4.
    for (int i = 0; i < 24; ++i)
        runs.push_back({100 - i, 100 - i + (i < 2 || i > 21 ? 20 : i < 17 ? 2 : 3)});
    FLRLineSegment segment = {};
    FLRFitSegmentEdges(runs, segment);
    FLRMeasureSegmentThickness(runs, segment);
    // Angles are in thousandths of a degree. Without the thick ends, 20 runs remain: their
    // thickest quarter is the five of 4, and the mean of 65 / 20 = 3.25 becomes 3.
    EXPECT_NEAR(segment.iLowerEdgeAngle, -45000, 1);
    EXPECT_EQ((std::vector{segment.iThinQuarterMean, segment.iThickQuarterMean, segment.iMeanThickness}),
              (std::vector{3, 4, 3}));
    EXPECT_TRUE(FLRTestSegmentStraight(runs, FLRParams(300)));
    EXPECT_FALSE(FLRTestSegmentStraight(std::span(runs).first(22), FLRParams(300)));
    EXPECT_TRUE(FLRTestThicknessUniform(runs, 0));
    EXPECT_FALSE(FLRTestThicknessUniform(std::span(runs).first(9), 0));
    FLRFitSegmentEdges(std::span(runs).first(7), segment);
    // Too few runs replace the angle measured before with NO_ANGLE.
    EXPECT_EQ(segment.iUpperEdgeAngle, NO_ANGLE);
}

TEST(FormLineSegments, AreJudgedFromTheLongestOn)
{
    const auto orderOf = [](std::vector<int> lengths) {
        FLRLineWork work;
        for (const int iLength : lengths)
            EXPECT_TRUE(work.segments.Add({{1, iLength}, RunClass::MAIN}));
        FLRBuildSegmentLists(work);
        FLRSortSegmentsByLength(work);
        return AsVector(work.lineClassList);
    };
    // Of equal lengths the later segment comes first here, but four equal ones give 3, 2, 0, 1.
    // The order of ties is thus part of what is pinned, and a stable sort would change it.
    EXPECT_EQ(orderOf({5, 9, 9, 7}), (std::vector{2, 1, 3, 0}));
    EXPECT_EQ(orderOf({5, 5, 5, 5}), (std::vector{3, 2, 0, 1}));
}

// A line of 400 by 3 pixels, of which a stroke hides some from position 150 on.
TEST(FormLineMarking, FollowsALineAcrossNarrowStrokes)
{
    // A requested length of -1 sets no limit. Otherwise shorter lines are marked as kept: across
    // 10 hidden pixels the line is judged as one and fails at 401, while 50 split it into 150,
    // kept, and 200, removed. Growth from the left past 240 hidden pixels leaves the last 10
    // unmarked.
    const struct {
        int nHidden, nRequested;
        PassKind pass;
        int nRemoved, nKept; // positions
    } CASES[] = {
        {10, -1, PassKind::GROWTH, 390, 0},    {10, 390, PassKind::GROWTH, 390, 0}, {10, 401, PassKind::GROWTH, 0, 390},
        {50, 180, PassKind::GROWTH, 200, 150}, {240, -1, PassKind::GROWTH, 150, 0}, {240, -1, PassKind::COVERAGE, 0, 0},
        {100, -1, PassKind::COVERAGE, 300, 0}, {10, -1, PassKind::STROKES, 0, 0},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(&c - CASES);
        LabelMap map(400, 50, {.sLinePixelLengthIn300dpi = std::int16_t(c.nRequested)});
        FLRObject object = map.Fill(0, 20, 400, 3).Fill(150, 0, c.nHidden, 50).ObjectAt(0, 20);
        FLRLineWork work;
        work.wPassKind = c.pass;
        FLRMarkListedCandidateLines(map.page, object, work, Ranges{{19, 23}}, HORIZONTAL);
        // Three rows for each position; the positions under the stroke are not marked.
        EXPECT_EQ(map.Count(REMOVED_LINE), 3 * c.nRemoved);
        EXPECT_EQ(map.Count(KEPT_LINE), 3 * c.nKept);
        EXPECT_EQ(object.iNumOfMarkedPixels, 3 * (c.nRemoved + c.nKept));
    }
}

TEST(FormLineMarking, TakesAShortStrokeOnlyBetweenTwoCrossingLines)
{
    for (const int nLowerLine : {46, 47}) { // 4 mm are 47 pixels
        LabelMap map(200, 100);
        // The stroke fills rows 13 to 69, exactly between the two lines. One is marked as removed
        // and the other as kept, and both count as crossing lines.
        map.Fill(0, 10, 200, 3, REMOVED_LINE).Fill(90, 70, nLowerLine, 3, KEPT_LINE).Fill(100, 13, 3, 57);
        FLRObject object = map.ObjectAt(100, 13, 90000);
        int iProbeAngle = 0;
        EXPECT_EQ(FLRTestEndProbe(map.page, 3, {HORIZONTAL, 0, 101, 69}), nLowerLine == 47);
        FLRLineWork work;
        work.wPassKind = PassKind::STROKES;
        EXPECT_EQ(FLRTestObjectEnds(map.page, object, VERTICAL, iProbeAngle), nLowerLine == 47);
        // The band counts from the object's left edge: 0 to 2 are columns 100 to 102 of the page.
        FLRMarkListedCandidateLines(map.page, object, work, Ranges{{0, 2}}, VERTICAL);
        EXPECT_EQ(object.IsAllMarked(), nLowerLine == 47);
    }
}
