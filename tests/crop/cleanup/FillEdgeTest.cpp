#include "crop/cleanup/Cleanup.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

using namespace crop;

namespace
{
constexpr Rgb WHITE = {255, 255, 255};

TEST(FillEdge, LaysThePageIntoALargerOneAndCutsWhatDoesNotFit)
{
    constexpr std::pair<Format, Format> FORMATS[] = {
        {Format::BW, Format::BW}, {Format::GRAY, Format::GRAY}, {Format::RGB, Format::XRGB}};
    for (const auto &[from, to] : FORMATS)
        for (const CDCPoint origin : {CDCPoint{0, 0}, {5, 3}, {24, 15}, {39, 0}}) {
            SCOPED_TRACE(std::to_string(int(from)) + " at " + std::to_string(origin.x));
            const DrawnPage page = DrawnPage(21, 12, Format::RGB, 128).AddNoise(120).As(from).Padded(3);
            DrawnPage output(40, 20, to, 0), expected(40, 20, to, 255);
            for (int y = 1; y < 12 - 4; ++y)
                for (int x = 3; x < 21 - 2; ++x)
                    expected.Fill(origin.x + x, origin.y + y, 1, 1, page.At(x, y));
            EXPECT_EQ(cdcFillEdge(page.View(), output.View(), origin, {100, 50}, {0.02, 0.03, 0.02, 0.08}, WHITE),
                      SUCCESS);
            EXPECT_EQ(output.As(Format::RGB).pixels, expected.As(Format::RGB).pixels);
        }
}

TEST(FillEdge, MovesAPageWithinItsOwnMemory)
{
    DrawnPage page = DrawnPage(20, 10, Format::GRAY, 128).AddNoise(120), expected = page;
    ASSERT_EQ(QMFillEdge(page.View(), expected.View(), {4, 2}, {}, WHITE), MSG_SUCCESS);
    ASSERT_EQ(QMFillEdge(page.View(), page.View(), {4, 2}, {}, WHITE), MSG_SUCCESS);
    EXPECT_EQ(page.pixels, expected.pixels);
}

TEST(CleanupEntries, RefuseWhatDoesNotFitTheOutput)
{
    DrawnPage colour(200, 200, Format::RGB), gray(200, 200), bw(200, 200, Format::BW);
    const auto fill = [](DrawnPage &from, DrawnPage &to, CDCPoint origin = {}) {
        return cdcFillEdge(from.View(), to.View(), origin, {100, 100}, {}, WHITE);
    };
    EXPECT_EQ(fill(colour, gray), UNSUPPORTED_FUNCTION);
    EXPECT_EQ(fill(gray, colour), UNSUPPORTED_SCAN_MODE);
    EXPECT_EQ(fill(gray, gray, {200, 0}), BAD_DATA);
    EXPECT_EQ(cdcEdgeClean(bw.View(), bw.View(), {100, 100}, {}), UNSUPPORTED_SCAN_MODE);
    EXPECT_EQ(cdcEdgeClean(gray.View(), gray.View(), {49, 49}, {}), UNSUPPORTED_FUNCTION);
    EXPECT_EQ(cdcEdgeClean(gray.View(), gray.View(), {0, 100}, {}), BAD_DATA);
    EXPECT_EQ(cdcFillCorner(gray.View(), {}, {100, 100}, CornerShape::ANY, WHITE), NO_RECORD);
}
} // namespace
