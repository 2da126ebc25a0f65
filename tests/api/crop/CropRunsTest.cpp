// Runs of several sheets and of two sides.
#include "api/crop/CropTestSupport.h"
#include "crop/Inside.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace
{
using CropRun = CropBothWays;

// At 200 dots the sheet is 4 by 5 inches, and an upright one has 120 pixels of backing on either
// side of the scan.
constexpr int WIDTH = 800, HEIGHT = 1000, DPI = 200, SCAN_WIDTH = 1040;

// The lines that one side's sensor delivers for several sheets. A page ends a little after the middle of its sheet's
// bottom edge has passed, as a paper sensor has it.
struct Stream {
    // Holds the lines of all sheets in one image; pageEnds and nNextLine are row numbers in it.
    // CropNext moves nNextLine on, so the sheets of a stream have to be taken in order.
    DrawnPage lines;
    std::vector<int> pageEnds = {};
    int nNextLine = 0;
};

Stream StreamOf(const std::vector<double> &angles, int nGap)
{
    Stream stream{
        ToBeCropped(DrawnPage(SCAN_WIDTH, 400 + int(angles.size()) * (HEIGHT + nGap), Format::GRAY, 20, DPI))};
    int nMiddle = 150 + HEIGHT / 2;
    for (const double dAngle : angles) {
        // Without noise the backing is exactly 20 here, which lets the copy below tell it from the
        // sheet.
        const DrawnPage sheet = ScanOf(MarkedSheet(WIDTH, HEIGHT), {.dAngle = dAngle, .nMargin = 2, .nNoise = 0});
        const ConstPage from = sheet.View();
        const Page to = stream.lines.View().Region((SCAN_WIDTH - from.nWidth) / 2, nMiddle - from.nHeight / 2, 0, 0);
        // Backing is skipped because the boxes around tilted sheets can overlap: at 9 degrees a
        // box is about 1113 lines high, but with a gap of 100 the sheets are only 1100 apart.
        // Copying it would wipe out a corner of the sheet before.
        for (int y = 0; y < from.nHeight; ++y)
            for (int x = 0; x < from.nWidth; ++x)
                if (from.Row(y)[x] != 20)
                    to.Row(y)[x] = from.Row(y)[x];
        stream.pageEnds.push_back(nMiddle + HEIGHT / 2 + 24);
        nMiddle += HEIGHT + nGap;
    }
    // Noise comes once, after all sheets are in place, so that sheets and backing get it alike and
    // no seams show.
    stream.lines.AddNoise(4);
    stream.lines.ni.InImage.BackgroundColor = 20;
    return stream;
}

// What the first of the two calls leaves behind and the second one needs: the updated record and
// the number of following lines asked for. The -1 stands until the call writes a number.
struct Analysed {
    Outcome outcome;
    NIDATA ni;
    DocInfo found = {};
    std::int32_t lRequested = -1;
};

// Works on a copy of the record, so a caller can analyse the same page again with its own record
// unchanged.
Analysed Analyse(const std::uint8_t *pSrc, const NIDATA &ni)
{
    Analysed page{{}, ni};
    std::uint8_t *pUntouched = nullptr;
    page.outcome.lResult =
        DeskewCropCont(pSrc, &pUntouched, &page.ni, &page.found, &page.outcome.lStatus, &page.lRequested);
    return page;
}

// Second half of a crop, after Analyse. Takes the page by value, so that one analysis can be read
// out several times in a test. Without following lines it reports 0 of them, whatever the analysis
// asked for. The outcome is that of this call alone; only the found values come from the analysis.
Cropped ReadOut(const std::uint8_t *pSrc, Analysed page, const std::uint8_t *pFollowing = nullptr)
{
    Result result;
    Outcome outcome;
    outcome.lResult = GetDeskewCropContImage(pSrc, &result.pDes, &page.ni, pFollowing, &outcome.lStatus,
                                             pFollowing ? page.lRequested : 0);
    return {outcome, page.found, CopyOfResult(result, page.ni)};
}

// Crops the next sheet as a scanner would deliver it: analyse the lines up to the page end, then
// read out with the lines that follow. A sheet must be taken once and in turn, since each call
// starts where the one before stopped.
Cropped CropNext(Stream &stream, std::size_t nSheet, int nPage, int *pnRequested = nullptr)
{
    const int nEnd = stream.pageEnds[nSheet];
    NIDATA ni = stream.lines.ni;
    ni.InImage.Line = std::uint32_t(nEnd - stream.nNextLine);
    ni.InImage.CurPages = std::uint16_t(nPage);
    const std::uint8_t *pPage = stream.lines.View().Row(stream.nNextLine);
    const Analysed analysed = Analyse(pPage, ni);
    EXPECT_EQ(analysed.outcome, SUCCESS);
    stream.nNextLine = nEnd + analysed.lRequested;
    if (pnRequested)
        *pnRequested = analysed.lRequested;
    const Cropped cropped = ReadOut(pPage, analysed, stream.lines.View().Row(nEnd));
    EXPECT_EQ(cropped.page.Width(), int(analysed.ni.OutImage.ImageWidth));
    EXPECT_EQ(cropped.page.Height(), int(analysed.ni.OutImage.ImageHeight));
    return cropped;
}

DrawnPage PageOfRun(double dAngle, int nPage, int nScanType = SIMPLEX, int nWidth = WIDTH)
{
    DrawnPage scan = ToBeCropped(ScanOf(MarkedSheet(nWidth, HEIGHT), {.dAngle = dAngle}));
    scan.ni.InImage.CurPages = std::uint16_t(nPage);
    scan.ni.InImage.ScanType = std::uint8_t(nScanType);
    return scan;
}
} // namespace

RUN_BOTH_WAYS(CropRun);

TEST_P(CropRun, GivesEverySheetOfAStream)
{
    const std::vector<double> angles = {7, 7.5, 0, -6, 2};
    Stream stream = StreamOf(angles, 120);
    for (std::size_t i = 0; i < angles.size(); ++i) {
        SCOPED_TRACE(i);
        int nRequested = 0;
        const Cropped cropped = CropNext(stream, i, int(i) + 1, &nRequested);
        // Lines by which the lowest corner lies below the page end, which comes 24 lines after the
        // middle of the bottom edge. At 7 degrees this is 400 * sin(7) - 24, about 25, so between
        // 25 and 69 lines may be asked for; an upright sheet may ask for 21 at most.
        const double dCornerBelowPage = WIDTH / 2 * std::sin(std::abs(angles[i]) * std::numbers::pi / 180) - 24;
        // The lines asked for are kept for the next sheet, and in a simplex run nothing may be
        // kept for the other side.
        EXPECT_EQ(CarriedLines(false), nRequested);
        EXPECT_EQ(CarriedLines(true), 0);
        EXPECT_GE(nRequested, dCornerBelowPage);
        EXPECT_LE(nRequested, dCornerBelowPage + 45);
        EXPECT_NEAR(cropped.found.SkewAngle, angles[i], 0.3);
        ExpectSheet(cropped.page, WIDTH, HEIGHT);
    }
}

// With a gap of 60 and the page end 24 lines after the sheet, only 36 lines of backing separate an
// upright sheet's page end from the next sheet.
TEST_P(CropRun, FindsSheetsThatFollowClosely)
{
    const std::vector<double> angles = {0, 0, 0.8, -0.8, -2, -2};
    Stream stream = StreamOf(angles, 60);
    for (std::size_t i = 0; i < angles.size(); ++i) {
        SCOPED_TRACE(i);
        const Cropped cropped = CropNext(stream, i, int(i) + 1);
        EXPECT_NEAR(cropped.found.SkewAngle, angles[i], 0.2);
        ExpectSheet(cropped.page, WIDTH, HEIGHT);
    }
}

// At 9 degrees and a gap of 100 the next sheet's top corner appears about 20 lines after the page
// end, while this sheet's lowest corner lies about 32 lines after it. The lines asked for thus
// contain the start of the next sheet, which must be found again from the carried lines.
TEST_P(CropRun, FindsTheCornerThatCameWithTheSheetBefore)
{
    const std::vector<double> angles = {9, 9, 9};
    Stream stream = StreamOf(angles, 100);
    for (std::size_t i = 0; i < angles.size(); ++i) {
        SCOPED_TRACE(i);
        ExpectSheet(CropNext(stream, i, int(i) + 1).page, WIDTH, HEIGHT);
    }
}

TEST_P(CropRun, KeepsTheTwoSidesApart)
{
    for (const int nSidesApart : {0, AUTOCROP_SIDES_APART}) {
        // The rear's angles are the front's with the sign turned, as the two sides of one sheet
        // show them.
        PerSide<Stream> streams = {StreamOf({6, -3, 7}, 120), StreamOf({-6, 3, -7}, 120)};
        for (Stream &stream : streams) {
            stream.lines.ni.InImage.ScanType = DUPLEX;
            stream.lines.ni.OutImage.AutoCrop |= nSidesApart;
        }
        for (int i = 0; i < 3; ++i) {
            SCOPED_TRACE(std::to_string(nSidesApart) + ", sheet " + std::to_string(i));
            const Cropped front = CropNext(streams[CDC_FRONT], i, 2 * i + 1);
            const Cropped rear = CropNext(streams[CDC_REAR], i, 2 * i + 2);
            ExpectSheet(front.page, WIDTH, HEIGHT);
            ExpectSheet(rear.page, WIDTH, HEIGHT);
            // Equal to the last digit, not merely near: without the flag the rear takes over its
            // front's angle, mirrored, and its size. With the flag each side only has to be right
            // by itself.
            if (!nSidesApart) {
                EXPECT_EQ(+rear.found.SkewAngle, -front.found.SkewAngle);
                EXPECT_EQ(rear.page.Width(), front.page.Width());
                EXPECT_EQ(rear.page.Height(), front.page.Height());
            }
        }
    }
}

// The rear is nothing but noisy backing, so the size of its crop can come only from the front that
// was cropped just before it.
TEST_P(CropRun, CropsARearThatShowsNothingLikeItsFront)
{
    const DrawnPage front = PageOfRun(4, 1, DUPLEX);
    DrawnPage rear = front;
    rear.Fill(0, 0, rear.Width(), rear.Height(), 20).AddNoise(4).ni.InImage.CurPages = 2;
    const DrawnPage croppedFront = Crop(front).page, croppedRear = Crop(rear).page;
    EXPECT_EQ(croppedRear.Width(), croppedFront.Width());
    EXPECT_EQ(croppedRear.Height(), croppedFront.Height());
}

TEST_P(CropRun, TurnsAFrontByItselfAndAnEmptyRearLikeItWhateverCameBefore)
{
    // In place of sheet 2's rear and front, as where a caller drops blank sides or a rear is hardly scanned.
    const DrawnPage front = PageOfRun(4, 1, DUPLEX);
    // Each case puts a page between front 1 and front 5 that breaks the usual order: front 3
    // without rear 2, or a rear 2 of only 100 lines.
    const struct {
        const char *szName;
        int nPage, nLines;
    } BEFORE[] = {{"a front", 3, front.Height()}, {"a short rear", 2, 100}};
    for (const auto &c : BEFORE) {
        SCOPED_TRACE(c.szName);
        ResetCrop();
        DrawnPage page = front;
        ASSERT_EQ(Crop(page).outcome, SUCCESS);
        page.ni.InImage.CurPages = std::uint16_t(c.nPage);
        page.ni.InImage.Line = std::uint32_t(c.nLines);
        ASSERT_EQ(Crop(page).outcome, SUCCESS);

        // Assigning the front anew also restores the line count that the case above may have cut
        // to 100.
        page = front;
        page.ni.InImage.CurPages = 5;
        const float fFront = Crop(page).found.SkewAngle;
        EXPECT_NEAR(fFront, 4, 0.2);
        page.Fill(0, 0, page.Width(), page.Height(), 20).AddNoise(4).ni.InImage.CurPages = 6;
        // The empty rear has no angle of its own, so it must have exactly the mirrored one of page
        // 5.
        EXPECT_EQ(+Crop(page).found.SkewAngle, -fFront);
    }
}

// Front 1 is 500 pixels wide and front 3 is refused for its resolution. Rear 4 must then come out
// 800 wide, by its own measure, and not with the size left over from front 1.
TEST_P(CropRun, CropsARearByItselfWhoseFrontHasFailed)
{
    ExpectSheet(Crop(PageOfRun(-3, 2, DUPLEX)).page, WIDTH, HEIGHT);
    ASSERT_EQ(Crop(PageOfRun(2, 1, DUPLEX, 500)).outcome, SUCCESS);
    DrawnPage refused = PageOfRun(3, 3, DUPLEX);
    refused.ni.InImage.XRes = 10;
    ASSERT_TRUE(Crop(refused).outcome.Failed());
    ExpectSheet(Crop(PageOfRun(-3, 4, DUPLEX)).page, WIDTH, HEIGHT);
}

TEST_P(CropRun, BeginsAnewWithAPageOfAnotherKind)
{
    const auto crop = [](const DrawnPage &scan) { return ReadOut(scan.data(), Analyse(scan.data(), scan.ni)).page; };
    DrawnPage finer = PageOfRun(3, 2);
    finer.ni.InImage.XRes = finer.ni.InImage.YRes = 300;
    // Each page differs from the ordinary one in a single trait: width, pixel format or
    // resolution.
    for (const DrawnPage &other : {PageOfRun(3, 2, SIMPLEX, 1100), PageOfRun(3, 2).As(Format::RGB), finer}) {
        ResetCrop();
        const DrawnPage alone = crop(other);
        ASSERT_TRUE(alone);
        ExpectSheet(crop(PageOfRun(3, 1)), WIDTH, HEIGHT);
        // No reset comes before this crop, so identical pixels show that nothing of the ordinary
        // page went into it, neither carried lines nor a measured backing.
        EXPECT_TRUE(SamePixels(crop(other).View(), alone.View()));
    }
}

TEST_P(CropRun, MeasuresTheBackingOnceUnlessThePageNumberFallsBack)
{
    // Crops one page on a backing of the given level and returns the level that the engine holds
    // afterwards, which may stem from an earlier page. A height of 0 means the whole scan.
    const auto backingAfter = [](int nLevel, int nPage, int nHeight = 0) {
        DrawnPage scan = ToBeCropped(ScanOf(MarkedSheet(WIDTH, HEIGHT), {.backing = nLevel}));
        scan.ni.InImage.CurPages = std::uint16_t(nPage);
        scan.ni.InImage.Line = nHeight ? nHeight : scan.Height();
        EXPECT_EQ(Crop(scan).outcome, SUCCESS);
        return Bank().Backing().backgroundVal;
    };
    EXPECT_NEAR(backingAfter(20, 5), 20, 1);
    EXPECT_NEAR(backingAfter(40, 6), 20, 1);
    // A repeated page number counts as falling back too: the second page 6 is measured anew, while
    // the first one kept the 20 of page 5.
    EXPECT_NEAR(backingAfter(40, 6), 40, 1);
    backingAfter(60, 1, 100); // too small to tell
    EXPECT_NEAR(backingAfter(30, 2), 30, 1);
    // With this setting page 2 is measured again although its number rises, so it gives 40 and not
    // the 20 of page 1.
    UseSettings("CDCResetSettings=1\n");
    EXPECT_NEAR(backingAfter(20, 1), 20, 1);
    EXPECT_NEAR(backingAfter(40, 2), 40, 1);
}

TEST_P(CropRun, AsksForNoFollowingLinesOfPagesTooFineToUseThem)
{
    for (const int nDpi : {400, 600}) {
        constexpr int MARGIN = 60, BEYOND = 40; // so far the lowest corner reaches into the lines after the page
        DrawnPage scan =
            ToBeCropped(ScanOf(MarkedSheet(4 * nDpi, 4 * nDpi, Format::GRAY, nDpi), {.dAngle = 3, .nMargin = MARGIN}));
        // Cuts off the margin below the sheet and 40 lines more, the same at both resolutions, so
        // that only the resolution can decide whether lines are asked for.
        scan.ni.InImage.Line -= MARGIN + BEYOND;
        std::int32_t lLines = -1;
        EXPECT_EQ(DeskewCropCont(scan.data(), nullptr, &scan.ni, nullptr, nullptr, &lLines), 0);
        EXPECT_EQ(lLines > 0, nDpi == 400) << lLines;
    }
}

TEST_P(CropRun, HandsOutOnlyThePageThatWaits)
{
    const DrawnPage front = PageOfRun(3, 1, DUPLEX), rear = PageOfRun(-3, 2, DUPLEX);
    Analysed analysed = Analyse(front.data(), front.ni);
    EXPECT_EQ(ReadOut(front.data(), analysed).outcome, SUCCESS);
    // Reading a page out uses it up, so the same call fails the second time.
    EXPECT_EQ(ReadOut(front.data(), analysed).outcome, s_bBare ? BAD_DATA : ENGINE_FAILED);

    Analyse(front.data(), front.ni);
    Analyse(rear.data(), rear.ni);
    // The rear was analysed last and is the page that waits; the front's record no longer fits it.
    EXPECT_EQ(ReadOut(front.data(), analysed).outcome, (Outcome{ERR_FAILURE, SS_ILLEGALDATA}));

    Analyse(front.data(), front.ni);
    std::int32_t lLines = 0;
    // A call without a page and without places for a result returns 0 and drops the page that
    // waits. In the next test a null page with those places given yields NO_BUFFER.
    EXPECT_EQ(DeskewCropCont(nullptr, nullptr, &analysed.ni, nullptr, nullptr, &lLines), 0);
    EXPECT_EQ(ReadOut(front.data(), analysed).outcome, s_bBare ? BAD_DATA : MODULE_FAILED);

    Analyse(front.data(), front.ni);
    // The record must still describe the page that was analysed; one with 100 pixels less per line
    // is turned down.
    analysed.ni.InImage.Pixel -= 100;
    EXPECT_EQ(ReadOut(front.data(), analysed).outcome, BAD_DATA);
}

// A refused analysis also drops the page that was waiting from the call before, so a caller cannot
// read out an old page after an error.
TEST_P(CropRun, EndsWithEveryRefusal)
{
    const DrawnPage scan = PageOfRun(3, 1);
    const Analysed analysed = Analyse(scan.data(), scan.ni);
    EXPECT_EQ(Analyse(nullptr, scan.ni).outcome, NO_BUFFER);
    EXPECT_TRUE(ReadOut(scan.data(), analysed).outcome.Failed());

    NIDATA ni = scan.ni;
    std::int32_t lLines = 0;
    EXPECT_EQ(DeskewCropCont(scan.data(), nullptr, &ni, nullptr, nullptr, nullptr), ERR_BADVALUE);
    // This good call puts a page in waiting again, so that the refusal on the next line has
    // something to drop.
    EXPECT_EQ(DeskewCropCont(scan.data(), nullptr, &ni, nullptr, nullptr, &lLines), 0);
    EXPECT_EQ(DeskewCropCont(scan.data(), nullptr, nullptr, nullptr, nullptr, &lLines), ERR_BADVALUE);
    EXPECT_TRUE(ReadOut(scan.data(), analysed).outcome.Failed());
}

TEST_P(CropRun, CropsARearByItselfUnlessItsOwnFrontCameLast)
{
    struct Earlier {
        int nPage, nScanType = DUPLEX;
    };
    // The earlier pages are 500 wide and tilted by 5 degrees, the last rear is 800 wide and tilted
    // by 2. Taking over from a wrong front would thus show in both angle and width. In the second
    // case front 1 did come before rear 2, but its rear has already been cropped.
    const struct {
        const char *szName;
        std::vector<Earlier> earlier;
        int nRear;
    } ORDERS[] = {
        {"a job begins with a rear", {{1}, {2}, {3}, {4}}, 2},
        {"after a job of one sheet", {{1}, {2}}, 2},
        {"after a simplex job", {{1}, {1, SIMPLEX}}, 2},
        {"rears come first", {{2}, {1}}, 4},
    };
    for (const auto &c : ORDERS) {
        SCOPED_TRACE(c.szName);
        ResetCrop();
        for (const auto &[nPage, nScanType] : c.earlier)
            ASSERT_EQ(Crop(PageOfRun(nPage % 2 ? 5 : -5, nPage, nScanType, 500)).outcome, SUCCESS);
        const Cropped rear = Crop(PageOfRun(2, c.nRear, DUPLEX));
        EXPECT_NEAR(rear.found.SkewAngle, 2, 0.2);
        ExpectSheet(rear.page, WIDTH, HEIGHT);
    }
}

TEST_P(CropRun, PairsTheSidesAgainAfterARearWithoutFront)
{
    const auto angleOf = [](double dAngle, int nPage) { // all of one width, so that the runs go on
        DrawnPage scan = PageOfRun(dAngle, nPage, DUPLEX);
        // A tilt changes the width of a scan, and a page of another width would begin a new run;
        // hence the fixed frame.
        DrawnPage wide = ToBeCropped(DrawnPage(SCAN_WIDTH, scan.Height() + 200, Format::GRAY, 20, DPI).AddNoise(4));
        CopyPixels(scan.View(), wide.View().Region(0, 200, scan.Width(), scan.Height()));
        wide.ni.InImage.ScanType = DUPLEX;
        wide.ni.InImage.CurPages = std::uint16_t(nPage);
        return +Crop(wide).found.SkewAngle;
    };
    angleOf(1, 1);
    angleOf(-1, 2);
    angleOf(5, 3);
    // Front 3 came last, but the front of rear 6 would be page 5, so the rear keeps its own 2
    // degrees and not -5.
    EXPECT_NEAR(angleOf(2, 6), 2, 0.2);
    const float fFront = angleOf(3, 7);
    EXPECT_NEAR(fFront, 3, 0.2);
    // The rear is drawn at -4 but front 7 gave 3, so an exact -3 shows that it followed its front
    // again.
    EXPECT_EQ(angleOf(-4, 8), -fFront);
}

// Goes past the exported calls and uses the carrier sheet bank directly. The page's own first 9
// lines serve as the following lines, which is enough to see them carried and then cleared by the
// reset.
TEST_P(CropRun, ServesTheSecondBankTooAndIsResetInBoth)
{
    const DrawnPage scan = PageOfRun(3, 1);
    const RowTable rows = MakeRowTable(scan.View());
    CDCStateBank &bank = cdcEngine().carrierSheetBank;
    const CropAnswer answer = AnalyseInRun(CropRequestOf(scan.ni, {}), bank, [&](const CDCRequest &asked) {
        QMCDCSetCSMode(true);
        return CDCAnswer{SUCCESS, QMCropDeskewCont_2D(asked.settings, asked.side, rows, {DPI, DPI})};
    });
    ASSERT_NEAR(answer.nWidth, WIDTH, 12);
    DrawnPage output(answer.nWidth, answer.nHeight);
    ASSERT_EQ(QMReadCDCImage_2D(bank, rows, rows.Rows(0, 9), output.View()).nMessage, MSG_SUCCESS);
    EXPECT_EQ(CarriedLines(false), 9);
    ResetCrop();
    EXPECT_EQ(CarriedLines(false), 0);
    // Asks the second bank itself, because the engine has gone back to the normal bank after the
    // reset.
    EXPECT_FALSE(bank.Run().topImageNext);
    EXPECT_EQ(&cdcEngine().Bank(), &cdcEngine().normalBank);
}

TEST_P(CropRun, PadsEveryPageInItsOwnColour)
{
    for (int nPage = 1; nPage <= 4; ++nPage) {
        const bool bFront = nPage % 2;
        DrawnPage scan = PageOfRun(0, nPage, DUPLEX).As(bFront ? Format::RGB : Format::GRAY);
        NIOUTIMAGE &out = scan.ni.OutImage;
        // The output is 100 pixels wider than the sheet, so the point at 5, 5 lies in the padding.
        // Every page carries white for colour and black for gray; a mix-up of the two, or a colour
        // kept from the other side, would show.
        out.AutoCrop |= AUTOCROP_FIXED_SIZE;
        out.ImageWidth = WIDTH + 100;
        out.ImageHeight = HEIGHT;
        out.Color.BackgroundColorR = out.Color.BackgroundColorG = out.Color.BackgroundColorB = 255;
        out.Gray.BackgroundColor = 0;
        EXPECT_EQ(Crop(scan).page.At(5, 5), Colour(bFront ? 255 : 0)) << nPage;
    }
}

// Pages 3 and 4 are blank and need only succeed. Pages 7 and 8 have the carrier sheet flag turned
// over and pages 9 and 10 have it back, so the run changes its way twice. Every page with a sheet
// must still come out whole.
TEST_P(CropRun, GoesOnAfterAnEmptyPageAndAfterAChangeOfWay)
{
    for (const int nScanType : {SIMPLEX, DUPLEX}) {
        ResetCrop();
        for (int nPage = 1; nPage <= 10; ++nPage) {
            SCOPED_TRACE(std::to_string(nScanType) + ", page " + std::to_string(nPage));
            DrawnPage scan = PageOfRun(nPage % 2 ? 1 : -1, nPage, nScanType, 500);
            const bool bEmpty = nPage == 3 || nPage == 4;
            if (bEmpty)
                scan.Fill(0, 0, scan.Width(), scan.Height(), 20).AddNoise(4);
            if (nPage == 7 || nPage == 8)
                scan.ni.OutImage.AutoCrop ^= AUTOCROP_NO_CARRIER_SHEET;
            const Cropped cropped = Crop(scan);
            ASSERT_EQ(cropped.outcome, SUCCESS);
            if (!bEmpty)
                ExpectSheet(cropped.page, 500, HEIGHT);
        }
    }
}

TEST_P(CropRun, DoesNotBelieveARearThatLiesFarFromItsFront)
{
    const DrawnPage front = PageOfRun(0, 1, DUPLEX);
    DrawnPage rear = PageOfRun(0, 2, DUPLEX);
    // The sheet begins at column 60, so this hides its first 120 columns and its edge seems to lie
    // 0.6 inch further in.
    rear.Fill(0, 0, 60 + DPI * 6 / 10, rear.Height(), 20); // a dark margin passes for backing
    ASSERT_EQ(Crop(front).outcome, SUCCESS);
    const DrawnPage cropped = Crop(rear).page;
    // The hidden strip is still in the crop and its right border still ends on paper. Had the
    // false edge been followed, the crop would begin on paper and run over into the backing.
    EXPECT_LT(cropped.At(DPI / 2, 30).Level(), 40);
    EXPECT_GT(cropped.At(cropped.Width() - 12, 30).Level(), 220);
}

TEST_P(CropRun, FollowsARearThatLiesApartButNotABandThatHidesItsEdge)
{
    // The order of the rows matters: one with bFirst false continues the run of the rows above it
    // and relies on the offset seen there.
    const struct {
        const char *szName;
        int nApart, nNearBand, nFarBand; // pixels
        bool bFirst;                     // of a run
        int nBacking = 20, nShadow = 0;
        int nMissing = 0; // lines at the end of the scan
    } REARS[] = {
        {"far apart", 50, 0, 0, true},
        {"apart", 36, 0, 0, true},
        {"apart like the one before, and a band at the far edge", 36, 0, 36, false},
        {"apart like the ones before, and a band at the near edge", 36, 50, 0, false},
        {"a band at the near edge", 0, 50, 0, true},
        {"a little apart, and a band at the near edge", 16, 50, 0, true},
        {"a band at the near edge, and a shadow at the far one", 0, 50, 0, true, 110, 30},
        {"a band at the near edge, and a scan that ends soon after the sheet", 0, 50, 0, true, 20, 0, 40},
        {"bands at both edges", 0, 50, 40, true},
        {"apart the other way", -24, 0, 0, true},
        {"apart the other way like the one before, and a band at the near edge", -24, 60, 0, false},
    };
    int nPage = 1;
    for (const bool bSideways : {false, true}) {
        for (const auto &c : REARS) {
            DrawnPage front = ToBeCropped(ScanOf(MarkedSheet(WIDTH, HEIGHT), {.backing = c.nBacking}));
            front.ni.InImage.ScanType = DUPLEX;
            front.ni.InImage.Line -= c.nMissing;
            const int nWidth = front.Width(), nHeight = front.Height();
            SCOPED_TRACE(std::string(c.szName) + (bSideways ? ", sideways" : ", downwards"));
            const int dx = bSideways ? c.nApart : 0, dy = c.nApart - dx, nSheet = 60 + c.nApart;
            DrawnPage rear = front;
            const int nPixels = int(rear.pixels.size()); // backing that leaves the scan comes back at the other end
            // Moves the image down by dy rows and right by dx pixels; for a dy of 36, row 0 lands
            // on row 36. The remainder keeps the start within the image when the offset is
            // negative.
            std::rotate(rear.pixels.begin(), rear.pixels.begin() + (nPixels - dy * nWidth - dx) % nPixels,
                        rear.pixels.end());
            const auto hide = [&](int nFrom, int nLength) {
                bSideways ? rear.Fill(nFrom, 0, nLength, nHeight, c.nBacking)
                          : rear.Fill(0, nFrom, nWidth, nLength, c.nBacking);
            };
            hide(nSheet, c.nNearBand);
            hide(nSheet + (bSideways ? WIDTH : HEIGHT) - c.nFarBand, c.nFarBand);
            // The shadow rises from 80 to 109 and so fades into the backing of 110 without a clear
            // edge.
            for (int i = 0; i < c.nShadow; ++i)
                bSideways ? rear.Fill(60 + WIDTH + i, 60, 1, HEIGHT, 80 + i)
                          : rear.Fill(60, 60 + HEIGHT + i, WIDTH, 1, 80 + i);
            // Going back to page 1 begins a new run; otherwise the numbers go on by one sheet,
            // such as 3 and 4 after 1 and 2.
            nPage = c.bFirst ? 1 : nPage + 2;
            front.ni.InImage.CurPages = std::uint16_t(nPage);
            rear.ni.InImage.CurPages = std::uint16_t(nPage + 1);
            ASSERT_EQ(Crop(front).outcome, SUCCESS);
            const DrawnPage cropped = Crop(rear).page;
            for (const int x : {-12, 12}) // within the black square
                for (const int y : {-12, 12})
                    EXPECT_LT(cropped.At(DPI / 2 + x, DPI / 2 + y).Level(), 20) << x << ", " << y;
            // With a band at the far edge this corner is painted as backing, so it can be expected
            // to show paper only without one.
            if (c.nFarBand == 0) {
                EXPECT_GT(cropped.At(cropped.Width() - 12, cropped.Height() - 12).Level(), 220);
            }
            if (c.nNearBand + c.nFarBand == 0)
                ExpectSheet(cropped, WIDTH, HEIGHT);
        }
    }
}

TEST_P(CropRun, FollowsRearsThatLieLowerOnEverySheetOfAStream)
{
    constexpr int APART = DPI / 4;
    for (int nPage = 1; nPage <= 5; nPage += 2) {
        SCOPED_TRACE(nPage);
        const DrawnPage front = PageOfRun(0, nPage, DUPLEX);
        DrawnPage rear = PageOfRun(0, nPage + 1, DUPLEX);
        // The rear is its front 50 lines lower. The sheet has 60 lines of margin, so it stays
        // within the scan.
        CopyPixels(front.View().Region(0, 0, front.Width(), front.Height() - APART),
                   rear.View().Region(0, APART, front.Width(), front.Height() - APART));
        for (const DrawnPage *pSide : {&front, &std::as_const(rear)})
            ExpectSheet(ReadOut(pSide->data(), Analyse(pSide->data(), pSide->ni)).page, WIDTH, HEIGHT);
    }
}

TEST_P(CropRun, FindsTheRearAfterASheetWhoseFrontHidesItsTopEdge)
{
    PerSide<Stream> streams = {StreamOf({0, 0, 0}, 80), StreamOf({0, 0, 0}, 80)};
    for (Stream &stream : streams)
        stream.lines.ni.InImage.ScanType = DUPLEX;
    streams[CDC_FRONT].lines.Fill(0, 150, SCAN_WIDTH, 50, 20); // a heading as dark as the backing
    for (int i = 0; i < 3; ++i) {
        SCOPED_TRACE(i);
        CropNext(streams[CDC_FRONT], i, 2 * i + 1);
        const Cropped rear = CropNext(streams[CDC_REAR], i, 2 * i + 2);
        if (i > 0)
            ExpectSheet(rear.page, WIDTH, HEIGHT);
    }
}

TEST_P(CropRun, FollowsARearWhoseLastPrintPassesForItsEndOnALightBacking)
{
    constexpr int APART = DPI / 4, MARGIN = 30;
    DrawnPage front = ToBeCropped(ScanOf(MarkedSheet(WIDTH, HEIGHT), {.backing = 240, .nMargin = MARGIN}));
    front.ni.InImage.ScanType = DUPLEX;
    for (const int y : {MARGIN - 4, MARGIN + HEIGHT}) // the sheet's shadow
        front.Fill(MARGIN, y, WIDTH, 4, 170);
    DrawnPage rear = front;
    const int nWidth = front.Width(), nHeight = front.Height();
    CopyPixels(front.View().Region(0, 0, nWidth, nHeight - APART),
               rear.View().Region(0, APART, nWidth, nHeight - APART));
    rear.Fill(0, 0, nWidth, APART, 240).Fill(MARGIN, nHeight - 200, WIDTH, 200, 235).ni.InImage.CurPages = 2;
    ASSERT_EQ(Crop(front).outcome, SUCCESS);
    const DrawnPage cropped = Crop(rear).page;
    for (const int y : {-12, 12}) // within the black square
        EXPECT_LT(cropped.At(DPI / 2, DPI / 2 + y).Level(), 20) << y;
}

TEST_P(CropRun, FollowsARearThatHasPartlyLeftTheScan)
{
    // In both scans the offset is larger than the margin, so the rear's far edge is gone: 50
    // against 20 pixels loses 30, and 66 against 30 loses 36.
    const struct {
        const char *szName;
        int nApart, nMargin, nBacking;
        bool bLine; // of print where the front ends, at which the search for the border stops
    } SCANS[] = {{"found at the rim", DPI / 4, 20, 20, false}, {"found at print", DPI / 3, 30, 110, true}};
    for (const auto &c : SCANS) {
        DrawnPage front =
            ToBeCropped(ScanOf(MarkedSheet(WIDTH, HEIGHT), {.backing = c.nBacking, .nMargin = c.nMargin}));
        front.ni.InImage.ScanType = DUPLEX;
        const int nWidth = front.Width(), nHeight = front.Height();
        for (const bool bSideways : {false, true}) {
            SCOPED_TRACE(std::string(c.szName) + (bSideways ? ", sideways" : ", downwards"));
            const int dx = bSideways ? c.nApart : 0, dy = c.nApart - dx;
            DrawnPage rear = front;
            rear.Fill(0, 0, nWidth, nHeight, c.nBacking).AddNoise(4);
            CopyPixels(front.View().Region(0, 0, nWidth - dx, nHeight - dy),
                       rear.View().Region(dx, dy, nWidth - dx, nHeight - dy));
            if (c.bLine)
                rear.Fill(bSideways ? nWidth - c.nMargin : 150, bSideways ? 150 : nHeight - c.nMargin,
                          bSideways ? 4 : WIDTH - 200, bSideways ? HEIGHT - 200 : 4, 30);
            for (const int nPage : {1, 3}) { // on the first page of a run the search goes on to the rim
                front.ni.InImage.CurPages = std::uint16_t(nPage);
                rear.ni.InImage.CurPages = std::uint16_t(nPage + 1);
                ASSERT_EQ(Crop(front).outcome, SUCCESS);
                const DrawnPage cropped = Crop(rear).page;
                // Paper near the corner and the square in its place show that the crop moved with
                // the rear; at the front's place this point would still be backing.
                EXPECT_GT(cropped.At(12, 12).Level(), 220);
                EXPECT_LT(cropped.At(DPI / 2, DPI / 2).Level(), 20);
            }
        }
    }
}

TEST_P(CropRun, KeepsTheBlankEndsOfASheetThatReachesBeyondAGrayScan)
{
    // Print begins only 300 pixels inside the sheet, so a search that held on to the print would
    // cut off up to 300 lines at each end.
    constexpr int BLANK = 300, ROOM = DPI, GONE = 40; // pixels without print, of backing, and outside the scan
    DrawnPage sheet(WIDTH, HEIGHT, Format::GRAY, 235, DPI);
    sheet.Print(DPI / 3, BLANK, WIDTH - 2 * DPI / 3, HEIGHT - 2 * BLANK);
    const DrawnPage bed = ScanOf(sheet, {.backing = 120, .nMargin = ROOM});
    const struct {
        const char *szName;
        int nGoneAbove, nGoneBelow;
        bool bDirty = false; // two streaks across the sheet
    } SCANS[] = {
        {"all in sight", 0, 0},
        {"ends within the sheet", 0, ROOM + GONE},
        {"begins within the sheet", ROOM + GONE, 0},
        {"all in sight, and dirt on the glass", 0, 0, true},
    };
    for (const bool bStream : {false, true}) {
        int nPage = 0;
        for (const auto &c : SCANS) {
            SCOPED_TRACE(std::string(c.szName) + (bStream ? ", in a stream" : ""));
            // Skipped before the page number is raised, so the stream's numbers stay without a
            // gap.
            if (bStream && c.nGoneAbove > 0)
                continue; // it would have begun on the page before
            const int nHeight = bed.Height() - c.nGoneAbove - c.nGoneBelow;
            DrawnPage scan = ToBeCropped(DrawnPage(bed.View().Region(0, c.nGoneAbove, bed.Width(), nHeight), DPI));
            // The streaks run over backing and sheet alike, from the first line to the last, and
            // must not stretch the crop. A width of 0 paints nothing.
            for (const int x : {400, 600})
                scan.Fill(x, 0, c.bDirty ? DPI / 4 : 0, nHeight, 160);
            scan.ni.InImage.CurPages = std::uint16_t(++nPage);
            const Cropped cropped = bStream ? ReadOut(scan.data(), Analyse(scan.data(), scan.ni)) : Crop(scan);
            // A sheet cut by the scan keeps the 960 lines that are in sight, and a whole one its
            // 1000, each within 20.
            EXPECT_NEAR(cropped.page.Height(), c.nGoneAbove + c.nGoneBelow > 0 ? HEIGHT - GONE : HEIGHT, DPI / 10);
        }
    }
}
