/*
 * Checks how GrayDocument finds highlight and shadow in a page's histogram and maps the levels
 * between them. The pages are made from lists of histogram hills, and the chosen limits are read
 * from the debug log, as the function does not return them. Further tests look at the resulting
 * pixels: the bent curve, the straight one of automatic contrast, and the channel picked by the
 * colour filter.
 */
#include "enhance/GrayQuality.h"

#include "enhance/gray/Hills.h"
#include "support/DebugLog.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

namespace
{
// The page is one row high. The view points into a local vector, so the DrawnPage built from it
// needs pixels of its own.
DrawnPage PageOfHills(const std::vector<HistogramHill> &hills)
{
    std::vector<std::uint8_t> levels = LevelsOfHills(hills);
    return DrawnPage(PackedView(levels.data(), int(levels.size()), 1));
}

TEST(GrayDocument, FindsHighlightAndShadow)
{
    const std::vector<HistogramHill> LETTER = {{35, 9, 100}, {225, 9, 900}};
    const struct {
        const char *szName;
        std::vector<HistogramHill> hills;
        DocumentTones tones;
        const char *szLevels;
    } CASES[] = {
        {"clipped", {{35, 9, 100}, {200, 9, 900}}, {}, "Highlight=208, Shadow=29,"},
        {"bright paper", LETTER, {}, "Highlight=230, Shadow=29,"},
        {"own background", LETTER, {.byBackgroundLevel = 200}, "Highlight=200, Shadow=29,"},
        {"10000 is 100", LETTER, {.byBackgroundLevel = 255, .unPercent = 10000}, "Highlight=233, Shadow=29,"},
        {"fill is passed over",
         {{5, 0, 500}, {35, 9, 100}, {200, 9, 800}, {250, 0, 500}},
         {},
         "Highlight=208, Shadow=29,"},
        {"white", {{255, 0, 1000}}, {}, "Highlight=230, Shadow=0,"},
        {"narrow", {{130, 9, 500}, {160, 9, 500}}, {}, "Highlight=168, Shadow=96,"},
        {"peaks", LETTER, {.bAutoContrast = true}, "Highlight=210, Shadow=40,"},
        {"peaks, gently", LETTER, {.unPercent = 1, .bAutoContrast = true}, "Highlight=219, Shadow=31,"},
        {"no shadow below black",
         {{3, 2, 100}, {225, 9, 900}},
         {.unPercent = 1, .bAutoContrast = true},
         "Highlight=219, Shadow=0,"},
        {"black", {{0, 0, 1000}}, {}, "[black]"},
        {"dark with a hill", {{30, 9, 1000}}, {}, "Highlight=39, Shadow=21,"},
    };
    for (const auto &c : CASES) {
        const DebugLog log(1);
        DrawnPage page = PageOfHills(c.hills);
        ASSERT_EQ(GrayDocument(page.View(), page.View(), c.tones), 0);
        EXPECT_NE(log.Text().find(c.szLevels), std::string::npos) << c.szName << "\n" << log.Text();
    }
}

TEST(GrayDocument, BendsTheLevelsUnlessContrastIsAutomatic)
{
    DrawnPage even(50, 50, Format::GRAY, 128), letter = PageOfHills({{35, 9, 100}, {80, 0, 1}, {225, 9, 900}});
    GrayDocument(even.View(), even.View(), {});
    // An even page shows the curve: 128 is lifted to 155.
    EXPECT_EQ(even.At(7, 7), Colour(155));
    GrayDocument(letter.View(), letter.View(), {.bAutoContrast = true});
    // Shadow 40 and highlight 210 are those of the "peaks" case. The lone level of 80 lies on a
    // straight line between them: 40 * 255 / 170 is 60.
    EXPECT_EQ(letter.pixels[1000], (80 - 40) * 255 / (210 - 40));
}

TEST(GrayDocument, TakesTheChannelOfTheFilter)
{
    const DrawnPage page(20, 20, Format::RGB, {60, 128, 190});
    // Filter 0 gives 113, which is none of the three channels but a mix. 3 and 4 both take blue.
    for (const auto &[nFilter, nLevel] : {std::pair(0, 113), {1, 60}, {2, 128}, {3, 190}, {4, 190}}) {
        DrawnPage result(20, 20), expected(20, 20, Format::GRAY, nLevel);
        GrayDocument(page.Padded(5).View(), result.View(), {.byColorFilter = std::uint8_t(nFilter)});
        // The expected page has to pass through the same curve, since GrayDocument changes even a
        // page of a single level.
        GrayDocument(expected.View(), expected.View(), {});
        EXPECT_EQ(result.pixels, expected.pixels) << nFilter;
    }
}
} // namespace
