// Conversions, packing, turns and resampling of an A4 page at 300 dpi, beside a memcpy of the same bytes.
#include "base/Memory.h"
#include "base/PixelFormats.h"
#include "base/Resample.h"
#include "base/Rotate.h"

#include <benchmark/benchmark.h>
#include <cstring>
#include <vector>

namespace
{
constexpr int WIDTH = 2480, HEIGHT = 3508;

using Page = std::vector<std::uint8_t>;

Page MakePage(int nBitsPerPixel)
{
    Page page(std::size_t(WIDTH) * HEIGHT / 8 * std::size_t(nBitsPerPixel));
    std::uint32_t un = 1;
    for (std::uint8_t &by : page)
        by = std::uint8_t((un = un * 1664525 + 1013904223) >> 24);
    return page;
}

template <class Convert> void Run(benchmark::State &state, int nBitsPerPixel, Convert convert)
{
    Page src = MakePage(nBitsPerPixel), dst(std::size_t(WIDTH) * HEIGHT * 4);
    for (auto _ : state) {
        std::uint8_t *pDst = dst.data();
        convert(src.data(), pDst);
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * std::int64_t(src.size()));
}

void BM_memcpy(benchmark::State &state)
{
    const std::size_t nSize = std::size_t(WIDTH) * HEIGHT / 8 * std::size_t(state.range(0));
    Run(state, int(state.range(0)), [=](std::uint8_t *pSrc, std::uint8_t *pDst) { std::memcpy(pDst, pSrc, nSize); });
}

void BM_Gray2BW(benchmark::State &state)
{
    Run(state, 8,
        [](std::uint8_t *pSrc, std::uint8_t *pDst) { Gray2BW(pDst, pSrc, HEIGHT, WIDTH, WIDTH / 8, 128, 255); });
}

void BM_Color2BW(benchmark::State &state)
{
    Run(state, 24, [](std::uint8_t *pSrc, std::uint8_t *pDst) {
        Color2BW(pDst, pSrc, HEIGHT, WIDTH * 3, WIDTH / 8, 128, 255, 2);
    });
}

void BM_Color2Gray(benchmark::State &state)
{
    NIDATA ni = {};
    ni.InImage.BitsPerPixel = 24;
    ni.InImage.Pixel = WIDTH;
    ni.InImage.Line = HEIGHT;
    Run(state, 24, [&](std::uint8_t *pSrc, std::uint8_t *pDst) { Color2Gray(pDst, pSrc, &ni); });
}

using Converter = std::int32_t (*)(std::uint8_t *, std::uint32_t, std::uint32_t, std::uint8_t **);
void BM_Converter(benchmark::State &state, int nBitsPerPixel, Converter pfnConvert)
{
    Run(state, nBitsPerPixel, [=](std::uint8_t *pSrc, std::uint8_t *pDst) { pfnConvert(pSrc, WIDTH, HEIGHT, &pDst); });
}

void BM_Rotate(benchmark::State &state)
{
    const auto unBits = std::uint32_t(state.range(0)), unAngle = std::uint32_t(state.range(1));
    const std::uint32_t unBytesPerLine = WIDTH * unBits / 8;
    std::uint8_t *pDst = nullptr;
    std::int32_t nBytesPerLine, nWidth, nHeight;
    Run(state, int(unBits), [&](std::uint8_t *pSrc, std::uint8_t *) {
        RotateImageRightAngle(pSrc, &pDst, unBits, WIDTH, HEIGHT, unBytesPerLine, &nBytesPerLine, &nWidth, &nHeight,
                              unAngle);
    });
    FreeMemory(pDst);
}

void BM_ScaleTo200Dpi(benchmark::State &state)
{
    const int nBits = int(state.range(0)), nWidth = WIDTH * 2 / 3, nHeight = HEIGHT * 2 / 3;
    Run(state, nBits, [=](std::uint8_t *pSrc, std::uint8_t *pDst) {
        QMScaling(pSrc, WIDTH, HEIGHT, WIDTH * nBits / 8, COLORIMAGE, &pDst, nWidth, nHeight, nWidth * nBits / 8,
                  COLORIMAGE, nBits, SCALE_LINEAR);
    });
}
} // namespace

BENCHMARK(BM_memcpy)->Arg(1)->Arg(8)->Arg(24)->Arg(32)->Unit(benchmark::kMicrosecond);
BENCHMARK(BM_Gray2BW)->Unit(benchmark::kMicrosecond);
BENCHMARK(BM_Color2BW)->Unit(benchmark::kMicrosecond);
BENCHMARK(BM_Color2Gray)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(BM_Converter, RGB2Gray, 24, RGB2Gray)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(BM_Converter, RGBX2Gray, 32, RGBX2Gray)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(BM_Converter, XRGB2Gray, 32, XRGB2Gray)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(BM_Converter, RGBX2RGB, 32, RGBX2RGB)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(BM_Converter, RGB2RGBX, 24, RGB2RGBX)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(BM_Converter, RGBX2XRGB, 32, RGBX2XRGB)->Unit(benchmark::kMicrosecond);
BENCHMARK(BM_Rotate)->ArgsProduct({{1, 8, 24, 32}, {ANGLE_90, ANGLE_180, ANGLE_270}})->Unit(benchmark::kMicrosecond);
BENCHMARK(BM_ScaleTo200Dpi)->Arg(8)->Arg(24)->Unit(benchmark::kMicrosecond);
