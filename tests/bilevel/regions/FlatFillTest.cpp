/*
 * Tests how FlatColor gives each connected flat area of a page a single value. FlatPage sets up
 * the state that the step expects, a test then changes cells, levels or text, and Region reads the
 * outcome after the call. The tests cover the amount of text, areas that meet only at corners and
 * dark backing around the paper.
 */
#include "bilevel/regions/PlainRegionThreshold.h"

#include <gtest/gtest.h>

namespace
{
constexpr int SIDE = 62; // cells

// A page of blank cells in a frame, all of them bright.
struct FlatPage {
    PageStudy steps{2 * SIDE, 2 * SIDE, 1, 4};

    FlatPage(int nBacking, std::uint8_t byCell = CELL_BLANK)
    {
        const std::size_t nPixels = std::size_t(steps.nThumbnailWidth * steps.nThumbnailHeight);
        steps.classes = reference::Copy(reference::Bytes(nPixels, CLASS_FLAT));
        steps.regions = reference::Copy(reference::Bytes(nPixels));
        // The levels keep this 150 unless a test changes them, while the loop below gives the
        // cells their own values.
        steps.cells = reference::Copy(reference::Bytes(std::size_t((2 * steps.ver + 1) * SIDE), 150));
        steps.context.ImageArea = {0, 0, 2 * SIDE, 2 * SIDE};
        steps.context.nSensitivity = 20;
        steps.context.nSensitivityHalf = 10;
        steps.context.valley[0] = 90;
        steps.byBacking = std::uint8_t(nBacking);
        for (int y = 0; y < steps.ver; ++y)
            for (int x = 0; x < SIDE; ++x)
                Cell(y, x) = std::min(x, y) == 0 || x == SIDE - 1 || y >= SIDE - 1 ? CELL_OUTSIDE : byCell;
    }
    std::uint8_t &Cell(int y, int x) { return steps.CellMap()[y * SIDE + x]; }
    std::uint8_t &Level(int y, int x) { return steps.LevelMap()[y * SIDE + x]; }
    // Marks text at the single thumbnail pixel that stands for the cell: two pixels a cell,
    // starting at 4. Region reads the same place.
    void MakeText(int y, int x, std::uint8_t byLevel)
    {
        Level(y, x) = byLevel;
        steps.classes[std::size_t(steps.ThumbnailPlace(4 + 2 * y, 4 + 2 * x))] = CLASS_TEXT;
    }
    int Region(int y, int x) const { return steps.regions[std::size_t(steps.ThumbnailPlace(4 + 2 * y, 4 + 2 * x))]; }
};
} // namespace

TEST(RegionFlatFill, GivesAnAreaOneValue)
{
    // The value follows the share of text. With 100 cells of level 50 among others of 150 it is
    // (50 + 150) / 2 = 100; with 300 it is 50.
    constexpr struct {
        const char *szName;
        int nText; // cells of level 50; the others have 150
        int nValue;
    } PAGES[] = {
        {"no text", 0, 127},
        {"next to no text", 5, 127},                // 150 would make paper black
        {"little text", 100, (50 + 150) / 2},       // halfway to the others
        {"some text", 300, 50},                     // the level itself
        {"much text", 1200, (47 + CELL_BLANK) / 2}, // halfway to the value of the cells
    };
    for (const auto &c : PAGES) {
        SCOPED_TRACE(c.szName);
        FlatPage page(200);
        // Fills rows of 50 cells from row 2, column 2. Even 1200 cells end at row 25, well inside
        // the frame.
        for (int i = 0; i < c.nText; ++i)
            page.MakeText(2 + i / 50, 2 + i % 50, 50);
        ASSERT_TRUE(FlatColor(page.steps));
        for (int i : {1, 30, SIDE - 2})
            EXPECT_EQ(page.Region(i, i), c.nValue);
        EXPECT_EQ(page.Region(0, 30), CELL_OUTSIDE);
    }
}

TEST(RegionFlatFill, PartsAreasThatTouchAtCorners)
{
    FlatPage page(200);
    // The diagonal cuts the page in two. Cells on either side of it touch only at corners, and a
    // fill that stepped diagonally would join them.
    for (int i = 0; i < SIDE; ++i)
        page.Cell(i, i) = CELL_OUTSIDE;
    // The text covers rows 2 to 11 and columns 20 to 49, all above the diagonal, so the lower half
    // has to come out like a page without text.
    for (int i = 0; i < 300; ++i)
        page.MakeText(2 + i / 30, 20 + i % 30, 50);
    ASSERT_TRUE(FlatColor(page.steps));
    EXPECT_EQ(page.Region(40, 41), 50);
    EXPECT_EQ(page.Region(41, 40), 127);
}

// Dark cells at the ends of the paper, before much brighter ones, are backing.
TEST(RegionFlatFill, CutsTheDarkBacking)
{
    FlatPage page(60, 80);
    for (int i = 1; i < SIDE - 1; ++i)
        for (int n : {1, 2, SIDE - 3, SIDE - 2}) {
            page.Level(n, i) = page.Level(i, n) = 40;
            // The clamp turns 1 and 2 into 3, and 59 and 60 into 58. Bright cells thus lie just
            // inside the two dark lines along each side.
            page.Cell(std::clamp(n, 3, SIDE - 4), i) = page.Cell(i, std::clamp(n, 3, SIDE - 4)) = CELL_BRIGHT;
        }
    ASSERT_TRUE(FlatColor(page.steps));
    for (int n : {1, SIDE - 2}) {
        EXPECT_EQ(page.Region(n, 30), CELL_OUTSIDE);
        EXPECT_EQ(page.Region(30, n), CELL_OUTSIDE);
    }
    // Only the dark edge may be cut; the middle has to remain paper.
    EXPECT_NE(page.Region(30, 30), CELL_OUTSIDE);
}
