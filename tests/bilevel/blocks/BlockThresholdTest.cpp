// The steps of the first threshold method against the same written plainly, on pages that are hard in different ways.
#include "bilevel/blocks/BlockThreshold.h"

#include "bilevel/blocks/EdgeMap.h"
#include "bilevel/blocks/PlainThreshold.h"
#include "bilevel/blocks/Thumbnail.h"
#include "image/PixelFormats.h"
#include "support/Pages.h"

#include <array>
#include <cmath>
#include <gtest/gtest.h>
#include <random>

using namespace bilevel;

namespace
{
using Bytes = std::vector<std::uint8_t>;

// The pointer types are taken from the 300 dpi pair, so the functions of the other resolutions
// need the same signatures. In PlainThreshold the four resolutions give blocks of 2, 3, 4 and 8
// pixels a side, which is every size it knows.
constexpr struct {
    int nResolution;
    decltype(&Convert300dpiGamma) pfnConvert;
    decltype(&ThresholdBlock300dpi) pfnThreshold;
} CLASSES[] = {
    {200, Convert200dpiGamma, ThresholdBlock200dpi},
    {300, Convert300dpiGamma, ThresholdBlock300dpi},
    {600, Convert600dpiGamma, ThresholdBlock600dpi},
    {1200, ConvertNdpiGamma, ThresholdBlockNdpi},
};

// Letters are full of strong edges, soft shades of weak ones, noise of both.
constexpr enum { LETTERS, SHADES, NOISE } CONTENTS[] = {LETTERS, SHADES, NOISE};

// Letters put one cell of 5 by 7 pixels in four at 50 to 58 on paper of 220 to 228, shades run
// from about 20 to 168, and noise takes any level. The same seed gives the same page again.
Bytes DrawPage(int nWidth, int nHeight, int nContent, unsigned unSeed)
{
    std::mt19937 random(unSeed);
    Bytes page;
    for (int y = 0; y < nHeight; ++y)
        for (int x = 0; x < nWidth; ++x) {
            const int nNoise = int(random() % 9);
            const double dShade = 90 + 70 * std::sin(x * 0.21) * std::cos(y * 0.13);
            page.push_back(std::uint8_t(nContent == LETTERS  ? (x / 5 + y / 7) % 4 == 0 ? 50 + nNoise : 220 + nNoise
                                        : nContent == SHADES ? dShade + nNoise
                                                             : random() % 256));
        }
    return page;
}

NIDATA MakeRecord(int nWidth, int nHeight, int nResolution, int nSensitivity)
{
    NIDATA ni = DrawnPage(nWidth, nHeight, Format::GRAY, 0, nResolution).ni;
    ni.OutImage.BW.BytesPerLine = std::uint16_t(nWidth / 8 + 2); // one byte and some bits to fill
    ni.OutImage.BW.BackgroundColor = 200;
    // 128 is kept as it is here, but PlainThreshold::Threshold reads it as -128 and then leaves
    // out the blocks and fills the bands alone.
    ni.OutImage.BW.Sensitivity = std::uint8_t(nSensitivity);
    return ni;
}
// Goes through the steps with a gray page that needs no gamma table.
template <class Class>
void ExpectAsPlain(const Class &resolution, const Bytes &page, const NIDATA &ni, int nLevel, int nEdgeParam)
{
    const int nHeight = int(ni.InImage.Line), nBytesPerLine = ni.OutImage.BW.BytesPerLine;
    const int nSensitivity = ni.OutImage.BW.Sensitivity;
    PlainThreshold plain(page.data(), ni);
    // A mean of 200 without gamma gives a table that changes nothing, so the page itself can stand
    // for the gray page when the library thresholds it below.
    plain.Reduce(200, false);
    plain.MarkEdges(nSensitivity);
    plain.Threshold(nLevel, nEdgeParam);
    Bytes expected(std::size_t(nBytesPerLine) * nHeight), packed(expected);
    // The plain result holds just 0 and 255, and 127 separates them. The target is as wide as the
    // whole line: 72 bits for 61 pixels, so the 11 bits behind the page are compared too.
    Gray2BW(PackedView(plain.result.data(), int(ni.InImage.Pixel), nHeight),
            PackedView(expected.data(), 8 * (nBytesPerLine), nHeight, Format::BW), 127, ni.OutImage.BW.BackgroundColor);

    // The plain thumbnail has one row more than the blocks fill, and it stays 0. Comparing whole
    // vectors therefore also demands that the conversion leaves this row alone. The edge map has
    // padding at both ends, and pEdges points behind the first.
    Bytes thumbnail(plain.thumbnail.size()), edges(thumbnail.size() + 2 * EDGE_PADDING);
    std::uint8_t byMean = 200, *pEdges = edges.data() + EDGE_PADDING;
    resolution.pfnConvert(nullptr, page.data(), thumbnail.data(), &ni, &byMean, 0);
    ASSERT_EQ(thumbnail, plain.thumbnail);
    ASSERT_EQ(byMean, plain.nBlackPoint);
    const int nFound = MarkEdges(pEdges, thumbnail.data(), plain.nThumbWidth, plain.nThumbHeight, nSensitivity);
    if (nSensitivity < 128) {
        ASSERT_EQ(nFound, plain.nEdgeParam);
    }
    // Level and edge parameter are the caller's, not the ones just found, so each kind of page
    // meets the three ranges that ThresholdMarked tells apart. The edge maps are compared through
    // the finished page only.
    ASSERT_EQ(resolution.pfnThreshold(thumbnail.data(), pEdges, page.data(), packed.data(), &ni, nLevel, nEdgeParam),
              0);
    ASSERT_EQ(packed, expected);
}
} // namespace

TEST(BlockThreshold, EqualsThePlainVersion)
{
    // 7 blocks of 8 pixels are the least with a row to pass; odd sizes leave pixels behind the blocks.
    constexpr struct {
        int nWidth, nHeight;
    } SIZES[] = {{24, 56}, {61, 67}, {160, 141}};
    unsigned unSeed = 0;
    for (const auto &resolution : CLASSES)
        for (const auto &size : SIZES)
            for (const int nContent : CONTENTS)
                for (const int nSensitivity : {0, 1, 6, 20, 127, 128})
                    for (const int nEdgeParam : {1, 30, 40}) {
                        ++unSeed;
                        SCOPED_TRACE(testing::Message()
                                     << resolution.nResolution << " dpi, width " << size.nWidth << ", page " << nContent
                                     << ", sensitivity " << nSensitivity << ", edges " << nEdgeParam);
                        // A failed ASSERT leaves just ExpectAsPlain, so the other cases still run.
                        // The seed also moves the level, between 40 and 128.
                        ExpectAsPlain(resolution, DrawPage(size.nWidth, size.nHeight, nContent, unSeed),
                                      MakeRecord(size.nWidth, size.nHeight, resolution.nResolution, nSensitivity),
                                      40 + int(unSeed % 89), nEdgeParam);
                    }
}

// With a sensitivity of 20. The row shown is the third of four equal ones, so that only steps along it count.
TEST(EdgeMap, MarksTheDarkSideOfAStep)
{
    // In the row of two steps the third sample is 25 below its neighbour, more than 20 but less
    // than 40, which is a weak mark. The fourth is again 25 lower, but 50 lower than the sample
    // two back, which makes it strong. Between bright levels the 25 are not marked, as weak marks
    // need levels under 192.
    constexpr struct {
        const char *szName;
        std::array<std::uint8_t, 5> row, marks;
    } ROWS[] = {
        {"twice the sensitivity", {140, 140, 100, 100, 100}, {0, 0, 2, 0, 0}},
        {"the same the other way", {100, 100, 100, 140, 140}, {0, 0, 2, 0, 0}},
        {"in two steps", {150, 150, 125, 100, 100}, {0, 0, 1, 2, 0}},
        {"once the sensitivity", {125, 125, 100, 100, 100}, {0, 0, 1, 0, 0}},
        {"between bright levels", {210, 205, 180, 180, 180}, {0, 0, 0, 0, 0}},
        {"too small", {119, 119, 100, 100, 100}, {0, 0, 0, 0, 0}},
    };
    for (const auto &c : ROWS) {
        SCOPED_TRACE(c.szName);
        Bytes thumbnail, edges(5 * 6 + 2 * EDGE_PADDING);
        for (int y = 0; y < 5; ++y)
            thumbnail.insert(thumbnail.end(), c.row.begin(), c.row.end());
        MarkEdges(edges.data() + EDGE_PADDING, thumbnail.data(), 5, 5, 20);
        for (int x = 0; x < 5; ++x) {
            const std::uint8_t byMark = edges[std::size_t(EDGE_PADDING + 2 * 5 + x)];
            EXPECT_EQ(byMark >= STRONG_EDGE ? 2 : byMark, c.marks[std::size_t(x)]) << x;
        }
    }
}

TEST(Thumbnail, BringsThePaperToOneLevel)
{
    // With a mean up to 165, or with convertgamma set, a power curve sends the mean to 165. For
    // mean 100 the exponent is about 0.465, so 100 becomes 165 and 128 becomes 185. Mean 165 gives
    // exponent 1 and changes nothing, mean 0 turns even 0 into 255, and mean 255 spares only level
    // 255.
    constexpr struct {
        std::uint8_t byMean, convertgamma, byLevel, byExpected;
    } LEVELS[] = {
        {100, 0, 0, 0},     {100, 0, 1, 19},  {100, 0, 100, 165}, {100, 0, 128, 185},
        {100, 0, 255, 255}, {165, 0, 77, 77}, {166, 0, 50, 50},   {200, 1, 128, 74},
        {200, 1, 200, 165}, {0, 0, 0, 255},   {255, 1, 254, 0},   {255, 1, 255, 255},
    };
    for (const auto &c : LEVELS) {
        SCOPED_TRACE(testing::Message() << "mean " << int(c.byMean) << ", level " << int(c.byLevel));
        const NIDATA ni = MakeRecord(5, 4, 200, 20);
        const Bytes page(20, c.byLevel);
        Bytes gray(20), thumbnail(6);
        std::uint8_t byMean = c.byMean;
        Convert200dpiGamma(gray.data(), page.data(), thumbnail.data(), &ni, &byMean, c.convertgamma);
        EXPECT_EQ(gray, Bytes(20, c.byExpected));
        EXPECT_EQ(thumbnail[3], c.byExpected);
        EXPECT_EQ(byMean, std::uint8_t(c.byExpected + 1)); // 256 is kept as 0
    }
}

// 60 by 60 pixels at 200 dpi: 36 of them, a per cent, against 900 in the thumbnail.
TEST(Thumbnail, TakesTheBlackPointFromTheDarkest)
{
    // Samples are counted from the darkest up until there are more than 36, and the level reached
    // plus 1 is the result: 37 dark ones give 31. A single sample at 0 halves the limit to 18, so
    // 1 and 18 give 31, while 1 and 17 still lead to 201.
    constexpr struct {
        int nBlack, nDark; // pixels of the thumbnail at 0 and at 30; the rest has 200
        std::uint8_t byExpected;
    } CASES[] = {{0, 36, 201}, {0, 37, 31}, {1, 17, 201}, {1, 18, 31}, {19, 0, 1}};
    for (const auto &c : CASES) {
        Bytes page(3600, 200), thumbnail(900);
        // Each sample covers two rows and two columns of the page: number 31 is the second in the
        // second row of 30, so its pixels are 122, 123, 182 and 183.
        for (int i = 0; i < c.nBlack + c.nDark; ++i)
            for (const int nPixel : {0, 1, 60, 61})
                page[std::size_t(i / 30 * 120 + i % 30 * 2 + nPixel)] = i < c.nBlack ? 0 : 30;
        const NIDATA ni = MakeRecord(60, 60, 200, 20);
        std::uint8_t byMean = 200;
        Convert200dpiGamma(nullptr, page.data(), thumbnail.data(), &ni, &byMean, 0);
        EXPECT_EQ(byMean, c.byExpected) << c.nBlack << " black, " << c.nDark << " dark";
    }
}
