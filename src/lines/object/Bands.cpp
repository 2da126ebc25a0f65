/*
 * Turns the profile across a direction into bands of bins and judges which of them are lines.
 * Filtered bins above a threshold are marked in the bitmap, runs of marks become the band list,
 * and the bands are then tested against the page's pixels or measured for their gaps. The results
 * are kept in the object's projection across the lines, so the object has to be measured first.
 * After a change to the bitmap, the bands and the number of full lines are out of date until
 * FLRCountSegments runs again.
 */
#include "lines/object/Bands.h"

namespace lines
{
namespace
{
// The share of a peak that the bins of a line must exceed.
int ShareOfPeak(int iPeak, Axis axis)
{
    // The product is taken in 64 bits so that a high peak cannot overflow it. The division cuts
    // down: a peak of 55 gives 44 for horizontal lines and 49 for vertical ones.
    return int(std::int64_t(axis == HORIZONTAL ? 8 : 9) * iPeak / 10);
}

// One bin with nine tenths of the object's length is enough, and it is read from the unfiltered
// profile: a length of 205 asks for 184 pixels. The band must hold at least one bin, since the
// largest is dereferenced.
bool IsFullLine(const FLRObject &object, Axis axis, FLRRange band)
{
    const int *const pBins = object.Across(axis).profile.begin();
    return *std::max_element(pBins + band.iStart, pBins + band.iEnd + 1) >= 9 * object.Along(axis).iExtent / 10;
}

// Both ends belong to a band, hence the 1: between 3..5 and 9..12 lie 3 bins.
int GapBetween(FLRRange first, FLRRange second)
{
    return second.iStart - first.iEnd - 1;
}

struct Lengths {
    int nCount = 0, iSum = 0, iMin = 0, iMax = 0;

    void Add(int iLength)
    {
        // The first length replaces the initial 0, which would otherwise stay the minimum.
        iMin = nCount++ == 0 ? iLength : std::min(iMin, iLength);
        iMax = std::max(iMax, iLength);
        iSum += iLength;
    }
    // The mean is rounded to the nearest: lengths 3 and 4 give (1 + 7) / 2 = 4. Without lengths
    // all three are 0.
    FLRRunStats Stats() const { return {iMin, nCount ? (nCount / 2 + iSum) / nCount : 0, iMax}; }
};

Lengths InnerGaps(std::span<const FLRRange> bands)
{
    Lengths gaps;
    for (std::size_t i = 1; i < bands.size(); ++i)
        gaps.Add(GapBetween(bands[i - 1], bands[i]));
    return gaps;
}

// Shorter lines between two full ones count as part of their spacing.
int WidestSpacingOfFullLines(const FLRObject &object, Axis axis)
{
    const FLRProjection &across = object.Across(axis);
    const FLRRange *pPrevious = nullptr;
    int iWidest = 0, nMet = 0;
    for (const FLRRange &band : across.bands) {
        // A band at the last bin is left out of the number of full lines, yet may pass IsFullLine.
        // It is the last in the list, so stopping at that number keeps it out of the spacing too.
        if (nMet == across.iNumOfFullCandidateLines || !IsFullLine(object, axis, band))
            continue;
        if (pPrevious)
            iWidest = std::max(iWidest, GapBetween(*pPrevious, band));
        pPrevious = &band;
        ++nMet;
    }
    return iWidest;
}
} // namespace

void FLRMarkProfileBins(std::span<const int> profile, List<std::uint8_t> &bitmap, int iThreshold)
{
    // Peaks in bins 5 and 8 mark 4..6 and 7..9, which join into one band; peaks in 5 and 9 leave
    // bin 7 free and stay two.
    const int nBins = int(profile.size()), nReach = nBins <= 3 ? nBins : 1;
    Refill(bitmap, nBins);
    for (int i = 0; i < nBins; ++i)
        if (profile[i] > iThreshold)
            for (int j = std::max(i - nReach, 0); j <= std::min(i + nReach, nBins - 1); ++j)
                bitmap[j] = 1;
}

std::optional<FLRRange> FLRNextCandidateBand(std::span<const std::uint8_t> bitmap, int iFrom)
{
    const auto first = std::find(bitmap.begin() + iFrom, bitmap.end(), 1);
    if (first == bitmap.end())
        return {};
    // A run up to the end has no 0 behind it. The search then gives the end, and the band closes
    // at the last bin.
    return FLRRange{int(first - bitmap.begin()), int(std::find(first, bitmap.end(), 0) - bitmap.begin()) - 1};
}

void FLRClearCandidateBitmap(std::span<std::uint8_t> bitmap, FLRRange band)
{
    std::ranges::fill(bitmap.subspan(band.iStart, band.Length()), 0);
}

void FLRCountSegments(FLRObject &object, Axis axis)
{
    FLRProjection &across = object.Across(axis);
    across.bands.Clear();
    across.iNumOfFullCandidateLines = 0;
    for (int iFrom = 0; const std::optional band = FLRNextCandidateBand(across.bitmap, iFrom);) {
        // This bin is a 0 or lies just behind the bitmap, where the next search finds nothing and
        // ends the loop.
        iFrom = band->iEnd + 1;
        Need(across.bands.Add(*band));
        // A band that reaches the last bin never counts as full.
        if (band->iEnd < across.bitmap.Count() - 1 && IsFullLine(object, axis, *band))
            ++across.iNumOfFullCandidateLines;
    }
}

int FLRFindLines(FLRObject &object, Axis axis, int iThreshold)
{
    FLRProjection &across = object.Across(axis);
    // Marking reads the filtered copy, so that has to exist first. Callers that took their
    // threshold from it do not filter twice, as the result is kept.
    FLRFilterProfile(across);
    FLRMarkProfileBins(across.filtered, across.bitmap, iThreshold);
    FLRCountSegments(object, axis);
    return across.bands.Count();
}

int FLRFindRowLines(FLRObject &object, Axis axis)
{
    return FLRFindLines(object, axis, ShareOfPeak(FLRFilterProfile(object.Across(axis)), axis));
}

int FLRFindGridLines(FLRObject &object, Axis axis, const FLRParams &params)
{
    // If 4 mm are 32 pixels, a peak of 500 gives 50 and a horizontal threshold of 40; a peak of
    // 200 gives only 20, so 32 counts and the threshold is 25.
    const int iShortest = std::max(FLRFilterProfile(object.Across(axis)) / 10, params.iFourMillimetres);
    return FLRFindLines(object, axis, ShareOfPeak(iShortest, axis));
}

bool FLRHasGridPeaks(FLRObject &object, const FLRParams &params)
{
    const auto arePeaks = [&](int iFirst, int iSecond) {
        return std::min(iFirst, iSecond) >= params.iFourMillimetres &&
               std::max(iFirst, iSecond) >= params.iTenMillimetres;
    };
    // The filter raises no bin, since the wave that it takes out is nowhere deeper than the mean. So most objects need
    // not be filtered to know.
    auto &[horizontal, vertical] = object.aProjections;
    return arePeaks(horizontal.iMax, vertical.iMax) &&
           arePeaks(FLRFilterProfile(horizontal), FLRFilterProfile(vertical));
}

bool FLRTestStripLine(const FLRPage &page, const FLRObject &object, FLRRange band, Axis axis)
{
    const DirectedMap pixels(page.map, axis);
    const List<int> &shifts = object.Across(axis).shifts;
    const int iFirst = RangeOf(object, axis).iStart, iOrigin = RangeOf(object, Other(axis)).iStart;
    const int iShortest = FLRProjectLength(page.params.iMinLineLength, object.iMeasuredAngle);
    std::int64_t llInLines = 0; // positions in the stretches that have ended
    int nStretch = 0;
    for (int i = 0; i < shifts.Count(); ++i) {
        // Undoes the shift to get from bins back to the page: with origin 100 and shift 3, bins
        // 10..12 are the coordinates 107..109 at this position.
        const int iBinZero = iOrigin - shifts[i];
        if (!pixels.HasAny(iFirst + i, {iBinZero + band.iStart, iBinZero + band.iEnd}, object.byLabel)) {
            // Short stretches, such as strokes of letters, add nothing. With 800 positions and a
            // shortest line of 50, a stretch of 60 is not enough, but a second one decides at its
            // 51st position, as 8 * 111 > 800.
            llInLines += nStretch > iShortest ? nStretch : 0;
            nStretch = 0;
        } else if (++nStretch > iShortest && 8 * (llInLines + nStretch) > shifts.Count()) {
            return true;
        }
    }
    return false;
}

int FLRRejectLines(const FLRPage &page, FLRObject &object, Axis axis)
{
    FLRProjection &across = object.Across(axis);
    for (const FLRRange band : across.bands)
        if (!FLRTestStripLine(page, object, band, axis))
            FLRClearCandidateBitmap(across.bitmap, band);
    // The recount rewrites the band list, so it has to wait until the loop over that list is done.
    FLRCountSegments(object, axis);
    return across.bands.Count();
}

void FLRMeasureCandidateGaps(FLRProjection &projection)
{
    Lengths gaps = InnerGaps(projection.bands);
    const int iLastBin = projection.bitmap.Count() - 1;
    // A band that ends at the last bin adds no gap; a length of 0 would become the minimum.
    if (!projection.bands.IsEmpty() && projection.bands.Last().iEnd < iLastBin)
        gaps.Add(iLastBin - projection.bands.Last().iEnd);
    projection.iMaxGap = gaps.iMax;
    projection.iMinGap = gaps.iMin;
}

FLRRunGapStats FLRRunGapStatistics(std::span<const FLRRange> bands, int nBins)
{
    if (bands.empty())
        return {{0, 0, 0}, {nBins, nBins, nBins}};
    Lengths runs, gaps = InnerGaps(bands);
    for (const FLRRange band : bands)
        runs.Add(band.Length());
    if (bands.size() >= 3)
        return {runs.Stats(), gaps.Stats()};
    // Here an empty margin does count as a gap of 0. Bands 2..3 and 7..8 in 12 bins have the gaps
    // 3, 2 and 3, which gives {2, 8, 3}.
    gaps.Add(bands.front().iStart);
    gaps.Add(nBins - 1 - bands.back().iEnd);
    return {runs.Stats(), {gaps.iMin, gaps.iSum, gaps.iMax}};
}

bool FLRIsDenseParallelLines(const FLRObject &object, const FLRParams &params)
{
    constexpr int MOST_SHORT_LINES = 4, MOST_THICKNESSES = 12, MOST_SPACINGS = 10;
    const Axis axis = object.Along(HORIZONTAL).iExtent < object.Along(VERTICAL).iExtent ? VERTICAL : HORIZONTAL;
    const FLRProjection &across = object.Across(axis);
    const int nFull = across.iNumOfFullCandidateLines;
    // The test for full lines comes first, so the statistics below see at least one band. With a
    // thickest band of 5 bins the object may be up to 60 across.
    if (nFull < 1 || across.bands.Count() > nFull + MOST_SHORT_LINES ||
        across.iExtent > MOST_THICKNESSES * FLRRunGapStatistics(across.bands, across.bitmap.Count()).runs.iMax)
        return false;
    // A single full line has no spacing to another, so the gaps between all bands are taken, short
    // ones included.
    if (nFull == 1)
        return InnerGaps(across.bands).iMax < params.iThreeMillimetres;
    const int iSpacing = WidestSpacingOfFullLines(object, axis);
    // The widest spacing must also be more than a tenth of the extent: 60 across asks for at least
    // 7.
    return iSpacing < params.iThreeMillimetres && MOST_SPACINGS * iSpacing > across.iExtent;
}
} // namespace lines
