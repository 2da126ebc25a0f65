// Ten thousand mixed pages through a driver's usual chain. Each counter "..._100" should be what "..._end" is: the
// library's live blocks, the megabytes taken from the heap (blocks that are kept for the next page among them) and
// those that are resident, after the hundredth page and after the last; and the processor time of a page, over the
// hundred that follow the hundredth and over the last hundred.
#include "support/Batch.h"
#include "support/ScarceHeap.h"

#include <benchmark/benchmark.h>
#include <ctime>
#include <fstream>
#include <malloc.h>
#include <unistd.h>

namespace
{
constexpr int HUNDRED = 100;

// Milliseconds a page.
double SendHundred(Batch &batch)
{
    const std::clock_t start = std::clock();
    for (int n = 0; n < HUNDRED; n += Batch::ROUND)
        batch.SendRound();
    return 1000.0 * double(std::clock() - start) / CLOCKS_PER_SEC / HUNDRED;
}

void ReportMemory(benchmark::State &state, const std::string &when)
{
    constexpr double MEGABYTE = 1 << 20;
    const struct mallinfo2 heap = mallinfo2();
    long lPages = 0, lResident = 0;
    std::ifstream("/proc/self/statm") >> lPages >> lResident;
    state.counters["blocks_" + when] = ScarceHeap::LiveBlocks();
    state.counters["heapMB_" + when] = double(heap.uordblks + heap.hblkhd) / MEGABYTE;
    state.counters["residentMB_" + when] = double(lResident * getpagesize()) / MEGABYTE;
}

void BM_LongBatch(benchmark::State &state)
{
    const StartedLibrary library;
    Batch batch;
    for (auto _ : state) {
        SendHundred(batch);
        ReportMemory(state, "100");
        state.counters["ms_100"] = SendHundred(batch);
        for (int nSent = 2 * HUNDRED; nSent < state.range(0); nSent += HUNDRED)
            state.counters["ms_end"] = SendHundred(batch);
        ReportMemory(state, "end");
    }
    if (batch.tally.nFailed > 0)
        state.SkipWithError("calls have failed");
}
} // namespace

BENCHMARK(BM_LongBatch)->ArgName("pages")->Arg(10000)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();
