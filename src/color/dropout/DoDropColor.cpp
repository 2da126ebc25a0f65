#include "color/dropout/DoDropColor.h"

#include "base/Log.h"
#include "color/dropout/Pixels.h"

#include <cmath>
#include <span>

namespace dropout
{
namespace
{
// ---- Distances ----

Triple Minus(Rgb first, Rgb second)
{
    return {first.byRed - second.byRed, first.byGreen - second.byGreen, first.byBlue - second.byBlue};
}

int Dot(const Triple &first, const Triple &second)
{
    return first[0] * second[0] + first[1] * second[1] + first[2] * second[2];
}

// There are always MAX_DROP_COLORS planes, so that the loop over them unrolls. A shorter list is filled up with its
// first plane.
struct Planes {
    std::array<ColorPlane, MAX_DROP_COLORS> list;

    constexpr int DistanceOf(int nRed, int nGreen, int nBlue, int nCap) const
    {
        int nNearest = nCap;
#pragma GCC unroll 5
        for (const ColorPlane &plane : list)
            nNearest = std::min(nNearest, plane.DistanceOf(nRed, nGreen, nBlue));
        return nNearest;
    }
};

std::optional<Planes> PlanesOf(const DropList &list, Rgb background)
{
    Planes planes;
    int nPlanes = 0;
    for (const Rgb color : std::span(list.colors).first(std::size_t(list.nCount)))
        if (const std::optional<ColorPlane> plane = PlaneThrough(background, color, list.keep))
            planes.list[nPlanes++] = *plane;
    if (nPlanes == 0)
        return {};
    std::fill(planes.list.begin() + nPlanes, planes.list.end(), planes.list[0]);
    return planes;
}

// One for each pixel of the source.
struct Distances {
    Buffer<std::uint16_t> values;
    int nWidth, nHeight;
    int nCap; // distances are capped at that of black

    std::uint16_t *Row(int y) const { return values.get() + std::ptrdiff_t(y) * nWidth; }
    std::int64_t Count() const { return std::int64_t(nWidth) * nHeight; }
};

Distances MeasureDistances(const ConstPage &src, const Planes &planes)
{
    int nCap = MAX_BINS - 1;
    for (const ColorPlane &plane : planes.list)
        nCap = std::min(nCap, std::abs(plane.nOffset >> 10));
    Distances distances{MakeRows<std::uint16_t>(src.nHeight, src.nWidth), src.nWidth, src.nHeight, nCap};
    const auto distanceOf = [=](int nRed, int nGreen, int nBlue) {
        return planes.DistanceOf(nRed, nGreen, nBlue, nCap);
    };
    if (distances.values)
        ForRows(src.nHeight, [&](int y) { MapRow(src.Row(y), distances.Row(y), src.nWidth, distanceOf); });
    return distances;
}

// ---- Limits ----

// A pixel whose distance is Max or more is full ink. Of the others, those with a distance up to min are paper.
struct InkLimits {
    int min, Max;
};

constexpr int USUAL_MIN = 11;

// The foot of a slope: the counts rise again behind it, or fall on only slowly.
bool IsValley(const Counts &counts, int nBin)
{
    const auto fall = [&](int i) { return counts[nBin + i] - counts[nBin + i + 1]; };
    const auto fallsSlowly = [&](int i) { return fall(i) > 0 && fall(i) < 1000; };
    return fall(-3) > 0 && fall(-2) > 0 && fall(-1) > 0 &&
           (fall(0) <= 0 || (fallsSlowly(0) && fallsSlowly(1) && fallsSlowly(2)));
}

// For a page with writing on less than a thousandth of it. The distance that a thousandth of the pixels exceed, nGrain,
// is then only the grain of the paper. Ink begins at twice that distance, and only black is full ink, so that a faint
// speck stays faint.
std::optional<InkLimits> LimitsOfScantWriting(const Counts &counts, int nGrain, int nCap)
{
    const InkLimits limits{std::max(USUAL_MIN, 2 * nGrain), nCap};
    const int nFarthest = BinBeyond(counts, nCap, 0, 0, 0);
    return nFarthest > limits.min ? std::optional(limits) : std::nullopt;
}

// Reads the limits from the histogram of the distances. Paper and form are taken to be 60 % of the page at least, and
// end at the next valley. The farthest thousandth of the pixels is full ink. Nothing for a page without writing.
std::optional<InkLimits> FindLimits(const Distances &distances)
{
    const Counts counts = CountValues(distances.values.get(), distances.nWidth, distances.nHeight);
    const int nBins = std::max(distances.nCap, 256);
    const int nThousandth = BinBeyond(counts, nBins - 1, 0, ShareOf(distances.Count(), 0.001), 0);
    const bool bAsFarAsBlack = nThousandth == distances.nCap;
    InkLimits limits{USUAL_MIN, bAsFarAsBlack ? nThousandth - 4 : nThousandth};
    const int nMostIsPaper = BinBeyond(counts, 0, nBins - 1, ShareOf(distances.Count(), 0.6), nBins);
    for (int nBin = std::max(nMostIsPaper, 3); nBin <= std::min(nBins - 5, (nThousandth >> 2) * 3); ++nBin)
        if (IsValley(counts, nBin)) {
            limits.min = nBin;
            break;
        }
    // A plane that passes close by black leaves no room for a ramp, but Max alone may still part ink from paper.
    if (limits.Max > limits.min || (bAsFarAsBlack && limits.Max > 2 * (nMostIsPaper + 1)))
        return limits;
    return LimitsOfScantWriting(counts, nThousandth, distances.nCap);
}

// ---- Gray results ----

// What a pixel becomes: by its distance, or by its green where it is marked as light gray.
struct InkTables {
    std::array<std::uint8_t, MAX_BINS> unmarked, marked;
    LevelTable lightGray;
};

InkTables TablesFor(const DropPass &pass, InkLimits limits)
{
    constexpr int SURELY_INK = 55;
    const auto darkened = [&](int nLevel) {
        return nLevel > pass.nDarken && nLevel < WHITE ? nLevel - pass.nDarken : nLevel;
    };
    const int nScale = ScaleOfRange(std::max(limits.Max - limits.min, 1));
    InkTables tables;
    for (int nDistance = 0; nDistance < MAX_BINS; ++nDistance) {
        const int nBeyond = nDistance - limits.min;
        const int nInk = nDistance >= limits.Max ? WHITE : std::max(nBeyond, 0) * nScale >> 10;
        const int nLevel = pass.ink == Ink::RAMP       ? darkened(WHITE - nInk)
                           : pass.ink == Ink::DISTANCE ? std::clamp(limits.Max - nBeyond, BLACK, WHITE)
                                                       : WhiteIf(nInk <= SURELY_INK);
        tables.unmarked[nDistance] = std::uint8_t(nLevel);
        tables.marked[nDistance] = std::uint8_t(pass.ink == Ink::SOLID ? WhiteIf(nInk == 0) : nLevel);
    }
    tables.lightGray = TableOf([&](int nGreen) { return pass.ink == Ink::SOLID ? BLACK : darkened(nGreen); });
    return tables;
}

void PaintInk(const ConstPage &src, const Page &gray, const Distances &distances, const DropPass &pass,
              InkLimits limits)
{
    const InkTables tables = TablesFor(pass, limits);
    const bool bMarksCount = pass.ink == Ink::SOLID || (pass.ink == Ink::RAMP && pass.nLightGray != NO_LIGHT_GRAY);
    ForRows(gray.nHeight, [&](int y) {
        const int nWidth = gray.nWidth;
        const std::uint16_t *punDistances = distances.Row(y);
        std::uint8_t *pRow = gray.Row(y);
        for (int x = 0; x < nWidth; ++x)
            pRow[x] = tables.unmarked[punDistances[x]];
        if (!bMarksCount)
            return;
        const std::uint8_t *pMarks = pass.marks.Row(y), *pRgb = src.Row(y);
        for (int x = 0; x < nWidth; ++x)
            if (pMarks[x] != MASK_OUT)
                pRow[x] =
                    pMarks[x] == pass.nLightGray ? tables.lightGray[pRgb[3 * x + 1]] : tables.marked[punDistances[x]];
    });
}

// ---- Colour results ----

void PaintColors(const ConstPage &src, const Page &rgb, const Distances &distances, int nBias, InkLimits limits)
{
    const std::array<Counts, 3> counts = CountChannels(src);
    std::array<LevelTable, 3> tables;
    for (int nChannel = 0; nChannel < 3; ++nChannel) {
        const int nWiden = nChannel == 1 ? nBias >> 2 : 0;
        const int nDark = BinBeyond(counts[nChannel], BLACK, WHITE, ShareOf(distances.Count(), 0.015), BLACK);
        const int nBright = BinBeyond(counts[nChannel], WHITE, BLACK, ShareOf(distances.Count(), 0.3), WHITE);
        tables[nChannel] = StretchTable(nDark - nWiden, nBright + nWiden);
    }
    const int nKeptFrom = (limits.Max + 2 * nBias + limits.min) >> 2;
    ForRows(rgb.nHeight, [&](int y) {
        const std::uint16_t *punDistances = distances.Row(y);
        const std::uint8_t *pFrom = src.Row(y);
        std::uint8_t *pTo = rgb.Row(y);
        std::fill_n(pTo, rgb.RowBytes(), WHITE);
        for (int x = 0, nWidth = rgb.nWidth; x < nWidth; ++x)
            if (punDistances[x] >= nKeptFrom)
                for (int nChannel = 0; nChannel < 3; ++nChannel)
                    pTo[3 * x + nChannel] = tables[nChannel][pFrom[3 * x + nChannel]];
    });
}
} // namespace

std::optional<ColorPlane> PlaneThrough(Rgb background, Rgb drop, Rgb keep)
{
    const Triple toKeep = Minus(keep, background), toDrop = Minus(drop, background);
    const std::int64_t llAlong = Dot(toKeep, toDrop), llDropSquared = Dot(toDrop, toDrop);
    if (llAlong * llAlong == llDropSquared * Dot(toKeep, toKeep)) // in integers: rounding would make up a direction
        return {};
    const double dAlong = double(llAlong) / double(llDropSquared);
    double adAcross[3];
    for (int i = 0; i < 3; ++i)
        adAcross[i] = toKeep[i] - dAlong * toDrop[i];
    const double dLength = std::sqrt(adAcross[0] * adAcross[0] + adAcross[1] * adAcross[1] + adAcross[2] * adAcross[2]);
    Triple normal;
    for (int i = 0; i < 3; ++i)
        normal[i] = int(1024 * (adAcross[i] / dLength));
    return ColorPlane{normal, Dot(normal, ChannelsOf(background))};
}

Outcome DoDropColor(const ConstPage &src, const Page &dst, const DropList &list, const DropPass &pass)
{
    QM_LOG(LOG_PLAIN, "in: Keep_R=%d , Keep_G=%d, Keep_B=%d \n", list.keep.byRed, list.keep.byGreen, list.keep.byBlue);
    QM_LOG(LOG_PLAIN, "in: BackGround_R=%d , BackGround_G=%d, BackGround_B=%d \n", pass.background.byRed,
           pass.background.byGreen, pass.background.byBlue);
    const std::optional<Planes> planes = PlanesOf(list, pass.background);
    if (!planes)
        return NOTHING_TO_DROP;
    const Distances distances = MeasureDistances(src, *planes);
    if (!distances.values)
        return NO_MEMORY;
    const std::optional<InkLimits> limits = FindLimits(distances);
    QM_LOG(LOG_PLAIN, "in: Max=%d , min=%d\n", limits ? limits->Max : 0, limits ? limits->min : USUAL_MIN);

    if (!limits)
        ForRows(dst.nHeight, [&](int y) { std::fill_n(dst.Row(y), dst.RowBytes(), WHITE); });
    else if (pass.ink == Ink::COLOR)
        PaintColors(src, dst, distances, pass.nColorBias, *limits);
    else
        PaintInk(src, dst, distances, pass, *limits);
    QM_LOG(LOG_PLAIN, "<== Out: \n");
    return SUCCESS;
}

void MaxMergeGray(const Page &page, const ConstPage &other)
{
    MergePages(page, other, [](std::uint8_t byFirst, std::uint8_t bySecond) -> std::uint8_t {
        const std::uint8_t byLighter = std::max(byFirst, bySecond);
        return byLighter < 245 ? byLighter : WHITE;
    });
}
} // namespace dropout
