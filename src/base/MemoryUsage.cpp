/*
 * Records, while DEBUG_ANALYSIS is on, how much each live block counts, and keeps running totals
 * and peaks for all blocks and for the internal ones. Allocate reports each success through
 * MemoryUsage_Add, and Free calls MemoryUsage_Remove before the memory goes back. The list and
 * both counters change together, so one lock, LOCK_MEMORY_USAGE, covers them, and the getters take
 * it too.
 */
#include "base/MemoryUsage.h"

#include "base/Log.h"
#include "base/Memory.h"
#include "platform/Locks.h"

#include <algorithm>
#include <new>
#include <utility>
#include <vector>

namespace
{
constexpr std::uint32_t ENTRY_SIZE = 24; // what a block counts above its own size

struct MemoryUsage {
    const void *pPtr;
    std::uint32_t unSize;
    std::int32_t nIsForInternal;
};

struct Counter {
    std::uint32_t unCurrent = 0, unPeak = 0;

    void Add(std::uint32_t unSize)
    {
        unCurrent += unSize;
        unPeak = std::max(unPeak, unCurrent);
    }
    // Stops at 0 instead of wrapping round. The internal flag of an entry follows its last Add, so
    // what is taken off can exceed what internalBytes was given for it.
    void Remove(std::uint32_t unSize) { unCurrent -= std::min(unCurrent, unSize); }
};

// In the order of allocation. Made when first needed and deleted by MemoryUsage_Clear, not by a destructor: blocks are
// still freed while the process ends.
using UsageList = std::vector<MemoryUsage>;
UsageList *pUsageList = nullptr;
Counter allBytes, internalBytes;

auto Find(UsageList &list, const void *pBlock)
{
    return std::find_if(list.begin(), list.end(), [=](const MemoryUsage &usage) { return usage.pPtr == pBlock; });
}

// The entry of a block that has grown, or a new one; null when there is no memory for the list.
MemoryUsage *FindOrMake(const void *pOld)
try {
    // The caller holds the lock. The try block around the whole body catches a failure of this new
    // as well as one in emplace_back.
    if (!pUsageList)
        pUsageList = new UsageList;
    const auto entry = pOld ? Find(*pUsageList, pOld) : pUsageList->end();
    // A new entry is zero-filled, so MemoryUsage_Add sees a size of 0 and counts the whole block
    // as growth. The pointer holds only until the list changes again.
    return entry != pUsageList->end() ? &*entry : &pUsageList->emplace_back();
} catch (const std::bad_alloc &) {
    return nullptr;
}

// Takes the counter by reference, so that its value is read under the lock and not before the
// call.
std::uint32_t Read(const std::uint32_t &unCounter)
{
    const platform::Hold lock(platform::LOCK_MEMORY_USAGE);
    return unCounter;
}
} // namespace

void MemoryUsage_Add(const void *pOld, const void *pNew, std::uint32_t unSize, bool bInternal)
{
    // A failed resize leaves the old block alive, so its entry stays as it is.
    if (!pNew || !(DebugLevel & DEBUG_ANALYSIS))
        return;
    const platform::Hold lock(platform::LOCK_MEMORY_USAGE);
    MemoryUsage *pEntry = FindOrMake(pOld);
    if (!pEntry) {
        QM_LOG(LOG_API, "Warning!!Memory allocation failed on MemoryUsage.\n");
        return;
    }
    const std::uint32_t unCounted = unSize + ENTRY_SIZE;
    // An entry never shrinks, as the block does not either. 100 bytes count 124; growing to 150
    // adds 50, while a later request for 60 adds nothing.
    const std::uint32_t unGrowth = unCounted > pEntry->unSize ? unCounted - pEntry->unSize : 0;
    *pEntry = {pNew, pEntry->unSize + unGrowth, bInternal};
    allBytes.Add(unGrowth);
    if (bInternal)
        internalBytes.Add(unGrowth);
}

void MemoryUsage_Remove(const void *pBlock)
{
    if (!(DebugLevel & DEBUG_ANALYSIS))
        return;
    const platform::Hold lock(platform::LOCK_MEMORY_USAGE);
    if (!pUsageList)
        return;
    const auto entry = Find(*pUsageList, pBlock);
    if (entry == pUsageList->end())
        return;
    allBytes.Remove(entry->unSize);
    if (entry->nIsForInternal)
        internalBytes.Remove(entry->unSize);
    pUsageList->erase(entry);
}

void MemoryUsage_CurrentList()
{
    const platform::Hold lock(platform::LOCK_MEMORY_USAGE);
    if (!pUsageList)
        return;
    for (const MemoryUsage &usage : *pUsageList)
        QM_LOG(LOG_API, "In: MemoryUsage->pPtr=%p, MemoryUsage->unSize=%u, MemoryUsage->nIsForInternal=%d\n",
               usage.pPtr, usage.unSize, usage.nIsForInternal);
}

void MemoryUsage_Clear()
{
    const platform::Hold lock(platform::LOCK_MEMORY_USAGE);
    // Live blocks lose their entries here, and freeing them later takes nothing off the fresh
    // counters.
    delete std::exchange(pUsageList, nullptr);
    allBytes = internalBytes = {};
}

std::uint32_t GetMemoryUsage()
{
    return Read(allBytes.unCurrent);
}
std::uint32_t GetInternalMemoryUsage()
{
    return Read(internalBytes.unCurrent);
}
std::uint32_t GetPeakMemoryUsage()
{
    return Read(allBytes.unPeak);
}
std::uint32_t GetPeakInternalMemoryUsage()
{
    return Read(internalBytes.unPeak);
}
