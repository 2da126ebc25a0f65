/*
 * Checks how the backing behind a sheet is found and measured. A scan is first freed from padding
 * rows, then the strip above the sheet is copied and repaired, and from such rows the level, tint
 * and steps for edge detection are stored for one side of the sheet. Backings of alternating light
 * and dark columns are stored as a whole line instead and may be measured again on a later page. A
 * last group sets the threshold for infrared images. Noise and small marks are added to the drawn
 * pages to show where each decision tips over.
 */
#include "crop/backing/Backing.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

using namespace crop;

namespace
{

constexpr Resolution DPI = {300, 300};

std::pair<int, int> ScanAreaOf(const DrawnPage &page, int nNamedBacking = 255)
{
    const ScanArea area = cdcDetectScanArea(MakeRowTable(page.View()), {100, 100}, nNamedBacking);
    return {area.nTop, area.nBottom};
}

TEST(ScanArea, LeavesOutPaddingButNoQuietBacking)
{
    const DrawnPage padding(60, 1000, Format::RGB, 40);
    // The bottom is exclusive, so rows 100 to 899 give 101 to 899: one row is given up at each end
    // of the sheet.
    EXPECT_EQ(ScanAreaOf(DrawnPage(padding).Fill(0, 100, 60, 800, 200)), std::pair(101, 899));
    EXPECT_EQ(ScanAreaOf(DrawnPage(padding).Fill(0, 0, 59, 201, 200).Fill(59, 1, 1, 200, 200)), std::pair(0, 1000))
        << "too little left";
    // One sample of 44 in a band of 40 shows that the band was really scanned, so the bottom
    // stays. The top band is perfectly flat and is cut.
    EXPECT_EQ(ScanAreaOf(DrawnPage(padding).Fill(0, 100, 60, 800, 200).Fill(3, 999, 1, 1, 44)), std::pair(101, 1000));
    EXPECT_EQ(ScanAreaOf(DrawnPage(padding).Fill(0, 100, 50, 800, 200)), std::pair(0, 1000))
        << "backing beside the sheet";
    EXPECT_EQ(ScanAreaOf(DrawnPage(padding).Fill(0, 500, 60, 1, 200)), std::pair(0, 1000)) << "a single row";
    EXPECT_EQ(ScanAreaOf(DrawnPage(padding).Fill(20, 2, 1, 1, 41).Fill(0, 100, 60, 800, 200)), std::pair(0, 899))
        << "backing above a sheet that is wider than the scan";
    EXPECT_EQ(ScanAreaOf(padding), std::pair(0, 1000));
}

TEST(ScanArea, KeepsABlackBackingThatTheScannerClips)
{
    // A flat dark band is kept only if the caller names a dark backing and no such backing follows
    // the band. In the third page, 30 rows of level 20 lie between band and paper, so the black
    // above them must be padding.
    constexpr struct {
        const char *szName;
        int nNamed, nBand, nBehind, nPaper; // levels: of the backing, by the caller; of the bands; what follows them
        std::pair<int, int> area;
    } PAGES[] = {
        {"clipped to 0", 20, 0, 235, 235, {0, 1000}},
        {"clipped to 45", 20, 45, 235, 235, {0, 1000}},
        {"padding on a black backing", 20, 0, 20, 235, {101, 899}},
        {"white padding", 20, 255, 235, 235, {101, 899}},
        {"padding on a white backing", 240, 0, 240, 225, {101, 899}},
    };
    for (const auto &c : PAGES) {
        SCOPED_TRACE(c.szName);
        DrawnPage page = DrawnPage(60, 1000, Format::GRAY, c.nBand).Fill(0, 100, 60, 800, c.nBehind);
        EXPECT_EQ(ScanAreaOf(page.Fill(0, 130, 60, 740, c.nPaper), c.nNamed), c.area);
    }
}

// Keeps the returned band together with the image it was copied into. The base is assigned in the
// body because the copy, a member, does not exist yet when the base is constructed. The copy needs
// the size and format of the page.
struct Band : BackingBand {
    DrawnPage copy;

    explicit Band(const DrawnPage &page) : copy(page.Width(), page.Height(), page.View().format, 1)
    {
        static_cast<BackingBand &>(*this) = cdcGetBackground(page.View(), copy.View(), DPI, 90, 18);
    }
};

TEST(BackingBand, EndsAboveTheShallowestColumn)
{
    // A page without a sheet gives all 90 rows asked for. A sheet from row 40 leaves 27, a margin
    // of 13 rows. A sheet too close to the top on one half only is reported as a black document,
    // but not one that is too close on both.
    constexpr struct {
        const char *szName;
        Colour backing, sheet;
        int nLeftTop, nRightTop, nHeight;
        bool bBlack;
    } PAGES[] = {{"straight", 100, 240, 40, 40, 27, false},
                 {"no sheet", 100, 100, 40, 40, 90, false},
                 {"told by colour alone", 120, Colour(120, 100, 220), 40, 40, 28, false},
                 {"shallow, so mirrored", 20, 240, 33, 21, 12, false},
                 {"too shallow everywhere", 20, 240, 17, 17, 0, false},
                 {"too shallow on the right", 20, 240, 33, 16, 0, true}};
    for (const auto &c : PAGES) {
        SCOPED_TRACE(c.szName);
        // The page is gray unless the sheet has a tint. The fills below are taller than the page
        // and rely on being clipped.
        DrawnPage page(100, 154, c.sheet == Colour(c.sheet.byRed) ? Format::GRAY : Format::RGBX, c.backing);
        const Band band(page.Fill(0, c.nLeftTop, 50, 200, c.sheet).Fill(50, c.nRightTop, 50, 200, c.sheet).Padded(7));
        EXPECT_EQ(band.nMessage, c.nHeight ? MSG_SUCCESS : CDC_NOBACKGROUND);
        EXPECT_EQ(band.nHeight, c.nHeight);
        EXPECT_EQ(band.bBlackDocument, c.bBlack);
    }
}

TEST(BackingBand, EndsAboveAStepThatOnlyManyColumnsShowOnALightBacking)
{
    // A step of 10 levels counts on light backings if 180 columns show it, even when their edges
    // are staggered by 2 rows, but 120 columns are taken for a spot. If all 600 change, no backing
    // is left beside them and it passes for a change of the light. On 150 the same step is
    // ignored.
    constexpr struct {
        const char *szName;
        int nBacking, nPaper, xPaper, nPaperWidth, nDrop, nHeight; // the top edge drops so far every 30 columns
    } PAGES[] = {
        {"white paper", 235, 225, 30, 540, 0, 35},          {"whiter paper", 225, 235, 30, 540, 0, 35},
        {"a skewed corner", 235, 225, 420, 180, 2, 35},     {"a spot", 235, 225, 300, 120, 0, 90},
        {"a change of the light", 235, 225, 0, 600, 0, 90}, {"gray backing", 150, 140, 30, 540, 0, 90},
    };
    for (const auto &c : PAGES) {
        SCOPED_TRACE(c.szName);
        DrawnPage page(600, 154, Format::GRAY, c.nBacking);
        for (int x = 0; x < c.nPaperWidth; x += 30)
            page.Fill(c.xPaper + x, 40 + x / 30 * c.nDrop, 30, 154, c.nPaper);
        EXPECT_EQ(Band(page.AddNoise(3)).nHeight, c.nHeight);
    }
}

TEST(BackingBand, IsRepairedWhereItIsDirtyAndMirroredWhereItIsShort)
{
    DrawnPage page(100, 154, Format::GRAY, 100);
    // Column 39 is 105 all the way down, so it shows where the repair of columns 40 and 41 comes
    // from: the clean column to their left. Column 0 has none there and gets 100.
    const Band repaired(page.Fill(0, 0, 1, 8, 250).Fill(40, 0, 2, 8, 250).Fill(39, 0, 1, 154, 105));
    ASSERT_EQ(repaired.nHeight, 90);
    EXPECT_EQ(repaired.copy.At(0, 3), 100);
    EXPECT_EQ(repaired.copy.At(41, 3), 105);

    page = DrawnPage(100, 154, Format::GRAY, 20)
               .Fill(0, 5, 100, 1, 25)
               .Fill(50, 21, 50, 200, 240)
               .Fill(0, 33, 50, 200, 240);
    // Row 5 carries the level 25 and turns up again in row 10, as the rows are reflected between 7
    // and 8.
    EXPECT_EQ(Band(page).copy.At(70, 10), 25);
}

TEST(BackingBand, IsRepairedInWholePixels)
{
    for (const Format format : {Format::RGB, Format::RGBX, Format::XRGB}) {
        const Band repaired(DrawnPage(100, 154, format, 100).Fill(40, 0, 2, 8, 250));
        // Column 41 gets its value across another repaired pixel, so a step of the wrong size in a
        // format would leave a mixed colour.
        EXPECT_EQ(repaired.copy.At(41, 3), 100) << int(format);
    }
}

// Runs the measurement once on construction and gives access to the front side of the bank. Each
// object has its own bank, so no result carries over to the next case.
struct Measured {
    CDCStateBank bank;
    bool bUseLuminance = false;
    int nMessage;

    explicit Measured(const DrawnPage &rows, BackingRequest request = {})
    {
        request.firstRows = rows.View();
        // An empty window means that the given rows are also the backing, so firstRows must be set
        // before this line.
        request.backing = request.backing ? request.backing : request.firstRows;
        request.resolution = DPI;
        request.bUseChroma = true;
        nMessage = cdcFindBackgroundColor(bank, request, &bUseLuminance);
    }
    const CDCBacking *operator->() const { return &bank.bg.side[CDC_FRONT]; }
};

TEST(BackingColor, AnEvenBackingGetsTheSmallestStepsForItsLevel)
{
    // Darker backings need larger steps, from 13 at level 10 down to 8 at level 200. The vertical
    // step is 3 more, and a gray image gets 128 for the chroma.
    constexpr struct {
        int nLevel, nLumDiff, nChrDiff;
    } BACKINGS[] = {{10, 13, 18}, {80, 12, 14}, {130, 10, 10}, {200, 8, 10}};
    for (const auto &c : BACKINGS) {
        SCOPED_TRACE(c.nLevel);
        const Measured gray(DrawnPage(900, 60, Format::GRAY, c.nLevel)),
            colour(DrawnPage(900, 60, Format::RGB, c.nLevel));
        ASSERT_EQ(gray.nMessage, MSG_SUCCESS);
        EXPECT_TRUE(gray->nDoGetBackground && gray->nDoDetectSide && gray->nDoDetectHorizontal && gray.bUseLuminance);
        EXPECT_EQ(
            std::tuple(gray->backgroundVal, gray->BackgroundLumDiff, gray->BackgroundLumVDiff, gray->BackgroundChrDiff),
            std::tuple(c.nLevel, c.nLumDiff, c.nLumDiff + 3, 128));
        EXPECT_EQ(colour->BackgroundChrDiff, c.nChrDiff);
    }
}

TEST(BackingColor, ATintIsBalancedAndNoiseRaisesTheStep)
{
    const Measured tinted(DrawnPage(900, 60, Format::RGB, Colour(100, 100, 160)).AddNoise(20));
    ASSERT_EQ(tinted.nMessage, MSG_SUCCESS);
    // The steps cancel the tint. Blue is 60 above the rest, which puts Cb about 0.5 * 60 = 30
    // above neutral and Cr about 0.081 * 60 = 5 below it.
    EXPECT_NEAR(tinted->backgroundWBCbStep, -29, 3);
    EXPECT_NEAR(tinted->backgroundWBCrStep, 5, 3);
    EXPECT_GT(tinted->BackgroundLumDiff, 14);
}

TEST(BackingColor, StreaksOnADarkBackingSwitchOffTheEdgesAcross)
{
    for (const int nLevel : {40, 120}) {
        DrawnPage rows(900, 60, Format::GRAY, nLevel);
        // A third of the columns is 25 levels brighter. Only the levels 40 and 120 are tried, so
        // the exact limit between them is not fixed here.
        for (int x = 0; x < 900; x += 18)
            rows.Fill(x, 0, 6, 60, nLevel + 25);
        EXPECT_EQ(Measured(rows)->nDoDetectHorizontal, nLevel > 96);
    }
}

TEST(BackingColor, EndsThatDifferAreNotTrusted)
{
    DrawnPage rows = DrawnPage(900, 60, Format::GRAY, 200).Fill(0, 0, 60, 60, 170);
    const Measured darker(rows);
    EXPECT_EQ(std::tuple(darker->backgroundValL, darker->backgroundValR), std::tuple(170, 200));
    EXPECT_TRUE(darker->nDoDetectSide && !darker.bUseLuminance);
    // The fill changes the rows in place: the first 30 columns are now 100 and the next 30 still
    // 170. That is too uneven to look for the sides at all.
    EXPECT_FALSE(Measured(rows.Fill(0, 0, 30, 60, 100))->nDoDetectSide);

    rows.Fill(0, 0, 60, 60, 200);
    BackingRequest window;
    // The rows are even again, but the window covers only 300 of 900 columns. The step is
    // therefore 10 instead of the 8 that a full backing of level 200 gets, and luminance is not
    // relied on.
    window.backing = rows.View().Region(100, 0, 300, 12);
    const Measured partial(rows, window);
    EXPECT_EQ(partial->BackgroundLumDiff, 10);
    EXPECT_TRUE(partial->nDoDetectSide && !partial.bUseLuminance);
}

TEST(BackingColor, NothingIsStoredAgainstTheDeclaredColour)
{
    BackingRequest request;
    // Only the flag is set. The declared colour keeps its default, with which a level of 200 does
    // not agree.
    request.defaults.nDefaultSetUserDefinedBGColor = true;
    const Measured measured(DrawnPage(900, 60, Format::GRAY, 200), request);
    EXPECT_EQ(measured.nMessage, CDC_NOBACKGROUND);
    EXPECT_FALSE(measured->nDoGetBackground);
}

// Light and dark alternate column by column from nFirstLight on, and everything before it stays
// dark. An odd start swaps the two, which stands for a pattern that has moved by one column.
DrawnPage Stripes(int nHeight, int nFirstLight, Format format = Format::GRAY)
{
    DrawnPage page(600, nHeight, format, 40);
    for (int x = nFirstLight; x < 600; x += 2)
        page.Fill(x, 0, 1, nHeight, 200);
    return page;
}

TEST(LinePairs, AreToldFromEvenAndFromNoisyBackings)
{
    const auto isLinePair = [](const DrawnPage &page) { return cdcIsLinePairsBGImage(MakeRowTable(page.View()), DPI); };
    EXPECT_TRUE(isLinePair(Stripes(30, 0)));
    // Stripes from column 360 leave 120 light columns, just enough. From 362 there are 119 and the
    // pattern is no longer recognised. Eleven rows are too few even for a perfect one.
    EXPECT_TRUE(isLinePair(Stripes(30, 360, Format::RGB)));
    EXPECT_FALSE(isLinePair(Stripes(30, 362, Format::RGB)));
    EXPECT_FALSE(isLinePair(Stripes(11, 0)));
    EXPECT_FALSE(isLinePair(Stripes(30, 0).AddNoise(30)));
}

TEST(LinePairs, AreStoredAsALine)
{
    BackingRequest request;
    request.IsLinePair = true;
    const Measured measured(Stripes(24, 0), request);
    ASSERT_EQ(measured.nMessage, MSG_SUCCESS);
    EXPECT_TRUE(measured->IsLinePair && !measured->nDoDetectHorizontal && measured.bUseLuminance);
    EXPECT_EQ(std::tuple(measured->pBgLine[0], measured->pBgLine[599]), std::tuple(200, 40));
    EXPECT_EQ(Measured(Stripes(11, 0), request).nMessage, CDC_NOBACKGROUND);
}

TEST(LinePairs, AreMeasuredAgainWhenTheyHaveMovedAndEnoughRowsShowIt)
{
    // Both buffers need one entry for each of the 600 columns.
    std::vector<int> line(600), out(600);
    ASSERT_EQ(cdcGetLinePairsBackground(MakeRowTable(Stripes(24, 0).View()), DPI, line.data()), MSG_SUCCESS);
    constexpr struct {
        Format format;
        // nLevel tells which line came out: 200 is the stored one and 40 the shifted one, measured
        // again. Gray pages need 42 rows above the sheet for that and colour pages 60. One row
        // less keeps the stored line, although it no longer fits.
        int nFirstLight, nSheetRow, nLevel;
    } PAGES[] = {{Format::GRAY, 0, 200, 200}, {Format::GRAY, 1, 200, 40}, {Format::GRAY, 1, 42, 40},
                 {Format::GRAY, 1, 41, 200},  {Format::RGB, 1, 60, 40},   {Format::RGB, 1, 59, 200}};
    for (const auto &c : PAGES) {
        const DrawnPage page = Stripes(200, c.nFirstLight, c.format).Fill(0, c.nSheetRow, 600, 200, 255);
        ASSERT_EQ(cdcCompensateLinePairsBg(line.data(), out.data(), MakeRowTable(page.View()), DPI, 15), MSG_SUCCESS);
        EXPECT_EQ(out[0], c.nLevel) << c.nSheetRow;
    }
}

TEST(IRThreshold, LiesBelowTheBrightBacking)
{
    const auto thresholdOn = [](int nBacking) {
        return cdcGetIRThreshold(
            DrawnPage(200, 200, Format::GRAY, nBacking).Fill(50, 50, 100, 100, 40).AddNoise(3).View());
    };
    // A very bright backing gives 208, and one of 200 a threshold some 20 levels below it. At 120
    // the backing is too dark to be measured and a fixed 176 is returned, which lies above the
    // backing, so bMeasured has to be looked at first.
    EXPECT_EQ(thresholdOn(245).nThreshold, 208);
    EXPECT_TRUE(thresholdOn(200).bMeasured);
    EXPECT_NEAR(thresholdOn(200).nThreshold, 180, 17);
    EXPECT_FALSE(thresholdOn(120).bMeasured);
    EXPECT_EQ(thresholdOn(120).nThreshold, 176);
}

} // namespace
