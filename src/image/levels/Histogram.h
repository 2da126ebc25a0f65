// Histograms of 256 levels: smoothing, threshold and peaks. The peaks of a page and how far they reach are in
// image/levels/ProfilePeaks.h.
#pragma once

#include <cstdint>

// In place. The first is the strong one, ten passes with the weights 1-2-1; the second a single pass with 1-4-6-4-1,
// which loses what falls over the ends.
void SmoothHistogram(std::int32_t *plHist);
void SmoothHistogram5(std::int32_t *plHist);

// The threshold that parts the levels into the two most distinct classes (Otsu): the last level of the lower one. The
// means of both are written, unless all pixels have one level; the result is 0 then.
int HistogramStatistics(const std::int32_t *plHist, double *pdLowerMean, double *pdUpperMean);

// Lists the peaks by level, at most 128: every rise that a fall or the end follows. A flat top counts as its middle
// level. *punHighest, which may be null and is written only where there is a peak, is the first level of the highest
// top, the darkest of equal ones. A top that lasts until the end is the last level in both.
void FindHistogramPeaks(const std::int32_t *plHist, std::uint32_t *punPeaks, std::uint32_t *punCount,
                        std::uint32_t *punHighest, std::uint32_t unLevels = 256);

// Adds a histogram of lPixels pixels to another and to its total.
void AccumulateHistogram(const std::int32_t *plHist, std::int32_t lPixels, std::int32_t *plSum, std::int32_t *plTotal);
