// What the analysis of form lines does with every large object, here as large as an A4 page at 300 dpi, beside reading
// the page once.
#include "image/wt/WTFourier.h"
#include "image/wt/WTMeasure.h"
#include "image/wt/WTPool.h"

#include <benchmark/benchmark.h>
#include <numeric>
#include <random>
#include <vector>

namespace
{
constexpr std::uint64_t OWNER = 1000;

// The image points into the vector of the same object, so a copy of a Page would still refer to
// the pixels of the first. The benchmarks each build their own.
struct Page {
    std::vector<std::uint8_t> pixels = std::vector<std::uint8_t>(2480 * 3508);
    WTImage image;
    // Both ends belong to the box, hence 2479 and 3507 for 2480 by 3508 pixels.
    WTBox box{0, 2479, 0, 3507};

    Page()
    {
        // Without a seed the generator starts from its fixed default, so each run gets the same
        // page: about one pixel in eight is 1, the others white.
        std::mt19937 random;
        for (std::uint8_t &byPixel : pixels)
            byPixel = random() % 8 ? WT_WHITE : 1;
        image.pPixels = pixels.data();
        image.iWidth = image.iBytesPerLine = 2480;
        image.iHeight = 3508;
        image.byBitsPerPixel = 8;
    }
};

void BM_ReadPage(benchmark::State &state)
{
    const Page page;
    // The sum is kept in one byte and wraps around. That does no harm, as it only serves to have
    // each pixel read.
    for (auto _ : state)
        benchmark::DoNotOptimize(std::accumulate(page.pixels.begin(), page.pixels.end(), std::uint8_t(0)));
}

void BM_WTMeasureObjectAtAngle(benchmark::State &state)
{
    const Page page;
    // The arrays are set up once and reused by all rounds, then released together through their
    // owner.
    WTArray aArrays[4];
    for (WTArray &array : aArrays)
        WTArrayInit(&array, OWNER);
    for (auto _ : state)
        WTMeasureObjectAtAngle(&page.image, &page.box, int(state.range(0)), 1, &aArrays[0], &aArrays[1], &aArrays[2],
                               &aArrays[3], WT_STEEPPROFILE | WT_FLATPROFILE);
    PoolFreeOwner(1, OWNER);
}

void BM_WTProjectObjectAtAngle(benchmark::State &state)
{
    const Page page;
    WTImageBuffer out;
    WTArrayInit(&out.pixels, OWNER);
    for (auto _ : state)
        WTProjectObjectAtAngle(1, &page.image, &page.box, int(state.range(0)), &out, nullptr, WT_WHITE);
    PoolFreeOwner(1, OWNER);
}

void BM_WTObjectRunStatistics(benchmark::State &state)
{
    std::vector<std::int32_t> profile(3508);
    // Borrows the vector's memory instead of taking any from the pool, so there is nothing to
    // release by owner. The buffer is typed as bytes, but the count is of 32-bit values: 3508, not
    // 14032.
    WTArray sequence;
    sequence.cpBuf = reinterpret_cast<std::uint8_t *>(profile.data());
    sequence.iDataNumber = int(profile.size());
    for (auto _ : state) {
        // Refilled with 0 to 3507 each round, since the call gets a sequence it can write to. This
        // filling is part of the measured time.
        std::iota(profile.begin(), profile.end(), 0);
        WTObjectRunStatistics(1, &sequence, 6, 62, nullptr, nullptr, nullptr, nullptr, nullptr);
    }
}
} // namespace

BENCHMARK(BM_ReadPage);
BENCHMARK(BM_WTMeasureObjectAtAngle)->Arg(0)->Arg(700)->Arg(44000);
BENCHMARK(BM_WTProjectObjectAtAngle)->Arg(90700)->Arg(0)->Arg(700)->Arg(44000);
BENCHMARK(BM_WTObjectRunStatistics);
