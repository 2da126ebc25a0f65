/*
 * Asks BlankPageDetection for its verdict on drawn sheets and stored scans. The fixture
 * BlankPageWay repeats its tests for four ways of judging, which combine the global
 * DeviceGroupFlag with a reference size, and its Judge sets both thresholds on a copy of the
 * page's description. The plain tests after it call the export directly, because they need other
 * settings or want to see what it writes back into the NIDATA.
 */
#include "base/DeviceGroup.h"
#include "support/DebugLog.h"
#include "support/Scans.h"
#include "support/ScarceMemory.h"
#include "support/ShortBuffer.h"
#include "support/Team.h"

#include <algorithm>
#include <filesystem>
#include <gtest/gtest.h>

namespace
{
// Blank is no failure: the result is 0 and only the status tells it from a page with content. An
// undecided page has it the other way round, a failure without a status.
constexpr Outcome BLANK = {0, SS_BLANKPAGE}, NOT_BLANK = SUCCESS, UNDECIDED = {ERR_FAILURE, 0};

// The names end up in the names of the tests, so they must be unique and made of letters, digits
// or underscores.
struct Way {
    const char *szName;
    bool bEarlier;
    std::uint32_t unRefSize;
};

constexpr Way WAYS[] = {
    {"Current", false, 0}, {"Earlier", true, 0}, {"BySize", false, 1000}, {"EarlierBySize", true, 1000}};

class BlankPageWay : public testing::TestWithParam<Way>
{
  protected:
    // The flag is global and outlives the test, so the destructor sets it back for the tests that
    // do not use this fixture.
    BlankPageWay() { DeviceGroupFlag = GetParam().bEarlier; }
    ~BlankPageWay() override { DeviceGroupFlag = false; }

    // The pixels come apart from the description, so that a test can pair a good description with
    // null or with too little memory.
    static Outcome Judge(const std::uint8_t *pSrc, NIDATA ni)
    {
        ni.OutImage.BlankThreshold = 50;
        ni.OutImage.RefBlankSize = GetParam().unRefSize;
        return Call(BlankPageDetection, pSrc, nullptr, &ni);
    }
    static Outcome Judge(const DrawnPage &page) { return Judge(page.data(), page.ni); }
};

DrawnPage Sheet(bool bPrinted)
{
    // 803 pixels are 100 whole bytes and three bits in a black and white row, so the last byte is
    // only partly used.
    DrawnPage page(803, 900, Format::GRAY, 215, 200);
    if (bPrinted)
        page.Print(60, 60, 680, 780);
    return page.AddNoise(3, 1).AddNoise(3, 2);
}

TEST_P(BlankPageWay, TellsPrintFromPaperInEveryFormatPackedOrPadded)
{
    for (const bool bPrinted : {false, true}) {
        const DrawnPage sheet = Sheet(bPrinted);
        for (const Format format : {Format::BW, Format::GRAY, Format::RGB, Format::RGBX, Format::XRGB}) {
            SCOPED_TRACE(int(format));
            const DrawnPage page = sheet.As(format);
            EXPECT_EQ(Judge(page), bPrinted ? NOT_BLANK : BLANK);
            EXPECT_EQ(Judge(page.Padded(7)), bPrinted ? NOT_BLANK : BLANK);
        }
    }
}

TEST_P(BlankPageWay, TakesLinesThatEndWithTheirLastWholeByte)
{
    // The rows hold 100 bytes, enough for 800 pixels, while the description claims 803.
    DrawnPage page(800, 900, Format::BW, 255, 200);
    page.ni.InImage.Pixel = 803;
    EXPECT_EQ(Judge(page), BLANK);
}

TEST_P(BlankPageWay, WhatItCannotJudgeIsNeverBlank)
{
    const DrawnPage page = Sheet(false);
    for (const int nMode : {0, 3, 32, GRAYIMAGE | JPEGACCESS}) {
        NIDATA ni = page.ni;
        ni.InImage.ScanMode = std::uint8_t(nMode);
        EXPECT_EQ(Judge(page.data(), ni), UNDECIDED);
    }
    NIDATA ni = page.ni;
    ni.InImage.Line = 0;
    EXPECT_EQ(Judge(page.data(), ni), UNDECIDED);
    EXPECT_EQ(Judge(nullptr, page.ni), NO_BUFFER);
    EXPECT_EQ(Judge(ShortBuffer().get(), DrawnPage(200, 50).ni), (Outcome{ERR_ENGINE, 0}));
    // Without a NIDATA the two generations differ in the status they give, though not in the
    // result.
    EXPECT_EQ(Call(BlankPageDetection, page.data(), nullptr, nullptr),
              (Outcome{ERR_BADVALUE, GetParam().bEarlier ? SS_BADRECORD : SS_ILLEGALDATA}));
}

TEST_P(BlankPageWay, StaysInsideSmallAndNarrowPages)
{
    for (const int nWidth : {1, 3, 24, 60, 200, 599})
        for (const int nHeight : {1, 4, 24, 60, 130})
            for (const int nBacking : {0, 255}) {
                DrawnPage page(nWidth, nHeight, Format::GRAY, nBacking ? 230 : 20);
                page.Fill(2, 2, nWidth - 4, nHeight - 4, 170).Print(0, 0, nWidth, nHeight).AddNoise(9);
                page.ni.InImage.BackgroundColor = std::uint8_t(nBacking);
                const Outcome outcome = Judge(page);
                // Only the absence of other errors counts here. On pages this small, blank, not
                // blank and undecided are all accepted.
                EXPECT_TRUE(outcome.lResult == 0 || outcome == UNDECIDED) << nWidth << " x " << nHeight;
            }
}

TEST_P(BlankPageWay, SaysWhenMemoryRunsOutAndKeepsNone)
{
    const DrawnPage page = ScanOf(Sheet(false).As(Format::XRGB), {.nMargin = 20});
    const Outcome expected = Judge(page);
    for (int nBlocks = 0;; ++nBlocks) {
        const ScarceMemory memory(nBlocks);
        const Outcome outcome = Judge(page);
        EXPECT_EQ(ScarceMemory::Live(), 0);
        if (outcome.lResult != ERR_LOWMEMORY) {
            EXPECT_EQ(outcome, expected);
            // At least one round must have failed for lack of memory, otherwise the loop has
            // proved nothing.
            EXPECT_GT(nBlocks, 0);
            break;
        }
    }
}

TEST_P(BlankPageWay, FindsThePrintOfWholePages)
{
    for (const char *szName : {"punched-gray", "red-print-colour", "receipt-gray", "landscape-bw"})
        EXPECT_EQ(Judge(ScanNamed(szName)), NOT_BLANK) << szName;
}

TEST_P(BlankPageWay, PrintThatShinesThroughFromTheOtherSideIsNone)
{
    const DrawnPage scan = ScanNamed("blank-gray");
    DrawnPage sheet(scan.View().Region(100, 90, 1100, 1600), 200);
    // The new page knows nothing of the backing that was recorded for the scan, so it has to be
    // carried over.
    sheet.ni.InImage.BackgroundColor = scan.ni.InImage.BackgroundColor;
    EXPECT_EQ(Judge(sheet), BLANK);
}

INSTANTIATE_TEST_SUITE_P(All, BlankPageWay, testing::ValuesIn(WAYS), [](const auto &way) { return way.param.szName; });

// The tones hide the peak of the paper, which must not pass for dark paper without print.
TEST(BlankPageDetection, CleanPaperWithPrintOfManyTonesIsNotBlank)
{
    DrawnPage page(800, 1000, Format::GRAY, 228, 200);
    // The steps of 37 run through all 180 tones before one returns: 0, 37, 74, 111, 148, 5 and so
    // on. The squares thus have levels from 20 to 199, all darker than the paper at 228.
    int nTone = 0;
    for (int y = 60; y < 940; y += 16)
        for (int x = 60; x < 740; x += 16, nTone = (nTone + 37) % 180)
            page.Fill(x, y, 12, 12, 20 + nTone);
    page.AddNoise(2).ni.OutImage.BlankThreshold = 50;
    EXPECT_EQ(Call(BlankPageDetection, page.data(), nullptr, &page.ni), NOT_BLANK);
}

TEST(BlankPageDetection, TheEdgesOfASheetOnItsBackingAreNoContent)
{
    for (const bool bPrinted : {false, true}) {
        DrawnPage scan = ScanOf(Sheet(bPrinted), {.dAngle = 3});
        scan.ni.OutImage.BlankThreshold = 50;
        EXPECT_EQ(Call(BlankPageDetection, scan.data(), nullptr, &scan.ni), bPrinted ? NOT_BLANK : BLANK);
    }
}

TEST(BlankPageDetection, WritesSizeAndRoundedBackingAlsoWhenItFails)
{
    // Backings up to 60 count as black and those from 180 on as white; what lies between stays as
    // given.
    for (const auto &[nGiven, nRounded] : {std::pair(60, 0), {61, 61}, {179, 179}, {180, 255}}) {
        DrawnPage page(610, 3); // nothing is left of it at 50 dpi
        page.ni.InImage.BackgroundColor = std::uint8_t(nGiven);
        EXPECT_EQ(Call(BlankPageDetection, page.data(), nullptr, &page.ni), UNDECIDED);
        EXPECT_EQ(int(page.ni.InImage.BackgroundColor), nRounded);
        EXPECT_EQ(std::pair(int(page.ni.OutImage.ImageWidth), int(page.ni.OutImage.ImageHeight)), std::pair(610, 3));
    }
}

TEST(BlankPageDetection, GivesTheSameSizeWithAnyTeamAndFormatAndKeepsABlankPageAsADebugImage)
{
    std::string sizes[2];
    for (const auto &[nThreads, format] : {std::pair(1, Format::GRAY), {4, Format::XRGB}}) {
        DrawnPage page = Sheet(true).As(format);
        // A reference this large makes even the printed sheet blank by its size.
        page.ni.OutImage.RefBlankSize = 1000000;
        const OnTeam team(nThreads);
        const DebugLog log(DEBUG_IMAGES | 1);
        EXPECT_EQ(Call(BlankPageDetection, page.data(), nullptr, &page.ni), BLANK);
        const std::string text = log.Text("BlankPage_G4Size.log");
        // Keeps the text from the size onwards, first for one thread, then for four. If the log
        // has no such entry, substr throws and the test fails.
        sizes[nThreads > 1] = text.substr(text.find("G4Size ="));
        EXPECT_TRUE(std::ranges::any_of(std::filesystem::directory_iterator(log.Folder()), [](const auto &file) {
            return file.path().filename().string().starts_with("BPInput_blank_");
        }));
    }
    EXPECT_EQ(sizes[0], sizes[1]);
}
} // namespace
