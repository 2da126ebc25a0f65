/*
 * Compares comScaleRGB byte by byte with ScalePlainly, which finds the nearest source pixel for
 * each destination pixel and converts it on its own. Both start from the same random destination,
 * so a byte that should have been left alone shows up as a difference. Scale unpacks two Image
 * values into the long argument list. Further tests let the resolutions decide the step and check
 * which formats are refused.
 */
#include "base/ScaleRGB.h"

#include "support/RandomBytes.h"

#include <algorithm>
#include <array>
#include <gtest/gtest.h>

namespace
{
using Bytes = std::vector<std::uint8_t>;

struct Image {
    int nBits = 8, nChannels = 1, nSequence = 0, nWidth = 1, nHeight = 1, nResolution = 0;
    Bytes bytes = {};

    // Two spare bytes end each row: 37 pixels of 1 bit take 5 + 2 = 7 bytes. They show whether the
    // scaler mistakes the row length for the width or writes past the last pixel.
    int BytesPerLine() const { return (nWidth * nBits * nChannels + 7) / 8 + 2; }
};

std::int32_t Scale(const Image &src, Image &dst)
{
    return comScaleRGB(src.bytes.data(), dst.bytes.data(), src.nBits, src.nChannels, src.nSequence, src.nWidth,
                       src.nHeight, src.BytesPerLine(), src.nResolution, src.nResolution, dst.nBits, dst.nChannels,
                       dst.nSequence, dst.nWidth, dst.nHeight, dst.BytesPerLine(), dst.nResolution, dst.nResolution);
}

// Red, green and blue.
std::array<int, 3> At(const Image &image, int x, int y)
{
    // Indexed by nSequence: 0 to 2 begin with red, 3 and 4 with blue, and 5 has a byte to skip
    // before red.
    constexpr int OFFSETS[][3] = {{0, 1, 2}, {0, 1, 2}, {0, 1, 2}, {2, 1, 0}, {2, 1, 0}, {1, 2, 3}};
    const std::uint8_t *pRow = image.bytes.data() + y * image.BytesPerLine();
    if (image.nChannels == 1) {
        const int nLevel = image.nBits == 8 ? pRow[x] : (pRow[x / 8] << x % 8 & 0x80) ? 255 : 0;
        return {nLevel, nLevel, nLevel};
    }
    const int *pnOffsets = OFFSETS[image.nSequence];
    const std::uint8_t *pPixel = pRow + x * image.nChannels;
    return {pPixel[pnOffsets[0]], pPixel[pnOffsets[1]], pPixel[pnOffsets[2]]};
}

// The step is cut to 1/4096 of a pixel before it is multiplied, and the expected bytes depend on
// that rounding. From 37 to 90 the step is 1683; index 89 gives (149787 + 2048) / 4096 = 37, one
// past the end, which the minimum brings back to 36.
int PlaceOf(int nIndex, int nSrcLength, int nDstLength)
{
    return std::min((nSrcLength * 4096 / nDstLength * nIndex + 2048) / 4096, nSrcLength - 1);
}

void ScalePlainly(const Image &src, Image &dst)
{
    for (int y = 0; y < dst.nHeight; ++y)
        for (int x = 0; x < dst.nWidth; ++x) {
            const auto color = At(src, PlaceOf(x, src.nWidth, dst.nWidth), PlaceOf(y, src.nHeight, dst.nHeight));
            // The weights add up to 255, not 256, so white in color becomes (65025 + 128) / 256 =
            // 254. A gray source skips them and keeps its level.
            const int nLevel =
                src.nChannels == 1 ? color[0] : (76 * color[0] + 150 * color[1] + 29 * color[2] + 128) / 256;
            std::uint8_t *pRow = dst.bytes.data() + y * dst.BytesPerLine();
            // Dark pixels clear their bit and light ones leave it as it was, so a black and white
            // destination has to be filled with ones beforehand to show white.
            if (dst.nBits == 1 && nLevel < 128)
                pRow[x / 8] &= std::uint8_t(~(128 >> x % 8));
            else if (dst.nBits == 8 && dst.nChannels == 1)
                pRow[x] = std::uint8_t(nLevel);
            else if (dst.nBits == 8)
                std::copy(color.begin(), color.end(), pRow + 3 * x);
        }
}
} // namespace

TEST(comScaleRGB, ConvertsEveryKindToEveryOther)
{
    constexpr struct {
        int nBits, nChannels, nSequence;
    } SOURCES[] = {{1, 1, 0}, {8, 1, 0}, {8, 3, 0}, {8, 3, 1}, {8, 3, 3}, {8, 4, 2}, {8, 4, 4}, {8, 4, 5}},
      DESTINATIONS[] = {{1, 1, 0}, {8, 1, 1}, {8, 3, 0}, {8, 3, 1}};
    for (const auto &from : SOURCES)
        for (const auto &to : DESTINATIONS)
            for (const auto &[nWidth, nHeight] : {std::pair{37, 23}, {17, 9}, {90, 41}, {1, 1}}) {
                SCOPED_TRACE(testing::Message() << from.nBits << "/" << from.nChannels << "/" << from.nSequence
                                                << " to " << to.nBits << "/" << to.nChannels << ", " << nWidth);
                Image src{from.nBits, from.nChannels, from.nSequence, 37, 23};
                Image dst{to.nBits, to.nChannels, to.nSequence, nWidth, nHeight};
                src.bytes = RandomBytes(std::size_t(src.BytesPerLine() * src.nHeight), 1);
                dst.bytes = RandomBytes(std::size_t(dst.BytesPerLine() * dst.nHeight), 2);
                // Copied before the call, because the result depends on what the destination held.
                Image expected = dst;
                ScalePlainly(src, expected);
                ASSERT_EQ(Scale(src, dst), 1);
                ASSERT_EQ(dst.bytes, expected.bytes);
            }
}

TEST(comScaleRGB, FollowsTheResolutions)
{
    // 300 to 100 makes a step of 3 source pixels, whatever the widths and heights say.
    Image src{.nWidth = 9, .nHeight = 4, .nResolution = 300}, dst{.nWidth = 2, .nHeight = 2, .nResolution = 100};
    src.bytes = RandomBytes(std::size_t(src.BytesPerLine() * src.nHeight), 1);
    dst.bytes.resize(std::size_t(dst.BytesPerLine() * dst.nHeight));
    EXPECT_EQ(Scale(src, dst), 1);
    EXPECT_EQ(dst.bytes[1], src.bytes[3]); // by the sizes it would be the fifth pixel
    // By the sizes this would be row 2, from (8192 + 2048) / 4096.
    EXPECT_EQ(dst.bytes[std::size_t(dst.BytesPerLine())], src.bytes[std::size_t(3 * src.BytesPerLine())]);
}

TEST(comScaleRGB, RefusesOtherImages)
{
    const Image good{8, 3, 0, 4, 4, 0, Bytes(100)};
    const auto with = [&](auto change) {
        Image image = good;
        change(image);
        return image;
    };
    // Each differs from the good image in one thing, and is tried as source and as destination.
    // One bit is refused here because the image still has three channels.
    const Image bad[] = {with([](Image &i) { i.nBits = 4; }),     with([](Image &i) { i.nChannels = 2; }),
                         with([](Image &i) { i.nSequence = 6; }), with([](Image &i) { i.nSequence = -1; }),
                         with([](Image &i) { i.nWidth = 0; }),    with([](Image &i) { i.nHeight = 0; }),
                         with([](Image &i) { i.nBits = 1; }),     with([](Image &i) { i.bytes = {}; })};
    for (const Image &image : bad) {
        Image src = image, dst = image, other = good;
        EXPECT_EQ(Scale(src, other), -2) << "source " << &image - bad;
        EXPECT_EQ(Scale(other, dst), -2) << "destination " << &image - bad;
    }
    Image src = good, dst = good;
    // Sequence 2 and four channels are accepted in a source, as the table of sources above shows,
    // but not in a destination.
    dst.nSequence = 2;
    EXPECT_EQ(Scale(src, dst), -2);
    dst.nSequence = 0;
    dst.nChannels = 4;
    EXPECT_EQ(Scale(src, dst), -2);
}
