// Form lines on an A4 page: print, a table, pages whose objects have large boxes and little ink, and one with as many
// runs as a page can have.
#include "support/RuledForms.h"

#include <benchmark/benchmark.h>

namespace
{
constexpr double WIDTH = 210, HEIGHT = 297;

DrawnPage Text(int nDpi)
{
    DrawnPage page = RuledForm(WIDTH, HEIGHT, nDpi).Page();
    return page.Print(nDpi / 2, nDpi / 2, page.Width() - nDpi, page.Height() - nDpi, 0);
}

DrawnPage Table(int nDpi)
{
    return FilledTable(WIDTH, HEIGHT, nDpi, 1.3).Page();
}

DrawnPage Hatching(int nDpi)
{
    return Hatched(WIDTH, HEIGHT, nDpi).Page();
}

// One object, which falls into large pieces.
DrawnPage HatchedTable(int nDpi)
{
    return Hatched(WIDTH, HEIGHT, nDpi).Table(2, 2, 2, 103, 2, 146).Page();
}

DrawnPage ManyRings(int nDpi)
{
    return Rings(WIDTH, HEIGHT, nDpi).Page();
}

DrawnPage Checkerboard(int nDpi)
{
    DrawnPage page = RuledForm(WIDTH, HEIGHT, nDpi).Page();
    for (int y = 0; y < page.Height(); ++y)
        for (int x = y % 2; x < page.Width(); x += 2)
            page.Set(x, y, 0);
    return page;
}

void BM_FormLinesRemoval(benchmark::State &state, DrawnPage (*pfnDraw)(int))
{
    const StartedLibrary library;
    DrawnPage page = pfnDraw(int(state.range(0)));
    Result result;
    Call(FormLinesRemoval, page.data(), &result.pDes, &page.ni); // the first page pays for fresh memory
    for (auto _ : state)
        if (Call(FormLinesRemoval, page.data(), &result.pDes, &page.ni) != SUCCESS)
            state.SkipWithError("no result");
}

void AtBothResolutions(benchmark::internal::Benchmark *pBenchmark)
{
    pBenchmark->ArgName("dpi")->Arg(300)->Arg(600)->Unit(benchmark::kMillisecond);
}
} // namespace

BENCHMARK_CAPTURE(BM_FormLinesRemoval, text, Text)->Apply(AtBothResolutions);
BENCHMARK_CAPTURE(BM_FormLinesRemoval, table, Table)->Apply(AtBothResolutions);
BENCHMARK_CAPTURE(BM_FormLinesRemoval, hatched, Hatching)->Apply(AtBothResolutions);
BENCHMARK_CAPTURE(BM_FormLinesRemoval, hatched_table, HatchedTable)->Apply(AtBothResolutions);
BENCHMARK_CAPTURE(BM_FormLinesRemoval, rings, ManyRings)->Apply(AtBothResolutions);
BENCHMARK_CAPTURE(BM_FormLinesRemoval, checkerboard, Checkerboard)
    ->ArgName("dpi")
    ->Arg(300)
    ->Unit(benchmark::kMillisecond);
