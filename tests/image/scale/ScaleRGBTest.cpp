/*
 * Checks comScaleRGB byte for byte against ScalePlainly, a slow version that picks the nearest
 * source pixel for each destination pixel and then converts its color. Both start from the same
 * noise in the destination, so that bytes which ought to stay untouched are compared too. Further
 * tests cover scaling by resolution instead of size, and the images that are refused as source or
 * destination.
 */
#include "image/scale/ScaleRGB.h"

#include "support/RandomBytes.h"

#include <algorithm>
#include <array>
#include <gtest/gtest.h>

namespace
{
using Bytes = std::vector<std::uint8_t>;

struct Image {
    Format format = Format::GRAY;
    int nWidth = 1, nHeight = 1, nResolution = 0;
    Bytes bytes = {};

    // Two bytes of padding in each line make a mix-up of width and line length show.
    int BytesPerLine() const { return int(BytesOfPixels(nWidth, format)) + 2; }
    // Page wants writable pixels, and sources go through here as well, hence the cast. The view
    // points into bytes and holds until they are resized.
    Page View() const { return {const_cast<std::uint8_t *>(bytes.data()), nWidth, nHeight, BytesPerLine(), format}; }
};

std::int32_t Scale(const Image &src, Image &dst)
{
    return comScaleRGB(src.View(), dst.View(), {src.nResolution, src.nResolution}, {dst.nResolution, dst.nResolution});
}

// Red, green and blue.
std::array<int, 3> At(const Image &image, int x, int y)
{
    // Where red, green and blue lie within a pixel, by the sequence number of the layout: red
    // first, blue first, or red after a leading byte.
    constexpr int OFFSETS[][3] = {{0, 1, 2}, {0, 1, 2}, {0, 1, 2}, {2, 1, 0}, {2, 1, 0}, {1, 2, 3}};
    const ConstPage page = image.View();
    const std::uint8_t *pRow = page.Row(y);
    if (!page.IsColor()) {
        // The shift brings the wanted bit to the top: x = 10 reads byte 1 shifted left by 2. A set
        // bit is white.
        const int nLevel = page.Bits() == 8 ? pRow[x] : (pRow[x / 8] << x % 8 & 0x80) ? 255 : 0;
        return {nLevel, nLevel, nLevel};
    }
    const int *pnOffsets = OFFSETS[LayoutOf(page.format).nSequence];
    const std::uint8_t *pPixel = pRow + x * page.PixelBytes();
    return {pPixel[pnOffsets[0]], pPixel[pnOffsets[1]], pPixel[pnOffsets[2]]};
}

// The step is a fraction of 4096, cut off before it is multiplied, and the sum is rounded. From 37
// to 17 pixels the step is 8914, so index 1 gives 10962 / 4096 = 2. From 37 to 90 it is 1683, and
// index 89 would give 37, which the limit takes back to 36.
int PlaceOf(int nIndex, int nSrcLength, int nDstLength)
{
    return std::min((nSrcLength * 4096 / nDstLength * nIndex + 2048) / 4096, nSrcLength - 1);
}

void ScalePlainly(const Image &src, Image &dst)
{
    for (int y = 0; y < dst.nHeight; ++y)
        for (int x = 0; x < dst.nWidth; ++x) {
            const auto color = At(src, PlaceOf(x, src.nWidth, dst.nWidth), PlaceOf(y, src.nHeight, dst.nHeight));
            // The weights add up to 255, not 256, so a white color pixel becomes 254. Gray and
            // black and white sources skip the sum and keep their level.
            const int nLevel =
                !src.View().IsColor() ? color[0] : (76 * color[0] + 150 * color[1] + 29 * color[2] + 128) / 256;
            std::uint8_t *pRow = dst.bytes.data() + y * dst.BytesPerLine();
            // Dark pixels clear their bit, while light ones leave the bit as the destination had
            // it. The caller must set the bits beforehand if it wants white.
            if (dst.format == Format::BW && nLevel < 128)
                pRow[x / 8] &= std::uint8_t(~(128 >> x % 8));
            else if (dst.format == Format::GRAY)
                pRow[x] = std::uint8_t(nLevel);
            else if (dst.format == Format::RGB)
                std::copy(color.begin(), color.end(), pRow + 3 * x);
        }
}
} // namespace

TEST(comScaleRGB, ConvertsEveryKindToEveryOther)
{
    using enum Format;
    for (const Format from : {BW, GRAY, RGB, BGR, RGBX, BGRX, XRGB})
        for (const Format to : {BW, GRAY, RGB})
            for (const auto &[nWidth, nHeight] : {std::pair{37, 23}, {17, 9}, {90, 41}, {1, 1}}) {
                SCOPED_TRACE(testing::Message() << int(from) << " to " << int(to) << ", " << nWidth);
                Image src{from, 37, 23}, dst{to, nWidth, nHeight};
                src.bytes = RandomBytes(std::size_t(src.BytesPerLine() * src.nHeight), 1);
                dst.bytes = RandomBytes(std::size_t(dst.BytesPerLine() * dst.nHeight), 2);
                // Must be copied after the noise is in and before Scale runs, or the bits and
                // padding that stay untouched would differ.
                Image expected = dst;
                ScalePlainly(src, expected);
                ASSERT_EQ(Scale(src, dst), 0);
                ASSERT_EQ(dst.bytes, expected.bytes);
            }
}

TEST(comScaleRGB, FollowsTheResolutions)
{
    Image src{.nWidth = 9, .nHeight = 4, .nResolution = 300}, dst{.nWidth = 2, .nHeight = 2, .nResolution = 100};
    src.bytes = RandomBytes(std::size_t(src.BytesPerLine() * src.nHeight), 1);
    dst.bytes.resize(std::size_t(dst.BytesPerLine() * dst.nHeight));
    EXPECT_EQ(Scale(src, dst), 0);
    // The ratio of 300 to 100 makes a step of three pixels. The sizes would give 9 * 4096 / 2 =
    // 18432 and, rounded, index 5.
    EXPECT_EQ(dst.bytes[1], src.bytes[3]); // by the sizes it would be the fifth pixel
    // The second row comes from row 3, the last of the source, where the sizes would lead to row
    // 2.
    EXPECT_EQ(dst.bytes[std::size_t(dst.BytesPerLine())], src.bytes[std::size_t(3 * src.BytesPerLine())]);
}

TEST(comScaleRGB, RefusesOtherImages)
{
    Image good{Format::RGB, 4, 4, 0, Bytes(100)};
    Image bad[] = {{Format::NONE, 4, 4, 0, Bytes(100)},
                   {Format::RGB, 0, 4, 0, Bytes(100)},
                   {Format::RGB, 4, 0, 0, Bytes(100)},
                   {Format::RGB, 4, 4}};
    // Each bad image is tried on both sides against a good one, so that neither check can hide
    // behind the other.
    for (Image &image : bad) {
        EXPECT_EQ(Scale(image, good), ERR_BADVALUE) << "source " << &image - bad;
        EXPECT_EQ(Scale(good, image), ERR_BADVALUE) << "destination " << &image - bad;
    }
    // Both formats are accepted as sources in the test above, but not as destinations.
    for (const Format format : {Format::RGBX, Format::BGR}) {
        Image dst{format, 4, 4, 0, Bytes(100)};
        EXPECT_EQ(Scale(good, dst), ERR_BADVALUE);
    }
}
