// Histograms of bytes, counted by a team of threads.
#pragma once

#include "base/Buffer.h"
#include "base/Threads.h"

#include <algorithm>
#include <cstdint>

// Counts two bytes in one go, and four where all are below 16, as most are in a map of edges. That takes about half the
// time of counting single bytes.
class QuickHistogram
{
  public:
    explicit QuickHistogram(int nRows);
    explicit operator bool() const { return bool(m_tables); }

    // Adds the bytes that each call of run(y) gives, from pFirst to pEnd, to the 256 counts at pHist.
    struct Run {
        const std::uint8_t *pFirst, *pEnd;
    };
    template <class GetRun> void Count(std::uint32_t *pHist, GetRun run) const
    {
        ForRows(m_nBands, [&](int i) {
            std::uint32_t *const pTables = Clear(i);
            const int yEnd = int(std::int64_t(m_nRows) * (i + 1) / m_nBands);
            for (int y = int(std::int64_t(m_nRows) * i / m_nBands); y < yEnd; ++y)
                CountRun(pTables, run(y));
            AddTo(pHist, pTables);
        });
    }

  private:
    std::uint32_t *Clear(int nBand) const;
    static void CountRun(std::uint32_t *pTables, Run run);
    static void AddTo(std::uint32_t *pHist, const std::uint32_t *pTables);

    int m_nRows, m_nBands;
    Buffer<std::uint32_t> m_tables; // of each band
};
