/*
 * Runs the whole geometry on drawn sheets and compares the four borders as one Extent. SheetOnScan
 * draws its sheet on construction, a test then changes settings or marks, and Crop runs
 * cdcCropDeskew and reads nBorderPos in sample cells for a carrier sheet, or else nCutPos in
 * source pixels. The bank keeps its state between calls, and the rear tests rely on this: they
 * crop the front first and then reuse the same object.
 */
#include "crop/borders/Borders.h"
#include "DrawnSamples.h"

#include <gtest/gtest.h>

using namespace crop;

namespace
{

// Top, left, right, bottom.
using Extent = std::array<int, 4>;

template <class Point> Extent ExtentOf(const PerBorder<Point> &points)
{
    return {points[CDC_TOP].y, points[CDC_LEFT].x, points[CDC_RIGHT].x, points[CDC_BOTTOM].y};
}

// A straight sheet of 4 x 4 inches on a scan of 6 x 6.
struct SheetOnScan : DrawnSamples {
    GeometryRequest request = {1800, 1800};

    explicit SheetOnScan(int x = 50, int y = 60, int nWidth = 400, int nHeight = 400) : DrawnSamples(600, 600)
    {
        Sheet(x, y, nWidth, nHeight);
        info.DoKeepShadow = true;
    }
    Extent Crop(int nExpected = MSG_SUCCESS)
    {
        EXPECT_EQ(cdcCropDeskew(*this, request).nMessage, nExpected);
        return request.nCDCUseCSBank ? ExtentOf(info.nBorderPos) : ExtentOf(info.nCutPos);
    }
};

TEST(PageGeometry, TrimsTheBordersAndGivesSourcePixels)
{
    SheetOnScan page;
    page.info.nJunctionRow = 10;
    // The sheet covers columns 50 to 449 and rows 60 to 459, and two cells come off each border.
    // Rows are then counted from the junction row, so the top is 62 - 10 = 52 and the bottom 457 -
    // 10 = 447.
    EXPECT_EQ(page.Crop(), (Extent{3 * 52, 3 * 52, 3 * 447, 3 * 447}));
    EXPECT_EQ(page.Results().dSkewAngle, 0);
    EXPECT_DOUBLE_EQ(page.info.dBottomGap, 0.02);
    EXPECT_FALSE(page.Results().nErrorFlag);
}

TEST(PageGeometry, AnExtraCropWidensAsFarAsTheScanReaches)
{
    SheetOnScan page, narrowed;
    // These are inches in the order top, left, right, bottom. The right border goes from 447 to
    // 467, while left and bottom stop at the rim.
    page.info.ExtraCrop = {0.1, 2, 0.2, 2};
    EXPECT_EQ(page.Crop(), (Extent{3 * 52, 0, 3 * 467, 3 * 599}));
    // Two inches off both ends are 400 rows, more than the sheet has, so top and bottom keep 62
    // and 457 while the left is still cut.
    narrowed.info.ExtraCrop = {-2, -0.1, 0, -2}; // nothing would be left of the height
    EXPECT_EQ(narrowed.Crop(), (Extent{3 * 62, 3 * 61, 3 * 447, 3 * 457}));
}

TEST(PageGeometry, AShadowIsCutByItsMeasureOrByTheWiderOneThatIsNamed)
{
    // The shadow is three rows deep and moves the top from 62 to 65. A named 0.02 inch is narrower
    // and changes nothing, but 0.1 inch is ten rows and gives 72.
    for (const auto &[dNamed, yTop] : {std::pair(0.0, 65), {-0.02, 65}, {-0.1, 72}}) {
        SheetOnScan page;
        page.info.DoKeepShadow = false;
        page.info.Shadow[CDC_TOP] = dNamed;
        page.Shade(50, 60, 400, 3, 20);
        EXPECT_EQ(page.Crop()[CDC_TOP], 3 * yTop);
    }
}

TEST(PageGeometry, ABrightCardOnALightBackingLosesItsDarkBorder)
{
    // Row 70 is the first bright one. With mode 0 a backing of 97 is light enough for the cut and
    // 96 is not, while mode 3 cuts at 96 too.
    for (const auto &[nBacking, nMode, yTop] : {std::tuple(97, 0, 70), {96, 0, 62}, {96, 3, 70}}) {
        SheetOnScan page(50, 60, 337, 212);
        page.Backing().backgroundVal = nBacking;
        page.info.DoErodeDarkBorder = nMode;
        page.Shade(50, 60, 337, 10, 40);
        EXPECT_EQ(page.Crop()[CDC_TOP], 3 * yTop);
    }
}

TEST(PageGeometry, TooSmallADocumentFallsBackToTheFirstGuess)
{
    SheetOnScan page(50, 60, 0, 0);
    page.info.nDocPos_Left = 100;
    page.info.nDocPos_Right = 179;
    // Nothing is marked and the guess is only 79 cells wide. Its sides come back untrimmed, while
    // top and bottom lose two rows each.
    EXPECT_EQ(page.Crop(CDC_TOOSMALL), (Extent{6, 300, 537, 3 * 598}));
    EXPECT_TRUE(page.Results().nErrorFlag);
    EXPECT_EQ(page.info.pROIOrigin, nullptr);

    CDCStateBank unsampled;
    EXPECT_EQ(cdcCropDeskew(unsampled, {100, 100}).nMessage, CDC_TOOSMALL);
}

TEST(PageGeometry, ARearIsTheMirroredFrontAtItsOwnCorner)
{
    const struct {
        const char *szName;
        int x, y, nWidth, nHeight, dx, dy;
    } REARS[] = {
        {"blank", 0, 0, 0, 0, 0, 0},
        {"a little off", 155, 70, 400, 400, 12, 30},
        {"too far off across", 60, 70, 400, 400, 0, 30},
        {"only its left border shows", 155, 200, 2, 200, 12, 0},
    };
    for (const auto &c : REARS) {
        SCOPED_TRACE(c.szName);
        SheetOnScan page;
        page.info.DoCropReferFront = page.info.DoDeskewReferFront = true;
        // Mirrored, the front's right border 447 becomes a left border at 153. A rear sheet at 155
        // is trimmed to 157, four cells off, hence dx = 12. One at 60 is too far away for dx,
        // though its top still counts.
        const Extent front = page.Crop();
        page.in.IsRearSide = true;
        page.Mark(0, 0, 600, 600, 0);
        page.Mark(c.x, c.y, c.nWidth, c.nHeight);
        EXPECT_EQ(page.Crop(),
                  (Extent{front[0] + c.dy, 1800 - front[2] + c.dx, 1800 - front[1] + c.dx, front[3] + c.dy}));
    }
}

TEST(PageGeometry, InACarrierSheetTheFrontsTopStandsInForTheRearsAndIsTrimmedLikeIt)
{
    SheetOnScan page;
    page.request.nCDCUseCSBank = page.info.DoCropReferFront = true;
    const Extent front = page.Crop();
    page.in.IsRearSide = true;
    page.Mark(0, 0, 600, 600, 0);
    page.Mark(155, 200, 2, 200);
    // The rear shows no top of its own. Row 62 of the front serves as its border and loses two
    // more rows, and the bottom moves along.
    EXPECT_EQ(page.Crop(), (Extent{front[0] + 2, 600 - front[2] + 4, 600 - front[1] + 4, front[3] + 2}));
}

TEST(PageGeometry, TheNextSheetIsNoBottomAndACarrierSheetKeepsItsMarks)
{
    for (const bool bCarrierSheet : {false, true}) {
        SheetOnScan page;
        page.request.nCDCUseCSBank = bCarrierSheet;
        page.in.IsPageMode = false;
        page.in.SzEOPGap = 1.5;
        page.Sheet(50, 560, 400, 40);
        const int nScale = bCarrierSheet ? 1 : 3;
        EXPECT_EQ(page.Crop(), (Extent{62 * nScale, 52 * nScale, 447 * nScale, 457 * nScale}));
        EXPECT_EQ(page.info.Edges().Row(580)[200] != 0, bCarrierSheet);
    }
}

TEST(PageGeometry, ACarrierSheetKeepsItsSidesOfEachStage)
{
    SheetOnScan page;
    page.request.nCDCUseCSBank = true;
    page.Mark(30, 60, 20, 3);   // the top reaches further left
    page.Mark(450, 457, 20, 3); // and the bottom further right
    const auto Sides = [](const PerBorder<SamplePoint> &points) {
        return std::pair(points[CDC_LEFT].x, points[CDC_RIGHT].x);
    };
    page.Crop();
    EXPECT_EQ(Sides(page.info.nCSPosBeforeTop), std::pair(52, 447));
    EXPECT_EQ(Sides(page.info.nCSPosAfterTop), std::pair(32, 447));
    // What the top added on the left is not in here, so the left is 52 and not 32. The final
    // borders take the outermost of both stages.
    EXPECT_EQ(Sides(page.info.nCSPosAfterBottom), std::pair(52, 468));
    EXPECT_EQ(Sides(page.info.nBorderPos), std::pair(32, 468));
}

TEST(PageGeometry, AsksForTheRowsOfTheLowestCorner)
{
    constexpr PerBorder<CDCPoint> POINTS = {{{1000, 50}, {110, 1500}, {1889, 1500}, {1000, 2990}}};
    // The limit of 1.5 degrees is inclusive and holds for either sign. With 3100 lines there is
    // room enough below row 2990.
    EXPECT_EQ(cdcFindBottomCorner(POINTS, 1.49, {300, 300}, 2000, 3000), 0);
    EXPECT_EQ(cdcFindBottomCorner(POINTS, 1.5, {300, 300}, 2000, 3000), 24);
    EXPECT_EQ(cdcFindBottomCorner(POINTS, -1.5, {300, 300}, 2000, 3000), 24);
    EXPECT_EQ(cdcFindBottomCorner(POINTS, 1.5, {300, 300}, 2000, 3100), 0);

    constexpr PerBorder<CDCPoint> HALF_THE_ROWS = {{{1000, 25}, {110, 750}, {1889, 750}, {1000, 1495}}};
    EXPECT_EQ(cdcFindBottomCorner(POINTS, 9, {300, 300}, 2000, 3000), 107);
    // Half the resolution down the page halves the rows, rounded up.
    EXPECT_EQ(cdcFindBottomCorner(HALF_THE_ROWS, 9, {300, 150}, 2000, 1500), 54);
}

} // namespace
