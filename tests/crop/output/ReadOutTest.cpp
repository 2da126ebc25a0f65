/*
 * Takes drawn pages through analysis and reading, and checks the pixels that come out as well as
 * the outcomes of calls made out of turn. The analysis leaves its findings in the engine and a
 * successful read uses them up, so a further read needs a new analysis. A read refused for its
 * format or for lack of memory leaves the findings in place. The fixture keeps the request for the
 * read in step with the page last analysed, and tests change it afterwards to bring about a
 * mismatch.
 */
#include "crop/Inside.h"
#include "support/Pages.h"
#include "support/ScarceMemory.h"

#include <gtest/gtest.h>

using namespace crop;

namespace
{

constexpr Resolution RESOLUTION = {100, 100};
constexpr Outcome BAD_DATA = {ERR_BADVALUE, SS_ILLEGALDATA};
constexpr Colour PAPER = 230, PADDING = {0, 0, 255};

class CropReadOut : public testing::Test
{
  protected:
    CropReadOut()
    {
        // The engine's state outlasts a test, so it is cleared before and after each one.
        cdcResetCDC();
        request.settings.nIsFirstDoc = true;
        request.settings.DoUseBackgroundLum = true;
        request.settings.options.DoCrop = request.settings.options.DoDeskew = true;
        request.settings.padding = {1, {0, 0, 255}};
    }
    ~CropReadOut() override { cdcResetCDC(); }

    CDCContResult Analyse(const ConstPage &page)
    {
        const CDCAnswer answer = cdcCropDeskewCont(page, RESOLUTION, request);
        EXPECT_EQ(answer.outcome, SUCCESS);
        // The read has to name the side and the page just analysed; a test that wants them to
        // differ must set them after this call.
        read.IsRearSide = request.side.nIsRearSide;
        read.page = page;
        return answer.found;
    }
    DrawnPage Read()
    {
        Result result;
        const CropReadAnswer got = cdcReadImage(read, &result.pDes);
        EXPECT_EQ(got.outcome, SUCCESS);
        return DrawnPage(PackedView(result.pDes, got.nWidth, got.nHeight, read.format));
    }
    DrawnPage Crop()
    {
        Analyse(scan.View());
        return Read();
    }
    Outcome Refusal()
    {
        Result result;
        const Outcome outcome = cdcReadImage(read, &result.pDes).outcome;
        // A refused read must not hand out a buffer.
        EXPECT_EQ(result.pDes, nullptr);
        return outcome;
    }

    DrawnPage scan = ScanOf(DrawnPage(400, 300, Format::RGB, PAPER, 100).Print(40, 40, 320, 150), {.dAngle = 8});
    CDCRequest request;
    CropReadRequest read = {.resolution = RESOLUTION, .format = Format::RGB};
};

TEST_F(CropReadOut, AFixedSizeIsPaddedOrCutRoundTheMiddleAndAtTheBottom)
{
    const DrawnPage plain = Crop();
    const int nWidth = plain.Width(), nHeight = plain.Height();
    read.nDoFixedSizeCrop = true;
    read.nFixedWidth = nWidth + 21;
    read.nFixedHeight = nHeight + 5;
    DrawnPage expected(nWidth + 21, nHeight + 5, Format::RGB, PADDING);
    // Of the 21 extra columns 10 go to the left and 11 to the right, while the 5 extra rows all go
    // below.
    CopyPixels(plain.View(), expected.View().Region(10, 0, nWidth, nHeight));
    EXPECT_EQ(Crop().pixels, expected.pixels);

    read.nFixedWidth = nWidth - 21;
    read.nFixedHeight = 100;
    // Of the 21 columns cut, 10 come off the left and 11 off the right; of the rows the top 100
    // stay.
    EXPECT_TRUE(SamePixels(Crop().View(), plain.View().Region(10, 0, nWidth - 21, 100)));
}

TEST_F(CropReadOut, GivesTheSameInPlaceAndFromAPaddedSource)
{
    const DrawnPage plain = Crop();
    scan = scan.Padded(5);
    Analyse(scan.View());
    // The output goes into the very buffer the page is read from, so no source pixel may be
    // overwritten before its last use.
    std::uint8_t *pDes = scan.data();
    const CropReadAnswer got = cdcReadImage(read, &pDes);
    EXPECT_EQ(pDes, scan.data());
    EXPECT_TRUE(SamePixels(PackedView(pDes, got.nWidth, got.nHeight, Format::RGB), plain.View()));
}

TEST_F(CropReadOut, TheMarginForACardGoesAgainWhereThereIsNone)
{
    scan = ScanOf(DrawnPage(300, 300, Format::RGB, PAPER, 100).Print(40, 40, 220, 150), {.dAngle = 3});
    const DrawnPage plain = Crop();
    request.settings.options.DetectDocType = 3;
    // The analysis announces 20 columns more than without the card setting, but the read comes
    // back to the plain size.
    EXPECT_EQ(Analyse(scan.View()).nOutWidth, plain.Width() + 20);
    EXPECT_TRUE(SamePixels(Read().View(), plain.View()));
}

TEST_F(CropReadOut, TheLowestCornerComesFromTheFollowingRowsAlsoWithTheBackingSwitched)
{
    for (const bool bSwitch : {false, true}) {
        request.settings.options.DoSwitchBackground = bSwitch;
        const int nRows = scan.Height() - 80;
        const int nAskedFor = Analyse(scan.View().Region(0, 0, scan.Width(), nRows)).nRequestLines;
        // Were no rows asked for, the corner would lie in the first part and the test would prove
        // nothing.
        ASSERT_GT(nAskedFor, 15);
        // These rows must begin right below the part analysed, or the corner would be put together
        // from the wrong places.
        read.following = scan.View().Region(0, nRows, scan.Width(), nAskedFor);
        const DrawnPage page = Read();
        EXPECT_NEAR(page.At(page.Width() - 6, page.Height() - 6).Level(), PAPER.Level(), 6) << bSwitch;
    }
}

TEST_F(CropReadOut, ASwitchedBackingLeavesTheSheetWholeWhereTheFollowingRowsJoinIt)
{
    scan = ScanOf(DrawnPage(400, 300, Format::RGB, 180, 100), {.dAngle = 8});
    request.settings.options.DoSwitchBackground = true;
    for (const bool bNonuniformBlack : {false, true}) {
        request.backing = {.nEnableBGColor = true, .nBGColor = 20, .nNonuniformBlackBG = bNonuniformBlack};
        const int nRows = scan.Height() - 90;
        const int nAskedFor = Analyse(scan.View().Region(0, 0, scan.Width(), nRows)).nRequestLines;
        ASSERT_GT(nAskedFor, 25);
        read.following = scan.View().Region(0, nRows, scan.Width(), nAskedFor);
        const DrawnPage page = Read();
        // The sheet is an even gray of 180 and PADDING is blue, so a single blue pixel inside the
        // rim of four means that sheet was taken for backing.
        int nPainted = 0;
        for (int y = 4; y < page.Height() - 4; ++y)
            for (int x = 4; x < page.Width() - 4; ++x)
                nPainted += page.At(x, y) == PADDING;
        EXPECT_EQ(nPainted, 0) << bNonuniformBlack;
    }
}

TEST_F(CropReadOut, ModesThatAreSetApartCountForOnePage)
{
    const ConstPage upper = scan.View().Region(0, 0, scan.Width(), scan.Height() - 80);
    cdcSetCDCPageMode(true);
    cdcSetSwitchBgMode(true);
    // The modes hold for this analysis alone: no rows are asked for although the lowest 80 are
    // missing, while the next analysis of the same page asks for them.
    EXPECT_EQ(Analyse(upper).nRequestLines, 0);
    EXPECT_TRUE(QMCDCGetCDCInfo().DoSwitchBackground);
    EXPECT_GT(Analyse(upper).nRequestLines, 0);
    EXPECT_FALSE(QMCDCGetCDCInfo().DoSwitchBackground);
}

TEST_F(CropReadOut, TheAccessorsShowTheSelectedBankAndTheLastBacking)
{
    const int nWidth = Analyse(scan.View()).nOutWidth;
    for (const bool bCarrierSheet : {true, false}) {
        // The page was analysed with the carrier sheet mode off, so the bank selected by true
        // still shows zeros.
        QMCDCSetCSMode(bCarrierSheet);
        EXPECT_EQ(QMCDCGetOutputInfo().OutWidth, bCarrierSheet ? 0 : nWidth);
        EXPECT_EQ(QMCDCGetDocInfo().nDocWidth > 0, !bCarrierSheet);
        EXPECT_EQ(QMCDCGetInputInfo().XResolution > 0, !bCarrierSheet);
        EXPECT_EQ(QMCDCGetBackgroundInfo().side[CDC_FRONT].nDoGetBackground, !bCarrierSheet);
    }
    int nLevel = -1, nCrStep = 0;
    EXPECT_TRUE(QMCDCGetLFSBgColor(&nLevel));
    EXPECT_NEAR(nLevel, 20, 2);
    QMCDCSetLFSBgValues(3, -4);
    // A null pointer stands for the value that is not wanted.
    QMCDCGetLFSBgValues(nullptr, &nCrStep);
    EXPECT_EQ(nCrStep, -4);
    cdcResetCDC();
    // After the reset there is no level to report, and the caller's variable must still hold one
    // near 20.
    EXPECT_FALSE(QMCDCGetLFSBgColor(&nLevel));
    EXPECT_NEAR(nLevel, 20, 2);
}

TEST_F(CropReadOut, APageIsReadOnceAndByItsOwnSideAndSize)
{
    EXPECT_EQ(Refusal(), NO_RECORD);
    Crop();
    // The read inside Crop has used up the analysis.
    EXPECT_EQ(Refusal(), BAD_DATA);
    Analyse(scan.View());
    read.IsRearSide = true;
    EXPECT_EQ(Refusal(), (Outcome{ERR_FAILURE, SS_ILLEGALDATA}));
    // Analyse also sets read.IsRearSide anew, so what differs below is the width alone, by 10
    // columns.
    Analyse(scan.View().Region(0, 0, scan.Width() - 10, scan.Height()));
    read.page = scan.View();
    EXPECT_EQ(Refusal(), BAD_DATA);
}

TEST_F(CropReadOut, ColourDoesNotComeOutGrayNorGrayInColour)
{
    Analyse(scan.View());
    read.format = Format::GRAY;
    EXPECT_EQ(Refusal(), (Outcome{ERR_NOTSUPPORT, SS_FUNCTIONUNSPPORTED}));
    scan = scan.As(Format::GRAY);
    Analyse(scan.View());
    read.format = Format::RGB;
    EXPECT_EQ(Refusal(), (Outcome{ERR_NOTSUPPORT, SS_BADSCANMODE}));
    read.format = Format::GRAY;
    EXPECT_NEAR(Read().Width(), 400, 6) << "the page still waits";
}

TEST_F(CropReadOut, WithoutMemoryForTheOutputThePageStillWaits)
{
    Analyse(scan.View());
    {
        // The shortage has to end with this block, because the read after it needs memory for its
        // output.
        const ScarceMemory memory(0);
        EXPECT_EQ(Refusal(), NO_MEMORY);
    }
    EXPECT_NEAR(Read().Width(), 400, 6);
}

TEST_F(CropReadOut, APageCanBeEndedWithoutRendering)
{
    request.settings.options.IsNoOutput = true;
    const int nWidth = Analyse(scan.View()).nOutWidth;
    CDCStateBank &bank = cdcEngine().Bank();
    // Nothing is rendered here, yet the width found by the analysis is still reported.
    const CDCImage image = QMReadCDCImage_2D(bank, MakeRowTable(scan.View()), {}, {});
    EXPECT_EQ(image.nMessage, MSG_SUCCESS);
    EXPECT_EQ(image.nWidth, nWidth);

    // The call above has ended the page, so the other way of ending one needs a new analysis.
    Analyse(scan.View());
    DrawnPage passed(scan.Width(), scan.Height(), Format::BGR);
    EXPECT_EQ(cdcResetCDCPage_2D(bank, MakeRowTable(scan.View()), passed.View()), MSG_SUCCESS);
    // The rows pass through uncropped with just their channel order changed; changing it back must
    // give the scan.
    EXPECT_EQ(passed.As(Format::RGB).pixels, scan.pixels);
    EXPECT_EQ(bank.out.OutWidth, 0);
}

} // namespace
