// The main peaks of a page's histogram of 256 levels, paper and print, and how far they reach.
#pragma once

#include "image/Page.h"

#include <cstdint>

// Finds the highest peak and how far it reaches to either side, until the counts are below it and below 0.27 % of the
// total. The flag is 1 for extents that differ by at most 6, else 0. The left extent stays as the caller has set it
// when the peak is level 0, which also stands for a histogram without peaks.
void FindProfilePeaks(const std::int32_t *plHist, std::int32_t lTotal, std::uint32_t *punSymmetric,
                      std::uint32_t *punRight, std::uint32_t *punLeft);

// The widths of two peaks, each a level and its count, down to 0.25 % of the total. Level 0 is no peak and has width 0.
// A side that reaches past the other peak counts as 100. Neither width is written when a side has no end.
void MeasureTwoPeakWidths(const std::int32_t *plHist, std::int32_t lTotal, std::int32_t lFirstLevel,
                          std::int32_t lFirstCount, std::int32_t lSecondLevel, std::int32_t lSecondCount,
                          std::int32_t *plFirstWidth, std::int32_t *plSecondWidth);

// Whether the page has one or two narrow, even peaks and no third: 1 or 0.
void DetectTwoPeakHistogram(const std::int32_t *plHist, std::int32_t lTotal, std::uint32_t *punTwoPeaks);

// Adds a region of a gray page to the histogram and to the number of pixels.
// Finds the most frequent level among the dark (up to 128) and the bright ones; where the rectangle has only one kind,
// the other is a lower peak of the histogram. 0 for level and count where there is none.
void RegionHistogramPeaks(const ConstPage &rect, std::int32_t *plHist, std::int32_t *plPixels,
                          std::int32_t *plDarkLevel, std::int32_t *plDarkCount, std::int32_t *plBrightLevel,
                          std::int32_t *plBrightCount);
