// A line-pair backing is printed with fine upright stripes, so that any sheet shows against it. It has no single level,
// so a level is stored for each column: its "line". It is recognised where 40 % of the columns differ clearly from
// their left neighbour and 90 % are steady from row to row.
#include "crop/backing/Backing.h"
#include "crop/samples/Pixels.h"

#include <array>
#include <cstdlib>

namespace crop
{
namespace
{

constexpr int STRIPE_STEP = 14;  // from column to column, at least
constexpr int STEADY_BELOW = 11; // from row to row
constexpr int CHUNK = 256;       // columns that are looked at together

constexpr int MOST_CHANGES = 3; // a column that has changed so often shows the sheet

int LeastRows(Resolution resolution)
{
    return std::max(rd(0.04 * resolution.nY), 2);
}

// Four times the level of each pixel.
void WeighPixels(const std::uint8_t *pRow, PixelReader pixels, int nCount, std::int16_t *pnLevels)
{
    if (pixels.IsColor())
        for (int x = 0; x < nCount; ++x)
            pnLevels[x] = std::int16_t(pixels.Red(pRow, x) + 2 * pixels.Green(pRow, x) + pixels.Blue(pRow, x));
    else
        for (int x = 0; x < nCount; ++x)
            pnLevels[x] = std::int16_t(4 * pRow[x]);
}

struct StripeCounts {
    int nStriped = 0, nSteady = 0; // columns
};

void CountStripes(const SourceRows &rows, int xFirst, int nCount, StripeCounts &counts)
{
    const PixelReader pixels(rows.format);
    std::array<std::int16_t, CHUNK + 1> aanLevels[2]; // of the column before the first too
    std::array<int, CHUNK> anAcross = {}, anDown = {};
    for (int y = 0; y < rows.nHeight; ++y) {
        std::int16_t *pnLevels = aanLevels[y & 1].data() + 1;
        const std::int16_t *pnAbove = aanLevels[std::max(y - 1, 0) & 1].data() + 1;
        WeighPixels(rows.Row(y) + std::max(xFirst - 1, 0) * pixels.nBytes, pixels, 1, pnLevels - 1);
        WeighPixels(rows.Row(y) + xFirst * pixels.nBytes, pixels, nCount, pnLevels);
        for (int x = 0; x < nCount; ++x) {
            anAcross[x] += std::abs((pnLevels[x] - pnLevels[x - 1]) >> 2);
            anDown[x] += std::abs((pnLevels[x] - pnAbove[x]) >> 2);
        }
    }
    for (int x = 0; x < nCount; ++x) {
        counts.nStriped += RoundedMean(anAcross[x], rows.nHeight) >= STRIPE_STEP;
        counts.nSteady += (anDown[x] + rows.nHeight / 2) / (rows.nHeight - 1) < STEADY_BELOW;
    }
}

// Compares the rows of a page with the stored line, one after the other.
struct LineWatch {
    const int *pnLine;
    int nDiff;
    Buffer<std::uint8_t> changes; // from row to row, in each column
    int nChangedColumns = 0;

    // Counts the columns of this row that are steady but differ from the stored line.
    int CountMoved(const SourceRows &rows, int y)
    {
        const PixelReader pixels(rows.format);
        int nMoved = 0;
        for (int x = 0; x < rows.nWidth; ++x) {
            if (changes[x] >= MOST_CHANGES)
                continue;
            const int nLevel = pixels.RoundedLevel(rows.Row(y), x);
            if (std::abs(pixels.RoundedLevel(rows.Row(y + 1), x) - nLevel) >= nDiff)
                nChangedColumns += changes[x]++ == 0;
            else
                nMoved += std::abs(pnLine[x] - nLevel) >= nDiff;
        }
        return nMoved;
    }
};

struct RowRun {
    int nFirst = 0, nCount = 0;
};

// The rows from where the stripes are seen to have moved until the sheet comes. pnMoved has room for each row.
RowRun FindMovedRows(LineWatch &watch, const SourceRows &rows, Resolution resolution, int *pnMoved)
{
    const int nWindow = tr(0.2 * resolution.nY), nSheetColumns = rd(double(0.4f) * resolution.nX);
    const int nSkipped = rows.IsColor() ? rd(0.06 * resolution.nY) : 0;
    const int nLongest = rd(0.2 * resolution.nY), nShortest = rd(0.14 * resolution.nY);
    RowRun run;
    bool bBegun = false;
    for (int y = 0, nMovedInWindow = 0; y < rows.nHeight - 1 && run.nCount < nLongest; ++y) {
        pnMoved[y] = watch.CountMoved(rows, y);
        if (watch.nChangedColumns >= nSheetColumns)
            return run.nCount >= nShortest ? run : RowRun();
        nMovedInWindow += pnMoved[y] - (y >= nWindow ? pnMoved[y - nWindow] : 0);
        if (!bBegun && nMovedInWindow >= rd(0.1 * rows.nWidth)) {
            bBegun = true;
            run = {y + nSkipped, 1 - nSkipped};
        }
        run.nCount += bBegun;
    }
    return run;
}

} // namespace

bool cdcIsLinePairsBGImage(const SourceRows &rows, Resolution resolution)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    if (rows.nHeight < LeastRows(resolution) || rows.nWidth < 2) {
        scope.Out(cdcNoBackground(LOG_HERE));
        return false;
    }
    const int nLeastStriped = rd(0.4 * rows.nWidth), nLeastSteady = rd(0.9 * rows.nWidth);
    StripeCounts counts;
    for (int x = 0; x < rows.nWidth && counts.nStriped + rows.nWidth - x >= nLeastStriped; x += CHUNK)
        CountStripes(rows, x, std::min(rows.nWidth - x, CHUNK), counts);
    scope.Out(MSG_SUCCESS);
    return counts.nStriped >= nLeastStriped && counts.nSteady >= nLeastSteady;
}

int cdcGetLinePairsBackground(const SourceRows &rows, Resolution resolution, int *pnLine)
{
    LogScope scope(LOG_VALUES, LOG_HERE, MESSAGES);
    if (rows.nHeight < LeastRows(resolution))
        return scope.Out(cdcNoBackground(LOG_HERE));
    const PixelReader pixels(rows.format);
    const int nWidth = rows.nWidth;
    std::fill_n(pnLine, nWidth, 0);
    for (int y = 0; y < rows.nHeight; ++y)
        for (int x = 0; x < nWidth; ++x)
            pnLine[x] += pixels.RoundedLevel(rows.Row(y), x);
    for (int x = 0; x < nWidth; ++x)
        pnLine[x] = RoundedMean(pnLine[x], rows.nHeight);
    return scope.Out(MSG_SUCCESS);
}

int cdcCompensateLinePairsBg(const int *pnRefLine, int *pnOutLine, const SourceRows &rows, Resolution resolution,
                             int nDiff)
{
    LogScope scope(LOG_VALUES, LOG_HERE, MESSAGES);
    const int nMeasuredRows = rd(0.08 * resolution.nY);
    if (rows.IsEmpty() || rows.nHeight < nMeasuredRows)
        return scope.Out(cdcNoBackground(LOG_HERE));
    std::copy_n(pnRefLine, rows.nWidth, pnOutLine);

    LineWatch watch = {pnRefLine, nDiff, MakeBufferRetry<std::uint8_t>(rows.nWidth, ZERO_FILLED)};
    const Buffer<int> moved = MakeBufferRetry<int>(rows.nHeight);
    if (!watch.changes || !moved)
        return scope.Out(cdcNoMemory(LOG_HERE, rows.nWidth + sizeof(int) * rows.nHeight));
    const RowRun run = FindMovedRows(watch, rows, resolution, moved.get());
    if (run.nCount < 1)
        return scope.Out(MSG_SUCCESS);
    const int nRows = std::min({run.nCount, nMeasuredRows, rows.nHeight - run.nFirst});
    return scope.Out(cdcGetLinePairsBackground(rows.Rows(run.nFirst, nRows), resolution, pnOutLine));
}
} // namespace crop
