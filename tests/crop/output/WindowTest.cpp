/*
 * Checks the cropping window, the output size and what is passed on to the next page or side, all
 * for one simple document. Each test starts from a fresh scan with four border points, changes
 * settings, skew or points, and then has the window computed. Windows are in source pixels, after
 * the turn if there is one. Their ends are exclusive, so 100 and 700 make 600 columns.
 */
#include "crop/output/Output.h"

#include <gtest/gtest.h>

using namespace crop;

namespace
{

// Left, top, right, bottom.
using Window = std::array<int, 4>;

// A document of 600 x 900 pixels on a scan of 1000 x 1200 at 300 dpi.
struct Analysed : CDCStateBank {
    int nHeight = 1200;

    Analysed()
    {
        in.XResolution = in.YResolution = 300;
        info.DoCrop = info.DoDeskew = true;
        // Top, left, right and bottom, each in the middle of its side.
        info.nCutPos = {{{400, 50}, {100, 500}, {700, 500}, {400, 950}}};
    }
    Window Cut(int nRotation = 0, int nExpected = MSG_SUCCESS)
    {
        EXPECT_EQ(cdcGetOutputImageSize(*this, nRotation, 1000, nHeight), nExpected);
        return {out.CropPosX_Beg, out.CropPosY_Beg, out.CropPosX_End, out.CropPosY_End};
    }
    std::pair<int, int> Size() const { return {out.OutWidth, out.OutHeight}; }
};

TEST(CropWindow, TurnsByTheNearestRightAngle)
{
    // Halves go up: 45 becomes 90, but 315, the same as -45, becomes 0. INT32_MIN is -128 after
    // whole turns, which is 232 and nearest to 270.
    for (const auto &[nAngle, nRight] :
         {std::pair(44, 0), {45, 90}, {-90, 270}, {315, 0}, {450, 90}, {-46, 270}, {INT32_MIN, 270}}) {
        Analysed page;
        page.Cut(nAngle);
        EXPECT_EQ(page.out.nOutRotation, nRight) << nAngle;
        EXPECT_EQ(page.Size(), nRight % 180 ? std::pair(900, 600) : std::pair(600, 900));
    }
}

TEST(CropWindow, FollowsTheMode)
{
    // Deskewing alone takes in the whole turned scan: at 10 degrees it begins at -1200 * sin 10 =
    // -208 and ends at row 1000 * sin 10 + 1200 * cos 10 = 1355. Cropping alone does not turn but
    // draws a box round the tilted document.
    const struct {
        const char *szName;
        bool bCrop, bDeskew, bWithin;
        double dSkew;
        Window window;
        double dTurn;
    } CASES[] = {
        {"both", true, true, false, 10, {11, 118, 602, 1005}, 10},
        {"deskew only", false, true, false, 10, {-208, 0, 984, 1355}, 10},
        {"deskew only, the other way", false, true, false, -10, {0, -173, 1193, 1181}, -10},
        {"crop only", true, false, false, 20, {-9, 5, 808, 993}, 0},
        {"crop within the image", true, false, true, 20, {0, 5, 808, 993}, 0},
        {"crop only, all but straight", true, false, false, 0.03, {100, 50, 700, 950}, 0},
        {"neither", false, false, false, 10, {0, 0, 1000, 1200}, 0},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        Analysed page;
        page.info.DoCrop = c.bCrop;
        page.info.DoDeskew = c.bDeskew;
        page.info.nDoCropWithinImage = c.bWithin;
        page.Results().dSkewAngle = c.dSkew;
        EXPECT_EQ(page.Cut(), c.window);
        EXPECT_EQ(page.out.dOutSkewAngle[CDC_FRONT], c.dTurn);
    }
}

// At 300 x 150 dots per inch everything down the page has half the rows.
TEST(CropWindow, IsTheSameOnPaperWhateverThePixelsAreLike)
{
    for (const auto &[bCrop, bDeskew] : {std::pair(true, true), {true, false}, {false, true}})
        for (const double dSkew : {-10, 10}) {
            SCOPED_TRACE(testing::Message() << bCrop << bDeskew << dSkew);
            Analysed square, flat;
            flat.in.YResolution = 150;
            flat.nHeight = 600;
            for (CDCPoint &point : flat.info.nCutPos)
                point.y /= 2;
            for (Analysed *pPage : {&square, &flat}) {
                pPage->info.DoCrop = bCrop;
                pPage->info.DoDeskew = bDeskew;
                pPage->Results().dSkewAngle = dSkew;
            }
            const Window expected = square.Cut(), window = flat.Cut();
            // Here n is a horizontal end and n + 1 a vertical one. Doubling the rows doubles their
            // rounding as well, hence the wider tolerance.
            for (const int n : {0, 2}) {
                EXPECT_NEAR(window[n], expected[n], 2);
                EXPECT_NEAR(2 * window[n + 1], expected[n + 1], 3);
            }
            EXPECT_NEAR(flat.doc.nDocOriginX, square.doc.nDocOriginX, 2);
            EXPECT_NEAR(2 * flat.doc.nDocOriginY, square.doc.nDocOriginY, 3);
            EXPECT_NEAR(2 * flat.Results().nLastImageBottomLeftPos, square.Results().nLastImageBottomLeftPos, 4);
        }

    Analysed low; // an inch high
    low.in.YResolution = 150;
    low.info.nCutPos[CDC_BOTTOM].y = 200;
    low.Cut(90);
    // The turn swaps 600 columns and 150 rows without scaling them to square pixels.
    EXPECT_EQ(low.Size(), std::pair(150, 600));
}

TEST(CropWindow, WithoutADocumentIsAllRowsOfThePage)
{
    Analysed page;
    // Leaves 230 columns between left and right, too few to count as a document.
    page.info.nCutPos[CDC_RIGHT].x = 330;
    page.in.nTopNextLines = 40;
    page.Results().dSkewAngle = 1;
    // The window starts at -40 to take in the rows above the page, and the skew is cleared, so the
    // scan is not turned.
    EXPECT_EQ(page.Cut(0, CDC_NOEDGE), (Window{0, -40, 1000, 1200}));
    EXPECT_TRUE(page.Results().nErrorFlag);
    EXPECT_EQ(page.Results().dSkewAngle, 0);
}

TEST(CropWindow, GrowsByTheMarginAndForASmallDocument)
{
    Analysed page;
    page.Results().dExtraMargin = 0.1;
    page.info.dExtraCropCompensation = 0.05;
    page.info.dExtraCropCompensationDocMax = 3.0;
    // 0.1 inch is 30 pixels on each side at 300 dpi.
    EXPECT_EQ(page.Cut(), (Window{70, 20, 730, 980}));
    // The document is exactly 3 inches high, so a limit of 3.0 leaves out the extra 0.05 inch,
    // while 3.01 adds its 15 pixels.
    page.info.dExtraCropCompensationDocMax = 3.01;
    EXPECT_EQ(page.Cut(), (Window{55, 5, 745, 995}));
}

TEST(CropWindow, TellsTheNextPageWhereThisSheetEnded)
{
    Analysed page;
    page.info.dBottomGap = 0.02;
    page.Cut();
    // The gap of 0.02 inch is 6 rows, so the sheet ends at 950 + 6. Less the 1200 rows of this
    // scan that is -244, counted from the top of the next one.
    EXPECT_EQ(page.Results().nLastImageBottomPos, 956 - 1200);
    EXPECT_EQ(page.Results().nLastImageBottomLeftPos, 956 - 1200);
}

TEST(CropWindow, ARearInACarrierSheetTakesTheSizeOfItsFront)
{
    Analysed page;
    page.info.DoCropReferFront = true;
    // The front has to go first, because the rear later takes over its 600 x 900 pixels.
    cdcGetCSOutputImageSize(page, 0, 1000, 1200, true);
    page.in.IsRearSide = true;
    page.info.nCutPos[CDC_RIGHT].x = 690;
    page.info.DoCropReferFront = false;
    cdcGetCSOutputImageSize(page, 90, 1000, 1200, true);
    // Without reference to the front the rear keeps its own 590 columns, with it they become 600;
    // both sizes are then turned by the rear's 90 degrees.
    EXPECT_EQ(page.Size(), std::pair(900, 590));
    page.info.DoCropReferFront = true;
    cdcGetCSOutputImageSize(page, 90, 1000, 1200, true);
    EXPECT_EQ(page.Size(), std::pair(900, 600));
    EXPECT_FALSE(page.info.nDoCropWithinImage);
}

} // namespace
