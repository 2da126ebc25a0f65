// The steps within the strip, with bars for characters.
#include "mrz/lines/MRDAlign.h"
#include "mrz/lines/MRDRefine.h"
#include "mrz/lines/MRDSegments.h"
#include "mrz/lines/MRDTemplates.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

using namespace mrz;

namespace
{
constexpr int WIDTH = 300;
constexpr Bands TWO_BANDS = {2, {{50, 70}, {100, 120}}};

struct Drawn {
    // strips and work have the same width, and the labels cover the same rows.
    Strips strips = MakeStrips(WIDTH);
    StripWork work{WIDTH};
    PageBuffer labels = MakePage(WIDTH, STRIP_ROWS);

    explicit Drawn(const std::vector<MRDCharBox> &bars)
    {
        // Ink is the high value on a ground of 0, and both strips get the same picture.
        DrawnPage ink(WIDTH, STRIP_ROWS, Format::GRAY, 0);
        for (const MRDCharBox &bar : bars)
            ink.Fill(bar.nLeft, bar.nTop, bar.Width(), bar.Height(), INK);
        CopyPixels(ink.View(), strips.bw);
        CopyPixels(ink.View(), strips.gray);
        // Reads the ink, so it must follow the copy into strips.bw.
        LabelGaps(strips.bw, TWO_BANDS, labels);
    }
};

// The first columns of the runs of a value.
std::vector<int> Starts(const ConstPage &page, int y, std::uint8_t byValue)
{
    // A run that begins in column 0 is not reported, since a start is seen by its left neighbour.
    std::vector<int> starts;
    for (int x = 1; x < page.nWidth; ++x)
        if (page.Row(y)[x] == byValue && page.Row(y)[x - 1] != byValue)
            starts.push_back(x);
    return starts;
}

Profile ProfileOf(std::initializer_list<Band> bands)
{
    Profile profile = {};
    for (const Band &band : bands)
        std::fill_n(&profile[band.nTop], band.Height(), 220);
    return profile;
}
} // namespace

TEST(MRDLines, SmearingClosesNarrowGapsBetweenInk)
{
    // Boxes include their last column and row. The gap of nine columns from 10 to 18 is closed,
    // the one of ten from 21 to 30 stays open.
    const Drawn drawn({{5, 9, 9, 9}, {19, 9, 20, 9}, {31, 9, 295, 9}});
    const Profile profile = SmearedProfile(drawn.strips.bw, drawn.work.spare.bw, 5);
    EXPECT_EQ(Starts(drawn.work.spare.bw, 9, INK), (std::vector{5, 31}));
    EXPECT_EQ(Starts(drawn.work.spare.bw, 9, 0), (std::vector{21, 296}));
    // Smearing goes along the rows and leaves the row above the bars empty.
    EXPECT_EQ(profile[8], 0);
}

TEST(MRDLines, TheBandsAreThePeaksThatFitTheCharactersBest)
{
    BandChoices found;
    // Refers into found, so the result of each later call shows through it.
    const Bands &best = found.Best();
    EXPECT_EQ(FindBands(ProfileOf({{50, 67}}), WIDTH, 20, 2, found), ERR_NOTSUPPORT);
    // The first peak is far too thin for characters 20 rows high and must be passed over.
    const Profile four = ProfileOf({{20, 24}, {60, 77}, {95, 112}, {130, 145}});
    ASSERT_EQ(FindBands(four, WIDTH, 20, 2, found), 0);
    // A band reaches one row beyond its peak on both sides: 60 to 77 becomes 59 to 78.
    EXPECT_TRUE(best.nCount == 2 && best.lines[0] == (Band{59, 78}) && best.lines[1] == (Band{94, 113}));
    ASSERT_EQ(FindBands(four, WIDTH, 20, 3, found), 0);
    EXPECT_TRUE(best.nCount == 3 && best.lines[2] == (Band{129, 146}));
    // When no peaks fit, the call still returns 0, so nCount has to be looked at as well.
    for (const auto &[nWidth, nHeight, nLines] : {std::array{440, 20, 2}, {315, 20, 3}, {WIDTH, 10, 2}}) {
        EXPECT_EQ(FindBands(four, nWidth, nHeight, nLines, found), 0);
        EXPECT_EQ(best.nCount, 0);
    }
}

TEST(MRDLines, MergedCharactersAreCutWhereTheOtherLineHasItsGaps)
{
    // The first upper bar spans three lower ones. The second stands above a gap of two columns,
    // 114 and 115.
    Drawn drawn({{20, 50, 73, 70},
                 {20, 100, 33, 120},
                 {40, 100, 53, 120},
                 {60, 100, 73, 120},
                 {100, 50, 133, 70},
                 {100, 100, 113, 120},
                 {116, 100, 140, 120}});
    List<Segment> lines[2];
    ASSERT_TRUE(FindSegments(drawn.strips.bw, TWO_BANDS, lines));
    CutMergedCharacters(lines, drawn.labels);
    // 36 and 56 are cuts amid the lower gaps 34 to 39 and 54 to 59. 74 and 134 are the ends of the
    // upper bars, and the second bar stays whole.
    EXPECT_EQ(Starts(drawn.labels, 60, GAP), (std::vector{36, 56, 74, 134}));
}

TEST(MRDLines, TwoLinesAreSetUprightAndEvenlyApart)
{
    std::vector<MRDCharBox> bars;
    // The lower line leans 4 columns to the right, and the third pair stands 2 columns off the
    // even pitch of 20.
    for (const int x : {30, 50, 72, 90, 110, 130})
        bars.insert(bars.end(), {{x, 50, x + 10, 70}, {x + 4, 100, x + 14, 120}});
    Drawn drawn(bars);
    ASSERT_EQ(MRDAlignTwoLines(drawn.labels, drawn.strips, drawn.work.spare, TWO_BANDS), 0);
    for (const int y : {60, 110})
        for (int i = 0; i < 6; ++i) {
            // The first bars have their centres at 35 and 39, so both lines should meet at 37.
            const int xCenter = 37 + 20 * i;
            // A bar reaches 5 columns to either side of its centre. Testing 4 for ink and, below,
            // 8 for the gap leaves room for rounding.
            EXPECT_TRUE(drawn.strips.bw.Row(y)[xCenter - 4] && drawn.strips.bw.Row(y)[xCenter + 4]) << y << " " << i;
            EXPECT_TRUE(drawn.labels.Row(y)[xCenter - 8] && drawn.labels.Row(y)[xCenter + 8]) << y << " " << i;
        }
}

TEST(MRDLines, BoxesShrinkToWholeCharactersOnAStraightLine)
{
    std::vector<MRDCharBox> bars;
    ZoneLayout layout = {2, 10, {}};
    for (int i = 0; i < 20; ++i) {
        // The fourth character of the upper line hangs two rows low and the fifth two rows high.
        const int x = 40 + i % 10 * 20, y = i < 10 ? 50 : 100, nSag = i == 3 ? 2 : i == 4 ? -2 : 0;
        layout.boxes[i / 10][i % 10] = {x, y - 2, x + 20, y + 22};
        // Bar 17 is about half as high as the others and so passes for a filler.
        bars.push_back(i == 17 ? MRDCharBox{x + 3, y + 5, x + 16, y + 15}
                               : MRDCharBox{x + 5, y + nSag, x + 17, y + 20 + nSag});
    }
    Drawn drawn(bars);
    RefineBoxes(drawn.strips, drawn.work, {10, 21}, layout);
    EXPECT_EQ(layout.boxes[0][3], (MRDCharBox{105, 51, 117, 70})); // the rows of the band limit it
    // The ink itself has moved: drawn in rows 52 to 72, it now begins at row 50 and has left row
    // 72.
    EXPECT_TRUE(HasInk(drawn.strips.bw, 50, 105, 117) && !HasInk(drawn.strips.bw, 72, 105, 117));
    EXPECT_EQ(layout.boxes[1][7], (MRDCharBox{181, 100, 201, 119})); // a filler: its cell, under the character above
}

TEST(MRDLines, PitchAndTemplates)
{
    DrawnPage labels(4000, 3, Format::GRAY, 0);
    // Labels without a gap give no pitch, which is reported as 0.
    EXPECT_EQ(MRDEstimatePitch(labels.View(), {1, 2, 0}), 0);
    for (int x = 10; x < 4000; x += 16)
        labels.Fill(x, 0, 6, 3, GAP);
    EXPECT_EQ(MRDEstimatePitch(labels.View(), {1, 2, 0}), 16);
    const MRDLineTemplate shortest = {44, 714};
    // The numbers fit 44 cells of 16 columns between margins of 10: 10 + 44 * 16 = 714, the first
    // centre at 10 + 8, the width 714 + 10.
    EXPECT_TRUE(shortest.Border(44) == 714 && shortest.Center(0) == 18 && shortest.Width() == 724);
}
