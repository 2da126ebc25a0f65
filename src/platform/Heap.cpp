#include "platform/Heap.h"

#include "platform/ThreadStripe.h"

#include <atomic>
#include <cstring>

namespace platform
{
namespace
{
#ifdef __SANITIZE_ADDRESS__
constexpr std::size_t MOST_KEPT = 0; // the sanitizer is to see each block end
#else
constexpr std::size_t MOST_KEPT = 128 << 20;
#endif

// Only its own thread puts blocks in. They are taken out with an exchange, since DropKeptBlocks may come from another.
struct alignas(64) KeptBlocks {
    static constexpr int SLOTS = 16;
    std::atomic<void *> apBlocks[SLOTS];
    std::atomic<std::size_t> anSizes[SLOTS];

    // The first that is large enough and not much too large.
    void *Take(std::size_t nSize)
    {
        for (int i = 0; i < SLOTS; ++i) {
            const std::size_t nHas = anSizes[i].load(std::memory_order_relaxed);
            if (nHas < nSize || nHas > nSize + nSize / 4)
                continue;
            anSizes[i].store(0, std::memory_order_relaxed);
            if (void *pBlock = apBlocks[i].exchange(nullptr))
                return pBlock;
        }
        return nullptr;
    }

    bool Keep(void *pBlock, std::size_t nSize)
    {
        std::size_t nTotal = nSize;
        int nFree = SLOTS;
        for (int i = 0; i < SLOTS; ++i) {
            const std::size_t nHas = anSizes[i].load(std::memory_order_relaxed);
            nTotal += nHas;
            nFree = nHas == 0 ? i : nFree;
        }
        if (nTotal > MOST_KEPT || nFree == SLOTS)
            return false;
        anSizes[nFree].store(nSize, std::memory_order_relaxed);
        HeapFree(apBlocks[nFree].exchange(pBlock)); // one only if DropKeptBlocks has come between
        return true;
    }
};
KeptBlocks aKept[THREAD_STRIPES];
} // namespace

void *LargeAllocate(std::size_t nSize, bool bZeroFilled)
{
    const int nStripe = ThreadStripe();
    if (void *pBlock = nStripe >= 0 ? aKept[nStripe].Take(nSize) : nullptr)
        return bZeroFilled ? std::memset(pBlock, 0, nSize) : pBlock;
    return HeapAllocate(nSize, bZeroFilled);
}

void LargeFree(void *pBlock)
{
    const int nStripe = ThreadStripe();
    if (nStripe < 0 || !aKept[nStripe].Keep(pBlock, HeapBlockSize(pBlock)))
        HeapFree(pBlock);
}

void DropKeptBlocks()
{
    for (KeptBlocks &kept : aKept)
        for (int i = 0; i < KeptBlocks::SLOTS; ++i) {
            HeapFree(kept.apBlocks[i].exchange(nullptr));
            kept.anSizes[i] = 0;
        }
}
} // namespace platform
