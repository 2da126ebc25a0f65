/*
 * Compares DespeckleBW with a slow version that counts the black pixels around each pixel one at a
 * time. Both get random bits, including those in the padding and behind the last pixel of a row,
 * and their packed rows must agree byte for byte. The cases vary width, window and limit, down to
 * a single pixel and up to windows larger than the page.
 */
#include "enhance/Despeckle.h"

#include "support/Pages.h"
#include "support/RandomBytes.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace
{
// Pixel by pixel; packed rows.
std::vector<std::uint8_t> Despeckled(const ConstPage &page, const SpeckRule &rule)
{
    // A 0 bit is black, or a 1 bit if the rule is inverted. The result is written with 1 for white
    // in both cases, so inverted input comes out the usual way round.
    const auto isBlack = [&](int x, int y) { return (page.Row(y)[x / 8] >> (7 - x % 8) & 1) == rule.bInverted; };
    std::vector<std::uint8_t> rows(std::size_t(page.RowBytes()) * page.nHeight);
    for (int y = 0; y < page.nHeight; ++y)
        for (int x = 0; x < page.nWidth; ++x) {
            int nBlack = 0;
            // The window is cut at the page's edges and counted in the input, so pixels already
            // whitened do not affect later ones.
            for (int j = std::max(y - rule.bySize, 0); j <= std::min(y + rule.bySize, page.nHeight - 1); ++j)
                for (int i = std::max(x - rule.bySize, 0); i <= std::min(x + rule.bySize, page.nWidth - 1); ++i)
                    nBlack += isBlack(i, j);
            // The pixel counts itself. With size 0 and limit 1 the count is 1 at most and the
            // whole page turns white, while limit 0 removes nothing.
            if (!isBlack(x, y) || nBlack <= rule.byLimit)
                rows[y * page.RowBytes() + x / 8] |= 0x80 >> x % 8;
        }
    return rows;
}

TEST(Despeckle, WhitensPixelsWithFewBlackNeighbours)
{
    constexpr struct {
        int nWidth, nHeight;
        SpeckRule rule;
    } CASES[] = {
        {1, 1, {1, 1, false}},     {13, 40, {0, 1, false}},      {13, 40, {1, 0, false}},
        {61, 40, {1, 4, false}},   {64, 70, {2, 12, true}},      {99, 30, {7, 112, true}},
        {4101, 5, {3, 14, false}}, {4400, 1, {255, 255, false}}, {30, 30, {11, 255, false}},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(testing::Message() << c.nWidth << " wide, size " << int(c.rule.bySize));
        DrawnPage page = DrawnPage(c.nWidth, c.nHeight, Format::BW).Padded(2);
        page.pixels = RandomBytes(page.pixels.size(), 7); // also in the bits that are no pixels
        const std::vector<std::uint8_t> expected = Despeckled(page.View(), c.rule);
        Result result;
        ASSERT_EQ(DespeckleBW(page.View(), &result.pDes, c.rule), SUCCESS);
        // Whole bytes are compared, so the unused bits at the end of a row must be 0: a width of
        // 13 has three of them.
        EXPECT_TRUE(std::equal(expected.begin(), expected.end(), result.pDes));
    }
}
} // namespace
