// The edge clean-up and the search for dog ears on an A4 page at 300 dpi that has a dark border all round.
#include "support/Pages.h"
#include "support/Team.h"

#include <benchmark/benchmark.h>

namespace
{
// The arguments: the scan mode, OutImage.EdgeCleanup, the width of the bands, threads.
DrawnPage PageFor(const benchmark::State &state)
{
    const DrawnPage sheet = DrawnPage(2460, 3490, Format(state.range(0)), 225).Print(250, 300, 1960, 2900);
    DrawnPage page = ScanOf(sheet, {.dAngle = 0.2, .nMargin = 4});
    const auto unBand = std::uint16_t(state.range(2));
    page.ni.OutImage.EdgeCleanup = std::uint8_t(state.range(1));
    page.ni.OutImage.Edge = {unBand, unBand, unBand, unBand};
    page.ni.OutImage.DetectDogEar = 0x05;
    return page;
}

template <auto pfnExport> void BM_Edges(benchmark::State &state)
{
    const OnTeam team(int(state.range(3)));
    const StartedLibrary library;
    DrawnPage page = PageFor(state);
    for (auto _ : state) {
        Result result;
        if (Call(pfnExport, page.data(), &result.pDes, &page.ni).Failed())
            state.SkipWithError("failed");
    }
}

BENCHMARK(BM_Edges<EdgeCleanup>)
    ->ArgsProduct({{GRAYIMAGE, COLORIMAGE}, {EDGE_FIXMODE, EDGE_AUTOMODE}, {45}, {1, 0}})
    ->Args({COLORIMAGE, EDGE_AUTOMODE, 0, 1})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(BM_Edges<DetectDogEar>)->Args({COLORIMAGE, 0, 0, 1})->Unit(benchmark::kMillisecond)->UseRealTime();
} // namespace
