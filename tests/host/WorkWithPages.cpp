// The exports that improve, judge, repair or read a cropped page.
#include "analysis/orientation/Lettering.h"
#include "crop/cleanup/DrawnCards.h"
#include "host/Exports.h"
#include "repair/RepairPages.h"
#include "standins/DynamicBarcode.h"
#include "support/Forms.h"
#include "support/RuledForms.h"
#include "support/Zones.h"

namespace
{
constexpr Colour PAPER = {235, 230, 215}, RED = {200, 40, 40}, WHITE = 255, BLACK = 0;

// Print, and below it a dark bar through (100, 302) and a red one through (300, 302).
DrawnPage Sheet(int nOutMode = COLORIMAGE)
{
    DrawnPage sheet(400, 400, Format::RGB, PAPER, 200);
    // Both bars cover rows 300 to 304, so a probe in row 302 has two rows of the bar on either
    // side and a slight blur does not spoil it.
    sheet.Print(40, 40, 320, 200).Fill(60, 300, 80, 5, 30).Fill(260, 300, 80, 5, RED);
    NIOUTIMAGE &out = sheet.ni.OutImage;
    out.OutMode = std::uint16_t(nOutMode);
    out.BW.Mode = BWMODE_DYNAMIC;
    out.Gray.BackgroundLevel = 220;
    return sheet;
}

// The bare paper at (200, 350) must have turned white, which it is not on the sheet, and the dark
// bar must stay dark. The red bar is compared with bRedStays, so one line serves both for exports
// that keep red and for those that drop it.
void ExpectBars(const char *szExport, const DrawnPage &page, bool bRedStays)
{
    SCOPED_TRACE(szExport);
    // Stops here on a wrong height, before the probes reach for rows that may not exist.
    ASSERT_EQ(page.Height(), 400);
    EXPECT_GT(page.At(200, 350).Level(), 245);
    EXPECT_LT(page.At(100, 302).Level(), 60);
    EXPECT_EQ(page.At(300, 302).Level() < 200, bRedStays);
}

void Convert()
{
    ExpectBars("lThreshold", Filled(QM(lThreshold), Sheet(BWIMAGE)), true);
    ExpectBars("GrayQuality", Filled(QM(GrayQuality), Sheet(GRAYIMAGE)), true);
    ExpectBars("AutoContrast", Filled(QM(AutoContrast), Sheet(GRAYIMAGE)), true);
    // Asked for two kinds at once, MultiStream answers with their number. The images wait in the
    // library, and the loop below fetches them in turn, gray before black and white.
    EXPECT_EQ(StatusOf(QM(MultiStream), Sheet(GRAYIMAGE | BWIMAGE)), 2);
    for (const int nMode : {GRAYIMAGE, BWIMAGE})
        ExpectBars("MultiStream", Made(QM(GetMultipleImage), Sheet(nMode)), true);

    // The height falls from 2100 to 1400, that is to two thirds, so the edge at column 150 moves
    // to 100. The probes keep three pixels away from it, where smoothing no longer reaches.
    const DrawnPage reduced = Made(QM(AutoResolution), DrawnPage(300, 2100).Fill(150, 0, 150, 2100, 0));
    ASSERT_EQ(reduced.Height(), 1400);
    EXPECT_EQ(reduced.At(97, 700), WHITE);
    EXPECT_EQ(reduced.At(103, 700), BLACK);
}

// One page goes through all the exports, and its orders are changed between the calls, so each
// step builds on the settings left by the one before. Dropping red and keeping blue both remove
// the red bar; keeping red leaves it. The dark bar has to survive each time.
void DropAndKeepColors()
{
    DrawnPage page = Sheet(GRAYIMAGE);
    NIGRAYOUTPUT &gray = page.ni.OutImage.Gray;
    gray.AdvDrop = ADVDROP_ON;
    gray.DropThreshold = 10;
    gray.BackgroundColor = 255;
    gray.ColorFilter = COLORFILTER_RED;
    ExpectBars("AdvColorDrop", Filled(QM(AdvColorDrop), page), false);
    ExpectBars("AdvColorKeep of red", Filled(QM(AdvColorKeep), page), true);
    gray.ColorFilter = COLORFILTER_BLUE;
    ExpectBars("AdvColorKeep of blue", Filled(QM(AdvColorKeep), page), false);

    gray.ColorFilter = COLORFILTER_CUSTOM;
    CustomColor red = {RED.byRed, RED.byGreen, RED.byBlue, 30, 255, {}};
    // Holds a pointer to red, which therefore has to live until the call is over.
    CustomColorStructure colors = {&red, 1};
    ExpectBars("AdvColorDrop3", Filled(QM(AdvColorDrop3), page, &colors), false);
    gray.ColorFilter = COLORFILTER_RED;
    gray.AdvDrop |= ADVDROP_QUALITY;
    ExpectBars("AdvColorDrop2", Made(QM(AdvColorDrop2), page), false);
}

// The page keeps its orders from step to step, each export being tried with those of the earlier
// ones still set. Its pixels stay as drawn, so that they can be compared with each result.
void Clean()
{
    DrawnPage page = Sheet();
    NIOUTIMAGE &out = page.ni.OutImage;
    out.Color.BackgroundColorR = out.Color.BackgroundColorG = out.Color.BackgroundColorB = 255;
    out.Mask = 3;
    out.BackgroundSmooth = BGPFILLALL | BGPDOCTYPETEXT;
    ExpectBars("BackgroundProcess", Made(QM(BackgroundProcess), page), true);

    out.Filter = FILTER_BLUR;
    const DrawnPage blurred = Made(QM(DoFilter), page);
    // Row 299 is the last paper above the dark bar and row 300 the bar's first. Blurring has to
    // darken the one by more than 10 and lift the other from 30 to above 40.
    EXPECT_LT(blurred.At(100, 299).Level(), PAPER.Level() - 10);
    EXPECT_GT(blurred.At(100, 300).Level(), 40);

    out.EdgeCleanup = EDGE_FIXMODE;
    out.Edge = {12, 0, 0, 0};
    // The expected page is a copy with columns 0 to 11 painted white, so a change anywhere else
    // fails as well.
    EXPECT_TRUE(Made(QM(EdgeCleanup), page).pixels == DrawnPage(page).Fill(0, 0, 12, 400, WHITE).pixels);

    const DrawnPage block = DrawnPage(64, 64, Format::BW).Fill(10, 10, 20, 20, 0);
    // A single dot is below the size of 2 and must go, while the block of 20 by 20 pixels must
    // come through unchanged.
    DrawnPage speckled = DrawnPage(block).Fill(50, 50, 1, 1, 0);
    speckled.ni.OutImage.DespeckleMode = 1;
    speckled.ni.OutImage.DespeckleSize = speckled.ni.OutImage.DespeckleLimit = 2;
    EXPECT_TRUE(Made(QM(DoDespeckle), speckled).pixels == block.pixels);
}

// The calibration is written into the current folder, which is the library's, and read at the next start.
void CorrectTheScale()
{
    DrawnPage chart(870, 890, Format::GRAY, 240, 150);
    for (int i = 0; i < 6; ++i) // five whole blocks each way, which should be 141 pixels square
        chart.Fill(90 + 139 * i, 0, 2, 890, 20).Fill(0, 100 + 144 * i, 870, 2, 20);
    const ProofreadParameters proofread = {{}, 1, {}, 150};
    std::int32_t lStatus = 0;
    EXPECT_EQ(QM(ImageMagnificationProofread)(chart.data(), &chart.ni, &proofread, nullptr, &lStatus), 0);
    // Restarting the library makes it take the calibration from the file, and not from what the
    // proofreading left in memory.
    QM(TerminateLib)();
    QM(InitializeLib)(nullptr);
    const MagnificationParameters feeder = {MAGNIFICATION_FEEDER, 0, 150, 0};
    Result result;
    EXPECT_EQ(QM(ImageMagnification)(chart.data(), &result.pDes, &chart.ni, &feeder, nullptr, &lStatus), 0);
    // The blocks measure 139 by 144 pixels instead of 141 each way. Each of the five adds 2
    // columns and takes away 3 rows: 870 becomes 880 and 890 becomes 875. Scaling by 141 / 139
    // would give 882 columns, so it is whole blocks that count.
    EXPECT_EQ(+chart.ni.OutImage.ImageWidth, 870u + 5 * 2);
    EXPECT_EQ(+chart.ni.OutImage.ImageHeight, 890u - 5 * 3);
}

// Fill, Print and the like change a page in place, so the order of the checks matters: blank must
// be judged before it is printed on, and each page is first seen without the feature that is then
// added.
void Judge()
{
    DrawnPage page = Sheet(), blank(400, 400, Format::RGB, 235, 200);
    page.ni.OutImage.BlankThreshold = blank.ni.OutImage.BlankThreshold = 50;
    EXPECT_EQ(StatusOf(QM(BlankPageDetection), page), 0);
    EXPECT_EQ(StatusOf(QM(BlankPageDetection), blank), SS_BLANKPAGE);
    EXPECT_EQ(StatusOf(QM(AutoColorDetection), page.Fill(100, 320, 200, 60, RED)), SS_COLORPAGE);
    EXPECT_EQ(StatusOf(QM(AutoColorDetection), blank.Print(40, 40, 320, 320)), SS_BWPAGE);

    page.ni.OutImage.DetectDogEar = 3;
    EXPECT_EQ(StatusOf(QM(DetectDogEar), page), 0);
    // The same page gave 0 just before, so the answer now comes from the folded corners alone.
    FoldCorners(page, 2, 80);
    EXPECT_EQ(StatusOf(QM(DetectDogEar), page), SS_DOGEAR);

    DrawnPage photo(400, 300, Format::RGB, 235, 50);
    EXPECT_EQ(StatusOf(QM(DocumentType), photo.AddNoise(2)), 0);
    // Three coloured stripes, each 50 wide, cover columns 250 to 399. The bare, slightly noisy
    // page before them must not pass for a picture.
    photo.Fill(250, 0, 50, 300, {220, 60, 60})
        .Fill(300, 0, 50, 300, {60, 200, 60})
        .Fill(350, 0, 50, 300, {40, 90, 230});
    photo.ni.OutImage.Edge.Bottom = 50;
    EXPECT_EQ(StatusOf(QM(DocumentType), photo), SS_DOCTYPE_2);

    DrawnPage card(500, 315, Format::GRAY, 215, 150); // the rear: an emblem and four lines
    card.Fill(42, 42, 60, 62, 40).Fill(165, 32, 262, 26, 40).Fill(153, 90, 292, 35, 40).Fill(126, 234, 200, 11, 40);
    EXPECT_EQ(Call(QM(DetectChinaIDCard), card.data(), nullptr, &card.ni).lResult, 0);
    // Adds the fourth line, the one thing that turns the answer from 0 to 1.
    card.Fill(126, 275, 280, 12, 40);
    EXPECT_EQ(Call(QM(DetectChinaIDCard), card.data(), nullptr, &card.ni).lResult, 1);
}

// The first export has to give back the upright page pixel for pixel. The second leaves the
// turning to its caller and reports the angle through the status, with a result of 0.
void SetUpright()
{
    const DrawnPage upright = LetteredPage();
    DrawnPage turned = TurnedPage(upright);
    EXPECT_TRUE(SamePixels(Made(QM(AutoOrientation), turned).View(), upright.View()));
    Result angle;
    EXPECT_EQ(Call(QM(AutoOrientationOnlyDetectAngle), turned.data(), &angle.pDes, &turned.ni),
              (Outcome{0, SS_ORIENTATION90}));
}

// Tries both ways to fill holes: PunchHoleRemoval in one call, then detection and repair in two,
// where the list filled by the first call tells the second where to work. The sheet is of one even
// colour, so a filled page must equal it exactly.
void FillHoles()
{
    const DrawnPage sheet(600, 600, Format::RGB, PAPER, 200);
    DrawnPage page = sheet;
    Punch(page, 50, 150, 48, BLACK);
    Punch(page, 50, 400, 48, BLACK);
    EXPECT_TRUE(Made(QM(PunchHoleRemoval), page).pixels == sheet.pixels);
    PHRHoleList holes = {};
    Result result;
    std::int32_t lStatus = 0;
    EXPECT_EQ(QM(PunchHoleDetection)(page.data(), &result.pDes, &page.ni, nullptr, &lStatus, &holes), 0);
    EXPECT_EQ(+holes.nCircleNum, 2);
    EXPECT_EQ(QM(PunchHoleRepair)(page.data(), &result.pDes, &page.ni, nullptr, &lStatus, &holes), 0);
    EXPECT_TRUE(PageAt(result.pDes, page.ni).pixels == sheet.pixels);
}

void Repair()
{
    const DrawnPage book = WithBindingShadow(DrawnPage(800, 800, Format::GRAY, 230, 200), true);
    // Column 380 lies close to the fold in the middle of the 800 columns, where a shadow is to be
    // expected. The paper there has to come back to its level of 230, give or take 8.
    EXPECT_NEAR(Made(QM(BookScanCorrection), book).At(380, 200).Level(), 230, 8);

    const DrawnPage fringed = OutOfRegister(Sheet().Fill(10, 10, 5, 20, 20));
    const Colour edge = Made(QM(ColorRegistration), fringed).At(10, 20);
    // Makes sure that the bar's left edge had a coloured fringe to begin with; otherwise the next
    // check would prove nothing.
    EXPECT_NE(fringed.At(10, 20).byRed, fringed.At(10, 20).byBlue);
    // Gray built from the green channel alone equals the pixel only if all three channels agree
    // again.
    EXPECT_EQ(edge, Colour(edge.byGreen));
    EXPECT_LT(edge.Level(), 128);

    const RuledForm form = FilledTable(80, 60, 200, 0);
    const DrawnPage writing = Made(QM(FormLinesRemoval), form.Page());
    // Taking out the lines alone is not enough: under 15% of them may remain, yet over 90% of the
    // writing must.
    EXPECT_LT(form.ShareLeft(writing.View(), RuledForm::LYING | RuledForm::UPRIGHT), 0.15);
    EXPECT_GT(form.ShareLeft(writing.View(), RuledForm::WRITING), 0.9);
}

void ReadCodes()
{
    const std::int32_t lType = SS_PATCH3;
    // PatchCode works both ways. Given a type, it makes a page that shows this code; without one,
    // it reads a page and returns the type as its status. The inner call feeds the outer one.
    EXPECT_EQ(StatusOf(QM(PatchCode), Made(QM(PatchCode), DrawnPage(800, 800, Format::GRAY, {}, 200), &lType)), lType);

    DrawnPage page = Sheet();
    const BarcodeArea area = {0, 0, 400, 400, FIND_THREE, 0};
    BarcodeResultList *pList = nullptr;
    std::int32_t lStatus = 0;
    EXPECT_EQ(QM(BarcodeDetection)(page.data(), &pList, &page.ni, &area, &lStatus), 0);
    ASSERT_NE(pList, nullptr);
    std::vector<BarcodeResult> barcodes(pList->Count);
    // The results follow the count within one block. Copying their bytes into a vector avoids
    // relying on their alignment there or on the declared length of the array.
    std::memcpy(barcodes.data(), reinterpret_cast<char *>(pList) + offsetof(BarcodeResultList, Results),
                barcodes.size() * sizeof(BarcodeResult));
    ASSERT_EQ(barcodes.size(), 3u);
    EXPECT_STREQ(+barcodes[0].Text, "12345");
    // Each text is a block of its own, which freeing the list would not release.
    for (const BarcodeResult &barcode : barcodes)
        FreeMemory(barcode.Text);
    FreeMemory(pList);
}

// First measures a form that is drawn to size, then has a stretched one brought back to the layout
// described in a file.
void ReadAForm()
{
    DrawnPage form = DrawnForm(100);
    MeasuredForm measured;
    std::int32_t lStatus = 0;
    EXPECT_EQ(QM(OMRAutoDetection)(form.data(), nullptr, &form.ni, &measured, nullptr, &lStatus), 0);
    EXPECT_EQ(+measured.lCornerCode, OMRCORNERS_ALL);
    EXPECT_EQ(+measured.lRegionCount, int(std::size(FORM_MARKS)));

    DrawnPage stretched = DrawnForm(100, Format::GRAY, 0, {440, 560});
    // Must be written before the call below, which gets only the file's name.
    WriteFile("form.json", FormFile{}.Text());
    Result result;
    EXPECT_EQ(QM(OMRCorrection)(stretched.data(), &result.pDes, &stretched.ni, "form.json", &lStatus), 0);
    const DrawnPage corrected = PageAt(result.pDes, stretched.ni);
    ASSERT_EQ(corrected.Height(), FORM_SIZE.y);
    // Each mark has to be dark where the unstretched form has it, so the content has moved with
    // the page's size.
    for (const OMRPoint mark : FORM_MARKS)
        EXPECT_LT(corrected.At(mark.x, mark.y).Level(), 60);
}

void ReadAPassport()
{
    const ZoneText text = AnyZoneText(MRD_PASSPORT, 1);
    ZoneResult zone;
    EXPECT_EQ(zone.Read(DrawDocument(text)), SUCCESS);
    EXPECT_EQ(zone.FirstReadings(), text.fields);
    // Frees the readings and has to clear the record as well, or the next line would read released
    // memory.
    EXPECT_EQ(QM(MachineReadableDetectionFreeMemory)(&zone), 0);
    EXPECT_TRUE(zone.FirstReadings().empty());
}
} // namespace

void WorkWithPages()
{
    // The list needs one common type, so each step must be a plain void function without
    // parameters. CorrectTheScale restarts the library, and the steps after it run on that new
    // start.
    for (const auto pfnWork : {Convert, DropAndKeepColors, Clean, CorrectTheScale, Judge, SetUpright, FillHoles, Repair,
                               ReadCodes, ReadAForm, ReadAPassport})
        pfnWork();
}
