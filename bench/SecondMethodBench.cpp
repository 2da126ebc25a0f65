// The second method of the dynamic threshold on an A4 page at 300 dpi. The counter "memcpys" tells how many copies of
// the page in gray take the same time.
#include "base/Threads.h"
#include "bilevel/SecondMethod.h"
#include "platform/FaultTrap.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <chrono>
#include <cstring>
#include <random>
#include <vector>

namespace
{
// The width is a multiple of 8, so a row of the result takes exactly 310 bytes and WIDTH / 8 needs
// no rounding up.
constexpr int WIDTH = 2480, HEIGHT = 3508;

using Bytes = std::vector<std::uint8_t>;

// Lines of letters on paper, a little soft and noisy, on dark backing. Each byte of a pixel has its own noise.
Bytes DrawLetter(int nPixelBytes)
{
    // A fixed seed draws the same page in each run. All letters are drawn before the first noise,
    // so pages of one and of three bytes per pixel show the same text.
    std::mt19937 random(1);
    Bytes sharp(std::size_t(WIDTH) * HEIGHT, 20), page(sharp.size() * std::size_t(nPixelBytes));
    // Doesn't clip: the caller has to keep the rectangle on the page, or memset writes outside the
    // row or the buffer.
    const auto fill = [&](int nLeft, int nTop, int nWidth, int nHeight, int nLevel) {
        for (int y = nTop; y < nTop + nHeight; ++y)
            std::memset(&sharp[std::size_t(y) * WIDTH + std::size_t(nLeft)], nLevel, std::size_t(nWidth));
    };
    fill(40, 40, WIDTH - 80, HEIGHT - 80, 225);
    // Each letter has a cell of 25 by 60 pixels and fills at most 17 by 32 of it, which leaves
    // gaps of 8 between letters and 28 between lines.
    for (int y = 300; y < HEIGHT - 300; y += 60)
        for (int x = 250; x < WIDTH - 250; x += 25) {
            if (random() % 6 == 0) // between words
                continue;
            fill(x, y, 5, 32, 40);
            // The bar starts 0, 14 or 28 rows down. At 28 its four rows end level with the stem of
            // 32.
            fill(x, y + int(random() % 3) * 14, 17, 4, 40);
            if (random() % 2)
                fill(x + 12, y + 10, 5, 22, 40);
        }
    // Leaves out the first and last row, where a neighbour above or below would lie outside the
    // buffer; they stay 0. At the left and right edges the neighbour comes from the adjacent row,
    // which changes nothing, as both edges are backing of level 20.
    for (std::size_t i = WIDTH + 1; i < sharp.size() - WIDTH - 1; ++i) {
        // The pixel counts twice, its four neighbours once. Beside a straight stem, paper of 225
        // becomes (450 + 40 + 675) / 6 = 194. With noise of up to 6 the highest level is 231,
        // which fits a byte.
        const int nSoft = (2 * sharp[i] + sharp[i - 1] + sharp[i + 1] + sharp[i - WIDTH] + sharp[i + WIDTH]) / 6;
        for (int n = 0; n < nPixelBytes; ++n)
            page[i * std::size_t(nPixelBytes) + std::size_t(n)] = std::uint8_t(nSoft + int(random() % 7));
    }
    return page;
}

using Clock = std::chrono::steady_clock;

double SecondsSince(Clock::time_point start)
{
    return std::chrono::duration<double>(Clock::now() - start).count();
}

// Takes the median of 101 copies, so that a few interrupted ones don't shift the result. Both
// buffers are written before the timing starts, which keeps the cost of fresh memory out of it.
double SecondsPerMemcpy()
{
    const Bytes gray(std::size_t(WIDTH) * HEIGHT, 200);
    Bytes copy(gray.size());
    std::vector<double> times;
    for (int i = 0; i < 101; ++i) {
        const Clock::time_point start = Clock::now();
        std::memcpy(copy.data(), gray.data(), gray.size());
        benchmark::ClobberMemory();
        times.push_back(SecondsSince(start));
    }
    // Only the element at index 50 has to be in its sorted place, with 50 times on either side; a
    // full sort isn't needed.
    std::nth_element(times.begin(), times.begin() + 50, times.end());
    return times[50];
}

void BM_DoScanEye2(benchmark::State &state)
{
    // The team size outlives this function, so the old one is kept here and put back at the end
    // for the benchmarks that follow.
    const int nPixelBytes = int(state.range(0)), nTeam = TeamSize();
    const Bytes page = DrawLetter(nPixelBytes);
    Bytes result(std::size_t(WIDTH / 8) * HEIGHT);
    if (state.range(1) != 0)
        SetTeamSize(int(state.range(1)));
    platform::HoldTraps(); // as an export does
    const Clock::time_point start = Clock::now();
    for (auto _ : state) {
        // Filled in anew for each call, so nothing that a call may write into the record reaches
        // the next one.
        NIDATA ni{};
        ni.InImage.ScanMode = nPixelBytes == 1 ? GRAYIMAGE : COLORIMAGE;
        ni.InImage.BitsPerPixel = std::uint8_t(8 * nPixelBytes);
        ni.InImage.Pixel = WIDTH;
        ni.InImage.Line = HEIGHT;
        ni.InImage.XRes = ni.InImage.YRes = 300;
        ni.InImage.BytesPerLine = std::uint32_t(WIDTH * nPixelBytes);
        ni.InImage.BackgroundColor = 255;
        ni.OutImage.OutMode = BWIMAGE;
        ni.OutImage.BW.Sensitivity = 20;
        std::int32_t lStatus = 0;
        if (DoScanEye2(result.data(), page.data(), &ni, HEIGHT, &lStatus, 0) != 0)
            state.SkipWithError("no page");
        benchmark::ClobberMemory();
    }
    state.counters["memcpys"] = SecondsSince(start) / double(state.iterations()) / SecondsPerMemcpy();
    platform::ReleaseTraps();
    SetTeamSize(nTeam);
}
} // namespace

BENCHMARK(BM_DoScanEye2)
    ->ArgNames({"bytes", "team"})
    ->ArgsProduct({{1, 3}, {1, 0}}) // team 0: the library's own
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
