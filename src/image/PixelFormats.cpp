// Rows and pages are converted in blocks of pixels that stay in the first cache. Most kernels come in a form for
// processors that can shuffle the bytes of a vector (all since SSSE3), which is what pixels of three bytes need.
#include "image/PixelFormats.h"

#include "base/Guard.h"
#include "base/Log.h"
#include "base/Threads.h"
#include "image/DebugImage.h"
#include "image/levels/GrayRows.h"
#include "platform/Intrinsics.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <cstring>

namespace
{
// PackRow takes BLOCK / 8 = 128 output bytes at a time, and buffers on the stack are sized by it:
// one byte a pixel in Color2BW, four in ConvertInPlace.
constexpr int BLOCK = 1024; // pixels, a multiple of 64
using Bytes = std::uint8_t __attribute__((vector_size(16)));

// Exchanges neighbouring groups of nDistance bits; unLower marks the lower group of each pair.
std::uint64_t SwapBits(std::uint64_t un, int nDistance, std::uint64_t unLower)
{
    return (un >> nDistance & unLower) | (un & unLower) << nDistance;
}

// The first pixel is shifted furthest and ends in the highest bit. With threshold 128 the levels
// 200, 0, 0, 0, 0, 0, 0, 255 give 0x81.
std::uint8_t PackByte(const std::uint8_t *pSrc, std::uint8_t byThreshold)
{
    int nBits = 0;
    for (int i = 0; i < 8; ++i)
        nBits = nBits << 1 | (pSrc[i] >= byThreshold);
    return std::uint8_t(nBits);
}

// Eight pixels to each of nBytes bytes. The processor gathers one bit from each of 16 pixels, with the first pixel
// lowest, so the bits of every byte are turned round afterwards.
void PackBits(std::uint8_t *pDst, const std::uint8_t *pSrc, int nBytes, std::uint8_t byThreshold)
{
    int i = 0;
    // Each turn reads 64 pixels as four vectors and writes 8 bytes, so it runs only while 8 whole
    // bytes are left.
    for (; i + 8 <= nBytes; i += 8) {
        std::uint64_t unBits = 0;
        for (int k = 0; k < 4; ++k) {
            Bytes pixels;
            std::memcpy(&pixels, pSrc + 8 * i + 16 * k, sizeof pixels);
            // The comparison fills a lane with ones where the pixel reaches the threshold, and the
            // mask takes the top bit of each lane. Vector k supplies bits 16 * k to 16 * k + 15.
            unBits |= std::uint64_t(_mm_movemask_epi8(__m128i(pixels >= byThreshold))) << (16 * k);
        }
        // Swapping single bits, then pairs, then halves reverses each byte without moving it: 0x01
        // becomes 0x02, 0x08 and at last 0x80.
        unBits = SwapBits(unBits, 1, 0x5555555555555555);
        unBits = SwapBits(unBits, 2, 0x3333333333333333);
        unBits = SwapBits(unBits, 4, 0x0F0F0F0F0F0F0F0F);
        std::memcpy(pDst + i, &unBits, sizeof unBits);
    }
    for (; i < nBytes; ++i)
        pDst[i] = PackByte(pSrc + 8 * i, byThreshold);
}

// getGray(x, nCount) gives the gray values from pixel x on, at most BLOCK of them.
template <class GetGray>
void PackRow(std::uint8_t *pDst, int nOutBytes, int nPixels, std::uint8_t byThreshold, std::uint8_t byFill,
             GetGray getGray)
{
    // Bytes that have all eight source pixels, but no more than the line holds. With 20 pixels and
    // 4 bytes it is 2: byte 2 then takes pixels 16 to 19 and four of fill, and byte 3 is byFill.
    const int nFull = std::min(nPixels / 8, nOutBytes);
    for (int i = 0; i < nFull; i += BLOCK / 8) {
        const int nBytes = std::min(BLOCK / 8, nFull - i);
        PackBits(pDst + i, getGray(8 * i, 8 * nBytes), nBytes, byThreshold);
    }
    // Without this return a source row that fills the line would write one byte beyond it.
    if (nFull == nOutBytes)
        return;
    // Fill first, then the 0 to 7 pixels left over on top. When none are left, all eight are fill
    // and the byte comes out as 0 or 255, by the threshold.
    std::uint8_t abyLast[8];
    std::memset(abyLast, byFill, sizeof abyLast);
    std::copy_n(getGray(8 * nFull, nPixels % 8), nPixels % 8, abyLast);
    pDst[nFull] = PackByte(abyLast, byThreshold);
    std::memset(pDst + nFull + 1, byFill, std::size_t(nOutBytes - nFull - 1));
}

// Callers choose the channel by starting pSrc 0, 1 or 2 bytes into the first pixel.
VECTOR_FORMS void PickFirstOfThree(std::uint8_t *pDst, const std::uint8_t *pSrc, int nPixels)
{
#pragma omp simd
    for (int i = 0; i < nPixels; ++i)
        pDst[i] = pSrc[3 * i];
}

// The result is added to a row pointer, so it has to stay within a pixel, from 0 to 2; unknown
// filters fall back to 0.
int ChannelOfFilter(std::uint8_t byFilter)
{
    return byFilter == 2 ? 1 : byFilter == 3 ? 2 : 0;
}

// SRC_BYTES is only the step from pixel to pixel; a fourth byte is never read. The simd loop
// assumes that writing pDst does not change pSrc, which is why work in place goes through a
// separate buffer.
template <int SRC_BYTES> VECTOR_FORMS void WeighPixels(std::uint8_t *pDst, const std::uint8_t *pSrc, int nPixels)
{
#pragma omp simd
    for (int i = 0; i < nPixels; ++i)
        pDst[i] = WeighGray(pSrc[SRC_BYTES * i], pSrc[SRC_BYTES * i + 1], pSrc[SRC_BYTES * i + 2]);
}

// Lower than any real offset, so that Keeps can find it with a minimum.
constexpr int KEPT = -1;

// {3, 4, {KEPT, 0, 1, 2}} puts red, green and blue into bytes 1 to 3 and leaves byte 0 alone. With
// three destination bytes the last element of anFrom is not used.
struct PixelMap {
    int nSrcBytes, nDstBytes;
    int anFrom[4]; // the source byte of each destination byte, or KEPT: what is there stays
    // Looks at the first and the last byte only, so a map must not keep a byte in the middle.
    constexpr bool Keeps() const { return std::min(anFrom[0], anFrom[nDstBytes - 1]) == KEPT; }
};

// Four pixels at a time. The vectors reach up to four bytes beyond them: what is written there is written once more,
// and the last pixels go one by one.
template <PixelMap MAP> VECTOR_FORMS void MovePixels(std::uint8_t *pDst, const std::uint8_t *pSrc, int nPixels)
{
    // The shuffle's indices, and a mask of the bytes that come from the source. For four bytes to
    // three, from begins 0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14.
    Bytes from = {}, taken = {};
    for (int i = 0; i < 4 * MAP.nDstBytes; ++i) {
        const int nFrom = MAP.anFrom[i % MAP.nDstBytes];
        from[i] = std::uint8_t(nFrom == KEPT ? 0 : i / MAP.nDstBytes * MAP.nSrcBytes + nFrom);
        taken[i] = nFrom == KEPT ? 0 : 255;
    }
    int x = 0;
    // Sixteen bytes reach into a sixth pixel of three bytes, so six must be left for the vector to
    // stay inside both rows, although only four are finished.
    for (; x + 6 <= nPixels; x += 4) {
        Bytes pixels;
        std::memcpy(&pixels, pSrc + x * MAP.nSrcBytes, sizeof pixels);
        pixels = __builtin_shuffle(pixels, from);
        // A store writes all 16 bytes, so the kept ones are read from the destination first and
        // blended back in.
        if constexpr (MAP.Keeps()) {
            Bytes before;
            std::memcpy(&before, pDst + x * MAP.nDstBytes, sizeof before);
            pixels = (pixels & taken) | (before & ~taken);
        }
        std::memcpy(pDst + x * MAP.nDstBytes, &pixels, sizeof pixels);
    }
    // At most five pixels are left here. This also overwrites what the last vector spilled beyond
    // its four.
    for (; x < nPixels; ++x)
        for (int i = 0; i < MAP.nDstBytes; ++i)
            if (MAP.anFrom[i] != KEPT)
                pDst[x * MAP.nDstBytes + i] = pSrc[x * MAP.nSrcBytes + MAP.anFrom[i]];
}

// In place the pixels go through a buffer, and those that grow start from the last: they would run over ones not read
// yet.
template <class Convert> void ConvertInPlace(const ConstPage &src, const Page &dst, Convert convert)
{
    const int nSrcBytes = src.PixelBytes(), nDstBytes = dst.PixelBytes(), nBlocks = (src.nWidth + BLOCK - 1) / BLOCK;
    // With longer destination lines a row lands further on than its source. With 100 bytes in and
    // 200 out, row 1 would cover source rows 2 and 3 before they are read; from the last row up,
    // they are done by then.
    const bool bLastRowFirst = dst.nBytesPerLine > src.nBytesPerLine;
    // From RGB to RGBX the first block reads 3072 bytes and gives 4096. Written first, it would
    // destroy 1024 bytes of the second block.
    const bool bLastBlockFirst = bLastRowFirst || nDstBytes > nSrcBytes;
    // Room for the widest pixels. It is cleared once, and MovePixels never writes KEPT bytes, so
    // they stay 0 through all blocks and reach the page as 0.
    std::uint8_t abyBlock[4 * BLOCK] = {};
    for (int i = 0; i < src.nHeight; ++i)
        for (int k = 0; k < nBlocks; ++k) {
            const int y = bLastRowFirst ? src.nHeight - 1 - i : i, x = (bLastBlockFirst ? nBlocks - 1 - k : k) * BLOCK;
            // Only the block at the end of a row can be short; going backwards it comes first.
            const int nPixels = std::min(BLOCK, src.nWidth - x);
            convert(abyBlock, src.Row(y) + x * nSrcBytes, nPixels);
            // Exactly the pixels are copied, so padding in the destination lines stays untouched.
            std::memcpy(dst.Row(y) + x * nDstBytes, abyBlock, std::size_t(nPixels) * std::size_t(nDstBytes));
        }
}

// convert(pTo, pFrom, nPixels) gets whole rows between two buffers, but pieces of at most BLOCK
// pixels in place, so it must not depend on where in a row it starts. The same first address is
// what counts as in place.
template <class Convert> void ConvertPage(const ConstPage &src, const Page &dst, Convert convert)
{
    if (dst.pPixels == src.pPixels)
        ConvertInPlace(src, dst, convert);
    else
        ForRows(src.nHeight, [&](int y) { convert(dst.Row(y), src.Row(y), src.nWidth); });
}

// At the same address with the same line length the page is already its own copy and nothing is
// done. With another line length the rows have to move, through the buffer of ConvertInPlace since
// old and new places can overlap.
void CopyPage(const ConstPage &src, const Page &dst)
{
    if (dst.pPixels != src.pPixels)
        CopyPixels(src, dst);
    else if (dst.nBytesPerLine != src.nBytesPerLine)
        ConvertInPlace(src, dst, [&](std::uint8_t *pTo, const std::uint8_t *pFrom, int nPixels) {
            std::memcpy(pTo, pFrom, std::size_t(nPixels) * std::size_t(src.PixelBytes()));
        });
}

// In place one row after the other.
template <class Pack> void PackRows(const ConstPage &src, const Page &bw, Pack pack)
{
    if (bw.pPixels != src.pPixels)
        return ForRows(src.nHeight, pack);
    // The order matters: with lines of 800 bytes in and 100 out, packed row 8 is written where
    // gray row 1 began, which must have been read by then.
    for (int y = 0; y < src.nHeight; ++y)
        pack(y);
}

// szName is the caller's __func__, so that the failure is logged under the conversion's name and
// not this helper's.
template <class Body> std::int32_t RunConversion(const char *szName, Body body)
{
    if (Guarded(body)) {
        QM_LOG_AS(LOG_PLAIN, szName, "Out: ERR_EXCEPTION\n");
        return ERR_EXCEPTION;
    }
    return 0;
}
} // namespace

// The pixels are gray already, so the getter hands PackRow a pointer into the source row and
// ignores the count; nothing is copied.
std::int32_t Gray2BW(const ConstPage &gray, const Page &bw, std::uint8_t byThreshold, std::uint8_t byFill)
{
    QM_LOG(LOG_PLAIN, "In: length=%d, inbytes=%d, outbytes=%d, threshold=%d, BackgroundColor=%d\n", gray.nHeight,
           gray.nWidth, bw.nBytesPerLine, byThreshold, byFill);
    QM_LOG(LOG_PLAIN, "In: bytes=%d, remain=%d\n", gray.nWidth - 8, gray.nWidth % 8);
    const std::int32_t lResult = RunConversion(__func__, [&] {
        PackRows(gray, bw, [&](int y) {
            PackRow(bw.Row(y), bw.nBytesPerLine, gray.nWidth, byThreshold, byFill,
                    [pRow = gray.Row(y)](int x, int) { return pRow + x; });
        });
    });
    if (lResult == 0) {
        QM_LOG(LOG_PLAIN, "Out: Success\n");
        // Eight pixels for every byte of a line, so the image shows the fill to the right of the
        // page as well.
        SaveDebugImage(0, bw.Region(0, 0, 8 * bw.nBytesPerLine, gray.nHeight), {200, 200}, "dropbw_out.tif");
    }
    return lResult;
}

// Takes the chosen channel out a block at a time and packs that, so no gray page is needed in
// between.
std::int32_t Color2BW(const ConstPage &rgb, const Page &bw, std::uint8_t byThreshold, std::uint8_t byFill,
                      std::uint8_t byFilter)
{
    QM_LOG(LOG_PLAIN, "In: length=%d, inbytes=%d, outbytes=%d, threshold=%d, BackgroundColor=%d, filter=%d\n",
           rgb.nHeight, rgb.RowBytes(), bw.nBytesPerLine, byThreshold, byFill, byFilter);
    const std::int32_t lResult = RunConversion(__func__, [&] {
        PackRows(rgb, bw, [&](int y) {
            // Belongs to one row's call, so rows do not share it. BLOCK bytes suffice because
            // PackRow never asks for more pixels at once.
            std::uint8_t abyGray[BLOCK];
            PackRow(bw.Row(y), bw.nBytesPerLine, rgb.nWidth, byThreshold, byFill,
                    [&, pRow = rgb.Row(y) + ChannelOfFilter(byFilter)](int x, int nPixels) {
                        PickFirstOfThree(abyGray, pRow + 3 * x, nPixels);
                        return abyGray;
                    });
        });
    });
    if (lResult == 0)
        QM_LOG(LOG_PLAIN, "Out: Success\n");
    return lResult;
}

std::int32_t Color2Gray(const ConstPage &src, const Page &gray, std::uint8_t byFilter)
{
    QM_LOG(LOG_PLAIN, "In: filter=%d, lines=%d, pixels=%d\n", byFilter, src.nHeight, src.nWidth);
    const std::int32_t lResult = RunConversion(__func__, [&] {
        // The depth is tested before the filter, so a page that is not colour is copied whatever
        // byFilter says. Filter 0 uses LuminanceRow, whose weights differ from those of WeighGray.
        if (!src.IsColor())
            CopyPage(src, gray);
        else if (byFilter == 0)
            ConvertPage(src, gray, LuminanceRow<3>);
        else
            ConvertPage(src, gray, [=](std::uint8_t *pTo, const std::uint8_t *pFrom, int nPixels) {
                PickFirstOfThree(pTo, pFrom + ChannelOfFilter(byFilter), nPixels);
            });
    });
    if (lResult == 0)
        QM_LOG(LOG_PLAIN, "Out: Success%s\n", src.IsColor() ? "" : " - 8 bit input so bypass");
    return lResult;
}

// The division cannot be by zero: its branch needs byShadow <= i < byHighlight. With shadow 50 and
// highlight 200, level 125 gives 255 * 75 / 150 = 127. Where the highlight is not above the
// shadow, the table jumps from 0 to 255 at byShadow.
void BuildLevelTable(std::uint8_t *pTable, std::uint8_t byHighlight, std::uint8_t byShadow)
{
    for (int i = 0; i < 256; ++i) {
        if (i < byShadow)
            pTable[i] = 0;
        else if (i < byHighlight)
            pTable[i] = std::uint8_t(255 * (i - byShadow) / (byHighlight - byShadow));
        else
            pTable[i] = 255;
    }
}

// The weights 10, 19 and 3 add up to 32, so white stays 255; pure red gives 2550 >> 5 = 79.
void RGB2Gray(const ConstPage &src, const Page &dst)
{
    ConvertPage(src, dst, WeighPixels<3>);
}

void RGBX2Gray(const ConstPage &src, const Page &dst)
{
    ConvertPage(src, dst, WeighPixels<4>);
}

// Starting one byte later makes the three colours lie as in RGBX. The fourth byte, which for the
// last pixel would lie beyond the row, is not read.
void XRGB2Gray(const ConstPage &src, const Page &dst)
{
    ConvertPage(src, dst, [](std::uint8_t *pTo, const std::uint8_t *pFrom, int nPixels) {
        WeighPixels<4>(pTo, pFrom + 1, nPixels);
    });
}

void RGBX2RGB(const ConstPage &src, const Page &dst)
{
    ConvertPage(src, dst, MovePixels<PixelMap{4, 3, {0, 1, 2}}>);
}

void XRGB2RGB(const ConstPage &src, const Page &dst)
{
    ConvertPage(src, dst, MovePixels<PixelMap{4, 3, {1, 2, 3}}>);
}

void RGB2RGBX(const ConstPage &src, const Page &dst)
{
    ConvertPage(src, dst, MovePixels<PixelMap{3, 4, {0, 1, 2, KEPT}}>);
}

void RGB2XRGB(const ConstPage &src, const Page &dst)
{
    ConvertPage(src, dst, MovePixels<PixelMap{3, 4, {KEPT, 0, 1, 2}}>);
}

// Nothing is KEPT here: the X byte moves along with its pixel, and XRGB2RGBX puts it back.
void RGBX2XRGB(const ConstPage &src, const Page &dst)
{
    ConvertPage(src, dst, MovePixels<PixelMap{4, 4, {3, 0, 1, 2}}>);
}

void XRGB2RGBX(const ConstPage &src, const Page &dst)
{
    ConvertPage(src, dst, MovePixels<PixelMap{4, 4, {1, 2, 3, 0}}>);
}

std::int32_t ConvertPixels(const ConstPage &src, const Page &dst)
{
    static constexpr struct {
        Format from, to;
        void (*pfnConvert)(const ConstPage &, const Page &);
    } CONVERTERS[] = {
        {Format::RGB, Format::GRAY, RGB2Gray},   {Format::RGBX, Format::GRAY, RGBX2Gray},
        {Format::XRGB, Format::GRAY, XRGB2Gray}, {Format::RGBX, Format::RGB, RGBX2RGB},
        {Format::XRGB, Format::RGB, XRGB2RGB},   {Format::RGB, Format::RGBX, RGB2RGBX},
        {Format::RGB, Format::XRGB, RGB2XRGB},   {Format::RGBX, Format::XRGB, RGBX2XRGB},
        {Format::XRGB, Format::RGBX, XRGB2RGBX},
    };
    // The table has no pair of equal formats, so the search below cannot replace the copy.
    auto pfnConvert = src.format == dst.format ? CopyPage : nullptr;
    for (const auto &converter : CONVERTERS)
        if (converter.from == src.format && converter.to == dst.format)
            pfnConvert = converter.pfnConvert;
    // Pairs outside the table, such as those with BGR or BGRX, end here with the destination
    // unchanged.
    if (!pfnConvert)
        return ERR_NOTSUPPORT;
    pfnConvert(src, dst);
    return 0;
}
