// What the reduced page is made of, by the peaks of its histogram: paper alone, paper and backing, or nothing but black
// and white.
#include "analysis/blank/current/Analysis.h"

#include <cstdlib>
#include <numeric>

namespace blank
{
namespace
{
constexpr int SPIKE = 20000;      // a level with so many more pixels than its neighbours is a fill
constexpr int PEAK_DISTANCE = 10; // levels; nearer peaks are one
constexpr int BAND_INSET = 29;    // columns at either side that an edge band is not looked for in
constexpr int BRIGHT_BACKING = 171;

Histogram CountLevels(const ConstPage &gray)
{
    Histogram histogram = {};
    for (int y = 0; y < gray.nHeight; ++y)
        for (const std::uint8_t byLevel : std::span(gray.Row(y), gray.nWidth))
            ++histogram[byLevel];
    return histogram;
}

struct DarkPart {
    int nLevel; // the foot of the paper's peak
    std::int64_t llPixels;
};

DarkPart DarkPartOf(const ConstPage &band)
{
    const Histogram histogram = CountLevels(band);
    int nFoot = MostFrequentLevel(histogram);
    while (nFoot > 0 && histogram[nFoot] >= 100)
        --nFoot;
    return {nFoot, CountOfLevels(histogram, 0, nFoot + 1)};
}

// The band lies at the end of the page that has more dark pixels. There is none when these would fill four lines or
// more.
std::optional<EdgeBand> FindEdgeBand(const ConstPage &reduced)
{
    const int nColumns = reduced.nWidth - 2 * BAND_INSET;
    if (nColumns <= 0 || reduced.nHeight <= EdgeBand::LINES)
        return {};
    const DarkPart top = DarkPartOf(reduced.Region(BAND_INSET, 0, nColumns, EdgeBand::LINES));
    const DarkPart bottom =
        DarkPartOf(reduced.Region(BAND_INSET, reduced.nHeight - EdgeBand::LINES, nColumns, EdgeBand::LINES));
    if (top.llPixels == bottom.llPixels || std::max(top.llPixels, bottom.llPixels) >= 4 * reduced.nWidth)
        return {};
    return top.llPixels > bottom.llPixels ? EdgeBand{true, top.nLevel} : EdgeBand{false, bottom.nLevel};
}

void TakeAsBlackAndWhite(Tones &tones, int nBacking)
{
    tones.bAfterGrayQuality = true;
    tones.nPeaks = 2;
    tones.first.nLevel = 0;
    tones.second.nLevel = 255;
    tones.nBackLevel = nBacking < 128 ? 0 : 255;
    tones.nValley = nBacking < 128 ? 20 : 250;
}

// Removes the spikes that artificial fills, such as a filled-in backing, leave in the histogram. Returns the level of
// the brightest spike, or 255 for none.
int RemoveSpikes(Histogram &counts)
{
    if (counts[0] - counts[1] > SPIKE)
        counts[0] = std::max(counts[1] - 1, 0);
    counts[255] = counts[254];
    int nSpike = 255;
    for (int i = 1; i <= 254; ++i)
        if (counts[i] - std::max(counts[i - 1], counts[i + 1]) > SPIKE) {
            counts[i] = (counts[i - 1] + counts[i + 1]) / 2;
            nSpike = i;
        }
    return nSpike;
}

// In place, so that the left half of the window is smooth already.
void Smooth(Histogram &counts)
{
    for (int i = 2; i <= 252; ++i)
        counts[i] = std::int32_t(CountOfLevels(counts, i - 2, i + 3) / 5);
}

bool IsPeak(const Histogram &counts, int i, int nHighestBefore)
{
    const bool bPointed = i >= 2 && counts[i - 2] < counts[i - 1] && counts[i - 1] <= counts[i] &&
                          counts[i] > counts[i + 1] && counts[i + 1] > counts[i + 2];
    const bool bHighestYet =
        i >= 3 && i <= 252 && counts[i] >= nHighestBefore && counts[i] > std::max(counts[i - 3], counts[i + 3]);
    return bPointed || bHighestYet;
}

bool IsValley(const Histogram &counts, int i)
{
    return i >= 2 && counts[i - 2] >= counts[i - 1] && counts[i - 1] >= counts[i] && counts[i] <= counts[i + 1] &&
           counts[i + 1] <= counts[i + 2];
}

// A peak that lies near a known one is not counted: it replaces the peak that was found last.
void AppendPeak(Tones &tones, Peak peak)
{
    const std::array slots = {&tones.first, &tones.second, &tones.third};
    const auto isNear = [&](const Peak *pKnown) {
        return pKnown->nLevel != 0 && std::abs(pKnown->nLevel - peak.nLevel) < PEAK_DISTANCE;
    };
    if (std::ranges::none_of(slots, isNear))
        ++tones.nPeaks;
    if (tones.nPeaks <= 3)
        *slots[tones.nPeaks - 1] = peak;
}

// Adds a peak at level 0 or 1, where IsPeak cannot see one. If it is the only peak, or the fourth, it is counted but
// not stored.
void PrependPeak(Tones &tones, int nCount)
{
    ++tones.nPeaks;
    if (tones.nPeaks != 2 && tones.nPeaks != 3)
        return;
    if (tones.nPeaks == 3)
        tones.third = tones.second;
    tones.second = tones.first;
    tones.first = {1, nCount};
    tones.nValley = 0;
}

// Gives the highest count of the levels 1 to 253.
int FindPeaks(Tones &tones)
{
    const Histogram &counts = tones.histogram;
    const int nFloor = std::min(std::ranges::max(counts) / 4, 100);
    int nHighest = 0;
    for (int i = 1; i <= 253; ++i) {
        if (counts[i] > nFloor && IsPeak(counts, i, nHighest))
            AppendPeak(tones, {i, counts[i]});
        if (tones.nPeaks == 1 && tones.nValley == 0 && IsValley(counts, i))
            tones.nValley = i;
        if (counts[i] > nHighest) {
            nHighest = counts[i];
            tones.nMaxHistIndex = i;
        }
    }
    if (counts[1] > std::max({counts[0], counts[2], nFloor}))
        PrependPeak(tones, counts[1]);
    if (counts[0] > std::max({counts[1], counts[2], nFloor})) {
        PrependPeak(tones, counts[0]);
        tones.nValley = 0;
    }
    return nHighest;
}

// Of three peaks the two darker ones may be the same thing: on black backing the backing, on white the paper.
void MergeDarkerPeaks(Tones &tones, int nBacking)
{
    const Peak first = tones.first, second = tones.second;
    const int nBrighter = std::max(first.nLevel, second.nLevel);
    const bool bLopsided = std::abs(first.nCount - second.nCount) / second.nCount > 5;
    const bool bBothBacking = nBacking == 0 && (nBrighter < 20 || (nBrighter < 40 && bLopsided));
    const bool bBothPaper = nBacking == 255 && std::min(first.nLevel, second.nLevel) > 128;
    if (!bBothBacking && !bBothPaper)
        return;
    tones.nPeaks = 2;
    tones.nValley = second.nLevel + 20;
    tones.second = tones.third;
    if (first.nCount > second.nCount)
        return;
    tones.first = second;
    if (bBothPaper && tones.nValley > tones.third.nLevel)
        tones.nValley = (second.nLevel + tones.third.nLevel) / 2;
}

void LogPeaks(const Tones &tones, int nHighest)
{
    QM_LOG_AT(LOG_PLAIN, "in , FirstPeakLevel= %d\n", tones.first.nLevel);
    QM_LOG_AT(LOG_PLAIN, "in , SecondPeakLevel= %d\n", tones.second.nLevel);
    QM_LOG_AT(LOG_PLAIN, "in , ThirdPeakLevel= %d\n", tones.third.nLevel);
    QM_LOG_AT(LOG_PLAIN, "in , FirstPeakNum= %d\n", int(tones.first.nCount));
    QM_LOG_AT(LOG_PLAIN, "in , SecondPeakNum= %d\n", int(tones.second.nCount));
    QM_LOG_AT(LOG_PLAIN, "in , ThirdPeakNum= %d\n", int(tones.third.nCount));
    QM_LOG_AT(LOG_PLAIN, "in , ValleyLevel= %d\n", tones.nValley);
    QM_LOG_AT(LOG_PLAIN, "in , nMaxHistValue= %d\n", int(nHighest));
    QM_LOG_AT(LOG_PLAIN, "in , nMaxHistIndex= %d\n", tones.nMaxHistIndex);
    QM_LOG_AT(LOG_PLAIN, "in , NumOfPeak= %d\n", tones.nPeaks);
}

// The height of the page without the lines of the fill level at its end, and without the two lines before these, which
// hold the sheet's edge.
int HeightWithoutFilledLines(const ConstPage &reduced, int nFillLevel)
{
    for (int y = reduced.nHeight - 1; y >= 0; --y) {
        const std::int64_t llSum = std::accumulate(reduced.Row(y), reduced.Row(y) + reduced.nWidth, std::int64_t(0));
        if (int(double(llSum) * (1.0 / reduced.nWidth)) != nFillLevel)
            return y == reduced.nHeight - 1 ? reduced.nHeight : y - 1;
    }
    return reduced.nHeight;
}
} // namespace

std::optional<Tones> ReadTones(Page &reduced, int nBacking)
{
    Tones tones;
    Histogram &counts = tones.histogram = CountLevels(reduced);
    --counts[reduced.Row(reduced.nHeight - 1)[reduced.nWidth - 1]]; // the last pixel takes part in no step
    if (nBacking >= BRIGHT_BACKING)
        tones.edgeBand = FindEdgeBand(reduced);

    const double dPixels = double(reduced.nWidth) * reduced.nHeight;
    const auto dExtremes = double(CountOfLevels(counts, 0, 3) + CountOfLevels(counts, 235, 256));
    if (dExtremes > 0.75 * dPixels || (10.0 * counts[255] > dPixels && counts[254] >= 10))
        TakeAsBlackAndWhite(tones, nBacking);
    QM_LOG_AT(LOG_PLAIN, "in , nSize= %d\n", int(dPixels));
    QM_LOG_AT(LOG_PLAIN, "in , NumberOfExtreme= %d\n", int(dExtremes));
    QM_LOG_AT(LOG_PLAIN, "in , IsAfterGrayQualityImage= %d\n", tones.bAfterGrayQuality);
    if (tones.bAfterGrayQuality)
        return tones;

    tones.nBackgroundPeak = RemoveSpikes(counts);
    QM_LOG_AT(LOG_PLAIN, "in , BackgroundPeak= %d\n", tones.nBackgroundPeak);
    Smooth(counts);
    Smooth(counts);
    const int nHighest = FindPeaks(tones);
    if (tones.nPeaks == 0 && dExtremes <= 0.5 * dPixels)
        return {};
    if (tones.nPeaks == 0)
        TakeAsBlackAndWhite(tones, nBacking);
    if (tones.nPeaks == 3)
        MergeDarkerPeaks(tones, nBacking);
    LogPeaks(tones, nHighest);
    tones.nPaperLevel = tones.nPeaks == 1 ? tones.first.nLevel : 0;

    QM_LOG_AT(LOG_PLAIN, "in , new_height= %d\n", reduced.nHeight);
    if (tones.nBackgroundPeak != 255)
        reduced.nHeight = HeightWithoutFilledLines(reduced, tones.nBackgroundPeak);
    QM_LOG_AT(LOG_PLAIN, "in , new_height= %d\n", reduced.nHeight);
    if (reduced.IsEmpty())
        return {};

    if (counts[0] > nHighest / 2) { // so much pure black is a peak of its own
        ++tones.nPeaks;
        tones.second = tones.first;
        tones.first.nLevel = 0;
        tones.nValley = 0;
    }
    return tones;
}
} // namespace blank
