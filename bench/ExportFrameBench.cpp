// What the frame round an export costs beside its work, with logging off.
#include "api/ExportFrame.h"
#include "support/Pages.h"

#include <benchmark/benchmark.h>
#include <vector>

namespace
{
void BM_ExportFrame(benchmark::State &state)
{
    DrawnPage page(1, 1);
    for (auto _ : state)
        ExportFrame::Run({LOG_HERE, page.data(), &page.ni, nullptr, {.szSourceDump = "Benchmark.tif"}},
                         [](ExportFrame &frame) {
                             benchmark::DoNotOptimize(frame.Source());
                             return SUCCESS;
                         });
}

// An A4 page at 300 dpi in colour.
void BM_ReadEveryPage(benchmark::State &state)
{
    const std::vector<std::uint8_t> page(std::size_t(2480) * 3508 * 3, 1);
    for (auto _ : state)
        ReadEveryPage(page.data(), page.size());
}
} // namespace

BENCHMARK(BM_ExportFrame);
BENCHMARK(BM_ReadEveryPage);
