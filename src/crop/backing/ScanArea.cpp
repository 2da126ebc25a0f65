// A picture that did not come straight from the scanner may be padded with bands of one level above and below. A band
// ends at the first row in which any pixel differs from the middle of the outermost row. Backing above a sheet that is
// wider than the scan also ends across the whole width, but no sensor gives exactly one level, unless it clips a black
// backing.
#include "crop/backing/Backing.h"
#include "crop/samples/Pixels.h"

#include <cstdlib>

namespace crop
{
namespace
{

constexpr int DRAWN_ROWS = 8;
constexpr int DARK_BELOW = 64; // levels of a black backing

// Rows are counted from the far end of the page towards the band.
class Band
{
  public:
    Band(const SourceRows &rows, bool bAtTop)
        : m_rows(rows), m_pixels(rows.format), m_bAtTop(bAtTop), m_nLevel(LevelAt(rows.nWidth / 2, rows.nHeight - 1)),
          m_nTolerance(m_nLevel < 96    ? 4
                       : m_nLevel < 160 ? 6
                                        : 8)
    {
    }

    // The number of rows when there is no band.
    int FirstRow() const
    {
        int nEven = m_rows.nHeight - 1, nUneven = nEven;
        if (!IsEven(nEven))
            return m_rows.nHeight;
        while (nUneven > 0 && IsLike(LevelAt(m_rows.nWidth / 2, nUneven)))
            --nUneven;
        while (nEven > nUneven + 1) {
            const int nRow = (nUneven + nEven) / 2;
            (IsEven(nRow) ? nEven : nUneven) = nRow;
        }
        return nEven;
    }

    // Padding ends across the whole width at once. If its level goes on at the left or right end of this row, it is no
    // padding but a backing without noise.
    bool GoesOnBeside(int nRow, int nEndColumns) const
    {
        const auto [nLeft, nRight] = EndLevels(nRow, nEndColumns);
        return IsLike(nLeft) || IsLike(nRight);
    }

    // Behind padding lies the scanner's backing, at least beside the sheet. If the caller has called that black, and
    // light paper follows a dark band from end to end, then the band is the backing. Dark print that runs along the
    // whole edge of the sheet passes for backing here.
    bool IsBlackBackingOfPaper(int nRow, int nEndColumns, int nNamedBacking) const
    {
        const auto [nLeft, nRight] = EndLevels(nRow, nEndColumns);
        return nNamedBacking < DARK_BELOW && m_nLevel < DARK_BELOW && std::min(nLeft, nRight) >= DARK_BELOW;
    }

    // Padding is drawn. Only its outermost rows are asked: compression may have blurred those next to the picture.
    bool IsDrawn(int nFirstRow) const
    {
        for (int nRow = std::max(nFirstRow, m_rows.nHeight - DRAWN_ROWS); nRow < m_rows.nHeight; ++nRow)
            for (int x = 0; x < m_rows.nWidth; ++x)
                if (LevelAt(x, nRow) != m_nLevel)
                    return false;
        return true;
    }

  private:
    std::pair<int, int> EndLevels(int nRow, int nEndColumns) const
    {
        const auto meanFrom = [&](int xFirst) {
            int nSum = 0;
            for (int x = xFirst; x < xFirst + nEndColumns; ++x)
                nSum += LevelAt(x, nRow);
            return RoundedMean(nSum, nEndColumns);
        };
        return {meanFrom(0), meanFrom(m_rows.nWidth - nEndColumns)};
    }
    int LevelAt(int x, int nRow) const
    {
        return m_pixels.RoundedLevel(m_rows.Row(m_bAtTop ? m_rows.nHeight - 1 - nRow : nRow), x);
    }
    bool IsLike(int nLevel) const { return std::abs(nLevel - m_nLevel) < m_nTolerance; }
    bool IsEven(int nRow) const
    {
        for (int x = 0; x < m_rows.nWidth; ++x)
            if (!IsLike(LevelAt(x, nRow)))
                return false;
        return true;
    }

    SourceRows m_rows;
    PixelReader m_pixels;
    bool m_bAtTop;
    int m_nLevel, m_nTolerance;
};

// The number of rows that remain when the band at one end, and one row more, is taken off. A band that would leave two
// inches or less is not taken off.
int cdcDetectScanAreaVertical(const SourceRows &rows, Resolution resolution, int nNamedBacking, bool bFromTop)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    const Band band(rows, bFromTop);
    const int nBehindBand = band.FirstRow() - 1, nBlurredRows = rd(0.04 * resolution.nY);
    const int nEndColumns = std::clamp(rd(0.04 * resolution.nX), 1, rows.nWidth);
    const bool bPadding = nBehindBand + 1 < rows.nHeight && nBehindBand > std::max(rd(2.0 * resolution.nY), 0) &&
                          band.IsDrawn(nBehindBand + 1) && !band.GoesOnBeside(nBehindBand, nEndColumns) &&
                          !band.IsBlackBackingOfPaper(nBehindBand - nBlurredRows, nEndColumns, nNamedBacking);
    const int nScanHeight = bPadding ? nBehindBand : rows.nHeight;
    QM_LOG(LOG_VALUES, "Out: ScanHeight=%d\n", nScanHeight);
    scope.Out(MSG_SUCCESS);
    return nScanHeight;
}

} // namespace

ScanArea cdcDetectScanArea(const SourceRows &rows, Resolution resolution, int nNamedBacking)
{
    const ScanArea whole = {0, rows.nHeight};
    if (rows.IsEmpty())
        return whole;
    const ScanArea area = {rows.nHeight - cdcDetectScanAreaVertical(rows, resolution, nNamedBacking, true),
                           cdcDetectScanAreaVertical(rows, resolution, nNamedBacking, false)};
    QM_LOG(LOG_INNER, "nDetectScanAreaHeightT=%d\n", area.nTop);
    QM_LOG(LOG_INNER, "nDetectScanAreaHeightB=%d\n", area.nBottom);
    if (area.nTop < area.nBottom)
        return area;
    QM_LOG(LOG_API, "Detect the top of height of scan area failed. Use the original height.\n");
    QM_LOG(LOG_API, "Detect the bottom of height of scan area failed. Use the original height.\n");
    return whole;
}
} // namespace crop
