/*
 * Checks ResizeNearestConvert and ResizeBilinearConvert on packed pages by computing each expected
 * pixel directly from the source. Nearest takes one whole source pixel; bilinear mixes four, and
 * its result here is gray. Colour turns to gray through Weighed in both. Each test loops over the
 * source layouts and several sizes, smaller and larger than the 23 x 17 source, and the last one
 * covers refused formats and missing memory.
 */
#include "image/scale/Resize.h"

#include "Quillmarch.h"
#include "support/RandomBytes.h"
#include "support/ScarceMemory.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace
{
using Bytes = std::vector<std::uint8_t>;

struct Layout {
    std::uint32_t unMode;
    // nRed is the offset of red within a pixel; green and blue follow it.
    int nPixel, nRed;
};
constexpr Layout LAYOUTS[] = {{GRAYIMAGE, 1, 0}, {COLORIMAGE, 3, 0}, {COLORIMAGE_RGBX, 4, 0}, {COLORIMAGE_XRGB, 4, 1}};
constexpr int WIDTH = 23, HEIGHT = 17;

int Weighed(int nRed, int nGreen, int nBlue)
{
    // The weights add up to 32, so white stays 255 and equal channels keep their value.
    return (10 * nRed + 19 * nGreen + 3 * nBlue) / 32;
}

// blend(x, y) gives the two neighbours and their weights out of 128.
int BlendPlainly(const Bytes &src, const Layout &from, int nChannel, int nWidth, int nHeight, int x, int y)
{
    // Positions are counted in 128ths of a source pixel. For x = 3 of 10 columns, s = 3 * 23 * 128
    // / 10 = 883, which is column 6 with 115 parts of 128 from column 7.
    const int s = x * WIDTH * 128 / nWidth, t = y * HEIGHT * 128 / nHeight, fx = s % 128, fy = t % 128;
    const auto p = [&](int i, int j) {
        // Past the last column or row the last one is repeated, so the blend there is of equal
        // pixels.
        i = std::min(i, WIDTH - 1);
        j = std::min(j, HEIGHT - 1);
        return src[std::size_t((j * WIDTH + i) * from.nPixel + nChannel)];
    };
    // The four weights add up to 128 * 128 = 16384.
    return (p(s / 128, t / 128) * (128 - fx) * (128 - fy) + p(s / 128 + 1, t / 128) * fx * (128 - fy) +
            p(s / 128, t / 128 + 1) * (128 - fx) * fy + p(s / 128 + 1, t / 128 + 1) * fx * fy) /
           16384;
}
} // namespace

TEST(ResizeNearestConvert, TakesWholePixels)
{
    for (const Layout &from : LAYOUTS)
        for (const Layout &to : LAYOUTS)
            for (const auto &[nWidth, nHeight] : {std::pair{10, 7}, {1, 1}, {40, 31}}) {
                SCOPED_TRACE(testing::Message() << from.unMode << " to " << to.unMode << ", " << nWidth);
                const Bytes src = RandomBytes(std::size_t(WIDTH * HEIGHT * from.nPixel), 1);
                Bytes dst(std::size_t(nWidth * nHeight * to.nPixel), 77), expected = dst;
                for (int y = 0; y < nHeight; ++y)
                    for (int x = 0; x < nWidth; ++x) {
                        // The row is rounded down before it is multiplied by WIDTH: y = 3 of 7
                        // gives 3 * 17 / 7 = 7, and so the start of row 7. Multiplying first would
                        // land in the middle of some row.
                        const std::uint8_t *pFrom =
                            &src[std::size_t((y * HEIGHT / nHeight * WIDTH + x * WIDTH / nWidth) * from.nPixel)];
                        std::uint8_t *pTo = &expected[std::size_t((y * nWidth + x) * to.nPixel)];
                        // Gray to colour and whatever goes to four bytes per pixel have no branch
                        // here: the call returns 0 and the destination must keep its 77s.
                        if (from.nPixel == 1 && to.nPixel == 1)
                            *pTo = *pFrom;
                        else if (from.nPixel > 1 && to.nPixel == 1)
                            *pTo = std::uint8_t(Weighed(pFrom[from.nRed], pFrom[from.nRed + 1], pFrom[from.nRed + 2]));
                        else if (from.nPixel > 1 && to.nPixel == 3)
                            std::copy_n(pFrom + from.nRed, 3, pTo);
                    }
                ASSERT_EQ(ResizeNearestConvert(PackedView(src.data(), WIDTH, HEIGHT, FormatOfMode(from.unMode)),
                                               PackedView(dst.data(), nWidth, nHeight, FormatOfMode(to.unMode))),
                          0);
                ASSERT_EQ(dst, expected);
            }
}

TEST(ResizeBilinearConvert, BlendsFourPixelsToGray)
{
    for (const Layout &from : LAYOUTS)
        for (const auto &[nWidth, nHeight] : {std::pair{10, 7}, {1, 1}, {WIDTH, HEIGHT}, {40, 31}}) {
            SCOPED_TRACE(testing::Message() << from.unMode << ", " << nWidth);
            const Bytes src = RandomBytes(std::size_t(WIDTH * HEIGHT * from.nPixel), 1);
            Bytes dst(std::size_t(nWidth * nHeight)), expected;
            for (int y = 0; y < nHeight; ++y)
                for (int x = 0; x < nWidth; ++x) {
                    // The sizes are structured bindings, which not every compiler lets a lambda
                    // capture directly, so they are copied under the same names.
                    const auto blend = [&, nWidth = nWidth, nHeight = nHeight](int nChannel) {
                        return BlendPlainly(src, from, nChannel, nWidth, nHeight, x, y);
                    };
                    // Each channel is blended and rounded down by itself before the three are
                    // weighed. Weighing the four pixels first could give a different last digit.
                    expected.push_back(std::uint8_t(
                        from.nPixel == 1 ? blend(0)
                                         : Weighed(blend(from.nRed), blend(from.nRed + 1), blend(from.nRed + 2))));
                }
            ASSERT_EQ(ResizeBilinearConvert(PackedView(src.data(), WIDTH, HEIGHT, FormatOfMode(from.unMode)),
                                            PackedView(dst.data(), nWidth, nHeight)),
                      0);
            ASSERT_EQ(dst, expected);
        }
}

TEST(ResizeBilinearConvert, RepeatsTheLastColumn)
{
    const Bytes src = {0, 128, 0, 128};
    Bytes dst(8);
    EXPECT_EQ(ResizeBilinearConvert(PackedView(src.data(), 4, 1), PackedView(dst.data(), 8, 1)), 0);
    // Column 1 lies halfway between 0 and 128 and gives 64. Column 7 lies at 3.5, where the
    // missing right neighbour is replaced by column 3, so it stays 128.
    EXPECT_EQ(dst, (Bytes{0, 64, 128, 64, 0, 64, 128, 128}));
}

TEST(Resize, RefusesFormatsAndWantOfMemory)
{
    Bytes src(16), dst(16);
    const Page from = PackedView(src.data(), 2, 2), to = PackedView(dst.data(), 2, 2);
    for (const Format format : {Format::NONE, Format::BW, Format::BGR}) {
        const Page other = PackedView(dst.data(), 2, 2, format);
        // The same odd format is tried as source and as target, and for the bilinear call as
        // source.
        EXPECT_EQ(ResizeNearestConvert(other, to), ERR_BADVALUE);
        EXPECT_EQ(ResizeNearestConvert(from, other), ERR_BADVALUE);
        EXPECT_EQ(ResizeBilinearConvert(other, to), ERR_BADVALUE);
    }
    // From here on no block can be had. The formats are valid, so the answer must be the want of
    // memory and not the format error.
    const ScarceMemory scarce(0);
    EXPECT_EQ(ResizeNearestConvert(from, to), ERR_LOWMEMORY);
    EXPECT_EQ(ResizeBilinearConvert(from, to), ERR_LOWMEMORY);
}
