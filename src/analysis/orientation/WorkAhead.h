// Votes are cast in a fixed order, and the first that decides ends the search. Recognising an item does not depend on
// earlier votes, so the threads recognise several items ahead while the votes are still counted in order. The answer is
// that of a single thread.
#pragma once

#include "base/Threads.h"

#include <algorithm>

namespace orientation
{
// work(nItem, nSlot) runs on the team and leaves its result in one of nSlots slots; use(nItem, nSlot) gets them in
// order, on the calling thread. Ends as soon as use says true, and tells whether it has.
template <class Work, class Use> bool WorkAhead(int nItems, int nSlots, Work work, Use use)
{
    const int nAhead = TeamSize() > 1 ? nSlots : 1;
    for (int nFirst = 0; nFirst < nItems; nFirst += nAhead) {
        const int nCount = std::min(nAhead, nItems - nFirst);
        ForRows(nCount, [&](int nSlot) { work(nFirst + nSlot, nSlot); });
        for (int nSlot = 0; nSlot < nCount; ++nSlot)
            if (use(nFirst + nSlot, nSlot))
                return true;
    }
    return false;
}
} // namespace orientation
