#include "base/MemoryUsage.h"

#include "base/Log.h"
#include "base/Memory.h"

#include <algorithm>
#include <mutex>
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
    void Remove(std::uint32_t unSize) { unCurrent -= std::min(unCurrent, unSize); }
};

// Never destroyed: blocks are still freed while the process ends.
std::mutex usageMutex;
std::vector<MemoryUsage> &usageList = *new std::vector<MemoryUsage>; // in the order of allocation
Counter allBytes, internalBytes;

auto Find(const void *pBlock)
{
    return std::find_if(usageList.begin(), usageList.end(), [=](const MemoryUsage &u) { return u.pPtr == pBlock; });
}

std::uint32_t Read(const std::uint32_t &unCounter)
{
    const std::lock_guard lock(usageMutex);
    return unCounter;
}
} // namespace

void MemoryUsage_Add(const void *pOld, const void *pNew, std::uint32_t unSize, bool bInternal)
{
    if (!pNew || !(DebugLevel & DEBUG_ANALYSIS))
        return;
    const std::lock_guard lock(usageMutex);
    auto entry = pOld ? Find(pOld) : usageList.end();
    if (entry == usageList.end())
        entry = usageList.insert(entry, {pNew, 0, 0});
    const std::uint32_t unCounted = unSize + ENTRY_SIZE;
    const std::uint32_t unGrowth = unCounted > entry->unSize ? unCounted - entry->unSize : 0;
    *entry = {pNew, entry->unSize + unGrowth, bInternal};
    allBytes.Add(unGrowth);
    if (bInternal)
        internalBytes.Add(unGrowth);
}

void MemoryUsage_Remove(const void *pBlock)
{
    if (!(DebugLevel & DEBUG_ANALYSIS))
        return;
    const std::lock_guard lock(usageMutex);
    const auto entry = Find(pBlock);
    if (entry == usageList.end())
        return;
    allBytes.Remove(entry->unSize);
    if (entry->nIsForInternal)
        internalBytes.Remove(entry->unSize);
    usageList.erase(entry);
}

void MemoryUsage_CurrentList()
{
    const std::lock_guard lock(usageMutex);
    for (const MemoryUsage &usage : usageList)
        QM_LOG(LOG_API, "In: MemoryUsage->pPtr=%p, MemoryUsage->unSize=%u, MemoryUsage->nIsForInternal=%d\n",
               usage.pPtr, usage.unSize, usage.nIsForInternal);
}

void MemoryUsage_Clear()
{
    const std::lock_guard lock(usageMutex);
    std::vector<MemoryUsage>().swap(usageList);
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
