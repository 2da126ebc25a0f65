/*
 * Copies rows that the next page may need into a page that outlasts this one, and replaces what
 * was kept before only once the copy is complete.
 */
#include "crop/samples/NextPageRows.h"

namespace crop
{
namespace
{

int KeepRows(const CDCIn &in, const SourceRows &rows, LastingPage &kept)
{
    PageBuffer copy;
    if (!in.IsPageMode && !rows.IsEmpty()) {
        copy = MakePageRetry(rows.nWidth, rows.nHeight, rows.format);
        if (!copy)
            return cdcNoMemory(LOG_HERE, std::uint64_t(rows.nHeight) * rows.RowBytes());
        CopyRows(rows, copy);
    }
    // In page mode, or with no rows, copy is still empty and clears what was kept.
    kept = Keep(std::move(copy));
    return MSG_SUCCESS;
}

} // namespace

int cdcSetTopExImageNext(CDCIn &in, const SourceRows &area)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    // A lower area is kept whole; without this limit the first row to copy would be negative.
    const int nRows = std::min(RowsAsHighAs(area.nWidth / 4, in.Resolutions()), area.nHeight);
    return scope.Out(KeepRows(in, area.Rows(area.nHeight - nRows, nRows), in.side[in.IsRearSide].topExImageNext));
}

int cdcSetTopImageNext(CDCIn &in, const SourceRows &following)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    return scope.Out(KeepRows(in, following, in.side[in.IsRearSide].topImageNext));
}
} // namespace crop
