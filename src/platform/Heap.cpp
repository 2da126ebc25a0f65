// Each thread keeps the large blocks that it has freed last. Where there is no room for another, those that have lain
// longest go, so that what is kept follows the sizes of the sheets. A page whose blocks pass the bound gets some of
// them fresh every time; huge memory pages, where the system has them, make that several times cheaper.
#include "platform/Heap.h"

#include "platform/ThreadStripe.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstring>
#include <sys/mman.h>

namespace platform
{
namespace
{
#ifdef __SANITIZE_ADDRESS__
constexpr bool KEEPS_BLOCKS = false; // the sanitizer is to see each block end
#else
constexpr bool KEEPS_BLOCKS = true;
#endif

constexpr std::size_t MEMORY_PAGE = 4096;
constexpr std::size_t HUGE_PAGES_FROM = 4 << 20; // such a block holds a whole huge page, wherever it begins

// Only its own thread puts blocks in. They are taken out with an exchange, since DropKeptBlocks may come from another.
class alignas(64) KeptBlocks
{
  public:
    // The smallest that is large enough, if it is not much too large.
    void *Take(std::size_t nSize)
    {
        Slot *pBest = nullptr;
        std::size_t nBest = nSize + nSize / 4 + 1;
        for (Slot &slot : m_slots)
            if (const std::size_t nHas = slot.Size(); nHas >= nSize && nHas < nBest) {
                pBest = &slot;
                nBest = nHas;
            }
        return pBest ? pBest->Empty() : nullptr;
    }

    // The block must not be larger than MOST_KEPT.
    void Keep(void *pBlock, std::size_t nSize)
    {
        Slot &slot = MakeRoom(nSize);
        slot.unKeptAt = ++m_unKept;
        slot.nSize.store(nSize, std::memory_order_relaxed);
        HeapFree(slot.pBlock.exchange(pBlock)); // one only if DropKeptBlocks has come between
    }

    bool Holds(const void *pBlock) const
    {
        return std::ranges::any_of(m_slots, [=](const Slot &slot) { return slot.pBlock == pBlock; });
    }

    bool Drop()
    {
        bool bAny = false;
        for (Slot &slot : m_slots) {
            void *pBlock = slot.Empty();
            bAny |= pBlock != nullptr;
            HeapFree(pBlock);
        }
        return bAny;
    }

  private:
    struct Slot {
        std::atomic<void *> pBlock;
        std::atomic<std::size_t> nSize; // 0: empty
        std::uint64_t unKeptAt;

        std::size_t Size() const { return nSize.load(std::memory_order_relaxed); }
        void *Empty()
        {
            nSize.store(0, std::memory_order_relaxed);
            return pBlock.exchange(nullptr);
        }
    };

    Slot &MakeRoom(std::size_t nSize)
    {
        for (;;) {
            std::size_t nTotal = nSize;
            Slot *pEmpty = nullptr, *pOldest = nullptr;
            for (Slot &slot : m_slots) {
                const std::size_t nHas = slot.Size();
                nTotal += nHas;
                if (nHas == 0)
                    pEmpty = &slot;
                else if (!pOldest || slot.unKeptAt < pOldest->unKeptAt)
                    pOldest = &slot;
            }
            if (pEmpty && nTotal <= MOST_KEPT)
                return *pEmpty;
            HeapFree(pOldest->Empty());
        }
    }

    Slot m_slots[64];
    std::uint64_t m_unKept; // counts the blocks that were put in
};
KeptBlocks aKept[THREAD_STRIPES];

void AskForHugePages(void *pBlock, std::size_t nSize)
{
    const std::size_t nIntoPage = std::uintptr_t(pBlock) % MEMORY_PAGE;
    madvise(reinterpret_cast<void *>(std::uintptr_t(pBlock) - nIntoPage), nIntoPage + nSize, MADV_HUGEPAGE);
}
} // namespace

void *LargeAllocate(std::size_t nSize, bool bZeroFilled)
{
    const int nStripe = ThreadStripe();
    if (void *pBlock = nStripe >= 0 ? aKept[nStripe].Take(nSize) : nullptr)
        return bZeroFilled ? std::memset(pBlock, 0, nSize) : pBlock;
    void *pFresh = HeapAllocate(nSize, bZeroFilled);
    if (pFresh && nSize >= HUGE_PAGES_FROM)
        AskForHugePages(pFresh, nSize);
    return pFresh;
}

void LargeFree(void *pBlock)
{
    const int nStripe = ThreadStripe();
    const std::size_t nSize = HeapBlockSize(pBlock);
    if (KEEPS_BLOCKS && nStripe >= 0 && nSize <= MOST_KEPT)
        aKept[nStripe].Keep(pBlock, nSize);
    else
        HeapFree(pBlock);
}

bool IsKept(const void *pBlock)
{
    return pBlock && std::ranges::any_of(aKept, [=](const KeptBlocks &kept) { return kept.Holds(pBlock); });
}

bool DropKeptBlocks()
{
    bool bAny = false;
    for (KeptBlocks &kept : aKept)
        bAny |= kept.Drop();
    return bAny;
}
} // namespace platform
