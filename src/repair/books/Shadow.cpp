// Applying the gains to the page. The small map is enlarged bilinearly and smoothed along the binding with 17 taps, row
// by row: a band of rows keeps the few that it needs, and no map of the page's size is ever written.
// Gray is clipped at white. A colour pixel gets a lower gain instead, so that it keeps its hue.
#include "base/Threads.h"
#include "platform/Vectors.h"
#include "repair/books/Steps.h"

#include <algorithm>
#include <array>

namespace books
{
namespace
{
using Gain = std::uint32_t; // wide enough for the highest gain times both weights of the enlargement

constexpr int GAIN_BITS = 10;
constexpr int FRACTION_BITS = 7, ONE = 1 << FRACTION_BITS;
constexpr int REACH = 8, TAPS = 2 * REACH + 1;
constexpr Gain WEIGHTS[REACH + 1] = {12, 8, 6, 4, 2, 2, 2, 1, 1}; // by distance; all taps make 64
constexpr int WEIGHT_BITS = 6;

// A place of the page lies between two of the map.
struct Between {
    int nFirst, nSecond;
    Gain unWeight; // of the second
};

Between PlaceOf(std::int64_t llIndex, int nPageLength, int nMapLength)
{
    const std::int64_t llPlace = llIndex * nMapLength * ONE / nPageLength;
    const int nFirst = int(llPlace >> FRACTION_BITS);
    return {nFirst, std::min(nFirst + 1, nMapLength - 1), Gain(llPlace % ONE)};
}

void WidenRow(Gain *pWide, const Gain *pMapRow, const Between *pColumns, int nWidth)
{
    for (int x = 0; x < nWidth; ++x) {
        const Between column = pColumns[x];
        pWide[x] = pMapRow[column.nFirst] * (ONE - column.unWeight) + pMapRow[column.nSecond] * column.unWeight;
    }
}

VECTOR_FORMS void BlendRows(Gain *pOut, const Gain *pUpper, const Gain *pLower, Gain unWeight, int nWidth)
{
#pragma omp simd
    for (int x = 0; x < nWidth; ++x)
        pOut[x] = (pUpper[x] * (ONE - unWeight) + pLower[x] * unWeight) >> 2 * FRACTION_BITS;
}

using Taps = std::array<const Gain *, TAPS>;

VECTOR_FORMS void SmoothRow(Gain *pOut, const Taps taps, int nCount)
{
#pragma omp simd
    for (int x = 0; x < nCount; ++x) {
        Gain unSum = WEIGHTS[0] * taps[REACH][x];
#pragma GCC unroll 8
        for (int i = 1; i <= REACH; ++i)
            unSum += WEIGHTS[i] * (taps[REACH - i][x] + taps[REACH + i][x]);
        pOut[x] = unSum >> WEIGHT_BITS;
    }
}

VECTOR_FORMS void LiftGray(std::uint8_t *pRow, const Gain *pGains, int nWidth)
{
#pragma omp simd
    for (int x = 0; x < nWidth; ++x)
        pRow[x] = std::uint8_t(std::min<Gain>(pRow[x] * pGains[x] >> GAIN_BITS, 255));
}

// A gain that is too high for the brightest channel is lowered in steps of 8. The quotient of the floats is exact to
// the whole number, since its dividend has only 18 bits.
template <int BYTES> [[gnu::always_inline]] inline void LiftColors(std::uint8_t *pRow, const Gain *pGains, int nWidth)
{
    constexpr float MOST = (256 << GAIN_BITS) - 1;
#pragma omp simd
    for (std::ptrdiff_t x = 0; x < nWidth; ++x) {
        std::uint8_t *p = pRow + BYTES * x;
        const int nRed = p[0], nGreen = p[1], nBlue = p[2], nAsked = int(pGains[x]);
        const int nLimit = int(MOST / float(std::max(std::max(nRed, nGreen), std::max(nBlue, 1))));
        const int nGain = std::min(nAsked, nLimit - ((nLimit - nAsked) & 7));
        p[0] = std::uint8_t(nRed * nGain >> GAIN_BITS);
        p[1] = std::uint8_t(nGreen * nGain >> GAIN_BITS);
        p[2] = std::uint8_t(nBlue * nGain >> GAIN_BITS);
    }
}

VECTOR_FORMS void LiftRgb(std::uint8_t *pRow, const Gain *pGains, int nWidth)
{
    LiftColors<3>(pRow, pGains, nWidth);
}

// The gains of the rows of one band, asked for from top to bottom.
class GainRows
{
  public:
    static constexpr int SCRATCH_ROWS = 2 + TAPS + 1; // two widened rows of the map, the enlarged rows, the result

    GainRows(const ConstPage &page, const GainMap &map, const Between *pColumns, Gain *pScratch)
        : m_nWidth(page.nWidth), m_nHeight(page.nHeight), m_map(map), m_pColumns(pColumns), m_pScratch(pScratch)
    {
        std::ranges::fill(m_anHeld, -1);
    }

    // The eight rows or columns at both ends are not smoothed.
    const Gain *SmoothedDown(int y)
    {
        if (y < REACH || y >= m_nHeight - REACH)
            return Enlarged(y, TAPS);
        Taps taps;
        for (int i = 0; i < TAPS; ++i)
            taps[i] = Enlarged(y - REACH + i, TAPS);
        SmoothRow(Scratch(RESULT), taps, m_nWidth);
        return Scratch(RESULT);
    }

    const Gain *SmoothedAcross(int y)
    {
        const Gain *pRow = Enlarged(y, 1);
        if (m_nWidth < TAPS)
            return pRow;
        Taps taps;
        for (int i = 0; i < TAPS; ++i)
            taps[i] = pRow + i;
        Gain *pResult = Scratch(RESULT);
        std::copy_n(pRow, REACH, pResult);
        SmoothRow(pResult + REACH, taps, m_nWidth - 2 * REACH);
        std::copy_n(pRow + m_nWidth - REACH, REACH, pResult + m_nWidth - REACH);
        return pResult;
    }

  private:
    static constexpr int FIRST_ENLARGED = 2, RESULT = SCRATCH_ROWS - 1;

    Gain *Scratch(int i) const { return m_pScratch + std::ptrdiff_t(i) * m_nWidth; }

    const Gain *Widened(int yMap)
    {
        const int i = yMap % 2;
        if (std::exchange(m_anHeld[i], yMap) != yMap)
            WidenRow(Scratch(i), m_map.Row(yMap), m_pColumns, m_nWidth);
        return Scratch(i);
    }

    // In a ring of so many rows.
    const Gain *Enlarged(int y, int nRing)
    {
        const int i = FIRST_ENLARGED + y % nRing;
        if (std::exchange(m_anHeld[i], y) != y) {
            const Between rows = PlaceOf(y, m_nHeight, m_map.nHeight);
            BlendRows(Scratch(i), Widened(rows.nFirst), Widened(rows.nSecond), rows.unWeight, m_nWidth);
        }
        return Scratch(i);
    }

    const int m_nWidth, m_nHeight;
    const GainMap &m_map;
    const Between *const m_pColumns;
    Gain *const m_pScratch;
    int m_anHeld[SCRATCH_ROWS]; // the number of the row that each holds
};
} // namespace

bool BSCRemoveShadow(const Page &page, const GainMap &map, bool bVertical)
{
    constexpr int ROWS_WORTH_A_BAND = 4 * TAPS;
    const int nBands = std::clamp(page.nHeight / ROWS_WORTH_A_BAND, 1, 2 * TeamSize() - 1);
    const std::int64_t llPerBand = std::int64_t(GainRows::SCRATCH_ROWS) * page.nWidth;
    const Buffer<Between> columns = MakeBuffer<Between>(page.nWidth);
    const Buffer<Gain> scratch = MakeRows<Gain>(nBands, llPerBand);
    if (!columns || !scratch)
        return false;
    for (int x = 0; x < page.nWidth; ++x)
        columns[x] = PlaceOf(x, page.nWidth, map.nWidth);

    ForRows(nBands, [&](std::int64_t llBand) {
        GainRows rows(page, map, columns.get(), scratch.get() + llBand * llPerBand);
        for (int y = int(page.nHeight * llBand / nBands); y < page.nHeight * (llBand + 1) / nBands; ++y) {
            const Gain *pGains = bVertical ? rows.SmoothedDown(y) : rows.SmoothedAcross(y);
            if (page.format == Format::GRAY)
                LiftGray(page.Row(y), pGains, page.nWidth);
            else if (page.format == Format::RGB)
                LiftRgb(page.Row(y), pGains, page.nWidth);
            else
                LiftColors<4>(page.Row(y) + LayoutOf(page.format).nRed, pGains, page.nWidth);
        }
    });
    return true;
}
} // namespace books
