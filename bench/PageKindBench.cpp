// The classifiers on an A4 page at 300 dpi.
#include "support/Pages.h"
#include "support/Team.h"

#include <benchmark/benchmark.h>

namespace
{
// Without colour the whole page is searched; on tinted paper its value has to be found first.
enum Content { BLACK_PRINT, RED_HEADING, TINTED_PAPER };

DrawnPage Draw(Content content)
{
    DrawnPage page(2480, 3508, Format::RGB, content == TINTED_PAPER ? Colour(235, 225, 210) : Colour(235));
    page.Print(250, 400, 1980, 2800);
    if (content == RED_HEADING)
        page.Fill(250, 250, 900, 80, {210, 40, 40});
    page.AddNoise(3);
    return page;
}

void BM_PageKind(benchmark::State &state, decltype(&DocumentType) pfnExport)
{
    static const DrawnPage PAGES[] = {Draw(BLACK_PRINT), Draw(RED_HEADING), Draw(TINTED_PAPER)};
    const StartedLibrary library;
    const OnTeam team(int(state.range(0)));
    const DrawnPage &page = PAGES[state.range(1)];
    for (auto _ : state) {
        NIDATA ni = page.ni;
        Result result;
        if (Call(pfnExport, page.data(), &result.pDes, &ni).Failed())
            state.SkipWithError("no verdict");
    }
}

template <Content... CONTENTS> void OnPages(benchmark::internal::Benchmark *pBenchmark) // team 0: the library's own
{
    pBenchmark->ArgNames({"team", "content"})->ArgsProduct({{1, 0}, {CONTENTS...}});
    pBenchmark->Unit(benchmark::kMillisecond)->UseRealTime();
}
} // namespace

BENCHMARK_CAPTURE(BM_PageKind, color, AutoColorDetection)->Apply(OnPages<BLACK_PRINT, RED_HEADING, TINTED_PAPER>);
BENCHMARK_CAPTURE(BM_PageKind, resolution, AutoResolution)->Apply(OnPages<BLACK_PRINT>);
BENCHMARK_CAPTURE(BM_PageKind, type, DocumentType)->Apply(OnPages<BLACK_PRINT>);
