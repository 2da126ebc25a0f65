// Sheets as a scanner's driver sends them through the library: cropped, then turned into black and white. What counts
// is how much of their memory comes fresh from the system: "faults" should stay under 1,000 a sheet.
#include "support/Pages.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <sys/resource.h>
#include <tuple>

namespace
{
DrawnPage SkewedScan(double dWidthInches, double dHeightInches, Format format, int nDpi)
{
    const int nWidth = int(dWidthInches * nDpi), nHeight = int(dHeightInches * nDpi);
    DrawnPage sheet(nWidth, nHeight, format, 235, nDpi);
    DrawnPage scan = ScanOf(sheet.Print(nDpi / 2, nDpi / 2, nWidth - nDpi, nHeight - nDpi), {.dAngle = 2});
    scan.ni.OutImage.AutoCrop = AUTOCROP_CROP | AUTOCROP_NO_CARRIER_SHEET;
    scan.ni.OutImage.Rotate = ROTATE_DESKEW;
    return scan;
}

bool CropAndThreshold(const DrawnPage &scan, std::uint8_t byMode)
{
    NIDATA ni = scan.ni;
    Result cropped, bw;
    if (DeskewCrop(scan.data(), &cropped.pDes, &ni, nullptr, nullptr) != 0)
        return false;
    DescribeSource(ni, cropped.View(ni, scan.View().format));
    ni.OutImage.OutMode = BWIMAGE;
    ni.OutImage.BW.Mode = byMode;
    ni.OutImage.BW.BytesPerLine = 0;
    bw.pDes = MakeRows<std::uint8_t>(ni.InImage.Line, ni.InImage.Pixel / 8).release();
    return lThreshold(cropped.pDes, &bw.pDes, &ni, nullptr, nullptr) == 0;
}

long PageFaults()
{
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_minflt + usage.ru_majflt;
}

enum Others { NONE, BEFORE, BETWEEN }; // where five smaller sheets come in a batch of A4 at 600 dpi

const std::vector<DrawnPage> &SheetsOf(bool bColor) // the last is the A4 sheet
{
    static std::vector<DrawnPage> sheets[2];
    if (sheets[bColor].empty())
        for (const auto &[dWidth, dHeight, nDpi] : {std::tuple(3.4, 2.1, 300),
                                                    {4.1, 5.8, 300},
                                                    {5.8, 8.3, 300},
                                                    {8.5, 11, 200},
                                                    {8.5, 14, 300},
                                                    {8.27, 11.69, 600}})
            sheets[bColor].push_back(SkewedScan(dWidth, dHeight, bColor ? Format::RGB : Format::GRAY, nDpi));
    return sheets[bColor];
}

// Time and faults are those of the A4 sheets, from the second on.
void BM_MixedBatch(benchmark::State &state)
{
    const std::vector<DrawnPage> &sheets = SheetsOf(state.range(0));
    const auto send = [&](const DrawnPage &scan) {
        if (!CropAndThreshold(scan, std::uint8_t(state.range(2))))
            state.SkipWithError("no page");
    };
    const auto sendOthersIf = [&](Others when) {
        if (state.range(1) == when)
            std::for_each(sheets.begin(), sheets.end() - 1, send);
    };
    const StartedLibrary library;
    sendOthersIf(BEFORE);
    send(sheets.back());
    long lFaults = 0;
    for (auto _ : state) {
        state.PauseTiming();
        sendOthersIf(BETWEEN);
        state.ResumeTiming();
        lFaults -= PageFaults();
        send(sheets.back());
        lFaults += PageFaults();
    }
    state.counters["faults"] = {double(lFaults), benchmark::Counter::kAvgIterations};
}
} // namespace

BENCHMARK(BM_MixedBatch)
    ->ArgNames({"color", "others", "mode"})
    ->ArgsProduct({{0, 1}, {NONE, BEFORE, BETWEEN}, {BWMODE_DYNAMIC, BWMODE_DYNAMIC2}})
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
