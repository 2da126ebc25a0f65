/*
 * Turns random pages by right angles and checks the result against a definition written out pixel
 * by pixel. RandomPage makes the source, the helper Rotate runs the call into a new block or over
 * the page's own memory, and ExpectTurned compares source and result. The later tests look at the
 * edges: an upright page, a block that is too small, lines that don't match their width, unknown
 * formats and angles, and a lack of memory.
 */
#include "image/scale/Rotate.h"

#include "support/Pages.h"
#include "support/RandomBytes.h"
#include "support/ScarceMemory.h"

#include <cstring>
#include <gtest/gtest.h>

namespace
{
using Bytes = std::vector<std::uint8_t>;

struct Image {
    int nBits = 8, nWidth = 0, nHeight = 0, nBytesPerLine = 0;
    Bytes bytes;

    ConstPage View() const
    {
        // A bit count other than 1, 8 or 24 counts as RGBX, so the 32-bit pages of the tests need
        // no case of their own.
        const Format format = nBits == 1    ? Format::BW
                              : nBits == 8  ? Format::GRAY
                              : nBits == 24 ? Format::RGB
                                            : Format::RGBX;
        return {bytes.data(), nWidth, nHeight, nBytesPerLine, format};
    }

    // Gives a pixel as one number that can be compared. In black and white the highest bit of a
    // byte is the leftmost pixel: x = 10 reads byte 1 and shifts it right by 5.
    std::uint32_t At(int x, int y) const
    {
        const std::uint8_t *pRow = bytes.data() + std::ptrdiff_t(y) * nBytesPerLine;
        if (nBits == 1)
            return pRow[x / 8] >> (7 - x % 8) & 1;
        // Starts at zero because the copy fills just one, three or four of its bytes, and
        // leftovers would spoil the comparison.
        std::uint32_t unPixel = 0;
        std::memcpy(&unPixel, pRow + x * nBits / 8, std::size_t(nBits / 8));
        return unPixel;
    }
};

// The padding comes on top of the bytes that the pixels need, rounded up: 24 bits, 7 pixels and a
// padding of 2 give 21 + 2 = 23 bytes per line.
Image RandomPage(int nBits, int nWidth, int nHeight, int nPadding)
{
    const int nBytesPerLine = (nBits * nWidth + 7) / 8 + nPadding;
    return {nBits, nWidth, nHeight, nBytesPerLine,
            RandomBytes(std::size_t(nBytesPerLine) * std::size_t(nHeight), unsigned(nWidth + 1))};
}

// Takes the page by value, since a turn in place writes into its bytes and the caller still needs
// the source for comparison. In place pMade stays null.
Image Rotate(Image page, std::uint32_t unAngle, bool bInPlace, std::int32_t *plResult)
{
    Page made;
    std::uint8_t *pMade = nullptr, *pPage = page.bytes.data();
    *plResult = RotateImageRightAngle(page.View(), bInPlace ? &pPage : &pMade, unAngle, &made);
    Image turned{page.nBits, made.nWidth, made.nHeight, made.nBytesPerLine,
                 Bytes(std::size_t(made.nHeight * made.nBytesPerLine))};
    // The pixels must be copied out before the block is freed, and in place before the parameter
    // dies at the return, because made just points to them.
    CopyPixels(made, {turned.bytes.data(), made.nWidth, made.nHeight, made.nBytesPerLine, made.format});
    FreeMemory(pMade);
    return turned;
}

// The definition, pixel by pixel. Black and white counts the bits that fill up a row, and loses the rows that make no
// byte: they come to lie left of the page, or right of it.
void ExpectTurned(const Image &src, const Image &turned, std::uint32_t unAngle)
{
    // Black and white turns whole bytes, padding included: 300 pixels with a padding of 3 take 41
    // bytes, so the result counts 328 columns.
    const int nWidth = src.nBits == 1 ? 8 * src.nBytesPerLine : src.nWidth;
    const bool bQuarter = unAngle != ANGLE_180;
    // A quarter turn makes columns of rows, and of black and white it keeps a multiple of eight:
    // 130 rows become 128 columns.
    ASSERT_EQ(turned.nWidth, !bQuarter ? nWidth : src.nBits == 1 ? src.nHeight / 8 * 8 : src.nHeight);
    ASSERT_EQ(turned.nHeight, bQuarter ? nWidth : src.nHeight);
    // Quarter turns pack their lines without padding, while a half turn keeps the line length of
    // the source.
    ASSERT_EQ(turned.nBytesPerLine, bQuarter ? turned.nWidth * src.nBits / 8 : src.nBytesPerLine);
    for (int y = 0; y < turned.nHeight; ++y)
        for (int x = 0; x < turned.nWidth; ++x) {
            // ANGLE_90 brings the right column of the source to the top, ANGLE_270 the left one.
            // With 130 rows of black and white, ANGLE_90 drops rows 128 and 129, and ANGLE_270
            // drops rows 0 and 1, as x ends at 127.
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
    // The heights run through 8 to 40 in a mixed order, so that they meet the widths at many
    // remainders of eight: width 7 gives 8 + 35 % 33 = 10.
    for (int nWidth = 1; nWidth < 36; ++nWidth)
        sizes.push_back({nWidth, 8 + nWidth * 5 % 33}); // seven rows of black and white would turn into nothing
    for (const int nBits : {1, 8, 24, 32})
        for (const std::uint32_t unAngle : {ANGLE_90, ANGLE_180, ANGLE_270})
            for (const auto &[nWidth, nHeight] : sizes)
                for (const int nPadding : {0, 3}) {
                    SCOPED_TRACE(testing::Message() << nBits << " bits, angle " << unAngle << ", " << nWidth << "x"
                                                    << nHeight << ", padding " << nPadding);
                    const Image src = RandomPage(nBits, nWidth, nHeight, nPadding);
                    std::int32_t lResult = -1;
                    const Image turned = Rotate(src, unAngle, false, &lResult);
                    ASSERT_EQ(lResult, 0);
                    // An ASSERT inside ExpectTurned leaves just that function, so this wrapper is
                    // needed to stop the test at the first wrong pixel.
                    ASSERT_NO_FATAL_FAILURE(ExpectTurned(src, turned, unAngle));
                    ASSERT_EQ(Rotate(src, unAngle, true, &lResult).bytes, turned.bytes) << "in place";
                }
}

TEST(RotateImageRightAngle, CopiesAPageThatStandsUpright)
{
    const Image src = RandomPage(24, 7, 5, 2);
    for (const bool bInPlace : {false, true}) {
        std::int32_t lResult = -1;
        const Image copy = Rotate(src, 0, bInPlace, &lResult);
        EXPECT_TRUE(SamePixels(copy.View(), src.View()));
        EXPECT_EQ(copy.nWidth, 7);
        // The copy keeps the padding: 7 pixels of 3 bytes and 2 bytes more.
        EXPECT_EQ(copy.nBytesPerLine, 23);
    }
}

TEST(RotateImageRightAngle, TurnsIntoABlockThatIsTooSmall)
{
    const Image src = RandomPage(8, 3, 2, 0);
    // One byte where six are needed. The call gets the address of the pointer and may replace the
    // block, so afterwards pBlock must be used and freed as the call left it.
    auto *pBlock = static_cast<std::uint8_t *>(AllocateMemory(nullptr, 1, 0));
    Page turned;
    EXPECT_EQ(RotateImageRightAngle(src.View(), &pBlock, ANGLE_90, &turned), 0);
    const Bytes &b = src.bytes;
    // The source rows are 0 1 2 and 3 4 5. The turned page is two wide and three high, and begins
    // with the right column, 2 and 5.
    EXPECT_EQ(Bytes(pBlock, pBlock + 6), (Bytes{b[2], b[5], b[1], b[4], b[0], b[3]}));
    FreeMemory(pBlock);
}

TEST(RotateImageRightAngle, TakesOfBitsNoMoreThanTheLinesHold)
{
    const Image whole = RandomPage(1, 1000, 16, 0);
    Image cut = whole, unmeasured = whole;
    // A line of 125 bytes holds 1000 bits, so the 1001st pixel has to be left out.
    cut.nWidth = 1001;
    // With no line length given, the result must be the same as for packed lines, here (1000 + 7)
    // / 8 = 125 bytes.
    unmeasured.nBytesPerLine = 0;
    for (const std::uint32_t unAngle : {0u, ANGLE_90, ANGLE_180})
        for (const Image &src : {cut, unmeasured}) {
            std::int32_t lResult = -1;
            EXPECT_TRUE(SamePixels(Rotate(src, unAngle, false, &lResult).View(),
                                   Rotate(whole, unAngle, false, &lResult).View()));
        }
}

// An unknown angle or format is no error. The call returns 0, a new block comes back filled with
// zeros, and in place the pixels stay as they were.
TEST(RotateImageRightAngle, LeavesWhatItDoesNotKnow)
{
    constexpr struct {
        Format format;
        std::uint32_t unAngle;
    } CASES[] = {{Format::GRAY, 45}, {Format::NONE, ANGLE_90}};
    for (const auto &c : CASES) {
        // Two lines of six bytes, with three gray pixels in each. The value 99 tells untouched
        // bytes from cleared ones.
        Bytes src(12, 99);
        std::uint8_t *pDst = nullptr, *pSrc = src.data();
        Page turned;
        EXPECT_EQ(RotateImageRightAngle({pSrc, 3, 2, 6, c.format}, &pDst, c.unAngle, &turned), 0);
        EXPECT_EQ(Bytes(pDst, pDst + 12), Bytes(12));
        FreeMemory(pDst);
        EXPECT_EQ(RotateImageRightAngle({pSrc, 3, 2, 6, c.format}, &pSrc, c.unAngle, &turned), 0);
        EXPECT_EQ(src, Bytes(12, 99));
        EXPECT_FALSE(turned);
    }
}

TEST(RotateImageRightAngle, SaysWhenThereIsNoMemory)
{
    Bytes src(6);
    Page turned;
    std::uint8_t *pDst = nullptr;
    const auto rotate = [&](int nWidth, int nHeight) {
        return RotateImageRightAngle(PackedView(src.data(), nWidth, nHeight), &pDst, ANGLE_90, &turned);
    };
    // The source has six bytes, so the call has to give up before it reads a pixel.
    EXPECT_EQ(rotate(65536, 65537), ERR_LOWMEMORY); // in 32 bits it would be one row
    const ScarceMemory scarce(0);
    EXPECT_EQ(rotate(3, 2), ERR_LOWMEMORY);
    // Neither of the two failures may leave a pointer behind.
    EXPECT_EQ(pDst, nullptr);
}
