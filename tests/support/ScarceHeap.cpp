/*
 * Makes the allocations of one thread run out once and counts the library's live blocks. The
 * constructor sets a thread-local count, which the wrappers check through Refuses before they call
 * the real function, and the destructor clears it. A thread with no shortage set passes straight
 * through.
 */
#include "support/ScarceHeap.h"

#include "base/LiveBlocks.h"
#include "platform/Heap.h"

#include <ctime>
#include <optional>

namespace
{
struct Shortage {
    int nBlocksLeft;
    std::size_t nRefusedSize = 0; // until another size is asked for
};
thread_local std::optional<Shortage> tShortage;

bool Refuses(std::size_t nSize)
{
    if (!tShortage)
        return false;
    // With 2 blocks the count runs 2, 1, 0, and the third request is refused and leaves -1.
    // Repeats of that size are refused without counting; another size clears nRefusedSize and is
    // granted.
    const bool bRefused = nSize == tShortage->nRefusedSize || tShortage->nBlocksLeft-- == 0;
    tShortage->nRefusedSize = bRefused ? nSize : 0;
    return bRefused;
}
} // namespace

extern "C" {
[[gnu::weak]] void *__real_malloc(std::size_t nSize);
[[gnu::weak]] void *__real_calloc(std::size_t nCount, std::size_t nSize);
[[gnu::weak]] void *__real_realloc(void *pBlock, std::size_t nSize);
[[gnu::weak]] int __real_nanosleep(const timespec *pTime, timespec *pLeft);

void *__wrap_malloc(std::size_t nSize)
{
    return Refuses(nSize) ? nullptr : __real_malloc(nSize);
}

void *__wrap_calloc(std::size_t nCount, std::size_t nSize)
{
    return Refuses(nCount * nSize) ? nullptr : __real_calloc(nCount, nSize);
}

void *__wrap_realloc(void *pBlock, std::size_t nSize)
{
    return Refuses(nSize) ? nullptr : __real_realloc(pBlock, nSize);
}

int __wrap_nanosleep(const timespec *pTime, timespec *pLeft)
{
    return tShortage ? 0 : __real_nanosleep(pTime, pLeft);
}
}

ScarceHeap::ScarceHeap(int nBlocks)
{
    platform::DropKeptBlocks(); // they would be handed out without asking
    tShortage = Shortage{nBlocks};
}

ScarceHeap::~ScarceHeap()
{
    tShortage.reset();
}

bool ScarceHeap::HasRefused() const
{
    // The count falls below 0 only at the refusal itself, not when the last block is granted.
    return tShortage->nBlocksLeft < 0;
}

int ScarceHeap::LiveBlocks()
{
    int nLive = 0;
    for (const LiveBucket &bucket : aLiveBuckets)
        for (const std::atomic<std::uint64_t> &unEntry : bucket.aunBlocks)
            nLive += unEntry != 0;
    return nLive;
}
