/*
 * Draws marks and shades, lets the region or the dark border cut be worked out from them, and
 * compares the result cell by cell or band by band. cdcSetROIBorders clears the region from given
 * lines up to the marks, and cdcFillROIBorders spreads what is already outside. The tests of the
 * fill therefore set outside cells first.
 */
#include "crop/borders/RegionBorders.h"
#include "crop/borders/DarkBorderCut.h"
#include "DrawnSamples.h"

#include <gtest/gtest.h>

using namespace crop;

namespace
{

constexpr PerBorder<bool> ALL_BORDERS = {true, true, true, true};

RegionPlanes PlanesOf(const DrawnSamples &page)
{
    return {page.info.Region(), page.info.Edges(), CELL_ANY_MARK, CDC_SAMPLE_RESOLUTION};
}

// The first row that is inside in this column.
int TopOfRegion(const DrawnSamples &page, int x)
{
    int y = 0;
    while (y < page.info.SampleHeight && page.info.Region().Row(y)[x] == REGION_OUTSIDE)
        ++y;
    return y;
}

TEST(RegionBorders, FollowTheEdgeFromTheLine)
{
    DrawnSamples page(100, 100);
    page.Mark(20, 30, 60, 50);
    page.Mark(30, 22, 5, 8);    // a tab
    page.Mark(60, 30, 9, 6, 0); // a notch
    // The region begins one row below a column's first mark. The notch moves that mark from row 30
    // to 36, which gives 37, and a column without marks is outside all the way down.
    cdcSetROIBorders(PlanesOf(page), {true, false, false, false}, {{{50, 30}}}, 0);
    EXPECT_EQ(TopOfRegion(page, 50), 31);
    EXPECT_EQ(TopOfRegion(page, 29), 23); // the window reaches one cell along the border
    EXPECT_EQ(TopOfRegion(page, 64), 37);
    EXPECT_EQ(TopOfRegion(page, 10), 100);
}

TEST(RegionBorders, AllFourEndOneCellInsideTheMarks)
{
    DrawnSamples page(100, 100);
    page.Mark(20, 30, 60, 50);
    // Two of the lines lie off the map and two inside the marks, yet the borders still come out at
    // the edge of the marks.
    cdcSetROIBorders(PlanesOf(page), ALL_BORDERS, {{{50, -500}, {25, 50}, {900, 50}, {50, 70}}}, 0);
    for (int y = 0; y < 100; ++y)
        for (int x = 0; x < 100; ++x)
            ASSERT_EQ(page.info.Region().Row(y)[x] == REGION_INSIDE, x > 20 && x < 79 && y > 30 && y < 79)
                << x << ' ' << y;
}

TEST(RegionBorders, TheOutsideFlowsOnlyThroughWideGaps)
{
    for (const int nGap : {2, 3}) {
        DrawnSamples page(100, 100);
        page.Mark(20, 20, 60, 60);
        page.Mark(21, 21, 58, 58, 0);
        page.Mark(50, 20, nGap, 1, 0);
        // The fill spreads from this one cell and runs round the square, so row 90 turns outside
        // with either gap.
        page.info.Region().Row(0)[0] = REGION_OUTSIDE;
        ASSERT_EQ(cdcFillROIBorders(PlanesOf(page)), MSG_SUCCESS);
        EXPECT_EQ(page.info.Region().Row(90)[90], REGION_OUTSIDE);
        EXPECT_EQ(page.info.Region().Row(50)[50], nGap == 3 ? REGION_OUTSIDE : REGION_INSIDE);
    }
}

TEST(RegionBorders, AShadowIsClearedWhileItIsDarkAndWithinItsWidth)
{
    // Rows 10 to 15 have the level 20. A width of -4 clears three of them, -20 stops at the light
    // row 16 and -1 clears none. Threshold 24 still takes level 20 as dark, 23 does not.
    for (const auto &[nThreshold, nWidth, yTop] : {std::tuple(24, -4, 13), {24, -20, 16}, {24, -1, 10}, {23, -4, 10}}) {
        DrawnSamples page(50, 50);
        page.Mark(0, 10, 50, 40);
        page.Shade(0, 16, 50, 34, 200);
        FillCells(page.info.Region(), 0, 0, 50, 10, REGION_OUTSIDE);
        cdcFillROIBorders(PlanesOf(page), {page.info.Luminance(), nThreshold, nWidth, 0});
        EXPECT_EQ(TopOfRegion(page, 25), yTop);
    }
}

TEST(DarkBorderCut, MeasuresTheBandInsideEachChosenBorder)
{
    constexpr PerBorder<SamplePoint> POINTS = {{{150, 20}, {20, 150}, {279, 150}, {150, 279}}};
    DrawnSamples page(300, 300);
    const auto Cuts = [&](PerBorder<bool> borders) {
        return cdcCutDarkBorder(page.info.Luminance(), 100, 0, POINTS, borders).pnDoCutSize;
    };
    EXPECT_EQ(Cuts(ALL_BORDERS), PerBorder<int>{}) << "a dark document";
    page.Shade(23, 30, 227, 242, 101); // bands of 10, 3, 30 and 8 cells
    // Two cells of a band are left uncut, so 10 gives 8 and 8 gives 6. A band of 3 is not cut at
    // all, and one of 30 is held at 16.
    EXPECT_EQ(Cuts(ALL_BORDERS), (PerBorder<int>{8, 0, 16, 6}));
    EXPECT_EQ(Cuts({false, false, true, false}), (PerBorder<int>{0, 0, 16, 0}));
    EXPECT_EQ(cdcCutDarkBorder(page.info.Luminance().Region(0, 0, 79, 300), 100, 0, POINTS, ALL_BORDERS).nMessage,
              CDC_TOOSMALL);
}

} // namespace
