#include "image/wt/WTPool.h"

#include "base/Guard.h"
#include "image/wt/WTCodes.h"
#include "platform/Locks.h"

#include <cstring>
#include <utility>

namespace
{
// In front of the bytes that the user gets. The size tells which bytes a resize has added: the heap knows only how much
// the block could hold.
struct alignas(16) Block {
    Block *pNext;
    std::uint64_t unSize;
    std::uint64_t unCall; // the guarded call that made it, and whose fault frees it
};

// What one owner has taken on one thread.
struct Owner {
    const void *pThread;
    std::uint64_t ullTag;
    Block *pBlocks;
    Owner *pNext;
};

// The lock covers the lists and nothing else: memory is taken and given back outside it, and what is freed has left the
// lists before.
struct Pool {
    const platform::Lock lock;
    Owner *pOwners = nullptr;
};

Pool aPools[POOLS] = {{platform::LOCK_POOL_0}, {platform::LOCK_POOL_1}, {platform::LOCK_POOL_2}};

// An address that no other running thread has. A thread that ends without freeing leaves its blocks to the next one at
// the same address.
const void *CurrentThread()
{
    static thread_local char tcThread __attribute__((tls_model("initial-exec")));
    return &tcThread;
}

Owner *FindOwner(const Pool &pool, std::uint64_t ullTag)
{
    const void *const pThread = CurrentThread();
    Owner *pOwner = pool.pOwners;
    while (pOwner && (pOwner->ullTag != ullTag || pOwner->pThread != pThread))
        pOwner = pOwner->pNext;
    return pOwner;
}

void Push(Owner *pOwner, Block *pBlock)
{
    pBlock->pNext = pOwner->pBlocks;
    pOwner->pBlocks = pBlock;
}

// Into the list of its owner. Gives what the user gets, or frees the block and gives null where there is no memory for
// a new owner.
void *Add(Pool &pool, std::uint64_t ullTag, Block *pBlock)
{
    {
        const platform::Hold lock(pool.lock);
        if (Owner *pOwner = FindOwner(pool, ullTag)) {
            Push(pOwner, pBlock);
            return pBlock + 1;
        }
    }
    auto *pOwner = static_cast<Owner *>(AllocateMemoryInternal(nullptr, sizeof(Owner), 0));
    if (!pOwner) {
        FreeMemory(pBlock);
        return nullptr;
    }
    *pOwner = {CurrentThread(), ullTag, nullptr, nullptr};
    Push(pOwner, pBlock);
    const platform::Hold lock(pool.lock);
    pOwner->pNext = std::exchange(pool.pOwners, pOwner);
    return pBlock + 1;
}

// Takes a block of the calling thread out of its list and gives the owner's tag.
bool Remove(Pool &pool, const Block *pBlock, std::uint64_t *pullTag)
{
    const void *const pThread = CurrentThread();
    const platform::Hold lock(pool.lock);
    for (Owner *pOwner = pool.pOwners; pOwner; pOwner = pOwner->pNext) {
        if (pOwner->pThread != pThread)
            continue;
        for (Block **ppLink = &pOwner->pBlocks; *ppLink; ppLink = &(*ppLink)->pNext) {
            if (*ppLink != pBlock)
                continue;
            *ppLink = pBlock->pNext;
            *pullTag = pOwner->ullTag;
            return true;
        }
    }
    return false;
}

// Takes the chosen owners out of the pool, in their order.
template <class Choose> Owner *RemoveOwners(Pool &pool, Choose isChosen)
{
    Owner *pRemoved = nullptr, **ppLastRemoved = &pRemoved;
    const platform::Hold lock(pool.lock);
    for (Owner **ppLink = &pool.pOwners; *ppLink;) {
        Owner *const pOwner = *ppLink;
        if (!isChosen(*pOwner)) {
            ppLink = &pOwner->pNext;
            continue;
        }
        *ppLink = std::exchange(pOwner->pNext, nullptr);
        *ppLastRemoved = pOwner;
        ppLastRemoved = &pOwner->pNext;
    }
    return pRemoved;
}

void FreeBlocks(const Owner &owner)
{
    for (Block *pBlock = owner.pBlocks; pBlock;)
        FreeMemory(std::exchange(pBlock, pBlock->pNext));
}

void FreeOwners(Owner *pOwner)
{
    while (pOwner) {
        FreeBlocks(*pOwner);
        FreeMemoryInternal(std::exchange(pOwner, pOwner->pNext));
    }
}

// Frees the blocks of the calls that a fault has ended. Call numbers are unique across threads, so the thread need not
// be tested.
void FreeBlocksOfFault(std::uint64_t unFirstCall, std::uint64_t unLastCall)
{
    Owner lost = {};
    for (Pool &pool : aPools) {
        const platform::Hold lock(pool.lock);
        for (Owner *pOwner = pool.pOwners; pOwner; pOwner = pOwner->pNext)
            for (Block **ppLink = &pOwner->pBlocks; *ppLink;)
                if ((*ppLink)->unCall >= unFirstCall && (*ppLink)->unCall <= unLastCall)
                    Push(&lost, std::exchange(*ppLink, (*ppLink)->pNext));
                else
                    ppLink = &(*ppLink)->pNext;
    }
    FreeBlocks(lost);
}

void *MakeBlock(Pool &pool, std::uint32_t unSize, std::uint16_t unFlags, std::uint64_t ullTag)
{
    auto *pBlock = static_cast<Block *>(AllocateMemory(nullptr, unSize + sizeof(Block), unFlags));
    if (!pBlock)
        return nullptr;
    pBlock->unSize = unSize;
    pBlock->unCall = CurrentCall();
    FreeAfterFaults(FreeBlocksOfFault);
    return Add(pool, ullTag, pBlock);
}

// The block leaves its list while it may move, and comes back to the front of it: one that keeps growing is found at
// once.
void *ResizeBlock(Pool &pool, Block *pBlock, std::uint32_t unSize, std::uint16_t unFlags)
{
    std::uint64_t ullTag = 0;
    if (!Remove(pool, pBlock, &ullTag))
        return nullptr;
    // Not asked for zeros: the allocators would clear all of a block that is large enough already.
    auto *pResized = static_cast<Block *>(AllocateMemory(pBlock, unSize + sizeof(Block), unFlags & ~ZERO_FILLED));
    if (!pResized) {
        Add(pool, ullTag, pBlock);
        return nullptr;
    }
    const std::uint64_t unOldSize = std::exchange(pResized->unSize, unSize);
    if ((unFlags & ZERO_FILLED) && unSize > unOldSize)
        std::memset(reinterpret_cast<std::uint8_t *>(pResized + 1) + unOldSize, 0, unSize - unOldSize);
    return Add(pool, ullTag, pResized);
}

void *Allocate(int nPool, void *pBlock, std::uint64_t unSize, std::uint16_t unFlags, std::uint64_t ullOwner)
{
    if (unSize > UINT32_MAX - sizeof(Block))
        return nullptr;
    if (ullOwner == OWNER_UNTRACKED)
        return AllocateMemory(pBlock, std::uint32_t(unSize), unFlags);
    if (!pBlock)
        return MakeBlock(aPools[nPool], std::uint32_t(unSize), unFlags, ullOwner);
    return ResizeBlock(aPools[nPool], static_cast<Block *>(pBlock) - 1, std::uint32_t(unSize), unFlags);
}
} // namespace

void *PoolAlloc(int nPool, void *pBlock, std::uint32_t unSize, std::uint16_t unFlags, std::uint64_t ullOwner)
{
    return Allocate(nPool, pBlock, unSize, unFlags, ullOwner);
}

void *PoolAllocGrow(int, void *pBlock, std::uint32_t unSize, std::uint16_t unFlags, std::uint64_t ullOwner)
{
    return Allocate(1, pBlock, std::uint64_t(unSize) + unSize / 2, unFlags, ullOwner);
}

int PoolFreeBlock(int nPool, void *pBlock)
{
    std::uint64_t ullTag = 0;
    if (pBlock && Remove(aPools[nPool], static_cast<Block *>(pBlock) - 1, &ullTag))
        FreeMemory(static_cast<Block *>(pBlock) - 1);
    return 0;
}

int PoolFreeOwner(int nPool, std::uint64_t ullOwner)
{
    const void *const pThread = CurrentThread();
    FreeOwners(RemoveOwners(aPools[nPool], [=](const Owner &owner) {
        return ullOwner == OWNER_ALL ||
               (owner.pThread == pThread && (ullOwner == OWNER_THREAD || owner.ullTag == ullOwner));
    }));
    return 0;
}

int PoolFreeOwnerReturn(int nPool, int nStatus, std::uint64_t ullOwner)
{
    PoolFreeOwner(nPool, ullOwner);
    return nStatus;
}

void PoolFreeAll()
{
    for (Pool &pool : aPools)
        FreeOwners(RemoveOwners(pool, [](const Owner &owner) { return !owner.pBlocks || !owner.pBlocks->unCall; }));
}

int WTCopyToPoolBuffer(const void *pSource, std::int32_t nCount, void **ppTarget)
{
    *ppTarget = PoolAlloc(1, *ppTarget, std::uint32_t(nCount), ZERO_FILLED, OWNER_FLRmain);
    if (!*ppTarget)
        return WT_LOWMEMORY;
    std::memcpy(*ppTarget, pSource, std::uint32_t(nCount));
    return WT_SUCCESS;
}
