/*
 * Checks the program's own JPEG encoder and decoder, against each other and against djpeg, cjpeg
 * and stb. Encoded turns a drawn page into a stream and Decoded reads one back, whole or in
 * strips, expecting the same outcome from each strip. Lossy results are compared by their mean
 * difference, while checksums and exact comparisons hold where layout, strip height or number of
 * threads must not change a bit. The last tests damage streams on purpose and look at what
 * survives.
 */
#include "jpeg/own/OwnCodec.h"
#include "jpeg/Decoder.h"
#include "jpeg/stream/Segments.h"
#include "jpeg/stream/Tables.h"
#include "support/Jpegs.h"
#include "support/RandomBytes.h"
#include "support/Team.h"

#include <gtest/gtest.h>
#include <zlib.h>

using namespace jpeg;
using namespace std::string_literals;

namespace
{
std::string Encoded(const DrawnPage &page, Sampling sampling = {2, 2}, int nQuality = 75, bool bCompact = false,
                    bool bAdobeRGB = false)
{
    JpegStream stream;
    EXPECT_EQ(QMJPGJpegEncoder(page.View(), {{200, 300}, nQuality, sampling, bCompact, bAdobeRGB}, stream),
              MSG_SUCCESS);
    return StringOf(stream);
}

DrawnPage Decoded(const std::string &stream, Format color = Format::RGB, int nStripLines = JPEG_MAX_SIDE,
                  Outcome expected = SUCCESS)
{
    Decoder decoder;
    const Outcome opened = decoder.OpenWithOwnCodec(BytesOf(stream), color);
    EXPECT_EQ(opened, SUCCESS);
    if (opened.Failed())
        return {};
    // Pixels that Read leaves out would keep the 77 and show in a comparison.
    DrawnPage page(decoder.Picture().nWidth, decoder.Picture().nHeight, decoder.Picture().format, 77);
    for (int y = 0; y < page.Height(); y += nStripLines)
        EXPECT_EQ(decoder.Read(page.View().Region(0, y, page.Width(), std::min(nStripLines, page.Height() - y))),
                  expected);
    return page;
}

DrawnPage Noise(int nWidth, int nHeight, Format format)
{
    DrawnPage page(nWidth, nHeight, format);
    // The bytes must be the same on each run, as checksums below depend on them.
    page.pixels = RandomBytes(page.pixels.size(), 7);
    return page;
}

uLong ChecksumOf(JpegBytes bytes)
{
    return crc32(0, bytes.data(), uInt(bytes.size()));
}
} // namespace

TEST(OwnJpegCodec, DerivesItsTablesFromTheQuality)
{
    // Quality 0 runs into 255, the most a byte holds, and 98 into 1, the least a divisor may be.
    const struct {
        int nQuality;
        std::vector<int> luminance, chrominance;
    } CASES[] = {
        {0, {255, 255}, {255}},
        {20, {74, 50, 48, 82, 117, 185, 236, 255}, {78, 83, 117, 241}},
        {50, {14, 9, 9, 15, 21, 33, 43, 54}, {14, 15, 21, 44}},
        {75, {5, 3, 3, 5, 7, 11, 14, 17}, {5, 5, 7, 14}},
        {98, {1, 1, 1, 1, 1, 1, 1, 1}, {1, 1, 1, 1}},
    };
    for (const auto &c : CASES)
        for (const int nSlot : {0, 1}) {
            const std::vector<int> &expected = nSlot ? c.chrominance : c.luminance;
            JFIFQuantTb table;
            jpgInitBaselineDCTQuantTb(table, nSlot, c.nQuality);
            EXPECT_EQ(std::vector<int>(table.byValue, table.byValue + expected.size()), expected) << c.nQuality;
        }
}

// The checksums are those of a plain version that works on one number at a time.
TEST(OwnJpegCodec, GivesTheSameBitsAsEver)
{
    const struct {
        Format format;
        Sampling sampling;
        int nQuality;
        uLong ulStream, ulPixels;
    } CASES[] = {
        {Format::GRAY, {2, 1}, 77, 0x4484ECFA, 0xDB34B9E3}, {Format::RGB, {1, 1}, 98, 0x3D0371BD, 0xD7662328},
        {Format::RGB, {2, 1}, 20, 0x4F94177A, 0x5E91F586},  {Format::RGB, {1, 2}, 56, 0xE09FCCC3, 0x541C24B8},
        {Format::RGB, {2, 2}, 82, 0x3C0ECD02, 0x1794080B},
    };
    for (const auto &c : CASES) {
        // Neither 35 nor 531 is a multiple of 8, so the blocks at the right and bottom edges are
        // only partly covered.
        const std::string stream = Encoded(Noise(35, 531, c.format), c.sampling, c.nQuality);
        EXPECT_EQ(ChecksumOf(BytesOf(stream)), c.ulStream) << &c - CASES;
        EXPECT_EQ(ChecksumOf(Decoded(stream).pixels), c.ulPixels) << &c - CASES;
    }
}

TEST(OwnJpegCodec, WritesWhatOthersRead)
{
    for (const Format format : {Format::GRAY, Format::RGB})
        for (const Sampling sampling : {Sampling{1, 1}, {2, 1}, {1, 2}, {2, 2}}) {
            const DrawnPage page = JpegSample(283, 530, format);
            const std::string stream = Encoded(page, sampling, 82);
            EXPECT_LT(MeanDifference(Djpeg(stream), page), 4);
            EXPECT_LT(MeanDifference(Decoded(stream), page), 4.5);
        }
    const DrawnPage page = JpegSample(61, 47);
    EXPECT_LT(MeanDifference(StbJpeg(Encoded(page, {1, 1}, 82)), page), 4);
    const std::string untransformed = Encoded(page, {1, 1}, 82, false, true);
    // Behind the two bytes of the start marker comes APP14 with length 14. The literal is split
    // because the escape x0E would take the A and d of Adobe as further hex digits, and the s
    // keeps the zero byte.
    EXPECT_EQ(untransformed.substr(2, 9), "\xFF\xEE\0\x0E"s + "Adobe");
    EXPECT_LT(MeanDifference(Djpeg(untransformed), page), 4);
}

TEST(OwnJpegCodec, ReadsWhatOthersWrite)
{
    const DrawnPage page = JpegSample(283, 75);
    for (const char *szOptions :
         {"", "-sample 1x1 -optimize", "-sample 2x1 -restart 5B", "-sample 1x2 -restart 1", "-rgb",
          "-sample 2x2,2x1,1x2", "-sample 1x1,2x2,2x2", "-grayscale", "-grayscale -sample 2x2"}) {
        const std::string stream = Cjpeg(page, szOptions);
        const DrawnPage whole = Decoded(stream);
        EXPECT_LT(MeanDifference(whole, Djpeg(stream, "-nosmooth")), 1.7) << szOptions;
        // With 2x2 sampling a row of blocks is 16 lines high; 1 and 27 lines cut through such
        // rows, so the decoder must keep a started row between calls to Read.
        for (const int nLines : {1, 16, 27})
            EXPECT_TRUE(Decoded(stream, Format::RGB, nLines).pixels == whole.pixels) << szOptions << " by " << nLines;
    }
}

TEST(OwnJpegCodec, KeepsBlackAndWhitePatterns)
{
    DrawnPage page(256, 256);
    page.pixels = RandomBytes(page.pixels.size(), 3, {0, 255});
    // Block x / 8 shows its own number in binary, lowest bit on the left: block 5 is white in
    // columns 0 and 2 and black in the rest. The 256 blocks fill the top 64 lines, 32 in a row;
    // the random pixels below stay.
    for (int x = 0; x < 256 * 8; ++x) // every pattern of stripes that a block can have
        page.Fill(x % 256, x / 256 * 8, 1, 8, x / 8 >> x % 8 & 1 ? 255 : 0);
    const std::string stream = Cjpeg(page);
    const DrawnPage ours = Decoded(stream), theirs = Djpeg(stream);
    ASSERT_EQ(ours.pixels.size(), theirs.pixels.size());
    EXPECT_TRUE(std::ranges::equal(ours.pixels, theirs.pixels, [](int a, int b) { return std::abs(a - b) < 12; }));
    EXPECT_LT(MeanDifference(Djpeg(Encoded(page, {}, 85)), page), 4);
}

TEST(OwnJpegCodec, GivesTheSameInEveryLayoutAndOnAnyTeam)
{
    const DrawnPage page = JpegSample(37, 1100);
    const OnTeam alone(1);
    const std::string stream = Encoded(page);
    const DrawnPage decoded = Decoded(stream);
    const OnTeam team(3);
    EXPECT_TRUE(Encoded(page.AsRegion(3, 2)) == stream);
    for (const Format format : {Format::RGB, Format::RGBX, Format::XRGB, Format::BGR, Format::BGRX}) {
        const PixelLayout layout = LayoutOf(format);
        // In four-byte formats the spare byte is 99 in the source, which must not change the
        // stream, and 0 in the expected pixels, so the decoder has to overwrite it.
        std::vector<std::uint8_t> expected(page.pixels.size() / 3 * layout.nBits / 8), source(expected.size(), 99);
        for (std::size_t i = 0; i < page.pixels.size(); ++i) {
            const std::size_t nPlace =
                i / 3 * layout.nBits / 8 + std::array{layout.nRed, layout.nGreen, layout.nBlue}[i % 3];
            source[nPlace] = page.pixels[i];
            expected[nPlace] = decoded.pixels[i];
        }
        JpegStream other;
        QMJPGJpegEncoder(PackedView(source.data(), 37, 1100, format), {{200, 300}, 75, {2, 2}}, other);
        EXPECT_TRUE(StringOf(other) == stream) << int(format);
        Decoder decoder;
        ASSERT_EQ(decoder.OpenWithOwnCodec(other, format), SUCCESS);
        EXPECT_EQ(decoder.Read(PackedView(source.data(), 37, 1100, format)), SUCCESS);
        EXPECT_TRUE(source == expected) << int(format);
    }
}

TEST(OwnJpegCodec, CutsTallPagesIntoRestartIntervals)
{
    // 20 pixels take 3 blocks across, and 64 rows of them make an interval of 512 lines, so 5000
    // lines need 10. At 8200 pixels, 1025 * 64 would be 65600, more than the 16 bits of a restart
    // interval hold; with 32 rows, 513 lines need 3.
    const struct {
        int nWidth, nHeight;
        bool bCompact;
        int nStrips, nStripMCUs;
    } CASES[] = {{20, 512, false, 1, 0},
                 {20, 5000, false, 10, 3 * 64},
                 {20, 5000, true, 1, 0},
                 {8200, 513, false, 3, 1025 * 32}};
    for (const auto &c : CASES) {
        const DrawnPage page = DrawnPage(c.nWidth, c.nHeight).Fill(0, c.nHeight - 16, 16, 16, 0);
        const std::string stream = Encoded(page, {}, 85, c.bCompact);
        JpegImageInfo info;
        ASSERT_EQ(jpgGetJFIFImageInfo(BytesOf(stream), info), SUCCESS);
        EXPECT_EQ(info.nStripCount, c.nStrips);
        EXPECT_EQ(info.nStripMCUCount, c.nStripMCUs);
        EXPECT_LT(Djpeg(stream).At(3, c.nHeight - 3).Level(), 10); // it minds the order of the markers
    }
}

TEST(OwnJpegCodec, GrowsItsBuffersForNoise)
{
    const DrawnPage page = Noise(400, 520, Format::GRAY);
    const std::string stream = Encoded(page, {}, 100);
    // Noise at quality 100 takes more bytes than the pixels, so a buffer of the picture's size is
    // not enough.
    EXPECT_GT(stream.size(), page.pixels.size());
    EXPECT_LT(MeanDifference(Djpeg(stream), page), 8);
}

TEST(OwnJpegCodec, LosesOnlyTheIntervalsThatAreDamaged)
{
    const std::string stream = Cjpeg(JpegSample(64, 64, Format::GRAY), "-restart 2");
    // The first data byte behind the marker that ends the first interval; an interval is two block
    // rows, or 16 lines.
    const std::size_t nSecond = PlaceOfMarker(stream, RST0) + 2;
    DrawnPage expected = Decoded(stream);

    std::string unannounced = stream;
    // A DRI segment has 6 bytes: marker, length and interval. Without it the restart markers in
    // the data must be enough.
    EXPECT_TRUE(Decoded(unannounced.erase(PlaceOfMarker(stream, DRI), 6)).pixels == expected.pixels);

    const std::string spoilt = std::string(stream).insert(nSecond, "\xFF\0\xFF\0"s);
    EXPECT_TRUE(Decoded(spoilt, Format::RGB, 64, JPEG_DAMAGED).pixels == expected.Fill(0, 16, 64, 16, 128).pixels);
    const std::string cut = stream.substr(0, nSecond);
    EXPECT_TRUE(Decoded(cut, Format::RGB, 64, JPEG_DAMAGED).pixels == expected.Fill(0, 16, 64, 48, 128).pixels);
}

TEST(OwnJpegCodec, TellsOfACutInTheLastCodeOfAPicture)
{
    std::string stream = Encoded(Noise(8, 8, Format::GRAY), {}, 100);
    EXPECT_TRUE(Decoded(stream));
    // The last two bytes are the end marker and stay; the two before them are cut from the data of
    // the only block. The missing bits must be noticed although no further block would stumble
    // over them.
    EXPECT_TRUE(Decoded(stream.erase(stream.size() - 4, 2), Format::RGB, 8, JPEG_DAMAGED));
}
