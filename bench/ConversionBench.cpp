// Conversions, packing, turns and resampling of an A4 page at 300 dpi on one thread.
#include "image/PixelFormats.h"
#include "image/scale/Resample.h"
#include "image/scale/Rotate.h"
#include "support/Pages.h"
#include "support/Team.h"

#include <benchmark/benchmark.h>

namespace
{
constexpr int WIDTH = 2480, HEIGHT = 3508;

// Turns the benchmark's bit depth into a format. Whatever is not 1, 8 or 24 becomes RGBX, which is
// how 32 gets there.
Format FormatOfBits(std::int64_t llBits)
{
    return llBits == 1 ? Format::BW : llBits == 8 ? Format::GRAY : llBits == 24 ? Format::RGB : Format::RGBX;
}

// Builds source and target at full page size outside the loop, then times only convert, which
// receives the two views. The team is fixed at one thread, so these benchmarks have no team
// argument.
template <class Convert> void Run(benchmark::State &state, Format from, Format to, Convert convert)
{
    const DrawnPage src = DrawnPage(WIDTH, HEIGHT, from, 128).AddNoise(127);
    DrawnPage dst(WIDTH, HEIGHT, to);
    const OnTeam team(1);
    for (auto _ : state) {
        convert(src.View(), dst.View());
        benchmark::ClobberMemory();
    }
    // The rate counts source bytes, not those written. An RGB page without row padding is 2480 *
    // 3508 * 3 = 26,099,520 bytes a pass, whether it becomes gray or RGBX.
    state.SetBytesProcessed(state.iterations() * std::int64_t(src.pixels.size()));
}

void BM_Gray2BW(benchmark::State &state)
{
    Run(state, Format::GRAY, Format::BW, [](auto src, auto dst) { Gray2BW(src, dst, 128, 255); });
}

void BM_Color2BW(benchmark::State &state)
{
    Run(state, Format::RGB, Format::BW, [](auto src, auto dst) { Color2BW(src, dst, 128, 255, 2); });
}

void BM_Color2Gray(benchmark::State &state)
{
    Run(state, Format::RGB, Format::GRAY, [](auto src, auto dst) { Color2Gray(src, dst, 0); });
}

void BM_Converter(benchmark::State &state, Format from, Format to)
{
    // ConvertPixels gets nothing but the two views, so the formats they carry are what tells one
    // conversion from another.
    Run(state, from, to, ConvertPixels);
}

void BM_Rotate(benchmark::State &state)
{
    Result result;
    // The turned pixels come back through result.pDes, so Run's own target can be BW for each
    // depth. Its view is taken by value, because the call needs the address of a Page it can
    // change.
    Run(state, FormatOfBits(state.range(0)), Format::BW, [&](auto src, Page turned) {
        RotateImageRightAngle(src, &result.pDes, std::uint32_t(state.range(1)), &turned);
    });
}

void BM_ScaleTo200Dpi(benchmark::State &state)
{
    const Format format = FormatOfBits(state.range(0));
    Run(state, format, format, [](auto src, auto dst) {
        // The smaller picture is laid into the full-size target's memory, which has room for it.
        // Multiplying before dividing matters: 2480 * 2 / 3 is 1653 and 3508 * 2 / 3 is 2338,
        // whereas 2 / 3 on its own would be 0.
        QMScaling(src, PackedView(dst.pPixels, WIDTH * 2 / 3, HEIGHT * 2 / 3, dst.format), SCALE_LINEAR);
    });
}
} // namespace

BENCHMARK(BM_Gray2BW)->Unit(benchmark::kMicrosecond);
BENCHMARK(BM_Color2BW)->Unit(benchmark::kMicrosecond);
BENCHMARK(BM_Color2Gray)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(BM_Converter, RGB2Gray, Format::RGB, Format::GRAY)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(BM_Converter, RGBX2Gray, Format::RGBX, Format::GRAY)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(BM_Converter, XRGB2Gray, Format::XRGB, Format::GRAY)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(BM_Converter, RGBX2RGB, Format::RGBX, Format::RGB)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(BM_Converter, RGB2RGBX, Format::RGB, Format::RGBX)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(BM_Converter, RGBX2XRGB, Format::RGBX, Format::XRGB)->Unit(benchmark::kMicrosecond);
// Four depths by three angles, so 12 runs.
BENCHMARK(BM_Rotate)->ArgsProduct({{1, 8, 24, 32}, {ANGLE_90, ANGLE_180, ANGLE_270}})->Unit(benchmark::kMicrosecond);
BENCHMARK(BM_ScaleTo200Dpi)->Arg(8)->Arg(24)->Unit(benchmark::kMicrosecond);
