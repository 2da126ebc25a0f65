/*
 * Keeps runs of pixels in one linked list for each image row, so that a query visits only the rows
 * of its box. Reset must come first, since it fixes the rows by which Add finds its list. Labels
 * may change after a run is added, so Collect reads the map again and passes on only the stretches
 * that still match.
 */
#include "lines/analysis/Strays.h"

namespace lines
{
namespace
{
// Adds those stretches of the run that have the label.
void AddLabelled(const WTImage &map, WTRun run, std::uint8_t byLabel, List<WTRun> &runs)
{
    const std::uint8_t *const pRow = map.Row(run.y);
    for (int x = run.xFirst; x <= run.xLast; ++x) {
        if (pRow[x] != byLabel)
            continue;
        const int xFirst = x;
        while (x < run.xLast && pRow[x + 1] == byLabel)
            ++x;
        Need(runs.Add({run.y, xFirst, x}));
    }
}
} // namespace

void FLRStrays::Reset(const WTBox &object)
{
    m_rows = RangeOf(object, VERTICAL);
    Refill(m_firstOfRow, m_rows.Length(), NONE);
    m_strays.Clear();
}

void FLRStrays::Add(const WTImage &map, std::span<const WTRun> runs, std::uint8_t byLabel)
{
    for (const WTRun &run : runs) {
        const std::uint8_t *const pEnd = map.Row(run.y) + run.xLast + 1;
        if (std::find<const std::uint8_t *>(map.Row(run.y) + run.xFirst, pEnd, byLabel) == pEnd)
            continue;
        // The newest stray becomes the head of its row's list and points to the former head.
        int &iFirst = m_firstOfRow[run.y - m_rows.iStart];
        Need(m_strays.Add({run.xFirst, run.xLast, iFirst, byLabel}));
        iFirst = m_strays.Count() - 1;
    }
}

void FLRStrays::Collect(const WTImage &map, const WTBox &box, std::uint8_t byLabel, List<WTRun> &runs) const
{
    const FLRRange rows = m_rows.Within(RangeOf(box, VERTICAL));
    for (int y = rows.iStart; y <= rows.iEnd; ++y) {
        for (int i = m_firstOfRow[y - m_rows.iStart]; i != NONE; i = m_strays[i].iNext) {
            const Stray &stray = m_strays[i];
            // A stray beside the box gets xFirst greater than xLast here, and AddLabelled then
            // adds nothing.
            const WTRun inBox = {y, std::max(stray.xFirst, box.iLeft), std::min(stray.xLast, box.iRight)};
            if (stray.byLabel == byLabel)
                AddLabelled(map, inBox, byLabel, runs);
        }
    }
}
} // namespace lines
