// The compiler vectorises neither pixels of three bytes nor a table of 256 levels well, so the loops for processors
// with wide byte shuffles are written by hand. Each returns how many pixels it has done; the plain loops do the rest.
#include "image/levels/GrayRows.h"

#include "platform/Intrinsics.h"
#include "platform/Vectors.h"

namespace
{
// Vectors have two halves that shuffles do not cross. The lower one takes four pixels, the upper one the four that lie
// 16 further on.
template <int PIXEL_BYTES> [[WRITTEN_FOR("avx2")]] inline __m256i WeighFour(const std::uint8_t *p)
{
    constexpr int B = PIXEL_BYTES;
    const __m256i pixels =
        _mm256_loadu2_m128i(reinterpret_cast<const __m128i *>(p + 16 * B), reinterpret_cast<const __m128i *>(p));
    const __m256i threeAndZero = _mm256_broadcastsi128_si256(_mm_setr_epi8(
        0, 1, 2, -1, B, B + 1, B + 2, -1, 2 * B, 2 * B + 1, 2 * B + 2, -1, 3 * B, 3 * B + 1, 3 * B + 2, -1));
    return _mm256_maddubs_epi16(_mm256_shuffle_epi8(pixels, threeAndZero), _mm256_set1_epi32(0x00010603));
}

template <int PIXEL_BYTES> [[WRITTEN_FOR("avx2")]] inline __m256i WeighEight(const std::uint8_t *p)
{
    const __m256i sums = _mm256_hadd_epi16(WeighFour<PIXEL_BYTES>(p), WeighFour<PIXEL_BYTES>(p + 4 * PIXEL_BYTES));
    return _mm256_mulhi_epu16(sums, _mm256_set1_epi16(6554)); // a tenth of it, exact up to 16388
}

template <int PIXEL_BYTES>
[[WRITTEN_FOR("avx2")]] int LuminanceBy32(std::uint8_t *pDst, const std::uint8_t *pSrc, int nPixels)
{
    int i = 0;
    for (; i + 34 <= nPixels; i += 32) { // the last of them are read with up to four bytes more
        const std::uint8_t *p = pSrc + i * PIXEL_BYTES;
        const __m256i levels =
            _mm256_packus_epi16(WeighEight<PIXEL_BYTES>(p), WeighEight<PIXEL_BYTES>(p + 8 * PIXEL_BYTES));
        _mm256_storeu_si256(reinterpret_cast<__m256i *>(pDst + i), levels);
    }
    return i;
}

[[WRITTEN_FOR("avx512vbmi")]] int MapBy64(std::uint8_t *pDst, const std::uint8_t *pSrc, int nCount,
                                          const std::uint8_t *pTable)
{
    const __m512i first = _mm512_loadu_si512(pTable), second = _mm512_loadu_si512(pTable + 64);
    const __m512i third = _mm512_loadu_si512(pTable + 128), fourth = _mm512_loadu_si512(pTable + 192);
    int i = 0;
    for (; i + 64 <= nCount; i += 64) {
        const __m512i levels = _mm512_loadu_si512(pSrc + i);
        const __m512i dark = _mm512_permutex2var_epi8(first, levels, second);
        const __m512i light = _mm512_permutex2var_epi8(third, levels, fourth);
        _mm512_storeu_si512(pDst + i, _mm512_mask_blend_epi8(_mm512_movepi8_mask(levels), dark, light));
    }
    return i;
}

// A shuffle is a table of 16 entries that gives 0 for a negative index. Each half of the table is cut into eight such
// tables, stored as the XOR with the one before. The level is lowered by 16 for each in turn, so the XOR of all results
// is the level's own entry.
[[WRITTEN_FOR("avx2")]] int MapBy32(std::uint8_t *pDst, const std::uint8_t *pSrc, int nCount,
                                    const std::uint8_t *pTable)
{
    __m256i changes[2][8];
    for (int i = 0; i < 16; ++i) {
        const __m128i *pSixteen = reinterpret_cast<const __m128i *>(pTable) + i;
        const __m128i before = i % 8 == 0 ? _mm_setzero_si128() : _mm_loadu_si128(pSixteen - 1);
        changes[i / 8][i % 8] = _mm256_broadcastsi128_si256(_mm_xor_si128(_mm_loadu_si128(pSixteen), before));
    }
    const __m256i sixteen = _mm256_set1_epi8(16), half = _mm256_set1_epi8(-128);
    int i = 0;
    for (; i + 32 <= nCount; i += 32) {
        __m256i dark = _mm256_loadu_si256(reinterpret_cast<const __m256i *>(pSrc + i));
        __m256i light = _mm256_xor_si256(dark, half), mapped = _mm256_setzero_si256();
        for (int k = 0; k < 8; ++k) {
            mapped = _mm256_xor_si256(mapped, _mm256_shuffle_epi8(changes[0][k], dark));
            mapped = _mm256_xor_si256(mapped, _mm256_shuffle_epi8(changes[1][k], light));
            dark = _mm256_subs_epi8(dark, sixteen);
            light = _mm256_subs_epi8(light, sixteen);
        }
        _mm256_storeu_si256(reinterpret_cast<__m256i *>(pDst + i), mapped);
    }
    return i;
}
} // namespace

template <int PIXEL_BYTES> void LuminanceRow(std::uint8_t *pDst, const std::uint8_t *pSrc, int nPixels)
{
    int i = HAS_VECTORS("avx2") ? LuminanceBy32<PIXEL_BYTES>(pDst, pSrc, nPixels) : 0;
    for (; i < nPixels; ++i) {
        const std::uint8_t *p = pSrc + i * PIXEL_BYTES;
        pDst[i] = std::uint8_t((3 * p[0] + 6 * p[1] + p[2]) / 10);
    }
}

template void LuminanceRow<3>(std::uint8_t *, const std::uint8_t *, int);
template void LuminanceRow<4>(std::uint8_t *, const std::uint8_t *, int);

void MapLevels(std::uint8_t *pDst, const std::uint8_t *pSrc, int nCount, const std::uint8_t *pTable)
{
    int i = HAS_VECTORS("avx512vbmi") ? MapBy64(pDst, pSrc, nCount, pTable)
            : HAS_VECTORS("avx2")     ? MapBy32(pDst, pSrc, nCount, pTable)
                                      : 0;
    for (; i < nCount; ++i)
        pDst[i] = pTable[pSrc[i]];
}
