// The pixels of a sample lie wherever the scale and the column map put them, so the vector forms gather them: four
// bytes from each place, of which weights pick and mix those that count.
#include "crop/samples/SampleRows.h"

#include "platform/Gathers.h"
#include "platform/Intrinsics.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <cmath>

namespace crop
{
namespace
{

// Cb and Cr of -128 each give a length of 181. The steps added to them can make it longer, and
// past 255 it would wrap in a byte.
constexpr int MOST_CHROMA = 182;
constexpr int LANES = 8;

// Sums the four bytes of each lane with a weight each, and drops ten bits.
class Weights
{
  public:
    // A channel's offset in its pixel is also its byte in the lane; a byte of the next pixel keeps
    // weight 0. In gray all three offsets are the same, so the last weight set stands alone, and
    // 1024 returns the level unchanged.
    [[WRITTEN_FOR("avx2")]] Weights(const PixelReader &pixels, short nRed, short nGreen, short nBlue)
    {
        short anOfByte[4] = {};
        anOfByte[pixels.nRed] = nRed;
        anOfByte[pixels.nGreen] = nGreen;
        anOfByte[pixels.nBlue] = nBlue;
        m_even = _mm256_unpacklo_epi16(_mm256_set1_epi16(anOfByte[0]), _mm256_set1_epi16(anOfByte[2]));
        m_odd = _mm256_unpacklo_epi16(_mm256_set1_epi16(anOfByte[1]), _mm256_set1_epi16(anOfByte[3]));
    }

    [[WRITTEN_FOR("avx2")]] __v8si operator()(__m256i bytes) const
    {
        // Bytes 0 and 2, then 1 and 3, are widened to words and multiplied in pairs. Both sums are
        // added before the shift, so a result is truncated once, as in SampleLuminance.
        const __m256i even = _mm256_and_si256(bytes, _mm256_set1_epi16(0xFF)), odd = _mm256_srli_epi16(bytes, 8);
        return (__v8si(_mm256_madd_epi16(even, m_even)) + __v8si(_mm256_madd_epi16(odd, m_odd))) >> 10;
    }

  private:
    __m256i m_even, m_odd;
};

[[WRITTEN_FOR("avx2")]] inline void StoreBytes(std::uint8_t *pOut, __v8si values)
{
    // The halves are packed apart because a 256-bit pack would mix up the order of the lanes.
    // Exactly eight bytes are written.
    const __m128i words =
        _mm_packs_epi32(_mm256_castsi256_si128(__m256i(values)), _mm256_extracti128_si256(__m256i(values), 1));
    _mm_storel_epi64(reinterpret_cast<__m128i *>(pOut), _mm_packus_epi16(words, words));
}

// The count must be a multiple of eight, or offsets are read and samples written beyond the end.
[[WRITTEN_FOR("avx2")]] void LuminanceAvx2(RowPair rows, SampleColumns columns, PixelReader pixels, std::uint8_t *pOut)
{
    const Weights luminance = pixels.IsColor() ? Weights(pixels, 306, 601, 116) : Weights(pixels, 1024, 1024, 1024);
    for (int x = 0; x < columns.nCount; x += LANES) {
        const int *pnFirst = columns.pnFirst + x, *pnSecond = columns.pnSecond + x;
        const __v8si sum = luminance(GatherFours(rows.pUpper, pnFirst)) +
                           luminance(GatherFours(rows.pUpper, pnSecond)) +
                           luminance(GatherFours(rows.pLower, pnFirst)) + luminance(GatherFours(rows.pLower, pnSecond));
        // Each luminance was truncated before the mean is, as for single samples: 10, 11, 11 and
        // 11 give 43 >> 2 = 10.
        StoreBytes(pOut + x, sum >> 2);
    }
}

[[WRITTEN_FOR("avx2")]] void ChromaAvx2(RowPair rows, SampleColumns columns, PixelReader pixels, int nCbStep,
                                        int nCrStep, std::uint8_t *pOut)
{
    const Weights cbOf(pixels, -172, -338, 510), crOf(pixels, 512, -429, -82);
    for (int x = 0; x < columns.nCount; x += LANES) {
        const __m256i upper = GatherFours(rows.pUpper, columns.pnFirst + x),
                      lower = GatherFours(rows.pLower, columns.pnFirst + x);
        const __v8si cb = ((cbOf(upper) + cbOf(lower)) >> 1) + nCbStep,
                     cr = ((crOf(upper) + crOf(lower)) >> 1) + nCrStep;
        // Truncated as in ChromaAmount, so that both forms agree: 3 and 4 give 5.
        const __m256i amount = _mm256_cvttps_epi32(_mm256_sqrt_ps(_mm256_cvtepi32_ps(__m256i(cb * cb + cr * cr))));
        StoreBytes(pOut + x, __v8si(_mm256_min_epi32(amount, _mm256_set1_epi32(MOST_CHROMA))));
    }
}

} // namespace

std::uint8_t ChromaAmount(int nCb, int nCr)
{
    return std::uint8_t(std::min(int(std::sqrt(float(nCb * nCb + nCr * nCr))), MOST_CHROMA));
}

RowSampler::RowSampler(SampleColumns columns, int nSourceWidth, Format format) : m_columns(columns), m_pixels(format)
{
    if (!HAS_VECTORS("avx2"))
        return;
    // Four bytes are gathered even for a pixel of three. A row of 10 such pixels has 30 bytes, so
    // 26 is the last offset allowed; the last pixel, at 27, would be read one byte too far.
    const int nLastOffset = nSourceWidth * m_pixels.nBytes - 4; // a row may end with its last pixel
    int x = 0;
    // A column map may point to the right end from anywhere, so samples are checked one by one up
    // to the first that fails.
    while (x < columns.nCount && std::max(columns.pnFirst[x], columns.pnSecond[x]) <= nLastOffset)
        ++x;
    // 21 fitting samples leave 16 to the vectors; the rest are made singly.
    m_nInVectors = x - x % LANES;
}

void RowSampler::Luminance(RowPair rows, std::uint8_t *pOut) const
{
    if (m_nInVectors)
        LuminanceAvx2(rows, {m_columns.pnFirst, m_columns.pnSecond, m_nInVectors}, m_pixels, pOut);
    const SampleColumns columns = m_columns;
    const PixelReader pixels = m_pixels;
    const auto pair = [=](int nOffset) {
        return pixels.Luminance(rows.pUpper + nOffset, 0) + pixels.Luminance(rows.pLower + nOffset, 0);
    };
    // Without AVX2 m_nInVectors is 0, and this loop makes the whole row.
    for (int x = m_nInVectors; x < columns.nCount; ++x)
        pOut[x] = std::uint8_t((pair(columns.pnFirst[x]) + pair(columns.pnSecond[x])) >> 2);
}

void RowSampler::Chroma(RowPair rows, int nCbStep, int nCrStep, std::uint8_t *pOut) const
{
    if (m_nInVectors)
        ChromaAvx2(rows, {m_columns.pnFirst, m_columns.pnSecond, m_nInVectors}, m_pixels, nCbStep, nCrStep, pOut);
    const SampleColumns columns = m_columns;
    const PixelReader pixels = m_pixels;
    for (int x = m_nInVectors; x < columns.nCount; ++x) {
        const std::uint8_t *pUpper = rows.pUpper + columns.pnFirst[x], *pLower = rows.pLower + columns.pnFirst[x];
        pOut[x] = ChromaAmount(((pixels.Cb(pUpper, 0) + pixels.Cb(pLower, 0)) >> 1) + nCbStep,
                               ((pixels.Cr(pUpper, 0) + pixels.Cr(pLower, 0)) >> 1) + nCrStep);
    }
}
} // namespace crop
