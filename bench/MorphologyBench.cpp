// 3x3 filters on an A4 page at 300 dpi, on the library's thread team, beside a memcpy of the same bytes.
#include "base/ByteMaps.h"
#include "base/Morphology.h"

#include <benchmark/benchmark.h>
#include <cstring>
#include <vector>

namespace
{
constexpr int WIDTH = 2480, HEIGHT = 3508;

std::vector<std::uint8_t> Page()
{
    std::vector<std::uint8_t> page(std::size_t(WIDTH) * HEIGHT);
    std::uint32_t unRandom = 1;
    for (std::uint8_t &by : page)
        by = std::uint8_t((unRandom = unRandom * 1664525 + 1013904223) >> 24);
    return page;
}

template <class Filter> void Run(benchmark::State &state, Filter filter)
{
    const std::vector<std::uint8_t> src = Page();
    std::vector<std::uint8_t> dst(src.size()), mask(src.size(), 1);
    for (auto _ : state) {
        filter(src.data(), dst.data(), mask.data());
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(std::int64_t(state.iterations()) * std::int64_t(src.size()));
}

void BM_memcpy(benchmark::State &state)
{
    Run(state, [](auto *pSrc, auto *pDst, auto *) { std::memcpy(pDst, pSrc, std::size_t(WIDTH) * HEIGHT); });
}
void BM_Dilate(benchmark::State &state)
{
    Run(state, [](auto *pSrc, auto *pDst, auto *) {
        comDilate3x3_C1M(pSrc, pDst, nullptr, WIDTH, HEIGHT, WIDTH, WIDTH, 0, 1);
    });
}
void BM_DilateMasked(benchmark::State &state)
{
    Run(state, [](auto *pSrc, auto *pDst, auto *pMask) {
        comDilate3x3_C1M(pSrc, pDst, pMask, WIDTH, HEIGHT, WIDTH, WIDTH, WIDTH, 1);
    });
}
void BM_Close(benchmark::State &state)
{
    Run(state, [](auto *pSrc, auto *pDst, auto *) {
        comClose3x3_C1M(pSrc, pDst, nullptr, WIDTH, HEIGHT, WIDTH, WIDTH, 0, 1);
    });
}
void BM_Gaussian(benchmark::State &state)
{
    Run(state, [](auto *pSrc, auto *pDst, auto *) {
        comGaussianFilter3x3_C1M(pSrc, pDst, nullptr, WIDTH, HEIGHT, WIDTH, WIDTH, 0);
    });
}
void BM_MarkBitDilate(benchmark::State &state)
{
    Run(state, [](auto *, auto *pDst, auto *) { MarkBitDilate3x3(pDst, WIDTH, HEIGHT); });
}
void BM_ByteMapGrow(benchmark::State &state)
{
    Run(state,
        [](auto *pSrc, auto *pDst, auto *) { ByteMapNeighbourFilter(pSrc, WIDTH, HEIGHT, pDst, WIDTH, HEIGHT, 255); });
}
} // namespace

BENCHMARK(BM_memcpy)->UseRealTime();
BENCHMARK(BM_Dilate)->UseRealTime();
BENCHMARK(BM_DilateMasked)->UseRealTime();
BENCHMARK(BM_Close)->UseRealTime();
BENCHMARK(BM_Gaussian)->UseRealTime();
BENCHMARK(BM_MarkBitDilate)->UseRealTime();
BENCHMARK(BM_ByteMapGrow)->UseRealTime();
