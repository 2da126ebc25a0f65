/*
 * Checks the pools that keep memory blocks in lists, where a block is known by its pool, owner
 * number and allocating thread. PoolAlloc takes a new block when it gets null and otherwise
 * resizes the given one; blocks go back singly, by owner, by thread or by pool. ScarceMemory
 * limits how many blocks can be had and counts those still live, which shows the tests what was
 * freed. The fixture empties the pools after each test and expects no block to be left.
 */
#include "image/wt/WTPool.h"

#include "base/Guard.h"
#include "image/wt/WTCodes.h"
#include "support/ScarceMemory.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <thread>
#include <vector>

namespace
{
constexpr std::uint64_t MINE = 1000, OTHER = 1001;

bool IsAll(const void *pBytes, std::size_t nBytes, std::uint8_t byValue)
{
    const auto *p = static_cast<const std::uint8_t *>(pBytes);
    return std::all_of(p, p + nBytes, [=](std::uint8_t by) { return by == byValue; });
}

// Counts the blocks that the pools have and have not given back.
class WTPool : public testing::Test
{
  protected:
    // The body runs before m_memory is destroyed, so the count still covers the blocks of the
    // test.
    ~WTPool()
    {
        PoolFreeAll();
        EXPECT_EQ(ScarceMemory::Live(), 0);
    }
    const ScarceMemory m_memory{100};
};
} // namespace

TEST_F(WTPool, FreesWhatIsChosenAndNothingElse)
{
    constexpr struct {
        const char *szName;
        int nPool;
        std::uint64_t ullOwner;
        int nLeft; // of the six blocks below
    } CHOICES[] = {
        {"one owner", 0, MINE, 4},
        {"an owner without blocks", 0, 77, 6},
        {"all owners of the thread", 0, OWNER_THREAD, 3},
        {"everybody", 0, OWNER_ALL, 1},
        {"another pool", 2, OWNER_ALL, 6},
    };
    // Five of the six blocks are in pool 0, two of them from another thread. MINE frees the two
    // that this thread has there and leaves 4, OWNER_THREAD takes OTHER's as well and leaves 3,
    // and OWNER_ALL crosses threads and leaves just the one in pool 1.
    for (const auto &choice : CHOICES) {
        SCOPED_TRACE(choice.szName);
        PoolAlloc(0, nullptr, 10, 0, MINE);
        PoolAlloc(0, nullptr, 10, 0, OTHER);
        PoolAlloc(0, nullptr, 10, 0, MINE);
        PoolAlloc(1, nullptr, 10, 0, MINE);
        void *pFromThere = nullptr;
        std::thread([&] {
            pFromThere = PoolAlloc(0, nullptr, 10, 0, MINE);
            PoolAlloc(0, nullptr, 10, 0, OTHER);
        }).join();
        ASSERT_EQ(ScarceMemory::Live(), 6);
        EXPECT_EQ(PoolFreeOwner(choice.nPool, choice.ullOwner), 0);
        EXPECT_EQ(ScarceMemory::Live(), choice.nLeft);
        PoolFreeAll();
        EXPECT_EQ(ScarceMemory::Live(), 0);
    }
}

TEST_F(WTPool, LeavesARunningCallItsBlocksWhenAnotherThreadEndsTheLibrary)
{
    Guarded([] {
        void *pBlock = PoolAlloc(1, nullptr, 10, 0, MINE);
        // The join returns only if TerminateLib does not wait for the running call. The block must
        // still be in its list afterwards, or it could not be resized.
        std::thread(TerminateLib).join();
        EXPECT_NE(PoolAlloc(1, pBlock, 20, 0, MINE), nullptr);
        PoolFreeOwner(1, MINE);
    });
}

TEST_F(WTPool, ResizesABlockInItsListAndClearsOnlyWhatWasAdded)
{
    auto *pFirst = static_cast<std::uint8_t *>(PoolAlloc(1, nullptr, 20, ZERO_FILLED, MINE));
    auto *pSecond = static_cast<std::uint8_t *>(PoolAlloc(1, nullptr, 20, 0, MINE));
    PoolAlloc(1, nullptr, 20, 0, MINE);
    EXPECT_TRUE(IsAll(pFirst, 20, 0));
    std::memset(pFirst, 7, 20);
    std::memset(pSecond, 9, 20);
    // By little, which the heap has room for already, by more, and back.
    std::uint32_t unKept = 20;
    for (std::uint32_t unSize : {21u, 23u, 5000u, 10u, 100u, 300000u}) {
        SCOPED_TRACE(unSize);
        pFirst = static_cast<std::uint8_t *>(PoolAlloc(1, pFirst, unSize, ZERO_FILLED, MINE));
        ASSERT_TRUE(pFirst);
        // Going from 10 to 100 bytes, 10 stay and 90 must be 0, although the memory may still hold
        // sevens from when it was larger. When shrinking, the second range is empty.
        const std::uint32_t unStays = std::min(unKept, unSize);
        EXPECT_TRUE(IsAll(pFirst, unStays, 7));
        EXPECT_TRUE(IsAll(pFirst + unStays, unSize - unStays, 0));
        std::memset(pFirst, 7, unSize);
        unKept = unSize;
    }
    EXPECT_TRUE(IsAll(pSecond, 20, 9));
    EXPECT_EQ(ScarceMemory::Live(), 3);
    PoolFreeBlock(1, pFirst);
    EXPECT_EQ(ScarceMemory::Live(), 2);
    EXPECT_EQ(PoolFreeOwnerReturn(1, -5, MINE), -5);
    EXPECT_EQ(ScarceMemory::Live(), 0);
}

TEST_F(WTPool, TakesHalfAsMuchAgainForGrowingLists)
{
    auto *pList = static_cast<std::uint8_t *>(PoolAllocGrow(0, nullptr, 101, 0, MINE));
    // 101 bytes asked for make 101 + 50 = 151, so this many may be written.
    std::memset(pList, 7, 151);
    PoolFreeOwner(0, MINE);
    EXPECT_EQ(ScarceMemory::Live(), 1); // it is in pool 1
    pList = static_cast<std::uint8_t *>(PoolAllocGrow(1, pList, 200, ZERO_FILLED, MINE));
    EXPECT_TRUE(IsAll(pList, 151, 7));
    // 200 becomes 300, and clearing starts behind the 151 bytes really held, not behind the 101
    // asked for.
    EXPECT_TRUE(IsAll(pList + 151, 149, 0));
    // One and a half times this is 4,500,000,000, more than 32 bits hold; it must fail and not
    // wrap round to a smaller block.
    EXPECT_EQ(PoolAllocGrow(1, nullptr, 3000000000u, 0, MINE), nullptr);
    EXPECT_EQ(PoolAlloc(1, nullptr, 0xFFFFFFFF, 0, MINE), nullptr);
    PoolFreeOwner(1, MINE);
}

TEST_F(WTPool, LeavesAloneWhatIsNotItsOwn)
{
    void *pUntracked = PoolAlloc(0, nullptr, 10, 0, OWNER_UNTRACKED);
    void *pMine = PoolAlloc(0, nullptr, 10, 0, MINE);
    std::thread([=] {
        // Address and owner number fit, yet nothing is freed, because the block belongs to another
        // thread.
        EXPECT_EQ(PoolFreeBlock(0, pMine), 0);
        EXPECT_EQ(PoolFreeOwner(0, MINE), 0);
        EXPECT_EQ(PoolFreeOwner(0, OWNER_THREAD), 0);
    }).join();
    PoolFreeBlock(0, nullptr);
    PoolFreeBlock(0, pUntracked);
    // A block is looked for in the given pool alone, so a wrong pool number leaves it be.
    PoolFreeBlock(1, pMine);
    EXPECT_EQ(ScarceMemory::Live(), 2);
    PoolFreeAll();
    EXPECT_EQ(ScarceMemory::Live(), 1);
    // Even PoolFreeAll passes over the untracked block, so it has to go before the fixture counts.
    FreeMemory(pUntracked);
}

TEST(WTPoolWithoutMemory, KeepsABlockThatCannotGrow)
{
    const ScarceMemory memory(1);
    auto *pBlock = static_cast<std::uint8_t *>(PoolAlloc(1, nullptr, 20, 0, MINE));
    std::memset(pBlock, 7, 20);
    EXPECT_EQ(PoolAlloc(1, nullptr, 20, 0, MINE), nullptr);
    // A failed resize leaves the old block with its contents, and still in the list, where
    // PoolFreeOwner finds it.
    EXPECT_EQ(PoolAlloc(1, pBlock, 100000, ZERO_FILLED, MINE), nullptr);
    EXPECT_TRUE(IsAll(pBlock, 20, 7));
    void *pTarget = nullptr;
    EXPECT_EQ(WTCopyToPoolBuffer("text", 4, &pTarget), WT_LOWMEMORY);
    PoolFreeOwner(1, MINE);
    EXPECT_EQ(ScarceMemory::Live(), 0);
}

TEST(WTPoolThreads, ShareAPoolWithoutMeetingEachOthersBlocks)
{
    std::vector<std::thread> threads;
    for (int nThread = 0; nThread < 8; ++nThread)
        threads.emplace_back([nThread] {
            // Seeds start at 1, as minstd_rand turns 0 into 1 and two threads would then draw the
            // same numbers.
            std::minstd_rand random(nThread + 1u);
            std::vector<std::pair<std::uint8_t *, std::uint32_t>> blocks;
            for (int i = 0; i < 3000; ++i) {
                const std::uint32_t unSize = 1 + random() % 500;
                if (blocks.size() < 20) {
                    blocks.emplace_back(static_cast<std::uint8_t *>(PoolAlloc(1, nullptr, unSize, 0, MINE)), unSize);
                } else if (random() % 20 == 0) {
                    // The owner number is the same in all eight threads, so just the thread keeps
                    // their blocks apart. The addresses are dead afterwards and must be forgotten.
                    PoolFreeOwner(1, OWNER_THREAD);
                    blocks.clear();
                    continue;
                } else {
                    auto &[pBlock, unOldSize] = blocks[random() % blocks.size()];
                    ASSERT_TRUE(IsAll(pBlock, unOldSize, std::uint8_t(nThread)));
                    pBlock = static_cast<std::uint8_t *>(PoolAlloc(1, pBlock, unSize, 0, MINE));
                    ASSERT_TRUE(IsAll(pBlock, std::min(unOldSize, unSize), std::uint8_t(nThread)));
                    std::memset(pBlock, nThread, unSize);
                    unOldSize = unSize;
                    continue;
                }
                std::memset(blocks.back().first, nThread, unSize);
            }
            PoolFreeOwner(1, OWNER_THREAD);
        });
    for (std::thread &thread : threads)
        thread.join();
}

// Nobody may use a block any more when its pool is emptied, but a thread that is late finds the lists whole.
TEST(WTPoolThreads, CanEmptyAPoolWhileOthersLookForTheirs)
{
    std::atomic<bool> bDone{false};
    std::thread emptying([&] {
        while (!bDone)
            PoolFreeOwner(2, OWNER_ALL);
    });
    std::vector<std::thread> threads;
    for (int nThread = 0; nThread < 4; ++nThread)
        threads.emplace_back([] {
            for (std::uint32_t i = 1; i < 5000; ++i) {
                void *pBlock = PoolAlloc(2, nullptr, i, 0, MINE + i % 4);
                // The pool may have been emptied since the allocation; then null can come back and
                // there is nothing to free. For the same reason the test does not touch the bytes
                // itself.
                if (void *pResized = PoolAlloc(2, pBlock, 2 * i, ZERO_FILLED, MINE + i % 4))
                    PoolFreeBlock(2, pResized);
                PoolFreeOwner(2, MINE + i % 3);
            }
        });
    for (std::thread &thread : threads)
        thread.join();
    // Set once the workers have ended, so that the emptying goes on for as long as they run.
    bDone = true;
    emptying.join();
    PoolFreeOwner(2, OWNER_ALL);
}

TEST_F(WTPool, LosesTheBlocksOfACallThatFaults)
{
    void *pEarlier = PoolAlloc(0, nullptr, 10, 0, MINE);
    EXPECT_TRUE(Guarded([&] {
        // The resized block still counts as one from before the call and outlives the fault, while
        // the two new ones are freed whatever their pool or owner. Its new address gets out
        // through the reference.
        pEarlier = PoolAlloc(0, pEarlier, 1000, 0, MINE);
        PoolAlloc(0, nullptr, 10, 0, MINE);
        PoolAlloc(1, nullptr, 10, 0, OTHER);
        ReadEveryPage(reinterpret_cast<const void *>(16), 1);
    }));
    EXPECT_EQ(ScarceMemory::Live(), 1);
    PoolFreeBlock(0, pEarlier);
    EXPECT_EQ(ScarceMemory::Live(), 0);
}
