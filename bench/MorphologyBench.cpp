// 3x3 filters on an A4 page at 300 dpi, on the library's thread team.
#include "image/maps/ByteMaps.h"
#include "image/maps/Morphology.h"
#include "support/Pages.h"

#include <benchmark/benchmark.h>

namespace
{
// Each benchmark passes one filter to Run, which calls it on the same kind of noisy gray page and
// reports the throughput. Filters get source, target and mask, and ignore what they don't need.
constexpr int WIDTH = 2480, HEIGHT = 3508;

template <class Filter> void Run(benchmark::State &state, Filter filter)
{
    const DrawnPage src = DrawnPage(WIDTH, HEIGHT, Format::GRAY, 128).AddNoise(127), mask(WIDTH, HEIGHT);
    DrawnPage dst(WIDTH, HEIGHT);
    const platform::TrappedCall call; // as in an export
    for (auto _ : state) {
        filter(src.View(), dst.View(), mask.View());
        // Makes the compiler treat the target as read, so that the writes can't be dropped.
        benchmark::ClobberMemory();
    }
    // Counts the page once per pass, 8,699,840 bytes at one byte a pixel, however often a filter
    // goes over it.
    state.SetBytesProcessed(std::int64_t(state.iterations()) * WIDTH * HEIGHT);
}

void BM_Dilate(benchmark::State &state)
{
    Run(state, [](auto src, auto dst, auto) { comDilate3x3_C1M(src, dst, {}, 1); });
}
void BM_DilateMasked(benchmark::State &state)
{
    Run(state, [](auto src, auto dst, auto mask) { comDilate3x3_C1M(src, dst, mask, 1); });
}
void BM_Close(benchmark::State &state)
{
    Run(state, [](auto src, auto dst, auto) { comClose3x3_C1M(src, dst, {}, 1); });
}
void BM_Gaussian(benchmark::State &state)
{
    Run(state, [](auto src, auto dst, auto) { comGaussianFilter3x3_C1M(src, dst, {}); });
}
void BM_MarkBitDilate(benchmark::State &state)
{
    // Works in place, so each pass goes on from the target that the last one left.
    Run(state, [](auto, auto dst, auto) { MarkBitDilate3x3(dst); });
}
void BM_ByteMapGrow(benchmark::State &state)
{
    Run(state, [](auto src, auto dst, auto) { ByteMapNeighbourFilter(src, dst, 255); });
}
} // namespace

// Real time, as the filters run on several threads.
BENCHMARK(BM_Dilate)->UseRealTime();
BENCHMARK(BM_DilateMasked)->UseRealTime();
BENCHMARK(BM_Close)->UseRealTime();
BENCHMARK(BM_Gaussian)->UseRealTime();
BENCHMARK(BM_MarkBitDilate)->UseRealTime();
BENCHMARK(BM_ByteMapGrow)->UseRealTime();
