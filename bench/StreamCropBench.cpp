// The range search and the stream crop on an A4 page at 300 dpi, beside a copy of that page.
#include "jpeg/cut/RangeSearch.h"
#include "jpeg/StreamCrop.h"
#include "support/Pages.h"
#include "support/Team.h"

#include <benchmark/benchmark.h>

namespace
{
// Dark backing of level 20 shows around a sheet of 2280 by 3300 pixels: 100 wide at the left, top
// and right and 108 at the bottom. The range search thus has an edge to find on each side.
DrawnPage Scan(bool bColor)
{
    return DrawnPage(2480, 3508, bColor ? Format::RGB : Format::GRAY, 20)
        .Fill(100, 100, 2280, 3300, {225, 215, 190})
        .Print(250, 300, 1980, 2900)
        .AddNoise(5);
}

void BM_CopyOfTheScan(benchmark::State &state)
{
    const DrawnPage scan = Scan(state.range(0));
    // Made from the scan itself, so size and format agree and its memory has been written before
    // the timing starts.
    DrawnPage copy = scan;
    for (auto _ : state)
        CopyPixels(scan.View(), copy.View());
}

void BM_RangeSearch(benchmark::State &state)
{
    const DrawnPage scan = Scan(state.range(0));
    const OnTeam team(int(state.range(1)));
    for (auto _ : state) {
        // New profiles for each round, so the time includes preparing them, and no round adds to
        // the counts of another.
        jpeg::Profiles profiles;
        jpeg::PrepareProfiles(profiles, scan.Width(), scan.Height(), {300, 300});
        // Goes down the page in strips of 128 rows, 28 in all, the last from row 3456. The strip's
        // first row is passed as well, as its pixels don't tell where on the page they lie.
        for (int y = 0; y < scan.Height(); y += 128)
            jpeg::jpgPositionHistogram(scan.View().Region(0, y, scan.Width(), 128), y, profiles);
        benchmark::DoNotOptimize(jpeg::RangeOf(profiles));
    }
}

void BM_StreamCropOfJpeg(benchmark::State &state)
{
    JpegStream stream;
    // Encoded once outside the loop, so the time holds only the crop and each round gets the same
    // stream.
    EncodeJpeg(Scan(true).View(), {{300, 300}, 11}, stream);
    for (auto _ : state) {
        Result result;
        if (JPGVeDoziCrop(stream, {}, {.bCrop = true, .bJpegOut = true, .byQuality = 11}, &result.pDes)
                .outcome.Failed())
            state.SkipWithError("no result");
    }
}
} // namespace

// team 0: the library's own
BENCHMARK(BM_CopyOfTheScan)->ArgName("colour")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK(BM_RangeSearch)
    ->ArgNames({"colour", "team"})
    ->ArgsProduct({{0, 1}, {1, 0}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(BM_StreamCropOfJpeg)->Unit(benchmark::kMillisecond);
