// The routes of the colour dropout on an A4 form at 300 dpi.
#include "support/Pages.h"
#include "support/Team.h"

#include <benchmark/benchmark.h>

namespace
{
constexpr int WIDTH = 2480, HEIGHT = 3508;
constexpr int FAST = ADVDROP_ON | ADVDROP_FAST, QUALITY = ADVDROP_ON | ADVDROP_QUALITY;
// The first three values are the colour in which RedForm() draws its rules; change one and the
// other must follow.
constexpr std::uint8_t RED_LIST[] = {220, 60, 50, 255, 255, 255};

const DrawnPage &RedForm()
{
    // A lambda called on the spot lets a loop draw on the page before it becomes const, and the
    // static keeps this to one drawing.
    static const DrawnPage form = [] {
        DrawnPage page(WIDTH, HEIGHT, Format::RGB, 235);
        // Rules 12 rows high start at 200, 300 and so on up to 3300, the last below 3308: 32 in
        // all. The print comes later and covers rows 300 to 2054, so it crosses the upper rules
        // while the lower ones stay bare.
        for (int y = 200; y < HEIGHT - 200; y += 100)
            page.Fill(150, y, WIDTH - 300, 12, {220, 60, 50});
        return page.Print(250, 300, WIDTH - 500, HEIGHT / 2).AddNoise(3);
    }();
    return form;
}

template <class Function> void BM_Dropout(benchmark::State &state, Function pfnExport)
{
    NIDATA record = RedForm().ni;
    NIOUTIMAGE &out = record.OutImage;
    out.OutMode = std::uint16_t(state.range(0));
    // The same settings go into the BW, Gray and Color blocks, so the arguments take effect
    // whichever of them OutMode selects.
    out.BW.AdvDrop = out.Gray.AdvDrop = out.Color.AdvDrop = std::uint8_t(state.range(1));
    out.BW.ColorFilter = out.Gray.ColorFilter = out.Color.ColorFilter = std::uint8_t(state.range(2));
    out.BW.DropThreshold = out.Gray.DropThreshold = out.Color.DropThreshold = 10;
    out.BW.RDropValue = out.Gray.RDropValue = 220;
    out.BW.DropTolerance = out.Gray.DropTolerance = 20;
    out.BW.Threshold = 128;
    out.Gray.BackgroundLevel = out.Gray.BackgroundColor = 255;
    // As large as the colour source, the biggest of the three outputs, so one buffer serves each
    // mode.
    std::vector<std::uint8_t> result(RedForm().pixels.size());
    const OnTeam team(int(state.range(3)));
    for (auto _ : state) {
        // A fresh copy for each pass, so nothing the export writes into the record reaches the
        // next one.
        NIDATA ni = record;
        std::uint8_t *pDes = result.data();
        if (Call(pfnExport, RedForm().data(), &pDes, &ni, const_cast<std::uint8_t *>(RED_LIST)).Failed())
            state.SkipWithError("no page");
    }
}

void InMilliseconds(benchmark::internal::Benchmark *pBenchmark)
{
    // Names four arguments, so each product registered with this must list four sets, in the order
    // in which BM_Dropout reads them.
    pBenchmark->ArgNames({"kind", "advdrop", "filter", "team"}); // team 0: the library's own
    pBenchmark->Unit(benchmark::kMillisecond)->UseRealTime();
}
} // namespace

BENCHMARK_CAPTURE(BM_Dropout, single, AdvColorDrop)
    ->Apply(InMilliseconds)
    ->ArgsProduct({{BWIMAGE, GRAYIMAGE}, {ADVDROP_ON}, {COLORFILTER_RED, COLORFILTER_CUSTOM}, {1, 0}});
BENCHMARK_CAPTURE(BM_Dropout, keep, AdvColorKeep)
    ->Apply(InMilliseconds)
    ->ArgsProduct({{BWIMAGE, GRAYIMAGE}, {ADVDROP_ON}, {COLORFILTER_RED}, {1}});
// Several products add up rather than multiply: 3 * 2 runs with the custom filter, 2 * 2 for
// colour and 2 * 2 for gray with the red one, 14 in all.
BENCHMARK_CAPTURE(BM_Dropout, routes, AdvColorDrop2)
    ->Apply(InMilliseconds)
    ->ArgsProduct({{BWIMAGE, GRAYIMAGE, COLORIMAGE}, {ADVDROP_ON}, {COLORFILTER_CUSTOM}, {1, 0}})
    ->ArgsProduct({{COLORIMAGE}, {ADVDROP_ON, FAST}, {COLORFILTER_RED}, {1, 0}})
    ->ArgsProduct({{GRAYIMAGE}, {FAST, QUALITY}, {COLORFILTER_RED}, {1, 0}});
