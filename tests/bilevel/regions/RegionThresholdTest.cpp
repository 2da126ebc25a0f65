/*
 * Draws noisy pages, thresholds them with DoScanEye2 and compares the bits with those of the plain
 * implementation in namespace reference. Draw makes the pixels and MakeRecord the record,
 * Threshold unpacks the library's bits to one byte a pixel, and ReferenceOf gives the same form,
 * so that the two compare directly. Further tests check drawn patterns, real scans, output in
 * place, page sizes, refused formats and shortage of memory. The team size outlives a test, so the
 * fixture puts it back.
 */
#include "bilevel/regions/RegionThreshold.h"

#include "base/Threads.h"
#include "bilevel/regions/PlainRegionThreshold.h"
#include "support/Scans.h"
#include "support/ScarceMemory.h"

#include <cmath>
#include <cstring>
#include <functional>
#include <gtest/gtest.h>
#include <random>

using namespace bilevel;

namespace
{
using Bytes = std::vector<std::uint8_t>;

// Paper with lines of letters and a picture on a backing, all a little noisy.
struct Sheet {
    int nWidth = 260, nHeight = 200;
    int nResolution = 300;
    int nBacking = 20, nPaper = 220, nInk = 40;
    int nNoise = 4;
    int nSpecks = 0; // of 1000 pixels
    int nPixelBytes = 1;
    int nSpareBytes = 0; // after each row
};

NIDATA MakeRecord(const Sheet &page)
{
    const Format format = page.nPixelBytes == 1 ? Format::GRAY : page.nPixelBytes == 3 ? Format::RGB : Format::XRGB;
    NIDATA ni = DrawnPage(page.nWidth, page.nHeight, format, 0, page.nResolution).ni;
    // Draw appends as many bytes to each row; the two have to agree or the rows would drift apart.
    ni.InImage.BytesPerLine += std::uint32_t(page.nSpareBytes);
    ni.InImage.BackgroundColor = 255;
    ni.OutImage.OutMode = BWIMAGE;
    ni.OutImage.BW.Mode = BWMODE_DYNAMIC2;
    ni.OutImage.BW.Sensitivity = 20;
    return ni;
}

DrawnPage Draw(const Sheet &page, std::mt19937 &random)
{
    DrawnPage result;
    result.ni = MakeRecord(page);
    // The bound is inclusive. Plain remainders give the same page for a seed everywhere, which the
    // standard distributions do not promise.
    const auto upTo = [&](int n) { return int(random() % unsigned(n + 1)); };
    const int nEdge = page.nWidth / 12 + upTo(5);
    for (int y = 0; y < page.nHeight; ++y) {
        // The page leans: every 60 rows the paper's edges move a pixel to the right. A line of
        // text takes 24 rows, of which letters use rows 9 to 19.
        const int nSkew = y / 60, nLine = (y + nSkew) % 24;
        for (int x = 0; x < page.nWidth; ++x) {
            const bool bPaper =
                std::min(x - nSkew, page.nWidth - 1 - x + nSkew) >= nEdge && std::min(y, page.nHeight - 1 - y) >= nEdge;
            const int nLetter = (x * 7 + y / 24 * 13) % 31;
            int nLevel = bPaper ? page.nPaper - 20 * x / page.nWidth : page.nBacking;
            // Ink gets 20 levels lighter with each 50 columns and starts again after 200: with
            // nInk 40, column 120 has 40 + 2 * 20 = 80.
            if (bPaper && nLine > 8 && nLine < 20 && nLetter < 12 && (nLetter % 5 < 2 || nLine % 6 < 2))
                nLevel = page.nInk + x / 50 % 4 * 20;
            if (bPaper && y > page.nHeight * 2 / 3 && x > page.nWidth / 2 && x < page.nWidth * 3 / 4)
                nLevel = 128 + int(90 * std::sin(x * 0.05) * std::cos(y * 0.07));
            if (upTo(999) < page.nSpecks)
                nLevel = upTo(255);
            nLevel += upTo(2 * page.nNoise) - page.nNoise;
            // In every third line of text the later bytes of a pixel are darker by 20 each, on the
            // paper too, so 200 becomes 200, 180, 160. Specks and noise can leave the range of a
            // byte, hence the clamp.
            for (int i = 0; i < page.nPixelBytes; ++i) // print of some lines is coloured
                result.pixels.push_back(std::uint8_t(std::clamp(nLevel - (y / 24 % 3 == 0) * i * 20, 0, 255)));
        }
        result.pixels.insert(result.pixels.end(), std::size_t(page.nSpareBytes), 77);
    }
    return result;
}

// The library's page, one byte a pixel, and the record it left.
Bytes Threshold(const DrawnPage &page, NIDATA *pNi)
{
    *pNi = page.ni;
    const std::size_t nRowBytes = (page.ni.InImage.Pixel + 7) / 8;
    pNi->OutImage.BW.BytesPerLine = std::uint16_t(nRowBytes);
    Bytes packed(nRowBytes * page.ni.InImage.Line), result;
    EXPECT_EQ(DoScanEye2(packed.data(), page.pixels.data(), *pNi), SUCCESS);
    for (std::size_t y = 0; y < page.ni.InImage.Line; ++y)
        for (std::size_t x = 0; x < page.ni.InImage.Pixel; ++x)
            result.push_back(packed[y * nRowBytes + x / 8] >> (7 - x % 8) & 1);
    return result;
}

// The caller gives reduction and margin, while the library has to find them from the resolution; a
// wrong choice there shows as different bits. pnPaths counts which way the reference went and
// needs an entry for every path.
Bytes ReferenceOf(const DrawnPage &page, int nReduction, int nMargin, int *pnPaths)
{
    const reference::Result result = reference::Threshold(page.pixels.data(), page.ni, nReduction, nMargin);
    ++pnPaths[result.path];
    Bytes pixels;
    for (std::size_t y = 0; y < page.ni.InImage.Line; ++y)
        for (std::size_t x = 0; x < page.ni.InImage.Pixel; ++x)
            pixels.push_back(result.gray[y * page.ni.InImage.Pixel + x] >= result.byThreshold);
    return pixels;
}

// Two neighbouring entries hold the first and last resolution of a band that shares reduction and
// margin, so a limit that is off by one is noticed: 249 still goes with 2 and 6, 250 with 3 and 8.
constexpr struct {
    int nResolution, nReduction, nMargin;
} RESOLUTIONS[] = {{0, 1, 4},   {199, 1, 4}, {200, 2, 6},  {249, 2, 6},  {250, 3, 8},  {349, 3, 8},
                   {350, 3, 9}, {449, 3, 9}, {450, 4, 10}, {749, 4, 10}, {750, 6, 10}, {65535, 6, 10}};

class RegionThreshold : public testing::Test
{
  protected:
    ~RegionThreshold() override { SetTeamSize(nTeam); }
    const int nTeam = TeamSize();
};
} // namespace

TEST_F(RegionThreshold, GivesTheBitsOfTheReference)
{
    std::mt19937 random(1);
    const auto upTo = [&](int n) { return int(random() % unsigned(n + 1)); };
    int paths[5]{};
    // Each resolution comes up 8 times. As 12 and 5 have no common factor, 60 rounds already join
    // every resolution with every team size.
    for (int i = 0; i < 96; ++i) {
        const auto &resolution = RESOLUTIONS[std::size_t(i) % std::size(RESOLUTIONS)];
        // The members are set in this order, and so are the draws from random; a new or moved draw
        // changes all later pages. About six in ten pages have a dark backing, three a light one,
        // and one any level.
        const Sheet drawn{.nWidth = 20 + upTo(240),
                          .nHeight = 20 + upTo(180),
                          .nResolution = resolution.nResolution,
                          .nBacking = upTo(9) == 0 ? upTo(255)
                                      : upTo(2)    ? 15 + upTo(30)
                                                   : 235 + upTo(20),
                          .nPaper = upTo(3) ? 200 + upTo(55) : 60 + upTo(190),
                          .nInk = upTo(120),
                          .nNoise = upTo(6),
                          .nSpecks = upTo(4) ? 0 : upTo(300),
                          .nPixelBytes = upTo(2) ? 1 : 3 + upTo(1),
                          .nSpareBytes = upTo(2) ? 0 : upTo(9)};
        DrawnPage page = Draw(drawn, random);
        page.ni.OutImage.BW.Sensitivity = std::uint8_t(upTo(2) ? 20 : upTo(1) ? 47 : 1 + upTo(254)); // 47: no factor
        page.ni.OutImage.BW.ColorFilter = std::uint8_t(upTo(1) ? 0 : upTo(4));
        page.ni.InImage.BackgroundColor = std::uint8_t(upTo(1) ? 255 : upTo(255));
        SetTeamSize(1 + i % 5);
        NIDATA ni;
        SCOPED_TRACE(i);
        EXPECT_TRUE(Threshold(page, &ni) == ReferenceOf(page, resolution.nReduction, resolution.nMargin, paths));
    }
    // Without this the comparison could pass though the random pages never took one of these
    // paths.
    for (const reference::Path path : {reference::SHARP, reference::REGIONS, reference::FLAT_AREAS})
        EXPECT_GT(paths[path], 0);
}

// Pages of few levels: they were black and white before, or were drawn by a program.
TEST_F(RegionThreshold, KeepsPrintBetweenPureLevels)
{
    const DrawnPage drawn = DrawnPage(600, 400).Print(60, 60, 480, 200, 0).Fill(60, 300, 300, 60, 0);
    // Left of and above the page is paper, as the patterns below read there: in the top row the
    // deskewed one goes to row -20 at column 599.
    const auto at = [&](int x, int y) { return std::min(x, y) < 0 ? 255 : drawn.At(x, y).Level(); };
    // Pixels between nPrint and nPaper may turn out either way. The blur gives levels 0, 63, 127,
    // 191 and 255, so with 60 and 220 only pure pixels count. Where the paper is a shade of 100,
    // nPaper drops to 90 so that the shade still has to become white.
    const struct {
        const char *szName;
        std::function<int(int x, int y)> level;
        int nPrint = 60, nPaper = 220; // print is darker, paper is lighter
    } PAGES[] = {
        {"black and white", at},
        {"halftone", [&](int x, int y) { return y < 160 && x % 4 + y % 4 == 0 ? 0 : at(x, y); }},
        {"deskewed",
         [&](int x, int y) { return (at(x, y - x / 30) * (30 - x % 30) + at(x, y - x / 30 - 1) * (x % 30)) / 30; }},
        {"blurred", [&](int x, int y) { return (2 * at(x, y) + at(x - 1, y) + at(x, y - 1)) / 4; }},
        {"gray print", [&](int x, int y) { return y < 160 ? std::max(at(x, y), 130) : at(x, y); }, 150},
        {"dark shade", [&](int x, int y) { return at(x, y) ? y < 160 ? 100 : 255 : x % 3 == 0; }, 60, 90},
    };
    for (const auto &c : PAGES) {
        SCOPED_TRACE(c.szName);
        DrawnPage page = drawn;
        page.ni = MakeRecord({.nWidth = 600, .nHeight = 400});
        for (int y = 0; y < 400; ++y)
            for (int x = 0; x < 600; ++x)
                page.Set(x, y, c.level(x, y));
        NIDATA ni;
        const Bytes result = Threshold(page, &ni);
        int nLost = 0, nDirty = 0;
        for (std::size_t i = 0; i < result.size(); ++i) {
            nLost += page.pixels[i] < c.nPrint && result[i];
            nDirty += page.pixels[i] > c.nPaper && !result[i];
        }
        EXPECT_LT(nLost, 200); // corners of letters, out of 28000 pixels
        EXPECT_EQ(nDirty, 0);
    }
}

TEST_F(RegionThreshold, JoinsTheTilesOfWidePages)
{
    std::mt19937 random(2);
    int paths[5]{};
    for (const auto &[nWidth, nResolution] : {std::pair(4200, 100), std::pair(8300, 300)}) {
        const DrawnPage page = Draw({.nWidth = nWidth, .nHeight = 60, .nResolution = nResolution}, random);
        NIDATA ni;
        EXPECT_TRUE(Threshold(page, &ni) == ReferenceOf(page, nResolution / 100, nResolution == 100 ? 4 : 8, paths));
    }
}

TEST_F(RegionThreshold, WorksInPlaceAndKeepsTheRecord)
{
    std::mt19937 random(3);
    DrawnPage page = Draw({.nWidth = 203}, random);
    page.ni.OutImage.BW.BytesPerLine = 27; // the page fills 25 and ends in the next
    NIDATA ni = page.ni;
    // A filler with some bits clear, so that padding which is not written fails the checks for
    // white at the end.
    Bytes apart(27 * 200, 0xA5);
    ASSERT_EQ(DoScanEye2(apart.data(), page.pixels.data(), ni), SUCCESS);
    EXPECT_EQ(+ni.OutImage.ImageWidth, 27u * 8);
    EXPECT_EQ(+ni.OutImage.ImageHeight, 200u);
    EXPECT_TRUE(std::memcmp(&ni.InImage, &page.ni.InImage, sizeof ni.InImage) == 0);

    // Source and result now share a buffer, and the record is the one the first call filled in. A
    // packed row takes 27 bytes and a gray one 203, so the result overwrites pixels from the top
    // of the page.
    ASSERT_EQ(DoScanEye2(page.pixels.data(), page.pixels.data(), ni), SUCCESS);
    EXPECT_TRUE(std::equal(apart.begin(), apart.end(), page.pixels.begin()));
    for (std::size_t y = 0; y < 200; ++y) {
        ASSERT_EQ(apart[y * 27 + 25] & 0x1F, 0x1F) << y;
        ASSERT_EQ(apart[y * 27 + 26], 0xFF) << y;
    }
}

TEST_F(RegionThreshold, TakesPagesOfAnySize)
{
    for (const auto &resolution : RESOLUTIONS) {
        const int nLeast = 2 * resolution.nMargin;
        for (const auto &[nWidth, nHeight] : {std::pair(1, 1), std::pair(nLeast - 1, 40), std::pair(40, nLeast - 1),
                                              std::pair(nLeast, nLeast), std::pair(33, nLeast + 1)}) {
            const int nPixelBytes = nHeight % 2 == 0 ? 1 : nWidth % 2 == 0 ? 3 : 4;
            std::mt19937 random(4);
            DrawnPage page = Draw({.nWidth = nWidth,
                                   .nHeight = nHeight,
                                   .nResolution = resolution.nResolution,
                                   .nSpecks = 500,
                                   .nPixelBytes = nPixelBytes},
                                  random);
            // MakeRecord sets no length of rows, and the library then takes whole bytes only: 33
            // pixels give 4 bytes and the last pixel is dropped.
            Bytes packed(std::size_t(nWidth / 8 * nHeight));
            const bool bTooSmall = std::min(nWidth, nHeight) < nLeast;
            EXPECT_EQ(DoScanEye2(packed.data(), page.pixels.data(), page.ni),
                      (bTooSmall ? Outcome{ERR_ENGINE, SS_ILLEGALDATA} : SUCCESS));
            EXPECT_EQ(+page.ni.OutImage.BW.BytesPerLine, bTooSmall ? 0 : nWidth / 8);
        }
    }
}

// What stands between the rows of a blank page is no print.
TEST_F(RegionThreshold, PacksBlankPages)
{
    for (int nPixelBytes : {1, 3}) {
        std::mt19937 random(8);
        // Letters start at row 9, and the rows of the picture are all backing at this height, so
        // the page holds nothing but backing and paper.
        const DrawnPage page = Draw({.nWidth = 43, .nHeight = 9, .nPixelBytes = nPixelBytes, .nSpareBytes = 5}, random);
        // DoScanEye2 refuses so low a page at 300 dpi, where it needs 16 rows, so PackBlankPage is
        // called directly.
        PageStudy steps{43, 9, 3, 8};
        steps.byBacking = 20;
        Bytes packed(7 * 9);
        NIDATA ni = page.ni;
        ni.OutImage.BW.BytesPerLine = 7;
        PackBlankPage(steps, packed.data(), page.pixels.data(), ni);
        // Columns 43 to 47 fill up the last byte. They must be white, though the spare bytes that
        // follow the row in memory are 77, which would count as black.
        for (std::size_t y = 0; y < 9; ++y)
            for (std::size_t x = 0; x < 48; ++x)
                EXPECT_EQ(packed[y * 7 + x / 8] >> (7 - x % 8) & 1,
                          x >= 43 || page.pixels[y * ni.InImage.BytesPerLine + x * std::size_t(nPixelBytes)] >= 128);
    }
}

TEST_F(RegionThreshold, LeavesTheResultAloneWithoutBlackAndWhiteOutput)
{
    std::mt19937 random(5);
    DrawnPage page = Draw({.nWidth = 203}, random);
    page.ni.OutImage.OutMode = GRAYIMAGE;
    EXPECT_EQ(DoScanEye2(nullptr, page.pixels.data(), page.ni), SUCCESS);
    EXPECT_EQ(+page.ni.OutImage.ImageWidth, 203u);
}

TEST_F(RegionThreshold, RefusesOtherPixels)
{
    Bytes pixels(100 * 100 * 2);
    NIDATA ni = MakeRecord({.nWidth = 100, .nHeight = 100});
    ni.InImage.BitsPerPixel = 16;
    EXPECT_EQ(DoScanEye2(pixels.data(), pixels.data(), ni), Outcome{ERR_NOTSUPPORT});
}

TEST_F(RegionThreshold, ReportsThatMemoryIsShort)
{
    std::mt19937 random(6);
    const DrawnPage page = Draw({.nPixelBytes = 3}, random);
    Bytes packed(32 * 200);
    std::int32_t lResult = ERR_LOWMEMORY;
    int nBlocks = 0;
    // Each round allows one block more, so that the allocations fail one after the other until the
    // call succeeds. The limit of 100 ends the loop if it never does.
    for (; lResult == ERR_LOWMEMORY && nBlocks < 100; ++nBlocks) {
        const ScarceMemory scarce(nBlocks);
        NIDATA ni = page.ni;
        const Outcome outcome = DoScanEye2(packed.data(), page.pixels.data(), ni);
        lResult = outcome.lResult;
        EXPECT_EQ(outcome, lResult == 0 ? SUCCESS : NO_MEMORY);
        // No block may be left behind, whether the call failed or not.
        EXPECT_EQ(ScarceMemory::Live(), 0);
    }
    EXPECT_EQ(lResult, 0);
    // The count is raised once more after the successful round, so more than 7 means that at least
    // 7 blocks were needed.
    EXPECT_GT(nBlocks, 7);
}

TEST_F(RegionThreshold, KeepsThePrintOfScans)
{
    // Shares of black pixels on the paper, away from its edges.
    constexpr struct {
        const char *szFile;
        int nLeft, nTop, nRight, nBottom;
        double dLeast, dMost;
    } SCANS[] = {{"letter-gray", 400, 400, 1600, 1300, 0.05, 0.08},
                 {"letter-gray", 300, 1900, 1600, 2250, 0, 0.0001}, // nothing is printed there
                 {"blank-gray", 150, 150, 1150, 1600, 0, 0.0001},
                 {"white-backing-gray", 270, 380, 1500, 1000, 0.08, 0.13}};
    for (const auto &c : SCANS) {
        SCOPED_TRACE(c.szFile);
        DrawnPage page = ScanNamed(c.szFile);
        page.ni = MakeRecord({.nWidth = page.Width(), .nHeight = page.Height(), .nResolution = 200});
        NIDATA ni;
        const Bytes pixels = Threshold(page, &ni);
        int nBlack = 0;
        for (int y = c.nTop; y < c.nBottom; ++y)
            for (int x = c.nLeft; x < c.nRight; ++x)
                nBlack += !pixels[std::size_t(y) * std::size_t(page.Width()) + std::size_t(x)];
        // The unprinted part of the letter has 1300 * 350 = 455000 pixels, so a share of 0.0001
        // allows 45 black ones.
        const double dShare = double(nBlack) / ((c.nRight - c.nLeft) * (c.nBottom - c.nTop));
        EXPECT_GE(dShare, c.dLeast);
        EXPECT_LE(dShare, c.dMost);
    }
}
