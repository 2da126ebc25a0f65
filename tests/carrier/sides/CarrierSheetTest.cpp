// Documents in carrier sheets through the crop exports, one side at a time.
#include "carrier/CarrierSheet.h"
#include "carrier/SheetTestSupport.h"
#include "support/ScarceHeap.h"
#include "support/Team.h"

#include <zlib.h>

namespace
{
using CarrierSheetCrop = SheetFixture;

constexpr int WIDTH = 500, HEIGHT = 400;

DrawnPage Document(int nWidth = WIDTH, int nHeight = HEIGHT, Format format = Format::GRAY)
{
    return MarkedSheet(nWidth, nHeight, format, SHEET_DPI);
}

// Takes the scans by value and changes only the copy, so the caller can go on cropping the
// originals one at a time.
PerSide<DrawnPage> ToBeMerged(PerSide<DrawnPage> scans, int nBits = 0)
{
    for (DrawnPage &scan : scans)
        scan.ni.OutImage.Merge2Side = std::uint8_t(MERGE_SIDES | nBits);
    return scans;
}

// No error, but a blank page: the answer for a front that is held back until its rear arrives.
constexpr Outcome WITHHELD = {0, SS_BLANKPAGE};
} // namespace

TEST_F(CarrierSheetCrop, GivesTheDocumentAloneFromEachOfTheSixTypes)
{
    // The remainder spreads the feeds over the types: 1 and 4 lie at 1.2 degrees, 2 and 5 at -0.8,
    // and 3 and 6 straight.
    const SheetFeed FEEDS[] = {{}, {.dAngle = 1.2, .backing = 50}, {.dAngle = -0.8, .backing = 150}};
    for (int nType = 1; nType <= 6; ++nType) {
        LookFor(nType);
        const DrawnPage document = nType == 6 ? Document(200, 300) : Document();
        const PerSide<DrawnPage> scans = BothSidesInSheet(document, document, {.nType = nType}, FEEDS[nType % 3]);
        for (const int nApart : {0, AUTOCROP_SIDES_APART})
            for (DrawnPage scan : scans) {
                SCOPED_TRACE(testing::Message()
                             << "type " << nType << ", page " << scan.ni.InImage.CurPages << ", " << nApart);
                scan.ni.OutImage.AutoCrop |= nApart;
                const Cropped cropped = Crop(scan);
                EXPECT_EQ(cropped.outcome, SUCCESS);
                // The recognised type must be known after each page, the rear included, and not
                // just after the first.
                EXPECT_EQ(m2sIsCarrierSheet(), MaskOfSheet(nType));
                ExpectDocument(cropped.page, document.Width(), document.Height());
            }
    }
}

TEST_F(CarrierSheetCrop, MirrorsTheEndsOfABarThatLiesOffTheMiddle)
{
    LookFor(3);
    PerSide<DrawnPage> scans =
        BothSidesInSheet(Document(), Document(), {.nType = 3, .dDocumentLeft = 0.3}, {.backing = 50, .dMargin = 0.8});
    // The front starts 60 columns further in, and both scans are 60 narrower. The front thus loses
    // a strip at its left and the rear one at its right, which is the same edge of the sheet seen
    // from the other side. The ends of the bar must be mirrored with that in mind.
    scans[CDC_FRONT].ni.InImage.x = 60;
    for (DrawnPage &scan : scans) {
        scan.ni.InImage.Pixel -= 60;
        scan.ni.OutImage.AutoCrop |= AUTOCROP_SIDES_APART;
        ExpectDocument(Crop(scan).page, WIDTH, HEIGHT);
    }
}

TEST_F(CarrierSheetCrop, KeepsTheSheetWhereToldThatThereIsNone)
{
    DrawnPage scan = InSheet(Document());
    scan.ni.OutImage.AutoCrop |= AUTOCROP_NO_CARRIER_SHEET;
    // The width is that of the whole sheet, 8.53 inches at 100 dpi, and not the 500 of the
    // document.
    EXPECT_NEAR(Crop(scan).page.Width(), 853, 8);
}

TEST_F(CarrierSheetCrop, FindsADocumentThatDoesNotTouchThePatternWhereAsked)
{
    DrawnPage scan = InSheet(Document(), {.dDocumentLeft = 2, .dDocumentTop = 1.5});
    // Without the option the page begins at the pattern, so the 1.5 inches of film above the
    // document stay in as 150 rows.
    EXPECT_NEAR(Crop(scan).page.Height(), HEIGHT + 150, 10);
    UseSettings("CSNotTopAlignedDoc=1\n");
    ExpectDocument(Crop(scan).page, WIDTH, HEIGHT);
    // Clears the setting, so that the flag in the record has to bring about the same result by
    // itself.
    UseSettings("");
    scan.ni.OutImage.AutoCrop |= AUTOCROP_NOT_TOP_ALIGNED;
    ExpectDocument(Crop(scan).page, WIDTH, HEIGHT);
}

TEST_F(CarrierSheetCrop, FindsADocumentAnywhereBetweenThePatternAndTheSeamWhereAsked)
{
    for (const int nBacking : {20, 50, 130, 205, 222, 230})
        for (const double dTop : {0.0, 1.2, 2.0}) {
            SCOPED_TRACE(testing::Message() << "backing " << nBacking << ", " << dTop << " inches below the pattern");
            DrawnPage scan = InSheet(Document(), {.dDocumentTop = dTop}, {.dAngle = 0.6, .backing = nBacking});
            scan.ni.OutImage.AutoCrop |= AUTOCROP_NOT_TOP_ALIGNED;
            ExpectDocument(Crop(scan).page, WIDTH, HEIGHT);
        }
}

TEST_F(CarrierSheetCrop, KeepsADarkLetterheadWhereverTheDocumentLies)
{
    constexpr struct {
        int nBacking, nLetterhead;
        double dTop;
    } CASES[] = {{90, 70, 0.8}, {90, 70, 0}, {50, 24, 0.8}, {50, 24, 0}};
    for (const auto &c : CASES) {
        SCOPED_TRACE(testing::Message() << "backing " << c.nBacking << ", " << c.dTop << " inches below the pattern");
        DrawnPage scan =
            InSheet(Document().Fill(0, 0, WIDTH, 60, c.nLetterhead), {.dDocumentTop = c.dTop}, {.backing = c.nBacking});
        scan.ni.OutImage.AutoCrop |= AUTOCROP_NOT_TOP_ALIGNED;
        // The letterhead is 60 rows high and the tolerance 15, so a page that lost it would fail.
        EXPECT_NEAR(Crop(scan).page.Height(), HEIGHT, 15);
    }
}

TEST_F(CarrierSheetCrop, KeepsTheTopOfPaperThatLooksLikeTheFilmAndFillsItsSheet)
{
    // With 0.1 inch at the left, the paper leaves about 10 columns of film on either side of a
    // sheet 853 wide. There is hardly any film to compare it with.
    constexpr int FULL_WIDTH = 833;
    for (const int nBacking : {130, 205, 230}) {
        DrawnPage paper(FULL_WIDTH, HEIGHT, Format::GRAY, nBacking - 20, SHEET_DPI);
        // The print starts 100 rows down. The rows above it are blank paper only 20 levels darker
        // than the backing, and losing them would exceed the tolerance of 12.
        paper.Print(30, 100, FULL_WIDTH - 60, HEIGHT - 130);
        DrawnPage scan = InSheet(paper, {.dDocumentLeft = 0.1}, {.dAngle = 0.4, .backing = nBacking});
        scan.ni.OutImage.AutoCrop |= AUTOCROP_NOT_TOP_ALIGNED;
        EXPECT_NEAR(Crop(scan).page.Height(), HEIGHT, 12) << "backing " << nBacking;
    }
}

TEST_F(CarrierSheetCrop, FindsTheSheetWhereItsFilmHardlyShows)
{
    LookFor(6);
    // On such dark backings the small sheet has to be found by little more than its pattern, with
    // the document both touching it and 0.8 inch below.
    for (const int nBacking : {20, 35, 50})
        for (const double dTop : {0.0, 0.8}) {
            SCOPED_TRACE(testing::Message() << "backing " << nBacking << ", " << dTop << " inches below the pattern");
            DrawnPage scan = InSheet(Document(200, 300), {.nType = 6, .dDocumentTop = dTop}, {.backing = nBacking});
            scan.ni.OutImage.AutoCrop |= AUTOCROP_NOT_TOP_ALIGNED;
            ExpectDocument(Crop(scan).page, 200, 300);
        }
}

TEST_F(CarrierSheetCrop, KeepsTheLowerEndOfADocumentThatLiesAgainstTheSeam)
{
    constexpr struct {
        const char *szName;
        int nTop, nHeight; // the seam lies 600 rows below the pattern
    } CASES[] = {
        {"fills its sheet", 0, 600}, {"slid to the seam", 200, 400}, {"nearly", 197, 400}, {"above it", 180, 400}};
    for (const auto &c : CASES)
        for (const int nBacking : {50, 130, 205, 222}) {
            SCOPED_TRACE(testing::Message() << c.szName << ", backing " << nBacking);
            const CarrierSheet sheet = {.dDocumentTop = c.nTop / 100.0};
            const DrawnPage scan = InSheet(Document(WIDTH, c.nHeight), sheet, {.dAngle = 0.6, .backing = nBacking});
            // Without the option for documents that lie lower, the crop starts at the pattern, so
            // the film above counts: 197 + 400 gives 597. A cut made too early at the seam would
            // take rows from the document.
            EXPECT_NEAR(Crop(scan).page.Height(), c.nTop + c.nHeight, 8);
        }
}

TEST_F(CarrierSheetCrop, KeepsTheWidestPartOfATornNote)
{
    constexpr int SHEET_WIDTH = 853, SHEET_LENGTH = 620;
    constexpr int STEP = 25, DEEPER = 8; // of a ragged tear
    // In the first two cases the film is 6 levels away from the backing, and in the last two it
    // cannot be told from it.
    constexpr struct {
        int nBacking, nFilm;
    } CASES[] = {{20, 26}, {110, 104}, {20, 20}, {110, 110}};
    for (const auto &c : CASES)
        for (const CDCBorder torn : {CDC_LEFT, CDC_RIGHT, CDC_BOTTOM}) {
            SCOPED_TRACE(testing::Message() << "backing " << c.nBacking << ", film " << c.nFilm << ", border " << torn);
            DrawnPage note = Document();
            // The tear deepens by 8 every 25 pixels. At the bottom, strip 19 has lost 152 rows,
            // and only the first 25 columns keep the full 400. The crop has to reach that widest
            // part, although most of the torn border lies further in.
            for (int i = 1; i * STEP < (torn == CDC_BOTTOM ? WIDTH : HEIGHT); ++i)
                if (torn == CDC_BOTTOM)
                    note.Fill(i * STEP, HEIGHT - i * DEEPER, STEP, i * DEEPER, c.nFilm);
                else
                    note.Fill(torn == CDC_LEFT ? 0 : WIDTH - i * DEEPER, i * STEP, i * DEEPER, STEP, c.nFilm);
            // The note is laid on a page of film as large as the sheet, so that the torn parts
            // show film and not backing. The inner page therefore starts at the sheet's left edge.
            DrawnPage inside(SHEET_WIDTH, SHEET_LENGTH, Format::GRAY, c.nFilm, SHEET_DPI);
            CopyPixels(note.View(), inside.View().Region(150, 0, WIDTH, HEIGHT));
            const CarrierSheet sheet = {.dDocumentLeft = 0};
            const SheetFeed feed = {.dAngle = 0.6, .backing = c.nBacking};
            const DrawnPage page = Crop(InSheet(inside, sheet, feed)).page;
            EXPECT_NEAR(page.Width(), WIDTH, 8);
            EXPECT_NEAR(page.Height(), HEIGHT, 8);
            EXPECT_NEAR(Merge(BothSidesInSheet(inside, inside, sheet, feed)).page.Width(), 2 * WIDTH, 16);
        }
}

TEST_F(CarrierSheetCrop, KeepsTheCornersOfADocumentThatLiesAskewInItsSheet)
{
    for (const int nBacking : {20, 110})
        for (const double dAngle : {-3.0, 3.0}) {
            SCOPED_TRACE(testing::Message() << "backing " << nBacking << ", " << dAngle << " degrees");
            // The corners around the tilted page get the colour of the film. At 3 degrees a page
            // of 500 by 400 needs about 520 by 426, and a crop to the straight size would cut off
            // its corners.
            const DrawnPage askew = ScanOf(Document(), {dAngle, nBacking < 96 ? nBacking + 6 : nBacking - 6, 0, 0});
            DrawnPage scan = InSheet(askew, {.dDocumentTop = 0.5}, {.backing = nBacking});
            scan.ni.OutImage.AutoCrop |= AUTOCROP_NOT_TOP_ALIGNED;
            const DrawnPage page = Crop(scan).page;
            EXPECT_NEAR(page.Width(), askew.Width(), 8);
            EXPECT_NEAR(page.Height(), askew.Height(), 8);
        }
}

TEST_F(CarrierSheetCrop, TakesNoStreakOfDirtForASideOfTheDocument)
{
    for (const int nBacking : {20, 50, 130, 205})
        for (const int nOption : {0, AUTOCROP_NOT_TOP_ALIGNED}) {
            SCOPED_TRACE(testing::Message() << "backing " << nBacking << ", option " << nOption);
            DrawnPage scan = InSheet(Document(), {.dLength = 12.59}, {.dAngle = 0.4, .backing = nBacking});
            // The streaks run through the whole scan, one column wide and 45 levels above the
            // backing. They lie to the right of the document, so taking one for its border would
            // make the page too wide.
            for (const int xStreak : {620, 670, 720})
                scan.Fill(xStreak, 0, 1, scan.Height(), nBacking + 45);
            scan.ni.OutImage.AutoCrop |= nOption;
            ExpectDocument(Crop(scan).page, WIDTH, HEIGHT);
        }
}

TEST_F(CarrierSheetCrop, TakesNoFrameOfADarkPhotoForAStreakOfDirt)
{
    constexpr int FRAME = 2, LENGTH = 590; // almost that of the sheet
    for (const int nBacking : {20, 50, 130})
        for (const int nUneven : {0, 5}) { // columns of the sensor, where the frame's sides are
            SCOPED_TRACE(testing::Message() << "backing " << nBacking << ", columns lighter by " << nUneven);
            DrawnPage photo(WIDTH, LENGTH, Format::GRAY, 235, SHEET_DPI);
            // The inside is just 4 levels lighter than the backing, so only the bright frame, 2
            // pixels wide, shows where the photo ends.
            photo.Fill(FRAME, FRAME, WIDTH - 2 * FRAME, LENGTH - 2 * FRAME, nBacking + 4).Fill(150, 150, 200, 150, 235);
            DrawnPage scan = InSheet(photo, {}, {.backing = nBacking});
            // Lightens the frame's columns and one neighbour on each side over the full height of
            // the scan. The frame then continues above and below the photo as a streak would, and
            // must still count as its border.
            for (int y = 0; y < scan.Height(); ++y)
                for (const int x : {79, 80, 81, 82, 577, 578, 579, 580})
                    scan.Set(x, y, std::min(scan.At(x, y).Level() + nUneven, 255));
            scan.ni.OutImage.AutoCrop |= AUTOCROP_NOT_TOP_ALIGNED;
            const DrawnPage page = Crop(scan).page;
            EXPECT_NEAR(page.Width(), WIDTH, 10);
            EXPECT_NEAR(page.Height(), LENGTH, 15);
        }
}

TEST_F(CarrierSheetCrop, StraightensBothSidesOfADocumentThatLiesAskewInABlackSheet)
{
    constexpr int BACKING = 20, FILM = 26;
    LookFor(6);
    for (const int nApart : {0, AUTOCROP_SIDES_APART})
        for (const bool bRear : {false, true}) {
            SCOPED_TRACE(testing::Message() << "rear " << bRear << ", " << nApart);
            // The document leans by 4 degrees inside a sheet that is itself fed at 1 degree. The
            // expected 200 by 300 is reached only if the document's own angle is removed, not just
            // the sheet's.
            const DrawnPage askew = ScanOf(Document(200, 300), {bRear ? -4.0 : 4.0, FILM, 2, 0});
            // The pattern of this sheet reads forwards from both sides.
            DrawnPage scan = InSheet(
                askew, {.nType = 6, .bInverted = bRear, .bLightBand = true, .dDocumentLeft = 0.3, .dDocumentTop = 0.3},
                {.bRear = bRear, .dAngle = 1, .backing = BACKING});
            scan.ni.InImage.ScanType = DUPLEX;
            scan.ni.OutImage.AutoCrop |= AUTOCROP_NOT_TOP_ALIGNED | nApart;
            ExpectDocument(Crop(scan).page, 200, 300);
            EXPECT_EQ(m2sIsCarrierSheet(), MaskOfSheet(6));
        }
}

TEST_F(CarrierSheetCrop, CutsTheShadowOfABrightCardOnALightBacking)
{
    constexpr int CARD = 213, SHADOW = 8;
    // Only the first case loses its shadows and comes out 213 wide. Each of the others changes one
    // thing, a darker backing, a dark card or a shorter one, and must keep all 229 columns, 8 of
    // shadow on either side included.
    constexpr struct {
        int nBacking, nCard, nLength, nWidth;
    } CASES[] = {{130, 235, 337, CARD},
                 {90, 235, 337, CARD + 2 * SHADOW},
                 {130, 40, 337, CARD + 2 * SHADOW},
                 {130, 235, 280, CARD + 2 * SHADOW}};
    LookFor(6);
    for (const auto &c : CASES) {
        DrawnPage card(CARD + 2 * SHADOW, c.nLength + SHADOW, Format::GRAY, 20, SHEET_DPI);
        card.Fill(SHADOW, 0, CARD, c.nLength, c.nCard);
        const DrawnPage page = Crop(InSheet(card, {.nType = 6, .dDocumentLeft = 0.3}, {.backing = c.nBacking})).page;
        EXPECT_NEAR(page.Width(), c.nWidth, 3) << "case " << &c - CASES;
    }
}

TEST_F(CarrierSheetCrop, CutsOffTheSeamOfAShortSheetAndOfALongOne)
{
    for (const int nBacking : {20, 130}) {
        SCOPED_TRACE(nBacking);
        DrawnPage scan = InSheet(Document(), {}, {.backing = nBacking});
        ExpectDocument(Crop(scan).page, WIDTH, HEIGHT);
        // Told that the sheet is not a short one, the crop no longer looks for the seam there, and
        // the page reaches down to 620 rows.
        scan.ni.OutImage.AutoCrop |= AUTOCROP_NO_A5_SHEET;
        EXPECT_NEAR(Crop(scan).page.Height(), 620, 10);
    }
    ExpectDocument(Crop(InSheet(Document(827, 1169), {.dLength = 12.59, .dDocumentLeft = 0.13})).page, 827, 1169);
}

TEST_F(CarrierSheetCrop, TakesTheNextPageForWhatItIs)
{
    for (const int nType : {1, 3}) {
        LookFor(nType);
        for (const DrawnPage &scan : BothSidesInSheet(Document(), Document(), {.nType = nType}))
            ExpectDocument(Crop(scan).page, WIDTH, HEIGHT);
        DrawnPage bare = InSheet(Document(), {.nType = nType});
        const DrawnPage paper = Document(800, 560);
        // Paints over the sheet and its pattern, so page 3 is a plain sheet of paper. What the
        // engine remembers of the carrier sheet before it must not affect this page.
        bare.Fill(0, 0, bare.Width(), bare.Height(), 130).AddNoise(3);
        CopyPixels(paper.View(), bare.View().Region(40, 100, 800, 560));
        bare.ni.InImage.ScanType = DUPLEX;
        bare.ni.InImage.CurPages = 3;
        ExpectSheet(Crop(bare).page, 800, 560);
    }
}

TEST_F(CarrierSheetCrop, CutsARearWithoutPatternLikeItsFront)
{
    LookFor(6);
    PerSide<DrawnPage> scans = BothSidesInSheet(Document(200, 300), Document(200, 300), {.nType = 6});
    // Blots out the pattern on the rear only. The rear must then be cut by what was learnt from
    // the front.
    scans[CDC_REAR].Fill(32, 32, 287, 81, 12);
    ExpectDocument(Crop(scans[CDC_FRONT]).page, 200, 300);
    ExpectDocument(Crop(scans[CDC_REAR]).page, 200, 300);
    // The rear is cropped like its front, yet reports no carrier sheet, since no pattern was read
    // on it.
    EXPECT_EQ(m2sIsCarrierSheet(), 0);

    scans = ToBeMerged(scans);
    EXPECT_EQ(Crop(scans[CDC_FRONT]).outcome, WITHHELD);
    // With merging asked for, the rear's missing pattern does not stop the joining: the page holds
    // both documents side by side.
    ExpectDocument(Crop(scans[CDC_REAR]).page, 394, 300);
}

TEST_F(CarrierSheetCrop, GivesARearAloneWhoseFrontHasBeenHandedOut)
{
    LookFor(6);
    PerSide<DrawnPage> scans =
        ToBeMerged(BothSidesInSheet(Document(200, 300), Document(200, 300), {.nType = 6}), MERGE_VERTICAL);
    scans[CDC_FRONT].Fill(32, 32, 287, 81, 12); // its pattern cannot be read
    // Without a readable pattern the front is not held back but handed out at once. Nothing is
    // left to join the rear to, so the rear must come alone and not fail.
    EXPECT_EQ(Crop(scans[CDC_FRONT]).outcome, SUCCESS);
    const Cropped rear = Crop(scans[CDC_REAR]);
    EXPECT_EQ(rear.outcome, SUCCESS);
    EXPECT_TRUE(rear.page);
}

TEST_F(CarrierSheetCrop, HandsOutBothSidesWithTheRear)
{
    const DrawnPage blank(WIDTH, HEIGHT, Format::GRAY, 235, SHEET_DPI);
    PerSide<DrawnPage> scans = ToBeMerged(BothSidesInSheet(Document(), blank, {}, {.dAngle = 1}));
    // The rear is blank and has no print to go by. The single merge below with plain ROTATE_DESKEW
    // has to give the same pixels.
    scans[CDC_FRONT].ni.OutImage.Rotate = ROTATE_DESKEW_BY_PRINT;
    const Cropped front = Crop(scans[CDC_FRONT]);
    EXPECT_EQ(front.outcome, WITHHELD);
    EXPECT_FALSE(front.page);
    const DrawnPage merged = Crop(scans[CDC_REAR]).page;
    ExpectDocument(merged, 2 * WIDTH - 4, HEIGHT);
    scans[CDC_FRONT].ni.OutImage.Rotate = ROTATE_DESKEW;
    EXPECT_TRUE(SamePixels(Merge(scans).page.View(), merged.View()));

    std::int32_t lLines = 0, lStatus = 0;
    Result result;
    // Fetches the page that the preceding DeskewCropCont prepared. The two steps belong together,
    // one pair for each page.
    const auto readOut = [&](DrawnPage &scan) {
        const std::int32_t lResult = GetDeskewCropContImage(scan.data(), &result.pDes, &scan.ni, nullptr, &lStatus, 0);
        return Outcome{lResult, lStatus};
    };
    for (DrawnPage &scan : scans) {
        const bool bFront = &scan == &scans[CDC_FRONT];
        ASSERT_EQ(DeskewCropCont(scan.data(), nullptr, &scan.ni, nullptr, &lStatus, &lLines), 0);
        // The front announces a width of 0, so a caller learns before reading that there is
        // nothing to fetch. The rear announces the width of both sides together.
        EXPECT_EQ(int(scan.ni.OutImage.ImageWidth), bFront ? 0 : merged.Width());
        EXPECT_EQ(readOut(scan), bFront ? WITHHELD : SUCCESS);
    }
    // The page was handed out in the loop, and a second reading must fail instead of giving it
    // again.
    EXPECT_EQ(readOut(scans[CDC_REAR]), ENGINE_FAILED);
}

// The scanner sees them with the fold at the same edge of the sheet, once at the right and once at the left. If the
// page lies askew, some film stays between them, but no strip of the page is missing.
TEST_F(CarrierSheetCrop, JoinsTheHalvesOfAFoldedPageAtTheFold)
{
    constexpr double SHEET_WIDTH = 8.53;
    // The rows are 40 and 320, so the gap is measured near both ends of the fold and a tilt
    // between the halves shows up.
    constexpr int SIZE = 40, FROM_FOLD = 60, ROWS[] = {40, HEIGHT - 40 - SIZE}; // of two squares on each half
    const auto half = [&](int xSquare) {
        DrawnPage page(WIDTH, HEIGHT, Format::GRAY, 240, SHEET_DPI);
        for (const int y : ROWS)
            page.Fill(xSquare, y, SIZE, SIZE, 10);
        return page;
    };
    // Measures how far the halves lie apart, from the squares on either side of the fold. It
    // starts in the middle of both squares and walks towards the fold until it meets paper. On a
    // perfect page 1000 wide it stops at 440 and 559, and 119 less the 120 of paper makes -1. A
    // positive result is film left between the halves, a negative one means paper is missing.
    const auto apartAt = [&](const DrawnPage &page, int y) {
        int xFirst = WIDTH - FROM_FOLD - SIZE / 2, xSecond = page.Width() - WIDTH + FROM_FOLD + SIZE / 2;
        while (page.At(xFirst, y).Level() < 100)
            ++xFirst;
        while (page.At(xSecond, y).Level() < 100)
            --xSecond;
        return xSecond - xFirst - 2 * FROM_FOLD;
    };
    // At 1.5 degrees the fold drifts by about 10 columns over 400 rows on each half. The wedge of
    // film this leaves is why the askew cases allow up to 25.
    constexpr struct {
        int nFold; // so far inside the sheet's edge
        double dAskew = 0;
        int nLeastFilm = -5, nMostFilm = 5; // between the halves
    } CASES[] = {{0}, {6}, {25}, {3, -1.5, -7, 25}, {3, 1.5, -7, 25}};
    for (const auto &c : CASES)
        for (const int nBacking : {30, 130, 225}) {
            SCOPED_TRACE(testing::Message()
                         << "fold at " << c.nFold << ", askew by " << c.dAskew << ", backing " << nBacking);
            const int nFilm = nBacking + (nBacking < 96 ? 6 : -6);
            const DrawnPage front = ScanOf(half(WIDTH - FROM_FOLD - SIZE), {c.dAskew, nFilm, 0, 0});
            // Seen from behind, the same tilt goes the other way.
            const DrawnPage rear = ScanOf(half(FROM_FOLD), {-c.dAskew, nFilm, 0, 0});
            // Places the front so that its right edge, the fold, lies nFold columns inside the
            // sheet's edge. For a page 500 wide and a fold at 6 that is 8.53 - 5.06 = 3.47 inches.
            const CarrierSheet sheet = {.dDocumentLeft = SHEET_WIDTH - double(front.Width() + c.nFold) / SHEET_DPI};
            const DrawnPage page =
                Merge(BothSidesInSheet(front, rear, sheet, {.dAngle = 0.8, .backing = nBacking})).page;
            // Ends the test before apartAt reads a page that is empty or has only one half.
            ASSERT_GT(page.Width(), 2 * WIDTH - 100);
            for (const int y : ROWS) {
                const int nApart = apartAt(page, y + SIZE / 2);
                EXPECT_GE(nApart, c.nLeastFilm);
                EXPECT_LE(nApart, c.nMostFilm);
            }
        }
}

// The pattern of type 5 tells less exactly where the sheet ends.
TEST_F(CarrierSheetCrop, LeavesTheFilmBelowAPageThatIsFoldedAtTheEdgeOfItsSheet)
{
    constexpr int SHEET_WIDTH = 853, FROM_EDGE = 6, HALF = 580;
    // The left side works out at (853 - 6 - 580) / 100 = 2.67 inches, which leaves 6 columns
    // between the fold and the sheet's edge.
    const CarrierSheet sheet = {
        .nType = 5, .dLength = 12.59, .dDocumentLeft = double(SHEET_WIDTH - FROM_EDGE - HALF) / SHEET_DPI};
    const DrawnPage half(HALF, HEIGHT, Format::GRAY, 204, SHEET_DPI);
    LookFor(5);
    for (const int nBacking : {20, 50, 124})
        EXPECT_NEAR(Merge(BothSidesInSheet(half, half, sheet, {.dAngle = 0.4, .backing = nBacking})).page.Height(),
                    HEIGHT, 8)
            << "backing " << nBacking;
}

TEST_F(CarrierSheetCrop, MergesNoBareSheetAndNoEmptyPage)
{
    DrawnPage scan = ToBeCropped(ScanOf(MarkedSheet(600, 800)));
    scan.ni.InImage.ScanType = DUPLEX;
    scan.ni.OutImage.Merge2Side = MERGE_SIDES;
    scan.ni.OutImage.AutoCrop = AUTOCROP_CROP | AUTOCROP_SIDES_APART;
    // Merging is asked for, but without a carrier sheet each page comes out alone. Pages 1 and 2
    // carry a document, and 3 and 4 are empty.
    for (int nPage = 1; nPage <= 4; ++nPage) {
        scan.ni.InImage.CurPages = std::uint16_t(nPage);
        if (nPage <= 2) {
            ExpectSheet(Crop(scan).page, 600, 800);
            continue;
        }
        scan.Fill(0, 0, scan.Width(), scan.Height(), 20);
        std::int32_t lLines = 0, lStatus = 0;
        // The call writes its result into the record, so it gets a copy, and the crop below starts
        // from the unchanged one.
        NIDATA ni = scan.ni;
        EXPECT_EQ(DeskewCropCont(scan.data(), nullptr, &ni, nullptr, &lStatus, &lLines), 0);
        EXPECT_EQ(lStatus, SS_NOTHINGFOUND);
        // Where nothing is found, the scan comes back as it was, neither cut nor joined.
        EXPECT_TRUE(SamePixels(Crop(scan).page.View(), scan.View()));
    }
}

TEST_F(CarrierSheetCrop, TurnsTheRearOfABareSheetByItsOwnAngle)
{
    DrawnPage scan = ToBeCropped(ScanOf(MarkedSheet(600, 800)));
    scan.ni.InImage.ScanType = DUPLEX;
    scan.ni.OutImage.Merge2Side = MERGE_SIDES;
    scan.ni.OutImage.AutoCrop = AUTOCROP_CROP;
    ExpectSheet(Crop(scan).page, 600, 800);
    scan.ni.InImage.CurPages = 2;
    scan.ni.OutImage.Rotate = ROTATE_DESKEW_180;
    const DrawnPage rear = Crop(scan).page;
    // The dark mark must have moved from the top left to the bottom right. Had the rear been
    // turned by the front's angle, paper would show here.
    EXPECT_LT(rear.At(rear.Width() - 100, rear.Height() - 100).Level(), 20);
}

TEST_F(CarrierSheetCrop, KeepsTheFrontWhateverBecomesOfTheRear)
{
    PerSide<DrawnPage> scans =
        ToBeMerged(BothSidesInSheet(Document(), Document()), MERGE_FIXED_ORDER | MERGE_REAR_FIRST);
    DrawnPage uncropped = scans[CDC_REAR];
    // The rear asks for neither crop nor rotation and so keeps its full size. The front, cropped
    // earlier, must still be there to be joined to it.
    uncropped.ni.OutImage.AutoCrop = uncropped.ni.OutImage.Rotate = 0;
    ASSERT_EQ(Crop(scans[CDC_FRONT]).outcome, WITHHELD);
    DrawnPage merged = Crop(uncropped).page;
    ASSERT_NEAR(merged.Width(), uncropped.Width() + WIDTH, 10);
    ASSERT_EQ(merged.Height(), uncropped.Height());
    // With the rear first in fixed order, its pixels fill the left part unchanged. The front
    // follows, with its own mark 47 pixels in.
    EXPECT_TRUE(SamePixels(merged.View().Region(0, 0, uncropped.Width(), uncropped.Height()), uncropped.View()));
    EXPECT_LT(merged.At(uncropped.Width() + 47, 47).Level(), 20);

    ASSERT_EQ(Crop(scans[CDC_FRONT]).outcome, WITHHELD);
    // A rear in another format than its waiting front cannot be joined to it and is refused.
    EXPECT_EQ(Crop(scans[CDC_REAR].As(Format::RGB)).outcome, NO_RECORD);
}

TEST_F(CarrierSheetCrop, FailsOrGivesTheSameWhicheverBlockIsRefused)
{
    if (const ScarceHeap heap(0); MakeBuffer<int>(1))
        GTEST_SKIP() << "the program is linked without the wrappers of the heap";
    LookFor(6);
    // The reference is made before any block is refused.
    const DrawnPage scan = InSheet(Document(200, 300), {.nType = 6}), sound = Crop(scan).page;
    for (int nBlocks = 0;; ++nBlocks) {
        const ScarceHeap heap(nBlocks);
        const Cropped cropped = Crop(scan);
        // A refused block need not be fatal, but a page that is given in spite of it has to match
        // the sound one exactly. Each round allows one block more until none is refused.
        EXPECT_TRUE(cropped.outcome == NO_MEMORY || SamePixels(cropped.page.View(), sound.View())) << nBlocks;
        if (!heap.HasRefused())
            break;
    }
}

// With a second implementation of the search for the document and of its borders, the checksums were the same.
// Only the page on black has changed since, which came with all its film.
TEST_F(CarrierSheetCrop, GivesTheSameBytesAsEverOnAnyTeam)
{
    constexpr struct {
        const char *szName;
        std::uint32_t unChecksum;
        int nType = 1, nBacking = 130;
        Format format = Format::GRAY;
        int nAutoCrop = 0, nMerge = 0, nEdgeCleanup = 0;
        const char *szSettings = "";
    } CASES[] = {
        {"gray", 0x80C0C33E},
        {"colour on black, apart", 0x013EAD16, 5, 20, Format::RGB, AUTOCROP_SIDES_APART},
        {"shadows named", 0xB03E3507, 4, 60, Format::GRAY, AUTOCROP_NOT_TOP_ALIGNED, 0, 0,
         "ShadowAdjCropFront_Left=-15\nExtraAdjCrop_Top=9\n"},
        {"backing switched", 0x16F50F63, 2, 50, Format::GRAY, 0, 0, 0, "SwitchBackground=1\nUseBackgroundLum=1\n"},
        {"merged", 0x2051B423, 1, 130, Format::XRGB, AUTOCROP_SIDES_APART, MERGE_SIDES | MERGE_VERTICAL},
        {"merged and eroded", 0xA1580A26, 3, 50, Format::RGB, 0, MERGE_SIDES, EDGE_AUTOMODE},
    };
    for (const auto &c : CASES) {
        const DrawnPage document = Document(500, 400, c.format);
        const PerSide<DrawnPage> scans = BothSidesInSheet(document, document, {.nType = c.nType, .dLength = 6.2},
                                                          {.dAngle = 1.7, .backing = c.nBacking});
        // The larger team also gets the scan with padded lines, so neither the number of threads
        // nor the length of a line may show in the result.
        for (const int nTeam : {1, 3}) {
            const OnTeam team(nTeam);
            LookFor(c.nType, c.szSettings);
            uLong ulChecksum = 0;
            for (DrawnPage scan : scans) {
                scan.ni.OutImage.AutoCrop |= c.nAutoCrop;
                scan.ni.OutImage.Merge2Side = std::uint8_t(c.nMerge);
                scan.ni.OutImage.EdgeCleanup = std::uint8_t(c.nEdgeCleanup);
                const DrawnPage page = Crop(nTeam > 1 ? scan.Padded(5) : scan).page;
                EXPECT_EQ(m2sIsCarrierSheet(), MaskOfSheet(c.nType)) << c.szName;
                // One checksum runs on over both pages, so their order counts. In the merged cases
                // the withheld front adds no bytes, and the value is that of the joined page
                // alone.
                ulChecksum = crc32(ulChecksum, page.data(), uInt(page.pixels.size()));
            }
            EXPECT_EQ(ulChecksum, c.unChecksum) << c.szName;
        }
    }
}
