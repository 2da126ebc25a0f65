// Thresholds, profiles, directions and candidate lines of an object.
#include "image/wt/WTMeasure.h"
#include "LabelMap.h"
#include "lines/object/Bands.h"
#include "lines/object/Direction.h"

#include <gtest/gtest.h>
#include <random>

using namespace lines;

TEST(FormLineParams, AreRoundedEachInItsWay)
{
    // The rounding differs on purpose of the test: 2 mm are 15.7 pixels and give 16, but 3 mm are
    // 23.6 and give 23. Making it uniform would shift thresholds.
    const FLRParams params(200);
    EXPECT_EQ(
        (std::vector{params.iMinObjectWidth, params.iThicknessTolerance, params.iMinGapLength,
                     params.iThinLineThickness, params.iMaxLineThickness, params.iTwoMillimetres,
                     params.iMinCandidateLength, params.iMinLineLength, params.iEightMillimetres, params.iGapLength,
                     params.iThreeMillimetres, params.iMaxShortLineLength, params.iMaxShortLineThickness}),
        (std::vector{110, 11, 15, 8, 12, 16, 31, 62, 63, 25, 23, 393, 28}));
    // 600 * 200 / 300 is 400, and 299 / 300 is cut down to 0.
    EXPECT_EQ(FLRRequest({200, 3, 600}).iLinePixelLength, 400);
    EXPECT_EQ(FLRRequest({299, 3, 1}).iLinePixelLength, 0);
    // The length is projected on the nearer axis, so 45 degrees give 70.7, rounded to 71. At 1 and
    // at 179 degrees it is 99.98 both times, yet the results are 100 and 99.
    for (const auto &[iAngle, iLength] : {std::pair(1000, 100), {90000, 100}, {45000, 71}, {179000, 99}, {-1000, 99}})
        EXPECT_EQ(FLRProjectLength(100, iAngle), iLength) << iAngle;
}

TEST(FormLineObject, HasTheSameProfilesFromItsRunsAsFromItsBox)
{
    LabelMap map(150, 90);
    std::mt19937 random(1);
    // This line ties together the random blocks that touch it. Blocks apart from it stay out of
    // the object even inside its box, so the measurement from the box must count by label.
    map.Fill(5, 40, 140, 1);
    for (int i = 0; i < 500; ++i) {
        const int x = random() % 130, y = random() % 85;
        map.Fill(x, y, 1 + i % 19, 1 + i % 3);
    }
    FLRObject object = map.ObjectAt(5, 40);
    WTArray aProfiles[2] = {POOL_ARRAY, POOL_ARRAY}, aShifts[2] = {POOL_ARRAY, POOL_ARRAY};
    for (const int iAngle : {0, 700, -2500, 30000, 45000, 88000, 90000, 93000, 135000}) {
        // Measures the same object anew for each angle; the runs found once are enough.
        FLRMeasureObject(object, iAngle);
        WTMeasureObjectAtAngle(&map.page.map, &object, iAngle, OBJECT, aProfiles, aShifts, aProfiles + 1, aShifts + 1,
                               WT_STEEPPROFILE | WT_FLATPROFILE);
        for (const Axis axis : AXES) {
            FLRProjection &projection = object.Along(axis);
            const int *const pBins = aProfiles[axis].Data<int>();
            EXPECT_EQ(AsVector(projection.profile), std::vector(pBins, pBins + aProfiles[axis].iDataNumber)) << iAngle;
            EXPECT_LE(FLRFilterProfile(projection), projection.iMax);
        }
    }
}

TEST(FormLineObject, ExtendsOverSingleEmptyBins)
{
    // Bins 1 to 3 count as one extent of 3, because a single empty bin is bridged while two in a
    // row end it.
    EXPECT_EQ(FLRLineThickness(std::vector{0, 3, 0, 2, 0, 0, 5}, 0), 3);
    // Four bins at 45 degrees to the axes are 4 * 1.414 = 5.66, rounded to 6.
    EXPECT_EQ(FLRLineThickness(std::vector{1, 1, 1, 1, 0}, 135000), 6);
    EXPECT_EQ(FLRLineThickness(std::vector{0, 0}, 0), 0);
}

TEST(FormLineObject, KnowsWhereItsShearedBoxLeavesThePage)
{
    LabelMap map(300, 60);
    FLRObject object = map.Fill(40, 2, 200, 4).ObjectAt(40, 2);
    EXPECT_EQ(FLRMarkBorderContact(map.page.map, object), 1 + 4 + 16 + 64);
    // Over 200 pixels, 2 degrees shear the box by 7 rows, more than the 2 rows free above the bar,
    // so the lowest term turns from 1 to 2.
    FLRMeasureObject(object, 2000);
    EXPECT_EQ(FLRMarkBorderContact(map.page.map, object), 2 + 4 + 16 + 64);
}

TEST(FormLineDirection, LeavesOutTheQuarterThatAStrokeSpoils)
{
    std::vector<WTPoint> points;
    // Points 4 to 7, the second quarter, lie 3 above the rest. Had they any weight, the angle
    // would not be exactly 0.
    for (int i = 0; i < 16; ++i)
        points.push_back({10 * i, i / 4 == 1 ? 17 : 20});
    EXPECT_EQ(FLRFitEdgeAngle(points, WT_FITY)->dAngle, 0);
    EXPECT_NEAR(FLRFitEdgeAngle(std::vector<WTPoint>{{0, 0}, {10, 5}, {20, 10}}, WT_FITY)->dAngle, 26.565, 0.001);
    // Points with the same x have no finite slope and must give 90 instead of a division by zero.
    // A single point gives no angle.
    EXPECT_EQ(FLRFitEdgeAngle(std::vector<WTPoint>{{3, 0}, {3, 5}}, WT_FITY)->dAngle, 90);
    EXPECT_FALSE(FLRFitEdgeAngle(std::span(points).first(1), WT_FITY));
}

TEST(FormLineDirection, HasOneEstimateForEachWindowOfEachSide)
{
    // A side of 901 has three windows, so two long sides give 6 and four give 12. At 48 each short
    // side adds one, which makes 8, while 47 is still too short.
    const struct {
        int nWidth, nHeight, nEstimates;
    } CASES[] = {{47, 47, 0}, {600, 5, 2}, {600, 1, 0}, {900, 5, 4}, {901, 1, 6}, {901, 48, 8}, {901, 901, 12}};
    for (const auto &c : CASES) {
        LabelMap map(c.nWidth, c.nHeight);
        const FLRObject object = map.Fill(0, 0, c.nWidth, c.nHeight).ObjectAt(0, 0);
        EXPECT_EQ(FLRFitObjectLine(map.page, object).nCount, c.nEstimates) << c.nWidth << " x " << c.nHeight;
    }
}

TEST(FormLineDirection, IsRankedByVotesThenByCloseness)
{
    const auto ranked = [](AngleEstimates estimates) {
        FLRObject object;
        FLRRankAngles(estimates, object);
        return std::vector(object.iAngle, object.iAngle + object.iNumOfAngles);
    };
    // 1.5 was estimated twice and goes before 3.0. With one vote each, 95 comes first as it is 5
    // degrees from an axis, against 10 and 20.
    EXPECT_EQ(ranked({{3.0, 1.5, 1.5}, 3}), (std::vector{1500, 3000}));
    EXPECT_EQ(ranked({{10, 20, 95}, 3}), (std::vector{95000, 10000, 20000}));
    EXPECT_EQ(ranked({{2, -1}, 2}), (std::vector{2000, -999}));
    // Without estimates there is still one angle, 0, so a loop over the angles runs at least once.
    EXPECT_EQ(ranked({{}, 0}), std::vector{0});
}

TEST(FormLineDirection, TellsAStraightBarByItsEdges)
{
    for (const int nThickness : {1, 10, 18, 19}) {
        LabelMap map(400, 30);
        const FLRObject object = map.Fill(0, 5, 400, nThickness).ObjectAt(0, 5);
        // 18 is the greatest thickness that passes at this resolution, and a bar of one pixel
        // fails as well.
        EXPECT_EQ(FLRTestStraightEdges(map.page, object, HORIZONTAL), nThickness == 10 || nThickness == 18);
    }
}

TEST(FormLineBands, TakeInTheNeighboursOfHighBins)
{
    const auto bitmapOf = [](std::vector<int> profile) {
        List<std::uint8_t> bitmap;
        FLRMarkProfileBins(profile, bitmap, 5);
        return std::vector<int>(bitmap.begin(), bitmap.end());
    };
    // A bin must exceed the threshold: the 5 is not marked, and it is no neighbour of either 9.
    EXPECT_EQ(bitmapOf({9, 0, 5, 0, 9}), (std::vector{1, 1, 0, 1, 1}));
    EXPECT_EQ(bitmapOf({6, 0, 0}), (std::vector{1, 1, 1}));

    FLRObject object;
    FLRProjection &across = object.Across(HORIZONTAL);
    object.Along(HORIZONTAL).iExtent = 10;
    ASSERT_TRUE(across.profile.Append(std::vector{0, 0, 0, 9, 0, 0, 0, 0, 8, 0, 0, 0, 10}));
    FLRMarkProfileBins(across.profile, across.bitmap, 5);
    FLRCountSegments(object, HORIZONTAL);
    EXPECT_EQ(AsVector(across.bands), (Ranges{{2, 4}, {7, 9}, {11, 12}}));
    // The peaks are 9, 8 and 10 against an extent of 10, and only one counts as full.
    EXPECT_EQ(across.iNumOfFullCandidateLines, 1);

    // With the last band cleared, bins 10 to 12 become a gap of 3 at the end, while 5 and 6
    // between the bands make the smallest gap of 2. The bands must be counted again first, since
    // the gaps are measured from them.
    FLRClearCandidateBitmap(across.bitmap, {11, 12});
    FLRCountSegments(object, HORIZONTAL);
    FLRMeasureCandidateGaps(across);
    EXPECT_EQ(std::pair(across.iMinGap, across.iMaxGap), std::pair(2, 3));
    const FLRRunGapStats stats = FLRRunGapStatistics(Ranges{{0, 2}, {4, 4}}, 5);
    EXPECT_EQ(stats.runs, (FLRRunStats{1, 2, 3}));
    EXPECT_EQ(stats.gaps, (FLRRunStats{0, 1, 1}));
}

TEST(FormLineBands, AreDenseWhenFullLinesStandClose)
{
    for (const int iPitch : {30, 45}) { // 3 mm are 35 pixels
        LabelMap map(400, 200);
        // The block at the left joins the three lines into one object. They are 8 thick, so a
        // pitch of 30 leaves 22 pixels between them and one of 45 leaves 37.
        map.Fill(0, 0, 8, 2 * iPitch + 20);
        for (int i = 0; i < 3; ++i)
            map.Fill(0, 5 + i * iPitch, 400, 8);
        FLRObject object = map.ObjectAt(0, 0);
        ASSERT_EQ(FLRFindRowLines(object, HORIZONTAL), 3);
        EXPECT_EQ(FLRIsDenseParallelLines(object, FLRParams(iPitch == 30 ? 300 : 290)), iPitch == 30);
    }
}
