// The allocators beside malloc and free, from one thread and from eight at once.
#include "base/Memory.h"

#include <benchmark/benchmark.h>
#include <cstdlib>

namespace
{
void BM_malloc_free(benchmark::State &state)
{
    for (auto _ : state) {
        void *pBlock = std::malloc(std::size_t(state.range(0)));
        benchmark::DoNotOptimize(pBlock);
        std::free(pBlock);
    }
}

void BM_AllocateMemory_FreeMemory(benchmark::State &state)
{
    for (auto _ : state) {
        void *pBlock = AllocateMemory(nullptr, std::uint32_t(state.range(0)), 0);
        benchmark::DoNotOptimize(pBlock);
        FreeMemory(pBlock);
    }
}
} // namespace

BENCHMARK(BM_malloc_free)->Arg(64)->Arg(8 << 20)->Threads(1)->Threads(8);
BENCHMARK(BM_AllocateMemory_FreeMemory)->Arg(64)->Arg(8 << 20)->Threads(1)->Threads(8);
