// The answer is one angle and hides small changes. These figures show them.
#include "analysis/orientation/AngleSearch.h"
#include "analysis/orientation/glyphs/GlyphMatch.h"
#include "analysis/orientation/Lettering.h"
#include "analysis/orientation/signatures/SignatureVotes.h"

#include <gtest/gtest.h>
#include <zlib.h>

using namespace orientation;

namespace
{
// All characters of the templates, each once.
DrawnPage SpecimenSheet()
{
    DrawnPage page(380, 380, Format::RGB, {235, 225, 200});
    for (int i = 0; const GlyphOutline &glyph : GLYPH_OUTLINES) {
        DrawGlyph(page, 12 + i % 10 * 36, 12 + i / 10 * 52, glyph.name, {20, 40, 90});
        ++i;
    }
    return page;
}

// Of the votes of one character after the other.
template <class Vote> uLong ChecksumOfVotes(std::span<const AOCharacter> characters, Vote vote)
{
    uLong ulSum = 0;
    // Every character votes alone into an empty table. In a common total, a vote lost by one could
    // be made up by another, and the change would stay hidden. The order of the characters enters
    // the sum too.
    for (const AOCharacter &character : characters) {
        AOAngleVotes votes{};
        vote(std::span(&character, 1), votes);
        ulSum = crc32(ulSum, reinterpret_cast<const Bytef *>(votes.data()), sizeof votes);
    }
    return ulSum;
}
} // namespace

TEST(OrientationExactness, EveryCharacterVotesAsItAlwaysHas)
{
    // The direction runs against the angle and holds for half a turn only: 3 gives 360 - 3 = 357,
    // and 187 gives 540 - 187 = 353. The degrees are what the full search answers, which may lie
    // up to one below the true angle.
    const struct {
        double dAngle;
        Format format;
        int nNoise;
        int nDirection, nDegrees;
        uLong ulGlyphs, ulSignatures; // the second changes with the table of models
    } CASES[] = {
        {0.0, Format::GRAY, 0, 0, 0, 0x6132F4C7, 0x15848BB0},
        {3.4, Format::BW, 40, 357, 3, 0x80A7F1AC, 0x9A6BC100},
        {88.0, Format::RGB, 20, 273, 87, 0x283BCFE7, 0x1FBB5D91},
        {187.5, Format::XRGB, 60, 353, 187, 0xBFC0D576, 0xA5DD73B4},
        {262.0, Format::GRAY, 40, 279, 261, 0x5F9E09B3, 0x0D9BE0B5},
        {329.0, Format::RGBX, 8, 31, 329, 0x05F1AE2A, 0xD019A6FD},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.dAngle);
        const DrawnPage page = ScanOf(SpecimenSheet(), {c.dAngle, 225, 20, c.nNoise}).As(c.format);
        const ReadBlock block(page);
        const auto glyphs = [&](auto one, AOAngleVotes &votes) {
            // Takes the direction from the table, not the one found, so a wrong direction fails
            // its own check without also upsetting this checksum.
            AOMatchGlyphContours(one, c.nDirection, NO_VOTE_LIMIT, votes);
        };
        const auto signatures = [&](auto one, AOAngleVotes &votes) {
            // New tables for each call, so that nothing carries over from one character to the
            // next.
            AOVoteTables tables;
            AOContourFeatures(one, NO_DIRECTION, NO_VOTE_LIMIT, tables, votes);
        };
        EXPECT_EQ(block.Direction(), c.nDirection);
        // Glyphs are compared for the candidates only, signatures for the larger set of
        // characters, so a change in how outlines are sorted out can show in one sum and not in
        // the other.
        EXPECT_EQ(ChecksumOfVotes(block.Candidates(), glyphs), c.ulGlyphs);
        EXPECT_EQ(ChecksumOfVotes(block.Characters(), signatures), c.ulSignatures);
        EXPECT_EQ(AOPProcess(page.View(), {300}), c.nDegrees);
    }
}
