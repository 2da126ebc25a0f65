// A skewed A4 sheet at 300 dpi on a black backing through the whole crop, and long ones on a white backing.
#include "support/Pages.h"
#include "support/Team.h"

#include <benchmark/benchmark.h>

namespace
{
const DrawnPage &SkewedA4(bool bColor)
{
    const auto draw = [](Format format) {
        DrawnPage scan = ScanOf(DrawnPage(2480, 3508, format, 235).Print(250, 300, 1980, 2900), {.dAngle = 2});
        scan.ni.OutImage.AutoCrop = AUTOCROP_CROP | AUTOCROP_NO_CARRIER_SHEET;
        scan.ni.OutImage.Rotate = ROTATE_DESKEW;
        scan.ni.OutImage.BadPixelRemoval = BADPIXELS_FILL;
        return scan;
    };
    static const DrawnPage gray = draw(Format::GRAY), color = draw(Format::RGB);
    return bColor ? color : gray;
}

template <class Body> void TimeCrop(benchmark::State &state, Body crop)
{
    const DrawnPage &scan = SkewedA4(state.range(0));
    const StartedLibrary library;
    const OnTeam team(int(state.range(1)));
    for (auto _ : state) {
        NIDATA ni = scan.ni;
        Result result;
        if (crop(scan.data(), &result.pDes, ni) != 0)
            state.SkipWithError("no page");
    }
}

void BM_DeskewCrop(benchmark::State &state)
{
    TimeCrop(state, [](const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni) {
        return DeskewCrop(pSrc, pDes, &ni, nullptr, nullptr);
    });
}

void BM_DeskewCropAndErode(benchmark::State &state)
{
    TimeCrop(state, [](const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni) {
        ni.OutImage.EdgeCleanup = EDGE_AUTOMODE;
        return DeskewCrop(pSrc, pDes, &ni, nullptr, nullptr);
    });
}

// As the pages of a run, with the rows that each keeps for the next.
void BM_DeskewCropCont(benchmark::State &state)
{
    std::uint16_t unPage = 0;
    TimeCrop(state, [&](const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni) {
        ni.InImage.CurPages = ++unPage;
        std::int32_t lLines = 0;
        const std::int32_t lResult = DeskewCropCont(pSrc, pDes, &ni, nullptr, nullptr, &lLines);
        return lResult ? lResult : GetDeskewCropContImage(pSrc, pDes, &ni, nullptr, nullptr, 0);
    });
}

// A dark stripe runs all along the scan, where the backing ends. Four times the lines should take four times as long.
void BM_DeskewCropBesideStripe(benchmark::State &state)
{
    const int nLines = int(state.range(0));
    DrawnPage scan = DrawnPage(850, nLines, Format::GRAY, 240, 100).Print(150, 100, 450, nLines - 200);
    scan.Fill(830, 0, 20, nLines, 40).AddNoise(10);
    scan.ni.InImage.BackgroundColor = 240;
    scan.ni.OutImage.AutoCrop = AUTOCROP_CROP | AUTOCROP_NO_CARRIER_SHEET;
    scan.ni.OutImage.Rotate = ROTATE_DESKEW;
    const StartedLibrary library;
    for (auto _ : state) {
        NIDATA ni = scan.ni;
        Result result;
        if (DeskewCrop(scan.data(), &result.pDes, &ni, nullptr, nullptr) != 0)
            state.SkipWithError("no page");
    }
}

void Pages(benchmark::internal::Benchmark *pBench) // team 0: the library's own
{
    pBench->ArgNames({"color", "team"})->ArgsProduct({{0, 1}, {1, 0}})->Unit(benchmark::kMicrosecond)->UseRealTime();
}
} // namespace

BENCHMARK(BM_DeskewCrop)->Apply(Pages);
BENCHMARK(BM_DeskewCropAndErode)->Apply(Pages);
BENCHMARK(BM_DeskewCropCont)->Apply(Pages);
BENCHMARK(BM_DeskewCropBesideStripe)
    ->ArgName("lines")
    ->Arg(4096)
    ->Arg(16384)
    ->Arg(65535)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
