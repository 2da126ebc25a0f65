/*
 * Runs the whole crop analysis on drawn scans and checks the size found and what the engine's bank
 * holds afterwards. The fixture keeps one request that the tests alter between calls, and each
 * call goes through Analyse at 200 dpi. Results come back in two ways: the answer has the output
 * size, while backing, borders and edge fill are read from the bank. That bank is global, so it is
 * reset before and after every test.
 */
#include "crop/Inside.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

using namespace crop;

namespace
{
class CropAnalysis : public testing::Test
{
  protected:
    CropAnalysis()
    {
        cdcResetCDC();
        // Each call starts as a first document, so a test can analyse several scans in a row
        // without resetting in between.
        m_request.settings.nIsFirstDoc = true;
        m_request.settings.DoUseBackgroundChr = true;
        m_request.settings.options = {.DoCrop = true, .DoDeskew = true};
    }
    ~CropAnalysis() override { cdcResetCDC(); }

    CDCAnswer Analyse(const ConstPage &page) { return cdcCropDeskewCont(page, {200, 200}, m_request); }
    void ExpectSheetIn(const ConstPage &page)
    {
        const CDCContResult found = Analyse(page).found;
        EXPECT_EQ(found.nMessage, MSG_SUCCESS);
        // The tolerance of 12 pixels leaves room for rotation, noise and the rounding of borders
        // found on a coarser sample.
        EXPECT_NEAR(found.nOutWidth, 600, 12);
        EXPECT_NEAR(found.nOutHeight, 800, 12);
    }
    static DrawnPage Scan(const SheetOnBacking &how = {}, Format format = Format::GRAY)
    {
        return ScanOf(DrawnPage(600, 800, format, 235, 200), how);
    }
    static const CDCBacking &Backing() { return cdcEngine().Bank().Backing(); }

    CDCRequest m_request;
};
} // namespace

TEST_F(CropAnalysis, LooksForTheBackingAboveTheSheetThenBelowThenBesideTheMiddle)
{
    DrawnPage scan = Scan();
    // Stripes four rows high, one every eight rows, make a patch too uneven to be taken for
    // backing. Seven of them span 54 rows, within the 60 rows repainted at the bottom.
    const auto spoil = [&](int x, int y, int nWidth) {
        for (int nStripe = 0; nStripe < 7; ++nStripe)
            scan.Fill(x, y + 8 * nStripe + 2, nWidth, 4, 200);
    };
    // The bottom is painted 40 and the rest of the backing reads 20, so the level tells where it
    // was measured: 20 above, 40 below once the top is spoiled, then 20 again from beside the
    // middle.
    scan.Fill(0, scan.Height() - 60, scan.Width(), 60, 40);
    Analyse(scan.View());
    EXPECT_NEAR(Backing().backgroundVal, 20, 1);
    spoil(340, 0, 40);
    Analyse(scan.View());
    EXPECT_NEAR(Backing().backgroundVal, 40, 1);
    spoil(340, scan.Height() - 60, 40);
    Analyse(scan.View());
    EXPECT_TRUE(Backing().nDoGetBackground);
    EXPECT_NEAR(Backing().backgroundVal, 20, 1);

    // Stripes over the full width spoil the side patches too. A colour the caller merely enables
    // does not stand in for the measurement; one marked as user defined does.
    spoil(0, 0, scan.Width());
    m_request.backing = {.nEnableBGColor = true, .nBGColor = 9};
    Analyse(scan.View());
    EXPECT_FALSE(Backing().nDoGetBackground);
    m_request.backing.nUserDefinedBGColor = true;
    Analyse(scan.View());
    EXPECT_TRUE(Backing().nDoGetBackground);
    EXPECT_EQ(Backing().backgroundVal, 9);
}

TEST_F(CropAnalysis, KeepsASheetThatFillsItsScanWhereTheCallerVouchesForABlackBacking)
{
    // The paper reaches every rim, so there is no backing to measure, and the dark block inside
    // could be taken for the document. A width over 550 means that the whole page was kept.
    const DrawnPage page = DrawnPage(600, 800, Format::GRAY, 235, 200).Fill(100, 150, 400, 500, 60).AddNoise(2);
    constexpr struct {
        int nLevel;
        bool bUserDefined, bKept;
    } NAMED[] = {{23, true, true}, {24, true, false}, {23, false, false}};
    for (const auto &c : NAMED) {
        m_request.backing = {.nEnableBGColor = true, .nBGColor = c.nLevel, .nUserDefinedBGColor = c.bUserDefined};
        EXPECT_EQ(Analyse(page.View()).found.nOutWidth > 550, c.bKept) << c.nLevel << ", " << c.bUserDefined;
    }
}

TEST_F(CropAnalysis, AddsTheCallersStepsByHowDarkTheBackingIs)
{
    const DrawnPage dark = Scan({.backing = 60}), light = Scan({.backing = 70});
    Analyse(dark.View());
    const int nMeasured = Backing().BackgroundLumDiff;
    // The dark backing of 60 takes the black step of 7, the one of 70 takes the ordinary step of
    // -24 and comes out at 8.
    QMCDCAdjustBgSettings(CDC_FRONT, {.nLumDiffStep = -24, .nBlackLumDiffStep = 7});
    Analyse(dark.View());
    EXPECT_EQ(Backing().BackgroundLumDiff, nMeasured + 7);
    Analyse(light.View());
    EXPECT_EQ(Backing().BackgroundLumDiff, 8);
}

TEST_F(CropAnalysis, FindsTheSheetOnLinePairs)
{
    DrawnPage scan(760, 1000, Format::GRAY, 30, 200);
    // Pairs of columns alternate between 30 and 130. The sheet is painted afterwards so that it
    // covers them.
    for (int x = 0; x < scan.Width(); x += 4)
        scan.Fill(x, 0, 2, scan.Height(), 130);
    scan.Fill(80, 100, 600, 800, 235).AddNoise(2);
    ExpectSheetIn(scan.View());
    EXPECT_TRUE(Backing().IsLinePair);
}

TEST_F(CropAnalysis, FindsTheSheetOnABlackBackingThatIsNotUniform)
{
    DrawnPage scan = Scan({.dAngle = 2, .nMargin = 100}, Format::RGB);
    m_request.backing = {.nEnableBGColor = true, .nBGColor = 20, .nNonuniformBlackBG = true};
    ExpectSheetIn(scan.View());
}

TEST_F(CropAnalysis, LeavesOutTheBandsThatAPageWasPaddedWith)
{
    const DrawnPage scan = Scan({.dAngle = 2});
    // The padding is 100 rows above the scan and 200 below, all at 255. The scanned height must
    // come back as that of the scan without them.
    DrawnPage padded(scan.Width(), scan.Height() + 300, Format::GRAY, 255, 200);
    CopyPixels(scan.View(), padded.View().Region(0, 100, scan.Width(), scan.Height()));
    m_request.settings.IsPageMode = true;
    ExpectSheetIn(padded.View());
    EXPECT_NEAR(cdcEngine().Bank().in.nScannedHeight, scan.Height(), 2);
}

TEST_F(CropAnalysis, KeepsTheBordersInSamplesInTheCarrierSheetsBank)
{
    cdcEngine().nCDCUseCSBank = true;
    ExpectSheetIn(Scan().View());
    // 330 counts samples, not pixels: the sheet alone is 600 pixels wide. The normal bank must
    // stay without an edge map.
    EXPECT_NEAR(cdcEngine().carrierSheetBank.info.nBorderPos[CDC_RIGHT].x, 330, 3);
    EXPECT_FALSE(cdcEngine().normalBank.info.pEdge);
}

TEST_F(CropAnalysis, RefusesToBeginARunOverOneThatGoesOn)
{
    // The flag stands for a run in progress on the front. The first call is refused, yet the same
    // request then succeeds without a reset, so the refusal must leave the engine ready for a new
    // run.
    cdcEngine().side[CDC_FRONT].nSideOrderFlag = true;
    const DrawnPage scan = Scan();
    EXPECT_EQ(Analyse(scan.View()).outcome, (Outcome{ERR_FAILURE, SS_ILLEGALDATA}));
    ExpectSheetIn(scan.View());
}

TEST_F(CropAnalysis, ErodesLessWhereTheCropCutsDeep)
{
    m_request.settings.lEdgeFill = {10, 30, 30, 300};
    // Two borders ask for the same fill of 30: with an extra crop of -12 it drops to 0.08, with
    // -11 it stays at 0.1. On the first border the shadow of -8 adds to the crop of -10. The fill
    // of 300 ends at 0.5.
    m_request.settings.lExtraCrop = {-10, -12, -11, 0};
    m_request.side.lShadow[CDC_TOP] = -8;
    Analyse(Scan().View());
    EXPECT_EQ(cdcEngine().Bank().info.EdgeFill, (PerBorder<double>{0.02, 0.08, 0.1, 0.5}));
}

TEST_F(CropAnalysis, LooksForACardOnSmallDocumentsOnly)
{
    m_request.settings.options.DetectDocType = 3;
    // A sheet 800 rows high is treated as small and comes out 40 rows higher. At 860 rows the
    // detection switches itself off, and the height is that of the sheet.
    EXPECT_NEAR(Analyse(Scan().View()).found.nOutHeight, 800 + 40, 12);
    EXPECT_NEAR(Analyse(ScanOf(DrawnPage(600, 860, Format::GRAY, 235, 200)).View()).found.nOutHeight, 860, 12);
    EXPECT_EQ(cdcEngine().Bank().info.DetectDocType, 0);
}
