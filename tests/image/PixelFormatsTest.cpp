/*
 * Compares the pixel converters with plain reference versions that handle one pixel at a time.
 * PackPlainly stands for the packing of gray or colour to bits, and ConvertPlainly, driven by the
 * CONVERTERS table, for the reordering of bytes and the reduction to gray. Random rows of many
 * lengths go through both, into separate buffers, from padded rows and in place where a test
 * covers that. Small tests with written-out values fix the rounding, the fill and the error
 * results.
 */
#include "image/PixelFormats.h"

#include "support/DebugLog.h"
#include "support/Pages.h"
#include "support/RandomBytes.h"

#include <cstring>
#include <gtest/gtest.h>

namespace
{
using Bytes = std::vector<std::uint8_t>;

// Pixel by pixel.
Bytes PackPlainly(const Bytes &src, int nRows, int nRowLength, int nOutBytes, int nThreshold, int nFill, int nPixel = 1,
                  int nChannel = 0)
{
    // The output has no gaps between rows: nOutBytes bytes for each row, the leftmost pixel in the
    // highest bit.
    Bytes packed;
    for (int y = 0; y < nRows; ++y)
        for (int i = 0; i < nOutBytes; ++i) {
            const int nPixels = nRowLength / nPixel;
            // Bytes up to and including number nPixels / 8 are packed bit by bit, even when no
            // pixel is left for the last of them. Those behind it take the fill value unchanged.
            // With 10 pixels, bytes 0 and 1 are packed and byte 2 is nFill.
            if (i > nPixels / 8) {
                packed.push_back(std::uint8_t(nFill));
                continue;
            }
            int nByte = 0;
            for (int x = 8 * i; x < 8 * i + 8; ++x) {
                // A missing pixel counts as one of level nFill, so it goes through the threshold
                // like the others.
                const int nLevel = x < nPixels ? src[std::size_t(y * nRowLength + x * nPixel + nChannel)] : nFill;
                nByte = 2 * nByte + (nLevel >= nThreshold);
            }
            packed.push_back(std::uint8_t(nByte));
        }
    return packed;
}

constexpr int KEPT = -1; // a byte that no source byte goes to

// One row of the conversion table. For colour targets anFrom[k] is the source byte that lands in
// byte k of the target pixel, or KEPT.
struct Converter {
    const char *szName;
    Format from, to;
    int nSrcBytes, nDstBytes;
    int anFrom[4]; // source bytes; for gray those of red, green and blue
};

constexpr Converter CONVERTERS[] = {
    {"RGB2Gray", Format::RGB, Format::GRAY, 3, 1, {0, 1, 2}},
    {"RGBX2Gray", Format::RGBX, Format::GRAY, 4, 1, {0, 1, 2}},
    {"XRGB2Gray", Format::XRGB, Format::GRAY, 4, 1, {1, 2, 3}},
    {"RGBX2RGB", Format::RGBX, Format::RGB, 4, 3, {0, 1, 2}},
    {"XRGB2RGB", Format::XRGB, Format::RGB, 4, 3, {1, 2, 3}},
    {"RGB2RGBX", Format::RGB, Format::RGBX, 3, 4, {0, 1, 2, KEPT}},
    {"RGB2XRGB", Format::RGB, Format::XRGB, 3, 4, {KEPT, 0, 1, 2}},
    {"RGBX2XRGB", Format::RGBX, Format::XRGB, 4, 4, {3, 0, 1, 2}},
    {"XRGB2RGBX", Format::XRGB, Format::RGBX, 4, 4, {1, 2, 3, 0}},
};

// byKept is what an added byte holds afterwards.
Bytes ConvertPlainly(const Converter &c, const Bytes &src, std::uint8_t byKept)
{
    Bytes dst;
    for (std::size_t i = 0; i < src.size(); i += std::size_t(c.nSrcBytes)) {
        const auto from = [&](int k) { return src[i + std::size_t(c.anFrom[k])]; };
        // The weights add up to 32, so white stays 255. Color2Gray uses tenths instead: 10, 20, 30
        // gives 570 / 32 = 17 here and 18 there.
        if (c.nDstBytes == 1)
            dst.push_back(std::uint8_t((10 * from(0) + 19 * from(1) + 3 * from(2)) / 32));
        else
            for (int k = 0; k < c.nDstBytes; ++k)
                dst.push_back(c.anFrom[k] == KEPT ? byKept : from(k));
    }
    return dst;
}
} // namespace

TEST(Gray2BW, PacksRowsOfAnyLength)
{
    constexpr int ROWS = 3;
    // Every length up to 150 is tried, then steps of 97, which keep changing the remainder modulo
    // 8 and so the number of pixels in the last byte.
    for (int nRowLength = 0; nRowLength < 2200; nRowLength += nRowLength < 150 ? 1 : 97)
        for (const int nOutBytes : {0, 1, nRowLength / 8, nRowLength / 8 + 1, nRowLength / 8 + 3}) {
            SCOPED_TRACE(testing::Message() << nRowLength << " to " << nOutBytes);
            const Bytes src = RandomBytes(std::size_t(ROWS * nRowLength), unsigned(nRowLength + 1));
            const int nThreshold = (nRowLength * 37 + nOutBytes) % 256, nFill = nRowLength * 11 % 256;
            Bytes dst(std::size_t(ROWS * nOutBytes));
            ASSERT_EQ(Gray2BW(PackedView(src.data(), nRowLength, ROWS),
                              PackedView(dst.data(), 8 * nOutBytes, ROWS, Format::BW), std::uint8_t(nThreshold),
                              std::uint8_t(nFill)),
                      0);
            ASSERT_EQ(dst, PackPlainly(src, ROWS, nRowLength, nOutBytes, nThreshold, nFill));
            // In place the result must fit into the source buffer, which an empty or very short
            // row with extra fill bytes would not allow.
            if (nOutBytes <= nRowLength) {
                Bytes page = src;
                Gray2BW(PackedView(page.data(), nRowLength, ROWS),
                        PackedView(page.data(), 8 * nOutBytes, ROWS, Format::BW), std::uint8_t(nThreshold),
                        std::uint8_t(nFill));
                page.resize(dst.size());
                ASSERT_EQ(page, dst) << "in place";
            }
        }
}

TEST(Gray2BW, FillsUpWithBitsThenWithTheFillItself)
{
    const Bytes src = {127, 128, 255, 0, 128, 128, 0, 0, 200, 100};
    Bytes dst(4);
    Gray2BW(PackedView(src.data(), 10, 1), PackedView(dst.data(), 8 * 4, 1, Format::BW), 128, 200);
    // The pixels 200 and 100 give the bits 1 and 0, and the fill of 200 reaches the threshold and
    // adds six ones. The two bytes behind are the number 200 itself.
    EXPECT_EQ(dst, (Bytes{0b01101100, 0b10111111, 200, 200}));
    Gray2BW(PackedView(src.data(), 8, 1), PackedView(dst.data(), 8 * 4, 1, Format::BW), 128, 100);
    // Eight pixels end on a byte boundary, yet byte 1 is still made of fill bits: 100 lies below
    // 128, so it is 0. Only bytes 2 and 3 hold 100.
    EXPECT_EQ(dst, (Bytes{0b01101100, 0, 100, 100}));
}

TEST(Color2BW, PacksTheChannelOfTheFilter)
{
    constexpr int ROWS = 3;
    // The channel for each filter from 0 to 4. Filter 0 reads red here, whereas in Color2Gray it
    // means luminance.
    constexpr int CHANNELS[] = {0, 0, 1, 2, 0};
    for (int nRowLength = 0; nRowLength < 7000; nRowLength += nRowLength < 150 ? 1 : 499) // also rows with a rest
        for (int nFilter = 0; nFilter < 5; ++nFilter) {
            SCOPED_TRACE(testing::Message() << nRowLength << ", filter " << nFilter);
            const Bytes src = RandomBytes(std::size_t(ROWS * nRowLength), unsigned(nRowLength + 1));
            // Filter 0 leaves out the byte with the remaining pixels, filter 1 includes it, and
            // from filter 2 on there are fill bytes as well.
            const int nOutBytes = nRowLength / 24 + nFilter;
            Bytes dst(std::size_t(ROWS * nOutBytes));
            ASSERT_EQ(Color2BW({src.data(), nRowLength / 3, ROWS, nRowLength, Format::RGB},
                               PackedView(dst.data(), 8 * nOutBytes, ROWS, Format::BW), 99, 98, std::uint8_t(nFilter)),
                      0);
            ASSERT_EQ(dst, PackPlainly(src, ROWS, nRowLength, nOutBytes, 99, 98, 3, CHANNELS[nFilter]));
        }
}

TEST(Gray2BW, LeavesADebugImage)
{
    const DebugLog log(1 | DEBUG_IMAGES);
    const Bytes src(32, 255);
    Bytes dst(4);
    Gray2BW(PackedView(src.data(), 16, 2), PackedView(dst.data(), 8 * 2, 2, Format::BW), 128, 0);
    // The packed image has 2 rows of 2 bytes, which follow the 168 bytes that come before the
    // pixels in the file.
    EXPECT_EQ(ReadFile(log.Folder() + "/dropbw_out.tif").size(), 168u + 4);
}

TEST(Conversions, SurviveBuffersThatAreNone)
{
    std::uint8_t *const pNowhere = reinterpret_cast<std::uint8_t *>(8); // null itself would stop the sanitizers
    Bytes page(100);
    // Here the destination cannot be written; in the two calls below it is the source that cannot
    // be read. The access fault has to come back as a result code and not end the program.
    EXPECT_EQ(Gray2BW(PackedView(page.data(), 10, 10), PackedView(pNowhere, 8 * 2, 10, Format::BW), 128, 0),
              ERR_EXCEPTION);
    EXPECT_EQ(
        Color2BW({pNowhere, 10 / 3, 10, 10, Format::RGB}, PackedView(page.data(), 8 * 2, 10, Format::BW), 128, 0, 0),
        ERR_EXCEPTION);
    EXPECT_EQ(Color2Gray(PackedView(pNowhere, 5, 5, Format::RGB), PackedView(page.data(), 5, 5), 0), ERR_EXCEPTION);
}

TEST(Color2Gray, TakesLuminanceOrAChannel)
{
    const Bytes src = {10, 20, 30, 255, 255, 255, 9, 0, 0};
    constexpr struct {
        std::uint8_t byFilter, byFirst, bySecond, byThird;
    } CASES[] = {{0, 18, 255, 2}, {1, 10, 255, 9}, {2, 20, 255, 0}, {3, 30, 255, 0}, {4, 10, 255, 9}};
    for (const auto &c : CASES) {
        SCOPED_TRACE(int(c.byFilter));
        Bytes dst(3);
        EXPECT_EQ(Color2Gray(PackedView(src.data(), 3, 1, Format::RGB), PackedView(dst.data(), 3, 1), c.byFilter), 0);
        EXPECT_EQ(dst, (Bytes{c.byFirst, c.bySecond, c.byThird}));
    }
}

TEST(Color2Gray, IsTheLuminanceOfEveryColor)
{
    Bytes src, dst(256 * 256 * 8), expected;
    for (int nRed = 0; nRed < 256; ++nRed)
        for (int nGreen = 0; nGreen < 256; ++nGreen)
            for (int nBlue = 0; nBlue < 256; nBlue += 32) {
                src.insert(src.end(), {std::uint8_t(nRed), std::uint8_t(nGreen), std::uint8_t(nBlue)});
                expected.push_back(std::uint8_t((3 * nRed + 6 * nGreen + nBlue) / 10));
            }
    EXPECT_EQ(Color2Gray(PackedView(src.data(), 2048, 256, Format::RGB), PackedView(dst.data(), 2048, 256), 0), 0);
    EXPECT_EQ(dst, expected);
}

TEST(Color2Gray, CopiesAGrayPageWithoutItsPaddingAlsoInPlace)
{
    // The second row starts at byte 5 and has no padding behind it, so the buffer ends with its
    // last pixel.
    Bytes src = {1, 2, 3, 0, 0, 4, 5, 6}, dst(6);
    const Page padded{src.data(), 3, 2, 5, Format::GRAY};
    EXPECT_EQ(Color2Gray(padded, PackedView(dst.data(), 3, 2), 0), 0);
    EXPECT_EQ(dst, (Bytes{1, 2, 3, 4, 5, 6}));
    // The second row moves from byte 5 to byte 3 and overlaps its old place, so its bytes have to
    // be moved from front to back.
    EXPECT_EQ(Color2Gray(padded, PackedView(src.data(), 3, 2), 0), 0);
    EXPECT_EQ(Bytes(src.begin(), src.begin() + 6), dst);
}

TEST(BuildLevelTable, RisesFromShadowToHighlight)
{
    constexpr struct {
        int nHighlight, nShadow, nLevel, nExpected;
    } CASES[] = {{20, 10, 9, 0},    {20, 10, 10, 0},  {20, 10, 15, 127}, {20, 10, 19, 229},
                 {20, 10, 20, 255}, {50, 50, 49, 0},  {50, 50, 50, 255}, {10, 50, 30, 0},
                 {10, 50, 50, 255}, {255, 0, 77, 77}, {255, 0, 255, 255}};
    for (const auto &c : CASES) {
        std::uint8_t abyTable[256];
        BuildLevelTable(abyTable, std::uint8_t(c.nHighlight), std::uint8_t(c.nShadow));
        EXPECT_EQ(abyTable[c.nLevel], c.nExpected) << c.nShadow << " to " << c.nHighlight << " at " << c.nLevel;
    }
}

TEST(PixelConverters, MoveEveryByteToItsPlace)
{
    for (const Converter &c : CONVERTERS)
        for (int nWidth = 1; nWidth < 1200; nWidth += nWidth < 40 ? 1 : 331) {
            SCOPED_TRACE(testing::Message() << c.szName << ", width " << nWidth);
            constexpr int HEIGHT = 3;
            const std::size_t nPixels = std::size_t(nWidth) * HEIGHT;
            const Bytes original = RandomBytes(nPixels * std::size_t(c.nSrcBytes), unsigned(nWidth));
            const ConstPage src = PackedView(original.data(), nWidth, HEIGHT, c.from);
            // The 77 shows whether a converter leaves the added fourth byte of a separate target
            // alone.
            Bytes given(nPixels * std::size_t(c.nDstBytes), 77);
            ASSERT_EQ(ConvertPixels(src, PackedView(given.data(), nWidth, HEIGHT, c.to)), 0);
            ASSERT_EQ(given, ConvertPlainly(c, original, 77));

            DrawnPage padded = DrawnPage(src).Padded(7);
            Bytes fromPadded(given.size(), 77);
            ConvertPixels(padded.View(), PackedView(fromPadded.data(), nWidth, HEIGHT, c.to));
            ASSERT_EQ(fromPadded, given) << "padded";

            Bytes page = original;
            // Going from 3 to 4 bytes outgrows the source, so the buffer needs the larger of the
            // two sizes.
            page.resize(std::max(original.size(), given.size()));
            ConvertPixels(PackedView(page.data(), nWidth, HEIGHT, c.from),
                          PackedView(page.data(), nWidth, HEIGHT, c.to));
            page.resize(given.size());
            // In place an added byte comes out as 0, unlike in a separate target, where it keeps
            // its old content.
            ASSERT_EQ(page, ConvertPlainly(c, original, 0)) << "in place";
        }
    EXPECT_EQ(ConvertPixels(DrawnPage(2, 2).View(), DrawnPage(2, 2, Format::RGB).View()), ERR_NOTSUPPORT);
}
