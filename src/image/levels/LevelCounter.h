// Histograms of bytes, counted by the team.
#pragma once

#include "base/Threads.h"

#include <atomic>
#include <cstdint>
#include <cstring>

class LevelCounter
{
  public:
    void Count(const std::uint8_t *pFirst, const std::uint8_t *pEnd)
    {
        for (std::uint64_t unEight; pEnd - pFirst >= 8; pFirst += 8) {
            std::memcpy(&unEight, pFirst, 8);
            for (int i = 0; i < 8; ++i, unEight >>= 8)
                ++m_aaunCounts[i][unEight & 255];
        }
        for (; pFirst < pEnd; ++pFirst)
            ++m_aaunCounts[0][*pFirst];
    }

    void AddTo(std::uint32_t *pHist) const // which other threads add to as well
    {
        for (int nLevel = 0; nLevel < 256; ++nLevel) {
            std::uint32_t unSum = 0;
            for (const auto &aunCounts : m_aaunCounts)
                unSum += aunCounts[nLevel];
            if (unSum != 0)
                std::atomic_ref(pHist[nLevel]).fetch_add(unSum, std::memory_order_relaxed);
        }
    }

  private:
    // Eight tables are used in turn, because neighbouring pixels often have the same level and would wait for each
    // other's increment. The spare entries keep one level of two tables from lying 4 KB apart, which the processor
    // takes for the same address.
    std::uint32_t m_aaunCounts[8][256 + 8] = {};
};

// Calls row(y, counters) for every row, and adds what that gives to counters[i] to the 256 counts at hists[i].
template <int N, class Row> void CountRows(int nRows, std::uint32_t *const (&hists)[N], Row row)
{
    ForBands(nRows, [&](int yFrom, int yTo) {
        LevelCounter counters[N];
        for (int y = yFrom; y < yTo; ++y)
            row(y, counters);
        for (int i = 0; i < N; ++i)
            counters[i].AddTo(hists[i]);
    });
}
