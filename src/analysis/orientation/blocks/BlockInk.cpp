// The threshold between ink and paper is the middle between their mean levels, moved aside where it would cut into the
// peak of the paper.
#include "analysis/orientation/blocks/BlockInk.h"

#include "image/BWToGray.h"
#include "image/levels/Histogram.h"
#include "image/PixelFormats.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <numeric>

namespace orientation
{
namespace
{
using Histogram = std::array<std::int32_t, 256>;

constexpr int FEWEST_SAMPLES = 10; // of ink, and of paper
constexpr int HISTOGRAM_STEP = 3;  // pixels of the plane from sample to sample; black and white counts all

ConstPage PartOfPage(const ConstPage &page, int nScale, const AOPBlock &block)
{
    // One pixel of the plane stands for nScale pixels of the page each way. Blocks at the right
    // and bottom edges are cut off there, so a part can be smaller than the plane.
    const int nSide = PLANE_SIDE * nScale;
    return page.Region(block.nLeft, block.nTop, std::min(nSide, page.nWidth - block.nLeft),
                       std::min(nSide, page.nHeight - block.nTop));
}

// The pixel size is a template constant, so that each loop has a fixed stride and vectorises well.
template <int PIXEL>
[[gnu::always_inline]] inline void WeighPixels(const std::uint8_t *pRed, int nCount, std::uint8_t *pLevels)
{
#pragma omp simd
    for (int x = 0; x < nCount; ++x)
        pLevels[x] = WeighGray(pRed[PIXEL * x], pRed[PIXEL * x + 1], pRed[PIXEL * x + 2]);
}

VECTOR_FORMS void WeighRow(const std::uint8_t *pRed, int nPixelBytes, int nCount, std::uint8_t *pLevels)
{
    if (nPixelBytes == 3)
        WeighPixels<3>(pRed, nCount, pLevels);
    else
        WeighPixels<4>(pRed, nCount, pLevels);
}

// The gray levels of every so many pixels of a block's rows.
class BlockRows
{
  public:
    // Rows of bits can only be addressed by whole bytes, so the bits ahead of the block are
    // skipped later: nLeft = 13 leaves 13 % 8 = 5.
    BlockRows(const ConstPage &page, int nScale, const AOPBlock &block)
        : part(PartOfPage(page, nScale, block)), m_nFirstBit(block.nLeft % 8)
    {
    }

    const ConstPage part;

    // Good until the next call.
    const std::uint8_t *Levels(int y, int nStep, int nCount)
    {
        const std::uint8_t *pRow = part.Row(y);
        if (part.format == Format::BW)
            return LevelsOfBits(pRow, nStep, nCount);
        const int nStride = nStep * part.PixelBytes();
        pRow += LayoutOf(part.format).nRed;
        // Gray pixels taken one by one need no copy, and the pointer leads straight into the page.
        // The other cases fill m_levels, which the next call overwrites.
        if (nStep == 1 && !part.IsColor())
            return pRow;
        if (nStep == 1)
            WeighRow(pRow, nStride, nCount, m_levels.data());
        else if (part.IsColor())
            for (int x = 0; x < nCount; ++x)
                m_levels[x] = WeighGray(pRow[x * nStride], pRow[x * nStride + 1], pRow[x * nStride + 2]);
        else
            for (int x = 0; x < nCount; ++x)
                m_levels[x] = pRow[x * nStride];
        return m_levels.data();
    }

  private:
    const std::uint8_t *LevelsOfBits(const std::uint8_t *pRow, int nStep, int nCount)
    {
        if (nStep == 1) {
            UnpackBitRow(pRow, m_nFirstBit + nCount, 0, m_levels.data());
            return &m_levels[m_nFirstBit];
        }
        // The highest bit of a byte is the leftmost pixel: bit 13 lies in byte 1 and is shifted
        // down by 7 - 5 = 2. A set bit gives 255.
        for (unsigned x = 0, unBit = m_nFirstBit; x < unsigned(nCount); ++x, unBit += nStep)
            m_levels[x] = std::uint8_t(255 * (pRow[unBit / 8] >> (7 - unBit % 8) & 1));
        return m_levels.data();
    }

    const int m_nFirstBit;
    // The 8 further bytes make room for the up to 7 bits ahead of the block, which are unpacked
    // with it at step 1.
    std::array<std::uint8_t, PLANE_SIDE + 8> m_levels;
};

Histogram CountLevels(BlockRows rows, int nScale)
{
    const bool bBits = rows.part.format == Format::BW;
    // Rounded up, so that a last, shorter step still gives its sample: 100 pixels at step 3 give
    // 34, the last at 99.
    const int nStep = bBits ? nScale : HISTOGRAM_STEP * nScale, nCount = (rows.part.nWidth + nStep - 1) / nStep;
    Histogram histogram{};
    for (int y = 0; y < rows.part.nHeight; y += nStep) {
        const std::uint8_t *pLevels = rows.Levels(y, nStep, nCount);
        if (bBits) {
            const int nWhite = std::accumulate(pLevels, pLevels + nCount, 0) / 255;
            histogram[0] += nCount - nWhite;
            histogram[255] += nWhite;
        } else {
            for (int x = 0; x < nCount; ++x)
                ++histogram[pLevels[x]];
        }
    }
    return histogram;
}

// The highest peak, and the valleys next to it.
struct MainPeak {
    int nLevel = -1; // for none
    int nValleyBelow = 0, nValleyAbove = 255;
};

// A flat top or bottom counts as its middle.
MainPeak FindMainPeak(const Histogram &counts)
{
    MainPeak peak;
    std::array<bool, 256> isValley{};
    const auto turnAt = [&](int nLevel, bool bFalls) {
        // The comparison is strict, so the lowest of equally high peaks stays, and a level without
        // samples is never a peak.
        if (!bFalls)
            isValley[nLevel] = true;
        else if (counts[nLevel] > (peak.nLevel < 0 ? 0 : counts[peak.nLevel]))
            peak.nLevel = nLevel;
    };
    int nSlope = 0, nLastChange = 0;
    for (int i = 1; i < 255; ++i) {
        if (counts[i] == counts[i - 1])
            continue;
        const int nNewSlope = counts[i] > counts[i - 1] ? 1 : -1;
        // The flat stretch runs from nLastChange to i - 1: a rise at 200 and a fall at 205 put the
        // top at (200 - 1 + 205) / 2 = 202.
        if (nNewSlope != nSlope)
            turnAt((nLastChange - 1 + i) / 2, nNewSlope < 0);
        nSlope = nNewSlope;
        nLastChange = i;
    }
    // The loop stops at 254, so the last stretch is closed here. In an empty histogram nLevel
    // stays -1.
    if (counts[254] <= counts[255] && nSlope != -1)
        turnAt((nLastChange + 255) / 2, true);
    if (counts[254] >= counts[255] && nSlope != 1)
        turnAt((nLastChange + 255) / 2, false);

    for (int i = 0; i < 256; ++i) {
        if (isValley[i] && i < peak.nLevel)
            peak.nValleyBelow = i;
        if (isValley[i] && i > peak.nLevel)
            peak.nValleyAbove = std::min(peak.nValleyAbove, i);
    }
    return peak;
}

// Where the flank of a peak stops falling, going down (-1) or up (1) the levels.
int FootOfPeak(const Histogram &counts, int nPeak, int nStep)
{
    for (int i = nPeak + nStep; i > 0 && i < 255; i += nStep) {
        const int nBefore = counts[i - nStep];
        if (counts[i] == 0)
            return i;
        // A rise ends the flank, and so does a flat stretch below half the peak that does not fall
        // again. With 100 at the peak 200, then 60, 30, 30, 30, the foot is 202.
        if (counts[i] > nBefore ||
            (counts[i] == nBefore && nBefore < counts[nPeak] / 2 && counts[i + nStep] >= nBefore))
            return i - nStep;
    }
    return nStep < 0 ? 0 : 255;
}

int EndOfPeak(const Histogram &counts, int nPeak, int nStep, int nValley)
{
    const int nFoot = FootOfPeak(counts, nPeak, nStep);
    // Where the counts do not reach zero, the peak runs into its neighbour, and its end is set
    // halfway to the valley: foot 180 and valley 160 give 170.
    return counts[nFoot] == 0 ? nFoot : (nFoot + nValley) / 2;
}

struct Split {
    int nThreshold = 128;
    bool bDarkPaper = false;
};

Split SplitBetweenMeans(const Histogram &counts)
{
    Split split;
    for (int nRound = 0; nRound < 10; ++nRound) {
        int anCount[2] = {}, anSum[2] = {};
        for (int i = 0; i < 256; ++i) {
            anCount[i >= split.nThreshold] += counts[i];
            anSum[i >= split.nThreshold] += i * counts[i];
        }
        const auto mean = [&](int nSide) { return anCount[nSide] ? anSum[nSide] / anCount[nSide] : 0; };
        // Means of 40 and 220 give 130, by which the next round divides the levels anew. An empty
        // side has mean 0, so samples at 220 alone give 110. Paper is dark when over 90% of the
        // samples lie below the threshold.
        split = {(mean(0) + mean(1)) / 2, anCount[0] > 0.9 * (anCount[0] + anCount[1])};
    }
    return split;
}

InkBand BandOfLevels(Histogram counts)
{
    // Smooths its own copy, for HasInkAndPaper needs the plain counts in block.histogram.
    SmoothHistogram(counts.data());
    SmoothHistogram(counts.data());
    const MainPeak paper = FindMainPeak(counts);
    if (paper.nLevel < 0)
        return {};
    const int nFrom = EndOfPeak(counts, paper.nLevel, -1, paper.nValleyBelow);
    const int nTo = EndOfPeak(counts, paper.nLevel, 1, paper.nValleyAbove);
    const auto [nThreshold, bDarkPaper] = SplitBetweenMeans(counts);
    const bool bCutsPaper = nFrom < nThreshold && nThreshold < nTo;
    // Both bounds are exclusive. For light paper from 180 to 240, a threshold of 190 would cut the
    // peak and moves to 180, so that ink is 0 to 179. A threshold of 150 stays.
    return bDarkPaper ? InkBand{bCutsPaper ? nTo : nThreshold, 256} : InkBand{-1, bCutsPaper ? nFrom : nThreshold};
}

bool HasInkAndPaper(const Histogram &histogram, const InkBand &band)
{
    int anSamples[2] = {};
    for (int i = 0; i < 256; ++i)
        anSamples[band.nLower < i && i < band.nUpper] += histogram[i];
    return std::min(anSamples[0], anSamples[1]) >= FEWEST_SAMPLES;
}

VECTOR_FORMS void MarkRow(const std::uint8_t *pLevels, int nCount, std::uint8_t byFirst, std::uint8_t byLast,
                          std::uint8_t byOutside, std::uint8_t *pMarks)
{
#pragma omp simd
    for (int x = 0; x < nCount; ++x)
        pMarks[x] = ((pLevels[x] >= byFirst) & (pLevels[x] <= byLast)) ^ byOutside;
}
} // namespace

void AOPBlockThresholds(const ConstPage &page, int nScale, AOPBlock &block)
{
    block.histogram = CountLevels({page, nScale, block}, nScale);
    // With two levels the more frequent one is paper: 700 black and 300 white samples make white
    // the ink. On a tie black is ink.
    if (page.format == Format::BW)
        block.band = block.histogram[0] > block.histogram[255] ? InkBand{128, 256} : InkBand{-1, 128};
    else
        block.band = BandOfLevels(block.histogram);
}

bool AOPBinarize(const ConstPage &page, int nScale, const AOPBlock &block, const InkBand &band, std::uint8_t *pPlane)
{
    if (!HasInkAndPaper(block.histogram, band))
        return false;
    const bool bBits = page.format == Format::BW;
    // Turns the exclusive bounds into inclusive bytes: -1 and 256 become 0 and 255. The check
    // above must come first, since it refuses a band without levels, whose bounds would wrap
    // around here.
    const std::uint8_t byFirst = bBits ? 0 : band.nLower + 1, byLast = bBits ? 0 : band.nUpper - 1;
    BlockRows rows(page, nScale, block);
    // Rounded down, as a remainder at the page's edge fills no whole pixel of the plane: 101
    // pixels at scale 2 give 50 columns.
    const int nColumns = rows.part.nWidth / nScale, nRows = rows.part.nHeight / nScale;
    for (int y = 1; y < PLANE_SIDE - 1; ++y) {
        std::uint8_t *pRow = pPlane + y * PLANE_SIDE;
        const int nOnPage = y < nRows ? nColumns : 0;
        if (nOnPage > 0)
            MarkRow(rows.Levels(y * nScale, nScale, nOnPage), nOnPage, byFirst, byLast, band.bInverted, pRow);
        // What lies off the page is marked like a level outside the band, so it is 1 when the band
        // is inverted. The frame is cleared after that, because the contour tracing looks at the
        // neighbours of each ink pixel and relies on an empty border.
        std::fill(pRow + nOnPage, pRow + PLANE_SIDE, band.bInverted);
        pRow[0] = pRow[PLANE_SIDE - 1] = 0;
    }
    std::fill_n(pPlane, PLANE_SIDE, 0);
    std::fill_n(pPlane + (PLANE_SIDE - 1) * PLANE_SIDE, PLANE_SIDE, 0);
    return true;
}
} // namespace orientation
