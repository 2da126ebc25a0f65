// The large peaks of a page's brightness are its paper and its light backgrounds. They are taken out of the histogram
// one by one until most of the page is accounted for, and print begins below the darkest of their feet. The histogram
// is sampled at 100 dpi and blurred. It gives one threshold for the whole page, and none when no peak is large enough.
#include "color/DocumentThreshold.h"

#include "base/Threads.h"
#include "color/detection/PaperPeaks.h"
#include "color/detection/Peaks.h"
#include "color/detection/Steps.h"

#include <algorithm>
#include <numeric>

using namespace bgp;

namespace
{
constexpr int SAMPLE_DPI = 100;
constexpr int BLUR_RADIUS = 8;
constexpr PeakRule PAPER_PEAK = {.llPeakHeight = 300, .llFootHeight = 50, .llSmallestArea = 2000};
constexpr int ENOUGH_PERCENT = 60;
constexpr int TOO_MUCH_PERCENT = 90; // a further peak that brings the sum so high is the print itself

LevelHistogram CountBrightness(const ConstPage &page, const SampleGrid &grid, const NearestSamples &inPage)
{
    const PixelLayout layout = LayoutOf(page.format);
    LevelHistogram total = {};
    ForBands(grid.nHeight, [&](int yFrom, int yTo) {
        LevelHistogram counts = {};
        for (int y = yFrom; y < yTo; ++y) {
            const std::uint8_t *pRow = page.Row(inPage.rows[y]);
            for (int x = 0; x < grid.nWidth; ++x) {
                const std::uint8_t *pPixel = pRow + inPage.columns[x] * (layout.nBits / 8);
                ++counts[(pPixel[layout.nRed] + 2 * pPixel[layout.nGreen] + pPixel[layout.nBlue]) / 4];
            }
        }
        AddBandCounts(total, counts);
    });
    return total;
}

// Returns how many samples it held.
std::int64_t RemovePeak(LevelHistogram &counts, const LevelPeak &peak)
{
    const auto from = counts.begin() + std::max(peak.nLevel - peak.nBelow, 0);
    const auto to = counts.begin() + std::min(peak.nLevel + peak.nAbove, LEVEL_COUNT);
    const std::int64_t llSamples = std::accumulate(from, to, std::int64_t(0));
    std::fill(from, to, 0);
    return llSamples;
}

std::optional<int> DarkestPaperFoot(LevelHistogram counts, std::int64_t llSamples, const PaperLimits &limits)
{
    std::optional<int> darkest;
    for (std::int64_t llRemoved = 0; llRemoved * 100 / llSamples < ENOUGH_PERCENT;) {
        const std::optional<LevelPeak> peak = bgpGetCOIInfo(counts, PAPER_PEAK).largest;
        if (!peak)
            break;
        const std::int64_t llInPeak = RemovePeak(counts, *peak);
        llRemoved += llInPeak;
        const int nFoot = peak->nLevel - peak->nBelow;
        const bool bPaper =
            peak->nLevel >= limits.nPeakFrom && peak->nLevel < limits.nPeakBelow && nFoot >= limits.nFootFrom;
        if (bPaper && (!darkest || llRemoved * 100 / llSamples < TOO_MUCH_PERCENT))
            darkest = std::min(nFoot, darkest.value_or(nFoot));
        if (llInPeak == 0) // it would be found again and again
            break;
    }
    return darkest;
}

void LogThreshold(std::uint32_t unLevel, const DocumentThreshold &threshold, const LogPlace &caller)
{
    QM_LOG_FROM(unLevel, caller, "Do get threshold: %d\n", threshold.bFound);
    QM_LOG_FROM(unLevel, caller, "Threshold: %d\n", threshold.nThreshold);
}

int CheckRequest(const ConstPage &page, Resolution resolution, std::optional<int> floor, const LogPlace &caller)
{
    if (const int nMessage = CheckAnalysisPage(page, resolution, caller); nMessage != MSG_SUCCESS)
        return nMessage;
    if (floor && (*floor < 0 || *floor > 255))
        return WrongParameters(caller);
    return IsOutOfAnalysisSize(page, resolution, caller) ? MSG_NOTHINGFOUND : MSG_SUCCESS;
}
} // namespace

DocumentThreshold bgp::bgpDetectDocThreshold(const ConstPage &page, Resolution resolution, std::optional<int> floor,
                                             const PaperLimits &limits, int nDefault)
{
    const SampleGrid pageGrid(page, resolution), grid = pageGrid.At(SAMPLE_DPI);
    const NearestSamples inPage = bgpGetPosition(grid, pageGrid);
    if (!inPage)
        return {MSG_LOWMEMORY, false, nDefault};
    LevelHistogram counts = CountBrightness(page, grid, inPage);
    if (floor)
        std::fill_n(counts.begin(), *floor + 1, 0);
    const std::optional<int> foot =
        DarkestPaperFoot(bgpGaussianBlur(counts, BLUR_RADIUS), std::int64_t(grid.nWidth) * grid.nHeight, limits);
    const DocumentThreshold threshold = {MSG_SUCCESS, foot.has_value(), foot.value_or(nDefault)};
    LogThreshold(LOG_VALUES, threshold, LOG_HERE);
    return threshold;
}

DocumentThreshold QMBGPAutoThreshold(const ConstPage &page, Resolution resolution, std::optional<int> floor)
{
    LogScope scope(LOG_ENGINE, LOG_HERE, MESSAGES);
    DocumentThreshold threshold = {CheckRequest(page, resolution, floor, LOG_HERE)};
    if (threshold.nMessage == MSG_SUCCESS)
        threshold = bgpDetectDocThreshold(page, resolution, floor, {}, threshold.nThreshold);
    if (threshold.nMessage == MSG_SUCCESS)
        LogThreshold(LOG_INNER, threshold, LOG_HERE);
    scope.Out(threshold.nMessage);
    return threshold;
}
