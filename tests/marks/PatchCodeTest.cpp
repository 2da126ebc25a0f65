#include "marks/patch/Runs.h"
#include "marks/patch/Types.h"
#include "support/Pages.h"
#include "support/ShortBuffer.h"

#include <gtest/gtest.h>
#include <zlib.h>

namespace
{
DrawnPage Sheet(std::int32_t lType, int nWidth, int nHeight, int nDpi = 200, Format format = Format::GRAY)
{
    NIDATA ni = DrawnPage(1, 1, format, 255, nDpi).ni;
    ni.InImage.Pixel = nWidth;
    ni.InImage.Line = nHeight;
    Result result;
    EXPECT_EQ(Call(PatchCode, nullptr, &result.pDes, &ni, &lType), SUCCESS);
    return DrawnPage(result.View(ni, format), nDpi);
}

Outcome Read(DrawnPage page)
{
    return Call(PatchCode, page.data(), nullptr, &page.ni);
}

// Where black begins and ends along a line.
std::vector<int> Edges(const DrawnPage &page, int x, int y, int dx, int dy)
{
    std::vector<int> edges;
    for (; x < page.Width() && y < page.Height(); x += dx, y += dy)
        if ((page.At(x, y) == Colour(0)) == (edges.size() % 2 == 0))
            edges.push_back(dx ? x : y);
    return edges;
}

class PatchSheets : public testing::Test
{
    const StartedLibrary m_library;
};
} // namespace

TEST_F(PatchSheets, AreReadBackAsTheirTypes)
{
    constexpr Format FORMATS[] = {Format::BW, Format::GRAY, Format::RGB, Format::BW, Format::XRGB};
    for (int n = 0; const int nDpi : {75, 100, 150, 200, 240, 300})
        for (const pcr::PatchType &type : pcr::TYPES) {
            const Format format = nDpi > 200 ? Format::GRAY : FORMATS[++n % 5];
            EXPECT_EQ(Read(Sheet(type.lStatus, nDpi * 7 / 2 + n % 8, nDpi * 7 / 2 + n % 3, nDpi, format)),
                      (Outcome{0, type.lStatus}))
                << nDpi << " dpi, format " << int(format);
        }
}

// The reader passes over every edge of these bars, and begins at the top only because of the lines in the lettering.
TEST_F(PatchSheets, AreNotReadBackwardsAtOddResolutions)
{
    for (const auto &[nDpi, nSide] : {std::pair{370, 1388}, {390, 1463}})
        EXPECT_EQ(Read(Sheet(SS_KODAKPATCH1, nSide, nSide, nDpi)), (Outcome{0, SS_KODAKPATCH1})) << nDpi;
}

// At 50 dpi the notice's line ends right on the first bar.
TEST_F(PatchSheets, AreNotHiddenByTheirNotice)
{
    NIDATA ni = DrawnPage(497, 173, Format::GRAY, 255, 144).ni;
    ni.InImage.YRes = 50;
    const std::int32_t lType = SS_KODAKPATCH6;
    Result result;
    ASSERT_EQ(Call(PatchCode, nullptr, &result.pDes, &ni, &lType), SUCCESS);
    EXPECT_EQ(Call(PatchCode, result.pDes, nullptr, &ni), (Outcome{0, lType}));
}

TEST_F(PatchSheets, AreReadFromARegionOfAScanThatLiesAskew)
{
    for (const std::int32_t lType : {SS_PATCH3, SS_KODAKPATCHT})
        EXPECT_EQ(Read(ScanOf(Sheet(lType, 800, 700), {.dAngle = 3, .nMargin = 20}).AsRegion(13, 7)),
                  (Outcome{0, lType}));
}

TEST_F(PatchSheets, HaveTheirBarsAlongAllEdges)
{
    const std::vector KODAK = {136, 176, 192, 232, 248, 264, 280, 296, 704, 720, 736, 752, 768, 808, 824, 864};
    const std::vector ONE_TWO = {145, 170, 183, 208, 221, 234, 259, 272, 728, 741, 766, 779, 792, 817, 830, 855};
    for (const Format format : {Format::BW, Format::GRAY, Format::RGB, Format::RGBX})
        for (const auto &[lType, edges, nTop] : {std::tuple{SS_KODAKPATCH1, KODAK, 328}, {SS_PATCH1, ONE_TWO, 345}}) {
            const DrawnPage sheet = Sheet(lType, 1000, 1000, 200, format);
            EXPECT_EQ(Edges(sheet, 500, 0, 0, 1), edges);
            EXPECT_EQ(Edges(sheet, 0, nTop, 1, 0), edges);
            EXPECT_EQ(Edges(sheet, 0, 999 - nTop, 1, 0), edges);
            EXPECT_TRUE(Edges(sheet, 0, nTop - 1, 1, 0).empty() && Edges(sheet, 0, 1000 - nTop, 1, 0).empty());
        }
}

TEST_F(PatchSheets, StayTheSameToTheBit)
{
    constexpr struct {
        std::int32_t lType;
        Format format;
        uLong ulChecksum;
    } CASES[] = {{SS_PATCH10, Format::BW, 0xD07FCF59}, {SS_KODAKPATCHT, Format::XRGB, 0xF8736D4E}};
    for (const auto &c : CASES) {
        const DrawnPage sheet = Sheet(c.lType, 533, 540, 150, c.format);
        EXPECT_EQ(crc32(0, sheet.data(), uInt(sheet.pixels.size())), c.ulChecksum);
    }
}

TEST_F(PatchSheets, AreDrawnIntoTheCallersMemoryOrRefused)
{
    const std::int32_t lType = SS_PATCH2;
    DrawnPage page(690, 690, Format::BW, 0, 0);
    std::ranges::fill(page.pixels, 0x15);
    std::uint8_t *pOwn = page.data();
    page.ni.OutImage.OutMode = 0;
    EXPECT_EQ(Call(PatchCode, nullptr, &pOwn, &page.ni, &lType), SUCCESS);
    EXPECT_EQ(page.pixels.back(), 0xD5);
    EXPECT_EQ(page.ni.OutImage.OutMode, BWIMAGE);
    EXPECT_EQ(int(page.ni.OutImage.BW.BytesPerLine), 87);
    EXPECT_EQ(Read(page), (Outcome{0, lType}));

    EXPECT_EQ(Call(PatchCode, nullptr, nullptr, &page.ni, &lType), NO_BUFFER);
    const ShortBuffer tooShort;
    pOwn = tooShort.get();
    EXPECT_EQ(Call(PatchCode, nullptr, &pOwn, &page.ni, &lType), FAULTED);

    Result result;
    NIDATA ni = DrawnPage(689, 700, Format::GRAY, 255, 49).ni;
    EXPECT_EQ(Call(PatchCode, nullptr, &result.pDes, &ni, &lType), UNSUPPORTED_FUNCTION);
    EXPECT_EQ(result.pDes, nullptr);
    ni.InImage.XRes = ni.InImage.YRes = 200;
    EXPECT_EQ(Call(PatchCode, nullptr, &result.pDes, &ni, &lType), NOTHING_FOUND);
    EXPECT_TRUE(SamePixels(result.View(ni, Format::GRAY), DrawnPage(689, 700).View()));
    ni.InImage.BitsPerPixel = 4;
    EXPECT_EQ(Call(PatchCode, nullptr, &result.pDes, &ni, &lType), UNSUPPORTED_SCAN_MODE);
}

TEST_F(PatchSheets, AreNotSeenOnOtherPages)
{
    for (const int nDpi : {50, 99, 150}) // the last rows that are compared lie below the page
        EXPECT_EQ(Read(DrawnPage(4 * nDpi, 2 * nDpi, Format::GRAY, 255, nDpi)), SUCCESS) << nDpi;
    EXPECT_EQ(Read(DrawnPage(200, 230, Format::BW, 255, 50).AddNoise(255)), SUCCESS);
    EXPECT_EQ(Read(DrawnPage(900, 700, Format::GRAY, 240, 200).Print(50, 50, 800, 600)), SUCCESS);
    EXPECT_EQ(Read(DrawnPage(440, 300, Format::GRAY, 255, 200)), NOTHING_FOUND);
    EXPECT_EQ(Read(DrawnPage(441, 199, Format::GRAY, 255, 200)), NOTHING_FOUND);
    EXPECT_EQ(Read(DrawnPage(441, 300, Format::GRAY, 255, 49)), UNSUPPORTED_FUNCTION);
}

TEST(PatchDecoders, KeepToTheirTolerances)
{
    const struct {
        pcr::RunList runs;
        int nOneTwo, nKodak;
    } CASES[] = {
        {{-50, 25, -13, 25, -13, 13, -25, 13, -50}, 0x0C, 0},
        {{-50, 3, -10, 13, -25, 25, -13, 13, -25, 25, -10}, 0x05, 0},
        {{-9, 25, -13, 25, -13, 13, -25, 13, -50}, 0, 0},
        {{-50, 25, -13, 25, -13, 13, -25, 13, -9}, 0, 0},
        {{-50, 28, -16, 28, -16, 16, -28, 16, -50}, 0, 0},
        {{-50, 25, -13, 35, -13, 13, -25, 13, -50}, 0, 0},
        {{-50, 25, -13, 25, -13, 25, -13, 25, -50}, 0x0F, 0},
        {{-50, 40, -16, 16, -16, 16, -16, 40, -50}, 0, 0x19},
        {{-50, 16, -16, 36, -16, 13, -16, 34, -50}, 0, 0x15},
        {{-50, 16, -16, 36, -16, 13, -16, 33, -50}, 0, 0},
        {{-50, 47, -16, 46, -16, 16, -16, 16, -50}, 0, 0x1C},
        {{-50, 47, -16, 47, -16, 16, -16, 16, -50}, 0, 0},
        {{-50, 16, -18, 19, -18, 19, -18, 47, -50}, 0, 0},
    };
    for (const auto &c : CASES) {
        EXPECT_EQ(pcr::pcrCheckPatchCode(c.runs), c.nOneTwo) << &c - CASES;
        EXPECT_EQ(pcr::pcrCheckKodakPatchCode(c.runs), c.nKodak) << &c - CASES;
    }
}
