// A calibration line is a bright streak that runs down the whole scan. It is found where it crosses a black backing.
// How much it brightens the document is measured on the rows in which the document is of one even tone round it. Its
// columns are left out of the samples, so that it makes no edges.
//
// It is sought near the middle of the scan only. The correction comes in powers of two of the luminance, and is left
// out where the document has too few even rows or the streak is faint.
#include "crop/samples/ColumnFaults.h"
#include "crop/samples/ColumnSearch.h"
#include "crop/samples/Pixels.h"

#include <cstdlib>
#include <numeric>
#include <optional>

namespace crop
{
namespace
{

constexpr std::uint8_t ROW_CORRECTED = 0x80;
constexpr int WEAKEST = 7;      // shift of a column, and level of a row
constexpr int LEAST_SHARE = 30; // percent of the rows that must be even
constexpr int WHOLE_SHARE = 80; // from here on all rows are corrected

// In columns.
struct Distances {
    int nSide;   // a streak is brighter than the column so far away
    int nMargin; // of its blurred edges
    int nFlank;  // beside it, to compare with
    int nSearch; // from the middle of the page
    int nEdge;   // its edges lie no further from the middle

    explicit Distances(int nDpi)
        : nSide(rd(0.04 * nDpi)), nMargin(rd(0.01 * nDpi)), nFlank(rd(0.12 * nDpi)), nSearch(rd(0.4 * nDpi)),
          nEdge(rd(0.2 * nDpi))
    {
    }
};

struct Streak {
    int nLeft, nRight; // both belong to it

    int Width() const { return nRight - nLeft + 1; }
};

std::optional<Streak> FindStreak(const SourceRows &backing, const CalibrationSearch &search, const Distances &reach)
{
    const PixelReader pixels(backing.format);
    const auto level = [&](int x) {
        int nSum = 0;
        for (int y = 0; y < backing.nHeight; ++y)
            nSum += pixels.Luminance(backing.Row(y), x);
        return RoundedMean(nSum, backing.nHeight);
    };
    const int nStep = search.nLumDiff + 16;
    const auto standsOut = [&](int x) {
        const int nLevel = level(x);
        return nLevel >= search.nBacking + nStep && (std::abs(nLevel - level(x - reach.nSide)) >= nStep ||
                                                     std::abs(nLevel - level(x + reach.nSide)) >= nStep);
    };

    const int xMiddle = backing.nWidth / 2;
    int xSeed = -1;
    for (int i = 0; i < reach.nSearch && xSeed < 0; ++i)
        xSeed = standsOut(xMiddle - i) ? xMiddle - i : standsOut(xMiddle + i) ? xMiddle + i : -1;
    const int nRoom = reach.nMargin + reach.nSide + reach.nFlank;
    if (xSeed < nRoom || xSeed >= backing.nWidth - nRoom)
        return {};

    const int nEnded = search.nBacking + rd(0.8 * search.nLumDiff);
    const auto edge = [&](int nDirection) -> std::optional<int> {
        for (int i = 1; i <= reach.nEdge; ++i)
            if (level(xSeed + i * nDirection) < nEnded)
                return xSeed + (i - 1) * nDirection;
        return {};
    };
    const std::optional<int> left = edge(-1), right = edge(1);
    if (!left || !right || *left < xMiddle - reach.nEdge || *right >= xMiddle + reach.nEdge)
        return {};
    const Streak streak = {*left, *right};
    return streak.Width() < 2 * reach.nFlank ? streak : std::optional<Streak>();
}

void SteerRound(Streak streak, const Distances &reach, const CDCColumnMap &columns)
{
    const int xFirst = streak.nLeft - reach.nMargin, xLast = streak.nRight + reach.nMargin;
    std::fill(columns.pbyPOI + xFirst, columns.pbyPOI + xLast + 1, 0);
    for (int x = xFirst; x <= xLast; ++x)
        ReplaceColumn(columns, x, reach.nSide + reach.nFlank, x - 1);
}

// Neither dark, nor white, nor colourful, and without much print.
bool IsEven(const std::uint8_t *pRow, int nWidth, const PixelReader &pixels)
{
    int nLuminance = 0, nCb = 0, nCr = 0;
    for (int x = 0; x < nWidth; ++x) {
        nLuminance += pixels.Luminance(pRow, x);
        nCb += pixels.Cb(pRow, x);
        nCr += pixels.Cr(pRow, x);
    }
    nLuminance = RoundedMean(nLuminance, nWidth);
    nCb = RoundedMean(nCb, nWidth);
    nCr = RoundedMean(nCr, nWidth);
    if (nLuminance < 80 || nLuminance > 223 || std::abs(nCb) >= 48 || std::abs(nCr) >= 48)
        return false;

    int nAlike = 0;
    for (int x = 0; x < nWidth; ++x)
        nAlike += std::abs(pixels.Luminance(pRow, x) - nLuminance) <= 31 && std::abs(pixels.Cb(pRow, x) - nCb) <= 15 &&
                  std::abs(pixels.Cr(pRow, x) - nCr) <= 15;
    return nAlike >= rd(0.85 * nWidth);
}

// From the mean levels of flank, streak and flank. The brighter the streak, the smaller the shift; 0 for no correction.
int ShiftOf(const int *pnLevels, Streak streak, const Distances &reach)
{
    const int nInside = streak.Width() - 2 * reach.nMargin;
    if (nInside < 1)
        return 0;
    const auto mean = [&](int nFrom, int nCount) {
        return RoundedMean(std::accumulate(pnLevels + nFrom, pnLevels + nFrom + nCount, 0), nCount);
    };
    const int nLeft = mean(0, reach.nFlank), nRight = mean(reach.nFlank + streak.Width(), reach.nFlank);
    const int nGain = mean(reach.nFlank + reach.nMargin, nInside) - std::max(nLeft, nRight);
    if (std::abs(nLeft - nRight) >= 20 || nGain < 8)
        return 0;
    return nGain < 12 ? 5 : nGain < 20 ? 4 : 3;
}

// Gives each row that is not corrected yet what rule makes of its two neighbours as they were. The first and the last
// row have the same one on both sides.
template <class Rule> void Spread(std::uint8_t *pRows, int nRows, int nPasses, Rule rule)
{
    for (int nPass = 0; nPass < nPasses; ++nPass)
        for (int y = 0, nAbove = pRows[1]; y < nRows; ++y) {
            const int nOwn = pRows[y];
            if (!nOwn)
                pRows[y] = std::uint8_t(rule(nAbove, y + 1 < nRows ? pRows[y + 1] : nAbove));
            nAbove = nOwn;
        }
}

void SoftenStretches(std::uint8_t *pRows, int nRows, int nDpi)
{
    Spread(pRows, nRows, rd(0.01 * nDpi), [](int nAbove, int nBelow) { return nAbove | nBelow; });
    Spread(pRows, nRows, std::max(rd(0.004 * nDpi), 1), [](int nAbove, int nBelow) {
        const int nLevel = ((nAbove & ~ROW_CORRECTED) + (nBelow & ~ROW_CORRECTED) + 1) / 2 + 1;
        return (nAbove | nBelow) && nLevel <= WEAKEST ? ROW_CORRECTED | nLevel : 0;
    });
}

// The correction fades outwards, by one shift in each margin's width.
void FillColumnTable(std::uint8_t *pColumns, int nWidth, Streak streak, int nMargin, int nShift)
{
    for (int nBand = WEAKEST - nShift; nBand >= 0; --nBand) {
        const int nBeyond = (nBand - 1) * nMargin;
        std::fill(pColumns + std::max(streak.nLeft - nBeyond, 0),
                  pColumns + std::min(streak.nRight + nBeyond + 1, nWidth), nShift + nBand);
    }
}

void PlanCorrection(const SourceRows &rows, const CalibrationSearch &search, Streak streak, const Distances &reach)
{
    const int nTop = search.top.nHeight, nRows = nTop + rows.nHeight, nTooFewRows = rd(1.6 * search.resolution.nY);
    const int xWindow = streak.nLeft - reach.nFlank, nWindow = streak.Width() + 2 * reach.nFlank;
    if (streak.Width() < rd(0.02 * search.resolution.nX) || xWindow < 0 || xWindow + nWindow >= rows.nWidth)
        return;
    const Buffer<std::uint8_t> even = MakeBufferRetry<std::uint8_t>(nRows, ZERO_FILLED);
    const Buffer<int> levels = MakeBufferRetry<int>(nWindow, ZERO_FILLED);
    if (!even || !levels)
        return;

    const PixelReader pixels(rows.format);
    int nEven = 0;
    for (int y = 0; y < nRows; ++y) {
        const std::uint8_t *pWindow = (y < nTop ? search.top.Row(y) : rows.Row(y - nTop)) + xWindow * pixels.nBytes;
        if (!IsEven(pWindow, nWindow, pixels))
            continue;
        even[y] = ROW_CORRECTED;
        ++nEven;
        for (int x = 0; x < nWindow; ++x)
            levels[x] += pixels.Luminance(pWindow, x);
    }
    const int nShare = nEven * 100 / nRows;
    if (nEven <= nTooFewRows || nShare < LEAST_SHARE)
        return;
    for (int x = 0; x < nWindow; ++x)
        levels[x] = RoundedMean(levels[x], nEven);
    const int nShift = ShiftOf(levels.get(), streak, reach);
    if (!nShift)
        return;

    const bool bAllRows = nShare >= WHOLE_SHARE;
    if (bAllRows)
        std::fill_n(even.get(), nRows, ROW_CORRECTED);
    else
        SoftenStretches(even.get(), nRows, search.resolution.nY);
    std::copy_n(even.get(), nRows, search.correction.pbyCalLOIRow - nTop);
    FillColumnTable(search.correction.pbyCalLOICol, rows.nWidth, streak, reach.nMargin, nShift + !bAllRows);
}

} // namespace

bool cdcDetectBGCalibrationLine(const SourceRows &rows, const CalibrationSearch &search, const CDCColumnMap &columns)
{
    LogScope scope(LOG_VALUES, LOG_HERE);
    const Distances reach(search.resolution.nX);
    if (!HasRoomForColumnSearch(rows, search.resolution) ||
        reach.nSearch + reach.nEdge + reach.nSide >= rows.nWidth / 2)
        return scope.Out("nDoGetCalibrationLine", false);

    QM_LOG(LOG_COM, "Detect calibration line.\n");
    const int nBackingRows = rd(0.12 * search.resolution.nY);
    std::optional<Streak> streak = FindStreak(rows.Rows(0, nBackingRows), search, reach);
    if (!streak)
        streak = FindStreak(rows.Rows(rows.nHeight - nBackingRows, nBackingRows), search, reach);
    if (streak) {
        QM_LOG(LOG_COM, "Check POIPos.\n");
        SteerRound(*streak, reach, columns);
        if (search.correction.pbyCalLOIRow)
            PlanCorrection(rows, search, *streak, reach);
    }
    return scope.Out("nDoGetCalibrationLine", streak.has_value());
}
} // namespace crop
