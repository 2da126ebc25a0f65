/*
 * Counts how often each byte value occurs, with a set of tables for each worker so that counting
 * needs no locks. CountRun gives the whole vectors of a run to the widest counter the processor
 * has and the rest to CountBytes. Bytes within 16 levels from byLow are added up in vectors and
 * land in levels, while others mostly go through the pair tables. AddTo finally merges both into
 * the shared histogram. A worker's tables must go through Clear before the first run.
 */
#include "bilevel/SecondHistogram.h"

#include <bit>
#include <cstring>
#include <immintrin.h>
#include <numeric>
#include <utility>

namespace
{
using Tables = QuickHistograms::Tables;
using Run = QuickHistograms::Run;

constexpr int VECTOR = 32, WIDE = 64; // bytes

// Takes 32 bytes as 16 pairs. On a little-endian processor the bytes 200, 201 raise entry 201 *
// 256 + 200 = 51656; SplitPairs later credits both levels.
void CountPairs(Tables &tables, const std::uint8_t *pVector)
{
    for (int i = 0; i < VECTOR; i += 8) {
        std::uint64_t un;
        std::memcpy(&un, pVector + i, sizeof un);
        ++tables.pairs[0][un & 0xFFFF];
        ++tables.pairs[1][un >> 16 & 0xFFFF];
        ++tables.pairs[0][un >> 32 & 0xFFFF];
        ++tables.pairs[1][un >> 48];
    }
}

void CountBytes(Tables &tables, const std::uint8_t *pFirst, const std::uint8_t *pEnd)
{
    for (; pEnd - pFirst >= VECTOR; pFirst += VECTOR)
        CountPairs(tables, pFirst);
    // Neighbouring bytes go to different parts of their level, so equal ones in a row do not wait
    // for the same counter. AddTo adds up the eight parts.
    for (; pFirst < pEnd; ++pFirst)
        ++tables.levels[*pFirst][(pEnd - pFirst) % 8];
}

// What a byte adds to eight sums, by its distance from the lowest of the common levels: 1 to one of them, in the lower
// half of the sum for an even distance and in the upper half for an odd one.
struct Shares {
    alignas(WIDE) std::uint8_t ofSum[8][WIDE]{};

    constexpr Shares()
    {
        // Distance 5 adds 16 to sum 2, its upper half. The pattern repeats every 16 bytes because
        // the shuffles look up within lanes of 16.
        for (int n = 0; n < WIDE; ++n)
            ofSum[n % 16 / 2][n] = n % 2 ? 16 : 1;
    }
};
constexpr Shares SHARES;

// The sum of absolute differences from zero adds up each group of 8 bytes to 64 bits. Here that
// fills the first four parts, with wider vectors all eight.
[[gnu::target("avx2")]] inline void AddBytes(std::uint64_t (&parts)[8], __m256i bytes)
{
    __m256i *const pParts = reinterpret_cast<__m256i *>(parts);
    const __m256i added = _mm256_sad_epu8(bytes, _mm256_setzero_si256());
    _mm256_storeu_si256(pParts, _mm256_add_epi64(_mm256_loadu_si256(pParts), added));
}

[[gnu::target("avx512bw")]] inline void AddBytes(std::uint64_t (&parts)[8], __m512i bytes)
{
    const __m512i added = _mm512_sad_epu8(bytes, _mm512_setzero_si512());
    _mm512_storeu_si512(parts, _mm512_add_epi64(_mm512_loadu_si512(parts), added));
}

// Vectors of common levels alone are added up without a look at the single byte. The loops over the sums are unrolled
// to keep these in registers.
[[gnu::target("avx2")]] void CountVectors(Tables &tables, const std::uint8_t *pVector, int nVectors, std::uint8_t byLow)
{
    const __m256i lowest = _mm256_set1_epi8(char(byLow));
    const __m256i lowerHalf = _mm256_set1_epi8(0x0F), upperHalf = _mm256_set1_epi8(char(0xF0));
    while (nVectors > 0) {
        __m256i sums[8];
#pragma GCC unroll 8
        for (__m256i &sum : sums)
            sum = _mm256_setzero_si256();
        for (int nAdded = 0; nAdded < 15 && nVectors > 0; --nVectors, pVector += VECTOR) { // 15: half a byte holds it
            const __m256i bytes = _mm256_loadu_si256(reinterpret_cast<const __m256i *>(pVector));
            // Wraps around below byLow: with 200 as the lowest, 199 becomes 255, so one test of
            // the upper half finds bytes on either side of the range.
            const __m256i levels = _mm256_sub_epi8(bytes, lowest);
            if (!_mm256_testz_si256(levels, upperHalf)) {
                CountPairs(tables, pVector);
                // The loop still moves on to the next vector, but nAdded stays, since nothing went
                // into the sums.
                continue;
            }
#pragma GCC unroll 8
            for (int n = 0; n < 8; ++n) {
                const __m256i shares = _mm256_load_si256(reinterpret_cast<const __m256i *>(SHARES.ofSum[n]));
                sums[n] = _mm256_add_epi8(sums[n], _mm256_shuffle_epi8(shares, levels));
            }
            ++nAdded;
        }
#pragma GCC unroll 8
        for (int n = 0; n < 8; ++n) {
            // The shift works on 16 bits and drags in bits of the neighbouring byte, which the
            // mask below removes.
            const __m256i upper = _mm256_srli_epi16(sums[n], 4);
            AddBytes(tables.levels[byLow + 2 * n], _mm256_and_si256(sums[n], lowerHalf));
            AddBytes(tables.levels[byLow + 2 * n + 1], _mm256_and_si256(upper, lowerHalf));
        }
    }
}

// Without AVX2 everything is counted in pairs. AddTo merges both kinds of tables, so the counts
// come out the same.
[[gnu::target("default")]] void CountVectors(Tables &tables, const std::uint8_t *pVector, int nVectors, std::uint8_t)
{
    for (; nVectors > 0; --nVectors, pVector += VECTOR)
        CountPairs(tables, pVector);
}

// The same with vectors twice as wide, for processors that can also close the gaps between the bytes of other levels:
// where print and paper mix, far fewer pairs are left to count then.
[[gnu::target("avx512bw,avx512vbmi2")]] void CountWideVectors(Tables &tables, const std::uint8_t *pVector, int nVectors,
                                                              std::uint8_t byLow)
{
    const __m512i lowest = _mm512_set1_epi8(char(byLow));
    const __m512i lowerHalf = _mm512_set1_epi8(0x0F), upperHalf = _mm512_set1_epi8(char(0xF0));
    std::uint8_t others[64 * WIDE];
    int nOthers = 0;
    while (nVectors > 0) {
        __m512i sums[8];
#pragma GCC unroll 8
        for (__m512i &sum : sums)
            sum = _mm512_setzero_si512();
        // Mixed vectors count towards the 15 too, because their common bytes are added to the
        // sums.
        const int nAdded = std::min(nVectors, 15);
        for (int i = 0; i < nAdded; ++i, pVector += WIDE) {
            const __m512i bytes = _mm512_loadu_si512(pVector), levels = _mm512_sub_epi8(bytes, lowest);
            const __mmask64 other = _mm512_test_epi8_mask(levels, upperHalf);
            if (other != 0) {
                // Writes all 64 bytes, though only the first popcount(other) matter; the next
                // store overwrites the rest.
                _mm512_storeu_si512(others + nOthers, _mm512_maskz_compress_epi8(other, bytes));
                nOthers += std::popcount(other);
            }
#pragma GCC unroll 8
            for (int n = 0; n < 8; ++n) {
                const __m512i shares = _mm512_load_si512(SHARES.ofSum[n]);
                // The shuffle looks at the low four bits of a distance, so without the mask 21
                // would be counted as 5.
                sums[n] = _mm512_add_epi8(sums[n], _mm512_maskz_shuffle_epi8(~other, shares, levels));
            }
        }
        nVectors -= nAdded;
#pragma GCC unroll 8
        for (int n = 0; n < 8; ++n) {
            const __m512i upper = _mm512_srli_epi16(sums[n], 4);
            AddBytes(tables.levels[byLow + 2 * n], _mm512_and_si512(sums[n], lowerHalf));
            AddBytes(tables.levels[byLow + 2 * n + 1], _mm512_and_si512(upper, lowerHalf));
        }
        // At most 3072 bytes may stay. A round adds up to 15 * 64 = 960, which ends at 4032,
        // within the 4096 of the buffer.
        if (nOthers > int(sizeof others) - 16 * WIDE)
            CountBytes(tables, others, others + std::exchange(nOthers, 0));
    }
    CountBytes(tables, others, others + nOthers);
}

// Counts the first and the second bytes of pairs alike.
[[gnu::target_clones("arch=x86-64-v4", "avx2", "default")]] void SplitPairs(std::uint32_t *__restrict pCounts,
                                                                            const std::uint32_t *__restrict pPairs)
{
    // The row of the table is the second byte of the pair and the column the first. Both are added
    // to what pCounts holds already.
    for (int nHigh = 0; nHigh < 256; ++nHigh, pPairs += 256) {
        std::uint32_t unSum = 0;
        for (int nLow = 0; nLow < 256; ++nLow) {
            unSum += pPairs[nLow];
            pCounts[nLow] += pPairs[nLow];
        }
        pCounts[nHigh] += unSum;
    }
}
} // namespace

constexpr int MAX_WORKERS = 8; // more would spend their time on their tables

// Rows are handed out 16 at a time, so 40 rows make three batches and allow no more than 3
// workers. Test the object before Count, as it is false without tables.
QuickHistograms::QuickHistograms(int nRows, int nHistograms)
    : m_nRows(nRows), m_nHistograms(nHistograms),
      m_nWorkers(std::clamp(TeamSize(), 1, std::min(nRows / ROWS + 1, MAX_WORKERS))),
      m_tables(MakeRows<Tables>(m_nWorkers, nHistograms))
{
}

// Takes the brightest of three samples, so one on paper is enough. A level of 230 gives the range
// 220 to 235; 255 is held to 240, as byLow + 15 must not pass 255. A poor guess costs time but no
// accuracy.
Run QuickHistograms::OfPaper(const std::uint8_t *pFirst, const std::uint8_t *pEnd)
{
    const std::int64_t llPart = (pEnd - pFirst) / 4;
    const int nPaper = pFirst < pEnd ? std::max({pFirst[llPart], pFirst[2 * llPart], pFirst[3 * llPart]}) : 0;
    return {pFirst, pEnd, std::uint8_t(std::clamp(nPaper - 10, 0, 240))};
}

// Count calls this when a worker gets its first rows, so one that gets none does not touch its
// tables, more than half a megabyte for each histogram.
QuickHistograms::Tables *QuickHistograms::Clear(int nWorker) const
{
    Tables *const pTables = m_tables.get() + std::int64_t(nWorker) * m_nHistograms;
    std::memset(pTables, 0, sizeof *pTables * std::size_t(m_nHistograms));
    return pTables;
}

void QuickHistograms::CountRun(Tables &tables, const Run &run)
{
    const int nBytes = int(run.pEnd - run.pFirst), nVector = __builtin_cpu_supports("avx512vbmi2") ? WIDE : VECTOR;
    if (nVector == WIDE)
        CountWideVectors(tables, run.pFirst, nBytes / WIDE, run.byLow);
    else
        CountVectors(tables, run.pFirst, nBytes / VECTOR, run.byLow);
    // A run of 100 bytes leaves 36 after one wide vector, or 4 after three narrow ones.
    CountBytes(tables, run.pEnd - nBytes % nVector, run.pEnd);
}

void QuickHistograms::AddTo(std::uint32_t *pHist, const Tables &tables)
{
    std::uint32_t counts[256];
    for (int i = 0; i < 256; ++i)
        counts[i] = std::uint32_t(std::accumulate(tables.levels[i], tables.levels[i] + 8, std::uint64_t(0)));
    for (const auto &pairs : tables.pairs)
        SplitPairs(counts, pairs);
    // Workers may add to the same histogram at once, hence the atomic addition; relaxed order will
    // do for plain sums. Earlier contents of pHist are kept, so the caller has to start from
    // zeros.
    for (int i = 0; i < 256; ++i)
        if (counts[i] != 0)
            std::atomic_ref(pHist[i]).fetch_add(counts[i], std::memory_order_relaxed);
}
