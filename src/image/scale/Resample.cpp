// Every destination row and column has its place among the source's: a pixel and, between two of them, the weight of
// the next. The columns' places are worked out once, in a table. Linear scaling mixes only the 2 x 2 pixels at that
// place and truncates, so a strong reduction skips pixels and can lose thin lines.
#include "image/scale/Resample.h"

#include "base/Threads.h"
#include "image/PixelFormats.h"
#include "platform/Intrinsics.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace
{
constexpr int ONE = 2048, SHIFT = 11; // weights
constexpr int ROWS_WORTH_A_THREAD = 64;

struct Place {
    std::int32_t nFirst, nNext; // indices, for columns byte offsets in a row
    std::int32_t nWeight;       // of the next
};

Place FindPlace(std::int64_t llIndex, std::int64_t llSrcLength, std::int64_t llDstLength, int nMethod)
{
    const std::int64_t llWhole = llIndex * llSrcLength / llDstLength, llRest = llIndex * llSrcLength % llDstLength;
    const bool bEnlarged = llDstLength > llSrcLength;
    // From here on an enlarged page repeats its last pixel.
    const std::int64_t llEnd = (llSrcLength - 1) * llDstLength / llSrcLength;
    const std::int32_t nFirst = std::int32_t(llWhole), nLast = std::int32_t(llSrcLength - 1);
    if (nMethod == SCALE_PICK) {
        const std::int32_t nPicked = nFirst + (!bEnlarged && llRest > 0);
        return {nPicked, nPicked, 0};
    }
    if (nMethod == SCALE_NEAREST) {
        const std::int32_t nPicked = bEnlarged && llIndex > llEnd ? nLast : nFirst + (llRest >= (llDstLength + 1) / 2);
        return {nPicked, nPicked, 0};
    }
    if (bEnlarged && llIndex > 0 && llIndex >= llEnd)
        return {nLast, nLast, 0};
    const std::int32_t nWeight = std::int32_t(llRest * ONE / llDstLength);
    return {nFirst, nFirst + (nWeight > 0), nWeight};
}

template <int PIXEL> void PickRow(std::uint8_t *pDst, const std::uint8_t *pSrc, const Place *pColumns, int nWidth)
{
    for (int x = 0; x < nWidth; ++x)
        std::memcpy(pDst + std::ptrdiff_t(x) * PIXEL, pSrc + pColumns[x].nFirst, PIXEL);
}

// Two source rows into one, in 1/ONE. Columns that no pixel of the destination takes are blended too: without a table
// the processor does eight of them at once.
VECTOR_FORMS void BlendDown(std::int32_t *pnRow, const std::uint8_t *pUpper, const std::uint8_t *pLower, int nWeight,
                            std::int64_t llBytes)
{
#pragma omp simd
    for (std::int64_t i = 0; i < llBytes; ++i)
        pnRow[i] = pUpper[i] * ONE + (pLower[i] - pUpper[i]) * nWeight;
}

// Four values at a time for pixels of three or four bytes. Of three the fourth is written over by the next pixel.
template <int PIXEL>
VECTOR_FORMS void BlendAcross(std::uint8_t *pDst, const std::int32_t *pnRow, const Place *pColumns, int nWidth)
{
    using Four = std::int32_t __attribute__((vector_size(16)));
    for (int x = 0; x < nWidth; ++x) {
        const std::int32_t *pnFirst = pnRow + pColumns[x].nFirst, *pnNext = pnRow + pColumns[x].nNext;
        std::uint8_t *pTo = pDst + std::ptrdiff_t(x) * PIXEL;
        if constexpr (PIXEL == 1) {
            *pTo = std::uint8_t((*pnFirst * ONE + (*pnNext - *pnFirst) * pColumns[x].nWeight) >> 2 * SHIFT);
        } else {
            Four first, next;
            std::memcpy(&first, pnFirst, sizeof first);
            std::memcpy(&next, pnNext, sizeof next);
            const __m128i blended = __m128i((first * ONE + (next - first) * pColumns[x].nWeight) >> 2 * SHIFT);
            const __m128i halves = _mm_packs_epi32(blended, blended);
            const int nBytes = _mm_cvtsi128_si32(_mm_packus_epi16(halves, halves));
            if (x + 1 < nWidth)
                std::memcpy(pTo, &nBytes, 4);
            else
                std::memcpy(pTo, &nBytes, PIXEL);
        }
    }
}

template <int PIXEL>
void ScaleRows(const ConstPage &src, const Page &dst, const Place *pColumns, std::int32_t *pnRow, int yFrom, int yTo,
               int nMethod)
{
    for (int y = yFrom; y < yTo; ++y) {
        const Place row = FindPlace(y, src.nHeight, dst.nHeight, nMethod);
        if (nMethod == SCALE_LINEAR) {
            BlendDown(pnRow, src.Row(row.nFirst), src.Row(row.nNext), row.nWeight, src.RowBytes());
            BlendAcross<PIXEL>(dst.Row(y), pnRow, pColumns, dst.nWidth);
        } else {
            PickRow<PIXEL>(dst.Row(y), src.Row(row.nFirst), pColumns, dst.nWidth);
        }
    }
}

std::int32_t ScalePage(const ConstPage &src, const Page &dst, int nMethod)
{
    const int nBands = std::clamp(dst.nHeight / ROWS_WORTH_A_THREAD, 1, TeamSize());
    const std::int64_t llRow = src.RowBytes() + 4; // the last pixel is read like one of four bytes
    const Buffer<Place> columns = MakeRows<Place>(1, dst.nWidth);
    const Buffer<std::int32_t> rows = MakeRows<std::int32_t>(nBands, llRow, ZERO_FILLED);
    if (!columns || !rows)
        return ERR_LOWMEMORY;
    const int nPixel = src.PixelBytes(), nFirst = dst.format == src.format ? 0 : LayoutOf(src.format).nRed;
    for (int x = 0; x < dst.nWidth; ++x) {
        const Place place = FindPlace(x, src.nWidth, dst.nWidth, nMethod);
        columns[std::size_t(x)] = {place.nFirst * nPixel + nFirst, place.nNext * nPixel + nFirst, place.nWeight};
    }
    const auto scaleRows = dst.Bits() == 8 ? ScaleRows<1> : dst.Bits() == 24 ? ScaleRows<3> : ScaleRows<4>;
    const auto firstRow = [&](int nBand) { return int(std::int64_t(dst.nHeight) * nBand / nBands); };
    ForRows(nBands, [&](int nBand) {
        scaleRows(src, dst, columns.get(), rows.get() + nBand * llRow, firstRow(nBand), firstRow(nBand + 1), nMethod);
    });
    return 0;
}
} // namespace

std::int32_t QMScaling(const ConstPage &src, const Page &dst, std::int32_t nMethod)
{
    if (src.Bits() < 8)
        return ERR_NOTSUPPORT;
    const bool bDropsFourth = dst.format == Format::RGB && (src.format == Format::RGBX || src.format == Format::XRGB);
    if (dst.format != src.format && !bDropsFourth)
        return ERR_BADVALUE;
    if (dst.nWidth == src.nWidth && dst.nHeight == src.nHeight)
        return ConvertPixels(src, dst);
    return nMethod >= SCALE_PICK && nMethod <= SCALE_LINEAR ? ScalePage(src, dst, nMethod) : 0;
}
