// Histograms of the second threshold method: the channel of a colour page that shows print best, and the levels that
// part print from paper.
#include "bilevel/regions/Steps.h"

#include "image/levels/LevelCounter.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

namespace bilevel
{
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

    bool Next(std::uint32_t unLeast)
    {
        const std::uint32_t unLimit = std::max(hist[valley[nPeaks]], unLeast);
        FindHistogramPeak(hist, &peak[nPeaks], &valley[nPeaks], byValley, nStart, unLimit, unNoise);
        return peak[nPeaks] < 255;
    }
    std::uint32_t Count() const { return hist[peak[nPeaks]]; }
    std::uint32_t ValleyCount() const { return hist[valley[nPeaks - 1]]; } // of the valley before it
    bool EndsLower() const { return hist[valley[nPeaks]] < ValleyCount(); }

    void Keep()
    {
        byValley = std::uint8_t(valley[nPeaks]);
        nStart = valley[nPeaks] + 2;
        valley[nPeaks + 1] = valley[nPeaks];
        ++nPeaks;
    }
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
        if (walk.nPeaks == 0 || walk.ValleyCount() + unNoise <= walk.Count())
            walk.Keep();
        else
            walk.Merge(walk.EndsLower());
    }
    result.nPeaks = walk.nPeaks;
    result.nMain = result.peak[0];
    for (int i = 0; i < walk.nPeaks; ++i)
        if (valley[i] - result.peak[i] > 15)
            result.nMain = result.peak[i];
    return result;
}

// 1 to 3, or 0 when no channel is better than all together.
int BestChannel(const Histogram (&channels)[3], std::uint32_t unNoise)
{
    ChannelPeaks peaks[3];
    for (int i = 0; i < 3; ++i) {
        peaks[i] = FindChannelPeaks(channels[i], unNoise);
        if (peaks[i].nPeaks > 2)
            return 0;
    }
    const int nRed = peaks[0].nMain, nGreen = peaks[1].nMain, nBlue = peaks[2].nMain;
    if ((nGreen + 20 < nRed || nBlue + 20 < nRed) && peaks[1].Agrees(peaks[2]))
        return 1;
    if ((nRed + 20 < nGreen || nBlue + 20 < nGreen) && peaks[0].Agrees(peaks[2]))
        return 2;
    if ((nBlue > nRed + 20 || nBlue > nGreen + 20) && peaks[1].Agrees(peaks[0]))
        return 3;
    return 0;
}

constexpr int SAMPLES = 512;

// Every second pixel, apart by channels.
template <int PIXEL_BYTES>
VECTOR_FORMS void TakeSamples(std::uint8_t (&samples)[3][SAMPLES], const std::uint8_t *__restrict pPixels, int nPixels)
{
    std::uint8_t all[3][2 * SAMPLES];
    for (int x = 0; x < nPixels; ++x)
        for (int i = 0; i < 3; ++i)
            all[i][x] = pPixels[std::int64_t(x) * PIXEL_BYTES + i];
    for (int i = 0; i < 3; ++i)
        for (int x = 0; x < SAMPLES; ++x)
            samples[i][x] = all[i][2 * x];
}

// The levels

int TallestPeak(const Histogram &hist, const std::int32_t *peak, int nFrom, int nEnd)
{
    int nTallest = nFrom;
    for (int i = nFrom + 1; i < nEnd; ++i)
        if (hist[peak[i]] > hist[peak[nTallest]])
            nTallest = i;
    return nTallest;
}

void FindPaperPeaks(PeakWalk &walk)
{
    walk.valley[0] = 1;
    while (walk.nPeaks < 8 && walk.Next(walk.unNoise)) {
        const int i = walk.nPeaks;
        if (i == 0) {
            walk.Keep();
            continue;
        }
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
    for (int i = nFrom; i >= 16; --i)
        if (hist[i] < hist[i - 1] + unTolerance && hist[i] < hist[i - 2] + unTolerance)
            return i;
    return 0;
}
} // namespace

int FindShare(const std::uint32_t *pHist, int nEnd, std::uint32_t unCount)
{
    std::uint32_t unBelow = 0;
    for (int i = 0; i < nEnd; ++i) {
        unBelow += pHist[i];
        if (unBelow > unCount)
            return i;
    }
    return nEnd;
}

int ChooseChannel(const PageStudy &page, const std::uint8_t *pPixels, std::int64_t llBytesPerLine, int nPixelBytes)
{
    const PaperRect &area = page.context.ImageArea;
    const auto pfnTake = nPixelBytes == 3 ? TakeSamples<3> : TakeSamples<4>;
    Histogram channels[3]{};
    CountRows((area.bottom - area.top + 3) / 4, {channels[0], channels[1], channels[2]},
              [&](int y, LevelCounter *pCounters) {
                  const std::uint8_t *const pRow = pPixels + (area.top + std::int64_t(4) * y) * llBytesPerLine;
                  Prefetch(pRow + 4 * llBytesPerLine, llBytesPerLine);
                  for (int x = area.left; x < area.right; x += 2 * SAMPLES) {
                      std::uint8_t samples[3][SAMPLES];
                      const int nPixels = std::min(area.right - x, 2 * SAMPLES);
                      pfnTake(samples, pRow + std::int64_t(x) * nPixelBytes, nPixels);
                      for (int i = 0; i < 3; ++i)
                          pCounters[i].Count(samples[i], samples[i] + (nPixels + 1) / 2);
                  }
              });
    return BestChannel(channels, std::uint32_t(area.right - area.left) / 2);
}

// Finds up to eight peaks and sets page.byBlack. The last two entries of valley are not valleys afterwards: valley[9]
// parts print from paper, and valley[8] is the ceiling of the dark levels that ChooseLevels (Cells.cpp) compares it
// with.
void AnalyseHistogramLevels(PageStudy &page, const std::uint32_t (&hist)[PEAK_HISTOGRAM], std::uint32_t unTotal)
{
    std::int32_t(&peak)[PAPER_PEAKS] = page.context.peak;
    std::int32_t(&valley)[PAPER_PEAKS] = page.context.valley;
    std::uint8_t &byBlack = page.byBlack;
    const int nSensitivity = page.context.nSensitivity;
    int nLimit = std::min<int>(page.byMean, 128);

    std::fill_n(peak, PAPER_PEAKS - 1, 0);
    PeakWalk walk{hist, unTotal / 1000, peak, valley};
    FindPaperPeaks(walk);
    const int nPeaks = walk.nPeaks, nTallest = TallestPeak(hist, peak, 0, nPeaks);
    page.bBlackAndWhite = hist[255] != 0 && hist[0] + hist[255] == unTotal; // the histogram may be empty
    if (nPeaks == 0) { // pure levels are no peaks, as there is nothing round them: the dark half is print
        peak[0] = 0;
        valley[0] = 127;
        peak[1] = valley[1] = 256;
    }
    byBlack = std::uint8_t(valley[0]);
    valley[8] = valley[1];

    // One peak of paper and hardly any print: the black level is where the peak begins.
    if ((nTallest == 0 && valley[1] > 255) || byBlack > 127 || (nTallest == 1 && peak[1] >= 129)) {
        int nDip = FindDip(hist, peak[0], 0);
        if (nDip == 0)
            nDip = FindDip(hist, peak[0], std::max(unTotal / 1000, 1u));
        if (nDip != 0)
            valley[8] = byBlack = std::uint8_t(nDip);
        if (peak[0] >= 128 && peak[1] - peak[0] < 30) {
            unTotal /= 20;
            byBlack = std::uint8_t(FindShare(hist, byBlack, unTotal));
        }
        if (nPeaks <= 2 && byBlack >= 128) {
            const int nDark = FindShare(hist, 127, unTotal / 16);
            if (nDark < 127)
                byBlack = std::uint8_t(nLimit = nDark);
        }
    }

    // valley[9] parts print from paper.
    if (nTallest != 0) {
        valley[9] = (valley[nTallest - 1] + peak[nTallest]) / 2;
        if (nTallest == 1 && valley[2] >= 256)
            valley[8] = nLimit > valley[8] ? byBlack : nLimit;
    } else if (nPeaks > 1 && peak[TallestPeak(hist, peak, 1, nPeaks)] > 128) {
        valley[9] = 128;
    } else {
        valley[9] = peak[1] == 256 ? byBlack : (byBlack + peak[1]) / 2;
    }

    if (page.byBacking > 127 && nTallest == 0 && peak[0] > 127) {
        valley[8] = byBlack = std::uint8_t(std::min(127, peak[0] - 30));
        if (nLimit + page.context.nSensitivityHalf > valley[0])
            page.byMean = byBlack;
    }
    if (byBlack < 127 && valley[8] >= 256)
        valley[8] = 127;
    if (page.byBacking > 127 && valley[8] > 127 && valley[8] + nSensitivity > page.byBacking)
        valley[8] = std::max<int>(valley[8] - nSensitivity, byBlack);
    if (byBlack > 2 * peak[0] && byBlack >= peak[0] + 31)
        byBlack = std::uint8_t((byBlack + peak[0]) / 2);
}
} // namespace bilevel
