/*
 * Collects the runs of one connected object and counts them into two profiles, sheared so that
 * lines of the measured angle stand upright in their bins. The usual order is FLRObjectReset,
 * FLRExtractObject, FLRMeasureObject; the filter and the border test then work on the profiles and
 * shifts of that last measurement. Measuring again replaces these and drops the filtered maximum,
 * but leaves bitmap and bands as they were, so candidate lines have to be searched anew.
 */
#include "lines/object/Object.h"

#include "image/wt/WTFourier.h"
#include "image/wt/WTShear.h"

#include <cmath>
#include <numeric>

namespace lines
{
namespace
{
// An empty profile, and the shifts that make the lines of this angle fall into one bin each.
void StartProfile(FLRProjection &projection, int iAngle, int nBins, int nShifted)
{
    // The shear moves lines beyond the box, so the profile is longer than the box by the spread of
    // the shifts.
    Refill(projection.profile, nBins + WTShearSpread(iAngle, nShifted));
    Need(projection.shifts.Resize(nShifted));
    WTShearShifts(iAngle, nShifted, projection.shifts.begin());
    // Otherwise FLRFilterProfile would go on giving the filtered copy of the measurement before.
    projection.iFilteredMax.reset();
}

// A run moves as a whole: it raises the profile at its first bin, and lowers it again behind its last.
void CountColumns(FLRObject &object)
{
    FLRProjection &projection = object.aProjections[HORIZONTAL];
    List<int> &profile = projection.profile;
    // A run that ends in the last bin is lowered one bin further on. This spare bin takes that and
    // goes again before the sums are made.
    Need(profile.Add(0));
    for (const WTRun &run : object.runs) {
        const int iShift = projection.shifts[run.y - object.iTop] - object.iLeft;
        // For a run in bins 2..4 this adds 1 at 2 and takes 1 at 5; the running sum then gives 1
        // in bins 2 to 4. The cost is two steps a run, however long it is.
        ++profile[run.xFirst + iShift];
        --profile[run.xLast + 1 + iShift];
    }
    profile.Shorten(profile.Count() - 1);
    std::partial_sum(profile.begin(), profile.end(), profile.begin());
}

// A run falls into several bins: one for each stretch of columns that have the same shift.
void CountRows(FLRObject &object)
{
    FLRProjection &projection = object.aProjections[VERTICAL];
    const int *const pShifts = projection.shifts.begin();
    Need(object.sameShiftUntil.Resize(object.iWidth));
    int *const pUntil = object.sameShiftUntil.begin();
    pUntil[object.iWidth - 1] = object.iWidth;
    // Filled from the right, since each column takes over the end of its right neighbour's
    // stretch. Shifts 0 0 0 1 1 give 3 3 3 5 5, so a run over columns 1..4 puts 2 pixels into each
    // of two bins.
    for (int x = object.iWidth - 2; x >= 0; --x)
        pUntil[x] = pShifts[x] == pShifts[x + 1] ? pUntil[x + 1] : x + 1;

    for (const WTRun &run : object.runs) {
        int *const pBins = &projection.profile[run.y - object.iTop];
        const int xEnd = run.xLast + 1 - object.iLeft;
        for (int x = run.xFirst - object.iLeft; x < xEnd; x = pUntil[x])
            pBins[pShifts[x]] += std::min(pUntil[x], xEnd) - x;
    }
}

int Largest(const List<int> &bins)
{
    // Starting from the first bin, not from 0, also gives the right result when all bins are
    // negative, but it needs at least one bin.
    return std::reduce(bins.begin(), bins.end(), bins[0], [](int a, int b) { return std::max(a, b); });
}
} // namespace

void FLRObjectReset(FLRObject &object, WTPoint seed, std::uint8_t byLabel)
{
    object.seed = seed;
    object.byLabel = byLabel;
    object.iAnalysisType = AnalysisType::NONE;
    object.iNumOfMarkedPixels = 0;
    object.iNumOfAngles = 0;
}

void FLRExtractObject(const WTImage &map, FLRObject &object, std::uint8_t byLabel, FLRWorkArrays &work)
{
    const auto [x, y] = object.seed;
    // Box, runs and smallest side are still those of the object before until this call, as
    // FLRObjectReset does not touch them.
    object.runs.Clear();
    Need(WTExtractObject(POOL, &map, x, y, byLabel, &object, &work.aStacks[0], &work.aStacks[1], &object.runs) ==
         WT_SUCCESS);
    object.iMinSide = std::min(object.iWidth, object.iHeight);
}

void FLRRelabelObject(const WTImage &map, const FLRObject &object, std::uint8_t byLabel)
{
    for (const WTRun &run : object.runs)
        std::fill_n(map.Row(run.y) + run.xFirst, run.xLast - run.xFirst + 1, byLabel);
}

void FLRMarkBoxPixels(const WTImage &map, const FLRObject &object, std::uint8_t byMask)
{
    for (const WTRun run : object.runs) {
        std::uint8_t *const pRow = map.Row(run.y);
        for (int x = run.xFirst; x <= run.xLast; ++x)
            pRow[x] = pRow[x] & byMask ? KEPT_INK : pRow[x];
    }
}

void FLRMeasureObject(FLRObject &object, int iAngle)
{
    iAngle = object.iMeasuredAngle = WTFoldAngle(iAngle);
    // Columns are counted along the steep one of the two perpendicular directions, rows along the
    // other. At 2000, which is 2 degrees, these are 92000 and 182000.
    const int iSteep = WTIsSteep(iAngle) ? iAngle : iAngle + 90000;
    StartProfile(object.aProjections[HORIZONTAL], iSteep, object.iWidth, object.iHeight);
    StartProfile(object.aProjections[VERTICAL], iSteep + 90000, object.iHeight, object.iWidth);
    CountColumns(object);
    CountRows(object);
    for (FLRProjection &projection : object.aProjections) {
        projection.iExtent = FLRLineThickness(projection.profile, iAngle);
        projection.iMax = Largest(projection.profile);
    }
}

int FLRLineThickness(std::span<const int> profile, int iAngle)
{
    const auto first = std::ranges::find_if(profile, [](int nPixels) { return nPixels != 0; });
    // Only two empty bins in a row end the stretch: 0 3 0 4 0 0 5 gives a length of 3.
    auto end = std::adjacent_find(first, profile.end(), [](int a, int b) { return a == 0 && b == 0; });
    // Without such a pair the search runs to the end of the profile, and a single empty bin there
    // does not count. An empty profile gives 0.
    if (end != first && end[-1] == 0)
        --end;
    // The distance to the nearest axis, the same for 88000 and 92000: 2000. At 30 degrees 100 bins
    // become 115.
    const int iFromAxis = std::min(iAngle % 90000, 90000 - iAngle % 90000);
    return int(double(end - first) / std::cos(iFromAxis * WT_RADIANS) + 0.5);
}

void FLRFilterBins(std::span<int> bins)
{
    // The work arrays take their size from ORDER, so a block of 64 bins and its memory change
    // together.
    constexpr int ORDER = 6, SIZE = 1 << ORDER, KEPT_FREQUENCIES = 62;
    double adTime[2 * SIZE], adSpectrum[2 * SIZE], adCosines[SIZE], adSines[SIZE], adWork[2 * SIZE];
    WTFilterBand(bins.data(), int(bins.size()), ORDER, KEPT_FREQUENCIES,
                 {adTime, adSpectrum, adCosines, adSines, adWork});
}

int FLRFilterProfile(FLRProjection &projection)
{
    if (!projection.iFilteredMax) {
        // The filter works in place, so it gets a copy; the raw profile is still needed to tell
        // full lines.
        projection.filtered.Clear();
        Need(projection.filtered.Append(projection.profile));
        FLRFilterBins(projection.filtered);
        projection.iFilteredMax = Largest(projection.filtered);
    }
    return *projection.iFilteredMax;
}

int FLRMarkBorderContact(const WTImage &map, const FLRObject &object)
{
    int iBorderFlags = 0;
    for (const Axis axis : AXES) {
        const List<int> &shifts = object.Across(axis).shifts;
        // The shifts of a shear run steadily one way, so the largest is at one of the two ends.
        const int iShift = std::max(shifts[0], shifts.Last());
        const FLRRange box = RangeOf(object, Other(axis)), page = DirectedMap(map, axis).across;
        // A box well inside gives 1 | 4 = 5 for each axis, together 5 | 5 << 4 = 85. If only its
        // top leaves the page, the result is 86.
        const int iBits = (page.Holds(box.iStart - iShift) ? 1 : 2) | (page.Holds(box.iEnd + iShift) ? 4 : 8);
        iBorderFlags |= axis == HORIZONTAL ? iBits : iBits << 4;
    }
    return iBorderFlags;
}
} // namespace lines
