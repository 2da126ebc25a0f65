// Machine-readable zones at 300 dpi: a passport's page, the same at the foot of an A4 scan, and a page that is all
// small marks, which is the worst for the search for pairs of characters.
#include "support/Team.h"
#include "support/Zones.h"

#include <benchmark/benchmark.h>

namespace
{
DrawnPage Passport(Format format)
{
    return DrawDocument(AnyZoneText(MRD_PASSPORT, 1), {.dAngle = 0.5, .format = format});
}

DrawnPage PassportOnA4(Format format)
{
    const DrawnPage passport = Passport(format);
    DrawnPage scan = DrawnPage(2480, 3508, format, 230).AddNoise(5);
    CopyPixels(passport.View(), scan.View().Region(500, 3508 - passport.Height(), passport.Width(), passport.Height()));
    return scan;
}

DrawnPage Marks(Format format)
{
    DrawnPage scan(2480, 3508, format);
    for (int y = 0; y < 3508; y += 15)
        for (int x = 0; x < 2480; x += 15)
            y<300 || y> 3200 ? scan.Fill(x, y, 8, 11, 0) : scan.Fill(x, y, 11, 8, 0);
    return scan;
}

void BM_MachineReadableDetection(benchmark::State &state, DrawnPage (*pfnDraw)(Format), std::int32_t lExpected)
{
    const StartedLibrary library;
    const OnTeam team(int(state.range(0)));
    const DrawnPage page = pfnDraw(state.range(1) == 8 ? Format::GRAY : Format::RGB);
    ZoneResult zone;
    zone.Read(page); // the first page pays for fresh memory
    for (auto _ : state)
        if (zone.Read(page).lResult != lExpected)
            state.SkipWithError("another result");
}

// team 0: the library's own
void Cases(benchmark::internal::Benchmark *pBenchmark)
{
    pBenchmark->ArgNames({"team", "bits"})
        ->ArgsProduct({{1, 0}, {8, 24}})
        ->Unit(benchmark::kMillisecond)
        ->UseRealTime();
}
} // namespace

BENCHMARK_CAPTURE(BM_MachineReadableDetection, passport, Passport, 0)->Apply(Cases);
BENCHMARK_CAPTURE(BM_MachineReadableDetection, a4, PassportOnA4, 0)->Apply(Cases);
BENCHMARK_CAPTURE(BM_MachineReadableDetection, marks, Marks, ERR_NOTSUPPORT)->Apply(Cases);
