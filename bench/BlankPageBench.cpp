// Blank-page detection of an A4 page at 300 dpi by each of its three ways.
#include "base/DeviceGroup.h"
#include "support/Pages.h"
#include "support/Team.h"

#include <benchmark/benchmark.h>

namespace
{
// The values are both the benchmark's second argument and the index into PAGES, so the order here
// and the order of the drawings there must agree. A new kind also needs an entry in AllPages.
enum Content { NOTHING, ONE_LINE, TEXT, NOTHING_IN_COLOR, ON_BACKING };

DrawnPage Draw(Content content)
{
    DrawnPage page(2480, 3508, content == NOTHING_IN_COLOR ? Format::RGB : Format::GRAY, 215);
    // One line and full text differ only in the height of the printed area: 60 rows against 2900.
    if (content == ONE_LINE || content == TEXT)
        page.Print(250, 300, 1980, content == TEXT ? 2900 : 60);
    page.AddNoise(3, 1).AddNoise(3, 2);
    return content == ON_BACKING ? ScanOf(page, {.dAngle = 1}) : page;
}

void BM_BlankPage(benchmark::State &state, bool bEarlierMethod, std::uint32_t unRefSize)
{
    // Drawn in the order of Content, once, by whichever variant runs first; the others share the
    // pages, so all methods judge the same pixels.
    static const DrawnPage PAGES[] = {Draw(NOTHING), Draw(ONE_LINE), Draw(TEXT), Draw(NOTHING_IN_COLOR),
                                      Draw(ON_BACKING)};
    const StartedLibrary library;
    const OnTeam team(int(state.range(0)));
    const DrawnPage &page = PAGES[state.range(1)];
    NIDATA ni = page.ni;
    ni.OutImage.BlankThreshold = 50;
    ni.OutImage.RefBlankSize = unRefSize;
    // This flag is global and outlives the benchmark, so it is put back to false after the loop;
    // otherwise the variants registered later would start with it set.
    DeviceGroupFlag = bEarlierMethod;
    for (auto _ : state)
        if (Call(BlankPageDetection, page.data(), nullptr, &ni).Failed())
            state.SkipWithError("no verdict");
    DeviceGroupFlag = false;
}

void AllPages(benchmark::internal::Benchmark *pBenchmark) // team 0: the library's own
{
    pBenchmark->ArgNames({"team", "content"})
        ->ArgsProduct({{1, 0}, {NOTHING, ONE_LINE, TEXT, NOTHING_IN_COLOR, ON_BACKING}})
        ->Unit(benchmark::kMillisecond)
        ->UseRealTime();
}
} // namespace

// The three variants differ only in the flag and in RefBlankSize: neither, the flag alone, or a
// size of 3000 alone. Each runs 2 teams by 5 pages, which makes 10 runs.
BENCHMARK_CAPTURE(BM_BlankPage, current, false, 0)->Apply(AllPages);
BENCHMARK_CAPTURE(BM_BlankPage, earlier, true, 0)->Apply(AllPages);
BENCHMARK_CAPTURE(BM_BlankPage, by_size, false, 3000)->Apply(AllPages);
