/*
 * Draws ink on a light backing around fixed borders and checks how far cdcReachOfPrint says each
 * border must move out to take it in. Ink darkens the samples and marks the edge map together,
 * because the reach depends on both. The last test asks instead whether the paper can be told from
 * the backing.
 */
#include "crop/borders/PrintOutside.h"
#include "DrawnSamples.h"

#include <gtest/gtest.h>

using namespace crop;

namespace
{

constexpr int BACKING = 240;

// A backing of 6 x 6 inches with borders round the middle of it.
struct LightScan : DrawnSamples {
    PerBorder<SamplePoint> borders = {{{300, 150}, {200, 300}, {400, 300}, {300, 450}}};

    LightScan() : DrawnSamples(600, 600)
    {
        Shade(0, 0, 600, 600, BACKING);
        Backing().backgroundVal = BACKING;
        Backing().BackgroundLumVDiff = 11;
    }
    void Ink(int x, int y, int nWidth, int nHeight, int nLevel = 60)
    {
        Shade(x, y, nWidth, nHeight, nLevel);
        Mark(x, y, nWidth, nHeight);
    }
    PerBorder<int> Reach(double dAngle = 0) const { return cdcReachOfPrint(info, Backing(), borders, Slant(dAngle)); }
};

TEST(PrintOutside, IsInkThatIsNeitherDustNorJoinedToTheRim)
{
    // A reach is the distance from the border to the furthest inked cell plus 8. The page number
    // ends at row 509, which is 59 below the border at 450 and gives 67.
    constexpr struct {
        const char *szName;
        int x, y, nWidth, nHeight, nLevel;
        PerBorder<int> expected; // top, left, right, bottom
    } CASES[] = {
        {"nothing", 0, 0, 0, 0, 0, {}},
        {"a page number below", 290, 500, 8, 10, 60, {0, 0, 0, 67}},
        {"a word in the corner", 150, 100, 30, 10, 60, {58, 58, 0, 0}},
        {"letters that the right border cuts", 395, 200, 8, 10, 60, {0, 0, 10, 0}},
        {"all of it inside", 300, 300, 30, 30, 60, {}},
        {"a shadow", 200, 452, 200, 4, 140, {}},
        {"a black rule in its place", 200, 452, 200, 4, 60, {0, 0, 0, 13}},
        {"a gray rule further out", 200, 480, 200, 4, 140, {0, 0, 0, 41}},
        {"dust", 290, 500, 3, 3, 60, {}},
        {"the end of the backing", 590, 0, 10, 600, 20, {}},
        {"a streak", 500, 0, 2, 600, 60, {}},
        {"a stripe", 0, 60, 600, 12, 60, {}},
        {"a stripe from the middle to the rim", 500, 200, 10, 400, 60, {}},
        {"one that ends before the rim", 500, 200, 10, 399, 60, {0, 0, 117, 156}},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        LightScan scan;
        scan.Ink(c.x, c.y, c.nWidth, c.nHeight, c.nLevel);
        EXPECT_EQ(scan.Reach(), c.expected);
    }
}

TEST(PrintOutside, IsMeasuredAcrossTheSlantedBorder)
{
    LightScan scan;
    scan.Ink(500, 140, 10, 10);
    EXPECT_EQ(scan.Reach(), (PerBorder<int>{18, 0, 117, 0}));
    // The furthest column 509 lies 209 to the right of the border's point at 300, where 5 degrees
    // lower the border by 18 rows.
    EXPECT_EQ(scan.Reach(-5)[CDC_TOP], 18 + 18); // the top border falls to the right
}

TEST(PrintOutside, LeavesOutASheetThatWasWipedFromTheEdgeMap)
{
    LightScan scan;
    scan.Ink(290, 20, 60, 10);
    // The ink stays dark in the samples. Only its marks go, and that alone must bring the reach to
    // nothing.
    scan.Mark(0, 0, 600, 40, 0);
    EXPECT_EQ(scan.Reach(), PerBorder<int>());
}

TEST(PrintOutside, PaperIsHiddenWhereItIsAsLightAsTheBacking)
{
    // Hidden means less than 11 levels from the backing of 240, either way. The level has to come
    // from the unprinted third.
    for (const auto &[nPaper, bHidden] : {std::pair(229, false), {230, true}, {250, true}, {251, false}}) {
        LightScan scan;
        scan.Shade(200, 150, 200, 300, nPaper);
        scan.Shade(200, 150, 200, 200, 60); // print on two thirds of it
        EXPECT_EQ(cdcIsPaperHidden(scan.info, scan.Backing(), scan.borders), bHidden) << nPaper;
    }
}

} // namespace
