// The backing is what the scanner sees before the paper arrives: rows that are even in themselves and like the rows
// just below. A stream that begins on blank paper from edge to edge takes that for its backing.
#include "carrier/formpaper/Detection.h"

#include <numeric>

namespace formpaper
{
namespace
{
constexpr int FEWEST_ROWS = 4;
constexpr int ALLOWANCE = 8; // levels, on top of a tolerance or of the noise that was seen
constexpr int LEAST_TOLERANCE = 16;

int MeanOf(const ConstPage &lum)
{
    std::int64_t llSum = 0;
    for (int y = 0; y < lum.nHeight; ++y)
        llSum = std::accumulate(lum.Row(y), lum.Row(y) + lum.nWidth, llSum);
    const std::int64_t llCount = std::int64_t(lum.nWidth) * lum.nHeight;
    return int((llSum + llCount / 2) / llCount);
}

bool IsEvenRow(const Area &area, int y, int nTolerance, int nRowDistance, int nLeastCount)
{
    const ConstPage row = area.lum.Region(0, y, area.lum.nWidth, 1);
    const std::uint8_t *pLum = row.pPixels, *pBelow = area.lum.Row(y + nRowDistance);
    const Backing own = {MeanOf(row), nTolerance};
    const bool bColor = area.pixels.IsColor();
    int nChanging = 0, nOff = 0;
    for (int x = 0; x < row.nWidth; ++x) {
        nChanging += bColor ? ColorsDiffer(area.Colors(x, y), area.Colors(x, y + nRowDistance), nTolerance + ALLOWANCE)
                            : std::abs(pLum[x] - pBelow[x]) >= nTolerance + ALLOWANCE;
        nOff += own.IsPaper(pLum[x]);
    }
    return nChanging < nLeastCount && nOff < nLeastCount;
}
} // namespace

std::optional<Backing> cfpDetectBackground(const Area &area, int nTolerance, int nRowDistance, int nLeastCount)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    int nEven = 0;
    while (nEven + nRowDistance < area.lum.nHeight && IsEvenRow(area, nEven, nTolerance, nRowDistance, nLeastCount))
        ++nEven;
    const ConstPage rows = area.lum.Region(0, 0, area.lum.nWidth, nEven - nRowDistance);
    if (rows.nHeight < FEWEST_ROWS) {
        QM_LOG(LOG_API, "No background.\n");
        return std::nullopt;
    }
    const int nMean = MeanOf(rows);
    int nNoise = 0;
    for (int y = 0; y < rows.nHeight; ++y)
        for (int x = 0; x < rows.nWidth; ++x)
            nNoise = std::max(nNoise, std::abs(rows.Row(y)[x] - nMean));
    return Backing{nMean, std::clamp(nNoise + ALLOWANCE, LEAST_TOLERANCE, 255)};
}
} // namespace formpaper
