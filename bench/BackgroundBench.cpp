// Background processing and colour detection on an A4 colour page at 300 dpi.
#include "color/ColorDetection.h"
#include "color/DocumentThreshold.h"
#include "support/Pages.h"
#include "support/Team.h"

#include <benchmark/benchmark.h>

namespace
{
// Cream paper with a blue and a pink field, and print on all three.
const DrawnPage &Form()
{
    // The page is drawn once, on the first call, and each benchmark fetches it before its timed
    // loop, so drawing is not measured. The fields are filled before the print, which runs from
    // row 300 to 3200 and so crosses both the blue one (rows 400 to 1100) and the pink one (2400
    // to 3200).
    static const DrawnPage form = DrawnPage(2480, 3508, Format::RGB, {225, 215, 190})
                                      .Fill(200, 400, 2080, 700, {160, 190, 225})
                                      .Fill(200, 2400, 1000, 800, {230, 170, 175})
                                      .Print(250, 300, 1980, 2900)
                                      .AddNoise(5);
    return form;
}

// The work has to return something that counts as true on success; a false result marks the run as
// failed instead of reporting a time for it.
template <class Work> void Measure(benchmark::State &state, Work work)
{
    // The team is set before the warm-up, so that the first page runs on the same threads as the
    // timed ones. Argument 0 is therefore the team in each benchmark that comes through here, and
    // their own arguments start at 1.
    const OnTeam team(int(state.range(0)));
    work(); // the first page pays for fresh memory
    for (auto _ : state) {
        if (!work())
            state.SkipWithError("no result");
        benchmark::ClobberMemory();
    }
}

void BM_BackgroundProcess(benchmark::State &state)
{
    const StartedLibrary library;
    // A copy, because the export takes a pointer it may write through, while the form is shared
    // and const.
    NIDATA ni = Form().ni;
    ni.OutImage.BackgroundSmooth = std::uint8_t(state.range(1));
    ni.OutImage.Mask = std::uint8_t(state.range(2));
    Result result;
    Measure(state, [&] { return Call(BackgroundProcess, Form().data(), &result.pDes, &ni) == SUCCESS; });
}

void BM_ColorDetection(benchmark::State &state)
{
    const StartedLibrary library;
    const ConstPage page = Form().View();
    const ColorSearch search{.nDetectResolution = int(state.range(1))};
    BGPColors colors;
    Measure(state, [&] { return QMBGPColorDetection(page, {300, 300}, search, colors) == MSG_SUCCESS; });
}

void BM_DocumentThreshold(benchmark::State &state)
{
    const ConstPage page = Form().View();
    // The form has to yield a threshold: bFound is the success value, so a page without one ends
    // as an error.
    Measure(state, [&] { return QMBGPAutoThreshold(page, {300, 300}).bFound; });
}
} // namespace

// team 0: the library's own
BENCHMARK(BM_BackgroundProcess)
    ->ArgNames({"team", "smooth", "mask"})
    ->ArgsProduct({{1, 0}, {0, BGPDOCTYPETEXT, BGPFILLALL | BGPDOCTYPETEXT}, {2, 4}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(BM_ColorDetection)
    ->ArgNames({"team", "dpi"})
    ->ArgsProduct({{1, 0}, {50, 100}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(BM_DocumentThreshold)->ArgName("team")->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond)->UseRealTime();
