#include "base/LiveBlocks.h"

#include "platform/Locks.h"

#include <unordered_map>
#include <utility>
#include <vector>

LiveBucket aLiveBuckets[1 << LIVE_BUCKET_BITS];

namespace
{
constexpr std::uint64_t ADDRESS = (std::uint64_t(1) << 48) - 1;

struct CrowdedBlock {
    int nOrigin;
    std::uint64_t unCall;
};

// What finds its bucket full, or has an address above 48 bits. Made when first needed, and without a destructor: blocks
// are still freed while the process ends.
std::unordered_map<const void *, CrowdedBlock> *pCrowd = nullptr;
std::atomic<bool> bCrowd{false};

bool FitsEntry(const void *pBlock)
{
    return (reinterpret_cast<std::uintptr_t>(pBlock) & ~ADDRESS) == 0;
}

// The entry that holds the block, or null.
std::atomic<std::uint64_t> *FindEntry(const void *pBlock)
{
    if (FitsEntry(pBlock))
        for (std::atomic<std::uint64_t> &unEntry : LiveBucketOf(pBlock).aunBlocks)
            if ((unEntry.load(std::memory_order_relaxed) & ADDRESS) == reinterpret_cast<std::uintptr_t>(pBlock))
                return &unEntry;
    return nullptr;
}
} // namespace

void AddLiveBlockShared(void *pBlock, int nOrigin)
{
    if (FitsEntry(pBlock)) {
        LiveBucket &bucket = LiveBucketOf(pBlock);
        for (int i = LiveBucket::OWN; i < LiveBucket::ALL; ++i) {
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

int TakeLiveBlockShared(void *pBlock)
{
    if (!pBlock)
        return NO_ORIGIN;
    if (std::atomic<std::uint64_t> *punEntry = FindEntry(pBlock)) {
        std::uint64_t unEntry = *punEntry;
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

bool LiveBlockHangs(const void *pBlock)
{
    const std::atomic<std::uint64_t> *punEntry = pBlock ? FindEntry(pBlock) : nullptr;
    if (!punEntry)
        return false;
    const LiveBucket &bucket = LiveBucketOf(pBlock);
    return bucket.aunCalls[punEntry - bucket.aunBlocks] != 0;
}

void HangLiveBlock(const void *pBlock, std::uint64_t unCall)
{
    if (const std::atomic<std::uint64_t> *punEntry = FindEntry(pBlock)) {
        LiveBucket &bucket = LiveBucketOf(pBlock);
        bucket.aunCalls[punEntry - bucket.aunBlocks] = unCall;
    } else if (bCrowd) {
        const platform::Hold lock(platform::LOCK_LIVE_BLOCKS);
        if (const auto found = pCrowd->find(pBlock); found != pCrowd->end())
            found->second.unCall = unCall;
    }
}

void FreeBlocksOfCalls(std::uint64_t unFirst, std::uint64_t unLast, int (*pfnFree)(void *))
{
    const auto isMeant = [=](std::uint64_t unCall) { return unCall >= unFirst && unCall <= unLast; };
    for (LiveBucket &bucket : aLiveBuckets)
        for (int i = 0; i < LiveBucket::ALL; ++i)
            if (isMeant(bucket.aunCalls[i])) {
                bucket.aunCalls[i] = 0;
                pfnFree(reinterpret_cast<void *>(bucket.aunBlocks[i] & ADDRESS));
            }
    if (!bCrowd)
        return;
    std::vector<void *> blocks;
    {
        const platform::Hold lock(platform::LOCK_LIVE_BLOCKS);
        for (const auto &[pBlock, crowded] : *pCrowd)
            if (isMeant(crowded.unCall))
                blocks.push_back(const_cast<void *>(pBlock));
    }
    for (void *pBlock : blocks)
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
