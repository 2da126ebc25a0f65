/*
 * Compares rendered pages with a second, plain calculation of each pixel, and checks what padding,
 * bad columns, calibration lines, a switched backing and backing drift do to the result. A scene
 * holds all its rows in one page, hands the middle ones to the renderer as the page and the others
 * as kept rows. Tests alter the scene's state first and render afterwards. Some of that state
 * points into the scene's own vectors, so these must not be resized.
 */
#include "crop/output/Render.h"
#include "base/Threads.h"
#include "support/Pages.h"

#include <cmath>
#include <gtest/gtest.h>
#include <numeric>

using namespace crop;

namespace
{

constexpr int WIDTH = 290, HEIGHT = 60, ABOVE = 7, BELOW = 5, MARGIN = 8;
constexpr Colour PADDING = {255, 0, 0};

LastingPage KeptCopy(const ConstPage &rows)
{
    return Keep(CopyOfPage(rows));
}

// A page of noise between its kept rows, and a window that reaches beyond them all.
struct Scene : CDCStateBank {
    // Rows 0 to 6 are the kept ones above, 7 to 66 the page and 67 to 71 the kept ones below.
    DrawnPage all;
    // Has MARGIN entries on either side, because mixing at the right edge looks up the column
    // after the last.
    std::vector<std::uint16_t> columns = std::vector<std::uint16_t>(WIDTH + 2 * MARGIN);
    std::vector<std::uint8_t> lineRows = std::vector<std::uint8_t>(ABOVE + HEIGHT + BELOW),
                              lineColumns = std::vector<std::uint8_t>(WIDTH);
    RenderedPadding padding;

    Scene(Format format, double dAngle, int nRotation = 0)
        : all(DrawnPage(WIDTH, ABOVE + HEIGHT + BELOW, format, 128).AddNoise(128))
    {
        Run().topExImage = KeptCopy(all.View().Region(0, 0, WIDTH, ABOVE));
        Run().topImageNext = KeptCopy(all.View().Region(0, ABOVE + HEIGHT, WIDTH, BELOW));
        bg.padding = {1, {255, 0, 0}};
        // The window covers columns -9 to 300 and rows -12 to 72, while the scene has columns 0 to
        // 289 and rows -7 to 64.
        out.CropPosX_Beg = -9;
        out.CropPosY_Beg = -12;
        out.nOutRotation = nRotation;
        out.OutWidth = nRotation % 180 ? 85 : 310;
        out.OutHeight = nRotation % 180 ? 310 : 85;
        out.dOutSkewAngle[CDC_FRONT] = dAngle;
        for (int x = -MARGIN; x < WIDTH + MARGIN; ++x)
            columns[MARGIN + x] = std::uint16_t(std::clamp(x, 0, WIDTH - 1));
        // The tables are handed over from their entry for column or row 0, so negative indices
        // reach the entries before it.
        in.columns = {nullptr, &columns[MARGIN], WIDTH, MARGIN};
        in.calibration = {&lineRows[ABOVE], lineColumns.data(), HEIGHT + BELOW};
        in.XResolution = in.YResolution = 300;
    }

    DrawnPage Render(Format format, int nPadBytes = 0)
    {
        // Takes the rows of the page from all as it is now, while the kept rows were copied in the
        // constructor; a test that repaints all and relies on the kept rows must copy them again.
        const DrawnPage page = DrawnPage(all.View().Region(0, ABOVE, WIDTH, HEIGHT)).Padded(nPadBytes);
        DrawnPage output(out.OutWidth, out.OutHeight, format, 77);
        EXPECT_EQ(cdcGetOutputImage(*this, MakeRowTable(page.View()), output.View(), &padding), MSG_SUCCESS);
        return output;
    }

    // One pixel of the window by the book.
    Colour Expected(int u, int v) const
    {
        // The way goes from the output back to the source, hence the minus sign. Sine and cosine
        // have 11 binary places and are cut towards zero.
        const double dRadians = -out.dOutSkewAngle[CDC_FRONT] * 0.01745329;
        const int nSin = int(std::sin(dRadians) * 2048), nCos = int(std::cos(dRadians) * 2048);
        const int nX = (u - 9) * nCos - (v - 12) * nSin, nY = (u - 9) * nSin + (v - 12) * nCos + ABOVE * 2048;
        // The shift rounds down, so a place left of column 0 gives -1 or less. The upper 7 of the
        // 11 fraction bits are the weight: nX = 7168 is column 3 with fx = 64, an even mix of
        // columns 3 and 4.
        const int x = nX >> 11, y = nY >> 11, fx = nX >> 4 & 127, fy = nY >> 4 & 127, yLast = all.Height() - 1;
        // In a gray page the padding is 76, the level of pure red: 612 * 255 >> 11.
        if (x < 0 || x >= WIDTH || y < 0 || y > yLast)
            return all.View().IsColor() ? PADDING : Colour(76);
        const auto Mixed = [&](std::uint8_t Colour::*channel) {
            const auto Across = [&](int nRow) {
                return all.At(columns[MARGIN + x], nRow).*channel * (128 - fx) +
                       all.At(columns[MARGIN + x + 1], nRow).*channel * fx;
            };
            // Two pairs of weights, each adding up to 128, make a factor of 16384, which 14 bits
            // take out again. The last row is mixed with itself.
            return (Across(y) * (128 - fy) + Across(std::min(y + 1, yLast)) * fy) >> 14;
        };
        const int nRed = Mixed(&Colour::byRed), nGreen = Mixed(&Colour::byGreen), nBlue = Mixed(&Colour::byBlue);
        // Calibration goes by the nearest row and column instead of a mix, so half a pixel is
        // added before the fraction is cut off.
        const int nOfRow = lineRows[std::min((nY + 1024) >> 11, yLast)],
                  nOfColumn = lineColumns[columns[MARGIN + ((nX + 1024) >> 11)]];
        // A row value above 128 weakens the dimming: row 0x82 with column 2 shifts by 4, so a
        // level of 160 loses 10, while row 1 with column 2 takes off 40. A zero in either table
        // leaves the pixel alone.
        const int nShift = nOfColumn + (nOfRow >= 128 ? nOfRow - 128 : 0);
        const int nLevel = all.View().IsColor() ? (612 * nRed + 1202 * nGreen + 233 * nBlue) >> 11 : nRed;
        const int nLess = nOfRow && nOfColumn ? nLevel >> nShift : 0;
        return {std::max(nRed - nLess, 0), std::max(nGreen - nLess, 0), std::max(nBlue - nLess, 0)};
    }

    void ExpectExact(Format format)
    {
        const DrawnPage output = Render(format, 3);
        for (int v = 0; v < 85; ++v)
            for (int u = 0; u < 310; ++u) {
                // Where window pixel (u, v) lands at 0, 90, 180 and 270 degrees. At 90 degrees (0,
                // 0) goes to (84, 0), the top right corner.
                const CDCPoint places[] = {{u, v}, {84 - v, u}, {309 - u, 84 - v}, {v, 309 - u}};
                const auto [x, y] = places[out.nOutRotation / 90];
                ASSERT_EQ(output.At(x, y), Expected(u, v)) << u << ' ' << v;
                // The unused byte has to be written as 0; one left out would still hold the 77
                // from Render.
                if (const int nPad = LayoutOf(format).nPad; nPad >= 0) {
                    ASSERT_EQ(output.View().Row(y)[4 * x + nPad], 0);
                }
            }
    }
};

TEST(CropRendering, IsExactInEveryLayoutAndDirection)
{
    // At 0.02 degrees the sine is cut to 0 but the cosine to 2047, so the page is not quite
    // straight: over 310 pixels the columns slip by about 0.15 of a pixel.
    constexpr struct {
        Format from, to;
        double dAngle;
        int nRotation;
    } CASES[] = {
        {Format::GRAY, Format::GRAY, 0, 0},    {Format::GRAY, Format::GRAY, 0, 180},
        {Format::GRAY, Format::GRAY, 3.7, 0},  {Format::GRAY, Format::GRAY, -12, 90},
        {Format::GRAY, Format::GRAY, 0.02, 0}, {Format::RGB, Format::RGB, 0, 0},
        {Format::RGB, Format::RGB, -2.1, 270}, {Format::RGB, Format::XRGB, 44, 0},
        {Format::RGBX, Format::RGBX, 0, 0},    {Format::XRGB, Format::BGR, 1.3, 180},
        {Format::BGR, Format::BGRX, 5, 90},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(testing::Message() << int(c.from) << " to " << int(c.to) << ", " << c.dAngle << " + "
                                        << c.nRotation);
        Scene(c.from, c.dAngle, c.nRotation).ExpectExact(c.to);
    }
}

TEST(CropRendering, FillsBadColumnsAndDimsACalibrationLine)
{
    for (const auto &[format, dAngle] : {std::pair(Format::GRAY, 0.0), {Format::GRAY, 4.0}, {Format::XRGB, -3.0}}) {
        Scene scene(format, dAngle);
        scene.info.DoFillBadPixels = true;
        scene.doc.dDocAngle = 0.5;
        // Both edges, two columns side by side and two with one good column between them. Column
        // 45 replaces them, and its calibration value of 2 then applies to them as well.
        for (const int x : {0, 40, 41, 43, 200, WIDTH - 1})
            scene.columns[MARGIN + x] = 45;
        std::fill_n(&scene.lineRows[20], 10, 1);
        scene.lineRows[30] = 0x82;
        scene.lineRows.back() = 0x87;
        std::iota(&scene.lineColumns[100], &scene.lineColumns[110], 0);
        scene.lineColumns[45] = 2;
        scene.ExpectExact(format);
    }
}

TEST(CropRendering, LeavesBadColumnsOfAStraightPageThatFillsTheScan)
{
    Scene scene(Format::GRAY, 0);
    const DrawnPage unfilled = scene.Render(Format::GRAY);
    scene.info.DoFillBadPixels = true;
    scene.columns[MARGIN + 40] = 45;
    // At 0.49 degrees and 209 rows the bad column is left alone; one row more brings the filling
    // back.
    scene.doc = {WIDTH, HEIGHT + 149, 0.49};
    EXPECT_EQ(scene.Render(Format::GRAY).pixels, unfilled.pixels);
    ++scene.doc.nDocHeight;
    EXPECT_NE(scene.Render(Format::GRAY).pixels, unfilled.pixels);
}

TEST(CropRendering, TakesRowsThatLieAnywhere)
{
    Scene scene(Format::RGB, 3);
    const DrawnPage whole = scene.Render(Format::RGB);
    // The two parts lie in separate buffers, so a fixed distance from row to row would not lead
    // from one into the other.
    const DrawnPage upper(scene.all.View().Region(0, ABOVE, WIDTH, 25)),
        lower(scene.all.View().Region(0, ABOVE + 25, WIDTH, HEIGHT - 25));
    DrawnPage output(310, 85, Format::RGB);
    cdcGetOutputImage(scene, JoinRows(upper.View(), MakeRowTable(lower.View())), output.View(), &scene.padding);
    EXPECT_EQ(output.pixels, whole.pixels);
}

TEST(CropRendering, TheMaskTellsPaddingBackingAndDocumentApart)
{
    Scene scene(Format::RGB, 0);
    scene.all.Fill(0, 0, WIDTH, 99, 200).Fill(0, 0, 50, 99, 37);
    scene.bg.padding.DoPadColor = 0;
    scene.info.doDetectDocCutCorners = scene.Backing().nDoGetBackground = true;
    // The left columns at 37 are below 20 + 18 and count as backing, the rest at 200 as document.
    scene.Backing().backgroundVal = 20;
    scene.Backing().BackgroundLumDiff = 18;
    EXPECT_EQ(scene.Render(Format::RGB).At(0, 0), Colour(20));
    // The mask comes from the rendering just done, so that has to go first. Places 8, 9 and 59 are
    // columns -1, 0 and 50 of the page.
    const std::uint8_t *pMask = scene.out.outMaskROI.Row(40);
    EXPECT_EQ((std::array{pMask[8], pMask[9], pMask[59]}), (std::array{OUT_PADDING, OUT_BACKING, OUT_DOCUMENT}));
}

TEST(CropRendering, PadsWithThePapersColourAndTheSameGrainInAnyTeam)
{
    const StartedLibrary library;
    Scene scene(Format::RGB, 2);
    scene.all.Fill(0, 0, WIDTH, 99, {220, 200, 160});
    scene.in.XResolution = scene.in.YResolution = 50;
    scene.bg.padding.DoPadColor = 2;
    const DrawnPage output = scene.Render(Format::RGB);
    ASSERT_TRUE(scene.padding.bIsDocumentColor);
    EXPECT_NEAR(scene.padding.color.byBlue, 160, 4);
    std::vector<int> levels;
    // Turned by 2 degrees, the first 200 pixels of the top row still lie above the kept rows, so
    // they are all padding.
    for (int x = 0; x < 200; ++x)
        levels.push_back(output.At(x, 0).byBlue - scene.padding.color.byBlue);
    EXPECT_EQ(std::ranges::min(levels), -6);
    EXPECT_EQ(std::ranges::max(levels), 6);

    const int nTeam = TeamSize();
    // The grain must not depend on how the work is shared out among threads. The team size
    // outlasts this call, so it is put back afterwards.
    SetTeamSize(1);
    EXPECT_EQ(scene.Render(Format::RGB).pixels, output.pixels);
    SetTeamSize(nTeam);
    scene.info.DoErodeDarkBorder = 1;
    EXPECT_EQ(scene.Render(Format::RGB).At(0, 0), PADDING) << "the erosion is going to paint it";
}

// ---- The backing switched. Output pixel (x + 9, y + 12) is source pixel (x, y).

struct SwitchedScene : Scene {
    std::vector<std::uint8_t> plane = std::vector<std::uint8_t>(100 * 30);

    SwitchedScene() : Scene(Format::GRAY, 0)
    {
        all.Fill(0, 0, WIDTH, 99, 200);
        Run().topImageNext = {};
        info.DoSwitchBackground = true;
        // One sample stands for 4 x 4 pixels, so 290 columns make 73 samples, the last one half
        // full.
        info.fScaleX = info.fScaleY = 4;
        info.SampleWidth = 73;
        info.SampleHeight = 16;
        info.nEdgeStride = 100;
    }
    bool IsSwitched(int x, int y) { return Render(Format::GRAY).At(x + 9, y + 12) == Colour(76); }
};

TEST(SwitchedBacking, IsWhatLiesOutsideTheDocumentsRectangle)
{
    SwitchedScene scene;
    // Columns 20 to 119 and rows 10 to 39 are document; the four points lie one pixel beyond each
    // side.
    scene.doc = {100, 30, 0, 20, 10};
    for (const auto &[x, y] : {std::pair(19, 10), {20, 9}, {120, 39}, {119, 40}})
        EXPECT_TRUE(scene.IsSwitched(x, y));
    EXPECT_FALSE(scene.IsSwitched(20, 10));
    EXPECT_FALSE(scene.IsSwitched(119, 39));

    scene.doc.dDocAngle = -10; // the top border falls by half as many rows as at 300 x 300
    scene.in.YResolution = 150;
    // At column 110 the border has fallen by 90 * tan 10 / 2, about 8 rows, to row 18. With square
    // pixels it would be near row 26, and row 20 would be switched too.
    EXPECT_TRUE(scene.IsSwitched(110, 16));
    EXPECT_FALSE(scene.IsSwitched(110, 20));
}

TEST(SwitchedBacking, ReadsTheRegionFromTheKeptRowsThatWereSampled)
{
    SwitchedScene scene;
    scene.info.nDoGetROI = true;
    scene.info.pROIOrigin = scene.plane.data();
    scene.in.nTopExLinesUsed = 4;
    // Sampling begins 4 kept rows above the page, so sample row 3 covers rows 8 to 11 and sample
    // column 10 covers columns 40 to 43.
    scene.plane[3 * 100 + 10] = 0xFF;
    EXPECT_FALSE(scene.IsSwitched(40, 8));
    EXPECT_FALSE(scene.IsSwitched(43, 11));
    EXPECT_TRUE(scene.IsSwitched(40, 7));
    EXPECT_TRUE(scene.IsSwitched(40, -ABOVE));
}

TEST(SwitchedBacking, WithStripesIsWhatLooksLikeThemAllAlong)
{
    for (const int nResolution : {300, 60}) {
        SwitchedScene scene;
        scene.in.XResolution = nResolution;
        scene.info.pEdgeOrigin = scene.plane.data();
        CDCBacking &backing = scene.Backing();
        backing.IsLinePair = true;
        backing.BackgroundLumDiff = 18;
        backing.pBgLine = Keep(MakeBuffer<int>(WIDTH));
        // Points into the buffer held by pBgLine, which must therefore outlive its use.
        backing.pBgComLine = backing.pBgLine.get();
        for (int x = 0; x < WIDTH; ++x) {
            backing.pBgLine[x] = x / 3 % 2 ? 120 : 30;
            // Columns 0 to 99 look like the backing throughout, while column 200 matches it with
            // plain paper on both sides.
            if (x < 100 || x == 200)
                scene.all.Fill(x, 0, 1, 99, backing.pBgLine[x]);
        }
        // The mark covers columns 40 to 43 and rows 20 to 23, where the stripes alone would count
        // as backing.
        scene.plane[5 * 100 + 10] = 0x80;
        EXPECT_TRUE(scene.IsSwitched(50, 20));
        EXPECT_TRUE(scene.IsSwitched(99, 20)) << "stripes on one side";
        EXPECT_FALSE(scene.IsSwitched(40, 20)) << "a mark";
        EXPECT_FALSE(scene.IsSwitched(200, 20)) << "alone on the paper";
    }
}

TEST(BackingDrift, BlendsInTheGapAboveALaterSheet)
{
    // The old level is 200. A gap at 210 is within 18 of it and moves it to 206, while 224 is too
    // far off to be backing and changes nothing.
    const struct {
        const char *szName;
        double dGap;
        int yTop, nLevel, nMessage, nAfter;
    } CASES[] = {
        {"in the page", 0.5, 50, 210, MSG_SUCCESS, 206},         {"in the kept rows", 0.5, 22, 210, MSG_SUCCESS, 206},
        {"too small a gap", 0.35, 50, 210, MSG_SUCCESS, 200},    {"no backing there", 0.5, 50, 224, MSG_SUCCESS, 200},
        {"above all rows", 0.8, 18, 210, CDC_NOBACKGROUND, 200},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        Scene scene(Format::GRAY, 0);
        scene.all.Fill(0, 0, WIDTH, 99, c.nLevel).Fill(120, 0, 50, 99, 180); // the middle does not count
        // The constructor kept rows of noise, so they are copied again now that the backing is
        // painted.
        scene.Run().topExImage = KeptCopy(scene.all.View().Region(0, 0, WIDTH, ABOVE));
        scene.in.nIsNewDoc = false;
        scene.in.SzEOPGap = c.dGap;
        scene.in.YResolution = scene.info.SampleResolution = 100;
        scene.info.nCutPos[CDC_TOP] = {WIDTH / 2, c.yTop};
        scene.Backing().backgroundVal = 200;
        scene.Backing().BackgroundLumDiff = 18;
        EXPECT_EQ(cdcBgCompensation(scene, MakeRowTable(scene.all.View())), c.nMessage);
        EXPECT_EQ(scene.Backing().backgroundVal, c.nAfter);
    }
}

} // namespace
