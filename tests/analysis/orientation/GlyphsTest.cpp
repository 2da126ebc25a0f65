/*
 * Feeds the glyph matcher with outlines from its own table, with corner lists made by hand and
 * with small drawn pages, and checks what it accepts and how it votes. Corner lists go through
 * ShapeThrough straight to the checks of shapes and templates. Pages go through VotesOf, which
 * draws, turns, reads and matches them, so a wrong vote there can also come from the drawing or
 * from the reading of the block.
 */
#include "analysis/orientation/glyphs/GlyphMatch.h"
#include "analysis/orientation/glyphs/GlyphTemplates.h"
#include "analysis/orientation/Lettering.h"

#include <gtest/gtest.h>
#include <set>

using namespace orientation;

namespace
{
std::vector<SCPoint> CornersOf(const GlyphOutline &outline)
{
    std::vector<SCPoint> corners;
    for (int i = 0; i < OUTLINE_POINTS; ++i)
        corners.push_back({outline.x[i], outline.y[i]});
    return corners;
}

// Joins the corners into a closed ring: the remainder leads the last one back to the first, so of
// four corners the last line runs from corner 3 to corner 0. Only the chain is filled in; top and
// left stay as constructed.
GlyphShape ShapeThrough(const std::vector<SCPoint> &corners)
{
    GlyphShape shape;
    for (std::size_t i = 0; i < corners.size(); ++i)
        shape.chain.AddLine(corners[i], corners[(i + 1) % corners.size()]);
    return shape;
}

AOAngleVotes VotesOf(std::initializer_list<std::string_view> names, int nVoteLimit, int nDegrees = 0)
{
    DrawnPage page(500, 100);
    for (int x = 0; const std::string_view name : names)
        DrawGlyph(page, x += 40, 30, name);
    AOAngleVotes votes{};
    // The matcher learns only whether the lines lie or stand, as 180 becomes 0 and 270 becomes 90.
    // Which of the two ways is up it has to find out from the glyphs.
    AOMatchGlyphContours(ReadBlock(TurnedClockwise(page, nDegrees)).Candidates(), nDegrees % 180, nVoteLimit, votes);
    return votes;
}
} // namespace

TEST(GlyphTemplates, AreGatesAndCorridorsAlongTheOutline)
{
    constexpr AOGlyphTemplate TWO = GlyphTemplate("NUM_2_ARIAL");
    EXPECT_EQ(TWO.legs[13].gate, (GlyphZone{0, 18, 71, 89}));
    EXPECT_EQ(TWO.legs[13].corridor, (GlyphZone{-15, 29, 60, 119}));
    EXPECT_EQ(TWO.legs[20].corridor, (GlyphZone{-18, 58, -20, 45}));
}

TEST(GlyphTemplates, MatchTheirOwnOutlinesAndFewOthers)
{
    std::set<std::string> others;
    for (const GlyphOutline &outline : GLYPH_OUTLINES) {
        std::vector<SCPoint> corners = CornersOf(outline);
        // The ring begins seven corners later than the template's, so a match cannot rest on both
        // starting at the same corner.
        std::rotate(corners.begin(), corners.begin() + 7, corners.end());
        const GlyphShape upright = ShapeThrough(corners), backwards = ShapeThrough({corners.rbegin(), corners.rend()});
        GlyphShape turned;
        HalfTurnGlyph(upright, turned);
        for (const GlyphOutline &other : GLYPH_OUTLINES) {
            const AOGlyphTemplate course(other);
            const std::string both = std::string(outline.name) + " " + std::string(other.name);
            const bool bMatches = AOContourInTemplateBand(upright.chain, course);
            EXPECT_TRUE(bMatches || &other != &outline) << both;
            // The same corners in reverse order must fit no template, not even their own: the
            // direction of the chain counts.
            EXPECT_FALSE(AOContourInTemplateBand(backwards.chain, course)) << both;
            if (bMatches && &other != &outline)
                others.insert(both);
            if (AOContourInTemplateBand(turned.chain, course))
                others.insert("turned " + both);
        }
    }
    // The outline comes first, the template second, and likeness need not go both ways: the Arial
    // G fits the Times template, but not the reverse. A change to an outline or to a tolerance can
    // change this list.
    EXPECT_EQ(others, (std::set<std::string>{"NUM_2_ARIAL NUM_2_TIMESNEWROMAN", "NUM_2_TIMESNEWROMAN NUM_2_ARIAL",
                                             "NUM_4_ARIAL NUM_4_TIMESNEWROMAN", "NUM_4_TIMESNEWROMAN NUM_4_ARIAL",
                                             "ENG_t_ARIAL ENG_t_TIMESNEWROMAN", "ENG_t_TIMESNEWROMAN ENG_t_ARIAL",
                                             "ENG_G_ARIAL ENG_G_TIMESNEWROMAN", "ENG_A_TIMESNEWROMAN ENG_A_ARIAL",
                                             "ENG_T_TIMESNEWROMAN ENG_T_ARIAL", "turned NUM_2_MICR NUM_2_MICR",
                                             "turned NUM_5_MICR NUM_5_MICR"}));
}

TEST(GlyphShape, IsRefusedWhenTooLongOrTooWinding)
{
    GlyphShape shape;
    const auto box = [](int w, int h) { return std::vector<SCPoint>{{0, 0}, {w, 0}, {w, h}, {0, h}}; };
    EXPECT_TRUE(MeasureGlyph(box(30, 10), LineTurn(0), shape));
    EXPECT_TRUE(shape.top.IsFlat() && shape.left.IsStraight());
    // At 30 by 10 the box is three times as long as it is high and still passes; one pixel more is
    // too much.
    EXPECT_FALSE(MeasureGlyph(box(31, 10), LineTurn(0), shape));
    // Goes to and fro between two points, so the box stays tiny and its proportions cannot be the
    // reason for the refusal.
    std::vector<SCPoint> zigzag;
    for (int i = 0; i < MAX_CONTOUR_POINTS; ++i)
        zigzag.push_back({i % 2, i % 2});
    EXPECT_FALSE(MeasureGlyph(zigzag, LineTurn(0), shape));
}

TEST(GlyphShape, TellsAnSFromAFive)
{
    const GlyphShape s = ShapeThrough({{30, 0},
                                       {70, 0},
                                       {95, 28},
                                       {78, 30},
                                       {60, 12},
                                       {22, 22},
                                       {90, 55},
                                       {99, 75},
                                       {70, 99},
                                       {25, 99},
                                       {0, 68},
                                       {17, 66},
                                       {40, 88},
                                       {80, 75},
                                       {5, 35},
                                       {5, 15}});
    EXPECT_TRUE(CurlsLikeAnS(s));
    EXPECT_FALSE(CurlsLikeAnS(ShapeThrough(CornersOf(GLYPH_OUTLINES[3]))));
}

TEST(GlyphVotes, GoToTheReadingThatMatchesUntilTheLimitIsPassed)
{
    for (const int nDegrees : {0, 90, 180, 270}) {
        AOAngleVotes expected{};
        expected[nDegrees] = 15 + 5 + 0;
        EXPECT_EQ(VotesOf({"ENG_F_ARIAL", "ENG_T_ARIAL", "ENG_E_ARIAL"}, QUICK_VOTE_LIMIT, nDegrees), expected);
    }
    const std::string_view F = "ENG_F_ARIAL";
    // An F gives 15 votes, so seven give 105 without a limit. The quick limit ends the count at
    // the fifth: 5 * 15 = 75.
    EXPECT_EQ(VotesOf({F, F, F, F, F, F, F}, QUICK_VOTE_LIMIT)[0], 75);
    EXPECT_EQ(VotesOf({F, F, F, F, F, F, F}, NO_VOTE_LIMIT)[0], 105);
}

TEST(GlyphVotes, OfMagneticDigitsCountOnlyTogether)
{
    const std::string_view SEVEN = "NUM_7_MICR", FOUR = "NUM_4_MICR";
    // The same four characters give 65 or nothing, depending on the limit alone.
    EXPECT_EQ(VotesOf({SEVEN, FOUR, FOUR, FOUR}, QUICK_VOTE_LIMIT)[0], 65);
    EXPECT_EQ(VotesOf({SEVEN, FOUR, FOUR, FOUR}, NO_VOTE_LIMIT)[0], 0);
    EXPECT_EQ(VotesOf({FOUR, FOUR, FOUR, FOUR}, QUICK_VOTE_LIMIT)[0], 0);
    EXPECT_EQ(VotesOf({SEVEN, SEVEN, SEVEN}, 30)[0], 0);
}
