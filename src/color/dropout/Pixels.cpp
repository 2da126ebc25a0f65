/*
 * Counts how often each value occurs in a page, finds the bin where a running sum passes a limit,
 * and stretches levels through a table. The three public counts share one template that works on
 * bands of rows; CountBytes and CountValues add its three histograms into one.
 */
#include "color/dropout/Pixels.h"

#include "image/levels/GrayRows.h"

#include <atomic>

namespace dropout
{
namespace
{
// Makes three histograms, of the first, second and third value of every three. Neighbouring values are mostly equal,
// and each increment of one counter would wait for the one before, so six separate tables are counted and added up.
template <class Value>
std::array<Counts, 3> CountByThrees(const Value *pValues, int nPerRow, int nRows, std::ptrdiff_t nPitch)
{
    // Must stay a multiple of 3, so that lane % 3 is the channel. The loop for the rest of a row
    // starts at a multiple of 6, so x % LANES keeps to the same order.
    constexpr int LANES = 6;
    std::array<Counts, 3> counts = {};
    ForBands(nRows, [&](int yFrom, int yTo) {
        std::uint32_t aunLanes[LANES][MAX_BINS] = {};
        const int nCount = nPerRow;
        for (int y = yFrom; y < yTo; ++y) {
            const Value *pRow = pValues + y * nPitch;
            int x = 0;
            for (; x <= nCount - LANES; x += LANES)
                for (int nLane = 0; nLane < LANES; ++nLane)
                    ++aunLanes[nLane][pRow[x + nLane]];
            for (; x < nCount; ++x)
                ++aunLanes[x % LANES][pRow[x]];
        }
        // Bands can run at the same time, so each fills its own tables and adds them to the shared
        // ones atomically, skipping empty bins.
        for (int nLane = 0; nLane < LANES; ++nLane)
            for (int nBin = 0; nBin < MAX_BINS; ++nBin)
                if (const std::uint32_t unCount = aunLanes[nLane][nBin])
                    std::atomic_ref(counts[nLane % 3][nBin]) += unCount;
    });
    return counts;
}

Counts SumOf(const std::array<Counts, 3> &counts)
{
    Counts sum;
    for (int nBin = 0; nBin < MAX_BINS; ++nBin)
        sum[nBin] = counts[0][nBin] + counts[1][nBin] + counts[2][nBin];
    return sum;
}
} // namespace

LevelTable StretchTable(int nBlackPoint, int nWhitePoint)
{
    // This also keeps ScaleOfRange from dividing by 0.
    if (nWhitePoint <= nBlackPoint)
        return TableOf([](int nLevel) { return nLevel; });
    // Points 50 and 200 give a factor of 1740, so level 125 becomes 127; levels below 50 turn
    // negative and TableOf clamps them to 0.
    const int nScale = ScaleOfRange(nWhitePoint - nBlackPoint);
    return TableOf([=](int nLevel) { return (nLevel - nBlackPoint) * nScale >> 10; });
}

void ApplyTable(const Page &page, const LevelTable &table)
{
    ForRows(page.nHeight, [&](int y) { MapLevels(page.Row(y), page.Row(y), page.RowBytes(), table.data()); });
}

std::array<Counts, 3> CountChannels(const ConstPage &rgb)
{
    return CountByThrees(rgb.pPixels, rgb.RowBytes(), rgb.nHeight, rgb.nBytesPerLine);
}

Counts CountBytes(const ConstPage &page)
{
    return SumOf(CountChannels(page));
}

Counts CountValues(const std::uint16_t *punValues, int nWidth, int nHeight)
{
    // The pitch is in values, not bytes: the rows follow one another without a gap.
    return SumOf(CountByThrees(punValues, nWidth, nHeight, nWidth));
}

int BinBeyond(const Counts &counts, int nFrom, int nTo, std::int64_t llLimit, int nOtherwise)
{
    // nTo itself is still tried, and a sum equal to the limit is not enough: counts of 3, 4 and 5
    // with limit 7 give the third bin.
    const int nStep = nFrom <= nTo ? 1 : -1;
    std::int64_t llSum = 0;
    for (int nBin = nFrom; nBin != nTo + nStep; nBin += nStep)
        if ((llSum += counts[nBin]) > llLimit)
            return nBin;
    return nOtherwise;
}
} // namespace dropout
