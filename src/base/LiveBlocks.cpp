/*
 * Keeps track of live blocks in two places: fixed buckets that work without a lock, and a locked
 * map for the blocks that the buckets cannot take. Each lookup tries the bucket first and goes on
 * to the map only while bCrowd is set, so the lock is seldom needed. An entry and the call it
 * hangs on share one index in the two arrays of a bucket. Freeing the blocks of a call leaves it
 * to the callback to take them out of the table.
 */
#include "base/LiveBlocks.h"

#include "platform/Locks.h"

#include <unordered_map>
#include <utility>

LiveBucket aLiveBuckets[1 << LIVE_BUCKET_BITS];

namespace
{
// The low 48 bits of an entry. An entry 0x00027F0000001230 has the address 0x7F0000001230 and,
// shifted right by 48, the origin 2.
constexpr std::uint64_t ADDRESS = (std::uint64_t(1) << 48) - 1;

struct CrowdedBlock {
    int nOrigin;
    std::uint64_t unCall;
};

// The overflow table, for blocks that find their bucket full or have an address above 48 bits. Made when first needed,
// and without a destructor: blocks are still freed while the process ends.
std::unordered_map<const void *, CrowdedBlock> *pCrowd = nullptr;
// Read without the lock, to spare lookups the map. It is set only after the map exists.
std::atomic<bool> bCrowd{false};

bool FitsEntry(const void *pBlock)
{
    return (reinterpret_cast<std::uintptr_t>(pBlock) & ~ADDRESS) == 0;
}

// The entry that holds the block, or null.
std::atomic<std::uint64_t> *FindEntry(const void *pBlock)
{
    if (pBlock && FitsEntry(pBlock)) // null would find a free entry
        for (std::atomic<std::uint64_t> &unEntry : LiveBucketOf(pBlock).aunBlocks)
            if ((unEntry.load(std::memory_order_relaxed) & ADDRESS) == reinterpret_cast<std::uintptr_t>(pBlock))
                return &unEntry;
    return nullptr;
}

// punEntry must come from FindEntry for the same block, since its distance from the start of
// aunBlocks is the index.
std::atomic<std::uint64_t> &CallOfEntry(const void *pBlock, const std::atomic<std::uint64_t> *punEntry)
{
    LiveBucket &bucket = LiveBucketOf(pBlock);
    return bucket.aunCalls[punEntry - bucket.aunBlocks];
}
} // namespace

void AddLiveBlockShared(void *pBlock, int nOrigin)
{
    if (FitsEntry(pBlock)) {
        LiveBucket &bucket = LiveBucketOf(pBlock);
        // The columns below OWN are left out: their threads fill them with a plain store, which
        // could overwrite an entry placed here.
        for (int i = LiveBucket::OWN; i < LiveBucket::ALL; ++i) {
            // Set anew in each round, because a failed exchange puts the entry's present value
            // into it.
            std::uint64_t unFree = 0;
            if (bucket.aunBlocks[i].compare_exchange_strong(unFree, LiveEntry(pBlock, nOrigin)))
                return;
        }
    }
    const platform::Hold lock(platform::LOCK_LIVE_BLOCKS);
    if (!pCrowd)
        pCrowd = new std::unordered_map<const void *, CrowdedBlock>;
    (*pCrowd)[pBlock] = {nOrigin, 0};
    bCrowd = true;
}

int TakeLiveBlock(void *pBlock)
{
    if (!pBlock)
        return NO_ORIGIN;
    if (TakeOwnLiveBlock(pBlock))
        return 0;
    if (std::atomic<std::uint64_t> *punEntry = FindEntry(pBlock)) {
        std::uint64_t unEntry = *punEntry;
        CallOfEntry(pBlock, punEntry) = 0; // first: the entry is the next block's as soon as it is free
        // Another thread may have taken the block since FindEntry saw it. The exchange succeeds
        // only if the entry is still as read, so one taker gets the origin and the other
        // NO_ORIGIN.
        if ((unEntry & ADDRESS) == reinterpret_cast<std::uintptr_t>(pBlock) &&
            punEntry->compare_exchange_strong(unEntry, 0))
            return int(unEntry >> 48);
        return NO_ORIGIN;
    }
    if (!bCrowd)
        return NO_ORIGIN;
    const platform::Hold lock(platform::LOCK_LIVE_BLOCKS);
    const auto found = pCrowd->find(pBlock);
    if (found == pCrowd->end())
        return NO_ORIGIN;
    const int nOrigin = found->second.nOrigin;
    pCrowd->erase(found);
    return nOrigin;
}

int OriginOfLiveBlock(const void *pBlock)
{
    if (!pBlock)
        return NO_ORIGIN;
    if (const std::atomic<std::uint64_t> *punEntry = FindEntry(pBlock))
        return int(*punEntry >> 48);
    if (!bCrowd)
        return NO_ORIGIN;
    const platform::Hold lock(platform::LOCK_LIVE_BLOCKS);
    const auto found = pCrowd->find(pBlock);
    return found == pCrowd->end() ? NO_ORIGIN : found->second.nOrigin;
}

std::uint64_t CallOfLiveBlock(const void *pBlock)
{
    if (const std::atomic<std::uint64_t> *punEntry = FindEntry(pBlock))
        return CallOfEntry(pBlock, punEntry);
    if (!bCrowd)
        return 0;
    const platform::Hold lock(platform::LOCK_LIVE_BLOCKS);
    const auto found = pCrowd->find(pBlock);
    return found == pCrowd->end() ? 0 : found->second.unCall;
}

// A block that is in neither place is passed over silently.
void HangLiveBlock(const void *pBlock, std::uint64_t unCall)
{
    if (const std::atomic<std::uint64_t> *punEntry = FindEntry(pBlock)) {
        CallOfEntry(pBlock, punEntry) = unCall;
    } else if (bCrowd) {
        const platform::Hold lock(platform::LOCK_LIVE_BLOCKS);
        if (const auto found = pCrowd->find(pBlock); found != pCrowd->end())
            found->second.unCall = unCall;
    }
}

// unFirst must be above 0, or the free entries, whose call is 0, would count as meant.
void FreeBlocksOfCalls(std::uint64_t unFirst, std::uint64_t unLast, int (*pfnFree)(void *))
{
    const auto isMeant = [=](std::uint64_t unCall) { return unCall >= unFirst && unCall <= unLast; };
    for (LiveBucket &bucket : aLiveBuckets)
        for (int i = 0; i < LiveBucket::ALL; ++i)
            if (isMeant(bucket.aunCalls[i])) {
                // Cleared before the callback, as TakeOwnLiveBlock refuses a block that still
                // hangs on a call.
                bucket.aunCalls[i] = 0;
                pfnFree(reinterpret_cast<void *>(bucket.aunBlocks[i] & ADDRESS));
            }
    if (!bCrowd)
        return;
    const auto nextBlock = [&]() -> void * { // one by one: there may be no memory for a list
        const platform::Hold lock(platform::LOCK_LIVE_BLOCKS);
        for (const auto &[pBlock, crowded] : *pCrowd)
            if (isMeant(crowded.unCall))
                return const_cast<void *>(pBlock);
        return nullptr;
    };
    // The lock is released before each callback, which may need it. The callback must take the
    // block out of the map, or the same one is found again without end.
    while (void *pBlock = nextBlock())
        pfnFree(pBlock);
}

void DropEmptyCrowd()
{
    const platform::Hold lock(platform::LOCK_LIVE_BLOCKS);
    if (pCrowd && pCrowd->empty()) {
        bCrowd = false;
        delete std::exchange(pCrowd, nullptr);
    }
}
