/*
 * Checks the verdicts that rest on how much a page holds: the share of its rarer tone on a small
 * page, and the size of its G4 code elsewhere. The pages are drawn in memory and handed over as
 * views. Limits are pinned from both sides, by a case that just passes and a neighbour that does
 * not. The bit counter and the threshold for gray pages have tests of their own beside those of
 * the verdicts.
 */
#include "analysis/blank/size/BySize.h"

#include "bilevel/g4/G4Encoder.h"
#include "support/DebugLog.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

namespace
{
using namespace blank;

BlankVerdict CountSmallPage(const DrawnPage &page, double dUser)
{
    LogScope scope(LOG_METHOD, LOG_HERE);
    return small_size_count({page.View(), 300, dUser, 0, 1, scope});
}

TEST(BlankBySize, TheRarerToneOfASmallPageMayCoverItsShare)
{
    for (const Format format : {Format::BW, Format::GRAY, Format::RGB, Format::XRGB})
        for (const int nPaper : {0, 255}) {
            DrawnPage page(199, 300, format, nPaper);
            page.Fill(0, 10, 199, 12, 255 - nPaper); // 4 %
            // 12 of 300 rows are 2388 of 59700 pixels, exactly 4 %, which still passes at 2.0; the
            // pixel added next lies outside these rows and tips the verdict.
            EXPECT_EQ(CountSmallPage(page.Padded(5), 2.0), BLANK);
            page.Set(5, 5, 255 - nPaper);
            EXPECT_EQ(CountSmallPage(page, 2.0), NOT_BLANK);
            EXPECT_EQ(CountSmallPage(page, 1.0), BLANK);      // stands for the whole page
            EXPECT_EQ(CountSmallPage(page, -0.1), NOT_BLANK); // and less than nothing for nothing
        }
}

TEST(BlankBySize, TheShareIsOfTheWholeWidthAlsoWhereTheLinesEndEarly)
{
    DrawnPage page(192, 300, Format::BW);
    page.Fill(0, 10, 12, 199, 0); // 4 % of 199 x 300
    ConstPage wider = page.View();
    // Measured on the 192 drawn columns, the 2388 pixels would be 4.15 % and over the limit.
    wider.nWidth = 199;
    LogScope scope(LOG_METHOD, LOG_HERE);
    EXPECT_EQ(small_size_count({wider, 300, 2.0, 0, 1, scope}), BLANK);
}

TEST(BlankBySize, AWhitePageCostsABitARow)
{
    for (const Format format : {Format::BW, Format::GRAY}) {
        const DrawnPage page(203, 1000, format);
        EXPECT_EQ(statistics2(page.View(), 300, 316), BLANK);
        EXPECT_EQ(statistics2(page.View(), 300, 315), NOT_BLANK);
        EXPECT_EQ(statistics2(page.View(), 300, 1), NOT_BLANK);
        EXPECT_EQ(statistics2(page.View(), 300, UINT32_MAX), BLANK);
    }
}

TEST(BlankBySize, CountsTheBitsThatTheEncoderWrites)
{
    DrawnPage page(5300, 120, Format::BW);
    // A black row under a white one is coded as a run of 5300. G4's longest make-up code holds
    // 2560, so it has to be repeated: 2560 + 2560 + 128 + 52.
    page.Print(20, 5, 900, 60).Fill(0, 90, 5300, 3, 0).Fill(5299, 100, 1, 1, 0);
    // The encoder closes a page with G4's end-of-block code of 24 bits, which the count leaves
    // out.
    EXPECT_EQ(CountG4Bits(page.View(), UINT64_MAX), EncodeG4(page.View()).unBits - 24);
    EXPECT_EQ(CountG4Bits(page.View(), 3), 3u);

    DrawnPage dot(6, 1, Format::BW);
    dot.Set(3, 0, 0);
    // The dot starts 3 pixels before the end of the white row above (7 bits) and stops 2 before it
    // (6 bits); the row then ends level with it (1 bit).
    EXPECT_EQ(CountG4Bits(dot.View(), UINT64_MAX), 7u + 6 + 1); // against a white row
}

TEST(BlankBySize, CutsAtTheFootOfADarkPeak)
{
    EXPECT_EQ(BinaryThreshold(DrawnPage(200, 100, Format::GRAY, 220).View()), 128);
    EXPECT_EQ(BinaryThreshold(DrawnPage(200, 100, Format::GRAY, 10).View()), 128);
    EXPECT_EQ(BinaryThreshold(DrawnPage(20, 9, Format::GRAY, 45).Fill(0, 0, 20, 2, 200).View()), 44);

    DrawnPage rising(21, 10), falling(21, 10); // of equally frequent levels the one that shows last is the peak
    for (int x = 0; x < 21; ++x) {
        rising.Fill(x, 0, 1, 10, 25 + x);
        falling.Fill(x, 0, 1, 10, 45 - x);
    }
    // Both pages have ten pixels of each level from 25 to 45. Only the order differs: 45 comes
    // last here, 25 on the falling page.
    EXPECT_EQ(BinaryThreshold(rising.View()), 35);
    EXPECT_EQ(BinaryThreshold(falling.View()), 21);
}

TEST(BlankBySize, APhotoIsNotBlankWhenOneOfItsTonesPassesForPaper)
{
    constexpr struct {
        const char *szName;
        int nLeft, nFrom, nTo; // one tone on the left half; on the right half tones that fade into one another
        BlankVerdict verdict;
    } CASES[] = {
        {"dark paper", 70, 70, 80, BLANK},
        {"light paper on its backing", 50, 200, 225, BLANK},
        {"photo of dark tones", 60, 60, 160, NOT_BLANK},
        {"photo without light tones", 40, 40, 76, NOT_BLANK},
        {"photo of all tones", 45, 45, 240, NOT_BLANK},
        {"photo of light tones", 140, 150, 250, NOT_BLANK},
    };
    for (const auto &c : CASES) {
        DrawnPage page(600, 400, Format::GRAY, c.nLeft);
        for (int x = 300; x < 600; ++x)
            page.Fill(x, 0, 1, 400, c.nFrom + (c.nTo - c.nFrom) * (x - 300) / 300);
        EXPECT_EQ(statistics2(page.AddNoise(3).View(), 200, 400 / 8 + 256), c.verdict) << c.szName;
    }
}

TEST(BlankBySize, ALargerReferenceLetsNoPhotoPassThatTurnsAllBlack)
{
    DrawnPage page(600, 1200);
    for (int x = 0; x < 600; ++x)
        page.Fill(x, 0, 1, 1200, x < 400 ? x * 110 / 400 : 70 + (x - 400) * 40 / 200);
    // Before the noise no level is above 109, so a cut at 128 turns the whole picture black, which
    // packs almost as small as white.
    EXPECT_EQ(BinaryThreshold(page.AddNoise(3).View()), 128);
    EXPECT_EQ(statistics2(page.View(), 200, 600), NOT_BLANK);
}

TEST(BlankBySize, LeavesItsTracesInTheDebugFolder)
{
    const DebugLog log(DEBUG_IMAGES | 3);
    const DrawnPage page(200, 100, Format::BW, 0);
    LogScope scope(LOG_METHOD, LOG_HERE, METHOD_STEP);
    ASSERT_EQ(ref_size_route({page.View(), 300, 2.0, 1000, 7, scope}), BLANK);
    EXPECT_TRUE(log.Text("BPBW2Gray_7.tif").ends_with(std::string(200 * 100, '\xFF')));
    const std::string text = log.Text();
    for (const char *szLine : {"      ->[", "] statistics2 in\n", "] statistics2 G4 out (It is Blank)\n", "\n   <=["})
        EXPECT_NE(text.find(szLine), text.npos) << szLine;
    // A page found blank by its G4 size leaves with a line of its own, so the plain one must be
    // missing. Equal first and last finds mean a single entry line.
    EXPECT_EQ(text.find("statistics2 out"), text.npos);
    EXPECT_EQ(text.find(" in\n"), text.rfind(" in\n"));
    EXPECT_TRUE(text.ends_with(" ms \n"));
}
} // namespace
