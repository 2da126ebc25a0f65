/*
 * Covers what is kept between pages: the backing measured for a side, the settings derived from
 * it, the rows left over for the next page and the limits on values set by callers. A bank is
 * filled with a backing first, and cdcSetScanInfo then reads it, chooses the side and moves
 * leftover rows into place. Most tests use a bank of their own. The ones on the engine share
 * global state and therefore end with a reset.
 */
#include "crop/engine/Records.h"

#include "crop/engine/State.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

using namespace crop;

namespace
{
CDCBacking Measured(int nLevel, int nLeft, int nLumDiff = 18)
{
    CDCBacking backing;
    backing.nDoGetBackground = backing.nDoDetectSide = true;
    // Middle and right share a level, so the left end alone decides whether the ends agree.
    backing.backgroundVal = backing.backgroundValR = nLevel;
    backing.backgroundValL = nLeft;
    backing.BackgroundLumDiff = nLumDiff;
    return backing;
}

LastingPage RowsOfLevel(int nRows, int nLevel)
{
    // The drawn page is a temporary that dies with this statement, so the rows must be copied
    // before they are kept.
    return Keep(CopyOfPage(DrawnPage(4, nRows, Format::RGB, nLevel).View()));
}
} // namespace

TEST(CropRecords, TrustTheEndsOfABackingThatAreCloseToItsMiddle)
{
    // The limit is 28 for a step of 40 and 30 for one of 50, so it does not grow in proportion,
    // which would allow 35.
    constexpr struct {
        int nLumDiff, nEndDiff;
        bool bTrusted;
    } CASES[] = {{40, 28, true}, {40, 29, false}, {50, 30, true}, {50, 31, false}};
    for (const auto &c : CASES) {
        CDCStateBank bank;
        cdcSetBackgroundInfo(bank, CDC_REAR, Measured(100, 100 - c.nEndDiff, c.nLumDiff), nullptr, 0, {});
        EXPECT_EQ(bank.bg.side[CDC_REAR].nDoDetectSideDiff, c.bTrusted) << c.nLumDiff << ", " << c.nEndDiff;
    }
}

TEST(CropRecords, FitTheSettingsOfAPageToItsBacking)
{
    // The extra crop for dark borders starts at level 91, and switching the backing ends at 145.
    // With a step of 18, a left end 29 away from the middle is accepted; at 30 the level is not
    // used, and that rules out switching as well.
    constexpr struct {
        int nLevel, nLeft;
        double dExtraCrop;
        bool bUsesLevel, bSwitchable;
    } BACKINGS[] = {{90, 90, 0, true, true},        {91, 91, -0.25, true, true}, {144, 144, -0.25, true, true},
                    {145, 145, -0.25, true, false}, {20, 49, 0, true, true},     {20, 50, 0, false, false}};
    for (const auto &c : BACKINGS) {
        SCOPED_TRACE(std::to_string(c.nLevel) + ", " + std::to_string(c.nLeft));
        CDCStateBank bank;
        bank.Backing() = Measured(c.nLevel, c.nLeft);
        CDCScanInfo scan;
        scan.DoUseBackgroundLum = scan.settings.DoSwitchBackground = true;
        scan.dExtraCropDarkBorder = -0.25;
        scan.settings.dExtraCropCompensation = -0.7;
        ASSERT_EQ(cdcSetScanInfo(bank, scan), MSG_SUCCESS);
        EXPECT_EQ(bank.info.ExtraCrop[CDC_BOTTOM], c.dExtraCrop);
        EXPECT_EQ(bank.bg.nDoUseBackgroundLum, c.bUsesLevel);
        EXPECT_EQ(bank.info.nDoGetROI, c.bSwitchable);
        // The -0.7 asked for is held at -0.5.
        EXPECT_EQ(bank.info.dExtraCropCompensation, -0.5);
        EXPECT_EQ(bank.in.SzEOPGap, 0.08);
    }
}

TEST(CropRecords, PutTheKeptRowsAboveTheSidesNextPage)
{
    CDCStateBank bank;
    CDCScanInfo front, rear;
    rear.IsRearSide = true;
    cdcSetScanInfo(bank, front);
    EXPECT_TRUE(bank.in.nIsNewDoc);
    // Run() follows the side chosen by the last cdcSetScanInfo, so these rows belong to the front.
    bank.Run().topExImageNext = RowsOfLevel(3, 10);
    bank.Run().topImageNext = RowsOfLevel(5, 20);
    // The rear page in between must neither receive the front's rows nor use them up.
    cdcSetScanInfo(bank, rear);
    EXPECT_FALSE(bank.Run().topExImage);

    cdcSetScanInfo(bank, front);
    EXPECT_FALSE(bank.in.nIsNewDoc);
    EXPECT_EQ(bank.in.nTopNextLines, 5);
    // The three extra rows come first and the five kept rows below them, eight in all. Another
    // front page finds nothing, as the rows are handed over once.
    EXPECT_TRUE(SamePixels(bank.Run().topExImage, DrawnPage(4, 8, Format::RGB, 20).Fill(0, 0, 4, 3, 10).View()));
    cdcSetScanInfo(bank, front);
    EXPECT_FALSE(bank.Run().topExImage);
}

TEST(CropRecords, KeepWhatTheFrontHasLeftWhenTheRearBeginsItsRun)
{
    CDCStateBank bank;
    bank.front.nSheet = 7;
    cdcResetInfo(bank, CDC_REAR);
    EXPECT_EQ(bank.front.nSheet, 7);
}

TEST(CropState, ResetsOnlyTheSelectedBank)
{
    CDCEngine &engine = cdcEngine();
    engine.normalBank.Backing().backgroundVal = engine.carrierSheetBank.Backing().backgroundVal = 33;
    engine.nCDCUseCSBank = true;
    QMResetCDC();
    // The reset also drops the choice of the carrier sheet bank, so Bank() is the normal one
    // again, with its 33 untouched.
    EXPECT_EQ(engine.carrierSheetBank.Backing().backgroundVal, 0);
    EXPECT_EQ(engine.Bank().Backing().backgroundVal, 33);
    cdcResetCDC();
}

TEST(CropState, HoldsTheCallersValuesInBounds)
{
    // The ordinary steps are held within 24 either way, the black ones within 48, and the chroma
    // step of 17 comes down to 16.
    QMCDCAdjustBgSettings(true, {-30, 24, 50, -49, 17});
    const CDCBackingSteps steps = cdcEngine().side[CDC_REAR].nBgDiffSteps;
    EXPECT_EQ((std::array{steps.nLumDiffStep, steps.nLumVDiffStep, steps.nBlackLumDiffStep, steps.nBlackLumVDiffStep,
                          steps.nChrDiffStep}),
              (std::array{-24, 24, 48, -48, 16}));
    cdcResetCDC();

    CDCDefaultBacking defaults;
    // 0 means the default of 18 and is not raised to the lower bound of 8, as 5 is.
    for (const auto &[nGiven, nTaken] : {std::pair{5, 8}, {9, 9}, {300, 255}, {0, 18}}) {
        QMCDCSetDefaultBackgroundLumDiff(defaults, true, nGiven);
        EXPECT_EQ(defaults.nDefaultBGLumDiff, nTaken);
    }
    QMCDCSetDefaultBackgroundLumDiff(defaults, false, 40);
    EXPECT_EQ(defaults.nDefaultBGLumDiff, 18);
    for (const auto &[nGiven, nTaken] : {std::pair{300, 255}, {-1, 255}, {0, 0}}) {
        QMCDCSetDefaultBackgroundColor(defaults, true, nGiven, true, false);
        EXPECT_EQ(defaults.DefaultBackgroundColor, nTaken);
    }
    // When not enabled, the colour goes back to 255 and both flags are cleared, although they are
    // passed as true.
    QMCDCSetDefaultBackgroundColor(defaults, false, 100, true, true);
    EXPECT_EQ(defaults.DefaultBackgroundColor, 255);
    EXPECT_FALSE(defaults.nDefaultSetUserDefinedBGColor || defaults.nDefaultIsNonuniformBlackBG);
}
