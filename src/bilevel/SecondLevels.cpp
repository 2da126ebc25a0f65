// Histograms of the second threshold method: the channel of a colour page that shows print best, and the levels that
// part print from paper.
#include "bilevel/SecondSteps.h"

#include "base/Threads.h"
#include "bilevel/SecondHistogram.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <iterator>

namespace
{
using Histogram = std::uint32_t[PEAK_HISTOGRAM];

// From peak to peak up a histogram. Each is kept or, when it is but a shoulder, merged into the one before.
struct PeakWalk {
    const Histogram &hist;
    const std::uint32_t unNoise;
    std::int32_t *const peak;
    std::int32_t *const valley; // valley[nPeaks] is the end of the last search
    int nPeaks = 0;
    int nStart = 0;
    std::uint8_t byValley = 0;

    // The search overwrites peak[nPeaks] and valley[nPeaks], so each call must be followed by Keep
    // or Merge before the next. A peak at 255 or above ends the walk and is not counted in nPeaks.
    bool Next(std::uint32_t unLeast)
    {
        const std::uint32_t unLimit = std::max(hist[valley[nPeaks]], unLeast);
        FindHistogramPeak(hist, &peak[nPeaks], &valley[nPeaks], byValley, nStart, unLimit, unNoise);
        return peak[nPeaks] < 255;
    }
    std::uint32_t Count() const { return hist[peak[nPeaks]]; }
    // Needs at least one kept peak, or the index would be -1. Both walks therefore deal with
    // nPeaks == 0 first.
    std::uint32_t ValleyCount() const { return hist[valley[nPeaks - 1]]; } // of the valley before it
    bool EndsLower() const { return hist[valley[nPeaks]] < ValleyCount(); }

    // The end of the search is copied into the next slot, because Next reads its limit there. The
    // arrays thus need one entry more than the peaks kept.
    void Keep()
    {
        byValley = std::uint8_t(valley[nPeaks]);
        nStart = valley[nPeaks] + 2;
        valley[nPeaks + 1] = valley[nPeaks];
        ++nPeaks;
    }
    // nPeaks stays, so the next search overwrites the shoulder. With the last valley at 80 and a
    // shoulder at 90 that ends at 100, moving sets the valley to 100 and resumes at 102; otherwise
    // the valley stays at 80 and the search resumes at 92.
    void Merge(bool bMoveValley)
    {
        if (bMoveValley)
            valley[nPeaks - 1] = valley[nPeaks];
        nStart = (bMoveValley ? valley[nPeaks] : peak[nPeaks]) + 2;
        byValley = std::uint8_t(valley[nPeaks - 1]);
    }
};

// Channels

struct ChannelPeaks {
    int nPeaks;
    int nMain; // the highest one that stands free
    std::int32_t peak[PAPER_PEAKS];

    // Looks at the first two entries whatever nPeaks is. With a single peak the second is what the
    // last search left there.
    bool Agrees(const ChannelPeaks &other) const
    {
        return std::abs(peak[0] - other.peak[0]) <= 15 && std::abs(peak[1] - other.peak[1]) <= 15;
    }
};

ChannelPeaks FindChannelPeaks(const Histogram &hist, std::uint32_t unNoise)
{
    ChannelPeaks result{};
    std::int32_t valley[PAPER_PEAKS]{};
    PeakWalk walk{hist, unNoise, result.peak, valley};
    while (walk.nPeaks < PAPER_PEAKS - 1 && walk.Next(0)) {
        // A peak must rise above the valley before it by at least the noise: with noise 1000 and
        // 200 pixels in the valley, 1100 is merged and 1300 kept.
        if (walk.nPeaks == 0 || walk.ValleyCount() + unNoise <= walk.Count())
            walk.Keep();
        else
            walk.Merge(walk.EndsLower());
    }
    result.nPeaks = walk.nPeaks;
    result.nMain = result.peak[0];
    // The last match wins. A peak at 120 needs its valley at 136 or higher; if none qualifies, the
    // first peak stays.
    for (int i = 0; i < walk.nPeaks; ++i)
        if (valley[i] - result.peak[i] > 15)
            result.nMain = result.peak[i];
    return result;
}

// Adds a histogram that one thread has made to the common one.
void AddHistogram(std::uint32_t *pCommon, const std::uint32_t *pOwn)
{
    // Several bands may add to the same counter at once, hence the atomic. Relaxed order will do,
    // as just the sums matter.
    for (int i = 0; i < 256; ++i)
        if (pOwn[i] != 0)
            std::atomic_ref(pCommon[i]).fetch_add(pOwn[i], std::memory_order_relaxed);
}

// The paper

struct Band {
    int nLow, nHigh;
    bool Has(std::uint8_t byLevel) const { return byLevel >= nLow && byLevel <= nHigh; }
};

Band BackingBand(const SecondPage &page)
{
    const ThresholdContext &context = page.context;
    // bkmax 0 means that no band was measured, and the single backing level stands in. Level 250
    // then gives 240 to 255 after widening and clamping.
    const int nLow = context.bkmax != 0 ? context.bkmin : page.byBacking;
    const int nHigh = context.bkmax != 0 ? context.bkmax : page.byBacking;
    return {std::max(nLow - 10, 0), std::min(nHigh + 10, 255)};
}

// The part of a row that lies between the backing at its ends.
QuickHistogram::Run SkipBacking(const std::uint8_t *pFirst, const std::uint8_t *pEnd, const Band &band)
{
    // All of 16 pixels at once, as a whole row may look like the backing.
    const auto areBacking = [&](const std::uint8_t *pPixels) {
        int nOther = 0;
        for (int i = 0; i < 16; ++i)
            nOther |= !band.Has(pPixels[i]);
        return nOther == 0;
    };
    while (pEnd - pFirst >= 16 && areBacking(pFirst))
        pFirst += 16;
    while (pFirst < pEnd && band.Has(*pFirst))
        ++pFirst;
    while (pEnd - pFirst >= 16 && areBacking(pEnd - 16))
        pEnd -= 16;
    while (pEnd > pFirst && band.Has(pEnd[-1]))
        --pEnd;
    return {pFirst, pEnd};
}

// The levels

int TallestPeak(const Histogram &hist, const std::int32_t *peak, int nFrom, int nEnd)
{
    // On a tie the lower level wins; an empty range gives nFrom.
    int nTallest = nFrom;
    for (int i = nFrom + 1; i < nEnd; ++i)
        if (hist[peak[i]] > hist[peak[nTallest]])
            nTallest = i;
    return nTallest;
}

void FindPaperPeaks(PeakWalk &walk)
{
    walk.valley[0] = 1;
    // Eight peaks at most: the last Keep writes valley[8], and valley[9] stays free for the level
    // between print and paper.
    while (walk.nPeaks < 8 && walk.Next(walk.unNoise)) {
        const int i = walk.nPeaks;
        if (i == 0) {
            walk.Keep();
            continue;
        }
        // With noise 1000 and 200 pixels in the valley, a peak of 650 is merged 12 levels above
        // it, but kept at 16 levels.
        const int nRise = walk.peak[i] - walk.valley[i - 1];
        if ((walk.Count() < walk.unNoise / 2 + walk.ValleyCount() && nRise <= 15) ||
            (walk.Count() < walk.hist[walk.peak[i - 1]] && nRise < 5))
            walk.Merge(walk.EndsLower() && walk.valley[i] < 256);
        else
            walk.Keep();
    }
}

// Down from a level to the first one that is lower than the two below it; 0 when there is none.
int FindDip(const Histogram &hist, int nFrom, std::uint32_t unTolerance)
{
    // With tolerance 0 the level must be strictly lower; 1 also accepts equal counts. Stopping at
    // 16 keeps 0 free to mean none.
    for (int i = nFrom; i >= 16; --i)
        if (hist[i] < hist[i - 1] + unTolerance && hist[i] < hist[i - 2] + unTolerance)
            return i;
    return 0;
}

// The first level below nEnd up to which there are more than unCount pixels; nEnd when there is none.
int FindShare(const Histogram &hist, int nEnd, std::uint32_t unCount)
{
    std::uint32_t unBelow = 0;
    for (int i = 0; i < nEnd; ++i) {
        unBelow += hist[i];
        if (unBelow > unCount)
            return i;
    }
    return nEnd;
}
} // namespace

// Returns 1 to 3 for the channel at byte 0 to 2 of a pixel, or 0 when none stands out. Every
// fourth row and every second pixel are counted.
int ChooseChannel(const SecondPage &page, const std::uint8_t *pPixels, std::int64_t llBytesPerLine, int nPixelBytes)
{
    const PaperRect &area = page.context.ImageArea;
    Histogram channels[3]{};
    ForBands((area.bottom - area.top + 3) / 4, [&](int yFrom, int yEnd) {
        std::uint32_t own[3][256]{};
        for (int y = yFrom; y < yEnd; ++y) {
            const std::uint8_t *const pRow = pPixels + (area.top + std::int64_t(4) * y) * llBytesPerLine;
            for (int x = area.left; x < area.right; x += 2)
                for (int i = 0; i < 3; ++i)
                    ++own[i][pRow[std::int64_t(x) * nPixelBytes + i]];
        }
        for (int i = 0; i < 3; ++i)
            AddHistogram(channels[i], own[i]);
    });

    ChannelPeaks peaks[3];
    for (int i = 0; i < 3; ++i) {
        peaks[i] = FindChannelPeaks(channels[i], std::uint32_t(area.right - area.left) / 2);
        if (peaks[i].nPeaks > 2)
            return 0;
    }
    const int nRed = peaks[0].nMain, nGreen = peaks[1].nMain, nBlue = peaks[2].nMain;
    // The main peak must lie more than 20 above one of the others, while those two have similar
    // peaks. Red 200 against green 180 is not enough, against 179 it is.
    if ((nGreen + 20 < nRed || nBlue + 20 < nRed) && peaks[1].Agrees(peaks[2]))
        return 1;
    if ((nRed + 20 < nGreen || nBlue + 20 < nGreen) && peaks[0].Agrees(peaks[2]))
        return 2;
    if ((nBlue > nRed + 20 || nBlue > nGreen + 20) && peaks[1].Agrees(peaks[0]))
        return 3;
    return 0;
}

bool MeasurePaperHistogram(SecondPage &page, std::uint32_t (&hist)[PEAK_HISTOGRAM], std::uint32_t *punTotal)
{
    const PaperRect &area = page.context.ImageArea;
    const Band band = BackingBand(page);
    // Includes the row at area.bottom if the page has it. Otherwise that row is made up for below
    // as black pixels.
    const QuickHistogram histogram(std::min(area.bottom + 1, page.nHeight) - area.top);
    if (!histogram)
        return false;
    histogram.Count(hist, [&](int y) {
        const std::uint8_t *const pRow = page.GrayRow(area.top + y);
        return SkipBacking(pRow + area.left, pRow + area.right, band);
    });
    if (area.bottom == page.nHeight && !band.Has(0)) // the area's last row lies below the page, which is black there
        hist[0] += std::uint32_t(area.right - area.left);

    // 20 million pixels of level 250 already sum to 5,000,000,000, too much for 32 bits.
    std::uint64_t ullCount = 0, ullSum = 0;
    for (int i = 0; i < 256; ++i) {
        ullCount += hist[i];
        ullSum += std::uint64_t(hist[i]) * std::uint64_t(i);
    }
    page.byMean = ullCount ? std::uint8_t(ullSum / ullCount) : 0;
    *punTotal = std::uint32_t(ullCount);
    return true;
}

void AnalyseHistogramLevels(SecondPage &page, const std::uint32_t (&hist)[PEAK_HISTOGRAM], std::uint32_t unTotal)
{
    std::int32_t(&peak)[PAPER_PEAKS] = page.context.peak;
    std::int32_t(&valley)[PAPER_PEAKS] = page.context.valley;
    // A reference: each assignment below changes the page at once.
    std::uint8_t &byBlack = page.byBlack;
    const int nSensitivity = page.context.nSensitivity;
    int nLimit = std::min<int>(page.byMean, 128);

    std::fill_n(peak, PAPER_PEAKS - 1, 0);
    PeakWalk walk{hist, unTotal / 1000, peak, valley};
    FindPaperPeaks(walk);
    const int nPeaks = walk.nPeaks, nTallest = TallestPeak(hist, peak, 0, nPeaks);
    // Both start from the raw valleys. valley[8] may be 256 here, which the later steps account
    // for.
    byBlack = std::uint8_t(valley[0]);
    valley[8] = valley[1];

    // One peak of paper and hardly any print: the black level is where the peak begins.
    if ((nTallest == 0 && valley[1] > 255) || byBlack > 127 || (nTallest == 1 && peak[1] >= 129)) {
        int nDip = FindDip(hist, peak[0], 0);
        // The second try lets nearly level stretches count as a dip. If it fails too, both levels
        // stay as they are.
        if (nDip == 0)
            nDip = FindDip(hist, peak[0], std::max(unTotal / 1000, 1u));
        if (nDip != 0)
            valley[8] = byBlack = std::uint8_t(nDip);
        if (peak[0] >= 128 && peak[1] - peak[0] < 30) {
            // This also lowers the share used further down: of 3,200,000 pixels 160,000 remain,
            // and a sixteenth of that is 10,000.
            unTotal /= 20;
            byBlack = std::uint8_t(FindShare(hist, byBlack, unTotal));
        }
        if (nPeaks <= 2 && byBlack >= 128) {
            const int nDark = FindShare(hist, 127, unTotal / 16);
            // nLimit changes along with the black level, and the choices of valley[8] and byMean
            // below depend on it.
            if (nDark < 127)
                byBlack = std::uint8_t(nLimit = nDark);
        }
    }

    // valley[9] parts print from paper.
    if (nTallest != 0) {
        // Halfway between the tallest peak and the valley before it: 100 and 220 give 160.
        valley[9] = (valley[nTallest - 1] + peak[nTallest]) / 2;
        if (nTallest == 1 && valley[2] >= 256)
            valley[8] = nLimit > valley[8] ? byBlack : nLimit;
    } else if (nPeaks > 1 && peak[TallestPeak(hist, peak, 1, nPeaks)] > 128) {
        valley[9] = 128;
    } else {
        // 256 cannot be a kept peak, so there is no second one to average with.
        valley[9] = peak[1] == 256 ? byBlack : (byBlack + peak[1]) / 2;
    }

    if (page.byBacking > 127 && nTallest == 0 && peak[0] > 127) {
        // Stays 30 below the paper's peak, but at most 127: a peak at 140 gives 110, one at 200
        // gives 127.
        valley[8] = byBlack = std::uint8_t(std::min(127, peak[0] - 30));
        if (nLimit + page.context.nSensitivityHalf > valley[0])
            page.byMean = byBlack;
    }
    if (byBlack < 127 && valley[8] >= 256)
        valley[8] = 127;
    // Moves a level close to the backing down, though not below black: with backing 200 and
    // sensitivity 20, 190 becomes 170.
    if (page.byBacking > 127 && valley[8] > 127 && valley[8] + nSensitivity > page.byBacking)
        valley[8] = std::max<int>(valley[8] - nSensitivity, byBlack);
    // Comes last, so valley[8] and valley[9] still rest on the higher black level. With the peak
    // at 40, 100 becomes 70; with it at 20, 45 stays, being under 51.
    if (byBlack > 2 * peak[0] && byBlack >= peak[0] + 31)
        byBlack = std::uint8_t((byBlack + peak[0]) / 2);
}
