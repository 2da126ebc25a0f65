/*
 * Puts drawn sheets and stored scans through the deskewing crop and checks the size, position,
 * angle and bytes of the page, each test in both ways that the fixture provides. SkewedScan
 * supplies most inputs, a marked sheet of known size on a backing, and ExpectSheet judges whether
 * it came back straight. Many tests compare with an earlier result of the same scan, so they show
 * that padding, threads, refusals or faults leave no trace. Settings, team size and memory limits
 * are shared by the process and are changed only around the calls concerned.
 */
#include "analysis/orientation/Lettering.h"
#include "api/crop/CropTestSupport.h"
#include "base/Threads.h"
#include "support/DebugLog.h"
#include "support/OtherResolution.h"
#include "support/Scans.h"
#include "support/ScarceHeap.h"
#include "support/ScarceMemory.h"
#include "support/ShortBuffer.h"

#include <cmath>
#include <thread>

namespace
{
using DeskewCropTest = CropBothWays;

// Size of the drawn sheet in pixels, and so the size expected after straightening, whatever the
// angle.
constexpr int WIDTH = 700, HEIGHT = 900;

DrawnPage SkewedScan(Format format = Format::GRAY, const SheetOnBacking &how = {.dAngle = 3})
{
    return ToBeCropped(ScanOf(MarkedSheet(WIDTH, HEIGHT, format), how));
}

// Of the window that DeskewCrop cuts out, which only the engine tells.
CDCPoint TopLeftCornerOn(const DrawnPage &scan)
{
    // Builds the request from the scan's own record and asks the engine directly, because the
    // export does not report the corner.
    CDCRequest request = EngineRequestOf(CropRequestOf(scan.ni, {}), {}, true);
    request.settings.IsPageMode = true;
    // Clears what an earlier crop may have left, so that the answer depends on this scan alone.
    ResetCrop();
    return cdcCropDeskewCont(scan.View(), ResolutionOf(scan.ni), request).found.origin;
}
} // namespace

RUN_BOTH_WAYS(DeskewCropTest);

TEST_P(DeskewCropTest, GivesTheSheetBackStraightAndAlone)
{
    constexpr struct {
        const char *szName;
        SheetOnBacking how;
        Format format = Format::GRAY;
    } SCANS[] = {
        {"straight", {.dAngle = 0}},
        {"falls to the right", {.dAngle = 3}},
        {"rises steeply", {.dAngle = -14}},
        {"gray backing", {.dAngle = -2, .backing = 120}},
        {"colour", {.dAngle = 5}, Format::RGB},
        {"four bytes", {.dAngle = -1}, Format::XRGB},
        {"a backing without noise is no padding", {.dAngle = 0, .nNoise = 0}},
    };
    for (const auto &c : SCANS) {
        SCOPED_TRACE(c.szName);
        const Cropped cropped = Crop(SkewedScan(c.format, c.how));
        EXPECT_EQ(cropped.outcome, SUCCESS);
        // The angle is reported with the sign with which the sheet was laid on the backing.
        EXPECT_NEAR(cropped.found.SkewAngle, c.how.dAngle, 0.2);
        ExpectSheet(cropped.page, WIDTH, HEIGHT);
    }
}

TEST_P(DeskewCropTest, StraightensPixelsThatAreNotSquare)
{
    // One scan has half the rows and the other half the columns, with opposite angles. An engine
    // that took pixels for squares would get a wrong angle in both.
    for (const auto &[nXRes, nYRes, dAngle] : {std::tuple(200, 100, 5.0), {100, 200, -7.0}}) {
        SCOPED_TRACE(nXRes);
        const DrawnPage scan = AtResolution(SkewedScan(Format::GRAY, {.dAngle = dAngle}), nXRes, nYRes);
        DrawnPage page = Crop(ToBeCropped(scan)).page;
        ASSERT_TRUE(page);
        // The page has to carry its true vertical resolution before it can be brought back to 200
        // by 200, where the usual size applies.
        page.ni.InImage.YRes = std::uint16_t(nYRes);
        ExpectSheet(AtResolution(page, 200, 200), WIDTH, HEIGHT);
    }
}

TEST_P(DeskewCropTest, FindsWholePagesWhereTheyLie)
{
    for (const std::string name :
         {"letter-gray", "title-page-bw", "punched-gray", "red-print-colour", "receipt-gray", "card-colour",
          "blank-gray", "dog-ear-gray", "torn-gray", "landscape-bw", "form-colour", "receipt-600-bw", "streaks-gray"}) {
        SCOPED_TRACE(name);
        const Bed bed = BedNamed(name);
        const PaperOnBed &sheet = bed.papers[0];
        DrawnPage scan = ScanNamed(name);
        // Black and white scans are refused by the crop, so these go in as gray.
        scan = ToBeCropped(name.ends_with("bw") ? scan.As(Format::GRAY) : scan);
        const Cropped cropped = Crop(scan);
        ASSERT_EQ(cropped.outcome, SUCCESS);
        // The tiny addition keeps a difference of exactly 0.3 from failing through rounding.
        EXPECT_NEAR(cropped.found.SkewAngle, sheet.dAngle, 0.3 + 1e-6);

        const PixelPoint topLeft = PlaceOnScan(bed, sheet, 0, 0),
                         bottomRight = PlaceOnScan(bed, sheet, sheet.dWidth, sheet.dHeight);
        // 0.06 inch, which is 12 pixels at 200 dpi and 36 at 600.
        const double dTolerance = 0.06 * scan.ni.InImage.XRes;
        // The page is straight but its window lies turned on the scan, so its far corner is found
        // by walking the width and height along the turned axes. At 3 degrees a page of 700 by 900
        // ends about 700 * 0.9986 - 900 * 0.0523 = 652 to the right of the origin and 935 below
        // it.
        const double dTurn = cropped.found.SkewAngle * CDC_RADIANS, dSin = std::sin(dTurn), dCos = std::cos(dTurn);
        const CDCPoint origin = TopLeftCornerOn(scan);
        const int nWidth = cropped.page.Width(), nHeight = cropped.page.Height();
        EXPECT_NEAR(origin.x, topLeft.x, dTolerance);
        EXPECT_NEAR(origin.y, topLeft.y, dTolerance);
        EXPECT_NEAR(origin.x + nWidth * dCos - nHeight * dSin, bottomRight.x, dTolerance);
        EXPECT_NEAR(origin.y + nWidth * dSin + nHeight * dCos, bottomRight.y, dTolerance);
    }
}

TEST_P(DeskewCropTest, GivesTheSameBytesHoweverThePageLiesInMemoryAndWhoeverWorks)
{
    for (const Format format : {Format::GRAY, Format::RGB}) {
        DrawnPage scan = SkewedScan(format);
        scan.ni.OutImage.EdgeCleanup = EDGE_AUTOMODE;
        const DrawnPage packed = Crop(scan).page;
        ASSERT_TRUE(packed);
        // Row padding, and a page that starts in the middle of a larger one, must not change a
        // byte of the result.
        EXPECT_TRUE(SamePixels(Crop(scan.Padded(13)).page.View(), packed.View()));
        EXPECT_TRUE(SamePixels(Crop(scan.AsRegion(7, 3)).page.View(), packed.View()));
        const int nTeam = TeamSize();
        // A team of one gives the reference without shared work. The former size is put back at
        // once for the tests that follow.
        SetTeamSize(1);
        EXPECT_TRUE(SamePixels(Crop(scan).page.View(), packed.View()));
        SetTeamSize(nTeam);

        // Comes last because it overwrites the scan that the calls above still needed.
        std::uint8_t *pInPlace = scan.data();
        ASSERT_EQ(Call(DeskewCrop, scan.data(), &pInPlace, &scan.ni), SUCCESS);
        EXPECT_TRUE(SamePixels(PackedView(scan.data(), packed.Width(), packed.Height(), format), packed.View()));
    }
}

TEST_P(DeskewCropTest, TurnsClockwiseAsAsked)
{
    DrawnPage scan = SkewedScan();
    const auto turned = [&](int nRotate) {
        scan.ni.OutImage.Rotate = std::uint8_t(nRotate);
        return Crop(scan).page;
    };
    const DrawnPage upright = turned(ROTATE_DESKEW);
    const int nWidth = upright.Width(), nHeight = upright.Height();
    // The sheet has a dark mark 100 pixels from its top and left. A quarter turn clockwise takes
    // it to the top right, so on an upright page 900 high it is looked for at x = 800, y = 100. A
    // half turn takes it to the bottom right and three quarters to the bottom left.
    EXPECT_LT(turned(ROTATE_DESKEW_90).At(nHeight - 100, 100).Level(), 20);
    EXPECT_LT(turned(ROTATE_DESKEW_180).At(nWidth - 100, nHeight - 100).Level(), 20);
    EXPECT_LT(turned(ROTATE_DESKEW_270).At(100, nWidth - 100).Level(), 20);
}

TEST_P(DeskewCropTest, TurnsByThePrint)
{
    DrawnPage scan = ScanNamed("landscape-bw");
    scan = ToBeCropped(scan.As(Format::GRAY));
    scan.ni.OutImage.Rotate = ROTATE_DESKEW_BY_PRINT;
    const Cropped byPrint = Crop(scan);
    ASSERT_EQ(byPrint.outcome, SUCCESS);
    scan.ni.OutImage.Rotate = ROTATE_DESKEW_270; // the print is turned to the right
    // The turn chosen from the print must equal the turn asked for by name, down to the last
    // pixel.
    EXPECT_TRUE(SamePixels(byPrint.page.View(), Crop(scan).page.View()));
}

// Its print is looked at once more, which the status tells.
TEST_P(DeskewCropTest, TurnsASmallPageAgainWhateverThePixels)
{
    // The lettered sheet is turned before it is scanned, so the crop has to turn it by its print.
    DrawnPage sheet(600, 360, Format::GRAY, 240, 200);
    sheet = TurnedClockwise(Letter(sheet, 150, 50, 4), 90);
    // The second round has twice as many rows for the same sheet, and the outcome must not depend
    // on that.
    for (const int nYRes : {200, 400}) {
        DrawnPage scan = ToBeCropped(AtResolution(ScanOf(sheet, {.dAngle = 0}), 200, nYRes));
        scan.ni.OutImage.Rotate = ROTATE_DESKEW_BY_PRINT;
        EXPECT_EQ(Crop(scan).outcome, (Outcome{0, SS_ORIENTATION0}));
    }
}

TEST_P(DeskewCropTest, LeavesTheScanWholeWhereThereIsNoMemoryToTurnASmallPageInItsPlace)
{
    DrawnPage scan = ToBeCropped(ScanOf(LetteredPage()));
    scan.ni.OutImage.Rotate = ROTATE_DESKEW_BY_PRINT;
    // The inner loop allows one block more each time and ends with the first run in which nothing
    // was refused. In this way each allocation gets its turn to fail.
    for (const auto pfnCrop : {DeskewCrop, SwitchBackground})
        for (int nBlocks = 0;; ++nBlocks) {
            DrawnPage page = scan;
            std::uint8_t *pDes = page.data();
            // Created after the copy of the page, so that copying does not use up the allowance.
            const ScarceHeap heap(nBlocks);
            const Outcome outcome = Call(pfnCrop, page.data(), &pDes, &page.ni);
            // Source and destination are the same buffer. A failed call must leave it as it was
            // and a successful one must have changed it, so a half-turned page fails either way.
            EXPECT_EQ(page.pixels == scan.pixels, outcome.Failed()) << nBlocks;
            if (!heap.HasRefused())
                break;
        }
}

TEST_P(DeskewCropTest, CropsWithoutStraighteningAndPassesOnWhatIsNotToBeCropped)
{
    DrawnPage scan = SkewedScan();
    scan.ni.OutImage.Rotate = ROTATE_NONE;
    const DrawnPage box = Crop(scan).page;
    // Without straightening the result is the upright box around the leaning sheet, which is the
    // scan less about 120 pixels of backing in each direction.
    EXPECT_NEAR(box.Width(), scan.Width() - 120, 12);
    EXPECT_NEAR(box.Height(), scan.Height() - 120, 12);
    // No bit set means that no crop is asked for, and the scan has to come back whole.
    scan.ni.OutImage.AutoCrop = Bit();
    EXPECT_TRUE(SamePixels(Crop(scan).page.View(), scan.View()));
}

TEST_P(DeskewCropTest, WidensByAPositiveAdjustment)
{
    DrawnPage scan = SkewedScan();
    const DrawnPage plain = Crop(scan).page;
    // Positive values widen and negative ones cut: the width grows by 20 + 10 = 30 and the height
    // shrinks by 30.
    scan.ni.OutImage.AdjCrop = {.Left = 20, .Top = -30, .Right = 10, .Bottom = 0};
    const DrawnPage adjusted = Crop(scan).page;
    EXPECT_NEAR(adjusted.Width(), plain.Width() + 30, 3);
    EXPECT_NEAR(adjusted.Height(), plain.Height() - 30, 3);
    // The mark at 100, 100 moves with the new corner, to 100 + 20 = 120 and 100 - 30 = 70.
    EXPECT_LT(adjusted.At(120, 70).Level(), 20);
}

TEST_P(DeskewCropTest, LaysTheSheetIntoAFixedSize)
{
    DrawnPage scan = SkewedScan(Format::RGB);
    NIOUTIMAGE &out = scan.ni.OutImage;
    out.AutoCrop |= AUTOCROP_FIXED_SIZE;
    out.OutMode = COLORIMAGE_XRGB;
    // Three different values, so that channels in the wrong order are noticed.
    out.Color.BackgroundColorR = 200, out.Color.BackgroundColorG = 10, out.Color.BackgroundColorB = 90;
    WriteResultSize(scan.ni, 900, 1000);
    const DrawnPage fixed = Crop(scan).page;
    ASSERT_EQ(fixed.Width(), 900);
    ASSERT_EQ(fixed.Height(), 1000);
    // The sheet lies centred from side to side and at the top: (900 - 700) / 2 = 100 to its left
    // puts the mark at x = 200, y = 100. The two points after this lie beside and below the sheet
    // and show the fill.
    EXPECT_LT(fixed.At(200, 100).Level(), 20);
    EXPECT_EQ(fixed.At(50, 500), Colour(200, 10, 90));
    EXPECT_EQ(fixed.At(450, 950), Colour(200, 10, 90));
    // A width of 0 is no usable size, so the sheet comes back as if none had been asked for.
    WriteResultSize(scan.ni, 0, 1000);
    ExpectSheet(Crop(scan).page, WIDTH, HEIGHT);
}

TEST_P(DeskewCropTest, KeepsGrayGrayAndWritesBackAModeOfZero)
{
    DrawnPage scan = SkewedScan();
    const DrawnPage plain = Crop(scan).page;
    scan.ni.OutImage.OutMode = COLORIMAGE;
    EXPECT_TRUE(SamePixels(Crop(scan).page.View(), plain.View()));
    scan.ni.OutImage.OutMode = 0;
    Result result;
    // Calls the export directly, because this check is about the record that it writes back.
    ASSERT_EQ(Call(DeskewCrop, scan.data(), &result.pDes, &scan.ni), SUCCESS);
    EXPECT_EQ(+scan.ni.OutImage.OutMode, GRAYIMAGE);
}

TEST_P(DeskewCropTest, RefusesAScanModeThatContradictsTheDepthUnlessOutModeNamesALayout)
{
    constexpr struct {
        Format format;
        std::uint8_t byScanMode, byOutMode;
        // The depth of the pixels and the scan mode disagree in each case. The last one passes
        // because the output mode names a colour layout, while the same scan with an output mode
        // of 0 is refused.
        Outcome outcome;
    } CASES[] = {
        {Format::GRAY, COLORIMAGE, GRAYIMAGE, {ERR_NOTSUPPORT, SS_BADSCANMODE}},
        {Format::RGB, GRAYIMAGE, 0, {ERR_NOTSUPPORT, SS_FUNCTIONUNSPPORTED}},
        {Format::RGB, GRAYIMAGE, COLORIMAGE, SUCCESS},
    };
    for (const auto &c : CASES) {
        DrawnPage scan = ToBeCropped(ScanOf(MarkedSheet(300, 400, c.format)));
        scan.ni.InImage.ScanMode = c.byScanMode;
        scan.ni.OutImage.OutMode = c.byOutMode;
        const Cropped cropped = Crop(scan);
        EXPECT_EQ(cropped.outcome, c.outcome);
        EXPECT_EQ(bool(cropped.page), c.outcome == SUCCESS);
    }
}

TEST_P(DeskewCropTest, GivesBackWholeWhatShowsNoSheet)
{
    for (const auto &[nWidth, nHeight] : {std::pair{1, 1}, {159, 400}, {400, 159}, {400, 400}}) {
        // Nothing but noisy backing, from a single pixel up to 400 by 400. Finding no sheet counts
        // as success and returns the scan unchanged.
        const DrawnPage scan = ToBeCropped(DrawnPage(nWidth, nHeight, Format::GRAY, 20, 200).AddNoise(4));
        const Cropped cropped = Crop(scan);
        EXPECT_EQ(cropped.outcome, SUCCESS);
        EXPECT_TRUE(SamePixels(cropped.page.View(), scan.View())) << nWidth << " x " << nHeight;
    }
}

TEST_P(DeskewCropTest, CropsASingleSheetOnAFlatbed)
{
    DrawnPage scan = SkewedScan();
    scan.ni.InImage.ScanType = FLATBED;
    ExpectSheet(Crop(scan).page, WIDTH, HEIGHT);
    // The same scan with a fourth byte per pixel is not accepted from a flatbed.
    EXPECT_EQ(Crop(scan.As(Format::RGBX)).outcome, (Outcome{ERR_BADVALUE, SS_BITSUNSUPPORTED}));
}

TEST_P(DeskewCropTest, FillsADeadColumnWhereTheFirstPageAsksForIt)
{
    DrawnPage scan = SkewedScan();
    scan.Fill(200, 0, 1, scan.Height(), 128);
    scan.ni.OutImage.BadPixelRemoval = BADPIXELS_FILL;
    EXPECT_EQ(Crop(scan).found.BadPixels, 1);
    // The setting overrules the request in the record, so the column is no longer counted.
    UseSettings("FillBadPixels=0\n");
    EXPECT_EQ(Crop(scan).found.BadPixels, 0);
}

TEST_P(DeskewCropTest, TakesNoStreakOfDirtForTheSideOfTheSheet)
{
    constexpr struct {
        const char *szName;
        int nBacking, nDirt, x, nWidth;
        // With 0.3 the streak starts at row 300 of a scan with 1000 rows and runs to the bottom. 0
        // makes it run over the full height.
        double dFrom = 0; // share of the rows
    } STREAKS[] = {
        {"on black", 20, 70, 12, 2},       {"on gray", 120, 70, 12, 2},
        {"on light gray", 180, 70, 12, 2}, {"at the rim", 20, 90, 0, 3},
        {"wide", 20, 90, 12, 12},          {"dirt that came with the sheet", 20, 90, 12, 3, 0.3},
    };
    for (const auto &c : STREAKS) {
        SCOPED_TRACE(c.szName);
        DrawnPage scan = SkewedScan(Format::GRAY, {.dAngle = 1, .backing = c.nBacking});
        const int yFirst = int(c.dFrom * scan.Height());
        scan.Fill(c.x, yFirst, c.nWidth, scan.Height() - yFirst, c.nDirt);
        const Cropped cropped = Crop(scan);
        // A streak mistaken for the side of the sheet would make the page too wide.
        ExpectSheet(cropped.page, WIDTH, HEIGHT);
        EXPECT_EQ(cropped.found.BadPixels, 0); // it was not asked for
    }
}

TEST_P(DeskewCropTest, StaysOpenAfterARefusal)
{
    const DrawnPage scan = SkewedScan();
    const DrawnPage expected = Crop(scan).page;
    // The two ways of the fixture answer an unsupported resolution or width with different codes.
    const Outcome unsupported = s_bBare ? UNSUPPORTED_FUNCTION : UNSUPPORTED_SCAN_MODE;
    const struct {
        const char *szName;
        void (*pfnSpoil)(NIINIMAGE &);
        Outcome outcome;
    } REFUSALS[] = {
        {"black and white", [](NIINIMAGE &in) { in.ScanMode = BWIMAGE; }, {ERR_BADVALUE, SS_BADSCANMODE}},
        {"scan type", [](NIINIMAGE &in) { in.ScanType = 4; }, {ERR_NOTSUPPORT, SS_ILLEGALDATA}},
        {"4 bits", [](NIINIMAGE &in) { in.BitsPerPixel = 4; }, {ERR_NOTSUPPORT, SS_BADSCANMODE}},
        {"no lines", [](NIINIMAGE &in) { in.Line = 0; }, NO_RECORD},
        {"no pixels", [](NIINIMAGE &in) { in.Pixel = 0; }, {ERR_BADVALUE, SS_ILLEGALDATA}},
        {"no resolution", [](NIINIMAGE &in) { in.YRes = 0; }, {ERR_BADVALUE, SS_ILLEGALDATA}},
        {"49 dpi", [](NIINIMAGE &in) { in.XRes = 49; }, unsupported},
    };
    for (const auto &c : REFUSALS) {
        SCOPED_TRACE(c.szName);
        DrawnPage spoilt = scan;
        c.pfnSpoil(spoilt.ni.InImage);
        const Cropped refused = Crop(spoilt);
        EXPECT_EQ(refused.outcome, c.outcome);
        EXPECT_FALSE(refused.page);
        // The good scan is cropped again after each refusal. Equal bytes show that the refused
        // call left neither a lock nor any state behind.
        EXPECT_TRUE(SamePixels(Crop(scan).page.View(), expected.View()));
    }
    // 65536 is the first width that no longer fits into 16 bits.
    EXPECT_EQ(Crop(ToBeCropped(DrawnPage(65536, 40, Format::GRAY, 20, 50))).outcome, unsupported);
    NIDATA ni = scan.ni;
    Result result;
    EXPECT_EQ(Call(DeskewCrop, nullptr, &result.pDes, &ni), NO_BUFFER);
    EXPECT_EQ(Call(DeskewCrop, scan.data(), nullptr, &ni), NO_BUFFER);
    EXPECT_EQ(Call(DeskewCrop, scan.data(), &result.pDes, nullptr), NO_RECORD);
}

TEST_P(DeskewCropTest, StaysOpenForOtherThreadsAfterAFault)
{
    const DrawnPage scan = SkewedScan();
    const DrawnPage expected = Crop(scan).page;
    // Used first as the source and then as the destination, so one call faults while reading and
    // the other while writing.
    const ShortBuffer tooShort;
    NIDATA ni = scan.ni;
    Result result;
    EXPECT_EQ(Call(DeskewCrop, tooShort.get(), &result.pDes, &ni), FAULTED);
    std::uint8_t *pShort = tooShort.get();
    EXPECT_EQ(Call(DeskewCrop, scan.data(), &pShort, &ni), FAULTED); // between the analysis and the read-out

    std::array<DrawnPage, 3> pages;
    {
        // The threads join when this vector goes out of scope, so the pages are complete before
        // they are compared. Work from other threads is needed because a lock still held by this
        // one might let its owner in again.
        std::vector<std::jthread> threads;
        for (DrawnPage &page : pages)
            threads.emplace_back([&] { page = Crop(scan).page; });
    }
    for (const DrawnPage &page : pages)
        EXPECT_TRUE(SamePixels(page.View(), expected.View()));
}

TEST_P(DeskewCropTest, ReportsThatThereIsNoMemoryForTheResult)
{
    const DrawnPage scan = SkewedScan();
    {
        // The limit ends with the block, and the crop after it shows that the failure has not
        // lasted.
        const ScarceMemory none(0);
        EXPECT_EQ(Crop(scan).outcome, NO_MEMORY);
    }
    ExpectSheet(Crop(scan).page, WIDTH, HEIGHT);
}

TEST_P(DeskewCropTest, LeavesItsTracesWhileDebugging)
{
    DrawnPage scan = SkewedScan();
    // The names of the images carry the last four digits of the page number, so 12345 appears as
    // 2345.
    scan.ni.InImage.CurPages = 12345;
    // Must be in place before the crop. The two flags ask for the images and are combined with a
    // log level of 5.
    const DebugLog log(DEBUG_IMAGES | DEBUG_MARKED | 5);
    ASSERT_EQ(Crop(scan).outcome, SUCCESS);
    for (const char *szName :
         {"QMCDC_2345_pSrc.tif", "QMCDC_ScaledImage_Lum.tif", "QMCDC_Edge.tif", "QMCDC_2345_pDes.tif"})
        EXPECT_FALSE(log.Text(szName).empty()) << szName;
    const std::string text = log.Text();
    // One of the lines depends on the way of the fixture, since each enters the crop through a
    // different function.
    for (const char *szLine :
         {"Background information: IsRearSide=0, nDoGetBackground=1\n",
          s_bBare ? "cdcCropDeskewCont_2D In: nDoCropping=1\n" : "m2sCarrierSheet_2D In: nDoCropping=1\n",
          "cdcSetScanInfo In: EdgeFillT=0.020000\n", "INT_DeskewCrop Out: msg=0, status=0\n"})
        EXPECT_NE(text.find(szLine), std::string::npos) << szLine;
}
