// Measures a scan of the chart, a dark grid of 24 mm squares. The first crossing is looked for where the type of chart
// has it; from there one walk across and one down, half a square beside the lines, meet all the others. A line is the
// darkest pixel within a window on a single row or column, so it is exact to a pixel at best, and a darker speck on the
// walk is taken for the line. The chart must lie straight.
#include "base/Log.h"
#include "enhance/Magnification.h"
#include "enhance/magnification/CalibrationFiles.h"
#include "platform/Paths.h"

#include <algorithm>
#include <cmath>
#include <optional>

using namespace magnification;

namespace
{
constexpr double PITCH_MM = 24.0;

struct Seat {
    int x, y; // the search for the first crossing begins here
};

constexpr struct ChartSearch {
    int nResolution;
    int nMask;     // the search reaches so much further than half a square, less 2
    Seat seats[2]; // by type of chart
} SEARCHES[] = {
    {150, 3, {{60, 75}, {96, 110}}},    {200, 3, {{82, 102}, {128, 153}}},  {300, 5, {{101, 160}, {204, 227}}},
    {400, 7, {{140, 214}, {256, 293}}}, {600, 9, {{227, 321}, {420, 481}}},
};

struct Pitch {
    double dPixels;
    int nHalf = int(std::ceil(dPixels)) / 2;
    int nWindow = 3 * int(std::ceil(dPixels)) / 4; // from half a square on, the next line lies within so many pixels
};

// A row or a column of the scan; without pixels where the scan has none such.
struct Track {
    const std::uint8_t *pFirst = nullptr;
    std::ptrdiff_t nStep = 0;
    int nLength = 0;

    // The first of the darkest, unless all are white.
    std::optional<int> Darkest(int nFrom, int nTo) const
    {
        std::optional<int> darkest;
        for (int i = nFrom, nLevel = 255; i <= std::min(nTo, nLength - 1); ++i)
            if (pFirst[i * nStep] < nLevel) {
                nLevel = pFirst[i * nStep];
                darkest = i;
            }
        return darkest;
    }
};

Track RowOf(const ConstPage &chart, int y)
{
    return y < chart.nHeight ? Track{chart.Row(y), 1, chart.nWidth} : Track{};
}

Track ColumnOf(const ConstPage &chart, int x)
{
    return x < chart.nWidth ? Track{chart.pPixels + x, chart.nBytesPerLine, chart.nHeight} : Track{};
}

// Where the search meets nothing but white, the first line is taken to lie on the edge of the scan.
Seat InitPreprocess(const ConstPage &chart, Seat seat, int nMask, const Pitch &pitch)
{
    const LogScope scope(LOG_API, LOG_HERE, PROOFREAD_STEP);
    const int nHalf = int(pitch.dPixels) / 2, nReach = nHalf + nMask - 2;
    return {RowOf(chart, seat.y + nHalf).Darkest(seat.x, seat.x + nReach).value_or(0),
            ColumnOf(chart, seat.x + nHalf).Darkest(seat.y, seat.y + nReach).value_or(0)};
}

// The lines that cross a track. The first is the edge of the scan.
struct GridLines {
    Buffer<int> places;
    int nCount = 0;
    int nBound = 0; // a last line too near the end for the walk, or else the end of the track

    // The first that lies more than half a square on; the place itself when there is none.
    int NextAfter(int nPlace, const Pitch &pitch) const
    {
        const int *pEnd = places.get() + nCount,
                  *pNext = std::upper_bound<const int *>(places.get(), pEnd, nPlace + pitch.nHalf);
        return pNext != pEnd ? *pNext : nPlace;
    }
};

GridLines WalkLines(const Track &track, int nFirst, const Pitch &pitch)
{
    GridLines lines{MakeBuffer<int>(std::uint64_t(track.nLength / pitch.nHalf + 2), ZERO_FILLED), 1};
    if (!lines.places)
        return lines;
    int nFrom = 0;
    for (std::optional<int> line = nFirst; line;) {
        lines.places[lines.nCount++] = *line;
        nFrom = *line + pitch.nHalf;
        line = nFrom + pitch.nWindow < track.nLength ? track.Darkest(nFrom, nFrom + pitch.nWindow) : std::nullopt;
    }
    lines.nBound = track.Darkest(nFrom, track.nLength - 1).value_or(track.nLength - 1);
    return lines;
}

// A block that has no right edge to go by takes the size of the one before it, and no place.
void MeasureBlocks(const ChartBlocks &chart, const GridLines &across, const GridLines &down, const Pitch &pitch)
{
    int nWidth = 0, nHeight = 0;
    for (int i = 0; i < chart.nBlocks; ++i) {
        const int nColumn = i % across.nCount, x = across.places[nColumn], y = down.places[i / across.nCount];
        const bool bLastColumn = nColumn == across.nCount - 1;
        const bool bAtRight = x + 2 * pitch.nHalf > across.nBound, bAtBottom = y + 2 * pitch.nHalf > down.nBound;
        if (bAtRight ? bLastColumn || bAtBottom : !bLastColumn && across.places[nColumn + 1] > x) {
            nWidth = (bAtRight ? across.nBound : across.places[nColumn + 1]) - x;
            nHeight = (bAtBottom ? down.nBound : down.NextAfter(y, pitch)) - y;
            chart.Of(BIX)[i] = x;
            chart.Of(BIY)[i] = y;
        }
        chart.Of(BWX)[i] = nWidth;
        chart.Of(BHY)[i] = nHeight;
    }
}

// The standard is the whole number next to the true pitch, on the side where most blocks are.
void ComputeBlockVariationData(ChartBlocks &chart, const Pitch &pitch)
{
    const LogScope scope(LOG_API, LOG_HERE, PROOFREAD_STEP);
    const auto isLarger = [&](int nSize) { return nSize > pitch.dPixels; };
    const auto nLarger =
        std::ranges::count_if(chart.Of(BWX), isLarger) + std::ranges::count_if(chart.Of(BHY), isLarger);
    const int nStandard = int(pitch.dPixels) + (nLarger >= chart.nBlocks);
    chart.nStandardWidth = chart.nStandardHeight = nStandard;
    for (int i = 0; i < chart.nBlocks; ++i) {
        chart.Of(HVD)[i] = chart.Of(BWX)[i] - nStandard;
        chart.Of(VVD)[i] = chart.Of(BHY)[i] - nStandard;
    }
}

std::int32_t MeasureChart(ChartBlocks &blocks, const ConstPage &chart, const ChartSearch &search, int nChartType)
{
    constexpr int MIN_LINES = 3; // with the edge: fewer have no whole square between them
    const Pitch pitch{search.nResolution * (1 / 25.4) * PITCH_MM};
    const Seat first = InitPreprocess(chart, search.seats[nChartType - 1], search.nMask, pitch);
    const GridLines across = WalkLines(RowOf(chart, first.y + pitch.nHalf), first.x, pitch);
    const GridLines down = WalkLines(ColumnOf(chart, first.x + pitch.nHalf), first.y, pitch);
    if (!across.places || !down.places)
        return ERR_LOWMEMORY;
    if (across.nCount < MIN_LINES || down.nCount < MIN_LINES)
        return ERR_ENGINE;

    blocks.nColumns = across.nCount;
    blocks.nRows = down.nCount;
    blocks.nBlocks = across.nCount * down.nCount;
    if (!blocks.Allocate())
        return ERR_LOWMEMORY;
    MeasureBlocks(blocks, across, down, pitch);
    ComputeBlockVariationData(blocks, pitch);
    return 0;
}
} // namespace

std::int32_t Proofread_Main(const ConstPage &chart, int nResolution, int nChartType, const std::string &folder)
{
    const LogScope scope(LOG_API, LOG_HERE, PROOFREAD_STEP);
    if (nChartType != 1 && nChartType != 2) {
        QM_LOG_AT(LOG_API, "no chart tpye error!\n");
        return ERR_NOTSUPPORT;
    }
    const ChartSearch *pSearch = std::ranges::find(SEARCHES, nResolution, &ChartSearch::nResolution);
    if (pSearch == std::end(SEARCHES)) {
        QM_LOG_AT(LOG_API, "no support dpi!\n");
        return ERR_LOWMEMORY;
    }
    ChartBlocks blocks;
    std::int32_t lResult = MeasureChart(blocks, chart, *pSearch, nChartType);
    if (lResult != 0)
        QM_LOG_AT(LOG_API, "%s\n", lResult == ERR_LOWMEMORY ? "allocate memory failed!" : "no grid found!");
    else if (!WriteCalibration({platform::JoinPath(folder, FEEDER_NAMES.szFiles)}, nResolution, blocks))
        lResult = ERR_ENGINE;
    return lResult;
}
