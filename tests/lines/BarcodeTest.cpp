/*
 * Checks how lines that were taken off a page as short lines are recognised as the bars of a
 * barcode and given back. Entries that match are joined into groups, and a group becomes a record
 * with a strip laid across its bars. Ranges are then found for the records before the pixels are
 * restored from REMOVED_LINE to KEPT_INK. The last test runs these steps in that order on a small
 * page, while the earlier ones give a single step hand-made entries or profiles.
 */
#include "LabelMap.h"
#include "lines/analysis/Analysis.h"

#include <gtest/gtest.h>

using namespace lines;

namespace
{
// Bars of 5 bins, 5 apart.
void AddBars(std::vector<int> &profile, int nBars)
{
    for (int i = 0; i < 10 * nBars; ++i)
        profile.push_back(i % 10 < 5 ? 100 : -20);
}

FLRLineEntry LyingBar(int x, int y, int iAngle = 0)
{
    return {{x, x + 200, y, y}, iAngle, 1, {x, y}, 1};
}
} // namespace

TEST(FormLineBarcodes, MatchBarsThatCoverMostOfEachOther)
{
    const FLRLineEntry upright = {{0, 0, 0, 99}, 90000, 1, {}, 1};
    const auto matches = [&](int yStart, int yEnd) {
        return FLRLinesMatch(upright, {{20, 20, yStart, yEnd}, 90000, 1, {20, yStart}, 1});
    };
    // The upright bar is 100 pixels long. A shift by 10 leaves 90 in common and passes, a shift by
    // 25 leaves 75 and fails, and 99 in common with a bar of 129 fails too.
    EXPECT_TRUE(matches(0, 99));
    EXPECT_TRUE(matches(10, 109));
    EXPECT_FALSE(matches(25, 124));
    EXPECT_FALSE(matches(1, 129));
    EXPECT_TRUE(matches(-3, 102));
    EXPECT_FALSE(matches(-4, 103)); // longer at both ends
    // On a skewed page they are compared along the bars.
    EXPECT_TRUE(FLRLinesMatch(LyingBar(0, 0, 10000), LyingBar(-35, 199, 10000)));
    // At 10 degrees, 199 rows down shift the opposite point by 199 * tan 10° = 35 pixels. An x of
    // -35 makes up for that, whereas +35 puts the bars about 69 apart along their length.
    EXPECT_FALSE(FLRLinesMatch(LyingBar(0, 0, 10000), LyingBar(35, 199, 10000)));
}

TEST(FormLineBarcodes, GroupBarsThatMatchThroughOthers)
{
    // The first four make two pairs, which the fifth joins.
    std::vector entries = {LyingBar(0, 0),   LyingBar(120, 10), LyingBar(30, 20),  LyingBar(90, 30),
                           LyingBar(60, 40), LyingBar(500, 0),  LyingBar(900, 10), LyingBar(910, 0)};
    // Neighbours 30 apart share 171 of 201 pixels and match, so 0-30 and 90-120 are pairs until 60
    // links them. The bar at 500 has no partner and takes no place in the groups.
    EXPECT_EQ(AsVector(FLRBarcodeLinesMatching(entries).groups), (Ranges{{0, 4}, {5, 6}}));
    // The added entries are copies that would match each other, so the empty result comes from
    // their number alone.
    entries.resize(2501, entries[0]);
    EXPECT_TRUE(FLRBarcodeLinesMatching(entries).groups.IsEmpty());
}

TEST(FormLineBarcodes, HaveAStripAcrossTheMedianOfTheirBars)
{
    const LabelMap map(1000, 400);
    FLRBlockListChain chain;
    ASSERT_TRUE(chain.entries.Append(
        std::vector{LyingBar(5, 100), LyingBar(5, 0, 170000), LyingBar(5, 0, 10000), LyingBar(5, 0, 20000)}));
    // The second group is empty, its end lying before its start, and yields no record.
    ASSERT_TRUE(chain.groups.Append(Ranges{{0, 0}, {1, 0}, {1, 3}}));
    const FLRLineRecordList records = FLRBuildLineRecords(map.page.map, chain);
    ASSERT_EQ(records.Count(), 2);
    EXPECT_EQ(RangeOf(records[0], HORIZONTAL), (FLRRange{5, 205}));
    EXPECT_EQ(RangeOf(records[0], VERTICAL), (FLRRange{0, 288}));
    // The median is taken of the angles as plain numbers: 10000, 20000 and 170000 give 20000, and
    // the strip stands across it at 20000 + 90000.
    EXPECT_EQ(records[1].iAngle, 110000);
}

TEST(FormLineBarcodes, NeedTwentyBars)
{
    std::vector<int> profile(7, 0);
    EXPECT_FALSE(FLRFindBarRuns(profile, {1, 17}, 17));
    AddBars(profile, 19);
    profile.insert(profile.end(), 12, 0);
    // The five low bins that end the last bar and the 12 zeros make 17, which parts the bars into
    // 19 and 19, neither enough.
    AddBars(profile, 19);
    EXPECT_FALSE(FLRFindBarRuns(profile, {1, 17}, 17));
    AddBars(profile, 1);
    EXPECT_EQ(FLRFindBarRuns(profile, {1, 17}, 17), (FLRRange{209, 403}));
    profile.insert(profile.end(), 30, 100);
    profile.push_back(0);
    AddBars(profile, 20);
    // The wide run splits the bars again, but the result spans both sets, from 209 to the end of
    // the last bar at 440 + 190 + 4.
    EXPECT_EQ(FLRFindBarRuns(profile, {1, 17}, 17), (FLRRange{209, 634}));
}

TEST(FormLineBarcodes, GetTheirBarsBackAndRuledLinesDoNot)
{
    LabelMap map(800, 700);
    for (int i = 0; i < 30; ++i)
        map.Fill(100 + i, 100 + 12 * i, 200, 3 + i % 3);
    const long nBarPixels = map.Count(UNVISITED);
    map.Fill(20, 600, 700, 3).Fill(500, 200, 200, 3);

    FLRBlockList shortLines;
    FLRAnalyseObjects(map.page, shortLines);
    // These are the 30 bars and the line of 200 pixels; the line of 700 is too long to be listed.
    ASSERT_EQ(shortLines.Count(), 31);
    ASSERT_EQ(map.Count(REMOVED_LINE), nBarPixels + 2700);
    const FLRBlockListChain chain = FLRBarcodeLinesMatching(shortLines);
    FLRLineRecordList records = FLRBuildLineRecords(map.page.map, chain);
    FLRFindBarcodeRanges(map.page.map, records);
    FLRRestoreBarcodeLines(map.page.map, records);
    EXPECT_EQ(map.Count(KEPT_INK), nBarPixels);
    EXPECT_EQ(map.Count(REMOVED_LINE), 2700);
}
