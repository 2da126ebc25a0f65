// Bilinear interpolation along a line through the source, with positions of 11 bits of fraction and weights of 7 bits.
// The result is truncated, not rounded. The plain loop can do every pixel. Nearly all are left to a copy or to the
// vector loops, which give the same bytes but cannot handle the rim of the source, rows that lie elsewhere in memory,
// or bad columns.
#include "crop/output/Interpolation.h"

#include "platform/Gathers.h"
#include "platform/Intrinsics.h"
#include "platform/Vectors.h"

#include <cstring>

namespace crop
{
namespace
{

constexpr int WEIGHT_BITS = 7, WEIGHT_ONE = 1 << WEIGHT_BITS;

std::int64_t DivideUp(std::int64_t llValue, int nPositive)
{
    return llValue / nPositive + (llValue % nPositive > 0);
}

// Those pixels i for which llStart + i * nStep lies in the range.
Span Clip(Span pixels, std::int64_t llStart, int nStep, Span range)
{
    const std::int64_t llLow = std::int64_t(range.nFirst) * POSITION_ONE - llStart;
    const std::int64_t llHigh = std::int64_t(range.nEnd) * POSITION_ONE - llStart;
    if (nStep == 0)
        return llLow <= 0 && llHigh > 0 ? pixels : Span{pixels.nFirst, pixels.nFirst};
    const std::int64_t llFirst = DivideUp(nStep > 0 ? llLow : 1 - llHigh, std::abs(nStep));
    const std::int64_t llEnd = DivideUp(nStep > 0 ? llHigh : 1 - llLow, std::abs(nStep));
    const int nFirst = int(std::clamp<std::int64_t>(llFirst, pixels.nFirst, pixels.nEnd));
    return {nFirst, int(std::clamp<std::int64_t>(llEnd, nFirst, pixels.nEnd))};
}

int WeightOf(std::int64_t llPosition)
{
    return int(llPosition >> (POSITION_BITS - WEIGHT_BITS)) & (WEIGHT_ONE - 1);
}

template <bool COLOR>
void InterpolateRow(const JoinedSource source, const SourceLine line, Span pixels, std::uint8_t *pRow,
                    const PixelLayout to)
{
    const PixelLayout from = LayoutOf(source.page.format);
    const std::ptrdiff_t nFromBytes = COLOR ? from.nBits / 8 : 1, nToBytes = COLOR ? to.nBits / 8 : 1;
    for (int i = pixels.nFirst; i < pixels.nEnd; ++i) {
        const auto [x, y] = line.Pixel(i);
        const std::uint8_t *pUpper = source.page.Row(y),
                           *pLower = source.page.Row(std::min(y + 1, source.rows.nEnd - 1));
        const std::ptrdiff_t nLeft = source.ColumnFor(x) * nFromBytes, nRight = source.ColumnFor(x + 1) * nFromBytes;
        const int nOfRight = WeightOf(line.X(i)), nOfLower = WeightOf(line.Y(i));
        const auto Mixed = [&](int nChannel) {
            const int nUpper =
                pUpper[nLeft + nChannel] * (WEIGHT_ONE - nOfRight) + pUpper[nRight + nChannel] * nOfRight;
            const int nLower =
                pLower[nLeft + nChannel] * (WEIGHT_ONE - nOfRight) + pLower[nRight + nChannel] * nOfRight;
            return std::uint8_t((nUpper * (WEIGHT_ONE - nOfLower) + nLower * nOfLower) >> 2 * WEIGHT_BITS);
        };
        std::uint8_t *pPixel = pRow + i * nToBytes;
        if constexpr (COLOR) {
            pPixel[to.nRed] = Mixed(from.nRed);
            pPixel[to.nGreen] = Mixed(from.nGreen);
            pPixel[to.nBlue] = Mixed(from.nBlue);
            if (to.nPad >= 0)
                pPixel[to.nPad] = 0;
        } else {
            *pPixel = Mixed(0);
        }
    }
}

// ---- Eight pixels at a time. A weight may be 128, so it is the levels that take the signed place in the byte
// multiplication: they go in, and come out, less 128.

constexpr int VECTOR_PIXELS = 8;
constexpr int OVERREAD_PIXELS = 3;        // a gather takes in no more beyond its first
constexpr int MOST_VECTOR_SIDE = 1 << 19; // pixels: beyond, a position leaves 32 bits

struct EightPoints {
    int anOffsets[VECTOR_PIXELS]; // of the upper left source pixels
    __m256i across;               // bytes: the weights of left and right, twice
    __m256i down;                 // words: of upper and lower
};

[[WRITTEN_FOR("avx2")]] inline void FindPoints(const ConstPage &page, int nPixelBytes, const SourceLine &line, int i,
                                               EightPoints &points)
{
    const __m256i lanes = _mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7);
    const __m256i x =
        _mm256_add_epi32(_mm256_set1_epi32(int(line.X(i))), _mm256_mullo_epi32(lanes, _mm256_set1_epi32(line.dx)));
    const __m256i y =
        _mm256_add_epi32(_mm256_set1_epi32(int(line.Y(i))), _mm256_mullo_epi32(lanes, _mm256_set1_epi32(line.dy)));
    const __m256i fraction = _mm256_set1_epi32(WEIGHT_ONE - 1), one = _mm256_set1_epi32(WEIGHT_ONE);
    const __m256i right = _mm256_and_si256(_mm256_srli_epi32(x, POSITION_BITS - WEIGHT_BITS), fraction);
    const __m256i lower = _mm256_and_si256(_mm256_srli_epi32(y, POSITION_BITS - WEIGHT_BITS), fraction);
    const __m256i across = _mm256_or_si256(_mm256_sub_epi32(one, right), _mm256_slli_epi32(right, 8));
    const __m256i offsets =
        _mm256_add_epi32(_mm256_mullo_epi32(_mm256_srli_epi32(y, POSITION_BITS), _mm256_set1_epi32(page.nBytesPerLine)),
                         _mm256_mullo_epi32(_mm256_srli_epi32(x, POSITION_BITS), _mm256_set1_epi32(nPixelBytes)));
    _mm256_storeu_si256(reinterpret_cast<__m256i *>(points.anOffsets), offsets);
    points.across = _mm256_or_si256(across, _mm256_slli_epi32(across, 16));
    points.down = _mm256_or_si256(_mm256_sub_epi32(one, lower), _mm256_slli_epi32(lower, 16));
}

// A slanted line changes its source row too often for the processor to see what the next lines will read.
inline void FetchAhead(const ConstPage &page, const std::uint8_t *pPixel)
{
    constexpr int ROWS_AHEAD = 4;
    __builtin_prefetch(
        reinterpret_cast<const void *>(std::uintptr_t(pPixel) + std::uintptr_t(page.nBytesPerLine) * ROWS_AHEAD));
}

[[WRITTEN_FOR("avx2")]] inline __m256i FlipSigns(__m256i bytes)
{
    return _mm256_xor_si256(bytes, _mm256_set1_epi8(-128));
}

[[WRITTEN_FOR("avx2")]] inline __m256i MixDown(__m256i upperAndLower, __m256i down)
{
    return _mm256_srai_epi32(_mm256_madd_epi16(upperAndLower, down), 2 * WEIGHT_BITS);
}

[[WRITTEN_FOR("avx2")]] inline void MixGray(const ConstPage &page, const EightPoints &points, std::uint8_t *pTo)
{
    const __m256i upper = GatherFours(page.Row(0), points.anOffsets),
                  lower = GatherFours(page.Row(1), points.anOffsets);
    const __m256i four = FlipSigns(_mm256_blend_epi16(upper, _mm256_slli_epi32(lower, 16), 0xAA));
    const __m256i levels = MixDown(_mm256_maddubs_epi16(points.across, four), points.down);
    const __m128i words = _mm_packs_epi32(_mm256_castsi256_si128(levels), _mm256_extracti128_si256(levels, 1));
    _mm_storeu_si64(pTo, _mm_xor_si128(_mm_packs_epi16(words, words), _mm_set1_epi8(-128)));
}

// The shuffle that turns two neighbouring pixels into pairs of left and right, in the order of the output's channels.
[[WRITTEN_FOR("avx2")]] inline __m256i PairingOf(const PixelLayout &from, const PixelLayout &to)
{
    std::array<std::int8_t, 16> order;
    order.fill(-1);
    for (const auto &[nFrom, nTo] : {std::pair(from.nRed, to.nRed), {from.nGreen, to.nGreen}, {from.nBlue, to.nBlue}})
        for (const int nHalf : {0, 8}) {
            order[nHalf + 2 * nTo] = std::int8_t(nHalf + nFrom);
            order[nHalf + 2 * nTo + 1] = std::int8_t(nHalf + nFrom + from.nBits / 8);
        }
    return _mm256_broadcastsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i *>(order.data())));
}

// Four pixels of four words.
[[WRITTEN_FOR("avx2")]] inline __m256i MixAcross(const std::uint8_t *pRow, const int *pnOffsets, __m256i pairing,
                                                 __m256i across)
{
    const __m256i neighbours =
        GatherEights(pRow + pnOffsets[0], pRow + pnOffsets[1], pRow + pnOffsets[4], pRow + pnOffsets[5]);
    return _mm256_maddubs_epi16(across, FlipSigns(_mm256_shuffle_epi8(neighbours, pairing)));
}

// Of each half of the vector the first two pixels (0) or the last two (1).
template <int PAIR>
[[WRITTEN_FOR("avx2")]] inline __m256i MixPairs(const ConstPage &page, const EightPoints &points, __m256i pairing)
{
    const int *pnOffsets = points.anOffsets + 2 * PAIR;
    const __m256i across = _mm256_shuffle_epi32(points.across, PAIR ? 0xFA : 0x50);
    const __m256i upper = MixAcross(page.Row(0), pnOffsets, pairing, across);
    const __m256i lower = MixAcross(page.Row(1), pnOffsets, pairing, across);
    return _mm256_packs_epi32(
        MixDown(_mm256_unpacklo_epi16(upper, lower), _mm256_shuffle_epi32(points.down, PAIR ? 0xAA : 0x00)),
        MixDown(_mm256_unpackhi_epi16(upper, lower), _mm256_shuffle_epi32(points.down, PAIR ? 0xFF : 0x55)));
}

[[WRITTEN_FOR("avx2")]] inline void StoreThreeOfFour(std::uint8_t *pTo, __m256i pixels)
{
    const __m256i order =
        _mm256_broadcastsi128_si256(_mm_setr_epi8(0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, 0, 0, 0, 0));
    const __m256i closed =
        _mm256_permutevar8x32_epi32(_mm256_shuffle_epi8(pixels, order), _mm256_setr_epi32(0, 1, 2, 4, 5, 6, 0, 0));
    _mm_storeu_si128(reinterpret_cast<__m128i *>(pTo), _mm256_castsi256_si128(closed));
    _mm_storeu_si64(pTo + 16, _mm256_extracti128_si256(closed, 1));
}

[[WRITTEN_FOR("avx2")]] inline __m256i MixColor(const ConstPage &page, const EightPoints &points, __m256i pairing)
{
    return FlipSigns(_mm256_packs_epi16(MixPairs<0>(page, points, pairing), MixPairs<1>(page, points, pairing)));
}

// Takes eight pixels or more. The last eight may overlap those before.
template <bool COLOR>
[[WRITTEN_FOR("avx2")]] void InterpolateEights(const ConstPage page, const SourceLine line, Span pixels,
                                               std::uint8_t *pRow, const PixelLayout to)
{
    constexpr int BATCH = 16; // their points are found first, so that no load has to wait for its address
    const __m256i pairing = COLOR ? PairingOf(LayoutOf(page.format), to) : __m256i();
    const int nPixelBytes = page.PixelBytes();
    for (int nFirst = pixels.nFirst; nFirst < pixels.nEnd; nFirst += BATCH * VECTOR_PIXELS) {
        const int nCount = std::min(BATCH, (pixels.nEnd - nFirst + VECTOR_PIXELS - 1) / VECTOR_PIXELS);
        const auto FirstOf = [&](int n) { return std::min(nFirst + n * VECTOR_PIXELS, pixels.nEnd - VECTOR_PIXELS); };
        EightPoints batch[BATCH];
        for (int n = 0; n < nCount; ++n)
            FindPoints(page, nPixelBytes, line, FirstOf(n), batch[n]);
        for (int n = 0; n < nCount; ++n) {
            const std::ptrdiff_t i = FirstOf(n);
            FetchAhead(page, page.pPixels + batch[n].anOffsets[0]);
            if constexpr (!COLOR)
                MixGray(page, batch[n], pRow + i);
            else if (const __m256i mixed = MixColor(page, batch[n], pairing); to.nPad >= 0)
                _mm256_storeu_si256(reinterpret_cast<__m256i *>(pRow + 4 * i), mixed);
            else
                StoreThreeOfFour(pRow + 3 * i, mixed);
        }
    }
}

// ---- Gray lines within 8 degrees of the source's rows, as most are, need no gathers: eight pixels take from a patch
// of three rows of 16 bytes. Each half of a vector has a patch of its own.

constexpr int PATCH_WIDTH = 16, PATCH_HEIGHT = 3, FLAT_PIXELS = 2 * VECTOR_PIXELS;

bool IsFlat(const SourceLine &line)
{
    return std::abs(line.dy) * (VECTOR_PIXELS - 1) <= POSITION_ONE;
}

// One coordinate of eight points, relative to the smallest of them, in both halves of the vector.
[[WRITTEN_FOR("avx2")]] inline __v16hi StepsFromLeast(int nStep)
{
    const __v16hi lanes = {0, 1, 2, 3, 4, 5, 6, 7, 0, 1, 2, 3, 4, 5, 6, 7};
    return (nStep < 0 ? lanes - (VECTOR_PIXELS - 1) : lanes) * short(nStep);
}

// The fraction of a position in one half, and of that eight steps on in the other.
[[WRITTEN_FOR("avx2")]] inline __v16hi FractionsAt(std::int64_t llPosition, int nStep)
{
    const __v16hu halves = {0, 0, 0, 0, 0, 0, 0, 0, 8, 8, 8, 8, 8, 8, 8, 8};
    return __v16hi((halves * std::uint16_t(nStep) + std::uint16_t(llPosition)) & (POSITION_ONE - 1));
}

// Sixteen pixels, in words: where the first eight's patch and the last eight's begin, and the positions within them.
struct PatchPoints {
    const std::uint8_t *pFirst, *pSecond;
    __v16hi x, y;
};

[[WRITTEN_FOR("avx2")]] inline __v16hi WeightsOf(__v16hi positions)
{
    return positions >> (POSITION_BITS - WEIGHT_BITS) & (WEIGHT_ONE - 1);
}

// In the row of the patches that lies so many bytes on.
[[WRITTEN_FOR("avx2")]] inline __m256i MixAcrossPatches(const PatchPoints &points, std::ptrdiff_t nOffset)
{
    const __m256i row = _mm256_loadu2_m128i(reinterpret_cast<const __m128i *>(points.pSecond + nOffset),
                                            reinterpret_cast<const __m128i *>(points.pFirst + nOffset));
    const __v16hi left = points.x >> POSITION_BITS, ofRight = WeightsOf(points.x);
    const __m256i neighbours = _mm256_shuffle_epi8(row, __m256i(left | (left + 1) << 8));
    return _mm256_maddubs_epi16(__m256i((WEIGHT_ONE - ofRight) | ofRight << 8), FlipSigns(neighbours));
}

[[WRITTEN_FOR("avx2")]] inline __m128i MixPatches(const PatchPoints &points, std::ptrdiff_t nBytesPerLine)
{
    const __m256i middle = MixAcrossPatches(points, nBytesPerLine), inMiddle = __m256i(points.y >= POSITION_ONE);
    const __m256i upper = _mm256_blendv_epi8(MixAcrossPatches(points, 0), middle, inMiddle);
    const __m256i lower = _mm256_blendv_epi8(middle, MixAcrossPatches(points, 2 * nBytesPerLine), inMiddle);
    const __m256i ofLower = __m256i(WeightsOf(points.y)), ofUpper = __m256i(WEIGHT_ONE - WeightsOf(points.y));
    const __m256i words =
        _mm256_packs_epi32(MixDown(_mm256_unpacklo_epi16(upper, lower), _mm256_unpacklo_epi16(ofUpper, ofLower)),
                           MixDown(_mm256_unpackhi_epi16(upper, lower), _mm256_unpackhi_epi16(ofUpper, ofLower)));
    const __m128i bytes = _mm_packs_epi16(_mm256_castsi256_si128(words), _mm256_extracti128_si256(words, 1));
    return _mm_xor_si128(bytes, _mm_set1_epi8(-128));
}

// Takes sixteen pixels or more.
[[WRITTEN_FOR("avx2")]] void InterpolateFlatGray(const ConstPage page, const SourceLine line, Span pixels,
                                                 std::uint8_t *pRow)
{
    const SourceLine corners = {std::min(line.X(0), line.X(VECTOR_PIXELS - 1)),
                                std::min(line.Y(0), line.Y(VECTOR_PIXELS - 1)), line.dx, line.dy};
    const __v16hi xSteps = StepsFromLeast(line.dx), ySteps = StepsFromLeast(line.dy);
    for (int nNext = pixels.nFirst; nNext < pixels.nEnd; nNext += FLAT_PIXELS) {
        const int i = std::min(nNext, pixels.nEnd - FLAT_PIXELS);
        const CDCPoint first = corners.Pixel(i), second = corners.Pixel(i + VECTOR_PIXELS);
        const PatchPoints points = {page.Row(first.y) + first.x, page.Row(second.y) + second.x,
                                    FractionsAt(corners.X(i), line.dx) + xSteps,
                                    FractionsAt(corners.Y(i), line.dy) + ySteps};
        FetchAhead(page, points.pFirst);
        _mm_storeu_si128(reinterpret_cast<__m128i *>(pRow + i), MixPatches(points, page.nBytesPerLine));
    }
}

} // namespace

Span SourceLine::Within(Span pixels, Span columns, Span rows) const
{
    return Clip(Clip(pixels, llX, dx, columns), llY, dy, rows);
}

Interpolation::Interpolation(const JoinedSource &source, Format output) : m_source(source), m_output(output)
{
    FindEvenRows();
    m_bReady = !source.columns.pPOIPos || FindFilledColumns();
}

void Interpolation::FindEvenRows()
{
    const SourceRows &page = m_source.page;
    if (page.nHeight < 2 || page.nWidth > MOST_VECTOR_SIDE)
        return;
    const auto Distance = [&](int y) { return std::uintptr_t(page.Row(y)) - std::uintptr_t(page.Row(y - 1)); };
    const std::uintptr_t unStride = Distance(1);
    if (unStride < std::uintptr_t(page.RowBytes()) || unStride > INT32_MAX / 2)
        return;
    const int nMostRows = std::min({page.nHeight, MOST_VECTOR_SIDE, INT32_MAX / int(unStride)});
    m_even = {page.Row(0), page.nWidth, 2, int(unStride), page.format};
    while (m_even.nHeight < nMostRows && Distance(m_even.nHeight) == unStride)
        ++m_even.nHeight;
}

bool Interpolation::FindFilledColumns()
{
    m_filled = MakeBufferRetry<Span>(m_source.page.nWidth);
    for (int x = 0; m_filled && x < m_source.page.nWidth; ++x) {
        if (m_source.ColumnFor(x) == x)
            continue;
        if (m_nFilled == 0 || m_filled[m_nFilled - 1].nEnd < x - 1)
            m_filled[m_nFilled++].nFirst = x - 1;
        m_filled[m_nFilled - 1].nEnd = x + 1;
    }
    return bool(m_filled);
}

void Interpolation::RenderPlainly(const SourceLine &line, Span pixels, std::uint8_t *pRow) const
{
    (m_source.page.IsColor() ? InterpolateRow<true> : InterpolateRow<false>)(m_source, line, pixels, pRow,
                                                                             LayoutOf(m_output));
}

// Gives the pixels that it has done.
Span Interpolation::RenderQuickly(const SourceLine &line, Span pixels, std::uint8_t *pRow) const
{
    const SourceRows &page = m_source.page;
    const bool bOnSourceRow = line.dx == POSITION_ONE && line.dy == 0 && (line.llX | line.llY) % POSITION_ONE == 0;
    if (bOnSourceRow && page.format == m_output && LayoutOf(m_output).nPad < 0) {
        const auto [x, y] = line.Pixel(pixels.nFirst);
        const std::size_t unBytes = page.PixelBytes();
        std::memcpy(pRow + pixels.nFirst * unBytes, page.Row(y) + x * unBytes, pixels.Length() * unBytes);
        return pixels;
    }
    const bool bFlatGray = !page.IsColor() && IsFlat(line);
    const int nReadRight = bFlatGray ? PATCH_WIDTH - 1 : OVERREAD_PIXELS, nReadBelow = bFlatGray ? PATCH_HEIGHT - 1 : 1;
    const Span inner = line.Within(pixels, {0, m_even.nWidth - nReadRight}, {0, m_even.nHeight - nReadBelow});
    if (inner.Length() < FLAT_PIXELS || !HAS_VECTORS("avx2"))
        return {pixels.nFirst, pixels.nFirst};
    if (page.IsColor())
        InterpolateEights<true>(m_even, line, inner, pRow, LayoutOf(m_output));
    else if (bFlatGray)
        InterpolateFlatGray(m_even, line, inner, pRow);
    else
        InterpolateEights<false>(m_even, line, inner, pRow, LayoutOf(m_output));
    return inner;
}

void Interpolation::Render(const SourceLine &line, Span pixels, std::uint8_t *pRow) const
{
    if (pixels.Length() == 0)
        return;
    const Span done = RenderQuickly(line, pixels, pRow);
    RenderPlainly(line, {pixels.nFirst, done.nFirst}, pRow);
    RenderPlainly(line, {done.nEnd, pixels.nEnd}, pRow);
    for (int i = 0; i < m_nFilled; ++i)
        RenderPlainly(line, Clip(done, line.llX, line.dx, m_filled[i]), pRow);
}
} // namespace crop
