// Dirt on the glass leaves a streak down the whole scan, and beside the sheet that would pass for its side. A few
// neighbouring columns that differ from the backing most of the way down are a streak if there is backing beside them:
// no document is so narrow.
//
// The edge of a sheet that is about as light as the backing shows as such a line too, and so do the ruled lines on it.
// They end with the sheet, while dirt reaches an end of the scan that the sheet leaves free. Where a sheet begins in
// the first row, its paper may pass for the backing, and the true backing beside it then differs up to the ends of the
// scan. Without a sheet in sight such lines may be all that shows of one, and nothing is sought.
//
// What stays: a streak across a sheet, a very faint one, and one that covers less than half of the rows.
#include "crop/samples/Streaks.h"

#include <cstdlib>

namespace crop
{
namespace
{
constexpr int TESTED_ROWS = 64, END_ROWS = 8; // of the whole scan, and at each of its ends
constexpr int MOST_ON_BACKING = TESTED_ROWS / 4, LEAST_ON_STREAK = TESTED_ROWS / 2; // of them differ
constexpr int WIDEST_STREAK = CDC_SAMPLE_RESOLUTION / 10;
constexpr int LEAST_SHEET = int(CDC_LEAST_SIDE * CDC_SAMPLE_RESOLUTION);

// Adds one for each cell that differs from the backing.
void CountOffBacking(const std::uint8_t *pLuminance, const std::uint8_t *pChroma, std::uint8_t *pbyCounts, int nWidth,
                     int nLevel, int nLumDiff, int nChrDiff)
{
#pragma omp simd
    for (int x = 0; x < nWidth; ++x)
        pbyCounts[x] += (std::abs(pLuminance[x] - nLevel) > nLumDiff) | (pChroma[x] > nChrDiff);
}

// A slanting line fades out: its outer columns differ in fewer rows than those within. Upright ones may seem to on one
// side, where dirt is hardly darker or lighter than the backing. At the rim of the scan there is no other side to ask.
bool IsUpright(const std::uint8_t *pbyCounts, const std::uint8_t *pbyEnd, bool bAtRim)
{
    const int nMost = *std::max_element(pbyCounts, pbyEnd);
    const auto [nLess, nMore] = std::minmax({int(pbyCounts[0]), int(pbyEnd[-1])});
    return nMost >= LEAST_ON_STREAK && 4 * (bAtRim ? nLess : nMore) >= 3 * nMost;
}

// Whether a streak reaches an end of the scan where nothing wider lies. Beside the edge of a sheet, noise makes single
// rows differ, and an uneven backing differs next to it, too.
bool ReachesFreeEnd(const std::uint8_t *pbyCounts, int nWidth, int xFirst, int xEnd)
{
    const std::uint8_t *const pbyEnd = pbyCounts + nWidth;
    const int nBeside = pbyCounts[xFirst >= 2 ? xFirst - 2 : xEnd + 1];
    return *std::max_element(pbyCounts + xFirst, pbyCounts + xEnd) >= nBeside + END_ROWS / 2 &&
           std::search_n(pbyCounts, pbyEnd, WIDEST_STREAK + 1, END_ROWS / 2, std::greater_equal<int>()) == pbyEnd;
}

class Scan
{
  public:
    // Without chroma the luminance stands in for it, and never differs.
    Scan(const Page &luminance, const Page &chroma, const CDCBacking &backing)
        : m_luminance(luminance), m_chroma(chroma ? chroma : luminance), m_nLevel(backing.backgroundVal),
          m_nLumDiff(backing.BackgroundLumDiff), m_nChrDiff(chroma ? backing.BackgroundChrDiff : 255)
    {
    }

    void CountRow(int y, std::uint8_t *pbyCounts) const
    {
        CountOffBacking(m_luminance.Row(y), m_chroma.Row(y), pbyCounts, m_luminance.nWidth, m_nLevel, m_nLumDiff,
                        m_nChrDiff);
    }

    // With its soft edges.
    void PaintOver(int xFirst, int xEnd) const
    {
        const int nWidth = m_luminance.nWidth, xLeft = xFirst - 2, xRight = xEnd + 1;
        for (const Page &sample : {m_luminance, m_chroma})
            for (int y = 0; y < sample.nHeight; ++y) {
                std::uint8_t *pRow = sample.Row(y);
                std::fill(pRow + std::max(xLeft + 1, 0), pRow + std::min(xRight, nWidth),
                          pRow[xLeft >= 0 ? xLeft : xRight]);
            }
    }

  private:
    Page m_luminance, m_chroma;
    int m_nLevel, m_nLumDiff, m_nChrDiff;
};
} // namespace

int PaintOverStreaks(const Page &luminance, const Page &chroma, const CDCBacking &backing)
{
    if (!backing.nDoGetBackground)
        return MSG_SUCCESS;
    const int nWidth = luminance.nWidth, nHeight = luminance.nHeight, nColumns = nWidth + 2;
    const Buffer<std::uint8_t> counts = MakeBufferRetry<std::uint8_t>(3 * nColumns, ZERO_FILLED);
    if (!counts)
        return cdcNoMemory(LOG_HERE, 3 * nColumns);
    std::uint8_t *const pbyOff = counts.get(), *const pbyTop = pbyOff + nColumns, *const pbyBottom = pbyTop + nColumns;
    const Scan scan(luminance, chroma, backing);
    for (int i = 0; i < TESTED_ROWS; ++i)
        scan.CountRow(nHeight * i / TESTED_ROWS, pbyOff);
    for (int i = 0; i < std::min(END_ROWS, nHeight); ++i) {
        scan.CountRow(i, pbyTop);
        scan.CountRow(nHeight - 1 - i, pbyBottom);
    }

    if (std::search_n(pbyOff, pbyOff + nWidth, LEAST_SHEET, LEAST_ON_STREAK, std::greater<int>()) == pbyOff + nWidth)
        return MSG_SUCCESS;
    for (int x = 0, xEnd; x < nWidth; x = xEnd) {
        xEnd = x + 1;
        if (pbyOff[x] <= MOST_ON_BACKING)
            continue;
        while (std::max(pbyOff[xEnd], pbyOff[xEnd + 1]) > MOST_ON_BACKING) // two columns of backing end it
            ++xEnd;
        const bool bAtRim = x == 0 || xEnd == nWidth;
        if (xEnd - x <= WIDEST_STREAK && IsUpright(pbyOff + x, pbyOff + xEnd, bAtRim) &&
            (ReachesFreeEnd(pbyTop, nWidth, x, xEnd) || ReachesFreeEnd(pbyBottom, nWidth, x, xEnd)))
            scan.PaintOver(x, xEnd);
    }
    return MSG_SUCCESS;
}
} // namespace crop
