// The steps of the crop engine's page analysis, on an A4 sheet at 300 dpi that lies skewed on a black backing.
#include "crop/backing/Backing.h"
#include "crop/edges/Edges.h"
#include "crop/samples/ColumnFaults.h"
#include "crop/samples/Samples.h"
#include "support/Pages.h"
#include "support/Team.h"

#include <benchmark/benchmark.h>

using namespace crop;

namespace
{

constexpr Resolution DPI = {300, 300};
// Settings for the edge search that state the backing as known, so no benchmark has to find it
// first; BM_CropBacking times that step by itself.
constexpr EdgeSearch ON_BLACK = {
    .nLumDiff = 14, .nLumVDiff = 17, .bBackingKnown = true, .bUseBackingLevel = true, .nBacking = 20};

// The arguments are: in colour, and the size of the team (0 for the library's own).
struct Analysed {
    // The order of the members matters, since they are initialised in it. The team comes first, so
    // that all the preparation runs on it; the planes take their size from the scan, the map takes
    // its size from luminance, and the rows are made from the scan's view.
    OnTeam team;
    DrawnPage scan, luminance, chroma, map;
    RowTable rows;

    explicit Analysed(const benchmark::State &state)
        : team(int(state.range(1))),
          scan(ScanOf(
              DrawnPage(2480, 3508, state.range(0) ? Format::RGB : Format::GRAY, 235).Print(250, 300, 2000, 2900),
              {.dAngle = 2, .nMargin = 90})),
          luminance(scan.Width() / 3, scan.Height() / 3), chroma(luminance),
          map(luminance.Width(), luminance.Height(), Format::GRAY, 0), rows(MakeRowTable(scan.View()))
    {
        // The map is derived from the luminance samples, so they must be filled first. Thanks to
        // this, a benchmark of a later step starts with its input ready and times only itself.
        Sample();
        cdcGetDocEdges(luminance.View(), map.View(), ON_BLACK);
    }

    // Fills both planes from the rows. Their size, a third of the scan each way, is fixed in the
    // constructor and has to suit the scale for DPI; change one and the other must follow.
    void Sample() { cdcResizeFromTwoInputs({}, rows, {SampleScaleOf(DPI)}, luminance.View(), chroma.View()); }
};

void BM_CropBacking(benchmark::State &state)
{
    Analysed page(state);
    const ConstPage firstRows = page.scan.View().Region(0, 0, page.scan.Width(), 154);
    // A copy of the first rows with memory of its own, because cdcGetBackground is given a
    // writable view to put its result in.
    DrawnPage band(firstRows);
    // The bank lives outside the loop, so each search after the first meets the state that the
    // ones before it left.
    CDCStateBank bank;
    for (auto _ : state) {
        BackingRequest request;
        request.IsLinePair = cdcIsLinePairsBGImage(page.rows.Rows(0, 90), DPI);
        request.firstRows = firstRows;
        // The backing is only as high as the nHeight that cdcGetBackground returns. The call
        // stands inside the loop, so its time is part of the measure.
        request.backing =
            band.View().Region(0, 0, band.Width(), cdcGetBackground(firstRows, band.View(), DPI, 90, 18).nHeight);
        request.resolution = DPI;
        request.bUseChroma = true;
        bool bUseLuminance = true;
        cdcFindBackgroundColor(bank, request, &bUseLuminance);
    }
}

void BM_CropColumnFaults(benchmark::State &state)
{
    const Analysed page(state);
    // One spare element at either end: the map below points at element 1, so columns -1 and nWidth
    // still fall inside the buffers. For a width of 2700 there are 2702 elements, reached as -1 to
    // 2700.
    std::vector<std::uint8_t> flags(page.rows.nWidth + 2, 255);
    std::vector<std::uint16_t> positions(flags.size());
    const CDCColumnMap columns = {flags.data() + 1, positions.data() + 1, page.rows.nWidth, 1};
    for (auto _ : state) {
        cdcDetectBGCalibrationLine(page.rows, {DPI, 20, 14}, columns);
        cdcGetBadPixels_8u(page.rows, {DPI, 13}, columns);
    }
}

void BM_CropSamples(benchmark::State &state)
{
    Analysed page(state);
    for (auto _ : state)
        page.Sample();
}

void BM_CropEdgeMap(benchmark::State &state)
{
    Analysed page(state);
    for (auto _ : state) {
        cdcGetDocEdges(page.luminance.View(), page.map.View(), ON_BLACK);
        // Colour scans take a second pass, which works on the same map as the luminance pass; for
        // gray ones the first is all there is.
        if (page.rows.IsColor())
            cdcGetDocEdgesChrominance(page.chroma.View(), page.map.View(), 18);
    }
}

void BM_CropPositionAndSkew(benchmark::State &state)
{
    const Analysed page(state);
    for (auto _ : state) {
        SkewSearch search;
        double dAngle = 0;
        // The position goes into the search that the skew step then reads, so these two calls
        // cannot change places. A fresh search each time keeps one pass from helping the next.
        cdcFindInitPositions(page.map.View(), &search.position);
        cdcGetSkewedAngle(page.map.View(), search, &dAngle);
    }
}

void Cases(benchmark::internal::Benchmark *pBenchmark)
{
    pBenchmark->ArgsProduct({{0, 1}, {1, 0}})
        ->ArgNames({"colour", "threads"})
        ->Unit(benchmark::kMillisecond)
        ->UseRealTime();
}

BENCHMARK(BM_CropBacking)->Apply(Cases);
BENCHMARK(BM_CropColumnFaults)->Apply(Cases);
BENCHMARK(BM_CropSamples)->Apply(Cases);
BENCHMARK(BM_CropEdgeMap)->Apply(Cases);
BENCHMARK(BM_CropPositionAndSkew)->Apply(Cases);

} // namespace
