// The measure of all the others: a memcpy of an A4 page at 300 dpi, at so many bits a pixel.
#include <benchmark/benchmark.h>
#include <cstring>
#include <vector>

namespace
{
void BM_CopyOfPage(benchmark::State &state)
{
    const std::vector<char> page(std::size_t(2480 / 8 * 3508 * state.range(0)), 1);
    std::vector<char> copy(page.size());
    for (auto _ : state) {
        std::memcpy(copy.data(), page.data(), page.size());
        benchmark::ClobberMemory();
    }
}
} // namespace

BENCHMARK(BM_CopyOfPage)->ArgName("bits")->Arg(1)->Arg(8)->Arg(24)->Arg(32)->Unit(benchmark::kMicrosecond);
