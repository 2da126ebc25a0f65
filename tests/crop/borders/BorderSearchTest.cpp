/*
 * Draws marks into an empty 400 x 300 edge map and checks where the border searches put their
 * points and whether they report a find. Searched ties one BorderSearch to the bank it inherits,
 * so a search leaves its point in info.nBorderPos, where Find reads it back. Results stay on the
 * page between searches, so the sides are searched before an end that may move them, and left or
 * top before the border opposite. The last test checks the frame profiles instead.
 */
#include "crop/borders/search/BorderSearch.h"
#include "DrawnSamples.h"

#include <gtest/gtest.h>

using namespace crop;

namespace
{

constexpr SideLimits SIDES = {.nBand = 4, .nTouchMin = 288, .nWindow = 8, .nHitLimit = 160, .nDoKeepShadow = true};
constexpr EndLimits ENDS = {.nWindow = 8,
                            .nHitLimit = 256,
                            .nBandDepth = 24,
                            .nBandLimit = 461,
                            .nCornerRun = 31,
                            .nDoKeepShadow = true,
                            .corners = {.nCornerCount = 16, .nCornerGap = 4, .nRowReach = 24, .nCornerDiffMax = 8},
                            .nTopReach = 30};

// 400 x 300 cells.
struct Searched : DrawnSamples {
    BorderSearch search = {.info = info, .frame = MakeFrameProfiles(400, 300)};

    Searched() : DrawnSamples(400, 300) {}
    // The type of the limits picks the overload. Top and bottom need EndLimits, because with the
    // default SIDES any border but CDC_LEFT runs the search for the right one.
    SamplePoint Find(CDCBorder border, const SideLimits &limits = SIDES)
    {
        EXPECT_EQ((border == CDC_LEFT ? cdcCroppingLeft : cdcCroppingRight)(search, limits), MSG_SUCCESS);
        return info.nBorderPos[border];
    }
    SamplePoint Find(CDCBorder border, const EndLimits &limits)
    {
        EXPECT_EQ((border == CDC_TOP ? cdcCroppingTop : cdcCroppingBottom)(search, limits), MSG_SUCCESS);
        return info.nBorderPos[border];
    }
};

TEST(BorderSearch, AnEmptyMapGivesTheFirstGuess)
{
    Searched page;
    page.info.nDocPos_Top = 10;
    page.info.nHasJunction = true;
    page.info.nJunctionRow = 25;
    // Halfway between the guessed top 10 and bottom 300 is row 155. The top comes out at the
    // junction row 25, not at 10.
    EXPECT_EQ(page.Find(CDC_LEFT), (SamplePoint{0, 155}));
    EXPECT_EQ(page.Find(CDC_RIGHT), (SamplePoint{400, 155}));
    EXPECT_EQ(page.Find(CDC_TOP, ENDS), (SamplePoint{200, 25}));
    EXPECT_EQ(page.Find(CDC_BOTTOM, ENDS), (SamplePoint{200, 300}));
    EXPECT_EQ(page.search.nSideFound, PerBorder<bool>{});
}

TEST(BorderSearch, ASideIsTheLineOnWhichTheMarksBecomeEnough)
{
    Searched page;
    page.Mark(50, 100, 300, 80); // two lines make 160 marks, which is not yet more than the limit
    EXPECT_EQ(page.Find(CDC_LEFT), (SamplePoint{52, 140}));
    EXPECT_EQ(page.Find(CDC_RIGHT), (SamplePoint{347, 140}));
}

TEST(BorderSearch, MarksOfTheSecondMaskCountThreeQuarters)
{
    Searched page;
    page.Mark(50, 100, 300, 60, CELL_EDGE);
    SideLimits limits = SIDES;
    limits.byEdgeMask = CELL_OFF_BACKING;
    limits.byEdgeMask2 = CELL_EDGE;
    // Sixty marks count as 45 here, so three columns give 135 and the fourth, column 53, passes
    // 160 with 180.
    EXPECT_EQ(page.Find(CDC_LEFT, limits), (SamplePoint{53, 130}));
}

TEST(BorderSearch, ADocumentThatTouchesTheRimEndsThere)
{
    // The marked rows 20 to 219 have their middle at 120. At 2 degrees the point moves to the
    // middle of one half, 170 or 70, and the other sign swaps the sides.
    for (const auto &[dAngle, yLeft, yRight] : {std::tuple(0.1, 120, 120), {2.0, 170, 70}, {-2.0, 70, 170}}) {
        Searched page;
        page.search.slant = Slant(dAngle);
        page.Mark(0, 20, 400, 200);
        EXPECT_EQ(page.Find(CDC_LEFT), (SamplePoint{0, yLeft}));
        EXPECT_EQ(page.Find(CDC_RIGHT), (SamplePoint{399, yRight}));
    }
}

TEST(BorderSearch, OppositeBordersMustBeMoreThanEightTenthsOfAnInchApart)
{
    // One column of 200 marks or one row of 300 is enough alone, so the borders fall on the first
    // and last marked lines, exactly nApart cells apart.
    for (const int nApart : {80, 81}) {
        Searched narrow, low;
        narrow.Mark(100, 20, nApart + 1, 200);
        narrow.Find(CDC_LEFT);
        narrow.Find(CDC_RIGHT);
        EXPECT_EQ(narrow.search.nSideFound[CDC_RIGHT], nApart > 80);
        low.Mark(50, 100, 300, nApart + 1);
        low.Find(CDC_TOP, ENDS);
        low.Find(CDC_BOTTOM, ENDS);
        EXPECT_EQ(low.search.nSideFound[CDC_BOTTOM], nApart > 80);
    }
}

TEST(BorderSearch, TheMiddleInchCountsMoreAtTheTopOnly)
{
    Searched page;
    for (const int y : {50, 250})
        page.Mark(90, y, 220, 1); // 220 marks, or 260
    // The limit is 256. At the top the 100 columns in the middle add 40 to the plain 220, while
    // the bottom counts 220 and finds nothing.
    EXPECT_EQ(page.Find(CDC_TOP, ENDS), (SamplePoint{200, 50}));
    page.Find(CDC_BOTTOM, ENDS);
    EXPECT_FALSE(page.search.nSideFound[CDC_BOTTOM]);
}

TEST(BorderSearch, TheTopPointIsTheMarkNearestTheMiddleAndTheBottomPointTheMedian)
{
    // The marks run from xFirst to xFirst + 189. The first two cover the middle column 200, the
    // third begins beyond it.
    for (const auto &[xFirst, xTop] : {std::pair(20, 200), {100, 200}, {210, 210}}) {
        Searched page;
        for (const int y : {50, 249})
            page.Mark(xFirst, y, 190, 2);
        EXPECT_EQ(page.Find(CDC_TOP, ENDS).x, xTop);
        EXPECT_EQ(page.Find(CDC_BOTTOM, ENDS).x, xFirst + 95);
    }
}

TEST(BorderSearch, AFaintBandIsABorderFromItsStart)
{
    Searched page;
    // Eight rows of 25 marks make 200, too few for nHitLimit, so the deeper band has to find the
    // border: 18 rows give 450 and 19 give 475, above 461.
    page.Mark(20, 60, 25, 180);
    // 19 lines are needed, and the band starts with the oldest of its equal lines.
    EXPECT_EQ(page.Find(CDC_TOP, ENDS), (SamplePoint{44, 59}));
    EXPECT_EQ(page.Find(CDC_BOTTOM, ENDS), (SamplePoint{32, 240}));
}

TEST(BorderSearch, WaitsUntilTheSheetBeforeHasEnded)
{
    for (const bool bWait : {false, true}) {
        Searched page;
        page.search.slant = Slant(-10);
        const LineShift shift(page.search.slant.dSlope);
        // Both sheets follow the slant. The one before ends two rows above the slanted line
        // through row 0, and the next begins on the line through row 100.
        for (int x = 0; x < 400; ++x) {
            page.Mark(x, 0, 1, std::max(shift(x - 200) - 2, 0));
            page.Mark(x, 100 + shift(x - 200), 1, 100);
        }
        EndLimits limits = ENDS;
        limits.nDoWaitTopClear = bWait;
        EXPECT_EQ(page.Find(CDC_TOP, limits).y == 100, bWait);
    }
}

TEST(BorderSearch, CornersMoveTheSidesOut)
{
    const struct {
        const char *szName;
        bool bCorners, bFollow;
        int xLeft, xRight;
    } CASES[] = {{"not asked for", false, false, 100, 299},
                 {"ends of the run", true, false, 60, 340},
                 {"followed over a gap", true, true, 47, 341}};
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        Searched page;
        // The short piece at columns 48 to 57 leaves a gap of two cells before the bar at 60 to
        // 339, within nCornerGap. The right end of a run is taken one past its last mark, at 340.
        // Following outward ends one cell further out on each side, at 47 and 341.
        page.Mark(100, 50, 200, 200);
        page.Mark(60, 50, 280, 2);
        page.Mark(48, 50, 10, 2);
        page.Find(CDC_LEFT);
        page.Find(CDC_RIGHT);
        EndLimits limits = ENDS;
        limits.nDoCropCorners = c.bCorners;
        limits.corners.bFollowOutward = c.bFollow;
        page.Find(CDC_TOP, limits);
        EXPECT_EQ(page.info.nBorderPos[CDC_LEFT], (SamplePoint{c.xLeft, 150}));
        EXPECT_EQ(page.info.nBorderPos[CDC_RIGHT], (SamplePoint{c.xRight, 150}));
    }
}

TEST(BorderSearch, ADocumentThatEndsInTheSkippedMiddleKeepsItsSide)
{
    EndLimits limits = ENDS;
    limits.nCenterHalf = 4;
    limits.nDoCropCorners = true;
    for (const CDCBorder end : {CDC_TOP, CDC_BOTTOM}) {
        Searched page;
        // The last marked column is 196, four from the middle column 200. The right border must
        // end up one past it, whichever end is searched.
        page.Mark(60, 50, 137, 200);
        page.Find(CDC_RIGHT);
        page.Find(end, limits);
        EXPECT_EQ(page.info.nBorderPos[CDC_RIGHT], (SamplePoint{197, 150}));
    }
}

TEST(BorderSearch, BottomCornersMoveOnlyBordersThatLieFurtherInOrWereNotFound)
{
    Searched page;
    page.Mark(60, 203, 280, 1);
    page.info.nBorderPos = {{{200, 10}, {20, 100}, {380, 100}, {200, 200}}};
    // The left border was found at 20, further out than the bar that starts at 60, and stays. The
    // right one at 380 was not found, so the bar pulls it in to 340.
    page.search.nSideFound[CDC_LEFT] = true;
    cdcDetectBottomCorner(page.search, CELL_ANY_MARK, 8, 20);
    EXPECT_EQ(page.info.nBorderPos[CDC_LEFT], (SamplePoint{20, 100}));
    EXPECT_EQ(page.info.nBorderPos[CDC_RIGHT], (SamplePoint{340, 100}));
}

TEST(FrameProfiles, EnterALongRunAtTheCornerOfTheDocument)
{
    for (const double dAngle : {0.1, -0.1, 0.0999}) {
        Searched page;
        page.Mark(100, 0, 30, 5);
        page.Mark(140, 0, 31, 5); // with the gap, one run of 71
        page.Mark(300, 0, 60, 5); // too short
        cdcCompensateRotatedBorder(page.info.Edges(), dAngle, 10, 60, page.search.frame);
        std::vector<int> expected(400);
        // A positive angle enters the start of the run, a negative one its last cell. The 61 is 30
        // + 31 marked cells, just over the 60 that the third run fails to pass. Below 0.1 degrees
        // nothing is entered.
        if (std::abs(dAngle) >= 0.1)
            expected[dAngle > 0 ? 100 : 170] = 3 * 61;
        const int *pnTop = page.search.frame.pnCounts[CDC_TOP];
        EXPECT_EQ(std::vector(pnTop, pnTop + 400), expected);
    }
}

} // namespace
