// A stream of A4 pages at 300 dpi with holes and perforation, in strips of 256 rows. One iteration is one page, so a
// time that grew with the stream would show in a longer run.
#include "carrier/formpaper/DrawnForms.h"
#include "support/Team.h"

#include <benchmark/benchmark.h>

namespace
{
void BM_ContFormPaper(benchmark::State &state)
{
    constexpr int STRIP_ROWS = 256;
    const FanFold paper = {.nPages = 2,
                           .dWidth = 7.67,
                           .dLength = 11.5,
                           .nDpi = 300,
                           .format = state.range(0) ? Format::RGB : Format::GRAY};
    DrawnPage scan = paper.Draw();
    scan.ni.OutImage.AutoCrop = AUTOCROP_CROP;
    scan.ni.OutImage.ContFormPaper = FORMPAPER_CUT_AT_PERFORATION;
    const StartedLibrary library;
    const OnTeam team(int(state.range(1)));
    FormDriver driver{.fPaperLength = 11.5f, .lHolesNum = 23, .bKeepsPages = false};
    const int ySecond = paper.Dots(paper.dLead + paper.dLength), yEnd = ySecond + paper.Dots(paper.dLength);
    driver.Strip(scan, 0, ySecond);
    for (auto _ : state)
        for (int y = ySecond; y < yEnd; y += STRIP_ROWS)
            if (driver.Strip(scan, y, std::min(STRIP_ROWS, yEnd - y)).Failed())
                state.SkipWithError("the stream has failed");
}
} // namespace

BENCHMARK(BM_ContFormPaper)
    ->ArgNames({"color", "team"}) // team 0: the library's own
    ->ArgsProduct({{0, 1}, {1, 0}})
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();
