// A quarter turn takes 16 source rows at a time, from left to right: they are read in long runs, and 16 pixels land
// side by side in a row of the destination. Pixel by pixel it would wait for memory several times as long.
#include "image/scale/Rotate.h"

#include "base/Log.h"
#include "image/Destination.h"
#include "platform/Intrinsics.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace
{
constexpr int BAND = 16; // source rows, or source rows of bits by the byte

using Bytes = std::uint8_t __attribute__((vector_size(16)));
using BitBytes = std::uint64_t __attribute__((vector_size(32)));

// How a quarter turn runs: source column x becomes the destination row at pDst + x * nDstStep, and the source rows,
// from pSrc on nSrcStep apart, become the pixels of that row.
struct Turn {
    std::uint8_t *pDst;
    std::ptrdiff_t nDstStep;
    const std::uint8_t *pSrc;
    std::ptrdiff_t nSrcStep;
};

__m128i Load(const std::uint8_t *pSrc)
{
    return _mm_loadu_si128(reinterpret_cast<const __m128i *>(pSrc));
}

void Store(std::uint8_t *pDst, __m128i bytes)
{
    _mm_storeu_si128(reinterpret_cast<__m128i *>(pDst), bytes);
}

// 16 by 16 bytes. Each round puts every byte next to the one eight vectors on.
void Transpose(__m128i (&a)[16])
{
    for (int nRound = 0; nRound < 4; ++nRound) {
        __m128i b[16];
        for (int i = 0; i < 8; ++i) {
            b[2 * i] = _mm_unpacklo_epi8(a[i], a[i + 8]);
            b[2 * i + 1] = _mm_unpackhi_epi8(a[i], a[i + 8]);
        }
        std::copy_n(b, 16, a);
    }
}

// Four by four pixels of four bytes.
void Transpose(__m128i (&a)[4])
{
    const __m128i b[] = {_mm_unpacklo_epi32(a[0], a[2]), _mm_unpackhi_epi32(a[0], a[2]), _mm_unpacklo_epi32(a[1], a[3]),
                         _mm_unpackhi_epi32(a[1], a[3])};
    a[0] = _mm_unpacklo_epi32(b[0], b[2]);
    a[1] = _mm_unpackhi_epi32(b[0], b[2]);
    a[2] = _mm_unpacklo_epi32(b[1], b[3]);
    a[3] = _mm_unpackhi_epi32(b[1], b[3]);
}

__m128i WidenPixels(__m128i pixels) // four of three bytes
{
    return __m128i(__builtin_shuffle(Bytes(pixels), Bytes{0, 1, 2, 2, 3, 4, 5, 5, 6, 7, 8, 8, 9, 10, 11, 11}));
}

// Stores sixteen pixels of four bytes as pixels of three.
void StoreNarrowed(std::uint8_t *pDst, __m128i a, __m128i b, __m128i c, __m128i d)
{
    const Bytes first = {0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, 16, 17, 18, 20};
    const Bytes second = {5, 6, 8, 9, 10, 12, 13, 14, 16, 17, 18, 20, 21, 22, 24, 25};
    const Bytes third = {10, 12, 13, 14, 16, 17, 18, 20, 21, 22, 24, 25, 26, 28, 29, 30};
    Store(pDst, __m128i(__builtin_shuffle(Bytes(a), Bytes(b), first)));
    Store(pDst + 16, __m128i(__builtin_shuffle(Bytes(b), Bytes(c), second)));
    Store(pDst + 32, __m128i(__builtin_shuffle(Bytes(c), Bytes(d), third)));
}

void TurnGrayBlock(const Turn &turn)
{
    __m128i a[16];
    for (int i = 0; i < 16; ++i)
        a[i] = Load(turn.pSrc + i * turn.nSrcStep);
    Transpose(a);
    for (int x = 0; x < 16; ++x)
        Store(turn.pDst + x * turn.nDstStep, a[x]);
}

template <int PIXEL> void TurnColorBlock(const Turn &turn)
{
    __m128i a[4][4];
    for (int k = 0; k < 4; ++k) {
        for (int i = 0; i < 4; ++i) {
            a[k][i] = Load(turn.pSrc + (4 * k + i) * turn.nSrcStep);
            if (PIXEL == 3)
                a[k][i] = WidenPixels(a[k][i]);
        }
        Transpose(a[k]);
    }
    for (int x = 0; x < 4; ++x) {
        std::uint8_t *pDst = turn.pDst + x * turn.nDstStep;
        if (PIXEL == 3)
            StoreNarrowed(pDst, a[0][x], a[1][x], a[2][x], a[3][x]);
        else
            for (int k = 0; k < 4; ++k)
                Store(pDst + 16 * k, a[k][x]);
    }
}

// Up to BAND source rows of llWidth pixels. Flattened: a function that is called would not be part of the clones.
template <int PIXEL> [[gnu::flatten]] VECTOR_FORMS void TurnRows(const Turn &turn, std::int64_t llWidth, int nRows)
{
    constexpr int BLOCK = PIXEL == 1 ? 16 : 4, REACH = (16 + PIXEL - 1) / PIXEL; // a load may read past its pixels
    const auto at = [&](std::int64_t x) -> Turn {
        return {turn.pDst + x * turn.nDstStep, turn.nDstStep, turn.pSrc + x * PIXEL, turn.nSrcStep};
    };
    std::int64_t x = 0;
    if constexpr (PIXEL == 1) {
        for (; nRows == BAND && llWidth >= BLOCK && x < llWidth; x += BLOCK)
            TurnGrayBlock(at(std::min(x, llWidth - BLOCK))); // the last one lies partly over the one before
    } else {
        for (; nRows == BAND && x + REACH <= llWidth; x += BLOCK)
            TurnColorBlock<PIXEL>(at(x));
    }
    for (; x < llWidth; ++x)
        for (int i = 0; i < nRows; ++i)
            std::memcpy(at(x).pDst + i * PIXEL, at(x).pSrc + i * turn.nSrcStep, PIXEL);
}

// Eight source rows of up to 32 bytes, from pSrc on nSrcStep apart: plane i gets the pixels at place i of every byte,
// the one of the first row highest. The planes are nPlane apart.
VECTOR_FORMS void SplitPlaces(std::uint8_t *pPlanes, std::ptrdiff_t nPlane, const std::uint8_t *pSrc,
                              std::ptrdiff_t nSrcStep, std::size_t nBytes)
{
    BitBytes a[8];
    for (int i = 0; i < 8; ++i) {
        BitBytes row = {};
        if (nBytes == sizeof row) // a size that the compiler knows is one load
            std::memcpy(&row, pSrc + i * nSrcStep, sizeof row);
        else
            std::memcpy(&row, pSrc + i * nSrcStep, nBytes);
        a[i] = row;
    }
    constexpr std::uint64_t LOWER[] = {0, 0x5555555555555555, 0x3333333333333333, 0, 0x0F0F0F0F0F0F0F0F};
    for (int n = 4; n > 0; n /= 2) // squares of n by n bits change places
        for (int i = 0; i < 8; ++i)
            if (!(i & n)) {
                const BitBytes swap = (a[i] ^ a[i + n] >> n) & LOWER[n];
                a[i] ^= swap;
                a[i + n] ^= swap << n;
            }
    for (int i = 0; i < 8; ++i) {
        const BitBytes plane = a[i];
        std::memcpy(pPlanes + i * nPlane, &plane, sizeof plane);
    }
}

// Up to BAND times eight source rows of llBytes bytes, black and white.
void TurnBitRows(const Turn &turn, std::int64_t llBytes, int nGroups)
{
    std::uint8_t aaabyPlanes[8][BAND][sizeof(BitBytes)];
    const std::int64_t llCount = std::min<std::int64_t>(sizeof(BitBytes), llBytes);
    for (std::int64_t x = 0; x < llBytes; x += llCount) {
        x = std::min(x, llBytes - llCount); // the last block lies partly over the one before
        for (int i = 0; i < nGroups; ++i)
            SplitPlaces(aaabyPlanes[0][i], sizeof aaabyPlanes[0], turn.pSrc + 8 * i * turn.nSrcStep + x, turn.nSrcStep,
                        std::size_t(llCount));
        for (int i = 0; i < 8; ++i)
            TurnRows<1>(
                {turn.pDst + (8 * x + i) * turn.nDstStep, 8 * turn.nDstStep, aaabyPlanes[i][0], sizeof(BitBytes)},
                llCount, nGroups);
    }
}

void TurnQuarter(const ConstPage &src, const Page &dst, bool bClockwise)
{
    const bool bBits = src.format == Format::BW;
    const int nPixel = bBits ? 1 : src.PixelBytes(); // bytes; of black and white eight rows make one
    const int nRowsPerUnit = bBits ? 8 : 1, nUnits = src.nHeight / nRowsPerUnit;
    const auto band = [&](int nUnit) -> Turn {
        const int nColumn = nUnit * nPixel, y = nUnit * nRowsPerUnit;
        if (bClockwise)
            return {dst.Row(0) + nColumn, dst.nBytesPerLine, src.Row(src.nHeight - 1 - y), -src.nBytesPerLine};
        return {dst.Row(dst.nHeight - 1) + nColumn, -dst.nBytesPerLine, src.Row(y), src.nBytesPerLine};
    };
    const int nCount = std::min(BAND, nUnits);
    for (int y = 0; y < nUnits; y += BAND) {
        const Turn turn = band(std::min(y, nUnits - nCount)); // the last band lies partly over the one before
        if (bBits)
            TurnBitRows(turn, src.nBytesPerLine, nCount);
        else if (nPixel == 1)
            TurnRows<1>(turn, src.nWidth, nCount);
        else if (nPixel == 3)
            TurnRows<3>(turn, src.nWidth, nCount);
        else
            TurnRows<4>(turn, src.nWidth, nCount);
    }
}

constexpr Bytes TURNED = {0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15}; // four bits from the other end

// Whole vectors of pixels; the last pixels go one by one, as a vector reaches past its pixels. What is written there is
// written once more. PIXEL 0 is a byte of eight pixels.
template <int PIXEL>
[[gnu::flatten]] VECTOR_FORMS void ReverseRow(std::uint8_t *pDst, const std::uint8_t *pSrc, std::int64_t llWidth)
{
    constexpr int SIZE = std::max(PIXEL, 1), BLOCK = 16 / SIZE, SPARE = 16 % SIZE; // SPARE bytes make no whole pixel
    Bytes from = {};
    for (int i = 0; i < BLOCK * SIZE; ++i)
        from[i] = std::uint8_t(SPARE + (BLOCK - 1 - i / SIZE) * SIZE + i % SIZE);
    std::int64_t x = 0;
    for (; x + BLOCK < llWidth; x += BLOCK) {
        Bytes pixels;
        std::memcpy(&pixels, pSrc + (llWidth - x - BLOCK) * SIZE - SPARE, sizeof pixels);
        pixels = __builtin_shuffle(pixels, from);
        if (PIXEL == 0)
            pixels = __builtin_shuffle(TURNED, pixels & 15) << 4 | __builtin_shuffle(TURNED, pixels >> 4);
        std::memcpy(pDst + x * SIZE, &pixels, sizeof pixels);
    }
    for (; x < llWidth; ++x)
        if (PIXEL == 0)
            pDst[x] = std::uint8_t(TURNED[pSrc[llWidth - 1 - x] & 15] << 4 | TURNED[pSrc[llWidth - 1 - x] >> 4]);
        else
            std::memcpy(pDst + x * SIZE, pSrc + (llWidth - 1 - x) * SIZE, SIZE);
}

void TurnHalf(const ConstPage &src, const Page &dst)
{
    for (int y = 0; y < src.nHeight; ++y) {
        const std::uint8_t *pFrom = src.Row(src.nHeight - 1 - y);
        if (src.Bits() == 1)
            ReverseRow<0>(dst.Row(y), pFrom, src.nBytesPerLine);
        else if (src.Bits() == 8)
            ReverseRow<1>(dst.Row(y), pFrom, src.nWidth);
        else if (src.Bits() == 24)
            ReverseRow<3>(dst.Row(y), pFrom, src.nWidth);
        else
            ReverseRow<4>(dst.Row(y), pFrom, src.nWidth);
    }
}

// The source with all that is turned: in black and white the padding bits count as pixels. A stride of 0 means packed
// rows.
ConstPage WholeSource(ConstPage src)
{
    if (src.nBytesPerLine == 0 || src.format != Format::BW)
        src.nBytesPerLine = std::max(src.nBytesPerLine, src.RowBytes());
    if (src.format == Format::BW)
        src.nWidth = int(std::min<std::int64_t>(std::int64_t(src.nBytesPerLine) * 8, INT32_MAX));
    if (src.format == Format::NONE)
        return PackedView(src.pPixels, src.nBytesPerLine, src.nHeight);
    return src;
}
} // namespace

void RotateIntoPage(const ConstPage &src, const Page &dst, std::uint32_t unAngle)
{
    if (unAngle == ANGLE_90 || unAngle == ANGLE_270)
        TurnQuarter(src, dst, unAngle == ANGLE_270);
    else if (unAngle == ANGLE_180)
        TurnHalf(src, dst);
    else
        CopyPixels(src, dst);
}

std::int32_t RotateImageRightAngle(const ConstPage &given, std::uint8_t **ppDst, std::uint32_t unAngle, Page *pTurned)
{
    const ConstPage src = WholeSource(given);
    const bool bKnown = given.format != Format::NONE && unAngle <= ANGLE_270 && unAngle % ANGLE_90 == 0;
    const bool bQuarter = bKnown && (unAngle == ANGLE_90 || unAngle == ANGLE_270);
    Destination destination(ppDst, src, Room::RESIZED);
    if (*ppDst == src.pPixels && (unAngle == 0 || !bKnown)) {
        destination.page = {*ppDst, src.nWidth, src.nHeight, src.nBytesPerLine, src.format};
    } else {
        const int nWholeRows = src.format == Format::BW ? src.nHeight / 8 * 8 : src.nHeight;
        const Outcome made = bQuarter ? destination.Make(nWholeRows, src.nWidth, src.format)
                                      : destination.Make(src.nWidth, src.nHeight, src.format, src.nBytesPerLine);
        if (made.Failed()) {
            QM_LOG_AT(LOG_PLAIN, "Allocate %d bytes memory fail!\n",
                      int(std::int64_t(src.nHeight) * src.nBytesPerLine));
            return ERR_LOWMEMORY;
        }
        if (!bKnown)
            std::memset(destination.page.pPixels, 0, destination.page.Extent());
        else
            RotateIntoPage(src, destination.page, unAngle);
        destination.HandOver();
    }
    if (bKnown)
        *pTurned = destination.page;
    if (bKnown && unAngle == 0)
        pTurned->nWidth = std::min(given.nWidth, src.nWidth);
    return 0;
}
