// Where the paper lies and which level it has, from a few samples.
#include "analysis/blank/Converters.h"
#include "analysis/blank/earlier/Steps.h"

#include <cstdio>
#include <cstdlib>
#include <numeric>

namespace blank
{
namespace
{
constexpr int CROP_SAMPLES = 30;
constexpr int BRIGHTEST_BACKING = 36;

std::int64_t SumOfBytes(const ConstPage &part)
{
    std::int64_t llSum = 0;
    const int nBytes = part.RowBytes();
    for (int y = 0; y < part.nHeight; ++y)
        llSum = std::accumulate(part.Row(y), part.Row(y) + nBytes, llSum);
    return llSum;
}

// Moves nFirst and nLast to the first and the last sample whose level(position) is brighter than backing. Without such
// a sample they stay.
template <class Level> void Narrow(int &nFirst, int &nLast, int nLength, Level level)
{
    bool bFound = false;
    for (int i = 0; i < CROP_SAMPLES; ++i)
        if (const int nAt = i * (nLength / CROP_SAMPLES); level(nAt) > BRIGHTEST_BACKING) {
            if (!std::exchange(bFound, true))
                nFirst = nAt;
            nLast = nAt;
        }
}

void LogSamples(const Bounds &found)
{
    QM_LOG(TEST_VALUES, "Upper Index istr=%d\n", found.nTop);
    QM_LOG(TEST_VALUES, "Bottom Index iend=%d\n", found.nBottom);
    QM_LOG(TEST_VALUES, "Left Index jstr=%d\n", found.nLeft);
    QM_LOG(TEST_VALUES, "Right Index jend=%d\n", found.nRight);
}

// The height of the page without the band of backing at its end: the rows that begin with the level of the page's last
// byte.
int RowsAboveBand(const ConstPage &page, int nCorner)
{
    const int nTolerance = page.IsColor() ? 0 : 1;
    for (int y = page.nHeight - 1; y > 0; --y)
        if (std::abs(page.Row(y)[0] - nCorner) > nTolerance)
            return y;
    return page.nHeight;
}

Histogram SampleLevels(const ConstPage &page, int nRows)
{
    Histogram histogram = {};
    for (int y = 0; y < nRows; y += std::max(page.nHeight / 100, 1))
        for (int x = 0; x < page.nWidth; x += std::max(page.nWidth / 100, 1))
            ++histogram[page.IsColor() ? SumOfColours<3>(page.Row(y) + 3 * x) / 3 : page.Row(y)[x]];
    return histogram;
}

// A measure of the peak's width: 3 for each distance from the peak at which the levels on both sides occur, and 58 at
// most.
int PeakWidth(const Histogram &histogram, int nPeak)
{
    for (int i = 1; i <= 20; ++i)
        if (nPeak - i <= 0 || nPeak + i >= 255 || histogram[nPeak - i] == 0 || histogram[nPeak + i] == 0)
            return 3 * (i - 1);
    return 58;
}

Ground MeasureGround(const ConstPage &page)
{
    const int nCorner = page.Row(page.nHeight - 1)[page.RowBytes() - 1];
    if (nCorner > 128)
        return {nCorner, page.nHeight};
    const int nRows = RowsAboveBand(page, nCorner);
    const Histogram histogram = SampleLevels(page, nRows);
    const auto white = histogram.end() - 1, peak = std::max_element(histogram.begin(), white);
    if (*peak <= 10 || 2 * std::accumulate(histogram.begin(), white, 0) <= *white)
        return {-1, nRows};
    const int nPeak = int(peak - histogram.begin());
    return {nPeak, nRows, PeakWidth(histogram, nPeak)};
}
} // namespace

Bounds crop(const ConstPage &page)
{
    LogScope scope(LOG_TEST, LOG_HERE, TEST_STEP);
    const Bounds whole = BoundsOf(page);
    Bounds bounds = whole;
    Narrow(bounds.nTop, bounds.nBottom, page.nHeight,
           [&](int y) { return SumOfBytes(page.Region(0, y, page.nWidth, 1)) / page.RowBytes(); });
    Narrow(bounds.nLeft, bounds.nRight, page.nWidth, // the colours of a column are added, not averaged
           [&](int x) { return SumOfBytes(page.Region(x, 0, 1, page.nHeight)) / page.nHeight; });
    LogSamples(bounds);
    if (bounds.nTop == bounds.nBottom)
        bounds = {bounds.nLeft, whole.nTop, bounds.nRight, whole.nBottom};
    else if (bounds.nLeft == bounds.nRight)
        bounds = {whole.nLeft, bounds.nTop, whole.nRight, bounds.nBottom};
    QM_LOG(TEST_VALUES, "istr=%d,iend=%d,jstr=%d,jend=%d\n", bounds.nTop, bounds.nBottom, bounds.nLeft, bounds.nRight);
    scope.OutAs("out\n");
    return bounds;
}

Ground find_ground(const ConstPage &page)
{
    LogScope scope(LOG_HELPER, LOG_HERE, HELPER_STEP);
    QM_LOG(HELPER_ARGUMENTS, "vec[128]=%d\n%22swidth=%d\n%22shigh=%d\n%22smode=%d\n", SampleByte(page), "", page.nWidth,
           "", page.nHeight, "", page.Bits());
    const Ground ground = MeasureGround(page);
    scope.OutAs("out(max=%d)\n", ground.nLevel);
    return ground;
}
} // namespace blank
