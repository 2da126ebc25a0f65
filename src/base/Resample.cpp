// Every destination row and column has its place among the source's: a pixel and, between two of them, the weight of
// the next. The columns' places are worked out once, in a table.
#include "base/Resample.h"

#include "base/Buffer.h"
#include "Quillmarch.h"

#include <cstddef>
#include <cstring>
#include <emmintrin.h>

namespace
{
// A value blended both ways carries the factor twice: 255 * 2048 * 2048 is about 1.07 thousand
// million and still fits 32 signed bits. A larger ONE has little room left.
constexpr int ONE = 2048, SHIFT = 11; // weights

struct Place {
    std::int32_t nFirst, nNext; // indices, for columns byte offsets in a row
    std::int32_t nWeight;       // of the next
};

// For an index within the destination, both places returned lie within the source; the callers
// read there without a further check. The remainder of the division is the distance to the next
// pixel, in units of 1/llDstLength.
Place FindPlace(std::int64_t llIndex, std::int64_t llSrcLength, std::int64_t llDstLength, int nMethod)
{
    const std::int64_t llWhole = llIndex * llSrcLength / llDstLength, llRest = llIndex * llSrcLength % llDstLength;
    const bool bEnlarged = llDstLength > llSrcLength;
    // From here on an enlarged page repeats its last pixel.
    const std::int64_t llEnd = (llSrcLength - 1) * llDstLength / llSrcLength;
    const std::int32_t nFirst = std::int32_t(llWhole), nLast = std::int32_t(llSrcLength - 1);
    // Shrinking rounds up, enlarging rounds down. From 10 pixels to 4 it takes 0, 3, 5 and 8.
    if (nMethod == SCALE_PICK) {
        const std::int32_t nPicked = nFirst + (!bEnlarged && llRest > 0);
        return {nPicked, nPicked, 0};
    }
    // Rounds to the closer pixel, a half upwards. From 3 pixels to 5 it takes 0, 1, 1, 2, 2; the
    // last index lies beyond llEnd and is held at the last pixel.
    if (nMethod == SCALE_NEAREST) {
        const std::int32_t nPicked = bEnlarged && llIndex > llEnd ? nLast : nFirst + (llRest >= (llDstLength + 1) / 2);
        return {nPicked, nPicked, 0};
    }
    // Keeps nNext inside the source. From 3 pixels to 4, llEnd is 2 and indices 2 and 3 take the
    // last pixel; index 3 would otherwise blend pixel 2 with a pixel 3 that does not exist. Index
    // 1 gets pixels 0 and 1 with weight 3 * 2048 / 4 = 1536.
    if (bEnlarged && llIndex > 0 && llIndex >= llEnd)
        return {nLast, nLast, 0};
    const std::int32_t nWeight = std::int32_t(llRest * ONE / llDstLength);
    // A remainder too small for a weight of 1 leaves the neighbour out altogether.
    return {nFirst, nFirst + (nWeight > 0), nWeight};
}

template <int PIXEL> void PickRow(std::uint8_t *pDst, const std::uint8_t *pSrc, const Place *pColumns, int nWidth)
{
    for (int x = 0; x < nWidth; ++x)
        std::memcpy(pDst + std::ptrdiff_t(x) * PIXEL, pSrc + pColumns[x].nFirst, PIXEL);
}

// Two source rows into one, in 1/ONE. Columns that no pixel of the destination takes are blended too: without a table
// the processor does eight of them at once.
__attribute__((target_clones("avx2", "default"))) void BlendDown(std::int32_t *pnRow, const std::uint8_t *pUpper,
                                                                 const std::uint8_t *pLower, int nWeight,
                                                                 std::int64_t llBytes)
{
#pragma omp simd
    // The result is not shifted back, so BlendAcross gets the full fraction. 100 above 200 with
    // weight 512 gives 256000, which is 125 * 2048.
    for (std::int64_t i = 0; i < llBytes; ++i)
        pnRow[i] = pUpper[i] * ONE + (pLower[i] - pUpper[i]) * nWeight;
}

// Four values at a time for pixels of three or four bytes. Of three the fourth is written over by the next pixel.
template <int PIXEL>
__attribute__((target_clones("avx2", "default"))) void BlendAcross(std::uint8_t *pDst, const std::int32_t *pnRow,
                                                                   const Place *pColumns, int nWidth)
{
    using Four = std::int32_t __attribute__((vector_size(16)));
    for (int x = 0; x < nWidth; ++x) {
        const std::int32_t *pnFirst = pnRow + pColumns[x].nFirst, *pnNext = pnRow + pColumns[x].nNext;
        std::uint8_t *pTo = pDst + std::ptrdiff_t(x) * PIXEL;
        // Both factors are removed at once here, with the fraction cut off, so precision is lost
        // only one time.
        if constexpr (PIXEL == 1) {
            *pTo = std::uint8_t((*pnFirst * ONE + (*pnNext - *pnFirst) * pColumns[x].nWeight) >> 2 * SHIFT);
        } else {
            // Four values are read even for a pixel of three, so the last column reaches past the
            // row's values into the spare ones that ScalePage adds.
            Four first, next;
            std::memcpy(&first, pnFirst, sizeof first);
            std::memcpy(&next, pnNext, sizeof next);
            const __m128i blended = __m128i((first * ONE + (next - first) * pColumns[x].nWeight) >> 2 * SHIFT);
            // Narrows from 32 to 16 to 8 bits. The packing saturates, but a blend of bytes stays
            // within 0 to 255 and is not altered by it.
            const __m128i halves = _mm_packs_epi32(blended, blended);
            const int nBytes = _mm_cvtsi128_si32(_mm_packus_epi16(halves, halves));
            // The last pixel writes its own bytes only, as nothing follows that would cover a
            // fourth, and the row may end there.
            if (x + 1 < nWidth)
                std::memcpy(pTo, &nBytes, 4);
            else
                std::memcpy(pTo, &nBytes, PIXEL);
        }
    }
}

// nFirst is the offset inside a source pixel where copying begins: 1 passes over the leading byte
// of COLORIMAGE_XRGB. RowBytes leaves out the padding that nBytesPerLine may include.
struct Page {
    const std::uint8_t *pPixels;
    int nWidth, nHeight, nBytesPerLine;
    int nPixel; // bytes
    int nFirst; // of them that goes over to the destination

    const std::uint8_t *Row(int y) const { return pPixels + std::ptrdiff_t(y) * nBytesPerLine; }
    std::int64_t RowBytes() const { return std::int64_t(nWidth) * nPixel; }
};

template <int PIXEL>
void ScaleRows(const Page &src, const Place *pColumns, std::int32_t *pnRow, std::uint8_t *pDst, int nWidth, int nHeight,
               int nBytesPerLine, int nMethod)
{
    for (int y = 0; y < nHeight; ++y, pDst += nBytesPerLine) {
        const Place row = FindPlace(y, src.nHeight, nHeight, nMethod);
        // pnRow is filled afresh for every destination row. BlendDown is needed even with a row
        // weight of 0, because it brings the bytes to the scale that BlendAcross divides out.
        if (nMethod == SCALE_LINEAR) {
            BlendDown(pnRow, src.Row(row.nFirst), src.Row(row.nNext), row.nWeight, src.RowBytes());
            BlendAcross<PIXEL>(pDst, pnRow, pColumns, nWidth);
        } else {
            PickRow<PIXEL>(pDst, src.Row(row.nFirst), pColumns, nWidth);
        }
    }
}

bool ScalePage(const Page &src, std::uint8_t *pDst, int nWidth, int nHeight, int nBytesPerLine, int nPixel, int nMethod)
{
    const Buffer<Place> columns = MakeRows<Place>(1, nWidth);
    // Four more, as the last pixel is read like one of four bytes.
    const Buffer<std::int32_t> row = MakeRows<std::int32_t>(1, src.RowBytes() + 4, ZERO_FILLED);
    if (!columns || !row)
        return false;
    // Turns pixel indices into byte offsets, so the kernels need not know the source's pixel size:
    // pixel 5 of a 32-bit page with nFirst 1 becomes 5 * 4 + 1 = 21.
    for (int x = 0; x < nWidth; ++x) {
        const Place place = FindPlace(x, src.nWidth, nWidth, nMethod);
        columns[std::size_t(x)] = {place.nFirst * src.nPixel + src.nFirst, place.nNext * src.nPixel + src.nFirst,
                                   place.nWeight};
    }
    // Chosen by the bytes of a destination pixel, which are 3 for a source of 4 when the fourth is
    // dropped.
    const auto scaleRows = nPixel == 1 ? ScaleRows<1> : nPixel == 3 ? ScaleRows<3> : ScaleRows<4>;
    scaleRows(src, columns.get(), row.get(), pDst, nWidth, nHeight, nBytesPerLine, nMethod);
    return true;
}

void CopyPage(const Page &src, std::uint8_t *pDst, int nBytesPerLine)
{
    // Equal line lengths allow one copy, padding included. Otherwise only the pixels are copied
    // and the destination's padding stays as it was.
    if (src.nBytesPerLine == nBytesPerLine)
        std::memcpy(pDst, src.pPixels, std::size_t(src.nHeight) * std::size_t(nBytesPerLine));
    else
        for (int y = 0; y < src.nHeight; ++y)
            std::memcpy(pDst + std::ptrdiff_t(y) * nBytesPerLine, src.Row(y),
                        std::size_t(src.nWidth) * std::size_t(src.nPixel));
}
} // namespace

// Failures come back as SS_ codes, not as ERR_ ones. A destination allocated here belongs to the
// caller after success; after a failure *ppDst is still null.
std::int32_t QMScaling(const std::uint8_t *pSrc, std::int32_t nSrcWidth, std::int32_t nSrcHeight,
                       std::int32_t nSrcBytesPerLine, std::int32_t nSrcMode, std::uint8_t **ppDst,
                       std::int32_t nDstWidth, std::int32_t nDstHeight, std::int32_t nDstBytesPerLine,
                       std::int32_t nDstMode, std::int32_t nBitsPerPixel, std::int32_t nMethod)
{
    if (nBitsPerPixel != 8 && nBitsPerPixel != 24 && nBitsPerPixel != 32)
        return SS_BADSCANMODE;
    // The order of the four bytes is never changed: they keep their mode or go to COLORIMAGE.
    if (nBitsPerPixel == 32 && nDstMode != COLORIMAGE && nDstMode != nSrcMode)
        return SS_ILLEGALDATA;
    const bool bDropFourth =
        nBitsPerPixel == 32 && nDstMode == COLORIMAGE && (nSrcMode == COLORIMAGE_RGBX || nSrcMode == COLORIMAGE_XRGB);
    const Page src = {
        pSrc, nSrcWidth, nSrcHeight, nSrcBytesPerLine, nBitsPerPixel / 8, bDropFourth && nSrcMode == COLORIMAGE_XRGB};

    Buffer<std::uint8_t> made;
    if (!*ppDst) {
        made = MakeRows<std::uint8_t>(nDstHeight, nDstBytesPerLine, ZERO_FILLED);
        if (!made)
            return SS_LOWMEMORY;
    }
    std::uint8_t *pDst = made ? made.get() : *ppDst;
    const bool bSameSize = nDstWidth == nSrcWidth && nDstHeight == nSrcHeight;
    // Relies on the SCALE_ values following one another from SCALE_PICK to SCALE_LINEAR.
    const bool bKnownMethod = nMethod >= SCALE_PICK && nMethod <= SCALE_LINEAR;
    // At the same size the method does not matter. If the fourth byte is to go, SCALE_PICK maps
    // each pixel to itself and PickRow copies three bytes of it; CopyPage could not leave one out.
    if (bSameSize && !bDropFourth)
        CopyPage(src, pDst, nDstBytesPerLine);
    else if ((bSameSize || bKnownMethod) && !ScalePage(src, pDst, nDstWidth, nDstHeight, nDstBytesPerLine,
                                                       bDropFourth ? 3 : src.nPixel, bSameSize ? SCALE_PICK : nMethod))
        return SS_LOWMEMORY;
    if (made)
        *ppDst = made.release();
    return 0;
}
