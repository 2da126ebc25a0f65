#include "lines/barcode/Barcodes.h"

#include "image/wt/WTMeasure.h"
#include "image/wt/WTShear.h"
#include "lines/object/Object.h"

#include <climits>
#include <numeric>

namespace lines
{
namespace
{
int MedianAngle(std::span<const FLRLineEntry> entries)
{
    List<int> angles;
    for (const FLRLineEntry &entry : entries)
        Need(angles.Add(entry.iAngle));
    std::ranges::sort(angles);
    return angles[angles.Count() / 2];
}

// Round the corners of all bars, each moved 16 mm both ways along the strip.
WTBox BoxOfStrip(const WTImage &map, std::span<const FLRLineEntry> entries, int iAngle)
{
    WTBox box = {INT_MAX, INT_MIN, INT_MAX, INT_MIN};
    for (const FLRLineEntry &bar : entries) {
        for (const WTPoint corner : {WTPoint{bar.iLeft, bar.iTop}, WTPoint{bar.iRight, bar.iTop},
                                     WTPoint{bar.iLeft, bar.iBottom}, WTPoint{bar.iRight, bar.iBottom}}) {
            for (const int iWay : {iAngle, iAngle + 180000}) {
                WTPoint moved;
                WTPointAlongAngle(&corner, &moved, iWay, map.wXRes);
                box = {std::min(box.iLeft, moved.x), std::max(box.iRight, moved.x), std::min(box.iTop, moved.y),
                       std::max(box.iBottom, moved.y)};
            }
        }
    }
    return Intersection(box, BoxOfMap(map));
}

int BinOf(const FLRLineRecord &record, WTPoint point)
{
    const Axis axis = WTIsSteep(record.iAngle) ? VERTICAL : HORIZONTAL;
    const auto [iAlong, iAcross] = PointOf(point.x - record.iLeft, point.y - record.iTop, axis);
    return iAlong + record.s_BinShift.Data<int>()[iAcross];
}

struct BarSizes {
    List<int> widths, pitches; // from the least to the greatest
};

// Of all listed lines in the strip's range of bars: those of one code may have come into several groups.
BarSizes SizesOfBars(std::span<const FLRLineRecord> records, const FLRLineRecord &strip)
{
    BarSizes sizes;
    List<int> places;
    for (const FLRLineRecord &record : records) {
        if (WTIsSteep(record.iAngle) != WTIsSteep(strip.iAngle))
            continue;
        for (const FLRLineEntry &line : record.entries) {
            const auto [x, y] = line.seed;
            if (!RangeOf(strip, HORIZONTAL).Holds(x) || !RangeOf(strip, VERTICAL).Holds(y))
                continue;
            if (const int iBin = BinOf(strip, line.seed); strip.bars->Holds(iBin)) {
                Need(places.Add(iBin));
                Need(sizes.widths.Add(line.iThickness));
            }
        }
    }
    std::ranges::sort(places);
    for (int i = 1; i < places.Count(); ++i)
        Need(sizes.pitches.Add(places[i] - places[i - 1]));
    std::ranges::sort(sizes.pitches);
    std::ranges::sort(sizes.widths);
    return sizes;
}

// The profile does not tell bars from the lines of a form where print stands between the lines. But bars are many, lie
// close together, cover about half of their strip, and some are much wider than others. The lines of a form are few,
// lie far apart or evenly, as in staves and combs, cover little, or are of one width.
bool AreBars(const BarSizes &sizes, int iDpi)
{
    constexpr int LEAST_BARS = 12; // of the twenty in the profile, since some may be broken
    const auto &[widths, pitches] = sizes;
    const int nBars = widths.Count(), nPitches = pitches.Count();
    if (nBars < LEAST_BARS)
        return false;
    const int iNarrow = widths[nBars / 6], iWide = widths[7 * nBars / 8];
    if (iWide < iNarrow + 2 || 3 * iWide < 5 * iNarrow) // a line's width varies by a pixel
        return false;
    const int iUsual = pitches[nPitches / 2];
    // The wide pitches do not count: where a scan has broken a fine bar, it is not listed.
    if (10 * std::accumulate(widths.begin(), widths.end(), 0) < 3 * nBars * pitches[nPitches / 4])
        return false;
    const auto isUsual = [iUsual](int iPitch) { return 6 * std::abs(iPitch - iUsual) <= iUsual; };
    const bool bEven = 4 * std::ranges::count_if(pitches, isUsual) > 3 * nPitches;
    return pitches[3 * nPitches / 4] < iDpi * 40 / 254 && (!bEven || iUsual < iDpi * 15 / 254); // 4 and 1.5 mm
}
} // namespace

FLRLineRecordList FLRBuildLineRecords(const WTImage &map, const FLRBlockListChain &chain)
{
    FLRLineRecordList records;
    for (const FLRRange group : chain.groups) {
        const std::span entries = chain.Group(group);
        if (entries.empty())
            continue;
        const int iAngle = WTFoldAngle(MedianAngle(entries) + 90000);
        Need(records.Add({BoxOfStrip(map, entries, iAngle), iAngle, entries, {}}));
    }
    return records;
}

std::optional<FLRRange> FLRFindBarRuns(std::span<const int> profile, FLRRange runLengths, int iMinGap)
{
    constexpr int LEAST_BARS = 20;
    std::int64_t llSum = 0, llAboveZero = 0;
    for (const int iBin : profile)
        if (iBin > 0)
            llSum += iBin, ++llAboveZero;
    if (llAboveZero == 0)
        return {};
    const auto isHigh = [llThreshold = 2 * llSum / (5 * llAboveZero)](int iBin) { return iBin >= llThreshold; };

    std::optional<FLRRange> found;
    FLRRange chain = {};
    int nBars = 0;
    for (auto first = std::ranges::find_if(profile, isHigh); first != profile.end();) {
        const auto end = std::find_if_not(first, profile.end(), isHigh);
        const FLRRange run = {int(first - profile.begin()), int(end - profile.begin()) - 1};
        first = std::find_if(end, profile.end(), isHigh);
        if (run.Length() > runLengths.iEnd)
            nBars = 0;
        if (!runLengths.Holds(run.Length()))
            continue;
        if (nBars == 0 || run.iStart - chain.iEnd - 1 >= iMinGap)
            nBars = 0, chain = run;
        chain.iEnd = run.iEnd;
        if (++nBars >= LEAST_BARS)
            found = {found.value_or(chain).iStart, chain.iEnd};
    }
    return found;
}

void FLRFindBarcodeRanges(const WTImage &map, std::span<FLRLineRecord> records)
{
    const int iNarrowest = map.wXRes / 254, iWidest = map.wXRes * 30 / 254; // 0.1 and 3 mm
    WTArray profile = POOL_ARRAY;
    for (FLRLineRecord &record : records) {
        const std::uint32_t unWhich = WTIsSteep(record.iAngle) ? WT_FLATPROFILE : WT_STEEPPROFILE;
        Need(WTMeasureObjectAtAngle(&map, &record, record.iAngle, ANY_MARK, &profile, &record.s_BinShift, &profile,
                                    &record.s_BinShift, unWhich) == WT_SUCCESS);
        const std::span bins(profile.Data<int>(), std::size_t(profile.iDataNumber));
        FLRFilterBins(bins);
        record.bars = FLRFindBarRuns(bins, {iNarrowest, iWidest}, iWidest);
        if (record.bars && !AreBars(SizesOfBars(records, record), map.wXRes))
            record.bars.reset();
    }
}

void FLRRestoreBarcodeLines(const WTImage &map, std::span<const FLRLineRecord> records)
{
    const int iTolerance = map.wXRes / 50; // half a millimetre: a seed may lie beside its bar's run
    FLRWorkArrays work;
    const auto relabel = [&](WTPoint seed, std::uint8_t byFrom, std::uint8_t byTo) {
        WTObjectBox box;
        Need(WTMarkConnectedPixels(POOL, &map, seed.x, seed.y, byFrom, byTo, &box, &work.aStacks[0],
                                   &work.aStacks[1]) != WT_LOWMEMORY);
    };
    for (const FLRLineRecord &record : records) {
        if (!record.bars)
            continue;
        const FLRRange bins = {record.bars->iStart - iTolerance, record.bars->iEnd + iTolerance};
        for (const FLRLineEntry &bar : record.entries) {
            if (bar.iNumOfMarkedPixels == 0 || !bins.Holds(BinOf(record, bar.seed)))
                continue;
            relabel(bar.seed, ANY_MARK, OBJECT); // a fill cannot give a label that it looks for
            relabel(bar.seed, OBJECT, KEPT_INK);
        }
    }
}
} // namespace lines
