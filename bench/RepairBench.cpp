// The repairs of an A4 colour page at 300 dpi.
#include "repair/RepairPages.h"
#include "support/Team.h"

#include <benchmark/benchmark.h>

namespace
{
// 2480 by 3508 pixels are an A4 sheet at 300 dpi. Only the paper's colour varies between the
// benchmarks, so their pages differ in nothing else before damage is added.
DrawnPage Letter(Colour paper = {235, 232, 225})
{
    return DrawnPage(2480, 3508, Format::RGB, paper).Print(280, 300, 1920, 2900);
}

// Takes the page by value, so the noise goes into a copy of its own. The library is started before
// the team is set, and since locals go in reverse order, the team is undone while the library
// still runs.
template <class Export> void Measure(benchmark::State &state, Export pfnExport, DrawnPage page)
{
    const StartedLibrary library;
    const OnTeam team(int(state.range(0)));
    page.AddNoise(4);
    Result result;
    Call(pfnExport, page.data(), &result.pDes, &page.ni); // the first page pays for fresh memory
    for (auto _ : state)
        if (Call(pfnExport, page.data(), &result.pDes, &page.ni) != SUCCESS)
            state.SkipWithError("no result");
}

void BM_PunchHoleRemoval(benchmark::State &state)
{
    const int nHoles = int(state.range(1)), nBacking = int(state.range(2));
    DrawnPage page = Letter();
    // Spaces the holes evenly down the 3508 rows, each centred in its share. Two holes have their
    // centres at 877 and 2631, less 35 for half of their size of 70, so they start at 842 and
    // 2596. Thirty lie about 117 rows apart and still don't touch.
    for (int i = 0; i < nHoles; ++i)
        Punch(page, 100, (2 * i + 1) * 1754 / nHoles - 35, 70, nBacking);
    page.ni.InImage.BackgroundColor = std::uint8_t(nBacking);
    Measure(state, PunchHoleRemoval, page);
}

void BM_BookScanCorrection(benchmark::State &state)
{
    Measure(state, BookScanCorrection, WithBindingShadow(Letter(), state.range(1)));
}

void BM_ColorRegistration(benchmark::State &state)
{
    Measure(state, ColorRegistration, OutOfRegister(state.range(1) ? Letter({220, 200, 160}) : Letter()));
}

void InMilliseconds(benchmark::internal::Benchmark *pBenchmark)
{
    // Wall time, because the processor time of the calling thread would leave out what the rest of
    // the team does.
    pBenchmark->Unit(benchmark::kMillisecond)->UseRealTime();
}
} // namespace

// team 0: the library's own
BENCHMARK(BM_PunchHoleRemoval)
    ->ArgNames({"team", "holes", "backing"})
    ->ArgsProduct({{1, 0}, {2, 30}, {20, 120}})
    ->Apply(InMilliseconds);
BENCHMARK(BM_BookScanCorrection)->ArgNames({"team", "vertical"})->ArgsProduct({{1, 0}, {1, 0}})->Apply(InMilliseconds);
BENCHMARK(BM_ColorRegistration)->ArgNames({"team", "tinted"})->ArgsProduct({{1}, {0, 1}})->Apply(InMilliseconds);
