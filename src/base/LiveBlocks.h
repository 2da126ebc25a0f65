// The blocks that the library's allocators have handed out and not got back. A block is looked up here and never
// touched to find out about it, so whatever pointer a caller gives back, the process goes on.
//
// The table is a hash of buckets. A bucket has a column for each of the first threads, filled with a plain store, and
// columns for all others, filled with an atomic exchange; taking a block out is always an exchange, so one of two
// threads that free it wins.
#pragma once

#include "platform/ThreadStripe.h"

#include <atomic>
#include <cstdint>

constexpr int NO_ORIGIN = -1; // not a live block; other origins are small numbers, most often 0

struct LiveBucket {
    static constexpr int OWN = platform::THREAD_STRIPES, ALL = 16;
    alignas(64) std::atomic<std::uint64_t> aunBlocks[ALL]; // address, above it the origin; 0 is free
    std::atomic<std::uint64_t> aunCalls[ALL];              // the guarded call that the block hangs on, 0 none
};

constexpr int LIVE_BUCKET_BITS = 11;
extern LiveBucket aLiveBuckets[1 << LIVE_BUCKET_BITS];

inline std::uint64_t LiveEntry(const void *pBlock, int nOrigin)
{
    return reinterpret_cast<std::uintptr_t>(pBlock) | std::uint64_t(nOrigin) << 48;
}

inline LiveBucket &LiveBucketOf(const void *pBlock)
{
    const std::uint64_t unHash = (reinterpret_cast<std::uintptr_t>(pBlock) >> 4) * 0x9E3779B97F4A7C15u;
    return aLiveBuckets[unHash >> (64 - LIVE_BUCKET_BITS)];
}

void AddLiveBlockShared(void *pBlock, int nOrigin);

inline void AddLiveBlock(void *pBlock, int nOrigin)
{
    const int nStripe = platform::ThreadStripe();
    if (nStripe >= 0) {
        std::atomic<std::uint64_t> &unMine = LiveBucketOf(pBlock).aunBlocks[nStripe];
        if (unMine.load(std::memory_order_relaxed) == 0) {
            unMine.store(LiveEntry(pBlock, nOrigin), std::memory_order_release);
            return;
        }
    }
    AddLiveBlockShared(pBlock, nOrigin);
}

// The fast path for nearly all blocks that are freed: takes out a small heap block that the calling thread has made and
// that belongs to no guarded call. False for any other block, which TakeLiveBlock must then look for.
inline bool TakeOwnLiveBlock(void *pBlock)
{
    const int nStripe = platform::ThreadStripe();
    if (nStripe < 0)
        return false;
    LiveBucket &bucket = LiveBucketOf(pBlock);
    std::uint64_t unHeap = LiveEntry(pBlock, 0);
    return bucket.aunCalls[nStripe].load(std::memory_order_relaxed) == 0 &&
           bucket.aunBlocks[nStripe].compare_exchange_strong(unHeap, 0);
}

// Takes any block out, and off its call, and gives its origin: from now on it is the taker's to free.
int TakeLiveBlock(void *pBlock);

int OriginOfLiveBlock(const void *pBlock);

// The call that still works with the block; 0 for none.
std::uint64_t CallOfLiveBlock(const void *pBlock);

// Registers the block under a guarded call: it "hangs on" that call, and is freed if a fault ends it. 0 takes the block
// off.
void HangLiveBlock(const void *pBlock, std::uint64_t unCall);
void FreeBlocksOfCalls(std::uint64_t unFirst, std::uint64_t unLast, int (*pfnFree)(void *));

// Before the library is unloaded: the list of what the buckets did not hold is dropped when it is empty.
void DropEmptyCrowd();
