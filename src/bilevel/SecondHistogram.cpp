#include "bilevel/SecondHistogram.h"

#include <cstring>

PairHistogram::PairHistogram(int nRows)
    : m_nRows(nRows), m_nBands(std::clamp(TeamSize(), 1, std::max(nRows, 1))),
      m_tables(MakeRows<std::uint32_t>(m_nBands, TABLE, ZERO_FILLED))
{
}

void PairHistogram::Count(std::uint32_t *pTable, const std::uint8_t *pFirst, const std::uint8_t *pEnd)
{
    for (; pEnd - pFirst >= 8; pFirst += 8) {
        std::uint64_t unBytes;
        std::memcpy(&unBytes, pFirst, sizeof unBytes);
        for (int i = 0; i < 64; i += 16)
            ++pTable[unBytes >> i & 0xFFFF];
    }
    for (; pFirst < pEnd; ++pFirst)
        ++pTable[PAIRS + *pFirst];
}

void PairHistogram::AddTo(std::uint32_t *pHist) const
{
    for (int i = 0; i < m_nBands; ++i) {
        const std::uint32_t *pTable = m_tables.get() + std::int64_t(i) * TABLE;
        for (int nFirst = 0; nFirst < 256; ++nFirst, pTable += 256) {
            std::uint32_t unCount = 0;
            for (int nSecond = 0; nSecond < 256; ++nSecond) {
                unCount += pTable[nSecond];
                pHist[nSecond] += pTable[nSecond];
            }
            pHist[nFirst] += unCount;
        }
        for (int nSingle = 0; nSingle < 256; ++nSingle)
            pHist[nSingle] += pTable[nSingle];
    }
}
