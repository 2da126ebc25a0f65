// What the engine's messages mean outside it, its debug images, and tables of rows.
#include "crop/engine/Common.h"

#include "base/Threads.h"
#include "image/DebugImage.h"

#include <cstring>

namespace crop
{
namespace
{
// A message that is not listed here falls back to its sign in OutcomeOfCrop, so a new failure code
// needs a row only if the caller is to tell it from other failures.
constexpr MessageOutcome OUTCOMES[] = {
    {CDC_TOOSMALL, NOTHING_FOUND},          {MSG_BADPARAMETER, BAD_DATA}, {MSG_FAILURE, FAULTED},
    {MSG_NOTSUPPORT, UNSUPPORTED_FUNCTION}, {MSG_LOWMEMORY, NO_MEMORY},   {MSG_NULLPOINTER, NO_RECORD},
};

// The height comes in 64 bits so that the sum of several parts cannot overflow before memory is
// asked for. The rows still have to be listed by the caller.
RowTable MakeEmptyTable(int nWidth, std::int64_t llHeight, Format format)
{
    RowTable rows;
    rows.table = MakeBufferRetry<const std::uint8_t *>(std::uint64_t(llHeight));
    // The view is set only when there is memory. Otherwise ppRows stays null and the result tests
    // as false.
    if (rows.table)
        static_cast<SourceRows &>(rows) = {rows.table.get(), nWidth, int(llHeight), format};
    return rows;
}

// Writes the address of each row, and returns the position behind the last one written.
template <class Rows> const std::uint8_t **ListRows(const Rows &rows, const std::uint8_t **ppTo)
{
    for (int y = 0; y < rows.nHeight; ++y)
        *ppTo++ = rows.Row(y);
    return ppTo;
}

// Turns a part without pixels into a view of height 0, so that a leftover width or a negative
// height does not spoil the sum in JoinRows.
template <class Rows> Rows UnlessEmpty(const Rows &rows)
{
    return rows && !rows.IsEmpty() ? rows : Rows();
}
} // namespace

Outcome OutcomeOfCrop(int nMessage)
{
    // Messages outside the table go by their sign: CDC_WRONGORDER (-6) becomes ERR_FAILURE, while
    // CDC_NOEDGE (102) counts as a success, since the whole page is then a usable output.
    return OutcomeOf(nMessage, OUTCOMES, nMessage < 0 ? Outcome{ERR_FAILURE, SS_ILLEGALDATA} : SUCCESS);
}

double cdcEdgeFillBGFactorScale(int nLevel)
{
    constexpr double LEAST = 0.6615384615384615, STEP_DOWN = 0.03384615384615385, STEP_UP = 0.038461538461538464;
    QM_LOG_AS(LOG_STEP, "cdcSetEdgeFillBGFactorScale", "In: nSetEdgeFillBGFactorScale=%d\n", nLevel);
    const LogPlace step = {__FILE_NAME__, __LINE__, "QMCDCSetEdgeFillBGFactorScale"};
    const LogScope scope(LOG_ENGINE, step);
    QM_LOG_FROM(LOG_ENGINE, step, "In: nSetEdgeFillBGFactorScale=%d\n", nLevel);
    const int nLimited = std::min(nLevel, 10);
    // The two sides have different steps: level 5 gives 1 + 5 * 0.03846 = 1.192, level -5 gives 1
    // - 5 * 0.03385 = 0.831. Level 0 gives exactly 1.
    return nLimited <= -10 ? LEAST : 1 + nLimited * (nLimited > 0 ? STEP_UP : STEP_DOWN);
}

void cdcSaveSamples(const ConstPage &samples, const char *szName)
{
    SaveDebugImage(5, samples, {CDC_SAMPLE_RESOLUTION, CDC_SAMPLE_RESOLUTION}, szName);
}

// The table only points into the page, whose pixels must outlive it.
RowTable MakeRowTable(const ConstPage &page)
{
    RowTable rows = MakeEmptyTable(page.nWidth, page.nHeight, page.format);
    if (rows)
        ListRows(page, rows.table.get());
    return rows;
}

// The middle part must carry its width and format even when it has no rows, because they are taken
// from it before it is tested for emptiness.
RowTable JoinRows(const ConstPage &above, const SourceRows &middle, const SourceRows &below)
{
    const ConstPage first = UnlessEmpty(above);
    const SourceRows second = UnlessEmpty(middle), third = UnlessEmpty(below);
    const std::int64_t llHeight = std::int64_t(first.nHeight) + second.nHeight + third.nHeight;
    RowTable rows = MakeEmptyTable(middle.nWidth, llHeight, middle.format);
    // The calls run from the inside out: each returns the place where the next part goes on, so
    // the rows are listed as first, second, third.
    if (rows)
        ListRows(third, ListRows(second, ListRows(first, rows.table.get())));
    return rows;
}

void CopyRows(const SourceRows &src, const Page &dst)
{
    // Goes row by row because the source rows need not be adjacent. Bytes of the target beyond the
    // pixels of a row are left as they are.
    ForRows(src.nHeight, [&](int y) { std::memcpy(dst.Row(y), src.Row(y), std::size_t(src.RowBytes())); });
}
} // namespace crop
