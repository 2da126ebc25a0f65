// Both methods of the dynamic threshold on an A4 page at 300 dpi.
#include "bilevel/lThreshold.h"
#include "platform/FaultTrap.h"
#include "support/Pages.h"
#include "support/Team.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <cstring>
#include <random>
#include <vector>

namespace
{
constexpr int WIDTH = 2480, HEIGHT = 3508;

// Lines of letters on paper of the given level, all a little soft and noisy, on dark backing.
std::vector<std::uint8_t> DrawLetter(int nPaper, int nPixelBytes)
{
    // The fixed seed repeats the same page. Text is drawn before noise, so its layout depends on
    // neither the paper's level nor the bytes per pixel.
    std::mt19937 random(1);
    std::vector<std::uint8_t> sharp(std::size_t(WIDTH) * HEIGHT, 20), page(sharp.size() * nPixelBytes);
    // Has no bounds check; the rectangle must lie within the page.
    const auto fill = [&](int nLeft, int nTop, int nWidth, int nHeight, int nLevel) {
        for (int y = nTop; y < nTop + nHeight; ++y)
            std::memset(&sharp[std::size_t(y) * WIDTH + nLeft], nLevel, std::size_t(nWidth));
    };
    fill(40, 40, WIDTH - 80, HEIGHT - 80, nPaper);
    for (int y = 300; y < HEIGHT - 300; y += 60)
        for (int x = 250; x < WIDTH - 250; x += 25) {
            if (random() % 6 == 0) // between words
                continue;
            fill(x, y, 5, 32, 40);
            fill(x, y + int(random() % 3) * 14, 17, 4, 40);
            if (random() % 2)
                fill(x + 12, y + 10, 5, 22, 40);
        }
    // Skips the first and last row, which lack a neighbour above or below and stay 0.
    for (std::size_t i = WIDTH + 1; i < sharp.size() - WIDTH - 1; ++i) {
        // Softens the edges: paper of 150 beside a straight stem of 40 becomes (300 + 40 + 450) /
        // 6 = 131, while paper away from letters stays 150.
        const int nSoft = (2 * sharp[i] + sharp[i - 1] + sharp[i + 1] + sharp[i - WIDTH] + sharp[i + WIDTH]) / 6;
        // All bytes of a pixel get the same noise, so a page with three bytes per pixel is still
        // gray.
        std::fill_n(&page[i * nPixelBytes], nPixelBytes, std::uint8_t(nSoft + int(random() % 7)));
    }
    return page;
}

void BM_DoScanEye(benchmark::State &state)
{
    const int nPaper = int(state.range(1)), nPixelBytes = int(state.range(2));
    const std::vector<std::uint8_t> page = DrawLetter(nPaper, nPixelBytes);
    std::vector<std::uint8_t> result(std::size_t(WIDTH / 8) * HEIGHT);
    // Only the record of this drawn page is used, for its size and format; the pixels come from
    // DrawLetter.
    const NIDATA record = DrawnPage(WIDTH, HEIGHT, nPixelBytes == 1 ? Format::GRAY : Format::RGB).ni;
    const OnTeam team(int(state.range(3)));
    // Held around the whole loop, so that setting it up and taking it down isn't timed with each
    // page.
    const platform::TrappedCall call; // as in an export
    for (auto _ : state) {
        // Each round starts from an untouched copy, whatever the call before did to its record.
        NIDATA ni = record;
        ni.InImage.BackgroundColor = 255;
        ni.OutImage.OutMode = BWIMAGE;
        ni.OutImage.BW.Mode = std::uint8_t(state.range(0));
        ni.OutImage.BW.Sensitivity = 20;
        if (DoScanEye(result.data(), page.data(), ni).Failed())
            state.SkipWithError("no page");
        benchmark::ClobberMemory();
    }
}
} // namespace

// The two products add up: 8 runs of the first method, over two paper levels, and 4 of the second,
// on light paper only. The order of the lists must match the indices that BM_DoScanEye passes to
// range().
BENCHMARK(BM_DoScanEye)
    ->ArgNames({"mode", "paper", "bytes", "team"})                // team 0: the library's own
    ->ArgsProduct({{BWMODE_DYNAMIC}, {225, 150}, {1, 3}, {1, 0}}) // 150: the gamma table is needed
    ->ArgsProduct({{BWMODE_DYNAMIC2}, {225}, {1, 3}, {1, 0}})
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();
