// Vectors whose lanes come from anywhere in a row. Single loads are faster than the processor's own gather
// instructions. Only for functions that HAS_VECTORS("avx2") has let in.
#pragma once

#include "platform/Intrinsics.h"
#include "platform/Vectors.h"

#include <cstdint>
#include <cstring>

// The eight bytes at each of four places.
[[WRITTEN_FOR("avx2")]] inline __m256i GatherEights(const std::uint8_t *p0, const std::uint8_t *p1,
                                                    const std::uint8_t *p2, const std::uint8_t *p3)
{
    const __m256i low = _mm256_blend_epi32(_mm256_broadcastq_epi64(_mm_loadu_si64(p0)),
                                           _mm256_broadcastq_epi64(_mm_loadu_si64(p1)), 0x0C);
    const __m256i high = _mm256_blend_epi32(_mm256_broadcastq_epi64(_mm_loadu_si64(p2)),
                                            _mm256_broadcastq_epi64(_mm_loadu_si64(p3)), 0xC0);
    return _mm256_blend_epi32(low, high, 0xF0);
}

// The four bytes at each of eight offsets.
[[WRITTEN_FOR("avx2")]] inline __m256i GatherFours(const std::uint8_t *pRow, const int *pnOffsets)
{
    __v8si lanes;
    for (int i = 0; i < 8; ++i) {
        int nBytes;
        std::memcpy(&nBytes, pRow + pnOffsets[i], sizeof nBytes);
        lanes[i] = nBytes;
    }
    return __m256i(lanes);
}
