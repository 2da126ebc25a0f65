// A column is sampled at the working resolution, the nearest row each time, so the cost does not grow with that of the
// scan. Where a working row takes no whole number of rows, as at 300 dpi, the search for the first edge leaves some
// pairs of rows out: a scan's edges are soft enough, but one that is drawn sharp can be missed.
#include "marks/patch/Runs.h"
#include "marks/patch/Types.h"

#include <cstdlib>

namespace pcr
{
namespace
{
constexpr int LEAD = Pixels(0.6, WORKING_DPI);
constexpr int EDGE_STEP = 24; // levels
constexpr int FRACTION_BITS = 10;

struct Column {
    const ConstPage &page;
    int x;
    std::int64_t llStep; // rows of the page in a working row, with FRACTION_BITS

    std::int64_t WorkingRows() const { return (std::int64_t(page.nHeight) << FRACTION_BITS) / llStep; }
    std::int64_t RowOf(std::int64_t llWorkingRow) const
    {
        return ((1 << (FRACTION_BITS - 1)) + llWorkingRow * llStep) >> FRACTION_BITS;
    }

    // Rounding leads below the page at low resolutions: there the last row stands in.
    int Level(std::int64_t y) const
    {
        const std::uint8_t *pRow = page.Row(int(std::min<std::int64_t>(y, page.nHeight - 1)));
        if (page.format == Format::BW)
            return pRow[x / 8] & 1 ? 255 : 0; // the last pixel of the byte
        const PixelLayout layout = LayoutOf(page.format);
        const std::uint8_t *pPixel = pRow + x * page.PixelBytes();
        return (9 * pPixel[layout.nRed] + 19 * pPixel[layout.nGreen] + 4 * pPixel[layout.nBlue]) >> 5;
    }
};

std::optional<std::int64_t> FirstEdge(const Column &column, int nRowsApart)
{
    for (std::int64_t k = 0, llRows = column.WorkingRows(); k < llRows - 1; ++k) {
        const std::int64_t y = column.RowOf(k);
        if (std::abs(column.Level(y) - column.Level(y + nRowsApart)) >= EDGE_STEP)
            return k;
    }
    return std::nullopt;
}
} // namespace

std::optional<RunList> pcrGetLineProjectData(const ConstPage &page, int x, int nYResolution, int nThreshold)
{
    const Column column{page, x, (nYResolution << FRACTION_BITS) / WORKING_DPI};
    std::int64_t llStart = 0;
    if (page.format != Format::BW) {
        const std::optional<std::int64_t> edge = FirstEdge(column, std::max(1, nYResolution / WORKING_DPI));
        if (!edge)
            return std::nullopt;
        llStart = std::max<std::int64_t>(0, *edge - LEAD);
    }
    std::int64_t llEnd = llStart + PROJECTION_LENGTH;
    if (column.RowOf(llEnd) >= page.nHeight)
        llEnd = std::min(llEnd, column.WorkingRows());

    RunList runs = {};
    int nRun = 0;
    for (std::int64_t k = llStart; k < llEnd; ++k) {
        const int nSign = column.Level(column.RowOf(k)) < nThreshold ? 1 : -1;
        if (runs[nRun] * nSign < 0)
            ++nRun;
        runs[nRun] += nSign;
    }
    return runs;
}
} // namespace pcr
