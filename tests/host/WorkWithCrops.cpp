// The exports that find paper on a scan, and those for JPEG.
#include "carrier/formpaper/DrawnForms.h"
#include "crop/cleanup/DrawnCards.h"
#include "host/Exports.h"
#include "support/Beds.h"

namespace
{
constexpr int WIDTH = 500, HEIGHT = 320;
constexpr double SKEW = 3;
constexpr Colour PAPER = {235, 230, 215};

// Lays the sheet askew and puts the orders to crop and straighten it into the scan's own ni, so
// that the exports tried below work by the same settings.
DrawnPage Scanned(const DrawnPage &sheet)
{
    DrawnPage scan = ScanOf(sheet, {.dAngle = SKEW});
    scan.ni.OutImage.AutoCrop = AUTOCROP_CROP | AUTOCROP_NO_CARRIER_SHEET;
    scan.ni.OutImage.Rotate = ROTATE_DESKEW;
    return scan;
}

// Ten pixels of play each way leave room for an edge that is found a little inside or outside the
// true one.
void ExpectSize(const DrawnPage &page, int nWidth, int nHeight)
{
    EXPECT_NEAR(page.Width(), nWidth, 10);
    EXPECT_NEAR(page.Height(), nHeight, 10);
}

// A sheet that is straight and cropped has paper in all four corners.
void ExpectSheet(const char *szExport, const DrawnPage &page, int nWidth = WIDTH)
{
    SCOPED_TRACE(szExport);
    ExpectSize(page, nWidth, HEIGHT);
    // Both probes lie eight pixels inside an edge: at 8 and, for a width of 500, at 491. The print
    // starts 30 pixels in, so they meet bare paper unless the crop or the angle is off.
    for (const int x : {8, page.Width() - 9})
        for (const int y : {8, page.Height() - 9})
            EXPECT_NEAR(page.At(x, y).Level(), PAPER.Level(), 15);
}

// Takes the scan by value, because the last part changes its orders for two sides. DeskewCrop does
// the work in one call, while the next pair of exports does it in two.
void CropFedSheets(DrawnPage scan)
{
    DocInfo info = {};
    ExpectSheet("DeskewCrop", Made(QM(DeskewCrop), scan, &info));
    EXPECT_NEAR(+info.SkewAngle, SKEW, 0.3);

    NIDATA ni = scan.ni;
    Result result;
    // Starting at -1 shows that the 0 expected below was written by the call.
    std::int32_t lStatus = 0, lLines = -1;
    EXPECT_EQ(QM(DeskewCropCont)(scan.data(), &result.pDes, &ni, nullptr, &lStatus, &lLines), 0);
    EXPECT_EQ(lLines, 0);
    // Uses the same ni and result as the call before it, which has taken in the rows. Only after
    // this call is the page looked at.
    EXPECT_EQ(QM(GetDeskewCropContImage)(scan.data(), &result.pDes, &ni, nullptr, &lStatus, 0), 0);
    ExpectSheet("GetDeskewCropContImage", PageAt(result.pDes, ni));
    EXPECT_EQ(QM(DeskewCropCont)(nullptr, nullptr, &ni, nullptr, &lStatus, &lLines), 0);

    scan.ni.InImage.ScanType = DUPLEX;
    scan.ni.OutImage.AutoCrop |= AUTOCROP_SIDES_APART;
    scan.ni.OutImage.Merge2Side = MERGE_SIDES;
    // The same scan serves as both sides, so the merged page is twice 500 pixels wide and still
    // 320 high.
    ExpectSheet("Merge2Side", Made(QM(Merge2Side), scan, scan.data()), 2 * WIDTH);
    QM(Merge2Side)(nullptr, nullptr, &scan.ni, nullptr, &lStatus);
}

// The return value tells only that the call worked; which side of the card was seen comes through
// lStatus. The size is checked apart from that, against the card's true measures.
void CropACard()
{
    DrawnPage scan = Scanned(IDCardInPouch(true));
    scan.ni.OutImage.EdgeCleanup = EDGE_TAIWANIDCARD;
    Result card;
    std::int32_t lStatus = 0;
    EXPECT_EQ(QM(TaiwanIDCard)(scan.data(), nullptr, &card.pDes, nullptr, &scan.ni, nullptr, &lStatus), 0);
    EXPECT_EQ(lStatus, SS_TAIWANIDCARDFRONT);
    ExpectSize(PageAt(card.pDes, scan.ni), ID_CARD_WIDTH, ID_CARD_HEIGHT);
}

void WorkOnAFlatbed()
{
    // At 127 dots per inch a millimetre is 127 / 25.4 = 5 pixels, so sizes on the bed turn into
    // whole pixels.
    constexpr int DPI = 127, PER_MM = 5;
    const std::vector<PaperOnBed> papers = {{52, 55, 70, 85, 4}, {105, 155, 120, 60, -2}};
    DrawnPage scan = ScanOfBed({.nDpi = DPI, .papers = papers});
    scan.ni.OutImage.AutoCrop = AUTOCROP_CROP | AUTOCROP_SEVERAL_DOCUMENTS;
    scan.ni.OutImage.Rotate = ROTATE_DESKEW;
    // DeskewCrop gives the first paper, 350 by 425 pixels, and GetMultipleImage the next, 600 by
    // 300. The library remembers the second one between the calls, so their order matters.
    ExpectSize(Made(QM(DeskewCrop), scan), 70 * PER_MM, 85 * PER_MM);
    ExpectSize(Made(QM(GetMultipleImage), scan), 120 * PER_MM, 60 * PER_MM);

    // Two bands over the same pixels. Row 300 is 60 mm down and runs through the first paper, so
    // its angle has to be found across the seam.
    const MULTIBANDIMAGE bands[] = {{scan.data(), 300, {}}, {scan.View().Row(300), scan.ni.InImage.Line - 300, {}}};
    for (const bool bBanded : {false, true}) {
        // The export wants a pointer to a pointer, hence pPlaces beside the array; lRoom tells it
        // how many places fit.
        DocPlace places[2] = {}, *pPlaces = places;
        NIDATA ni = scan.ni;
        std::int32_t lRoom = 2, lStatus = 0;
        EXPECT_EQ(bBanded ? QM(DeskewCropOnlyDetectAngle_MB)(2, bands, &pPlaces, &ni, &lRoom, &lStatus)
                          : QM(DeskewCropOnlyDetectAngle)(scan.data(), &pPlaces, &ni, &lRoom, &lStatus),
                  0);
        // The status is the number of papers found.
        EXPECT_EQ(lStatus, 2);
        // Angles come in steps of 1/128 degree: 4 degrees are 512.
        for (int i = 0; i < 2; ++i)
            EXPECT_NEAR(places[i].Angle / 128.0, papers[i].dAngle, 0.3) << bBanded;
    }

    scan.ni.OutImage.Gray.BackgroundColor = 140;
    const DrawnPage painted = Made(QM(SwitchBackground), scan);
    // The point at 160, 50 mm is bare bed and takes the new level, while the one on the first
    // paper must keep its exact colour.
    EXPECT_EQ(painted.At(160 * PER_MM, 50 * PER_MM), Colour(140));
    EXPECT_EQ(painted.At(52 * PER_MM, 55 * PER_MM), scan.At(52 * PER_MM, 55 * PER_MM));
}

// A JPEG stream as an export hands it over: the block and its length, which belong together
// because the decoder needs both.
struct Stream {
    Result bytes;
    std::uint32_t ulSize = 0;

    DrawnPage Decoded() const
    {
        // Starts empty, so the size and format of the page have to come out of the stream itself.
        NIDATA ni = {};
        Result pixels;
        EXPECT_EQ(Call(QM(JpegDecoder), bytes.pDes, &pixels.pDes, &ni, &ulSize), SUCCESS);
        ni.OutImage.OutMode = std::uint16_t(ScanModeOf(ni));
        return PageAt(pixels.pDes, ni);
    }
};

// Sets the gray and the colour output alike, so that the same orders serve whichever kind of page
// is coded.
NIDATA ForJpeg(NIDATA ni)
{
    ni.OutImage.Gray.Compression = ni.OutImage.Color.Compression = JPEGCOMPRESSION;
    ni.OutImage.Gray.JPEGQuality = ni.OutImage.Color.JPEGQuality = 11;
    return ni;
}

// Sends a straight sheet through the encoder and back, with two texts beside the pixels. The
// decoder writes the page's layout into the same ni that gave the encoder its orders.
void CodeWithTexts(const DrawnPage &sheet)
{
    NIDATA ni = ForJpeg(sheet.ni);
    EXIFImageInfo given = {"a driver", "its user"}, read = {};
    Stream stream;
    Result pixels;
    std::int32_t lStatus = 0;
    ASSERT_EQ(QM(JpegEncoderEXIF)(sheet.data(), &stream.bytes.pDes, &ni, &given, &stream.ulSize, &lStatus), 0);
    EXPECT_EQ(QM(JpegDecoderEXIF)(stream.bytes.pDes, &pixels.pDes, &ni, &read, &stream.ulSize, &lStatus), 0);
    ExpectSheet("JpegDecoderEXIF", PageAt(pixels.pDes, ni));
    EXPECT_STREQ(read.Software, given.Software);
    EXPECT_STREQ(read.Artist, given.Artist);
}

// Codes the scan once and has four exports crop that one stream. Each result is a stream too and
// is decoded before it is measured.
void CropJpegPages(const DrawnPage &scan)
{
    NIDATA ni = ForJpeg(scan.ni);
    Stream source;
    ASSERT_EQ(Call(QM(JpegEncoder), scan.data(), &source.bytes.pDes, &ni, &source.ulSize), SUCCESS);
    const std::uint8_t *const pSrc = source.bytes.pDes;
    std::int32_t lStatus = 0, lRows = 0;
    DocInfo info = {}, infoOfRun = {};
    const auto expectCrop = [&](const char *szExport, auto crop) {
        // Set afresh for each export, as the one before may have changed it. The crops below hold
        // ni by reference and so see the new state.
        ni = ForJpeg(scan.ni);
        ni.InImage.ScanMode |= JPEGACCESS;
        Stream result;
        // A failure here leaves only the lambda, so the other exports are still tried.
        ASSERT_EQ(crop(&result.bytes.pDes, &result.ulSize), 0) << szExport;
        ExpectSheet(szExport, result.Decoded());
    };
    expectCrop("JpegCrop", [&](std::uint8_t **pDes, std::uint32_t *pulSize) {
        // Two lengths go in: source.ulSize for the stream that is read, pulSize for the one that
        // is made.
        return QM(JpegCrop)(pSrc, pDes, &ni, pulSize, &lStatus, source.ulSize, &lRows);
    });
    expectCrop("JpegCropEx", [&](std::uint8_t **pDes, std::uint32_t *pulSize) {
        return QM(JpegCropEx)(pSrc, pDes, &ni, &info, pulSize, &lStatus, source.ulSize, &lRows);
    });
    expectCrop("JpegCropCont", [&](std::uint8_t **pDes, std::uint32_t *pulSize) {
        return QM(JpegCropCont)(pSrc, pDes, &ni, pulSize, &lStatus, source.ulSize, nullptr, 0, 0, &lRows);
    });
    expectCrop("JpegCropContEx", [&](std::uint8_t **pDes, std::uint32_t *pulSize) {
        return QM(JpegCropContEx)(pSrc, pDes, &ni, &infoOfRun, pulSize, &lStatus, source.ulSize, nullptr, 0, 0, &lRows);
    });
    EXPECT_NEAR(+info.SkewAngle, SKEW, 0.3);
    EXPECT_NEAR(+infoOfRun.SkewAngle, SKEW, 0.3);
}

// Feeds the paper in strips of 110 rows, as a scanner would, and gathers the pages that come out,
// until the status says that no more will follow.
void CutFanFoldPaper(bool bToJpeg)
{
    constexpr int STRIP = 110;
    const FanFold paper;
    const DrawnPage scan = paper.Draw();
    std::vector<DrawnPage> pages;
    std::int32_t lStatus = SS_NOPAGEFINISHED;
    // The bound of twice the height ends the loop even if the status never changes.
    for (int y = 0; lStatus == SS_NOPAGEFINISHED && y < 2 * scan.Height(); y += STRIP) {
        NIDATA ni = bToJpeg ? ForJpeg(scan.ni) : scan.ni;
        ni.InImage.Line = STRIP;
        ni.OutImage.ContFormPaper = FORMPAPER_CUT_AT_PERFORATION;
        // Once no whole strip is left, the calls go on without a source to fetch pages still held
        // back.
        const std::uint8_t *pSrc = y + STRIP <= scan.Height() ? scan.View().Row(y) : nullptr;
        // True from the last whole strip on. With 1000 rows that is the one at 880, since 880 +
        // 220 > 1000 but 770 + 220 is not.
        const bool bLast = y + 2 * STRIP > scan.Height();
        Stream page;
        std::uint8_t **pDes = &page.bytes.pDes;
        std::int32_t lGot = 0;
        ASSERT_EQ(bToJpeg ? QM(ContFormPaperJpeg)(pSrc, pDes, &ni, &lGot, &lStatus, &page.ulSize, bLast, 4, 8, 0, 0)
                          : QM(ContFormPaper)(pSrc, pDes, &ni, &lGot, &lStatus, bLast, 4, 8, 0, 0),
                  0);
        // A strip may finish no page, and then there is nothing to take from it.
        if (lGot)
            pages.push_back(bToJpeg ? page.Decoded() : PageAt(*pDes, ni));
    }
    ASSERT_EQ(int(pages.size()), paper.nPages) << bToJpeg;
    ExpectSize(pages[1], scan.Width(), paper.Dots(paper.dLength));
}
} // namespace

void WorkWithCrops()
{
    // The print leaves a margin of 30 pixels on each side (500 - 30 - 440 = 30), where ExpectSheet
    // probes. CodeWithTexts gets this straight sheet, because it does not crop.
    const DrawnPage sheet = DrawnPage(WIDTH, HEIGHT, Format::RGB, PAPER, 150).Print(30, 30, 440, 260);
    const DrawnPage scan = Scanned(sheet);
    CropFedSheets(scan);
    CropACard();
    WorkOnAFlatbed();
    CodeWithTexts(sheet);
    CropJpegPages(scan);
    CutFanFoldPaper(false);
    CutFanFoldPaper(true);
}
