/*
 * Calls EdgeCleanup and DetectDogEar on small drawn pages and checks the outcome along with the
 * pixels. Most cleanup tests set up a page with Asking and pass it to Cleaned, which makes the
 * call, checks its outcome and copies the result; those that write in place or pass null pointers
 * make the call themselves. DetectDogEar answers through its status alone and gets no place for a
 * page. One thing outlasts a call: the card size of a duplex front, which the next rear takes
 * over, so the order of calls matters there.
 */
#include "crop/cleanup/DrawnCards.h"
#include "support/ScarceMemory.h"
#include "support/ShortBuffer.h"

#include <gtest/gtest.h>

namespace
{
// Not an error: the result is 0 and only the status says that there was nothing to do.
constexpr Outcome UNPROCESSED = {0, SS_NOTHINGFOUND};

// Asks for white as the fill of all three kinds of output and names 20 as the backing. The bands
// run left, top, right, bottom.
DrawnPage Asking(DrawnPage page, unsigned unMode, NIBANDS bands = {})
{
    NIOUTIMAGE &out = page.ni.OutImage;
    out.EdgeCleanup = std::uint8_t(unMode);
    out.Edge = bands;
    out.BW.BackgroundColor = out.Gray.BackgroundColor = 255;
    out.Color.BackgroundColorR = out.Color.BackgroundColorG = out.Color.BackgroundColorB = 255;
    page.ni.InImage.BackgroundColor = 20;
    return page;
}

// False after any other outcome.
DrawnPage Cleaned(DrawnPage page, Outcome expected = SUCCESS)
{
    Result result;
    const Outcome outcome = Call(EdgeCleanup, page.data(), &result.pDes, &page.ni);
    EXPECT_EQ(outcome, expected);
    // The outcome is compared first, because a failed call may still have left a page. The pixels
    // are copied out before Result lets go of them.
    if (outcome != expected || !result.pDes)
        return {};
    return DrawnPage(result.View(page.ni, FormatOfMode(page.ni.OutImage.OutMode)));
}

TEST(EdgeCleanup, FillsBandsInEveryFormatAndPlace)
{
    for (const Format format : {Format::BW, Format::GRAY, Format::RGB, Format::RGBX, Format::XRGB}) {
        SCOPED_TRACE(int(format));
        DrawnPage page = Asking(DrawnPage(45, 30, format, 0).Fill(9, 9, 7, 5, 255), EDGE_FIXMODE, {3, 2, 11, 4});
        // Bands of 3, 2, 11 and 4 leave 45 - 3 - 11 = 31 by 30 - 2 - 4 = 24 pixels of the black
        // page, from (3, 2). The white spot inside shows that the page is copied and not just
        // painted.
        const DrawnPage expected =
            DrawnPage(45, 30, format).Fill(3, 2, 31, 24, 0).Fill(9, 9, 7, 5, 255).As(Format::RGB);
        for (DrawnPage given : {page, page.Padded(5), page.AsRegion(16, 2)}) {
            EXPECT_TRUE(SamePixels(Cleaned(given).As(Format::RGB).View(), expected.View()));
            // In place, the result is packed from the start of the buffer, even when the scan had
            // padded lines or began at an offset.
            std::uint8_t *pInPlace = given.data();
            ASSERT_EQ(Call(EdgeCleanup, given.data(), &pInPlace, &given.ni), SUCCESS);
            EXPECT_TRUE(SamePixels(DrawnPage(PackedView(given.data(), 45, 30, format)).As(Format::RGB).View(),
                                   expected.View()));
        }
    }
}

TEST(EdgeCleanup, ABlackAndWhiteRegionBeginsAtItsBit)
{
    DrawnPage page = Asking(DrawnPage(24, 1, Format::BW), EDGE_FIXMODE);
    page.pixels = {0b00000101, 0b10011100, 0b01111111};
    page.ni.InImage.x = 5;
    page.ni.InImage.Pixel = 13;
    // The 13 pixels from bit 5 are 101, 10011100 and 01. Moved to the front they make 10110011 and
    // 10001, and the last three bits of a new page are zero.
    EXPECT_EQ(Cleaned(page).pixels, (std::vector<std::uint8_t>{0b10110011, 0b10001000}));

    // In a buffer of the caller's those three bits stay as they were: 0x55 ends in 101, hence
    // 10001101.
    std::uint8_t abyGiven[] = {0x55, 0x55}, *pGiven = abyGiven; // keeps its three spare bits
    ASSERT_EQ(Call(EdgeCleanup, page.data(), &pGiven, &page.ni), SUCCESS);
    EXPECT_EQ(abyGiven[1], 0b10001101);
}

TEST(EdgeCleanup, BandsWiderThanThePageFillIt)
{
    // Left and right add up to far more than the 9 columns. The page must come out all white, with
    // no write past the end of a line.
    EXPECT_TRUE(SamePixels(Cleaned(Asking(DrawnPage(9, 5, Format::GRAY, 0), EDGE_FIXMODE, {65535, 0, 7, 0})).View(),
                           DrawnPage(9, 5).View()));
}

TEST(EdgeCleanup, ColourTakesTheLayoutAskedFor)
{
    DrawnPage page = Asking(DrawnPage(2, 1, Format::RGB, {1, 2, 3}), EDGE_FIXMODE, {1, 0, 0, 0});
    page.ni.OutImage.OutMode = COLORIMAGE_XRGB;
    // The spare byte in front is 0 in the band, but 1, like the red, in the pixel that is copied.
    EXPECT_EQ(Cleaned(page).pixels, (std::vector<std::uint8_t>{0, 255, 255, 255, 1, 1, 2, 3}));
    std::uint8_t *pInPlace = page.data();
    // Two pixels of four bytes do not fit in the six bytes of the scan, so this layout is refused
    // in place.
    EXPECT_EQ(Call(EdgeCleanup, page.data(), &pInPlace, &page.ni), (Outcome{ERR_BADVALUE, SS_ILLEGALDATA}));
    page.ni.OutImage.OutMode = 0;
    EXPECT_EQ(Cleaned(page).pixels, (std::vector<std::uint8_t>{255, 255, 255, 1, 2, 3}));
}

TEST(EdgeCleanup, TheDocumentLendsItsColour)
{
    for (const int nSize : {300, 60}) { // the small one has only a mean
        const DrawnPage page(nSize, nSize, Format::RGB, {230, 200, 120}, 100);
        // Asking has set white, so a band near the page's own red and blue shows that the detected
        // colour goes before the one asked for.
        const Colour band = Cleaned(Asking(page, EDGE_FIXMODE | EDGE_DETECTDOCUMENTCOLOR, {5, 5, 5, 5})).At(0, 0);
        EXPECT_NEAR(band.byRed, 230, 2);
        EXPECT_NEAR(band.byBlue, 120, 2);
    }
}

TEST(EdgeCleanup, AutomaticModePaintsByItsBands)
{
    // A dark strip of 8 columns on a page of level 200. Without bands it turns into the white
    // asked for; with bands of 10 it takes the level of the page instead.
    const DrawnPage page = DrawnPage(620, 700, Format::GRAY, 200, 100).Fill(0, 0, 8, 700, 20);
    EXPECT_EQ(Cleaned(Asking(page, EDGE_AUTOMODE)).At(3, 300).Level(), 255);
    EXPECT_NEAR(Cleaned(Asking(page, EDGE_AUTOMODE, {10, 10, 10, 10})).At(3, 300).Level(), 200, 6);
    EXPECT_NEAR(Cleaned(Asking(page, EDGE_AUTOTEARMODE | EDGE_DETECTDOCUMENTCOLOR)).At(3, 300).Level(), 200, 7);
    // A page as dark as the backing has no document to find. It comes back unchanged, bands and
    // all.
    const DrawnPage card(300, 200, Format::GRAY, 20, 100);
    EXPECT_TRUE(SamePixels(Cleaned(Asking(card, EDGE_AUTOMODE, {9, 9, 9, 9}), UNPROCESSED).View(), card.View()));
}

TEST(EdgeCleanup, CornersAndBandsFollowEachOther)
{
    DrawnPage card(674, 425, Format::GRAY, 200, 200);
    RoundCorners(card, 15, 24);
    // Both steps must show in one result: the rounded corner at the bottom left is filled, and so
    // is the top band of 2 lines, while the middle of the bottom edge keeps its 200.
    const DrawnPage cleaned = Cleaned(Asking(card, EDGE_FILLROUNDCORNER | EDGE_FIXMODE, {0, 2, 0, 0}));
    EXPECT_EQ(cleaned.At(1, 423).Level(), 255);
    EXPECT_EQ(cleaned.At(300, 1).Level(), 255);
    EXPECT_EQ(cleaned.At(300, 423).Level(), 200);
    // Square corners leave nothing to fill. Cleaned checks the outcome, so the page it returns is
    // not needed.
    Cleaned(Asking(DrawnPage(400, 400), EDGE_FILLCORNER), UNPROCESSED);
}

TEST(EdgeCleanup, TheRearOfACardComesInTheSizeOfItsFront)
{
    const auto sizeOf = [](DrawnPage page, int nPage, int nScanType) {
        page.ni.InImage.CurPages = std::uint16_t(nPage);
        page.ni.InImage.ScanType = std::uint8_t(nScanType);
        const DrawnPage card = Cleaned(Asking(page, EDGE_TAIWANIDCARD));
        return std::pair(card.Width(), card.Height());
    };
    // The strip drawn on the rear gives it a size of its own that differs from the front's.
    // Otherwise the comparisons below would prove nothing.
    const DrawnPage front = IDCardInPouch(true),
                    rear = IDCardInPouch(false).Fill(40, 20, ID_CARD_WIDTH, 10, {235, 215, 190});
    // The front has to come after the single rear and before the duplex one, as its size is what
    // the next rear takes over.
    const auto own = sizeOf(rear, 2, SIMPLEX), ofFront = sizeOf(front, 1, DUPLEX);
    EXPECT_NEAR(ofFront.first, ID_CARD_WIDTH, 8);
    EXPECT_NE(own, ofFront);
    // A rear refused for its 49 dpi must not use up the size of the front: the good rear after it
    // still gets that size. Page 4 does not, and is cut to its own.
    DrawnPage coarse = Asking(DrawnPage(64, 64, Format::RGB, {}, 49), EDGE_TAIWANIDCARD);
    coarse.ni.InImage.ScanType = DUPLEX;
    coarse.ni.InImage.CurPages = 2;
    Cleaned(coarse, {ERR_NOTSUPPORT, SS_FUNCTIONUNSPPORTED});
    EXPECT_EQ(sizeOf(rear, 2, DUPLEX), ofFront);
    EXPECT_EQ(sizeOf(rear, 4, DUPLEX), own);
}

TEST(EdgeCleanup, TheCardStaysWhenALaterStepFails)
{
    // The two modes together are refused, but by then the card has been cut out. The caller gets
    // the error and the card, the same one that a request for the card alone gives.
    DrawnPage page = Asking(IDCardInPouch(true), EDGE_TAIWANIDCARD | EDGE_AUTOMODE | EDGE_FIXMODE);
    EXPECT_TRUE(SamePixels(Cleaned(page, {ERR_BADVALUE, SS_BADSCANMODE}).View(),
                           Cleaned(Asking(page, EDGE_TAIWANIDCARD)).View()));
}

TEST(EdgeCleanup, Refuses)
{
    // No case leaves a page, not even the one without a mode, which succeeds.
    const struct {
        const char *szName;
        Format format;
        unsigned unMode;
        void (*pfnSpoil)(NIDATA &);
        Outcome outcome;
    } CASES[] = {
        {"two modes", Format::GRAY, 0x03, [](NIDATA &) {}, {ERR_BADVALUE, SS_BADSCANMODE}},
        {"black and white", Format::BW, 0x02, [](NIDATA &) {}, {ERR_BADVALUE, SS_BADSCANMODE}},
        {"its colour", Format::BW, 0x41, [](NIDATA &) {}, {ERR_NOTSUPPORT, SS_BADSCANMODE}},
        {"JPEG",
         Format::RGB,
         0x01,
         [](NIDATA &ni) { ni.OutImage.OutMode |= JPEGACCESS; },
         {ERR_BADVALUE, SS_FUNCTIONUNSPPORTED}},
        {"16 bits",
         Format::RGB,
         0x01,
         [](NIDATA &ni) { ni.InImage.BitsPerPixel = 16; },
         {ERR_NOTSUPPORT, SS_BADSCANMODE}},
        {"no width", Format::RGB, 0x01, [](NIDATA &ni) { ni.InImage.Pixel = 0; }, {ERR_BADVALUE, SS_ILLEGALDATA}},
        {"49 dpi",
         Format::RGB,
         0x02,
         [](NIDATA &ni) { ni.InImage.YRes = 49; },
         {ERR_NOTSUPPORT, SS_FUNCTIONUNSPPORTED}},
        {"no mode", Format::RGB, 0x00, [](NIDATA &) {}, SUCCESS},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        DrawnPage page = Asking(DrawnPage(64, 64, c.format), c.unMode);
        c.pfnSpoil(page.ni);
        EXPECT_FALSE(Cleaned(page, c.outcome));
    }
    DrawnPage page = Asking(DrawnPage(200, 200), EDGE_FIXMODE);
    Result result;
    EXPECT_EQ(Call(EdgeCleanup, nullptr, &result.pDes, &page.ni), NO_BUFFER);
    EXPECT_EQ(Call(EdgeCleanup, page.data(), nullptr, &page.ni), NO_BUFFER);
    EXPECT_EQ(Call(EdgeCleanup, page.data(), &result.pDes, nullptr), NO_RECORD);
    // Just the sign of the result is checked here. No call of this group may have set the pointer,
    // which is looked at once, at the end.
    EXPECT_LT(Call(EdgeCleanup, ShortBuffer().get(), &result.pDes, &page.ni).lResult, 0);
    EXPECT_EQ(result.pDes, nullptr);
}

TEST(EdgeCleanup, LeavesNothingBehindWithoutMemory)
{
    DrawnPage page = Asking(IDCardInPouch(false), EDGE_TAIWANIDCARD | EDGE_FILLCORNER);
    Outcome outcome = NO_MEMORY;
    // Allows one block more each time, so that every allocation on the way fails once. The loop
    // stops at the first outcome other than NO_MEMORY; the limit of 50 keeps it from running on
    // for ever.
    for (int nBlocks = 0; outcome == NO_MEMORY && nBlocks < 50; ++nBlocks) {
        // Result goes out of the inner scope before the blocks are counted, so a page that was
        // handed out is not taken for a leak.
        const ScarceMemory memory(nBlocks);
        {
            Result result;
            outcome = Call(EdgeCleanup, page.data(), &result.pDes, &page.ni);
        }
        EXPECT_EQ(ScarceMemory::Live(), 0);
    }
    EXPECT_EQ(outcome, SUCCESS);
}

TEST(DetectDogEar, LooksAtTheCornersAskedFor)
{
    DrawnPage sheet = Asking(DrawnPage(300, 400, Format::RGB, 210, 100), 0);
    FoldCorners(sheet, 2, 50);
    // The corners looked at must be those of the region, not of the buffer around it.
    DrawnPage page = sheet.AsRegion(7, 3);
    // One corner is folded. Setting 0x40 leaves it out: 0xB5 still reports the fold, 0x45 and 0xF5
    // do not. With a low digit of 8 or 0 nothing is reported either. The result is 0 throughout.
    constexpr std::pair<int, int> CASES[] = {{0x05, SS_DOGEAR}, {0xB5, SS_DOGEAR}, {0x45, 0},
                                             {0x08, 0},         {0xF5, 0},         {0xB0, 0}};
    for (const auto &[nRequest, lStatus] : CASES) {
        page.ni.OutImage.DetectDogEar = std::uint8_t(nRequest);
        EXPECT_EQ(Call(DetectDogEar, page.data(), nullptr, &page.ni), (Outcome{0, lStatus})) << nRequest;
    }
}

TEST(DetectDogEar, Refuses)
{
    const auto outcomeOf = [](DrawnPage page, int nScanMode = 0) {
        page.ni.OutImage.DetectDogEar = 0x05;
        if (nScanMode)
            page.ni.InImage.ScanMode = std::uint8_t(nScanMode);
        return Call(DetectDogEar, page.data(), nullptr, &page.ni);
    };
    // Not the same as a page without a fold, which gives status 0: this one was not examined.
    EXPECT_EQ(outcomeOf(DrawnPage(299, 400)), UNPROCESSED);
    EXPECT_EQ(outcomeOf(DrawnPage(64, 64, Format::BW)), (Outcome{ERR_NOTSUPPORT, SS_BADSCANMODE}));
    // The scan mode says gray while the pixels have the depth of colour.
    EXPECT_EQ(outcomeOf(DrawnPage(64, 64, Format::RGB), GRAYIMAGE), (Outcome{ERR_NOTSUPPORT, SS_BITSUNSUPPORTED}));
    EXPECT_EQ(outcomeOf(DrawnPage(64, 64, Format::GRAY, {}, 49)), (Outcome{ERR_BADVALUE, SS_ILLEGALDATA}));
    NIDATA ni = DrawnPage(8, 8).ni;
    EXPECT_EQ(Call(DetectDogEar, nullptr, nullptr, &ni), NO_BUFFER);
}
} // namespace
