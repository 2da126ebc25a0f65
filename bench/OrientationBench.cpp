// Orientation of an A4 gray page at 300 dpi: one of text, and one on which nothing decides.
#include "analysis/orientation/Lettering.h"
#include "support/Team.h"

#include <benchmark/benchmark.h>

namespace
{
constexpr int WIDTH = 2480, HEIGHT = 3508;

DrawnPage Text()
{
    DrawnPage page(WIDTH, HEIGHT, Format::GRAY, 235);
    for (int x = 200; x < WIDTH - 450; x += 310)
        Letter(page, x, 250, 42);
    return page.AddNoise(5);
}

// As many characters as a page of text has, and none that tells its top from its bottom.
DrawnPage Undecided()
{
    DrawnPage page(WIDTH, HEIGHT, Format::GRAY, 235);
    for (int y = 250; y < HEIGHT - 250; y += 50)
        for (int x = 200; x < WIDTH - 200; x += 28) {
            page.Fill(x, y, 20, 28, 30);
            if (x % 3 == 0)
                page.Fill(x + 4, y + 4, 12, 20, 235);
            else
                page.Fill(x + 4, y, 12, 12, 235).Fill(x + 4, y + 16, 12, 12, 235);
        }
    return page.AddNoise(5);
}

void BM_Orientation(benchmark::State &state, DrawnPage (*pfnDraw)())
{
    const StartedLibrary library;
    const OnTeam team(int(state.range(0)));
    DrawnPage page = pfnDraw();
    Result result;
    for (auto _ : state)
        state.counters["status"] = Call(AutoOrientation, page.data(), &result.pDes, &page.ni).lStatus;
}

void AloneAndOnTeam(benchmark::internal::Benchmark *pBenchmark)
{
    pBenchmark->ArgName("threads")->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond)->UseRealTime();
}
} // namespace

BENCHMARK_CAPTURE(BM_Orientation, text, Text)->Apply(AloneAndOnTeam);
BENCHMARK_CAPTURE(BM_Orientation, undecided, Undecided)->Apply(AloneAndOnTeam);
