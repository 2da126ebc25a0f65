// What both methods of the dynamic threshold begin with: where on the scan the paper lies, how the backing behind it
// looks, and how bright the paper is.
#pragma once

#include "Quillmarch.h"

#include <cstdint>

namespace bilevel
{
// In pixels of the page; right and bottom are one past the last. With a margin, left can be negative on a page that is
// narrower than a few margins.
struct PaperRect {
    std::int32_t left, top, right, bottom;
};

constexpr int PAPER_PEAKS = 10;

// The values that the steps of one threshold call hand on to each other. They live for the call, so that the front and
// the rear of a sheet can be worked on at the same time.
struct ThresholdContext {
    std::int32_t nSensitivity = 0; // gray levels that make an edge; 0 to 255, set before the paper is looked for
    std::int32_t nSensitivityHalf = 0;
    std::int32_t nSensitivityDouble = 0; // second method only

    // Left by DetectPaperEdge.
    std::int32_t bkmax = 0, bkmin = 0; // band of levels that the backing has; both 0: no band found
    PaperRect ImageArea{};
    std::int32_t peak[PAPER_PEAKS]{};   // levels of the peaks in the paper's histogram
    std::int32_t valley[PAPER_PEAKS]{}; // valley[i] is the one after peak[i]
};

// Counts of the levels 0 to 255. Two more that stay 0 are the neighbours of the topmost.
constexpr int PEAK_HISTOGRAM = 258;

// Finds the next peak at or after nStart and the valley after it; 256 where there is none. byValley is the valley
// before nStart, unLimit the count from which on a level can be a peak, and bumps smaller than unNoise are passed over.
void FindHistogramPeak(const std::uint32_t (&hist)[PEAK_HISTOGRAM], std::int32_t *pnPeak, std::int32_t *pnValley,
                       std::uint8_t byValley, std::int32_t nStart, std::uint32_t unLimit, std::uint32_t unNoise);

// Finds the paper, the band of the backing and the peaks. It looks at every (2 * ave)th pixel of every (2 * ave)th
// line. In the record Pixel and Line are the page with nMargin more on each side, as the second method sets them while
// it runs; nWidth and nHeight are the area that is taken when the paper comes out empty. The record's BackgroundColor
// is the caller's guess at first and afterwards the level found: 0 for none, or 16 to 255.
//
// pSamples must be zero-filled. With c = Pixel' / (2 * ave) and r = Line' / (2 * ave), both without margins, it holds
// the samples, r rows of c, right after them the area map of the same size, in which 128 marks the backing, and at
// least one more row.
//
// 0, ERR_NOTSUPPORT for pixels of other than 8, 24 or 32 bits, or SS_BLANKPAGE.
std::int32_t DetectPaperEdge(ThresholdContext &context, const std::uint8_t *pSrc, std::uint8_t *pSamples, NIDATA *pNi,
                             std::int32_t nWidth, std::int32_t nHeight, std::int32_t ave, std::int32_t nMargin);

// The mean level of the paper, and whether next to nothing on it is dark (1, else 0). 0, or with neither written
// ERR_LOWMEMORY or ERR_NOTSUPPORT.
std::int32_t GetMean(ThresholdContext &context, const std::uint8_t *pSrc, std::int32_t cx, std::int32_t cy,
                     std::uint8_t *pbyMean, std::uint8_t *pbyConvert, NIDATA *pNi);
} // namespace bilevel
