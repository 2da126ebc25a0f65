/*
 * Runs the export BackgroundProcess on a drawn page whose paper, field, ink and spot lie at known
 * places, and checks what becomes of each. Form draws the page and writes the request into its
 * NIDATA, Cleaned makes the call and turns the delivered block into a page again, and IsFlat or
 * SamePixels then compares patches of 30 by 30 pixels. The later tests vary what surrounds the
 * call: memory layout, threads, bad descriptions and the number of blocks to be had.
 */
#include "support/Pages.h"
#include "support/ScarceMemory.h"
#include "support/ShortBuffer.h"
#include "support/Team.h"

#include <gtest/gtest.h>

namespace
{
constexpr Colour CREAM = {215, 205, 180}, BLUE = {130, 170, 220}, SPOT = {120, 220, 120}, FILL = {250, 251, 252};

// Four inches of cream paper with a blue field, a line of ink, and a green spot too small to be a background.
DrawnPage Form(int nSmooth, int nSensitivity, Format format = Format::RGB)
{
    DrawnPage page(803, 800, format, CREAM, 200);
    // At 200 dpi the spot is half an inch square, while the blue field is four inches by one and a
    // quarter. The noise comes last so that it lies over everything drawn before.
    page.Fill(0, 0, 803, 250, BLUE).Fill(100, 400, 600, 6, 30).Fill(600, 600, 100, 100, SPOT).AddNoise(4);
    NIOUTIMAGE &out = page.ni.OutImage;
    out.BackgroundSmooth = std::uint8_t(nSmooth);
    out.Mask = std::uint8_t(nSensitivity);
    out.Color.BackgroundColorR = FILL.byRed;
    out.Color.BackgroundColorG = FILL.byGreen;
    out.Color.BackgroundColorB = FILL.byBlue;
    out.Gray.BackgroundColor = 249;
    return page;
}

// Takes the page by value, so that what the call writes into the NIDATA does not reach the
// caller's page.
DrawnPage Cleaned(DrawnPage page)
{
    Result result;
    EXPECT_EQ(Call(BackgroundProcess, page.data(), &result.pDes, &page.ni), SUCCESS);
    // EXPECT_EQ does not end the test, so without a block the page itself goes back instead of a
    // view of null.
    if (!result.pDes)
        return page;
    ConstPage view = result.View(page.ni, page.View().format);
    // The result keeps the row distance of the source, so a padded page has to be read with its
    // own stride.
    view.nBytesPerLine = int(page.ni.InImage.BytesPerLine);
    return DrawnPage(view);
}

// The patch must be of exactly one colour, that of its upper left pixel. The tolerance is only for
// how far red and blue of that pixel may lie from the colour expected.
bool IsFlat(const DrawnPage &page, int x, int y, Colour colour, int nTolerance)
{
    const Colour found = page.At(x, y);
    return SamePixels(page.View().Region(x, y, 30, 30), DrawnPage(30, 30, page.View().format, found).View()) &&
           std::abs(found.byRed - colour.byRed) <= nTolerance && std::abs(found.byBlue - colour.byBlue) <= nTolerance;
}

TEST(BackgroundProcess, PaintsWhatTheModeAsksForAndKeepsThePrint)
{
    constexpr std::optional<Colour> STAYS;
    // About a twentieth brighter than the paper and the field: 215 becomes 225, and 220 becomes
    // 231.
    constexpr Colour LIGHTER_CREAM = {225, 215, 189}, LIGHTER_BLUE = {136, 178, 231};
    const struct {
        const char *szName;
        int nSmooth, nSensitivity;
        std::optional<Colour> paper, field, spot;
    } CASES[] = {
        {"flat", 0, 2, LIGHTER_CREAM, LIGHTER_BLUE, STAYS},
        {"flat, text", BGPDOCTYPETEXT, 2, LIGHTER_CREAM, LIGHTER_BLUE, STAYS},
        {"flat, photo without hatching", BGPDOCTYPEPHOTO | BGPHATCHREMOVAL, 2, LIGHTER_CREAM, LIGHTER_BLUE, STAYS},
        {"main colour", BGPFILLMAIN, 2, FILL, STAYS, STAYS},
        {"all colours", BGPFILLALL | BGPDOCTYPEMIXED, 2, FILL, FILL, STAYS},
        {"all like the paper", BGPFILLWITHPAPER | BGPDOCTYPETEXT, 2, CREAM, CREAM, STAYS},
        {"low sensitivity", BGPDOCTYPETEXT, 1, CREAM, CREAM, STAYS},
        {"all but print", BGPFILLALL | BGPDOCTYPETEXT, 4, FILL, FILL, FILL},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        DrawnPage form = Form(c.nSmooth, c.nSensitivity);
        // One level keeps all that is darker than the largest colours.
        if ((c.nSmooth & BGPDOCTYPEMIXED) == 0 && c.field)
            form.Fill(0, 700, 803, 100, 30).Fill(0, 250, 803, 30, BLUE);
        const DrawnPage cleaned = Cleaned(form);
        const auto became = [&](int x, int y, const std::optional<Colour> &colour) {
            return colour ? IsFlat(cleaned, x, y, *colour, 3)
                          : SamePixels(cleaned.View().Region(x, y, 30, 30), form.View().Region(x, y, 30, 30));
        };
        // These patches lie clear of the extra fills above, which cover rows 250 to 279 and 700 to
        // 799.
        EXPECT_TRUE(became(300, 500, c.paper));
        EXPECT_TRUE(became(300, 100, c.field));
        EXPECT_TRUE(became(635, 635, c.spot));
        EXPECT_TRUE(SamePixels(cleaned.View().Region(100, 400, 600, 6), form.View().Region(100, 400, 600, 6)));
    }
}

TEST(BackgroundProcess, GrayPagesHaveAFillLevelOfTheirOwn)
{
    EXPECT_TRUE(IsFlat(Cleaned(Form(BGPFILLALL, 2, Format::GRAY)), 300, 500, 249, 0));
}

TEST(BackgroundProcess, LayoutInMemoryAndThreadsMakeNoDifference)
{
    for (const int nSmooth : {BGPFILLALL, BGPDOCTYPETEXT}) {
        const DrawnPage form = Form(nSmooth, 2), expected = Cleaned(form);
        EXPECT_EQ(Cleaned(form.Padded(5)).pixels, expected.pixels);

        // The source pointer is also the destination here, so the result replaces the region
        // within its larger page and keeps that page's row distance.
        DrawnPage region = form.AsRegion(11, 7);
        std::uint8_t *pInPlace = region.data();
        ASSERT_EQ(Call(BackgroundProcess, region.data(), &pInPlace, &region.ni), SUCCESS);
        EXPECT_TRUE(
            SamePixels({region.data(), 803, 800, int(region.ni.InImage.BytesPerLine), Format::RGB}, expected.View()));

        const OnTeam alone(1);
        EXPECT_EQ(Cleaned(form).pixels, expected.pixels);
    }
    const DrawnPage form = Form(BGPFILLALL, 2);
    for (const Format format : {Format::RGBX, Format::XRGB})
        EXPECT_EQ(Cleaned(form.As(format)).As(Format::RGB).pixels, Cleaned(form).pixels);
}

TEST(BackgroundProcess, APageUnderAnInchComesBackAsItIs)
{
    // At 200 dpi, 199 pixels are one short of an inch, while the height of 300 would do. The call
    // still counts as no error and delivers a block.
    DrawnPage page = DrawnPage(199, 300, Format::GRAY, 200, 0).AddNoise(9);
    Result result;
    EXPECT_EQ(Call(BackgroundProcess, page.data(), &result.pDes, &page.ni), (Outcome{0, SS_NOTHINGFOUND}));
    EXPECT_TRUE(SamePixels(result.View(page.ni, Format::GRAY), page.View()));
}

TEST(BackgroundProcess, RefusesWithoutLeavingABlock)
{
    constexpr Outcome UNSUPPORTED = {ERR_NOTSUPPORT, SS_FUNCTIONUNSPPORTED},
                      BAD_PIXELS = {ERR_NOTSUPPORT, SS_BADSCANMODE};
    const struct {
        void (*pfnSpoil)(NIINIMAGE &);
        Outcome outcome;
    } CASES[] = {
        {[](NIINIMAGE &in) { in.ScanMode = BWIMAGE; }, {ERR_BADVALUE, SS_BADSCANMODE}},
        {[](NIINIMAGE &in) { in.BitsPerPixel = 16; }, BAD_PIXELS},
        {[](NIINIMAGE &in) { in.ScanMode = COLORIMAGE_XRGB; }, BAD_PIXELS},
        {[](NIINIMAGE &in) { in.Line = 0; }, {ERR_BADVALUE, SS_ILLEGALDATA}},
        {[](NIINIMAGE &in) { in.ScanMode = GRAYIMAGE; }, UNSUPPORTED},
        {[](NIINIMAGE &in) { in.XRes = 49; }, UNSUPPORTED},
        {[](NIINIMAGE &in) { in.YRes = 300; }, UNSUPPORTED},
    };
    const DrawnPage form = Form(BGPDOCTYPETEXT, 2);
    for (const auto &c : CASES) {
        // Each case spoils a fresh copy, so that only one field is wrong: YRes = 300, for example,
        // stands against an XRes still at 200.
        NIDATA ni = form.ni;
        c.pfnSpoil(ni.InImage);
        Result result;
        EXPECT_EQ(Call(BackgroundProcess, form.data(), &result.pDes, &ni), c.outcome);
        EXPECT_EQ(result.pDes, nullptr);
    }
    NIDATA ni = form.ni;
    Result result;
    EXPECT_EQ(Call(BackgroundProcess, nullptr, &result.pDes, &ni), NO_BUFFER);
    EXPECT_EQ(Call(BackgroundProcess, form.data(), nullptr, &ni), NO_BUFFER);
    EXPECT_EQ(Call(BackgroundProcess, ShortBuffer().get(), &result.pDes, &ni), FAULTED);
}

TEST(BackgroundProcess, LackOfMemoryIsCalledThatAlsoInTheThreshold)
{
    DrawnPage form = Form(BGPDOCTYPETEXT, 2).Padded(3);
    Outcome outcome = NO_MEMORY;
    // Every round grants one block more, until the outcome is no longer NO_MEMORY. Any other
    // failure on the way also ends the loop and is then caught by the check for SUCCESS.
    for (int nBlocks = 0; outcome == NO_MEMORY; ++nBlocks) {
        const ScarceMemory scarce(nBlocks);
        {
            // The result has to be gone before the live blocks are counted, hence the inner scope.
            Result result;
            outcome = Call(BackgroundProcess, form.data(), &result.pDes, &form.ni);
        }
        EXPECT_EQ(ScarceMemory::Live(), 0);
    }
    EXPECT_EQ(outcome, SUCCESS);
}
} // namespace
