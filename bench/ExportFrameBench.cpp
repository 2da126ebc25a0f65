// What the frame round an export costs beside its work, with logging off, in a started library and before that.
#include "api/ExportFrame.h"

#include <benchmark/benchmark.h>
#include <vector>

namespace
{
void CallExport(const std::uint8_t *pSrc, const NIDATA &ni)
{
    ExportFrame frame("Benchmark", nullptr);
    if (frame.Probe(pSrc, &ni) && frame.HasRecord(&ni)) {
        frame.LogRecord(ni);
        frame.DumpSource("Benchmark.tif", pSrc, ni);
        frame.Run("Benchmark", [&] { ReadEveryPage(pSrc, BytesUpToRegionEnd(ni)); });
    }
    benchmark::DoNotOptimize(frame.Out());
}

void BM_ExportFrame(benchmark::State &state)
{
    const std::vector<std::uint8_t> page(1);
    NIDATA ni = {};
    ni.InImage.ScanMode = GRAYIMAGE;
    ni.InImage.BitsPerPixel = 8;
    ni.InImage.Pixel = ni.InImage.Line = ni.InImage.BytesPerLine = 1;
    if (state.range(0))
        InitializeLib(nullptr);
    for (auto _ : state)
        CallExport(page.data(), ni);
    if (state.range(0))
        TerminateLib();
}

// An A4 page at 300 dpi in colour.
void BM_ReadEveryPage(benchmark::State &state)
{
    const std::vector<std::uint8_t> page(std::size_t(2480) * 3508 * 3, 1);
    for (auto _ : state)
        ReadEveryPage(page.data(), page.size());
}
} // namespace

BENCHMARK(BM_ExportFrame)->ArgName("started")->Arg(1)->Arg(0);
BENCHMARK(BM_ReadEveryPage);
