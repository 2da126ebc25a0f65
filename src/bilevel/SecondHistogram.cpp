#include "bilevel/SecondHistogram.h"

#include <atomic>
#include <cstring>

namespace
{
constexpr int WORDS = 65536; // two bytes, or the lower halves of four

// Two tables for fours, in turn: a count takes a while to be ready for the next one, and often the same comes again.
// One for pairs, and one for the last bytes of a run.
constexpr int PAIRS = 2 * WORDS, SINGLES = 3 * WORDS, TABLES = SINGLES + 256;

// Counts the lower and the higher bytes of a table's words alike.
[[gnu::target_clones("arch=x86-64-v4", "avx2", "default")]] void CountBytes(std::uint32_t *__restrict pCounts,
                                                                            const std::uint32_t *__restrict pTable)
{
    for (int nHigh = 0; nHigh < 256; ++nHigh, pTable += 256) {
        std::uint32_t unSum = 0;
        for (int nLow = 0; nLow < 256; ++nLow) {
            unSum += pTable[nLow];
            pCounts[nLow] += pTable[nLow];
        }
        pCounts[nHigh] += unSum;
    }
}
} // namespace

QuickHistogram::QuickHistogram(int nRows)
    : m_nRows(nRows), m_nBands(std::clamp(TeamSize(), 1, std::max(nRows, 1))),
      m_tables(MakeRows<std::uint32_t>(m_nBands, TABLES))
{
}

std::uint32_t *QuickHistogram::Clear(int nBand) const
{
    std::uint32_t *const pTables = m_tables.get() + std::int64_t(nBand) * TABLES;
    std::memset(pTables, 0, sizeof *pTables * TABLES);
    return pTables;
}

void QuickHistogram::CountRun(std::uint32_t *pTables, Run run)
{
    for (; run.pEnd - run.pFirst >= 8; run.pFirst += 8) {
        std::uint64_t un;
        std::memcpy(&un, run.pFirst, sizeof un);
        if ((un & 0xF0F0F0F0F0F0F0F0) == 0) {
            un = (un | un >> 4) & 0x00FF00FF00FF00FF;
            un |= un >> 8;
            ++pTables[un & 0xFFFF];
            ++pTables[WORDS + (un >> 32 & 0xFFFF)];
        } else {
            for (int i = 0; i < 64; i += 16)
                ++pTables[PAIRS + (un >> i & 0xFFFF)];
        }
    }
    for (; run.pFirst < run.pEnd; ++run.pFirst)
        ++pTables[SINGLES + *run.pFirst];
}

void QuickHistogram::AddTo(std::uint32_t *pHist, const std::uint32_t *pTables)
{
    std::uint32_t halves[256]{}, counts[256];
    std::memcpy(counts, pTables + SINGLES, sizeof counts);
    CountBytes(counts, pTables + PAIRS);
    CountBytes(halves, pTables);
    CountBytes(halves, pTables + WORDS);
    for (int i = 0; i < 256; ++i) {
        counts[i % 16] += halves[i];
        counts[i / 16] += halves[i];
    }
    for (int i = 0; i < 256; ++i)
        if (counts[i] != 0)
            std::atomic_ref(pHist[i]).fetch_add(counts[i], std::memory_order_relaxed);
}
