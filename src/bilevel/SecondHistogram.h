// Histograms of bytes, counted by a team of threads.
#pragma once

#include "base/Buffer.h"
#include "base/Threads.h"

#include <algorithm>
#include <atomic>
#include <cstdint>

// Several histograms made in one pass over the rows. Fast where most bytes lie close to one level, as on paper or in a
// map of edges.
class QuickHistograms
{
  public:
    QuickHistograms(int nRows, int nHistograms);
    explicit operator bool() const { return bool(m_tables); }

    // The bytes from pFirst to pEnd, most of them from byLow to byLow + 15.
    struct Run {
        const std::uint8_t *pFirst, *pEnd;
        std::uint8_t byLow;
    };
    static Run OfPaper(const std::uint8_t *pFirst, const std::uint8_t *pEnd); // which is brighter than print

    // Calls row(y, count) for every row, and adds the runs that this gives to count(i, run) to the 256 counts at
    // hists[i].
    template <int N, class Row> void Count(std::uint32_t *const (&hists)[N], Row row) const
    {
        std::atomic<int> yNext{0};
        ForRows(m_nWorkers, [&](int nWorker) { // each takes rows until there are none left
            Tables *pTables = nullptr;
            for (int yFrom; (yFrom = yNext.fetch_add(ROWS, std::memory_order_relaxed)) < m_nRows;) {
                if (!pTables)
                    pTables = Clear(nWorker);
                for (int y = yFrom; y < std::min(yFrom + ROWS, m_nRows); ++y)
                    row(y, [&](int i, const Run &run) { CountRun(pTables[i], run); });
            }
            for (int i = 0; pTables && i < N; ++i)
                AddTo(hists[i], pTables[i]);
        });
    }

    struct Tables {
        // Of two bytes at a time. Two tables, used in turn: a count takes a while to be ready for the next one, and
        // often the same comes again.
        std::uint32_t pairs[2][65536];
        std::uint64_t levels[256][8]; // in parts, for vectors
    };

  private:
    static constexpr int ROWS = 16;
    Tables *Clear(int nWorker) const;
    static void CountRun(Tables &tables, const Run &run);
    static void AddTo(std::uint32_t *pHist, const Tables &tables);

    int m_nRows, m_nHistograms, m_nWorkers;
    Buffer<Tables> m_tables; // of each worker
};
