// The steps on their own; the fast ones against plain versions that go pixel by pixel.
#include "marks/forms/correction/Angle.h"
#include "marks/forms/correction/Marks.h"
#include "marks/forms/correction/Matching.h"
#include "marks/forms/Reduction.h"
#include "support/Forms.h"
#include "support/RandomBytes.h"

#include <cmath>
#include <gtest/gtest.h>

using namespace omr;

namespace
{
DrawnPage Noise(int nWidth, int nHeight, Format format)
{
    DrawnPage page(nWidth, nHeight, format);
    page.pixels = RandomBytes(page.pixels.size(), 3);
    return page;
}

void PlainSample(const ConstPage &src, double x, double y, unsigned unWhole, std::uint8_t *pDst)
{
    const int x0 = int(x), y0 = int(y), x1 = std::min(x0 + 1, src.nWidth - 1), y1 = std::min(y0 + 1, src.nHeight - 1);
    const auto fx = unsigned((x - x0) * unWhole), fy = unsigned((y - y0) * unWhole);
    for (int c = 0, n = src.PixelBytes(); c < n; ++c)
        pDst[c] = ((src.Row(y0)[x0 * n + c] * (unWhole - fx) + src.Row(y0)[x1 * n + c] * fx) * (unWhole - fy) +
                   (src.Row(y1)[x0 * n + c] * (unWhole - fx) + src.Row(y1)[x1 * n + c] * fx) * fy) /
                  (unWhole * unWhole);
}

void PlainWarp(const ConstPage &src, const Cell &cell, const Page &dst)
{
    const int nWidth = cell.nRight - cell.nLeft, nHeight = cell.nBottom - cell.nTop;
    const bool bWide = nWidth >= nHeight;
    const OMRPoint a = cell.inScan[0], b = cell.inScan[bWide ? 1 : 2], c = cell.inScan[bWide ? 2 : 1],
                   d = cell.inScan[3];
    for (int y = cell.nTop; y <= std::min(cell.nBottom, dst.nHeight - 1); ++y)
        for (int x = cell.nLeft; x <= std::min(cell.nRight, dst.nWidth - 1); ++x) {
            const double u = bWide ? double(x - cell.nLeft) / nWidth : double(y - cell.nTop) / nHeight;
            const double nx = a.x + u * (b.x - a.x), ny = a.y + u * (b.y - a.y);
            const double fx = c.x + u * (d.x - c.x), fy = c.y + u * (d.y - c.y);
            const int j = bWide ? y - cell.nTop : x - cell.nLeft, nSteps = bWide ? nHeight : nWidth;
            const double sx = nx + j * (fx - nx) / nSteps, sy = ny + j * (fy - ny) / nSteps;
            if ((bWide ? ny != fy : nx != fx) && sx >= 0 && sx <= src.nWidth - 1 && sy >= 0 && sy <= src.nHeight - 2)
                PlainSample(src, sx, sy, 4096, dst.Row(y) + x * dst.PixelBytes());
        }
}

std::vector<int> Flat(std::span<const OMRPoint> points)
{
    std::vector<int> numbers;
    for (const OMRPoint point : points)
        numbers.insert(numbers.end(), {point.x, point.y});
    return numbers;
}
} // namespace

TEST(FormSteps, TheReductionWeighsColoursAndPartsPrintFromPaper)
{
    const DrawnPage page = DrawnPage(5, 3, Format::RGB, 250).Fill(0, 0, 1, 3, {100, 50, 7});
    const Reduction full = OMRResizeImage(page.View(), 0), half = OMRResizeImage(page.View(), 1);
    EXPECT_EQ(full.gray.Row(2)[0], 60);
    EXPECT_EQ(full.byThreshold, (180 / 4 + 250) / 2);
    EXPECT_EQ(half.gray.Extent(), 2u);
    EXPECT_EQ(half.gray.Row(0)[0], 155);
    EXPECT_EQ(OMRResizeImage(DrawnPage(9, 9).View(), 0).byThreshold, 128);
}

TEST(FormSteps, DilationKeepsWhatFillsTheWindow)
{
    DrawnPage page(70, 20, Format::GRAY, 199);
    page.Fill(1, 1, 1, 1, 200).Fill(69, 12, 1, 1, 255);
    for (const int nWindow : {1, 3, 9, 201}) {
        const int r = nWindow / 2;
        DrawnPage expected(70, 20, Format::GRAY, 0);
        expected.Fill(1 - r, 1 - r, nWindow, nWindow, 255).Fill(69 - r, 12 - r, nWindow, nWindow, 255);
        if (nWindow == 3)
            expected.Fill(0, 0, 70, 1, 0).Fill(0, 0, 1, 20, 0).Fill(69, 0, 1, 20, 0);
        EXPECT_TRUE(SamePixels(ThresholdDilate(page.View(), nWindow, 200), expected.View())) << nWindow;
    }
}

TEST(FormSteps, OfARegionAtTheEdgeOnlyItsLaterLabelsCount)
{
    DrawnPage cores(60, 30);
    cores.Fill(0, 2, 4, 4, 0).Fill(10, 5, 10, 10, 0).Fill(56, 20, 4, 4, 0);
    cores.Fill(30, 0, 1, 9, 0).Fill(34, 3, 1, 4, 0).Fill(30, 8, 4, 1, 0).Fill(34, 7, 1, 1, 0); // a hook on the top edge
    List<OMRMarkBox> marks;
    ASSERT_TRUE(OMRLabelDarkRegions(cores.View(), 1, 7, marks));
    ASSERT_EQ(marks.Count(), 2);
    EXPECT_EQ(marks[0].nPixels, 5);
    EXPECT_EQ((std::array{marks[1].nLeft, marks[1].nRight, marks[1].nCenterX, marks[1].nPixels}),
              (std::array{13, 45, 29, 100}));
}

TEST(FormSteps, WithoutANumberMarksOfHalfTheUsualSizeStay)
{
    List<OMRMarkBox> marks;
    for (int x = 0; const int nPixels : {70, 70, 36, 100, 5, 90, 80, 37})
        ASSERT_TRUE(marks.Add(BoxBetween(x++, 0, 0, 0, nPixels)));
    ASSERT_TRUE(OMRFilterMarkSize(marks, 0));
    std::vector<int> order;
    for (const OMRMarkBox &mark : marks)
        order.push_back(mark.nLeft);
    EXPECT_EQ(order, (std::vector{3, 5, 6, 1, 0, 7}));
}

TEST(FormSteps, MissingCornerMarksAreMadeUp)
{
    const OMRMarkBox ALL[] = {BoxBetween(-3, 10, 23, 30), BoxBetween(370, 12, 390, 32), BoxBetween(4, 470, 24, 490),
                              BoxBetween(372, 472, 392, 492)};
    const struct {
        int nMissing, nCode;
        std::vector<int> madeUp;
    } CASES[] = {
        {0, 101, {}},
        {1, 301, {14, 22}},
        {2, 302, {382, 20}},
        {4, 303, {10, 482}},
        {8, 304, {380, 480}},
        {12, 201, {10, 489, 380, 489}},
        {10, 202, {386, 20, 389, 480}},
        {5, 203, {10, 22, 10, 482}},
        {3, 204, {14, 10, 382, 10}},
        {6, ERR_ENGINE, {}},
        {15, ERR_NOTSUPPORT, {}},
    };
    for (const auto &c : CASES) {
        List<OMRMarkBox> marks;
        for (int n = 0; n < 4; ++n)
            ASSERT_TRUE(c.nMissing >> n & 1 || marks.Add(ALL[n]));
        const int nFound = marks.Count();
        CornerMarks corners = {};
        const int nResult = OMRDetectTemplateMode(marks, DrawnPage(200, 250).View(), 1, 100, corners);
        EXPECT_EQ(nResult ? nResult : corners.nCode, c.nCode);
        std::vector<int> madeUp;
        for (int n = nFound; n < marks.Count(); ++n)
            madeUp.insert(madeUp.end(), {marks[n].nCenterX, marks[n].nCenterY});
        EXPECT_EQ(madeUp, c.madeUp) << c.nCode;
    }
}

TEST(FormSteps, CentresGoInRowsAndLinesThroughThoseThatAreDescribed)
{
    std::vector<OMRMarkBox> marks;
    for (const auto [x, y] : {OMRPoint{200, 110}, {20, 100}, {35, 115}, {210, 20}, {20, 22}, {36, 22}})
        marks.push_back(BoxBetween(x, y, x, y));
    List<OMRPoint> points;
    ASSERT_TRUE(OMRCornerDistances(marks, points));
    EXPECT_EQ(Flat(points),
              (std::vector{20, 22, 210, 20, 20, 100, 200, 110, 20, 22, 36, 22, 210, 20, 20, 100, 200, 110}));

    const MappedPoint found[] = {{215.9, 10}, {NAN, NAN}, {100, 80}, {316, 10}};
    const OMRPoint described[] = {{200, 15}, {104, 80}, {300, 10}, {95, 90}};
    EXPECT_EQ(Flat(OMRMatchMarks({400, 500}, found, described).points),
              (std::vector{0,   0,  99,  0,  200, 0,   400, 0,   0,   85,  99,  85,
                           200, 85, 400, 85, 0,   500, 99,  500, 200, 500, 400, 500}));
}

TEST(FormSteps, TheAngleIsThatOfTheRuledLines)
{
    for (const double dTurned : {-2.0, 0.0, 1.0}) {
        double dAngle = 99;
        EXPECT_EQ(OMRAngleDetection(ScanOf(DrawnForm(100), {dTurned, 255, 0, 0}).View(), dAngle), 0);
        EXPECT_NEAR(dAngle, dTurned, 0.2);
    }
    for (const DrawnPage &page : {DrawnPage(300, 300), DrawnPage(300, 200).Fill(0, 50, 300, 2, 0)}) {
        double dAngle = 99;
        EXPECT_EQ(OMRAngleDetection(page.View(), dAngle), 0);
        EXPECT_EQ(dAngle, 99);
    }
}

TEST(FormSteps, TheRotationIsThePlainOne)
{
    for (const Format format : {Format::GRAY, Format::RGB})
        for (const double dAngle : {0.0, 0.01, -1.7, 40.0}) {
            const DrawnPage page = Noise(301, 40, format);
            DrawnPage expected(301, 40, format);
            const double sn = std::sin(dAngle * -0.017453292519943278), cs = std::cos(dAngle * -0.017453292519943278);
            double x0 = 150 - (20 * sn + 150 * cs), y0 = 150 * sn - 20 * cs + 20;
            for (int nRow = 0; nRow < 40; ++nRow, x0 += sn, y0 += cs) {
                double x = x0, y = y0;
                for (int n = 0; n < 301; ++n, x += cs, y -= sn)
                    if (x >= 0 && x < 301 && y >= 0 && y < 40)
                        PlainSample(page.View(), x, y, 256, expected.View().Region(n, nRow, 1, 1).pPixels);
            }
            EXPECT_TRUE(SamePixels(OMRRotateImage(page.View(), dAngle), expected.View())) << dAngle;
        }
}

TEST(FormSteps, TheWarpIsThePlainOne)
{
    constexpr Cell CELLS[] = {
        {0, 0, 299, 59, {{{0, 0}, {299, 0}, {0, 59}, {299, 59}}}},
        {7, 3, 320, 70, {{{-4, 5}, {310, -3}, {2, 61}, {295, 55}}}},
        {20, 0, 50, 64, {{{100, 2}, {141, 0}, {97, 50}, {133, 66}}}},
        {20, 10, 40, 30, {{{5, 9}, {30, 9}, {5, 9}, {30, 40}}}},
        {100, 5, 2000000000, 50, {{{0, 0}, {2000000000, 9}, {-9, 40}, {2000000000, 50}}}},
    };
    for (const Format format : {Format::GRAY, Format::RGB})
        for (const Cell &cell : CELLS) {
            const DrawnPage scan = Noise(300, 60, format);
            DrawnPage form(320, 64, format), expected = form;
            OMRWarpCell(scan.View(), cell, form.View(), 0, 17);
            OMRWarpCell(scan.View(), cell, form.View(), 17, 64);
            PlainWarp(scan.View(), cell, expected.View());
            EXPECT_EQ(form.pixels, expected.pixels) << &cell - CELLS;
        }
}
