/*
 * Checks RotateImageRightAngle against a slow model that looks up one pixel at a time. RandomPage
 * makes a source, Rotate hands a copy of it to the library, to be turned into a new block or in
 * place, and ExpectTurned compares the sizes and pixels that come back with the source. The later
 * tests call with an angle of zero, a block that is too small, a depth or angle that is not
 * handled, and too little memory.
 */
#include "base/Rotate.h"

#include "base/Memory.h"
#include "support/RandomBytes.h"
#include "support/ScarceMemory.h"

#include <cstring>
#include <gtest/gtest.h>

namespace
{
using Bytes = std::vector<std::uint8_t>;

struct Page {
    int nBits = 8, nWidth = 0, nHeight = 0, nBytesPerLine = 0;
    Bytes bytes;

    // Black and white keeps the leftmost pixel in the highest bit: x = 10 is byte 1 shifted right
    // by 5. Deeper pixels are copied into a zeroed number, so 24 bits leave its fourth byte zero.
    std::uint32_t At(int x, int y) const
    {
        const std::uint8_t *pRow = bytes.data() + std::ptrdiff_t(y) * nBytesPerLine;
        if (nBits == 1)
            return pRow[x / 8] >> (7 - x % 8) & 1;
        std::uint32_t unPixel = 0;
        std::memcpy(&unPixel, pRow + x * nBits / 8, std::size_t(nBits / 8));
        return unPixel;
    }
};

Page RandomPage(int nBits, int nWidth, int nHeight, int nPadding)
{
    // Rows are rounded up to whole bytes before the padding: 9 pixels of 1 bit with a padding of 3
    // take 2 + 3 = 5 bytes.
    const int nBytesPerLine = (nBits * nWidth + 7) / 8 + nPadding;
    return {nBits, nWidth, nHeight, nBytesPerLine,
            RandomBytes(std::size_t(nBytesPerLine) * std::size_t(nHeight), unsigned(nWidth + 1))};
}

// The page comes by value because turning in place writes over its bytes, and the caller still
// compares with the source. When the call fails, the bytes of the result stay empty.
Page Rotate(Page page, std::uint32_t unAngle, bool bInPlace, std::int32_t *plResult)
{
    Page turned;
    std::uint8_t *pMade = nullptr, *pPage = page.bytes.data();
    std::uint8_t **ppDst = bInPlace ? &pPage : &pMade;
    *plResult = RotateImageRightAngle(pPage, ppDst, std::uint32_t(page.nBits), std::uint32_t(page.nWidth), page.nHeight,
                                      std::uint32_t(page.nBytesPerLine), &turned.nBytesPerLine, &turned.nWidth,
                                      &turned.nHeight, unAngle);
    turned.nBits = page.nBits;
    // The copy must come before FreeMemory, since *ppDst can be that same block.
    if (*plResult == 0)
        turned.bytes.assign(*ppDst, *ppDst + std::ptrdiff_t(turned.nHeight) * turned.nBytesPerLine);
    FreeMemory(pMade);
    return turned;
}

// The definition, pixel by pixel. Black and white counts the bits that fill up a row, and loses the rows that make no
// byte: they come to lie left of the page, or right of it.
void ExpectTurned(const Page &src, const Page &turned, std::uint32_t unAngle)
{
    const int nWidth = src.nBits == 1 ? 8 * src.nBytesPerLine : src.nWidth;
    const bool bQuarter = unAngle != ANGLE_180;
    // 300x130 in 1 bit without padding has 38 bytes a row and counts as 304 wide; a quarter turn
    // makes it 128 wide, 304 high and 16 bytes a row. Quarter turns drop the padding, a half turn
    // keeps the row length.
    ASSERT_EQ(turned.nWidth, !bQuarter ? nWidth : src.nBits == 1 ? src.nHeight / 8 * 8 : src.nHeight);
    ASSERT_EQ(turned.nHeight, bQuarter ? nWidth : src.nHeight);
    ASSERT_EQ(turned.nBytesPerLine, bQuarter ? turned.nWidth * src.nBits / 8 : src.nBytesPerLine);
    for (int y = 0; y < turned.nHeight; ++y)
        for (int x = 0; x < turned.nWidth; ++x) {
            // At 90 degrees the top row is the rightmost column of the source read downwards, at
            // 270 the leftmost column read upwards.
            const std::uint32_t unExpected = unAngle == ANGLE_90    ? src.At(nWidth - 1 - y, x)
                                             : unAngle == ANGLE_180 ? src.At(nWidth - 1 - x, src.nHeight - 1 - y)
                                                                    : src.At(y, src.nHeight - 1 - x);
            ASSERT_EQ(turned.At(x, y), unExpected) << x << ", " << y;
        }
}
} // namespace

TEST(RotateImageRightAngle, PutsEveryPixelInItsPlace)
{
    std::vector<std::pair<int, int>> sizes = {{300, 130}, {515, 270}};
    for (int nWidth = 1; nWidth < 36; ++nWidth)
        sizes.push_back({nWidth, 8 + nWidth * 5 % 33}); // seven rows of black and white would turn into nothing
    for (const int nBits : {1, 8, 24, 32})
        for (const std::uint32_t unAngle : {ANGLE_90, ANGLE_180, ANGLE_270})
            for (const auto &[nWidth, nHeight] : sizes)
                for (const int nPadding : {0, 3}) {
                    SCOPED_TRACE(testing::Message() << nBits << " bits, angle " << unAngle << ", " << nWidth << "x"
                                                    << nHeight << ", padding " << nPadding);
                    const Page src = RandomPage(nBits, nWidth, nHeight, nPadding);
                    std::int32_t lResult = -1;
                    const Page turned = Rotate(src, unAngle, false, &lResult);
                    ASSERT_EQ(lResult, 0);
                    ASSERT_NO_FATAL_FAILURE(ExpectTurned(src, turned, unAngle));
                    // Whole blocks are compared here, so after a half turn the padding bytes must
                    // agree too.
                    ASSERT_EQ(Rotate(src, unAngle, true, &lResult).bytes, turned.bytes) << "in place";
                }
}

TEST(RotateImageRightAngle, CopiesAPageThatStandsUpright)
{
    const Page src = RandomPage(24, 7, 5, 2);
    for (const bool bInPlace : {false, true}) {
        std::int32_t lResult = -1;
        const Page copy = Rotate(src, 0, bInPlace, &lResult);
        EXPECT_EQ(copy.bytes, src.bytes);
        EXPECT_EQ(copy.nWidth, 7);
        EXPECT_EQ(copy.nBytesPerLine, 23);
    }
}

TEST(RotateImageRightAngle, TurnsIntoABlockThatIsTooSmall)
{
    const Page src = RandomPage(8, 3, 2, 0);
    // One byte cannot hold the six of the result. The call gets the address of the pointer and can
    // put another block there, so pBlock is what has to be read and freed afterwards.
    auto *pBlock = static_cast<std::uint8_t *>(AllocateMemory(nullptr, 1, 0));
    std::int32_t nBytesPerLine, nWidth, nHeight;
    EXPECT_EQ(RotateImageRightAngle(const_cast<std::uint8_t *>(src.bytes.data()), &pBlock, 8, 3, 2, 3, &nBytesPerLine,
                                    &nWidth, &nHeight, ANGLE_90),
              0);
    const Bytes &b = src.bytes;
    EXPECT_EQ(Bytes(pBlock, pBlock + 6), (Bytes{b[2], b[5], b[1], b[4], b[0], b[3]}));
    FreeMemory(pBlock);
}

// Success is reported all the same: a new block holds 2 rows of 6 zero bytes, a page in place
// keeps its bytes, and the three sizes stay at 7.
TEST(RotateImageRightAngle, LeavesWhatItDoesNotKnow)
{
    constexpr struct {
        std::uint32_t unBits, unAngle;
    } CASES[] = {{8, 45}, {16, ANGLE_90}};
    for (const auto &c : CASES) {
        Bytes src(12, 99);
        std::uint8_t *pDst = nullptr, *pSrc = src.data();
        std::int32_t nBytesPerLine = 7, nWidth = 7, nHeight = 7;
        EXPECT_EQ(RotateImageRightAngle(pSrc, &pDst, c.unBits, 3, 2, 6, &nBytesPerLine, &nWidth, &nHeight, c.unAngle),
                  0);
        EXPECT_EQ(Bytes(pDst, pDst + 12), Bytes(12));
        FreeMemory(pDst);
        EXPECT_EQ(RotateImageRightAngle(pSrc, &pSrc, c.unBits, 3, 2, 6, &nBytesPerLine, &nWidth, &nHeight, c.unAngle),
                  0);
        EXPECT_EQ(src, Bytes(12, 99));
        EXPECT_EQ(nBytesPerLine + nWidth + nHeight, 21);
    }
}

TEST(RotateImageRightAngle, SaysWhenThereIsNoMemory)
{
    Bytes src(6);
    std::int32_t nUnused;
    std::uint8_t *pDst = nullptr;
    const auto rotate = [&](std::uint32_t unWidth, int nHeight) {
        return RotateImageRightAngle(src.data(), &pDst, 8, unWidth, nHeight, unWidth, &nUnused, &nUnused, &nUnused,
                                     ANGLE_90);
    };
    // Tried before ScarceMemory is set up, so the refusal comes from the size alone.
    EXPECT_EQ(rotate(65536, 65537), SS_LOWMEMORY); // in 32 bits it would be one row
    const ScarceMemory scarce(0);
    EXPECT_EQ(rotate(3, 2), SS_LOWMEMORY);
    EXPECT_EQ(pDst, nullptr);
}
