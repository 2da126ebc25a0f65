/*
 * Checks how the turn of a character is told by comparing its outline with models, how such
 * readings become votes, and what real scans give. A page is drawn or cut from a scan, ReadBlock
 * finds its characters, DescribedContour measures an outline, and AngleByModels gives an angle or
 * nothing. The first tests use a model made on the spot from Hook, so they do not depend on the
 * stored models that later ones try.
 */
#include "analysis/orientation/AngleSearch.h"
#include "analysis/orientation/Lettering.h"
#include "analysis/orientation/signatures/ShapeTests.h"
#include "analysis/orientation/signatures/SignatureMatch.h"
#include "analysis/orientation/signatures/SignatureModels.h"
#include "analysis/orientation/signatures/SignatureVotes.h"
#include "support/Scans.h"

#include <cmath>
#include <gtest/gtest.h>
#include <numeric>

using namespace orientation;

namespace
{
constexpr double PI = std::numbers::pi;

// Three bars that form an F, which neither a quarter turn nor a mirror brings back to itself. With
// 12, the largest unit used, it is 72 by 96 pixels and ends at 146, well inside the page.
DrawnPage Hook(int nUnit)
{
    DrawnPage page(200, 200);
    page.Fill(50, 50, 6 * nUnit, nUnit, 0).Fill(50, 50, nUnit, 8 * nUnit, 0);
    return page.Fill(50, 50 + 4 * nUnit, 4 * nUnit, nUnit, 0);
}

std::vector<SCPoint> OutlineOn(const DrawnPage &page)
{
    const ReadBlock block(page);
    const std::span points = block.Characters().front().Points();
    // Copied, because the block that holds the points ends with this function.
    return {points.begin(), points.end()};
}

AOSignatureModel ModelOfHook()
{
    std::vector<SCPoint> outline = OutlineOn(Hook(5));
    const int xCentre = int(DescribedContour(outline).Contour().centre.x + 0.5);
    std::rotate(outline.begin(), std::ranges::find(outline, xCentre, &SCPoint::x), outline.end()); // on the top edge
    // Described again after the rotation, so that the signature and the winding begin at the same
    // point.
    const DescribedContour described(outline);
    std::vector<double> winding(outline.size());
    AOContourWinding(described.Contour(), 0, true, winding);
    return {0, true, 100000, 900, 2000, 6500, 8500, described.features, described.signature, AOProfileToBytes(winding)};
}

std::optional<int> AngleOf(const DrawnPage &page, const AOSignatureModel &model, LineDirection lines = {})
{
    return AngleByModels(DescribedContour(OutlineOn(page)), {&model, 1}, lines);
}

AOVoteTable TableOf(std::initializer_list<int> angles)
{
    AOVoteTable table{.nCount = angles.size()};
    std::ranges::copy(angles, table.angles.begin());
    return table;
}
} // namespace

TEST(Signatures, TellTheTurnOfACharacterOfAnySize)
{
    for (const int nUnit : {4, 5, 12})
        for (const int nDegrees : {0, 90, 180, 270}) {
            SCOPED_TRACE(testing::Message() << nUnit << " " << nDegrees);
            const DrawnPage page = TurnedClockwise(Hook(nUnit), nDegrees);
            // The added 45 keeps a small error around 0 from looking like a whole circle: 358
            // becomes 43, close to 45. No angle at all gives 0, which is far from 45, 135, 225 and
            // 315.
            EXPECT_NEAR((AngleOf(page, ModelOfHook()).value_or(-45) + 45) % 360, nDegrees + 45, 8);
            // Lines at 358 pull the answer to exactly 2, 92, 182 or 272. Without the flag only the
            // turns along the lines remain, and lines at 30 fit none of the four.
            EXPECT_EQ(AngleOf(page, ModelOfHook(), {358, true}), nDegrees + 2);
            EXPECT_EQ(AngleOf(page, ModelOfHook(), {358, false}).has_value(), nDegrees % 180 == 0);
            EXPECT_FALSE(AngleOf(page, ModelOfHook(), {30, true}));
        }
}

TEST(Signatures, EveryLimitOfAModelCanRefuse)
{
    for (int AOSignatureModel::*pLimit : {&AOSignatureModel::nAcceptance, &AOSignatureModel::nFeatureLimit,
                                          &AOSignatureModel::nProfileLimit, &AOSignatureModel::nHighestRatio}) {
        AOSignatureModel model = ModelOfHook();
        // The test above shows that Hook(12) passes the untouched model, so a refusal here comes
        // from the one limit that is lowered.
        model.*pLimit = 2;
        EXPECT_FALSE(AngleOf(Hook(12), model));
    }
}

TEST(Signatures, AMirrorImageHasTheFeaturesButNotTheWinding)
{
    DrawnPage mirrored = Hook(5);
    // Row(y + 1) serves as the end of row y. Reversing bytes mirrors the picture only with one
    // byte for each pixel.
    for (int y = 0; y < mirrored.Height(); ++y)
        std::reverse(mirrored.View().Row(y), mirrored.View().Row(y + 1));
    EXPECT_LT(FeatureDifference(DescribedContour(OutlineOn(mirrored)).features, ModelOfHook().features), 300);
    EXPECT_FALSE(AngleOf(mirrored, ModelOfHook()));
}

TEST(Signatures, AWindingGoesOnRisingWhereItBeginsAnew)
{
    std::array<double, 32> winding, shifted;
    for (int i = 0; i < 32; ++i)
        winding[i] = i * PI / 16;
    // Beginning at point 29, the value for i = 3 comes from point 0. The bare difference would be
    // -29/16 of PI; a whole turn has to be added to reach 3/16 of PI.
    AOWindingShift(winding, 29, shifted);
    for (int i = 0; i < 32; ++i)
        EXPECT_NEAR(shifted[i], winding[i], 1e-9);
    const WindingProfile profile = AOProfileToBytes(winding);
    EXPECT_EQ(profile[32], 32);
    EXPECT_EQ(profile[63], 63);
}

TEST(Signatures, APointOnTheCentreHasNoDirection)
{
    std::vector<SCPoint> line; // there and back
    // x runs from 20 down to 0 and up again to 19. That is 400 in all over 40 points, so the
    // centre is at 10, exactly where point 10 lies.
    for (int i = 0; i < 40; ++i)
        line.push_back({std::abs(20 - i), 0});
    const DescribedContour described(line);
    ASSERT_EQ(described.Contour().Offset(10).x, 0.0);
    EXPECT_FALSE(AOContourProfileMatch(described.Contour(), 10, ModelOfHook()));
    EXPECT_FALSE(AOContourRotatedExtent(described.Contour(), 10, ModelOfHook()));
}

TEST(SignatureVotes, LatinLettersOnlyConfirmWhatOtherSetsHaveFound)
{
    AOVoteTables tables;
    tables[SET_CHINESE] = TableOf({90, 90, 90, 90});
    tables[SET_LATIN] = TableOf({90, 270});
    AOVoteTables strong = tables;
    strong[SET_DIGITS] = TableOf({90});

    AOAngleVotes votes{};
    // Called twice, since the votes must be set and not added up. With four readings from another
    // set both Latin ones count: 90 gets (4 + 1) * 15 = 75.
    AOContourVote(tables, votes);
    AOContourVote(tables, votes);
    EXPECT_EQ(std::pair(votes[90], votes[270]), std::pair(75, 15));
    votes = {};
    // With five readings from other sets the Latin 270 is dropped, while the Latin 90 still
    // counts: 6 * 15 = 90.
    AOContourVote(strong, votes);
    EXPECT_EQ(std::pair(votes[90], votes[270]), std::pair(90, 0));
}

// In the proportions of common fonts. The models know such a character in many sizes and weights.
TEST(SignatureModels, TellTheTurnOfADrawnCharacterOfEachScript)
{
    constexpr int THICKNESS = 5;
    const struct {
        const char *szCharacter;
        ModelSet set;
        int nWidth, nHeight;
        std::vector<std::vector<WTDoublePoint>> strokes; // from point to point, in parts of width and height
    } CASES[] = {
        {"下", SET_CHINESE, 40, 40, {{{0, 0}, {1, 0}}, {{.45, 0}, {.45, 1}}, {{.45, .3}, {.85, .55}}}},
        {"チ", SET_KANA, 32, 32, {{{.85, 0}, {.1, .15}}, {{0, .45}, {1, .45}}, {{.5, .1}, {.5, .6}, {.2, 1}}}},
        {"도", SET_KOREAN, 40, 40, {{{.9, 0}, {.1, 0}, {.1, .5}, {.9, .5}}, {{.5, .5}, {.5, 1}}, {{0, 1}, {1, 1}}}},
        {"T", SET_LATIN, 28, 36, {{{0, 0}, {1, 0}}, {{.5, 0}, {.5, 1}}}},
        {"5", SET_DIGITS, 28, 40, {{{.9, 0}, {.1, 0}, {.05, .45}, {.6, .38}, {1, .68}, {.6, 1}, {0, .92}}}},
    };
    for (const auto &c : CASES) {
        DrawnPage page(140, 140);
        // A step of 1/64 is less than a pixel even on the longest side of 40, so no stroke has
        // gaps. Such steps add up exactly in binary, so d reaches 1 and the end point is drawn
        // too.
        for (const auto &stroke : c.strokes)
            for (std::size_t i = 1; i < stroke.size(); ++i)
                for (double d = 0; d <= 1; d += 1.0 / 64) {
                    const double dX = std::lerp(stroke[i - 1].x, stroke[i].x, d);
                    const double dY = std::lerp(stroke[i - 1].y, stroke[i].y, d);
                    page.Fill(int(50 + c.nWidth * dX), int(50 + c.nHeight * dY), THICKNESS, THICKNESS, 0);
                }
        for (const int nDegrees : {0, 90, 180, 270}) {
            const DescribedContour described(OutlineOn(TurnedClockwise(page, nDegrees)));
            const std::optional<int> angle = AngleByModels(described, ModelsOf(c.set, 0), {});
            EXPECT_NEAR((angle.value_or(-100) + 45) % 360, nDegrees + 45, 12) << c.szCharacter;
        }
    }
}

// The table has to be made again when the way of measuring changes: this tells.
TEST(SignatureVotes, TheModelsReadPrintUntilATableIsFull)
{
    const DrawnPage scan = ScanNamed("dog-ear-gray");
    const ReadBlock block(scan, {300, 600, false, false});
    AOVoteTables tables;
    AOAngleVotes votes{};
    AOContourFeatures(block.Characters(), 0, NO_VOTE_LIMIT, tables, votes);
    EXPECT_GE(votes[0], 15 * 15);
    // Everything but 0 degrees together may have no more than two readings of 15.
    EXPECT_LE(std::reduce(votes.begin() + 1, votes.end()), 2 * 15);

    tables[SET_LATIN].nCount = 19;
    AOContourFeatures(block.Characters(), 0, QUICK_VOTE_LIMIT, tables, votes);
    EXPECT_TRUE(tables[SET_LATIN].IsFull());
}

// A corner of a form that lies on its side, with a few letters cut through. One of them passed for another, upright.
TEST(SignatureVotes, AScrapOfAPageIsNotTurned)
{
    const DrawnPage scan = ScanNamed("landscape-bw").As(Format::GRAY);
    // Grey is needed for this cut: in a one-bit row column 185 would lie inside a byte, as 23 * 8
    // is 184.
    const DrawnPage scrap(scan.View().Region(185, 0, 185, 254), 200);
    for (const int nDegrees : {0, 90, 180, 270})
        EXPECT_EQ(AOPProcess(TurnedClockwise(scrap, nDegrees).View(), {200}), NO_ANGLE) << nDegrees;
}
