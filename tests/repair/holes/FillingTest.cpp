/*
 * Fills holes whose shapes and places are handed over in lists, without a search for them first.
 * Filled works on a copy of the page, so a test can compare the result with the page before or
 * with one that was never punched. The pages are simple enough for the filled levels to be known
 * beforehand.
 */
#include "repair/holes/Steps.h"
#include "repair/RepairPages.h"

#include <gtest/gtest.h>

using namespace holes;

namespace
{
template <class Add> DrawnPage Filled(DrawnPage page, Add add)
{
    const Buffer<HoleLists> lists = MakeBuffer<HoleLists>(1, ZERO_FILLED);
    add(lists[0]);
    EXPECT_EQ(PHRHoleRepair(page.View(), lists[0]), 0);
    return page;
}

DrawnPage WithSquareFilled(const DrawnPage &page, const Box &box)
{
    return Filled(page, [&](HoleLists &lists) { lists.squares.Add({box}); });
}

TEST(HoleFilling, CoversEachShapeAndCarriesABorderThroughIt)
{
    for (const Format format : {Format::GRAY, Format::RGB, Format::XRGB}) {
        const DrawnPage whole = DrawnPage(400, 100, format, {230, 220, 200}).Fill(0, 0, 400, 45, {60, 90, 120});
        DrawnPage page = whole;
        // Boxes include their last pixel: this hole of 31 from 10 on ends at 40.
        Punch(page, 10, 30, 31, 0);
        Punch(page, 60, 25, 20, 0, 0, 21);
        Punch(page, 100, 35, 20, 0, 25, 0);
        Punch(page, 170, 25, 30, 0);
        Punch(page, 180, 35, 30, 0);
        // The irregular hole goes eight pixels beyond its box on each side, 292 to 317 against 300
        // to 309, and still has to vanish.
        page.Fill(240, 30, 20, 30, 0).Fill(292, 32, 26, 26, 0);
        page = Filled(page, [](HoleLists &lists) {
            lists.circles.Add({{10, 30, 40, 60}});
            lists.ellipses.Add({{60, 25, 79, 65}});
            lists.ellipses.Add({{100, 35, 144, 54}});
            lists.doubles.Add({{170, 25, 199, 54}, {180, 35, 209, 64}});
            lists.squares.Add({{240, 30, 259, 59}});
            lists.irregular.Add({{300, 40, 309, 49}});
        });
        EXPECT_TRUE(SamePixels(page.View(), whole.View()));
    }
}

TEST(HoleFilling, WeighsByDistanceAndPrefersPixelsThatAgree)
{
    // The hole is 3 x 3, and its first pixel is one away from the upper and the left source.
    const auto firstPixel = [](int nUp, int nDown, int nLeft, int nRight) {
        DrawnPage page(5, 5);
        page.Fill(1, 0, 1, 1, nUp).Fill(1, 4, 1, 1, nDown).Fill(0, 1, 1, 1, nLeft).Fill(4, 1, 1, 1, nRight);
        return WithSquareFilled(page, {1, 1, 3, 3}).At(1, 1).Level();
    };
    // Sources one and three pixels away weigh 3 and 1. Here no two agree and all four count; next
    // only 100 and 119 do, and then 138 joins them while 250 stays out.
    EXPECT_EQ(firstPixel(0, 80, 160, 240), (3 * 0 + 80 + 3 * 160 + 240) / 8);
    EXPECT_EQ(firstPixel(100, 119, 200, 250), (3 * 100 + 119) / 4);
    EXPECT_EQ(firstPixel(100, 119, 138, 250), (3 * 100 + 119 + 3 * 138) / 7);
}

TEST(HoleFilling, TakesAnyBox)
{
    const DrawnPage page = DrawnPage(900, 20, Format::GRAY, 50).Fill(0, 19, 900, 1, 200);
    // The first box covers the whole page and leaves no source, the second is inside out, and the
    // third lies below the page.
    for (const Box &box : {Box{INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX}, Box{9, 15, 5, 19}, Box{0, 30, 9, 40}}) {
        const DrawnPage filled = Filled(page, [&](HoleLists &lists) {
            for (HoleList *pList : {&lists.circles, &lists.squares, &lists.ellipses})
                pList->Add({box});
            lists.doubles.Add({box, box});
        });
        EXPECT_TRUE(SamePixels(filled.View(), page.View()));
    }
    // Only the last row, of 200, remains as a source.
    EXPECT_TRUE(
        SamePixels(WithSquareFilled(page, {-5, -5, 2000, 18}).View(), DrawnPage(900, 20, Format::GRAY, 200).View()));
}
} // namespace
