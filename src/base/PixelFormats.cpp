// Rows and pages are converted in blocks of pixels that stay in the first cache. Most kernels come in a clone for
// processors that can shuffle the bytes of a vector (all since SSSE3), which is what pixels of three bytes need.
#include "base/PixelFormats.h"

#include "base/Buffer.h"
#include "base/DebugImage.h"
#include "base/Guard.h"
#include "base/Log.h"

#include <algorithm>
#include <cstring>
#include <emmintrin.h>

namespace
{
// Also the size of the scratch arrays below, so no converter may be handed more pixels at once. As
// a multiple of 64 it lets PackBits run its wide loop without a remainder in all but the last
// block of a row.
constexpr int BLOCK = 1024; // pixels, a multiple of 64
using Bytes = std::uint8_t __attribute__((vector_size(16)));

// Exchanges neighbouring groups of nDistance bits; unLower marks the lower group of each pair.
// Distances 1, 2 and 4 in turn reverse the bits within each byte: 0x01 becomes 0x02, then 0x08,
// then 0x80.
std::uint64_t SwapBits(std::uint64_t un, int nDistance, std::uint64_t unLower)
{
    return (un >> nDistance & unLower) | (un & unLower) << nDistance;
}

// The first pixel is shifted furthest and ends in bit 7. With a threshold of 128, the pixels 200,
// 0, 0, 0, 0, 0, 0, 130 give 0x81.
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
    // Each turn reads 64 pixels before it writes their 8 bytes, which is why packing in place
    // works: the bytes written lie in a part of the source that has been read.
    for (; i + 8 <= nBytes; i += 8) {
        std::uint64_t unBits = 0;
        for (int k = 0; k < 4; ++k) {
            Bytes pixels;
            std::memcpy(&pixels, pSrc + 8 * i + 16 * k, sizeof pixels);
            // The comparison fills a byte with ones where it holds, and movemask takes the top bit
            // of each. The elements are unsigned, so levels from 128 up rank above the lower ones.
            unBits |= std::uint64_t(_mm_movemask_epi8(__m128i(pixels >= byThreshold))) << (16 * k);
        }
        unBits = SwapBits(unBits, 1, 0x5555555555555555);
        unBits = SwapBits(unBits, 2, 0x3333333333333333);
        unBits = SwapBits(unBits, 4, 0x0F0F0F0F0F0F0F0F);
        std::memcpy(pDst + i, &unBits, sizeof unBits);
    }
    // Fewer than eight bytes are left, too few for a 64-bit store that stays inside the row.
    for (; i < nBytes; ++i)
        pDst[i] = PackByte(pSrc + 8 * i, byThreshold);
}

// getGray(x, nCount) gives the gray values from pixel x on, at most BLOCK of them.
template <class GetGray>
void PackRow(std::uint8_t *pDst, int nOutBytes, int nPixels, std::uint8_t byThreshold, std::uint8_t byFill,
             GetGray getGray)
{
    // Whole bytes that the source can fill, limited by the destination. 20 pixels into 4 bytes
    // give 2 here; the third byte takes 4 pixels and 4 of byFill, and the fourth is byFill itself.
    const int nFull = std::min(nPixels / 8, nOutBytes);
    for (int i = 0; i < nFull; i += BLOCK / 8) {
        const int nBytes = std::min(BLOCK / 8, nFull - i);
        PackBits(pDst + i, getGray(8 * i, 8 * nBytes), nBytes, byThreshold);
    }
    // The destination is full, and source pixels still left are dropped. Going on would write
    // behind the row and make the length of the last memset negative.
    if (nFull == nOutBytes)
        return;
    // The last pixels are completed in an array of their own, since eight of them would reach
    // beyond the source row. If the pixels end on a byte boundary nothing is copied, and this byte
    // comes from byFill alone.
    std::uint8_t abyLast[8];
    std::memset(abyLast, byFill, sizeof abyLast);
    std::copy_n(getGray(8 * nFull, nPixels % 8), nPixels % 8, abyLast);
    pDst[nFull] = PackByte(abyLast, byThreshold);
    std::memset(pDst + nFull + 1, byFill, std::size_t(nOutBytes - nFull - 1));
}

__attribute__((target_clones("avx2", "ssse3", "default"))) void PickFirstOfThree(std::uint8_t *pDst,
                                                                                 const std::uint8_t *pSrc, int nPixels)
{
#pragma omp simd
    // Callers choose another channel by moving pSrc on by one or two bytes; even then the last
    // read stays within the last pixel.
    for (int i = 0; i < nPixels; ++i)
        pDst[i] = pSrc[3 * i];
}

// Filter 0 gives the first byte here; Color2Gray turns to Luminance for it before it would ask.
int ChannelOfFilter(std::uint8_t byFilter)
{
    return byFilter == 2 ? 1 : byFilter == 3 ? 2 : 0;
}

// Weights of 3, 6 and 1 tenths. The sum is at most 2550 and fits 16 bits. The pixel 200, 100, 50
// gives 1250 / 10 = 125, where WeighGray gives 4050 >> 5 = 126, so the two are not
// interchangeable.
__attribute__((target_clones("avx2", "ssse3", "default"))) void Luminance(std::uint8_t *pDst, const std::uint8_t *pSrc,
                                                                          int nPixels)
{
#pragma omp simd
    for (int i = 0; i < nPixels; ++i)
        pDst[i] = std::uint8_t(std::uint16_t(3 * pSrc[3 * i] + 6 * pSrc[3 * i + 1] + pSrc[3 * i + 2]) / 10);
}

// The weights of WeighGray add up to 32, so white stays 255 after the shift. SRC_BYTES is only the
// step from pixel to pixel; a fourth byte is passed over.
template <int SRC_BYTES>
__attribute__((target_clones("avx2", "ssse3", "default"))) void WeighPixels(std::uint8_t *pDst,
                                                                            const std::uint8_t *pSrc, int nPixels)
{
#pragma omp simd
    for (int i = 0; i < nPixels; ++i)
        pDst[i] = WeighGray(pSrc[SRC_BYTES * i], pSrc[SRC_BYTES * i + 1], pSrc[SRC_BYTES * i + 2]);
}

// Must be lower than any real index, as Keeps finds it with a minimum.
constexpr int KEPT = -1;

// Serves as a template argument, so every layout gets a kernel of its own. Keeps looks at the
// first and last destination byte only: KEPT may stand at either end of a pixel, not in its
// middle. Entries from nDstBytes on are not used.
struct PixelMap {
    int nSrcBytes, nDstBytes;
    int anFrom[4]; // the source byte of each destination byte, or KEPT: what is there stays
    constexpr bool Keeps() const { return std::min(anFrom[0], anFrom[nDstBytes - 1]) == KEPT; }
};

// Four pixels at a time. The vectors reach up to four bytes beyond them: what is written there is written once more,
// and the last pixels go one by one.
template <PixelMap MAP>
__attribute__((target_clones("avx2", "ssse3", "default"))) void MovePixels(std::uint8_t *pDst, const std::uint8_t *pSrc,
                                                                           int nPixels)
{
    // Shuffle indices for four pixels. With the map 1, 2, 3 from four bytes to three, destination
    // byte 4 is the second byte of pixel 1 and comes from source byte 1 * 4 + 2 = 6.
    Bytes from = {}, taken = {};
    for (int i = 0; i < 4 * MAP.nDstBytes; ++i) {
        const int nFrom = MAP.anFrom[i % MAP.nDstBytes];
        from[i] = std::uint8_t(nFrom == KEPT ? 0 : i / MAP.nDstBytes * MAP.nSrcBytes + nFrom);
        taken[i] = nFrom == KEPT ? 0 : 255;
    }
    int x = 0;
    // A vector of 16 bytes covers five pixels of three bytes and a part of the sixth, so six must
    // be left for the access to stay inside the page, though only four are finished.
    for (; x + 6 <= nPixels; x += 4) {
        Bytes pixels;
        std::memcpy(&pixels, pSrc + x * MAP.nSrcBytes, sizeof pixels);
        pixels = __builtin_shuffle(pixels, from);
        // The destination is read only for maps that keep bytes; it must therefore hold defined
        // values before the call.
        if constexpr (MAP.Keeps()) {
            Bytes before;
            std::memcpy(&before, pDst + x * MAP.nDstBytes, sizeof before);
            pixels = (pixels & taken) | (before & ~taken);
        }
        std::memcpy(pDst + x * MAP.nDstBytes, &pixels, sizeof pixels);
    }
    // Takes the two to five pixels that remain after the vectors, or the whole of a shorter run.
    // These also replace what the last vector wrote too far.
    for (; x < nPixels; ++x)
        for (int i = 0; i < MAP.nDstBytes; ++i)
            if (MAP.anFrom[i] != KEPT)
                pDst[x * MAP.nDstBytes + i] = pSrc[x * MAP.nSrcBytes + MAP.anFrom[i]];
}

// In place the blocks go through a buffer, and pixels that grow start from the last: they would run over ones not read
// yet.
template <class Convert>
void ConvertPixels(std::uint8_t *pDst, int nDstBytes, const std::uint8_t *pSrc, int nSrcBytes, std::uint64_t unPixels,
                   Convert convert)
{
    // Only equal starting addresses count as in place, so two different buffers must not overlap.
    // Backwards, 1500 pixels growing from three bytes to four begin with pixels 1024 to 1499;
    // forwards, the first block would write up to byte 4095 while the second still has to be read
    // from byte 3072.
    const bool bInPlace = pDst == pSrc, bBackwards = bInPlace && nDstBytes > nSrcBytes;
    // Starts as zeros for the maps with KEPT: they never write the X bytes of this buffer, so
    // these are still 0 in every later block, and so in the page.
    std::uint8_t abyBlock[4 * BLOCK] = {};
    const std::uint64_t unBlocks = (unPixels + BLOCK - 1) / BLOCK;
    for (std::uint64_t i = 0; i < unBlocks; ++i) {
        const std::uint64_t unFrom = (bBackwards ? unBlocks - 1 - i : i) * BLOCK;
        // The short block is the last one of the page, and thus the first to be done when going
        // backwards.
        const int nPixels = int(std::min<std::uint64_t>(BLOCK, unPixels - unFrom));
        std::uint8_t *pTo = pDst + unFrom * std::uint64_t(nDstBytes);
        convert(bInPlace ? abyBlock : pTo, pSrc + unFrom * std::uint64_t(nSrcBytes), nPixels);
        if (bInPlace)
            std::memcpy(pTo, abyBlock, std::size_t(nPixels) * std::size_t(nDstBytes));
    }
}

// Settles where the page goes, then leaves the pixels to ConvertPixels. An empty page succeeds at
// once, without an allocation: *ppDst may still be null after a result of 0.
template <class Convert>
std::int32_t ConvertPage(std::uint8_t *pSrc, int nSrcBytes, std::uint32_t unWidth, std::uint32_t unHeight,
                         std::uint8_t **ppDst, int nDstBytes, Convert convert)
{
    // Widened before the multiplication, as the product of two 32-bit sizes need not fit 32 bits.
    const std::uint64_t unPixels = std::uint64_t(unWidth) * unHeight;
    if (unPixels == 0)
        return 0;
    Buffer<std::uint8_t> made;
    if (ppDst && !*ppDst) {
        // A larger page leaves made empty and is reported as ERR_LOWMEMORY. Zeros are needed only
        // where pixels grow, because the X bytes are then skipped by the kernel; the other
        // conversions write every byte.
        if (unPixels <= UINT32_MAX)
            made =
                MakeBuffer<std::uint8_t>(unPixels * std::uint64_t(nDstBytes), nDstBytes > nSrcBytes ? ZERO_FILLED : 0);
        if (!made)
            return ERR_LOWMEMORY;
    }
    std::uint8_t *pDst = made ? made.get() : ppDst ? *ppDst : pSrc;
    ConvertPixels(pDst, nDstBytes, pSrc, nSrcBytes, unPixels, convert);
    // Ownership passes to the caller only now that the page is complete.
    if (made)
        *ppDst = made.release();
    return 0;
}

// Takes the pixel sizes from the map itself, so the steps of ConvertPixels and those of the kernel
// cannot differ.
template <PixelMap MAP>
std::int32_t MovePage(std::uint8_t *pSrc, std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t **ppDst)
{
    return ConvertPage(pSrc, MAP.nSrcBytes, unWidth, unHeight, ppDst, MAP.nDstBytes, MovePixels<MAP>);
}

// A true result of Guarded means that the body was broken off; rows finished before that stay
// written. The name is passed in because __func__ would name this helper, or the call operator
// inside a lambda.
template <class Body> std::int32_t RunConversion(const char *szName, Body body)
{
    if (Guarded(body)) {
        QM_LOG_AS(LOG_PLAIN, szName, "Out: ERR_EXCEPTION\n");
        return ERR_EXCEPTION;
    }
    return 0;
}
} // namespace

std::int32_t Gray2BW(std::uint8_t *pDst, const std::uint8_t *pSrc, std::int32_t nRows, std::int32_t nRowLength,
                     std::int32_t nOutBytes, std::uint8_t byThreshold, std::uint8_t byFill)
{
    QM_LOG(LOG_PLAIN, "In: length=%d, inbytes=%d, outbytes=%d, threshold=%d, BackgroundColor=%d\n", nRows, nRowLength,
           nOutBytes, byThreshold, byFill);
    QM_LOG(LOG_PLAIN, "In: bytes=%d, remain=%d\n", nRowLength - 8, nRowLength % 8);
    // The row number has 64 bits so that the offsets of a large page do not overflow. With one
    // buffer for both, destination rows no longer than the source rows never reach a row still to
    // be read.
    const std::int32_t lResult = RunConversion(__func__, [=] {
        for (std::int64_t y = 0; y < nRows; ++y)
            PackRow(pDst + y * nOutBytes, nOutBytes, nRowLength, byThreshold, byFill,
                    [pRow = pSrc + y * nRowLength](int x, int) { return pRow + x; });
    });
    if (lResult == 0) {
        QM_LOG(LOG_PLAIN, "Out: Success\n");
        SaveDebugImage(0, pDst, nOutBytes * 8, nRows, nOutBytes, BWIMAGE, 200, 200, "dropbw_out.tif");
    }
    return lResult;
}

std::int32_t Color2BW(std::uint8_t *pDst, const std::uint8_t *pSrc, std::int32_t nRows, std::int32_t nRowLength,
                      std::int32_t nOutBytes, std::uint8_t byThreshold, std::uint8_t byFill, std::uint8_t byFilter)
{
    QM_LOG(LOG_PLAIN, "In: length=%d, inbytes=%d, outbytes=%d, threshold=%d, BackgroundColor=%d, filter=%d\n", nRows,
           nRowLength, nOutBytes, byThreshold, byFill, byFilter);
    const std::int32_t lResult = RunConversion(__func__, [=] {
        // One buffer serves all calls: PackRow is done with the pixels it got before it asks for
        // more, and asks for at most BLOCK. The division by 3 drops one or two odd bytes at the
        // end of a row; 100 bytes are 33 pixels.
        std::uint8_t abyGray[BLOCK];
        for (std::int64_t y = 0; y < nRows; ++y)
            PackRow(pDst + y * nOutBytes, nOutBytes, nRowLength / 3, byThreshold, byFill,
                    [&, pRow = pSrc + y * nRowLength + ChannelOfFilter(byFilter)](int x, int nPixels) {
                        PickFirstOfThree(abyGray, pRow + 3 * x, nPixels);
                        return abyGray;
                    });
    });
    if (lResult == 0)
        QM_LOG(LOG_PLAIN, "Out: Success\n");
    return lResult;
}

std::int32_t Color2Gray(std::uint8_t *pDst, const std::uint8_t *pSrc, NIDATA *pNi)
{
    return RunConversion(__func__, [=, szName = __func__] {
        const std::uint32_t unWidth = pNi->InImage.Pixel, unHeight = pNi->InImage.Line;
        const std::uint64_t unPixels = std::uint64_t(unWidth) * unHeight;
        const std::uint8_t byFilter = pNi->OutImage.Gray.ColorFilter;
        QM_LOG_AS(LOG_PLAIN, szName, "In: filter=%d, lines=%d, pixels=%d\n", byFilter, int(unHeight), int(unWidth));
        // Every other depth is read as three bytes a pixel.
        const bool bGray = pNi->InImage.BitsPerPixel == 8;
        if (bGray && pDst)
            std::memmove(pDst, pSrc, unPixels);
        else if (!bGray && byFilter == 0)
            ConvertPixels(pDst, 1, pSrc, 3, unPixels, Luminance);
        else if (!bGray)
            ConvertPixels(pDst, 1, pSrc, 3, unPixels, [=](std::uint8_t *pTo, const std::uint8_t *pFrom, int nPixels) {
                PickFirstOfThree(pTo, pFrom + ChannelOfFilter(byFilter), nPixels);
            });
        // A gray page without a destination is the one case where nothing is written, and OutImage
        // keeps its size too.
        if (pDst || !bGray) {
            pNi->OutImage.ImageWidth = unWidth;
            pNi->OutImage.ImageHeight = unHeight;
        }
        QM_LOG_AS(LOG_PLAIN, szName, "Out: Success%s\n", bGray ? " - 8 bit input so bypass" : "");
    });
}

// The division is reached only between the two limits, so its divisor is at least 1. With shadow
// 50 and highlight 200, level 125 becomes 255 * 75 / 150 = 127. A highlight not above the shadow
// leaves a hard step at byShadow.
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

std::int32_t RGB2Gray(std::uint8_t *pSrc, std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t **ppDst)
{
    return ConvertPage(pSrc, 3, unWidth, unHeight, ppDst, 1, WeighPixels<3>);
}

std::int32_t RGBX2Gray(std::uint8_t *pSrc, std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t **ppDst)
{
    return ConvertPage(pSrc, 4, unWidth, unHeight, ppDst, 1, WeighPixels<4>);
}

std::int32_t XRGB2Gray(std::uint8_t *pSrc, std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t **ppDst)
{
    // Starting one byte later puts the weights on the colours; the last pixel is read up to its
    // fourth byte and no further.
    return ConvertPage(
        pSrc, 4, unWidth, unHeight, ppDst, 1,
        [](std::uint8_t *pTo, const std::uint8_t *pFrom, int nPixels) { WeighPixels<4>(pTo, pFrom + 1, nPixels); });
}

std::int32_t RGBX2RGB(std::uint8_t *pSrc, std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t **ppDst)
{
    return MovePage<PixelMap{4, 3, {0, 1, 2}}>(pSrc, unWidth, unHeight, ppDst);
}

std::int32_t XRGB2RGB(std::uint8_t *pSrc, std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t **ppDst)
{
    return MovePage<PixelMap{4, 3, {1, 2, 3}}>(pSrc, unWidth, unHeight, ppDst);
}

std::int32_t RGB2RGBX(std::uint8_t *pSrc, std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t **ppDst)
{
    return MovePage<PixelMap{3, 4, {0, 1, 2, KEPT}}>(pSrc, unWidth, unHeight, ppDst);
}

std::int32_t RGB2XRGB(std::uint8_t *pSrc, std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t **ppDst)
{
    return MovePage<PixelMap{3, 4, {KEPT, 0, 1, 2}}>(pSrc, unWidth, unHeight, ppDst);
}

// The X byte is carried to the front, not cleared; XRGB2RGBX turns the pixel back to exactly what
// it was.
std::int32_t RGBX2XRGB(std::uint8_t *pSrc, std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t **ppDst)
{
    return MovePage<PixelMap{4, 4, {3, 0, 1, 2}}>(pSrc, unWidth, unHeight, ppDst);
}

std::int32_t XRGB2RGBX(std::uint8_t *pSrc, std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t **ppDst)
{
    return MovePage<PixelMap{4, 4, {1, 2, 3, 0}}>(pSrc, unWidth, unHeight, ppDst);
}
