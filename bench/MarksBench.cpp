// Patch codes and marked forms on an A4 colour page at 300 dpi.
#include "support/Files.h"
#include "support/Forms.h"
#include "support/Team.h"

#include <benchmark/benchmark.h>

namespace
{
// Reading and drawing patch codes, and finding and correcting marked forms, are timed through one
// loop, Measure, which sets the team and takes any result but 0 as a failure. Each benchmark
// prepares its page or settings first and hands over only the library call. The size here serves
// both the drawn forms and the form file, which have to agree.
constexpr OMRPoint A4 = {827, 1169};

template <class Work> void Measure(benchmark::State &state, Work work)
{
    const OnTeam team(int(state.range(0)));
    const StartedLibrary library;
    for (auto _ : state)
        if (work() != 0)
            state.SkipWithError("no result");
}

// A page without bars, on which all columns are read.
void BM_PatchCodeRead(benchmark::State &state)
{
    // Static, since the benchmark function is entered again for each argument and while the
    // iteration count is sought.
    static DrawnPage page = DrawnPage(2480, 3508, Format::RGB, 240).Print(250, 300, 1980, 2900).AddNoise(5);
    Measure(state, [&] { return PatchCode(page.data(), nullptr, &page.ni, nullptr, nullptr); });
}

void BM_PatchCodeDraw(benchmark::State &state)
{
    // Only the description of the page is kept; the call gets no source and draws the code itself.
    NIDATA ni = DrawnPage(2480, 3508, Format::RGB).ni;
    const std::int32_t lType = SS_KODAKPATCHT;
    Result result;
    Measure(state, [&] { return PatchCode(nullptr, &result.pDes, &ni, &lType, nullptr); });
}

void BM_OMRAutoDetection(benchmark::State &state)
{
    static DrawnPage page = DrawnForm(300, Format::RGB, 0, A4);
    Measure(state, [&] {
        MeasuredForm form;
        return OMRAutoDetection(page.data(), nullptr, &page.ni, &form, nullptr, nullptr);
    });
}

// With a folder the page is straightened first.
void BM_OMRCorrection(benchmark::State &state)
{
    static const DrawnPage turned = ScanOf(DrawnForm(300, Format::RGB, 0, A4), {0.5, 255, 0, 0});
    const TestFolder folder;
    WriteFile(folder.File("form.json"), FormFile{.nDpi = 300, .size = A4}.Text());
    // Argument 1 passes the folder that holds form.json, argument 0 the file itself.
    const std::string path = state.range(1) ? folder.Path() : folder.File("form.json");
    DrawnPage scan;
    Measure(state, [&] {
        state.PauseTiming();
        // Each pass starts from the turned scan again, whatever the last call did to pixels or
        // settings. The pause keeps this copy out of the time.
        scan = turned;
        state.ResumeTiming();
        Result result;
        return OMRCorrection(scan.data(), &result.pDes, &scan.ni, path.c_str(), nullptr);
    });
}
} // namespace

// team 0: the library's own
BENCHMARK(BM_PatchCodeRead)->ArgName("team")->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(BM_PatchCodeDraw)->ArgName("team")->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(BM_OMRAutoDetection)->ArgName("team")->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(BM_OMRCorrection)
    ->ArgNames({"team", "folder"})
    ->ArgsProduct({{1, 0}, {0, 1}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
