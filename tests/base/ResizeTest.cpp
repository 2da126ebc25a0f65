/*
 * Compares the two image resizers with plain reference calculations, over pixel layouts and sizes
 * that shrink, keep or enlarge the picture. The nearest variant copies or converts whole pixels,
 * the bilinear one blends four neighbours and yields gray. Both write through a pointer to the
 * destination pointer: a buffer given there is filled, and for null one is made that the caller
 * frees with FreeMemory.
 */
#include "base/Resize.h"

#include "Quillmarch.h"
#include "support/RandomBytes.h"
#include "support/ScarceMemory.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace
{
using Bytes = std::vector<std::uint8_t>;

// nPixel is the number of bytes per pixel and nRed the offset of red in it, with green and blue
// following. XRGB has its unused byte in front, so red is at 1.
struct Layout {
    std::uint32_t unMode;
    int nPixel, nRed;
};
constexpr Layout LAYOUTS[] = {{GRAYIMAGE, 1, 0}, {COLORIMAGE, 3, 0}, {COLORIMAGE_RGBX, 4, 0}, {COLORIMAGE_XRGB, 4, 1}};
constexpr int WIDTH = 23, HEIGHT = 17;

int Weighed(int nRed, int nGreen, int nBlue)
{
    // The weights add up to 32, so equal channels keep their value. The division cuts off: pure
    // red of 255 gives 2550 / 32 = 79.
    return (10 * nRed + 19 * nGreen + 3 * nBlue) / 32;
}

// blend(x, y) gives the two neighbours and their weights out of 128.
int BlendPlainly(const Bytes &src, const Layout &from, int nChannel, int nWidth, int nHeight, int x, int y)
{
    // Positions are in 128ths of a source pixel. For x = 3 at a width of 10, s = 3 * 23 * 128 / 10
    // = 883, which is column 6 and a rest of 115: column 7 weighs 115 and column 6 weighs 13.
    const int s = x * WIDTH * 128 / nWidth, t = y * HEIGHT * 128 / nHeight, fx = s % 128, fy = t % 128;
    const auto p = [&](int i, int j) {
        // Past the right or lower edge the last pixel is repeated, since s / 128 + 1 may lie one
        // beyond it.
        i = std::min(i, WIDTH - 1);
        j = std::min(j, HEIGHT - 1);
        return src[std::size_t((j * WIDTH + i) * from.nPixel + nChannel)];
    };
    // The four weights add up to 128 * 128 = 16384, and the sum is divided just once, so nothing
    // is cut off in between.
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
                // Both buffers start at 77. Pairs without a branch below, gray to colour and
                // colour to four bytes, must leave the destination untouched.
                Bytes dst(std::size_t(nWidth * nHeight * to.nPixel), 77), expected = dst;
                for (int y = 0; y < nHeight; ++y)
                    for (int x = 0; x < nWidth; ++x) {
                        // The source position is rounded down: at a width of 10, column 9 takes
                        // source column 9 * 23 / 10 = 20.
                        const std::uint8_t *pFrom =
                            &src[std::size_t((y * HEIGHT / nHeight * WIDTH + x * WIDTH / nWidth) * from.nPixel)];
                        std::uint8_t *pTo = &expected[std::size_t((y * nWidth + x) * to.nPixel)];
                        if (from.nPixel == 1 && to.nPixel == 1)
                            *pTo = *pFrom;
                        else if (from.nPixel > 1 && to.nPixel == 1)
                            *pTo = std::uint8_t(Weighed(pFrom[from.nRed], pFrom[from.nRed + 1], pFrom[from.nRed + 2]));
                        else if (from.nPixel > 1 && to.nPixel == 3)
                            std::copy_n(pFrom + from.nRed, 3, pTo);
                    }
                std::uint8_t *pDst = dst.data();
                ASSERT_EQ(
                    ResizeNearestConvert(src.data(), WIDTH, HEIGHT, from.unMode, nWidth, nHeight, to.unMode, &pDst), 0);
                ASSERT_EQ(dst, expected);
            }
}

TEST(ResizeBilinearConvert, BlendsFourPixelsToGray)
{
    // At the unchanged size the rests are 0, so the blend gives back the source pixel itself.
    for (const Layout &from : LAYOUTS)
        for (const auto &[nWidth, nHeight] : {std::pair{10, 7}, {1, 1}, {WIDTH, HEIGHT}, {40, 31}}) {
            SCOPED_TRACE(testing::Message() << from.unMode << ", " << nWidth);
            const Bytes src = RandomBytes(std::size_t(WIDTH * HEIGHT * from.nPixel), 1);
            Bytes dst(std::size_t(nWidth * nHeight)), expected;
            for (int y = 0; y < nHeight; ++y)
                for (int x = 0; x < nWidth; ++x) {
                    const auto blend = [&, nWidth = nWidth, nHeight = nHeight](int nChannel) {
                        return BlendPlainly(src, from, nChannel, nWidth, nHeight, x, y);
                    };
                    // Channels are blended first and weighed afterwards. Both steps cut off
                    // fractions, so the other order could differ by one.
                    expected.push_back(std::uint8_t(
                        from.nPixel == 1 ? blend(0)
                                         : Weighed(blend(from.nRed), blend(from.nRed + 1), blend(from.nRed + 2))));
                }
            std::uint8_t *pDst = dst.data();
            ASSERT_EQ(ResizeBilinearConvert(src.data(), WIDTH, HEIGHT, from.unMode, nWidth, nHeight, &pDst), 0);
            ASSERT_EQ(dst, expected);
        }
}

TEST(ResizeBilinearConvert, RepeatsTheLastColumn)
{
    const Bytes src = {0, 128, 0, 128};
    Bytes dst(8);
    std::uint8_t *pDst = dst.data();
    EXPECT_EQ(ResizeBilinearConvert(src.data(), 4, 1, GRAYIMAGE, 8, 1, &pDst), 0);
    // Each step is half a source pixel, so odd columns are the mean of two neighbours. The last
    // has no right neighbour and blends 128 with itself.
    EXPECT_EQ(dst, (Bytes{0, 64, 128, 64, 0, 64, 128, 128}));
}

TEST(Resize, MakesItsDestination)
{
    const Bytes src(16, 255);
    // Combined modes and gray to colour are accepted and convert nothing.
    constexpr struct {
        std::uint32_t unFrom, unTo;
        std::uint8_t byExpected;
    } CASES[] = {{GRAYIMAGE, GRAYIMAGE, 255}, {GRAYIMAGE, COLORIMAGE, 0}, {24, GRAYIMAGE, 0}, {COLORIMAGE, 8, 0}};
    for (const auto &c : CASES) {
        SCOPED_TRACE(testing::Message() << c.unFrom << " to " << c.unTo);
        std::uint8_t *pDst = nullptr;
        EXPECT_EQ(ResizeNearestConvert(src.data(), 2, 2, c.unFrom, 2, 2, c.unTo, &pDst), 0);
        // The zeros show that a buffer made by the function is cleared even where nothing is
        // converted into it.
        EXPECT_EQ(Bytes(pDst, pDst + 4), Bytes(4, c.byExpected));
        FreeMemory(pDst);
    }
}

TEST(Resize, RefusesModesAndWantOfMemory)
{
    Bytes src(16);
    std::uint8_t *pDst = nullptr;
    for (const std::uint32_t unMode : {0u, 1u, 3u, 6u, 32u}) {
        EXPECT_EQ(ResizeNearestConvert(src.data(), 2, 2, unMode, 2, 2, GRAYIMAGE, &pDst), ERR_BADVALUE) << unMode;
        EXPECT_EQ(ResizeNearestConvert(src.data(), 2, 2, GRAYIMAGE, 2, 2, unMode, &pDst), ERR_BADVALUE) << unMode;
        EXPECT_EQ(ResizeBilinearConvert(src.data(), 2, 2, unMode, 2, 2, &pDst), ERR_BADVALUE) << unMode;
    }
    EXPECT_EQ(ResizeNearestConvert(src.data(), 2, 2, GRAYIMAGE, 2, 2, GRAYIMAGE, nullptr), ERR_BADVALUE);
    // 65536 * 65536 is 2^32, one more than 32 bits can hold, so the size has to be refused instead
    // of wrapping to 0.
    EXPECT_EQ(ResizeBilinearConvert(src.data(), 2, 2, GRAYIMAGE, 65536, 65536, &pDst), ERR_LOWMEMORY);
    // Whatever a failing call has already made must be given back: the destination stays null and
    // no block is left alive.
    for (const int nBlocks : {0, 1}) {
        const ScarceMemory scarce(nBlocks);
        EXPECT_EQ(ResizeNearestConvert(src.data(), 2, 2, GRAYIMAGE, 2, 2, GRAYIMAGE, &pDst), ERR_LOWMEMORY);
        EXPECT_EQ(ResizeBilinearConvert(src.data(), 2, 2, GRAYIMAGE, 2, 2, &pDst), ERR_LOWMEMORY);
        EXPECT_EQ(pDst, nullptr);
        EXPECT_EQ(ScarceMemory::Live(), 0);
    }
}
