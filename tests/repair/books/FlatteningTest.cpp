/*
 * Draws bars of print on a black page with a known binding line and checks the angles, grids and
 * joined pages that come out. Book places bars along and across the line, so one test body serves
 * both directions. Its grids are built from the edge mask and contours of the drawn page itself;
 * the last test sets up grids by hand.
 */
#include "repair/books/Flattening.h"
#include "support/Pages.h"

#include <cmath>
#include <gtest/gtest.h>

using namespace books;

namespace
{
// 400 x 400 pixels with the binding in the middle, and a block of print on each page, which is its own map.
struct Book {
    // The line is a * x + b * y + c = 0, so x = 200 when vertical and y = 200 otherwise.
    explicit Book(bool bVertical) : line{bVertical, !bVertical, -200, bVertical} {}

    void Print(int nAlong, int nAcross, int nLength, int nDepth, int nLevel, double dDegrees = 0)
    {
        const double dSlope = std::tan(dDegrees * M_PI / 180);
        for (int i = 0; i < nLength; ++i)
            for (int j = 0; j < nDepth; ++j) {
                // A tilted bar drifts across as it runs along: at 5 degrees the last of 300 steps
                // lies int(299 * 0.0875) = 26 further.
                const SCPoint point = line.PointOf(line.bVertical, nAlong + i, nAcross + j + int(i * dSlope));
                page.Set(point.x, point.y, nLevel);
            }
    }
    SCContourContext Contours()
    {
        SCContourContext contours;
        EXPECT_EQ(SCContourInit(&contours, 0) + SCSketchContour(page.View(), &contours), 0);
        return contours;
    }
    PageGrids Grids() { return BSCBuildPageGrids(MakeEdgeSideMask(page.View(), line), Contours(), line, {0, 0}); }

    BSCBindingLine line;
    DrawnPage page = {400, 400, Format::GRAY, 0};
};

TEST(PageAngles, AreThoseOfThePrintAwayFromTheBinding)
{
    Book book(true);
    book.Print(50, 20, 300, 20, 255, 5);
    book.Print(50, 360, 300, 20, 255, -8);
    // This straight bar is the longest but lies nearest the line, and must not pull the first
    // page's 5 degrees towards 0.
    book.Print(10, 110, 380, 20, 255);
    EXPECT_EQ(BSCPageAngles(400, 400, book.line, book.Contours()), (PageAngles{5, -8}));
}

TEST(Flattening, CutsBothPagesToTheirPrintAndJoinsThem)
{
    for (const bool bVertical : {true, false}) {
        Book book(bVertical);
        book.Print(40, 30, 280, 100, 100);
        book.Print(60, 260, 290, 90, 200);
        const PageBuffer flat = BSCFlattenTwoPages(book.page.View(), bVertical, book.Grids(), Format::GRAY);
        ASSERT_EQ(LengthAlong(flat, bVertical), 310);
        // From the print at 30 to the line at 200 are 171 pixels, from the line to the end of the
        // print at 349 are 150.
        ASSERT_EQ(LengthAcross(flat, bVertical), 171 + 150);
        const auto at = [&](int nAlong, int nAcross) {
            const SCPoint point = book.line.PointOf(bVertical, nAlong, nAcross);
            return flat.Row(point.y)[point.x];
        };
        EXPECT_EQ(at(0, 0), 100);
        EXPECT_EQ(at(309, 0), 0);
        EXPECT_EQ(at(150, 170), 0);
        EXPECT_EQ(at(0, 320), 0);
        EXPECT_EQ(at(309, 320), 200);
    }
}

TEST(Flattening, TakesABlankPageWhole)
{
    Book book(true);
    book.Print(40, 30, 280, 100, 100);
    const PageGrids grids = book.Grids();
    EXPECT_EQ(grids[1].nWidth, 200);
    EXPECT_EQ(grids[1].nHeight, 400);
}

TEST(Flattening, ShiftsOnePageAlongTheOtherAndIsBlackOutsideTheScan)
{
    const DrawnPage scan(40, 20, Format::XRGB, {10, 20, 30});
    const auto gridAt = [](int x, int y) {
        BSCPageGrid grid = {{}, 20, 20}; // most cells have a single row and column
        for (int c = 0; c <= 16; ++c)
            for (int r = 0; r <= 16; ++r)
                grid.aNodes[c][r] = {x + c, y + r};
        return grid;
    };
    const DrawnPage flat(BSCFlattenTwoPages(scan.View(), true, {gridAt(0, 0), gridAt(16, -5)}, Format::RGB));
    // The second grid starts five rows higher, so the first page takes rows 5 to 24 and the second
    // rows 0 to 19.
    ASSERT_EQ(flat.Height(), 25);
    EXPECT_EQ(flat.At(3, 4), Colour(0));
    EXPECT_EQ(flat.At(3, 5), Colour(10, 20, 30));
    // Row 2 of the second page still lies above the scan, as its nodes begin at y = -5.
    EXPECT_EQ(flat.At(30, 2), Colour(0));
    EXPECT_EQ(flat.At(30, 19), Colour(10, 20, 30));
    EXPECT_EQ(flat.At(30, 20), Colour(0));
}
} // namespace
