// Histograms of bytes, counted by a team of threads.
#pragma once

#include "base/Buffer.h"
#include "base/Threads.h"

#include <algorithm>
#include <cstdint>

// Counts pairs of neighbouring bytes, which takes half the time that single bytes do. Each band of rows has a table of
// its own.
class PairHistogram
{
  public:
    explicit PairHistogram(int nRows);
    explicit operator bool() const { return bool(m_tables); }

    // Calls body(y, table) for all rows; the body hands the table on to Count.
    template <class Body> void ForRowsOf(Body body)
    {
        ForRows(m_nBands, [&](int i) {
            std::uint32_t *const pTable = m_tables.get() + std::int64_t(i) * TABLE;
            const int yEnd = int(std::int64_t(m_nRows) * (i + 1) / m_nBands);
            for (int y = int(std::int64_t(m_nRows) * i / m_nBands); y < yEnd; ++y)
                body(y, pTable);
        });
    }
    static void Count(std::uint32_t *pTable, const std::uint8_t *pFirst, const std::uint8_t *pEnd);

    void AddTo(std::uint32_t *pHist) const; // 256 levels

  private:
    static constexpr int PAIRS = 65536, TABLE = PAIRS + 256; // the last of an odd number of bytes is counted alone

    int m_nRows, m_nBands;
    Buffer<std::uint32_t> m_tables;
};
