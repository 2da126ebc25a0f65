/*
 * Holds the thresholding of DoScanEye against a plain version put together from GetMean,
 * PlainThreshold and Gray2BW. MakeRecord describes a page, DrawPage fills one to match that
 * record, and Threshold runs the code under test on both. The result has one bit a pixel in width
 * / 8 whole bytes a line, so columns beyond the last full byte drop out. Further tests look at the
 * fields written to the record, tiny pages, refused formats, short memory and buffers, two sides
 * at once and the share of print found on scans.
 */
#include "bilevel/lThreshold.h"

#include "base/Guard.h"
#include "base/Threads.h"
#include "bilevel/blocks/PaperArea.h"
#include "bilevel/blocks/PlainThreshold.h"
#include "bilevel/regions/RegionThreshold.h"
#include "image/PixelFormats.h"
#include "support/Scans.h"
#include "support/ScarceMemory.h"
#include "support/ShortBuffer.h"

#include <algorithm>
#include <bit>
#include <gtest/gtest.h>
#include <random>
#include <thread>

using namespace bilevel;

namespace
{
using Bytes = std::vector<std::uint8_t>;

// The scan mode and the bytes of a pixel have to agree: MakeRecord takes the format from the mode
// and the channels from the byte count.
struct Layout {
    const char *szName = "gray";
    int nScanMode = GRAYIMAGE, nPixelBytes = 1;
    int nSpare = 0; // bytes after each row
};

NIDATA MakeRecord(int nWidth, int nHeight, int nResolution, const Layout &layout = {})
{
    // The drawn page is dropped at once; only the record that it set up for this size and format
    // is kept.
    NIDATA ni = DrawnPage(nWidth, nHeight, FormatOfMode(layout.nScanMode), 0, nResolution).ni;
    // Pixels of four bytes still have three channels, as one byte is unused. A record with 4
    // channels is refused.
    ni.InImage.Channels = std::uint8_t(std::min(layout.nPixelBytes, 3));
    // Lengthens the line without touching the width, so the rows end in bytes that belong to no
    // pixel.
    ni.InImage.BytesPerLine += std::uint32_t(layout.nSpare);
    ni.InImage.BackgroundColor = 255;
    ni.OutImage.OutMode = BWIMAGE;
    ni.OutImage.BW.Mode = BWMODE_DYNAMIC;
    ni.OutImage.BW.Sensitivity = 20;
    return ni;
}

// Paper with letters on black backing, a little noisy. What is no pixel is random.
Bytes DrawPage(const NIDATA &ni, int nPaper)
{
    // The same seed for each page, so equal records give equal pages.
    std::mt19937 random(7);
    const int nWidth = int(ni.InImage.Pixel), nHeight = int(ni.InImage.Line), nPixelBytes = ni.InImage.BitsPerPixel / 8;
    Bytes page(std::size_t(ni.InImage.BytesPerLine) * ni.InImage.Line);
    // Random bytes go everywhere first. Those after a row and the unused one of a four-byte pixel
    // keep them, so code that mistook them for pixels would be likely to give itself away.
    for (std::uint8_t &by : page)
        by = std::uint8_t(random());
    for (int y = 0; y < nHeight; ++y)
        for (int x = 0; x < nWidth; ++x) {
            // A margin of a tenth on each side is backing. At a width of 203 that leaves columns
            // 21 to 182 as paper.
            const bool bPaper = std::min(x, nWidth - x) > nWidth / 10 && std::min(y, nHeight - y) > nHeight / 10;
            // Letters are blocks 4 wide and 11 high, repeated every 13 columns and 17 rows.
            const bool bInk = x % 13 < 4 && y % 17 < 11;
            // The noise adds 0 to 5, so backing lies at 20 to 25, ink at 50 to 55 and the lighter
            // paper at 225 to 230, within a byte.
            const int nLevel = (!bPaper ? 20 : bInk ? 50 : nPaper) + int(random() % 6);
            std::uint8_t *pPixel = &page[std::size_t(y) * ni.InImage.BytesPerLine + std::size_t(x * nPixelBytes)];
            // The comparison counts as 1 when the unused byte comes first and so steps over it.
            // The colour bytes all get the same level, which makes colour pages gray to the eye.
            std::fill_n(pPixel + (ni.InImage.ScanMode == COLORIMAGE_XRGB), std::min(nPixelBytes, 3),
                        std::uint8_t(nLevel));
        }
    return page;
}

// Works out the expected bits step by step. The record comes by value because GetMean gets a
// pointer to it, and the caller's own has to stay as it was for the call under test.
Bytes PlainResult(const Bytes &page, NIDATA ni)
{
    ThresholdContext context;
    context.nSensitivity = ni.OutImage.BW.Sensitivity;
    context.nSensitivityHalf = context.nSensitivity / 2;
    const int nWidth = int(ni.InImage.Pixel), nHeight = int(ni.InImage.Line);
    std::uint8_t byMean = 0, byConvert = 0;
    EXPECT_EQ(GetMean(context, page.data(), nWidth, nHeight, &byMean, &byConvert, &ni), 0);
    PlainThreshold plain(page.data(), ni);
    plain.Reduce(byMean, false);
    plain.MarkEdges(context.nSensitivity);
    // The level lies halfway between the black point and the mean, or at the mean if the black
    // point is not below it, but never above 128. A mean of 200 with a black point of 40 gives
    // 120; 230 with 60 would give 145 and is held at 128.
    plain.Threshold(std::min(plain.nBlackPoint < byMean ? (byMean + plain.nBlackPoint) / 2 : byMean, 128),
                    plain.nEdgeParam);
    // A page of 203 by 190 gives 25 bytes a line, 4750 in all. The view below is 200 pixels wide,
    // which leaves columns 200 to 202 out.
    Bytes packed(std::size_t(nWidth / 8 * nHeight));
    Gray2BW(PackedView(plain.result.data(), nWidth, nHeight),
            PackedView(packed.data(), 8 * (nWidth / 8), nHeight, Format::BW), 127, 0);
    return packed;
}

// Splits the Outcome into an answer and a status, so a test can check either one inside an
// assertion.
std::int32_t Threshold(std::uint8_t *pDst, const std::uint8_t *pSrc, NIDATA *pNi, std::int32_t *pStatus)
{
    const Outcome outcome = DoScanEye(pDst, pSrc, *pNi);
    *pStatus = outcome.lStatus;
    return outcome.lResult;
}
} // namespace

TEST(lThreshold, EqualsThePlainVersion)
{
    constexpr Layout LAYOUTS[] = {{},
                                  {"gray, spare bytes", GRAYIMAGE, 1, 3},
                                  {"colour", COLORIMAGE, 3, 0},
                                  {"colour, spare bytes", COLORIMAGE, 3, 2},
                                  {"last byte unused", COLORIMAGE_RGBX, 4, 0},
                                  {"first byte unused", COLORIMAGE_XRGB, 4, 0}};
    // The resolutions 249 and 250, 499 and 500, 899 and 900 are neighbours, so a limit that is off
    // by one in either version would show.
    for (const Layout &layout : LAYOUTS)
        for (const int nResolution : {0, 249, 250, 499, 500, 899, 900, 65535})
            for (const int nPaper : {225, 130}) { // the darker one is brightened
                SCOPED_TRACE(testing::Message() << layout.szName << ", " << nResolution << " dpi, paper " << nPaper);
                NIDATA ni = MakeRecord(203, 190, nResolution, layout);
                Bytes page = DrawPage(ni, nPaper);
                // Must be worked out before the call in place, which destroys the page.
                const Bytes expected = PlainResult(page, ni);
                Bytes packed(expected.size());
                std::int32_t lStatus;
                // The call writes to its record, so the first run gets a copy and the second
                // starts from the same values.
                NIDATA copy = ni;
                ASSERT_EQ(Threshold(packed.data(), page.data(), &copy, &lStatus), 0);
                ASSERT_EQ(packed, expected);
                // Source and result share their memory here. The result is the shorter one, so the
                // page is cut to its length before the comparison.
                ASSERT_EQ(Threshold(page.data(), page.data(), &ni, &lStatus), 0); // in place
                page.resize(packed.size());
                ASSERT_EQ(page, expected);
            }
}

TEST(lThreshold, WritesTheRecord)
{
    // With no line length given, 1001 pixels become 1001 / 8 = 125 bytes and a width of 1000. A
    // given length of 130 is kept and makes the width 1040, more than was scanned. For gray output
    // the width stays 1001. A sensitivity of 0 turns into 20.
    constexpr struct {
        int nOutMode, nSensitivity, nBytesPerLine;
        int nSensitivityAfter, nBytesPerLineAfter;
        std::uint32_t unWidth;
    } CASES[] = {{BWIMAGE, 0, 0, 20, 125, 1000}, {BWIMAGE, 35, 130, 35, 130, 1040}, {GRAYIMAGE, 0, 0, 20, 125, 1001}};
    IdentifyProductSetting(nullptr, nullptr, nullptr); // as the start of the library does
    for (const auto &c : CASES) {
        NIDATA ni = MakeRecord(1001, 40, 200);
        ni.OutImage.OutMode = std::uint16_t(c.nOutMode);
        ni.OutImage.BW.Sensitivity = std::uint8_t(c.nSensitivity);
        ni.OutImage.BW.BytesPerLine = std::uint16_t(c.nBytesPerLine);
        // Sized for the longest line of the cases, 130 bytes. The pattern shows whether the call
        // wrote anything.
        const Bytes page = DrawPage(ni, 225), untouched(130 * 40, 0x5A);
        Bytes packed = untouched;
        std::int32_t lStatus;
        EXPECT_EQ(Threshold(packed.data(), page.data(), &ni, &lStatus), 0);
        EXPECT_EQ(lStatus, 0);
        // The record is packed: + takes a field's value, which may not lie where its type would.
        EXPECT_EQ(ni.OutImage.BW.Sensitivity, c.nSensitivityAfter);
        EXPECT_EQ(+ni.OutImage.BW.BytesPerLine, c.nBytesPerLineAfter);
        EXPECT_EQ(+ni.OutImage.ImageWidth, c.unWidth);
        EXPECT_EQ(+ni.OutImage.ImageHeight, 40u);
        // With an output mode other than BWIMAGE the record is filled in, but the buffer has to
        // stay as it was.
        EXPECT_EQ(packed == untouched, c.nOutMode != BWIMAGE);
    }
}

TEST(lThreshold, TakesPagesOfAnySize)
{
    // Sizes 1 to 9 come one by one, then in steps of 12 up to 69. Below 8 pixels the result has no
    // bytes at all, and the call still has to answer 0.
    for (const int nResolution : {0, 300, 65535})
        for (int nWidth = 1; nWidth < 70; nWidth += nWidth < 9 ? 1 : 12)
            for (int nHeight = 1; nHeight < 70; nHeight += nHeight < 9 ? 1 : 12) {
                NIDATA ni = MakeRecord(nWidth, nHeight, nResolution);
                const Bytes page = DrawPage(ni, 225);
                Bytes packed(std::size_t(nWidth / 8 * nHeight));
                std::int32_t lStatus;
                ASSERT_EQ(Threshold(packed.data(), page.data(), &ni, &lStatus), 0) << nWidth << " by " << nHeight;
                ASSERT_EQ(lStatus, 0);
            }
}

TEST(lThreshold, RefusesPixelsItDoesNotKnow)
{
    // Each round breaks one field of a valid gray record: 4 channels, or 16 bits a pixel.
    for (const bool bChannels : {true, false}) {
        NIDATA ni = MakeRecord(40, 40, 200);
        (bChannels ? ni.InImage.Channels : ni.InImage.BitsPerPixel) = bChannels ? 4 : 16;
        // Two bytes for each of the 40 by 40 pixels, enough for the wider format if it were read.
        // The result would take 5 bytes a line.
        const Bytes page(80 * 40, 200), untouched(5 * 40, 0x5A);
        Bytes packed = untouched;
        std::int32_t lStatus;
        EXPECT_EQ(Threshold(packed.data(), page.data(), &ni, &lStatus), ERR_NOTSUPPORT);
        EXPECT_EQ(lStatus, SS_BITSUNSUPPORTED);
        EXPECT_EQ(packed, untouched);
    }
}

TEST(lThreshold, GivesUpWithoutMemory)
{
    int nBlocks = 0;
    // Grants one block more each round until the call succeeds. Each failure on the way has to
    // report low memory in both answers and leave no block behind.
    for (std::int32_t lResult = ERR_LOWMEMORY; lResult != 0; ++nBlocks) {
        NIDATA ni = MakeRecord(203, 190, 300, {"colour", COLORIMAGE, 3, 0});
        const Bytes page = DrawPage(ni, 225);
        Bytes packed(25 * 190);
        std::int32_t lStatus;
        // Comes after the page and the buffers, so only what the call itself asks for is limited.
        const ScarceMemory memory(nBlocks);
        lResult = Threshold(packed.data(), page.data(), &ni, &lStatus);
        ASSERT_TRUE(lResult == 0 || (lResult == ERR_LOWMEMORY && lStatus == SS_LOWMEMORY)) << nBlocks << " blocks";
        ASSERT_EQ(ScarceMemory::Live(), 0);
    }
    // The counter goes up once more after the successful round, so a value above 4 means that at
    // least four rounds failed first.
    EXPECT_GT(nBlocks, 4);
}

TEST(lThreshold, AShortResultBufferIsAFailedConversion)
{
    const ShortBuffer buffer;
    // 64 rows make 4096 bytes and still fit; the 65th takes them to 4160. The answer stays 0 in
    // both cases, and only the status tells of the failure.
    for (const int nHeight : {64, 65}) { // 64 bytes each
        NIDATA ni = MakeRecord(512, nHeight, 200);
        const Bytes page = DrawPage(ni, 225);
        std::int32_t lStatus;
        EXPECT_EQ(Threshold(buffer.get(), page.data(), &ni, &lStatus), 0);
        EXPECT_EQ(lStatus, nHeight == 64 ? 0 : SS_CONVERSIONFAILED);
    }
}

TEST(lThreshold, FrontAndRearAtOnce)
{
    // Each side has its own record and buffers, and the two differ in resolution, sensitivity and
    // paper. State shared between the calls would let one side spoil the other's result.
    struct Side {
        NIDATA ni;
        Bytes page, expected, packed;
    } sides[2];
    // Kept to be put back at the end, so later tests run with the team size they had.
    const int nTeam = TeamSize();
    SetTeamSize(2);
    for (int i = 0; i < 2; ++i) {
        Side &side = sides[i];
        side.ni = MakeRecord(400, 300, i ? 200 : 300);
        side.ni.OutImage.BW.Sensitivity = i ? 60 : 10;
        side.page = DrawPage(side.ni, i ? 225 : 140);
        side.expected = PlainResult(side.page, side.ni);
        side.packed.resize(side.expected.size());
    }
    const auto run = [](Side &side) {
        // A wrong result ends the loop and stays in packed, where the check after the join finds
        // it. No assertion runs inside the threads.
        for (int i = 0; i < 20; ++i) {
            NIDATA ni = side.ni;
            std::int32_t lStatus;
            Threshold(side.packed.data(), side.page.data(), &ni, &lStatus);
            if (side.packed != side.expected)
                break;
        }
    };
    // A thread copies its arguments; std::ref makes it work on sides[1] itself. The join below has
    // to come before the results are read.
    std::thread rear(run, std::ref(sides[1]));
    run(sides[0]);
    rear.join();
    SetTeamSize(nTeam);
    for (const Side &side : sides)
        EXPECT_EQ(side.packed, side.expected);
}

TEST(lThreshold, HandsTheMethodOfRegionsItsPages)
{
    NIDATA ni = MakeRecord(203, 190, 200);
    ni.OutImage.BW.Mode = BWMODE_DYNAMIC2;
    const Bytes page = DrawPage(ni, 225);
    Bytes packed(25 * 190), expected(packed);
    // Both calls start from the same record, as either may write to it.
    NIDATA copy = ni;
    std::int32_t lStatus = 0;
    // In this mode the ordinary entry has to give the same answer and the same bits as DoScanEye2
    // called directly.
    EXPECT_EQ(DoScanEye2(expected.data(), page.data(), copy).lResult,
              Threshold(packed.data(), page.data(), &ni, &lStatus));
    EXPECT_EQ(packed, expected);
}

// The paper comes out white with black print on it, whatever the scanner did to it.
TEST(lThreshold, ReadsWholePages)
{
    constexpr struct {
        const char *szFile;
        // In pixels, from which the loop below takes whole bytes: a left edge of 300 becomes byte
        // 37, so column 296.
        PaperRect rect;       // inside the paper
        double dLeast, dMost; // of it is print
    } SCANS[] = {
        {"letter-gray", {300, 500, 1600, 1400}, 0.05, 0.08}, {"blank-gray", {100, 100, 1200, 1680}, 0, 0.001},
        {"torn-gray", {150, 200, 900, 1200}, 0.07, 0.12},    {"white-backing-gray", {150, 150, 1600, 1000}, 0.08, 0.12},
        {"form-colour", {100, 100, 1600, 1150}, 0.07, 0.11},
    };
    for (const auto &c : SCANS) {
        SCOPED_TRACE(c.szFile);
        const DrawnPage drawn = ScanNamed(c.szFile);
        const ConstPage scan = drawn.View();
        // The scan's format serves as its scan mode, which MakeRecord turns back into a format. No
        // spare bytes are given, so the scan's rows have to be without padding.
        const Layout layout{c.szFile, int(scan.format), scan.PixelBytes(), 0};
        NIDATA ni = MakeRecord(scan.nWidth, scan.nHeight, 200, layout);
        const int nBytes = scan.nWidth / 8;
        Bytes packed(std::size_t(nBytes) * scan.nHeight);
        std::int32_t lStatus;
        ASSERT_EQ(Threshold(packed.data(), scan.pPixels, &ni, &lStatus), 0);
        int nWhite = 0, nAll = 0;
        for (int y = c.rect.top; y < c.rect.bottom; ++y)
            for (int x = c.rect.left / 8; x < c.rect.right / 8; ++x, nAll += 8)
                nWhite += std::popcount(packed[std::size_t(y * nBytes + x)]);
        const double dPrint = 1 - double(nWhite) / nAll;
        EXPECT_GE(dPrint, c.dLeast);
        EXPECT_LE(dPrint, c.dMost);
    }
}
