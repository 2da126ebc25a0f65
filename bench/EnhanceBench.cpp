// Filters, gray tones, specks and scale on an A4 page at 300 dpi.
#include "enhance/Filter.h"
#include "enhance/Magnification.h"
#include "enhance/magnification/CalibrationFiles.h"
#include "support/Files.h"
#include "support/Pages.h"
#include "support/Team.h"

#include <algorithm>
#include <benchmark/benchmark.h>

using namespace magnification;

namespace
{
DrawnPage Letter(Format format)
{
    // Drawn once in gray; each call returns its own converted copy, so a benchmark can change the
    // settings of its page without touching another's.
    static const DrawnPage letter = DrawnPage(2480, 3508, Format::GRAY, 220).Print(250, 300, 1980, 2900).AddNoise(5);
    return letter.As(format);
}

// The first argument is the team: 1, or 0 for the library's own. step() answers whether it has failed.
template <class Step> void Time(benchmark::State &state, Step step)
{
    // The team spans the whole loop, and a step returns true when it failed, the opposite of what
    // Measure-like helpers often expect.
    const OnTeam team(int(state.range(0)));
    for (auto _ : state) {
        if (step())
            state.SkipWithError("no page");
        benchmark::ClobberMemory();
    }
}

template <class Function> void TimeExport(benchmark::State &state, Function pfnExport, DrawnPage &page)
{
    // The export writes into this buffer, which is as large as the source page. That suits exports
    // whose result is no bigger than their input; ImageMagnification, which enlarges, does not
    // come through here.
    std::vector<std::uint8_t> result(page.pixels.size());
    std::uint8_t *pDes = result.data();
    Time(state, [&] { return Call(pfnExport, page.data(), &pDes, &page.ni).Failed(); });
}

void BM_SmallBlur(benchmark::State &state)
{
    // The target starts as a copy of the page, which gives it the same size and format.
    DrawnPage page = Letter(Format::GRAY), result = page;
    Time(state, [&] { return QMFBlur_8u_C1(page.View(), result.View(), 1, 80) != MSG_SUCCESS; });
}

void BM_DoFilter(benchmark::State &state)
{
    DrawnPage page = Letter(Format(state.range(1)));
    page.ni.OutImage.Filter = FILTER_UNSHARPMASK;
    page.ni.OutImage.Mask = 8;
    TimeExport(state, DoFilter, page);
}

void BM_GrayQuality(benchmark::State &state)
{
    DrawnPage page = Letter(Format::GRAY);
    page.ni.OutImage.Gray.Mode = std::uint8_t(state.range(1));
    TimeExport(state, GrayQuality, page);
}

void BM_DoDespeckle(benchmark::State &state)
{
    DrawnPage page = Letter(Format::BW);
    page.ni.OutImage.DespeckleMode = 1;
    page.ni.OutImage.DespeckleSize = page.ni.OutImage.DespeckleLimit = 2;
    TimeExport(state, DoDespeckle, page);
}

void BM_ImageMagnification(benchmark::State &state)
{
    // The folder must outlive IM_Terminate(), so it is declared first and goes last.
    const TestFolder folder;
    // A chart of 9 by 13 blocks, 117 in all. Allocate() has to come before Of(), which hands out
    // the arrays to fill.
    ChartBlocks chart{9, 13, 9 * 13, 284, 284, nullptr};
    chart.Allocate();
    std::ranges::fill(chart.Of(BIX), 1);
    std::ranges::fill(chart.Of(BWX), 281);
    std::ranges::fill(chart.Of(BHY), 286);
    // The file has to be in the folder before IM_Initialize() is pointed at it.
    WriteCalibration({folder.File(FEEDER_NAMES.szFiles)}, 300, chart);
    IM_Initialize(folder.Path());

    DrawnPage page = Letter(Format::GRAY);
    const MagnificationParameters parameters{MAGNIFICATION_FEEDER, 0, 300, 0};
    Time(state, [&] {
        Result result;
        std::int32_t lStatus = 0;
        ImageMagnification(page.data(), &result.pDes, &page.ni, &parameters, nullptr, &lStatus);
        // The status is not looked at; a pass counts as good only if the output is wider than the
        // source. The chart must therefore enlarge the page: a width still at 2480 would be
        // reported as a failure.
        return page.ni.OutImage.ImageWidth <= page.ni.InImage.Pixel;
    });
    IM_Terminate();
}
} // namespace

// Ends without a semicolon, so that each use can chain its own arguments. Real time is used
// because CPU time by default covers the main thread only and would miss the work of the rest of a
// team.
#define ENHANCE_BENCHMARK(function) BENCHMARK(function)->Unit(benchmark::kMicrosecond)->UseRealTime()

ENHANCE_BENCHMARK(BM_SmallBlur)->ArgName("team")->Arg(1)->Arg(0);
ENHANCE_BENCHMARK(BM_DoFilter)->ArgNames({"team", "mode"})->ArgsProduct({{1, 0}, {GRAYIMAGE, COLORIMAGE}});
ENHANCE_BENCHMARK(BM_GrayQuality)->ArgNames({"team", "photo"})->ArgsProduct({{1, 0}, {0, 1}});
ENHANCE_BENCHMARK(BM_DoDespeckle)->ArgName("team")->Arg(1)->Arg(0);
ENHANCE_BENCHMARK(BM_ImageMagnification)->ArgName("team")->Arg(1)->Arg(0);
