/*
 * Checks the conversions between packed one-bit pages, gray maps and color pixels. A random page
 * is spread to one byte per pixel and packed again, which ties the two directions together, while
 * the threshold, the channel weights and the gray range are pinned by small tables. Other tests
 * cover short memory and refused arguments. Results that the functions allocate themselves belong
 * to a pool owner, whom the tests release at the end.
 */
#include "image/wt/WTImage.h"

#include "image/wt/WTPool.h"
#include "support/DebugLog.h"
#include "support/RandomBytes.h"
#include "support/ScarceMemory.h"

#include <gtest/gtest.h>
#include <vector>

namespace
{
using Bytes = std::vector<std::uint8_t>;
} // namespace

TEST(WTImage, SpreadsAPageAndPacksItAgain)
{
    // The widths lie around byte borders, with an empty row as the smallest. For 203, a packed row
    // takes (203 + 7) / 8 = 26 bytes plus 2 of padding, and a gray row 206 bytes.
    for (int nWidth : {0, 1, 7, 8, 9, 16, 31, 203}) {
        SCOPED_TRACE(nWidth);
        const int nHeight = 9, nPacked = (nWidth + 7) / 8 + 2, nBytesPerLine = nWidth + 3;
        // The padding is random as well, so bits past the width that leak into the map show up.
        Bytes page = RandomBytes(std::size_t(nPacked) * nHeight, unsigned(nWidth));
        WTImage source, map;
        source.pPixels = page.data();
        source.iWidth = nWidth;
        source.iHeight = nHeight;
        source.iBytesPerLine = nPacked;
        source.wXRes = 300;
        source.wYRes = 200;
        map.iAllocMode = WT_POOLBLOCK;
        map.ullOwner = OWNER_FLRmain;
        ASSERT_EQ(WTBWTo2ValueGray(&source, &map, nBytesPerLine), WT_SUCCESS);
        EXPECT_EQ(map.iWidth, nWidth);
        EXPECT_EQ(map.iHeight, nHeight);
        EXPECT_EQ(map.byBitsPerPixel, 8);
        // One sum checks both resolutions: 300 * 1000 + 200.
        EXPECT_EQ(map.wXRes * 1000 + map.wYRes, 300200);
        for (int y = 0; y < nHeight; ++y)
            for (int x = 0; x < nBytesPerLine; ++x) {
                // The leftmost pixel is the highest bit: x = 9 is bit 0x40 of byte 1. A set bit
                // becomes 128, while a clear bit and the padding of the map become 0.
                const bool bWhite = x < nWidth && (source.Row(y)[x / 8] & (0x80 >> x % 8));
                ASSERT_EQ(map.Row(y)[x], bWhite ? 128 : 0) << x << ' ' << y;
            }

        // Packing doesn't bring the random padding back: it sets these bits up to the end of the
        // packed row, for width 7 bits 7 to 23.
        Bytes expected = page; // with the bits past the width set
        for (int y = 0; y < nHeight; ++y)
            for (int x = nWidth; x < 8 * nPacked; ++x)
                expected[std::size_t(y * nPacked + x / 8)] |= 0x80 >> x % 8;
        // A null pointer asks the function to allocate the page; a pointer that is already set, as
        // in the next test, is written through.
        std::uint8_t *pPacked = nullptr;
        ASSERT_EQ(WTGrayToBW_V2({map.pPixels, nWidth, nHeight, nBytesPerLine, Format::GRAY}, nPacked, &pPacked),
                  WT_SUCCESS);
        EXPECT_EQ(Bytes(pPacked, pPacked + expected.size()), expected);
        PoolFreeOwner(1, OWNER_FLRmain);
    }
}

TEST(WTImage, ErasesFromThirtyThreeOn)
{
    // One pixel for each gray value shows the exact threshold: 32 stays black and 33 is the first
    // white.
    Bytes map(256);
    for (int i = 0; i < 256; ++i)
        map[std::size_t(i)] = std::uint8_t(i);
    Bytes page(32);
    std::uint8_t *pPage = page.data();
    ASSERT_EQ(WTGrayToBW_V2({map.data(), 256, 1, 256, Format::GRAY}, 32, &pPage), WT_SUCCESS);
    for (int i = 0; i < 256; ++i)
        EXPECT_EQ((page[std::size_t(i) / 8] & (0x80 >> i % 8)) != 0, i >= 33) << i;
}

TEST(WTImage, SaysWhenMemoryIsShort)
{
    const DebugLog log(LOG_PLAIN);
    const ScarceMemory memory(0);
    Bytes page(10);
    WTImage source, map;
    source.pPixels = page.data();
    source.iWidth = 8;
    source.iHeight = 10;
    source.iBytesPerLine = 1;
    // Both kinds of block must report the shortage, not just the pooled one.
    for (std::uint32_t unMode : {WT_POOLBLOCK, WT_PLAINBLOCK}) {
        map.iAllocMode = unMode;
        EXPECT_EQ(WTBWTo2ValueGray(&source, &map, 8), WT_LOWMEMORY);
    }
    EXPECT_NE(log.Text().find("]\n Return ERROR (WT_LOWMEMORY)!\n"), std::string::npos);
    std::uint8_t *pPage = nullptr;
    EXPECT_EQ(WTGrayToBW_V2({page.data(), 1, 10, 1, Format::GRAY}, 1, &pPage), WT_LOWMEMORY);
    // A negative height is answered like a shortage of memory, not as a bad argument.
    EXPECT_EQ(WTGrayToBW_V2({page.data(), 1, -10, 1, Format::GRAY}, 1, &pPage), WT_LOWMEMORY);
}

TEST(WTColorToGray, WeighsTheChannels)
{
    // The weighted mean is rounded to the nearest: 61 / 3 gives 20, 62 / 3 gives 21, and 2 / 4
    // goes up to 1. In the last row the weights add up to 3000000000, more than a signed 32-bit
    // number holds, and 330000000000 / 3000000000 is 110.
    constexpr struct {
        int aiWeights[3];
        std::uint8_t abyColor[3], byGray;
    } COLORS[] = {
        {{1, 1, 1}, {10, 20, 31}, 20},
        {{1, 1, 1}, {10, 20, 32}, 21},
        {{3, 6, 1}, {255, 255, 255}, 255},
        {{3, 6, 1}, {10, 20, 30}, 18},
        {{0, 0, 7}, {10, 20, 30}, 30},
        {{2, 1, 1}, {1, 0, 0}, 1},
        {{2000000000, 0, 1000000000}, {100, 200, 130}, 110},
    };
    for (const auto &c : COLORS) {
        // Mode 2 fills the caller's buffer, whose size is passed in iSize; mode 1 allocates and
        // stores the new pointer, so the same argument then takes the address of a pointer.
        std::uint8_t byGray = 99, *pGray = nullptr;
        std::int32_t iSize = 1;
        EXPECT_EQ(
            WTColorToGray(1, c.abyColor, &byGray, &iSize, 2, 1, 1, c.aiWeights[0], c.aiWeights[1], c.aiWeights[2], 0),
            WT_SUCCESS);
        EXPECT_EQ(byGray, c.byGray);
        EXPECT_EQ(WTColorToGray(1, c.abyColor, &pGray, nullptr, 1, 1, 1, c.aiWeights[0], c.aiWeights[1], c.aiWeights[2],
                                OWNER_FLRmain),
                  WT_SUCCESS);
        EXPECT_EQ(*pGray, c.byGray);
    }
    PoolFreeOwner(1, OWNER_FLRmain);
}

TEST(WTColorToGray, RefusesBeforeItWrites)
{
    const Bytes color(12, 200);
    constexpr struct {
        std::uint32_t unMode;
        int nWidth, nSize, aiWeights[3], nResult;
    } CALLS[] = {
        {2, 2, 3, {1, 1, 1}, WT_BUFFERTOOSMALL}, {2, -2, 4, {1, 1, 1}, WT_PARAERROR},
        {2, 2, 4, {1, -1, 1}, WT_PARAERROR},     {2, 2, 4, {0, 0, 0}, WT_BADVALUE},
        {3, 2, 4, {1, 1, 1}, WT_BADVALUE},
    };
    for (const auto &c : CALLS) {
        // Two by two pixels need 4 gray bytes. The 9s must survive each refusal, which shows that
        // arguments are checked before the first write.
        Bytes gray(4, 9);
        std::int32_t iSize = c.nSize;
        EXPECT_EQ(WTColorToGray(1, color.data(), gray.data(), &iSize, c.unMode, c.nWidth, 2, c.aiWeights[0],
                                c.aiWeights[1], c.aiWeights[2], 0),
                  c.nResult);
        EXPECT_EQ(gray, Bytes(4, 9));
    }
}

TEST(WTGrayRangeToBW, SetsBitsInsideTheRange)
{
    // Two rows of nine pixels, so each row spills one pixel into a second byte. For 16 to 32, both
    // ends included, pixels 1 to 4 of the first row give 0x78 and its ninth gives 0x80. A reversed
    // range matches nothing but still succeeds.
    const Bytes gray = {15, 16, 17, 31, 32, 33, 0, 255, 16, 16, 0, 0, 0, 0, 0, 0, 0, 32};
    constexpr struct {
        int nLow, nHigh;
        std::uint8_t abyPage[4];
    } RANGES[] = {{16, 32, {0x78, 0x80, 0x80, 0x80}}, {16, 16, {0x40, 0x80, 0x80, 0}}, {32, 16, {0, 0, 0, 0}}};
    for (const auto &c : RANGES) {
        std::uint8_t *pPage = nullptr;
        std::uint32_t unBytesPerLine = 0;
        ASSERT_EQ(WTGrayRangeToBW(2, &pPage, &unBytesPerLine, gray.data(), 9, 2, c.nLow, c.nHigh, OWNER_FLRmain),
                  WT_SUCCESS);
        EXPECT_EQ(unBytesPerLine, 2u);
        EXPECT_EQ(Bytes(pPage, pPage + 4), Bytes(c.abyPage, c.abyPage + 4));
    }
    PoolFreeOwner(2, OWNER_FLRmain);
}
