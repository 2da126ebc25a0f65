// Candidate lines: the bands of bins in which the profile across the lines is high. In all of these the axis is the
// direction of the lines.
#pragma once

#include "lines/object/Object.h"

namespace lines
{
// Every bin above the threshold marks itself and its two neighbours; of three bins or fewer it marks all.
void FLRMarkProfileBins(std::span<const int> profile, List<std::uint8_t> &bitmap, int iThreshold);

// The first run of 1s that begins at this bin or later.
std::optional<FLRRange> FLRNextCandidateBand(std::span<const std::uint8_t> bitmap, int iFrom);

void FLRClearCandidateBitmap(std::span<std::uint8_t> bitmap, FLRRange band);

// Lists the bands of the bitmap, and counts those that run over nearly the whole object.
void FLRCountSegments(FLRObject &object, Axis axis);

// These three make bitmap and bands, and give their number. The first takes the threshold for the filtered profile, the
// second looks for lines about as long as the longest, the third also for the short ones of a table.
int FLRFindLines(FLRObject &object, Axis axis, int iThreshold);
int FLRFindRowLines(FLRObject &object, Axis axis);
int FLRFindGridLines(FLRObject &object, Axis axis, const FLRParams &params);

// Whether the filtered profiles have peaks of 10 mm one way and of 4 mm the other.
bool FLRHasGridPeaks(FLRObject &object, const FLRParams &params);

// Whether more than an eighth of the band lies in unbroken stretches of ink that are longer than the shortest line.
bool FLRTestStripLine(const FLRPage &page, const FLRObject &object, FLRRange band, Axis axis);

// Drops the bands that fail this test, such as those of print, and gives the number of the others.
int FLRRejectLines(const FLRPage &page, FLRObject &object, Axis axis);

// Sets iMaxGap and iMinGap. The bins behind the last band are a gap too, those before the first are not.
void FLRMeasureCandidateGaps(FLRProjection &projection);

struct FLRRunStats {
    int iMin, iMean, iMax;

    bool operator==(const FLRRunStats &) const = default;
};

struct FLRRunGapStats {
    FLRRunStats runs, gaps;
};

// With fewer than three bands the bins before the first and behind the last count as gaps, and the "mean" is the sum.
FLRRunGapStats FLRRunGapStatistics(std::span<const FLRRange> bands, int nBins);

// Whether the lines along the object's longer side are so close that they are a pattern and no form.
bool FLRIsDenseParallelLines(const FLRObject &object, const FLRParams &params);
} // namespace lines
