/*
 * Puts the exports that drop or keep a colour through small drawn pages whose results can be
 * worked out by hand, and through larger forms judged by how much stays dark. Swatches, Form and
 * Palette draw the pages, Asking writes the request into the NIDATA and Aiming adds the hue to
 * look for. Dropped then makes the call in its own memory, and its Picture and FirstRow read the
 * result with the size and mode the export has written back. ExpectWritingAlone is the common
 * verdict on forms.
 */
#include "support/DebugLog.h"
#include "support/Scans.h"
#include "support/ScarceMemory.h"
#include "support/ShortBuffer.h"
#include "support/Team.h"

#include <gtest/gtest.h>
#include <zlib.h>

namespace
{
constexpr Colour PAPER(240), INK(30), RED(220, 60, 50), GREEN(60, 180, 70), BLUE(60, 100, 210);
// Triples of red, green and blue. AdvColorDrop2 uses only the first, so a test can choose another
// one by starting further on in the list.
constexpr std::uint8_t RED_LIST[] = {220, 60, 50, 60, 180, 70, 255, 255, 255};
constexpr int FAST = ADVDROP_ON | ADVDROP_FAST, QUALITY = ADVDROP_ON | ADVDROP_QUALITY;
using Levels = std::vector<int>;

struct Request {
    Format format;
    int nAdvDrop, nFilter;
    int nBWMode = BWMODE_FIXED;
};

// Every route, with red to drop.
constexpr Request ROUTES[] = {
    {Format::GRAY, 1, 1},       {Format::BW, 1, 1},       {Format::BW, 1, 1, BWMODE_DYNAMIC},
    {Format::GRAY, 1, 4},       {Format::BW, 1, 4},       {Format::BW, 1, 4, BWMODE_DYNAMIC},
    {Format::GRAY, FAST, 1},    {Format::BW, FAST, 1},    {Format::GRAY, QUALITY, 1},
    {Format::BW, QUALITY, 1},   {Format::GRAY, FAST, 5},  {Format::BW, FAST, 5},
    {Format::GRAY, QUALITY, 5}, {Format::BW, QUALITY, 5}, {Format::RGB, 1, 1},
    {Format::RGB, FAST, 1},     {Format::RGB, 1, 4},
};

std::ostream &operator<<(std::ostream &out, const Request &request)
{
    return out << "kind " << int(request.format) << ", AdvDrop " << request.nAdvDrop << ", filter " << request.nFilter
               << ", mode " << request.nBWMode;
}

// Fills the black and white, gray and colour records alike, so that a test need not care which of
// them a route reads. Tests that want other values must set them after this call, since it
// overwrites them.
DrawnPage Asking(DrawnPage page, const Request &request)
{
    NIOUTIMAGE &out = page.ni.OutImage;
    out.OutMode = std::uint16_t(request.format);
    out.BW.AdvDrop = out.Gray.AdvDrop = out.Color.AdvDrop = std::uint8_t(request.nAdvDrop);
    out.BW.ColorFilter = out.Gray.ColorFilter = out.Color.ColorFilter = std::uint8_t(request.nFilter);
    out.BW.DropThreshold = out.Gray.DropThreshold = out.Color.DropThreshold = 10;
    out.BW.Mode = std::uint8_t(request.nBWMode);
    // Starts from zero so that the tests can see the value the export writes.
    out.BW.BytesPerLine = 0;
    out.BW.Threshold = 128;
    out.BW.Sensitivity = 20;
    out.Gray.Mode = 2;
    // At 255 nothing is stretched; a lower level brightens the page by 255 / level.
    out.Gray.BackgroundLevel = out.Gray.BackgroundColor = 255;
    return page;
}

DrawnPage Aiming(DrawnPage page, Colour colour, std::uint8_t byTolerance)
{
    // The records are of different types with equally named fields, hence the generic lambda.
    const auto aim = [&](auto &request) {
        request.RDropValue = colour.byRed, request.GDropValue = colour.byGreen, request.BDropValue = colour.byBlue;
        request.DropTolerance = byTolerance;
    };
    aim(page.ni.OutImage.BW);
    aim(page.ni.OutImage.Gray);
    return page;
}

// One pixel of each.
DrawnPage Swatches(const std::vector<Colour> &colours = {PAPER, INK, RED, GREEN, BLUE})
{
    DrawnPage page(int(colours.size()), 1, Format::RGB);
    for (int x = 0; x < page.Width(); ++x)
        page.Set(x, 0, colours[std::size_t(x)]);
    return page;
}

// Ruled lines in the upper half, writing in the lower one.
DrawnPage Form(Colour lines = RED, int nDpi = 150)
{
    // A row of 243 pixels takes 31 bytes in black and white, with three bits used in the last one.
    DrawnPage page(243, 200, Format::RGB, PAPER, nDpi);
    // Seven lines, from row 12 to row 87, which leaves free rows before the writing begins at 110.
    for (int y = 12; y < 96; y += 12)
        page.Fill(10, y, 220, 4, lines);
    return page.Print(10, 110, 220, 80, INK).AddNoise(2);
}

// The form, and below its lines a band of ever other colours.
DrawnPage Palette(const Request &request, int nThreshold, int nDpi)
{
    DrawnPage page = Asking(Form(RED, nDpi), request);
    // Column 100, for example, gets red 155, green 500 % 256 = 244 and blue 1100 % 256 = 76. The
    // band fills rows 98 to 105, between the last line and the writing.
    for (int x = 0; x < page.Width(); ++x)
        page.Fill(x, 98, 1, 8, Colour(255 - x, 5 * x % 256, 11 * x % 256));
    NIOUTIMAGE &out = page.ni.OutImage;
    // Must follow Asking, which has set these thresholds to 10.
    out.BW.DropThreshold = out.Gray.DropThreshold = out.Color.DropThreshold = std::uint8_t(nThreshold);
    return page.AddNoise(5, 2);
}

// The checksums are CRC-32 sums over the packed pixels of each result. Any change in the output,
// even of a single pixel, calls for new values here.
constexpr struct {
    Request request;
    int nThreshold, nDpi;
    std::uint32_t unChecksum;
} EXACT_PAGES[] = {
    {{Format::GRAY, 1, 1}, 30, 150, 0xCDFA3B07},
    {{Format::BW, 1, 2}, 15, 150, 0x0FA94BAB},
    {{Format::BW, 1, 3, BWMODE_DYNAMIC}, 15, 150, 0x95866C01},
    {{Format::GRAY, 1, 4}, 6, 150, 0x2CE614EA},
    {{Format::BW, 1, 4}, 12, 400, 0xC0B372E2},
    {{Format::RGB, 1, 4}, 8, 150, 0xDA67DB53},
    {{Format::RGB, FAST, 1}, 13, 150, 0x54ED102E},
    {{Format::RGB, 1, 2}, 3, 150, 0x949D0EDE},
    {{Format::GRAY, FAST, 3}, 17, 150, 0x54F50986},
    {{Format::GRAY, FAST | ADVDROP_DISTANCE, 2}, 10, 400, 0x40F655AD},
    {{Format::GRAY, QUALITY, 1}, 7, 150, 0x1DA1785F},
    {{Format::BW, QUALITY, 5}, 10, 150, 0x7F50E69C},
    {{Format::BW, FAST, 5}, 14, 150, 0x8345C412},
};

// What an export makes of the page, in memory of the caller's.
struct Dropped {
    NIDATA ni;
    // Has room for three bytes a pixel and for rows widened by up to eight pixels. The pattern
    // 0x55 makes whole buffers comparable: bytes that the export leaves alone are equal in two
    // runs, and a stray write shows.
    std::vector<std::uint8_t> memory;
    Outcome outcome;

    template <class Function, class Fourth = std::nullptr_t>
    Dropped(Function pfnExport, const DrawnPage &page, Fourth fourth = nullptr)
        : ni(page.ni), memory(std::size_t(page.Width() + 8) * page.Height() * 3, 0x55)
    {
        // The export may put another pointer here, which is not kept; only what lands in the
        // memory above is looked at.
        std::uint8_t *pDes = memory.data();
        outcome = Call(pfnExport, page.data(), &pDes, &ni, fourth);
    }

    // Relies on the size and mode in the returned NIDATA, not on those of the source, because an
    // export may widen the page.
    DrawnPage Picture() const
    {
        EXPECT_EQ(outcome, SUCCESS);
        const NIOUTIMAGE &out = ni.OutImage;
        return DrawnPage(
            PackedView(memory.data(), int(out.ImageWidth), int(out.ImageHeight), FormatOfMode(out.OutMode)));
    }

    Levels FirstRow(int nPixels = 5) const
    {
        const DrawnPage page = Picture();
        Levels levels;
        for (int x = 0; x < nPixels; ++x)
            levels.push_back(page.At(x, 0).Level());
        return levels;
    }
};

// In percent, of the source's pixels of a kind.
template <class Test> int DarkShare(const DrawnPage &source, const DrawnPage &result, Test isOfKind)
{
    int nAll = 0, nDark = 0;
    for (int y = 0; y < source.Height(); ++y)
        for (int x = 0; x < std::min(source.Width(), result.Width()); ++x)
            if (isOfKind(source.At(x, y))) {
                ++nAll;
                nDark += result.At(x, y).Level() < 160;
            }
    return 100 * nDark / nAll;
}

void ExpectWritingAlone(const DrawnPage &form, const DrawnPage &result)
{
    // Ink of level 30 stays below 40 with the noise of the form, while paper and coloured lines
    // lie well above.
    const auto isWriting = [](Colour colour) { return colour.Level() < 40; };
    EXPECT_GE(DarkShare(form, result, isWriting), 90);
    EXPECT_LE(DarkShare(form, result, [&](Colour colour) { return !isWriting(colour); }), 1);
}
} // namespace

TEST(AdvColorDrop, DropsAChannelOrAWindowOfHues)
{
    // Gray levels weigh red, green and blue about 3 : 6 : 1, so the red swatch gives (3 * 220 + 6
    // * 60 + 50) / 10 = 107, green 133 and blue 99. In black and white at threshold 128, only
    // green of these three turns white. With AdvDrop 0, or with a pure primary and no tolerance,
    // the plain channel comes out, as in 50, 70, 210 for blue.
    const struct {
        Request request;
        Colour colour;
        std::uint8_t byTolerance;
        Levels levels; // of paper, ink, red, green, blue
    } CASES[] = {
        {{Format::GRAY, 1, 0}, {}, 0, {240, 30, 107, 133, 99}},
        {{Format::GRAY, 1, 1}, {}, 0, {240, 30, 255, 133, 99}},
        {{Format::GRAY, 1, 2}, {}, 0, {240, 30, 107, 255, 99}},
        {{Format::GRAY, 1, 9}, {}, 0, {240, 30, 107, 133, 255}},
        {{Format::GRAY, 0, 2}, {}, 0, {240, 30, 60, 180, 100}},
        {{Format::GRAY, 1, 4}, {255, 0, 0}, 20, {240, 30, 255, 133, 99}}, // the ink has the hue of red too
        {{Format::GRAY, 1, 4}, {0, 0, 255}, 0, {240, 30, 50, 70, 210}},
        {{Format::GRAY, 1, 4}, {255, 255, 0}, 0, {240, 30, 107, 133, 99}},
        {{Format::GRAY, 1, 4}, {200}, 2, {255, 30, 107, 133, 99}},
        {{Format::BW, 1, 0}, {}, 0, {255, 0, 0, 255, 0}},
        {{Format::BW, 1, 1, BWMODE_DYNAMIC2}, {}, 0, {255, 0, 255, 0, 0}},
        {{Format::BW, 1, 4}, {255, 0, 0}, 20, {255, 0, 255, 255, 255}}, // by the brightest channel
    };
    for (const auto &c : CASES)
        EXPECT_EQ(Dropped(AdvColorDrop, Aiming(Asking(Swatches(), c.request), c.colour, c.byTolerance)).FirstRow(),
                  c.levels)
            << c.request;
}

TEST(AdvColorDrop, TheWindowReachesEquallyFarBothWaysRoundTheHueCircle)
{
    // The largest channel is 200 and the smallest 20, so one degree of hue is (200 - 20) / 60 = 3
    // levels of the middle one. Hue 30 gives 200, 110, 20.
    const auto ofHue = [](int nHue) { // from magenta at -60 to yellow at 60
        return nHue < 0 ? Colour(200, 20, 20 - 3 * nHue) : Colour(200, 20 + 3 * nHue, 20);
    };
    constexpr int TOLERANCE = 20;
    // The windows round 5, 0 and -5 cross the point where the hue jumps from 0 to 359. The
    // outermost swatches, at 51 and -51, still lie within the range of ofHue.
    for (const int nCentre : {30, 20, 5, 0, -5, -30}) {
        const DrawnPage edges = Swatches({ofHue(nCentre - TOLERANCE - 1), ofHue(nCentre - TOLERANCE), ofHue(nCentre),
                                          ofHue(nCentre + TOLERANCE), ofHue(nCentre + TOLERANCE + 1)});
        Levels levels =
            Dropped(AdvColorDrop, Aiming(Asking(edges, {Format::GRAY, 1, 4}), ofHue(nCentre), TOLERANCE)).FirstRow();
        // Reduces each level to 1 for dropped and 0 for kept.
        for (int &nLevel : levels)
            nLevel = nLevel == 255;
        EXPECT_EQ(levels, (Levels{0, 1, 1, 1, 0})) << nCentre;
    }
}

TEST(AdvColorDrop, KeepsBlackPrintThatHasTheHueOfTheForm)
{
    // The brownish black has hue 15, well within 20 of the red at about 4, and must stay all the
    // same. The dark red is even darker but has more colour, 48 against 14 where the other has 40
    // against 24, and goes when it is the colour of the form.
    constexpr Colour BROWNISH_BLACK(40, 28, 24), DARK_RED(48, 14, 18);
    for (const Format format : {Format::GRAY, Format::BW}) {
        const auto drop = [&](Colour form, Colour other) {
            return Dropped(AdvColorDrop, Aiming(Asking(Swatches({form, other}), {format, 1, 4}), form, 20)).FirstRow(2);
        };
        EXPECT_EQ(drop(RED, BROWNISH_BLACK), (Levels{255, format == Format::GRAY ? 31 : 0}));
        EXPECT_EQ(drop(DARK_RED, PAPER), (Levels{255, format == Format::GRAY ? 240 : 255}));
    }
}

TEST(AdvColorDrop, StretchesToTheBackgroundLevelAndFillsWithTheBackgroundColor)
{
    DrawnPage page = Aiming(Asking(Swatches(), {Format::GRAY, 1, 4}), GREEN, 10);
    page.ni.OutImage.Gray.BackgroundLevel = 200;
    page.ni.OutImage.Gray.BackgroundColor = 222;
    // All that is not dropped is multiplied by 255 / 200: 30 becomes 38, 107 becomes 136, 99
    // becomes 126, and 240 is limited to 255. The green swatch takes the 222 as it is, without
    // stretching.
    EXPECT_EQ(Dropped(AdvColorDrop, page).FirstRow(), (Levels{255, 38, 136, 222, 126}));
}

TEST(AdvColorDrop, IsWhiteWhereTheRowsEnd)
{
    const Dropped bw(AdvColorDrop, Asking(DrawnPage(5, 2, Format::RGB, INK).Padded(9), {Format::BW, 1, 1}));
    EXPECT_EQ(+bw.ni.OutImage.BW.BytesPerLine, 1);
    // Reads all eight bits of the byte, of which only the first five belong to the source.
    EXPECT_EQ(bw.FirstRow(8), (Levels{0, 0, 0, 0, 0, 255, 255, 255}));

    DrawnPage page = Asking(Swatches(), {Format::GRAY, 1, 0});
    // The description now claims two pixels more than a row holds; they come out white.
    page.ni.InImage.Pixel = 7;
    EXPECT_EQ(Dropped(AdvColorDrop, page).FirstRow(7), (Levels{240, 30, 107, 133, 99, 255, 255}));
}

TEST(AdvColorDrop, ServesGrayQualityForPhotographs)
{
    DrawnPage page = Aiming(Asking(Form(), {Format::GRAY, 1, 4}), RED, 20);
    page.ni.OutImage.Gray.Mode = GRAYMODE_PHOTO;
    const Dropped dropped(GrayQuality, page);
    ExpectWritingAlone(page, dropped.Picture());
    // Compares the whole buffers, so GrayQuality must write the same bytes as AdvColorDrop and
    // leave the same ones alone.
    EXPECT_EQ(dropped.memory, Dropped(AdvColorDrop, page).memory);
    page.ni.OutImage.OutMode = COLORIMAGE;
    EXPECT_EQ(Dropped(GrayQuality, page).outcome, (Outcome{ERR_NOTSUPPORT, 0}));
}

TEST(AdvColorKeep, KeepsItsColorAndDarkPrint)
{
    EXPECT_EQ(Dropped(AdvColorKeep, Asking(Swatches(), {Format::BW, 0, 1})).FirstRow(), (Levels{255, 0, 0, 255, 255}));
    EXPECT_EQ(Dropped(AdvColorKeep, Asking(Swatches(), {Format::GRAY, 0, 1})).FirstRow(),
              (Levels{240, 30, 107, 255, 255}));

    // Both dark reds have hue 0 and the same largest channel of 77. The one with 38 has enough
    // colour to be cleared, while the one with 54 is gray enough to pass for dark print and stays.
    DrawnPage page = Asking(Swatches({BLUE, {77, 38, 38}, {77, 54, 54}}), {Format::BW, 0, 3});
    page.ni.OutImage.BW.Compression = BWCOMPRESSION_G4RAW;
    const Dropped kept(AdvColorKeep, page);
    // The pixels can be read back plainly although Group 4 was asked for.
    EXPECT_EQ(kept.FirstRow(3), (Levels{0, 255, 0}));
    const NIBWOUTPUT &bw = kept.ni.OutImage.BW;
    // The request for filter 3 comes back rewritten as a custom colour, pure blue with a tolerance
    // of 20.
    EXPECT_EQ((Levels{bw.AdvDrop, bw.ColorFilter, bw.RDropValue, bw.GDropValue, bw.BDropValue, bw.DropTolerance}),
              (Levels{1, 4, 0, 0, 255, 20}));
}

TEST(AdvColorKeep, KeepsItsColorOnAnyPaperByTheDynamicThreshold)
{
    constexpr Colour GRAYISH_INK(60);
    constexpr struct {
        const char *szPaper;
        Colour paper, mark;
        int nFilter;
    } PAGES[] = {
        {"yellow", {240, 220, 170}, RED, 1},
        {"gray, whose grain has the hue of red too", {210, 204, 200}, RED, 1},
        {"of the mark's own colour", {190, 212, 236}, BLUE, 3},
        {"white, with a light mark", PAPER, {215, 95, 100}, 1},
    };
    for (const auto &c : PAGES) {
        SCOPED_TRACE(c.szPaper);
        DrawnPage page(243, 200, Format::RGB, c.paper, 150);
        page.Fill(10, 20, 220, 30, c.mark).Print(10, 110, 220, 80, GRAYISH_INK);
        // Copied before the noise is added, because the shares below find each kind by its exact
        // colour.
        const DrawnPage drawn = page;
        const DrawnPage kept =
            Dropped(AdvColorKeep, Asking(page.AddNoise(5), {Format::BW, 0, c.nFilter, BWMODE_DYNAMIC})).Picture();
        EXPECT_GE(DarkShare(drawn, kept, [&](Colour colour) { return colour == c.mark; }), 95);
        EXPECT_EQ(DarkShare(drawn, kept, [&](Colour colour) { return colour == c.paper; }), 0);
        EXPECT_GE(DarkShare(drawn, kept, [&](Colour colour) { return colour == GRAYISH_INK; }), 95);
    }
}

TEST(AdvColorDrop3, DropsEveryColorOfItsListAndClosesTheGaps)
{
    // The black entry has no hue to drop. The fifth value of an entry is the level its colour is
    // filled with.
    CustomColor colors[] = {{0, 0, 0, 50, 255, {7}}, {220, 60, 50, 50, 255, {8}}, {60, 100, 210, 50, 200, {9}}};
    CustomColorStructure list{colors, 3};
    // The 200 of the last entry also stretches the page: 30 becomes 30 * 255 / 200 = 38, and 133
    // becomes 169.
    EXPECT_EQ(Dropped(AdvColorDrop3, Asking(Swatches(), {Format::GRAY, 1, 4}), &list).FirstRow(),
              (Levels{255, 38, 255, 169, 200}));
    // The export changes the caller's list: the black entry is gone, the other two have moved up
    // and the freed last one is cleared. The reserved bytes do not move along, so the first entry
    // still has its 7.
    EXPECT_EQ((Levels{list.DropNum, colors[0].Drop_R, colors[1].Drop_B, colors[2].Tolerance, colors[0].Reserved[0]}),
              (Levels{2, 220, 210, 0, 7}));

    const DrawnPage bw = Asking(Swatches({PAPER, INK, RED, {20, 100, 20}, BLUE}), {Format::BW, 1, 4});
    EXPECT_EQ(Dropped(AdvColorDrop3, bw, &list).FirstRow(), (Levels{255, 0, 255, 0, 255}));
    // An empty list is accepted and the red channel decides: red has 220 and turns white, while
    // blue has 60 and turns black.
    list = {nullptr, 0};
    EXPECT_EQ(Dropped(AdvColorDrop3, bw, &list).FirstRow(), (Levels{255, 0, 255, 0, 0})); // the first channel
}

TEST(AdvColorDrop2, DropsOnlyTheFirstColorOfItsList)
{
    DrawnPage page = Asking(Swatches(), {Format::GRAY, 1, 4});
    EXPECT_EQ(Dropped(AdvColorDrop2, page, RED_LIST).FirstRow(), (Levels{240, 30, 255, 133, 99}));
    page.ni.OutImage.Gray.DropThreshold = 21; // no tolerance, and not the largest
    // This colour is 20 off the listed red in two channels and keeps its gray level, (3 * 200 + 6
    // * 80 + 50) / 10 = 113.
    page.Set(2, 0, {200, 80, 50});
    EXPECT_EQ(Dropped(AdvColorDrop2, page, RED_LIST).FirstRow(), (Levels{240, 30, 113, 133, 99}));

    page = Asking(Swatches(), {Format::RGB, 1, 4});
    // The list starts at its third colour here, white, which takes nothing from the page.
    EXPECT_TRUE(SamePixels(Dropped(AdvColorDrop2, page, RED_LIST + 6).Picture().View(), page.View()));
}

TEST(AdvColorDrop2, StretchesAColorResultBetweenPrintAndPaper)
{
    // The two dark rows are a tenth of the page and set the lower end of the stretch at 40, the
    // paper sets the upper one at 200. A channel of 120 becomes (120 - 40) * 255 / 160 = 127, and
    // likewise 50 becomes 15 and 180 becomes 223.
    DrawnPage page(20, 20, Format::RGB, 200);
    page.Fill(0, 0, 20, 2, 40).Set(0, 5, RED);
    page.Set(1, 5, {50, 120, 180});
    const DrawnPage result = Dropped(AdvColorDrop2, Asking(page, {Format::RGB, FAST, 1})).Picture();
    EXPECT_EQ(result.At(0, 0), Colour(0));
    EXPECT_EQ(result.At(0, 5), Colour(255));
    EXPECT_EQ(result.At(1, 5), Colour(15, 127, 223));
}

TEST(AdvColorDrop2, EveryRouteTakesTheFormAndLeavesTheWriting)
{
    for (const Request &request : ROUTES) {
        SCOPED_TRACE(testing::Message() << request);
        DrawnPage form = Asking(Form(), request);
        form.ni.InImage.BackgroundColor = 250;
        const Dropped dropped(AdvColorDrop2, form, RED_LIST);
        ExpectWritingAlone(form, dropped.Picture());
        // Takes over the one field that may change, so that the comparison of bytes demands that
        // all the rest of the input record is as before.
        NIINIMAGE described = form.ni.InImage;
        described.BackgroundColor = dropped.ni.InImage.BackgroundColor; // the dynamic threshold tells what it has found
        EXPECT_EQ(described.BackgroundColor != 250, request.nBWMode == BWMODE_DYNAMIC);
        EXPECT_EQ(std::memcmp(&dropped.ni.InImage, &described, sizeof(NIINIMAGE)), 0);
        EXPECT_EQ(dropped.ni.OutImage.BW.Mode, request.nBWMode);
    }
    constexpr struct {
        Colour lines;
        int nFilter;
    } FORMS[] = {{GREEN, COLORFILTER_AUTO},
                 {BLUE, COLORFILTER_AUTO},
                 {{170, 60, 170}, COLORFILTER_AUTO},
                 {{0, 165, 225}, COLORFILTER_BLUE},
                 {{60, 230, 60}, COLORFILTER_GREEN}};
    for (const auto &[lines, nFilter] : FORMS) {
        const DrawnPage form = Asking(Form(lines), {Format::GRAY, QUALITY, nFilter});
        ExpectWritingAlone(form, Dropped(AdvColorDrop2, form).Picture());
    }
}

TEST(AdvColorDrop2, GivesTheSamePageFromAnyMemoryAndWithAnyTeam)
{
    for (const Request &request : ROUTES) {
        SCOPED_TRACE(testing::Message() << request);
        const auto drop = [&](const DrawnPage &page, int nThreads) {
            const OnTeam team(nThreads);
            return Dropped(AdvColorDrop2, Asking(page, request), RED_LIST);
        };
        DrawnPage form = Asking(Form(), request);
        // One thread on packed RGB is the measure for all other layouts and teams.
        const Dropped expected = drop(form, 1);
        EXPECT_EQ(drop(form.Padded(7), 4).memory, expected.memory);
        EXPECT_EQ(drop(form.As(Format::XRGB), 3).memory, expected.memory);

        // The page's own pixels serve as the destination. Only the length of the picture is
        // compared, since the old source remains behind it.
        std::uint8_t *pDes = form.data();
        ASSERT_EQ(Call(AdvColorDrop2, pDes, &pDes, &form.ni, RED_LIST), SUCCESS);
        EXPECT_EQ(std::memcmp(pDes, expected.memory.data(), expected.Picture().pixels.size()), 0);
    }
}

TEST(AdvColorDrop2, ScalesFineScansBackToTheirSize)
{
    for (const Format format : {Format::BW, Format::GRAY, Format::RGB}) {
        const DrawnPage form = Asking(Form(RED, 400).As(Format::RGBX), {format, 1, 1});
        const Dropped dropped(AdvColorDrop2, form);
        // The 31 bytes are the width of 243 in bits, rounded up to whole bytes. They are reported
        // for gray and colour results too.
        EXPECT_EQ((Levels{dropped.Picture().Width(), dropped.Picture().Height(), dropped.ni.OutImage.BW.BytesPerLine}),
                  (Levels{243, 200, 31}));
        ExpectWritingAlone(form, dropped.Picture());
    }
    // Size and row length are written even though AdvDrop 0 is refused.
    const NIOUTIMAGE refused = Dropped(AdvColorDrop2, Asking(Form(RED, 400), {Format::GRAY, 0, 1})).ni.OutImage;
    EXPECT_EQ((Levels{int(refused.ImageWidth), int(refused.ImageHeight), refused.BW.BytesPerLine}),
              (Levels{243, 200, 31}));
}

TEST(AdvColorDrop2, KeepsASingleStrokeOnAnEmptySheet)
{
    for (const int nNoise : {0, 4})
        for (const Request &request :
             {Request{Format::GRAY, FAST, 1}, {Format::GRAY, QUALITY, 3}, {Format::BW, FAST, 2}, {Format::RGB, 1, 1}}) {
            SCOPED_TRACE(testing::Message() << request << ", noise " << nNoise);
            DrawnPage sheet = Asking(DrawnPage(320, 320, Format::RGB, PAPER, 150), request);
            const DrawnPage result = Dropped(AdvColorDrop2, sheet.Fill(99, 99, 20, 3, INK).AddNoise(nNoise)).Picture();
            // All 60 pixels of the stroke must be dark. Once they are painted over in white,
            // nothing else may differ from an empty page.
            EXPECT_EQ(DarkShare(sheet, result, [](Colour colour) { return colour.Level() < 40; }), 100);
            EXPECT_TRUE(SamePixels(DrawnPage(result).Fill(99, 99, 20, 3, 255).View(),
                                   DrawnPage(320, 320, request.format).View()));
        }
}

TEST(AdvColorDrop2, LeavesAnEmptySheetWhite)
{
    for (const int nAdvDrop : {FAST, QUALITY, FAST | ADVDROP_DISTANCE}) {
        DrawnPage sheet = Asking(DrawnPage(160, 160, Format::RGB, PAPER, 150), {Format::GRAY, nAdvDrop, 1});
        EXPECT_TRUE(SamePixels(Dropped(AdvColorDrop2, sheet).Picture().View(), DrawnPage(160, 160).View()));
        EXPECT_TRUE(SamePixels(Dropped(AdvColorDrop2, sheet.AddNoise(6)).Picture().View(), DrawnPage(160, 160).View()));
    }
}

TEST(AdvColorDrop2, StretchesAPageWithoutColorAndWritesItsSettings)
{
    DrawnPage page = Asking(Form(INK), {Format::GRAY, FAST, COLORFILTER_AUTO});
    // Two single pixels between ink and paper show the stretch: 110 rises to about 128, and 225
    // reaches full white.
    page.Set(0, 0, 110);
    page.Set(1, 0, 225);
    page.ni.OutImage.Gray.DropThreshold = 25;
    page.ni.OutImage.BW.Threshold = 3;
    Result result;
    // The pointer is still null here, so AdvColorDrop2 delivers a block of its own, unlike
    // AdvColorDrop, which needs one from the caller.
    ASSERT_EQ(Call(AdvColorDrop2, page.data(), &result.pDes, &page.ni), SUCCESS);
    EXPECT_NEAR(result.pDes[0], 128, 1);
    EXPECT_EQ(result.pDes[1], 255);
    const NIOUTIMAGE &out = page.ni.OutImage;
    // The settings come back as they were applied: a drop threshold of 25 as 20, the automatic
    // filter as 0, and the sensitivity of 20 and threshold of 3 as 1 and 128.
    EXPECT_EQ((Levels{out.Gray.ColorFilter, out.Gray.DropThreshold, out.BW.Sensitivity, out.BW.Threshold}),
              (Levels{0, 20, 1, 128}));

    // With red alone to be dropped automatically, a request for filter 2 yields just the green
    // channel.
    EXPECT_EQ(Dropped(AdvColorDrop2, Asking(Swatches(), {Format::GRAY, FAST | ADVDROP_RED_ONLY, 2})).FirstRow(),
              (Levels{240, 30, 60, 180, 100}));
}

TEST(DropoutExports, GiveExactlyThesePages)
{
    for (const auto &[request, nThreshold, nDpi, unChecksum] : EXACT_PAGES) {
        const DrawnPage result = Dropped(AdvColorDrop2, Palette(request, nThreshold, nDpi), RED_LIST).Picture();
        EXPECT_EQ(crc32(0, result.data(), uInt(result.pixels.size())), unChecksum) << request << ", " << nDpi << " dpi";
    }
}

TEST(DropoutExports, DeliverGroup4)
{
    DrawnPage form = Asking(Form(), {Format::BW, 1, 1});
    const DrawnPage plain = Dropped(AdvColorDrop, form).Picture();
    std::vector<std::uint8_t> memory(plain.pixels.size());
    Result result;
    // Offers the caller's memory, yet the compressed page must arrive in another block.
    result.pDes = memory.data();
    form.ni.OutImage.BW.Compression = BWCOMPRESSION_G4TIFF;
    ASSERT_EQ(Call(AdvColorDrop, form.data(), &result.pDes, &form.ni), SUCCESS);
    EXPECT_NE(result.pDes, memory.data());
    EXPECT_EQ(result.pDes[0], result.pDes[1]); // the byte order of a TIFF file
    // The length is spread over several fields, and it is enough here that one of these two is not
    // zero.
    EXPECT_GT(form.ni.OutImage.BW.G4SizeMedianByte + form.ni.OutImage.BW.G4SizeLowByte, 0);
}

TEST(DropoutExports, RefuseWhatTheyCannotDo)
{
    constexpr Outcome UNSUPPORTED = {ERR_NOTSUPPORT, SS_FUNCTIONUNSPPORTED};
    const auto asking = [](const Request &request, Format format = Format::RGB) {
        return Asking(Swatches().As(format), request);
    };
    constexpr Request PLAIN = {Format::GRAY, 1, 1}, CUSTOM = {Format::GRAY, 1, 4};
    EXPECT_EQ(Dropped(AdvColorDrop, asking(PLAIN, Format::GRAY)).outcome, (Outcome{ERR_BADVALUE, SS_COLORONLY}));
    EXPECT_EQ(Dropped(AdvColorKeep, asking(PLAIN, Format::RGBX)).outcome, (Outcome{ERR_BADVALUE, SS_BITSUNSUPPORTED}));
    // Neither AdvDrop 0 or 3 nor a colour result with filter 5 or four bytes a pixel is served.
    for (const Request &request :
         {Request{Format::BW, 0, 2}, {Format::BW, 3, 2}, {Format::RGB, 1, 5}, {Format::RGBX, 1, 1}})
        EXPECT_EQ(Dropped(AdvColorDrop2, asking(request)).outcome, UNSUPPORTED) << request;
    EXPECT_EQ(Dropped(AdvColorDrop2, asking({Format::GRAY, FAST, 6})).outcome, (Outcome{ERR_NOTSUPPORT, 0}));
    EXPECT_EQ(Dropped(AdvColorDrop2, asking(CUSTOM)).outcome, NO_RECORD);

    // At 40 dpi the page is too coarse for this route, but its width has already been written
    // back.
    const Dropped tooCoarse(AdvColorDrop2, Asking(Form(RED, 40), {Format::BW, QUALITY, 1}));
    EXPECT_EQ(tooCoarse.outcome, UNSUPPORTED);
    EXPECT_EQ(+tooCoarse.ni.OutImage.ImageWidth, 243u);

    // A count without an array is refused, while null with a count of 0 passes as an empty list.
    CustomColorStructure list{nullptr, 4};
    EXPECT_EQ(Dropped(AdvColorDrop3, asking(CUSTOM), &list).outcome, UNSUPPORTED);
    EXPECT_EQ(Dropped(AdvColorDrop3, asking({Format::RGB, 1, 1}), &list).outcome, UNSUPPORTED);
    EXPECT_EQ(Dropped(AdvColorDrop3, asking(CUSTOM)).outcome, NO_RECORD);

    DrawnPage page = Asking(Form(), PLAIN);
    const ShortBuffer tooShort;
    std::uint8_t *pDes = nullptr;
    EXPECT_EQ(Call(AdvColorDrop, page.data(), &pDes, &page.ni), NO_MEMORY);
    EXPECT_EQ(Call(AdvColorDrop, page.data(), nullptr, &page.ni), NO_BUFFER);
    EXPECT_EQ(Call(AdvColorDrop, nullptr, &pDes, &page.ni), NO_BUFFER);
    // Memory that ends too early has to come back as an outcome and must not bring down the
    // process.
    pDes = tooShort.get();
    EXPECT_EQ(Call(AdvColorDrop, page.data(), &pDes, &page.ni), FAULTED);
}

TEST(DropoutExports, LeaveNothingBehindWhenMemoryRunsOut)
{
    const DrawnPage form = Asking(Form(RED, 400).As(Format::RGBX), {Format::BW, FAST, 1});
    Outcome outcome = NO_MEMORY;
    // Grants one block more in each round. The limit of 100 keeps the loop finite if memory is
    // never enough, and the check after it then fails.
    for (int nBlocks = 0; outcome == NO_MEMORY && nBlocks < 100; ++nBlocks) {
        const ScarceMemory scarce(nBlocks);
        // Counted before the call, since blocks may be alive that do not belong to it.
        const int nLive = ScarceMemory::Live();
        outcome = Dropped(AdvColorDrop2, form).outcome;
        EXPECT_EQ(ScarceMemory::Live(), nLive) << nBlocks;
    }
    EXPECT_EQ(outcome, SUCCESS);
}

TEST(DropoutExports, TakeTheGreenLinesOfAFilledForm)
{
    const DrawnPage scan = ScanNamed("form-colour");
    // A line is green that exceeds red by more than 40 and blue by more than 20. Print is dark,
    // with red and green less than 10 apart, so no pixel can be of both kinds.
    const auto isLine = [](Colour c) { return c.byGreen > c.byRed + 40 && c.byGreen > c.byBlue + 20; };
    const auto isPrint = [](Colour c) { return c.Level() < 70 && std::abs(c.byGreen - c.byRed) < 10; };
    for (const Request &request : {Request{Format::GRAY, 1, 2}, {Format::GRAY, FAST, 2}, {Format::GRAY, QUALITY, 2}}) {
        SCOPED_TRACE(testing::Message() << request);
        const DrawnPage result = Dropped(AdvColorDrop2, Asking(scan, request)).Picture();
        EXPECT_LE(DarkShare(scan, result, isLine), 2);
        EXPECT_GE(DarkShare(scan, result, isPrint), 95);
    }
}

TEST(DropoutExports, TellTheLogWhichRouteTheyTookAndHowItEnded)
{
    constexpr struct {
        Request request;
        const char *szStep, *szEnd;
    } CASES[] = {
        {{Format::BW, 1, 1}, "DropOutBW : O_Width=243, N_Width=248\n", "out(Success) \n"},
        {{Format::GRAY, 1, 4}, "MultiDropOutGray In:\n hsvRange.wHueStart=", "out(Success) \n"},
        {{Format::GRAY, FAST, 1}, "AdvColorDrop2-AutoColorDropout-Fast Mode out: \n", "out(Success) \n"},
        {{Format::GRAY, 0, 1}, "In(Before)(pNi OutImage data(Gray)):\n", "out(Fail-ERR_NOTSUPPORT) \n"},
        {{Format::RGB, FAST, 5}, "IsMorethan300dpi=0 \n", "out(Fail-ERR_NOTSUPPORT mode=4 or 5 not support color"},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(testing::Message() << c.request);
        // A fresh log for each case, so that an entry from an earlier one cannot satisfy the
        // search.
        const DebugLog log(LOG_PLAIN);
        Dropped(AdvColorDrop2, Asking(Form(), c.request), RED_LIST);
        const std::string text = log.Text();
        // Searches for the end only from the step onwards, which also checks their order. If the
        // step is not in the log, the search starts at npos and finds nothing, so one check covers
        // both.
        EXPECT_NE(text.find(std::string("AdvColorDrop2 ") + c.szEnd, text.find(c.szStep)), std::string::npos) << text;
    }
}
