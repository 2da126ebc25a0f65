/*
 * Draws the front and the rear of a page, has them merged into one image, and checks where each
 * side lands, how it is turned and what fills the gaps. The settings of a merge sit in the record
 * of the first scan, so a test changes that record and merges the same pair again. A small square
 * on each side survives cropping and turning, and reading it back from the result tells side and
 * direction at once. Refused calls go straight to the export instead, with one fault at a time,
 * and a good merge afterwards must still give the same pixels.
 */
#include "carrier/SheetTestSupport.h"
#include "support/DebugLog.h"
#include "support/Scans.h"
#include "support/ShortBuffer.h"

namespace
{
using MergeExport = SheetFixture;

constexpr int WIDTH = 300, HEIGHT = 400;
// MarksOf relies on these distances: a level below 205 (PAPER - 30) is a mark, and one below 60
// (REAR_MARK / 2) is the front's. Bring the three levels closer together and noise or smoothing
// can turn an F into an R.
constexpr int FRONT_MARK = 0, REAR_MARK = 120, PAPER = 235;

// A square in the top left corner tells the side and which way up it is.
DrawnPage Side(int nMark, int nWidth = WIDTH, int nHeight = HEIGHT, Format format = Format::GRAY)
{
    // The mark covers columns and rows 30 to 69, so the point 46 that MarksOf reads stays inside
    // it even if the crop is off by a dozen pixels.
    return DrawnPage(nWidth, nHeight, format, PAPER, SHEET_DPI).Fill(30, 30, 40, 40, nMark);
}

// The front is in the middle of the scan, and the rear at its top left corner.
PerSide<DrawnPage> BareSides(const DrawnPage &front = Side(FRONT_MARK), const DrawnPage &rear = Side(REAR_MARK),
                             double dAngle = 2)
{
    // The sides lean opposite ways, so one common angle cannot straighten both.
    PerSide<DrawnPage> scans = {ScanOf(front, {.dAngle = dAngle}), ScanOf(rear, {.dAngle = -dAngle})};
    // The rear gets a canvas of the front's scan size, since both sides of a merge share one
    // record. Its own scan has to fit into that canvas, so the rear may not be drawn larger than
    // the front. The old pixels are copied before scans[1] is replaced, because they are the
    // source.
    DrawnPage second = DrawnPage(scans[0]).Fill(0, 0, scans[0].Width(), scans[0].Height(), 20).AddNoise(4);
    CopyPixels(scans[1].View(), second.View().Region(0, 0, scans[1].Width(), scans[1].Height()));
    scans[1] = second;
    // Only the front's record is filled in. The rear's is a copy from before these lines, so a
    // test that crops the rear alone must copy the record over first.
    NIDATA &ni = scans[0].ni;
    ni.InImage.ScanType = DUPLEX;
    ni.InImage.BackgroundColor = 20;
    ni.OutImage.AutoCrop = AUTOCROP_CROP;
    ni.OutImage.Rotate = ROTATE_DESKEW;
    // Padding of 180 differs clearly from the backing of 20 and the paper of 235, so a single
    // pixel tells which of the three it shows.
    ni.OutImage.Gray.BackgroundColor = 180;
    return scans;
}

// For each half, left or top first: F or R, and the corner of its mark, counted clockwise from 0 at the top left.
std::string MarksOf(const DrawnPage &page, bool bStacked)
{
    // Both halves are taken to be equally large. Sides of different sizes would put the dividing
    // line, and with it the points read, in the wrong place.
    const int nWidth = page.Width() / (bStacked ? 1 : 2), nHeight = page.Height() / (bStacked ? 2 : 1);
    const CDCPoint corners[] = {{46, 46}, {nWidth - 46, 46}, {nWidth - 46, nHeight - 46}, {46, nHeight - 46}};
    std::string marks;
    // An empty page gives an empty string, so a failed merge shows up as a mismatch and no pixel
    // is read.
    for (int nHalf = 0; page && nHalf < 2; ++nHalf)
        for (int i = 0; i < 4; ++i) {
            const int nLevel =
                page.At(corners[i].x + (bStacked ? 0 : nHalf * nWidth), corners[i].y + (bStacked ? nHalf * nHeight : 0))
                    .Level();
            // Each mark found adds two characters, and an unmarked corner adds none. A lost mark
            // therefore gives a shorter string, and a stray dark corner a longer one.
            if (nLevel < PAPER - 30)
                marks += {nLevel < REAR_MARK / 2 ? 'F' : 'R', char('0' + i)};
        }
    return marks;
}
} // namespace

TEST_F(MergeExport, PutsBothSidesTheRightWayRound)
{
    // One row can be followed by hand: a vertical merge turns the rear round, which gives F0 above
    // R2. A quarter turn clockwise then brings the top to the right, so the rear comes first, and
    // each corner moves on by one: "R3F1". MERGE_REAR_FIRST without MERGE_FIXED_ORDER changes
    // nothing, as its row shows.
    constexpr struct {
        int nBits, nRotate;
        bool bStacked;
        const char *szMarks;
    } CASES[] = {
        {0, ROTATE_DESKEW, false, "F0R0"},
        {MERGE_REAR_90, ROTATE_DESKEW, false, "F0R1"},
        {MERGE_REAR_180, ROTATE_DESKEW, false, "F0R2"},
        {MERGE_REAR_270, ROTATE_DESKEW, false, "F0R3"},
        {MERGE_FIXED_ORDER | MERGE_REAR_FIRST, ROTATE_DESKEW, false, "R0F0"},
        {MERGE_FIXED_ORDER | MERGE_REAR_FIRST, ROTATE_DESKEW_180, false, "F2R2"},
        {MERGE_REAR_FIRST, ROTATE_DESKEW, false, "F0R0"},
        {0, ROTATE_DESKEW_90, true, "F1R1"},
        {0, ROTATE_DESKEW_180, false, "R2F2"},
        {0, ROTATE_DESKEW_270, true, "R3F3"},
        {MERGE_TURN_EACH_SIDE, ROTATE_DESKEW_90, false, "F1R0"},
        {MERGE_VERTICAL, ROTATE_DESKEW, true, "F0R2"},
        {MERGE_VERTICAL | MERGE_NO_FLIP, ROTATE_DESKEW, true, "F0R0"},
        {MERGE_VERTICAL | MERGE_REAR_180, ROTATE_DESKEW, true, "F0R0"},
        {MERGE_VERTICAL, ROTATE_DESKEW_90, false, "R3F1"},
        {MERGE_VERTICAL | MERGE_TURN_EACH_SIDE, ROTATE_DESKEW_180, true, "F2R0"},
        {MERGE_VERTICAL | MERGE_NO_FLIP | MERGE_FIXED_ORDER | MERGE_REAR_FIRST, ROTATE_DESKEW_180, true, "F2R2"},
    };
    for (const Format format : {Format::GRAY, Format::RGB}) {
        // Square pages keep their size in a quarter turn, so the width is 300 for stacked sides
        // and 600 for sides next to each other, whatever the angle.
        PerSide<DrawnPage> scans =
            BareSides(Side(FRONT_MARK, WIDTH, WIDTH, format), Side(REAR_MARK, WIDTH, WIDTH, format));
        scans[0].ni.OutImage.OutMode = format == Format::RGB ? COLORIMAGE_XRGB : 0;
        for (const auto &c : CASES) {
            SCOPED_TRACE(testing::Message() << c.nBits << ", " << c.nRotate);
            scans[0].ni.OutImage.Rotate = std::uint8_t(c.nRotate);
            const Cropped merged = Merge(scans, c.nBits);
            ASSERT_EQ(merged.outcome, SUCCESS);
            EXPECT_NEAR(merged.page.Width(), WIDTH * (c.bStacked ? 1 : 2), 12);
            EXPECT_EQ(MarksOf(merged.page, c.bStacked), c.szMarks);
        }
    }
}

TEST_F(MergeExport, LetsTheCarrierSheetTellWhichSideComesFirst)
{
    // An inverted sheet makes the rear come first. MERGE_FIXED_ORDER overrules that, so the front
    // leads in both rounds.
    for (const bool bInverted : {false, true}) {
        const PerSide<DrawnPage> scans = BothSidesInSheet(Side(FRONT_MARK), Side(REAR_MARK), {.bInverted = bInverted});
        const DrawnPage merged = Merge(scans).page;
        EXPECT_NEAR(merged.Width(), 2 * WIDTH, 16);
        EXPECT_EQ(MarksOf(merged, false), bInverted ? "R0F0" : "F0R0");
        EXPECT_EQ(MarksOf(Merge(scans, MERGE_FIXED_ORDER).page, false), "F0R0");
    }
}

TEST_F(MergeExport, GivesEachSideAsTheCropGivesIt)
{
    PerSide<DrawnPage> scans = BareSides();
    // Merged before the rear's record is changed below, then compared with each side cropped alone
    // as pages 1 and 2 of a duplex scan.
    DrawnPage merged = Merge(scans).page;
    scans[1].ni = scans[0].ni;
    scans[1].ni.InImage.CurPages = 2;
    for (const CDCSide side : {CDC_FRONT, CDC_REAR}) {
        const DrawnPage alone = Crop(scans[side]).page;
        ASSERT_NEAR(merged.Width(), 2 * alone.Width(), 4);
        ASSERT_NEAR(merged.Height(), alone.Height(), 2);
        // The mark covers 30 to 69, so 25 and 74 must show paper, while 34 and 62 must show the
        // mark. A shift of a few pixels against the single crop would change one of them.
        for (const int nAt : {25, 34, 62, 74}) // round the edges of the mark
            EXPECT_NEAR(merged.At(side * merged.Width() / 2 + nAt, nAt).Level(), alone.At(nAt, nAt).Level(), 12);
    }
}

TEST_F(MergeExport, WidensTheSmallerSideByItsScanAndThenByPadding)
{
    // Without skew the borders are predictable: 500 + 200 gives the width of 700, and 600 + 250
    // the stacked height of 850.
    PerSide<DrawnPage> scans = BareSides(Side(FRONT_MARK, 500, 600), Side(REAR_MARK, 200, 250), 0);
    scans[0].ni.OutImage.AutoCrop |= AUTOCROP_SIDES_APART;
    const DrawnPage beside = Merge(scans).page, stacked = Merge(scans, MERGE_VERTICAL | MERGE_NO_FLIP).page;
    ASSERT_NEAR(beside.Width(), 700, 12);
    ASSERT_NEAR(stacked.Height(), 850, 12);
    // The points lie this far beyond the end of the 200 by 250 rear. At -15 there is still paper.
    // At 15 and 180 the rear's own scan shows through with its backing of 20, and at 220 the
    // padding of 180 has taken over. Column 600 and row 750 run through the rear's half.
    for (const auto &[nBeyond, nLevel] : {std::pair{-15, PAPER}, {15, 20}, {180, 20}, {220, 180}}) {
        EXPECT_NEAR(beside.At(600, 250 + nBeyond).Level(), nLevel, 5) << nBeyond;
        EXPECT_NEAR(stacked.At(200 + nBeyond, 750).Level(), nLevel, 5) << nBeyond;
    }
}

TEST_F(MergeExport, LosesNothingOfASideWithoutMargin)
{
    PerSide<DrawnPage> scans = BareSides();
    // With nothing on the rear there is no border to crop to, and its whole scan has to come
    // through next to the cropped front.
    scans[1].Fill(0, 0, scans[1].Width(), scans[1].Height(), 20);
    scans[0].ni.OutImage.AutoCrop |= AUTOCROP_SIDES_APART;
    const DrawnPage withEmptyRear = Merge(scans).page;
    EXPECT_NEAR(withEmptyRear.Width(), WIDTH + scans[1].Width(), 6);
    EXPECT_EQ(withEmptyRear.Height(), scans[1].Height());

    scans = BareSides();
    // Without deskewing the paper stays tilted, and a wedge of backing remains between it and the
    // crop's border. Column 1 lies in that wedge and must have the output colour of 180, not the
    // scanned 20.
    scans[0].ni.OutImage.Rotate = ROTATE_NONE;
    const DrawnPage skewed = Merge(scans).page;
    EXPECT_NEAR(skewed.Height(), scans[0].Height() - 120, 6);
    EXPECT_EQ(skewed.At(1, skewed.Height() / 8), Colour(180)) << "the backing is painted over";
}

TEST_F(MergeExport, LaysTheImageIntoAFixedSizeAndRefusesTheMemoryOfASide)
{
    PerSide<DrawnPage> scans = BareSides();
    NIDATA ni = scans[0].ni;
    ni.OutImage.Merge2Side = MERGE_SIDES;
    // The output pointer is aimed at each of the two inputs in turn. Writing there would destroy
    // pixels that are still to be read, so both calls must be refused.
    for (DrawnPage &scan : scans) {
        std::uint8_t *pInPlace = scan.data();
        EXPECT_EQ(Call(Merge2Side, scans[0].data(), &pInPlace, &ni, scans[1].data()), BAD_DATA);
    }
    scans[0].ni.OutImage.AutoCrop |= AUTOCROP_FIXED_SIZE;
    // The merged page is about 600 by 400. Centred in 800 columns it leaves 100 on either side, so
    // column 90 is padding. The rear begins at 400 and its mark at 430, which puts column 450
    // inside the mark. Row 46 shows that the page is kept from its top and cut at row 200.
    WriteResultSize(scans[0].ni, 800, 200);
    const DrawnPage fixed = Merge(scans).page;
    ASSERT_EQ(fixed.Width(), 800);
    ASSERT_EQ(fixed.Height(), 200);
    EXPECT_EQ(fixed.At(90, 100), Colour(180));
    EXPECT_NEAR(fixed.At(450, 46).Level(), REAR_MARK, 5);
}

TEST_F(MergeExport, JoinsAWholePageAndTurnsItByItsPrint)
{
    DrawnPage scan = ScanNamed("landscape-bw");
    scan = ToBeCropped(scan.As(Format::GRAY));
    scan.ni.OutImage.Rotate = ROTATE_DESKEW_BY_PRINT;
    const DrawnPage upright = Crop(scan).page;
    scan.ni.InImage.ScanType = DUPLEX;
    scan.ni.OutImage.AutoCrop |= AUTOCROP_SIDES_APART;
    // Turned as a whole, the two landscape pages are joined first, so their common width becomes
    // twice the upright height. With MERGE_TURN_EACH_SIDE each is set upright before joining,
    // which doubles the width instead.
    const DrawnPage whole = Merge({scan, scan}).page, each = Merge({scan, scan}, MERGE_TURN_EACH_SIDE).page;
    EXPECT_NEAR(whole.Height(), 2 * upright.Height(), 16);
    EXPECT_NEAR(each.Width(), 2 * upright.Width(), 16);
    EXPECT_NEAR(each.Height(), upright.Height(), 8);
}

TEST_F(MergeExport, HasSettingsOfItsOwnAndGoesOnWithItsRun)
{
    PerSide<DrawnPage> scans = BareSides();
    const int nWidth = Merge(scans).page.Width();
    // Merges a pair with the given backing and page number, and returns the backing level that the
    // engine holds afterwards.
    const auto backingAfter = [&](int nLevel, int nPage) {
        DrawnPage scan = ScanOf(Side(FRONT_MARK), {.dAngle = 2, .backing = nLevel});
        scan.ni = scans[0].ni;
        scan.ni.InImage.CurPages = std::uint16_t(nPage);
        EXPECT_EQ(Merge({scan, scan}).outcome, SUCCESS);
        return cdcEngine().carrierSheetBank.Backing().backgroundVal;
    };
    // Page 3 continues the run begun above, so the engine keeps the 20 that it measured then,
    // although this scan has a backing of 40.
    EXPECT_NEAR(backingAfter(40, 3), 20, 2);
    UseSettings("M2SResetSettings=1\nExtraAdjCrop_Right=30\n");
    EXPECT_NEAR(Merge(BareSides()).page.Width(), nWidth + 20, 2);
    // With M2SResetSettings=1 the same page 3 is measured afresh, and the engine takes over the
    // 40.
    EXPECT_NEAR(backingAfter(40, 3), 40, 1);
}

TEST_F(MergeExport, RefusesWhatItCannotMergeAndWorksOn)
{
    const PerSide<DrawnPage> scans = BareSides();
    const DrawnPage expected = Merge(scans).page;
    // Each entry spoils a single field in a fresh copy of a valid record, so an outcome can come
    // from that field alone.
    constexpr struct {
        void (*pfnSpoil)(NIDATA &);
        Outcome outcome;
    } REFUSALS[] = {
        {[](NIDATA &ni) { ni.InImage.y = 1; }, UNSUPPORTED_DATA},
        {[](NIDATA &ni) { ni.InImage.ScanMode = BWIMAGE; }, BAD_SCAN_MODE},
        {[](NIDATA &ni) { ni.OutImage.Merge2Side = MERGE_VERTICAL; }, {ERR_BADVALUE, SS_MODULEFAILED}},
        {[](NIDATA &ni) { ni.InImage.ScanType = SIMPLEX; }, UNSUPPORTED_DATA},
        {[](NIDATA &ni) { ni.InImage.Line = 0; }, NO_RECORD},
        {[](NIDATA &ni) { ni.InImage.BitsPerPixel = 4; }, UNSUPPORTED_SCAN_MODE},
        {[](NIDATA &ni) { ni.InImage.ScanMode = COLORIMAGE; }, BAD_DATA},
        {[](NIDATA &ni) { ni.InImage.XRes = 49; }, UNSUPPORTED_SCAN_MODE},
    };
    NIDATA asked = scans[0].ni;
    asked.OutImage.Merge2Side = MERGE_SIDES;
    Result result;
    for (const auto &c : REFUSALS) {
        NIDATA ni = asked;
        c.pfnSpoil(ni);
        EXPECT_EQ(Call(Merge2Side, scans[0].data(), &result.pDes, &ni, scans[1].data()), c.outcome) << &c - REFUSALS;
    }
    const ShortBuffer tooShort;
    // Reading past the end of the short rear must come back as an outcome and not bring down the
    // program.
    EXPECT_EQ(Call(Merge2Side, scans[0].data(), &result.pDes, &asked, tooShort.get()), FAULTED);
    {
        const DebugLog probing(DEBUG_MARKED | 10); // from this level on the rear is probed before any work
        EXPECT_EQ(Call(Merge2Side, scans[0].data(), &result.pDes, &asked, reinterpret_cast<std::uint8_t *>(16)),
                  FAULTED);
        EXPECT_NE(probing.Text().find("Memory Test - Msg=-4004"), std::string::npos);
    }
    EXPECT_EQ(Call(Merge2Side, scans[0].data(), &result.pDes, &asked), NO_BUFFER);
    // Null for both image and result is no error, unlike the missing rear in the call above.
    EXPECT_EQ(Call(Merge2Side, nullptr, nullptr, &asked), SUCCESS);
    // All refused calls shared this result, and none may have left a buffer in it.
    EXPECT_FALSE(result.pDes);

    const DebugLog log(DEBUG_IMAGES | DEBUG_MARKED | 5);
    // Neither the refusals nor the writing of debug images may change a pixel of the next merge.
    EXPECT_TRUE(SamePixels(Merge(scans).page.View(), expected.View()));
    for (const char *szName : {"QMM2S_0001_pSrc2.tif", "QMM2S_0002_pOutputSide.tif", "QMM2S_0001.tif"})
        EXPECT_FALSE(log.Text(szName).empty()) << szName;
}
