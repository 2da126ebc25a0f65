// White paper on a backing that is as light: no edge shows, but no print may be lost.
#include "api/crop/CropTestSupport.h"

namespace
{
using WhitePaper = CropBothWays;

constexpr int WIDTH = 800, HEIGHT = 1000, DPI = 200, WHITE = 240;

// The turning of a page spreads ink, but keeps its sum.
std::int64_t InkOn(const DrawnPage &page)
{
    std::int64_t llInk = 0;
    for (int y = 0; y < page.Height(); ++y)
        for (int x = 0; x < page.Width(); ++x)
            if (const int nDarker = WHITE - page.At(x, y).Level(); nDarker > 10)
                llInk += nDarker;
    return llInk;
}

DrawnPage ScanOfWhite(DrawnPage sheet, double dAngle, int nPage, int nScanType)
{
    DrawnPage scan = ToBeCropped(ScanOf(sheet, {.dAngle = dAngle, .backing = WHITE, .nNoise = 2}));
    scan.ni.InImage.BackgroundColor = WHITE;
    scan.ni.InImage.CurPages = std::uint16_t(nPage);
    scan.ni.InImage.ScanType = std::uint8_t(nScanType);
    return scan;
}

DrawnPage Text(int x, int y, int nWidth, int nHeight)
{
    return DrawnPage(WIDTH, HEIGHT, Format::GRAY, WHITE, DPI).Print(x, y, nWidth, nHeight);
}

void ExpectAllInkOn(const Cropped &cropped, const DrawnPage &scan)
{
    ASSERT_EQ(cropped.outcome, SUCCESS);
    EXPECT_NEAR(double(InkOn(cropped.page)) / double(InkOn(scan)), 1, 0.01);
    EXPECT_LT(cropped.page.Width(), scan.Width() - 40); // and it is cropped
}

void ExpectAllInk(const DrawnPage &scan)
{
    ExpectAllInkOn(Crop(scan), scan);
}
} // namespace

TEST_P(WhitePaper, KeepsAllItsPrint)
{
    const struct {
        const char *szName;
        DrawnPage sheet;
    } SHEETS[] = {
        {"a text", Text(100, 100, 600, 800)},
        {"a page number far below", Text(100, 100, 600, 600).Print(380, 900, 60, 30)},
        {"a dark box at the edge", Text(100, 300, 600, 600).Fill(0, 0, WIDTH, 120, 40)},
    };
    for (const auto &c : SHEETS)
        for (const double dAngle : {0.0, 2.0}) {
            SCOPED_TRACE(testing::Message() << c.szName << " at " << dAngle);
            ExpectAllInk(ScanOfWhite(c.sheet, dAngle, 1, SIMPLEX));
        }
}

TEST_P(WhitePaper, KeepsThePrintOfARearWhereItsFrontHasNone)
{
    ExpectAllInk(ScanOfWhite(Text(200, 200, 400, 300), 0, 1, DUPLEX));
    ExpectAllInk(ScanOfWhite(Text(60, 60, 680, 880), 0, 2, DUPLEX));
}

TEST_P(WhitePaper, KeepsTheSizeOfTheFrontWhereThePrintOfTheRearFitsIntoIt)
{
    const DrawnPage front = ScanOfWhite(Text(100, 100, 600, 800), 0, 1, DUPLEX);
    const DrawnPage rear = ScanOfWhite(Text(190, 100, 580, 800), 0, 2, DUPLEX); // half an inch to the right
    const Cropped first = Crop(front), second = Crop(rear);
    ExpectAllInkOn(first, front);
    ExpectAllInkOn(second, rear);
    EXPECT_EQ(second.page.Width(), first.page.Width());
    EXPECT_EQ(second.page.Height(), first.page.Height());
}

// In one stream of lines, where the end of a sheet shows above the next one.
TEST_P(WhitePaper, LeavesOutThePageNumberOfTheSheetBefore)
{
    constexpr int PITCH = HEIGHT + 100;
    DrawnPage stream = ToBeCropped(DrawnPage(WIDTH + 200, 2 * PITCH, Format::GRAY, WHITE, DPI));
    for (const int yTop : {50, 50 + PITCH})
        stream.Print(200, yTop + 100, 600, 500).Print(480, yTop + 960, 30, 30);
    stream.AddNoise(2);
    std::array<int, 2> heights = {};
    for (const int nSheet : {0, 1}) {
        NIDATA ni = stream.ni;
        ni.InImage.Line = PITCH;
        ni.InImage.CurPages = std::uint16_t(nSheet + 1);
        ni.InImage.BackgroundColor = WHITE;
        const std::uint8_t *pSheet = stream.View().Row(nSheet * PITCH);
        Result page;
        std::int32_t lStatus = 0, lRequested = 0;
        ASSERT_EQ(DeskewCropCont(pSheet, &page.pDes, &ni, nullptr, &lStatus, &lRequested), 0);
        ASSERT_EQ(GetDeskewCropContImage(pSheet, &page.pDes, &ni, nullptr, &lStatus, 0), 0);
        heights[nSheet] = int(ni.OutImage.ImageHeight);
    }
    EXPECT_GT(heights[0], 860); // from the first line to the number
    EXPECT_NEAR(heights[1], heights[0], 4);
}

RUN_BOTH_WAYS(WhitePaper);
