// The read-out of an A4 sheet at 300 dpi that lies 2.3 degrees askew on a black backing.
#include "crop/Inside.h"
#include "support/Pages.h"
#include "support/Team.h"

#include <benchmark/benchmark.h>

using namespace crop;

namespace
{
// The third argument. Each value but PLAIN changes one setting of the request, so its time can be
// read against the plain one.
enum Variant { PLAIN, TURNED, BACKING_SWITCHED, PADDED_WITH_PAPER };

void BM_CropReadOut(benchmark::State &state)
{
    const StartedLibrary library;
    const OnTeam team(int(state.range(0)));
    const Format format = state.range(1) ? Format::RGB : Format::GRAY;
    const DrawnPage scan = ScanOf(DrawnPage(2480, 3508, format, 235).Print(200, 200, 2000, 3000), {.dAngle = 2.3});
    CDCRequest request;
    CDCContSettings &settings = request.settings;
    settings.nIsFirstDoc = settings.IsPageMode = settings.DoUseBackgroundLum = true;
    settings.options.DoCrop = settings.options.DoDeskew = true;
    settings.options.DoSwitchBackground = state.range(2) == BACKING_SWITCHED;
    settings.lOrientationAngle = state.range(2) == TURNED ? 90 : 0;
    settings.padding.DoPadColor = state.range(2) == PADDED_WITH_PAPER ? PAD_WITH_PAPER : PAD_WITH_COLOR;
    // Kept outside the loop, so each read-out is handed the same pDes.
    Result result;
    for (auto _ : state) {
        state.PauseTiming();
        // The crop is repeated before each read-out but with the clock stopped. cdcReadImage is
        // not given the request: the turn, the switched backing and the padding reach it only
        // through what this call leaves behind, so the crop must come first.
        cdcCropDeskewCont(scan.View(), {300, 300}, request);
        state.ResumeTiming();
        if (cdcReadImage({.page = scan.View(), .resolution = {300, 300}, .format = format}, &result.pDes)
                .outcome.Failed())
            state.SkipWithError("no result");
    }
}
// Two teams by two formats by four variants, so 16 runs. "alone" is the team: 1 for a single
// thread, 0 for the library's own.
BENCHMARK(BM_CropReadOut)
    ->ArgNames({"alone", "colour", "variant"})
    ->ArgsProduct({{1, 0}, {0, 1}, {PLAIN, TURNED, BACKING_SWITCHED, PADDED_WITH_PAPER}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
} // namespace
