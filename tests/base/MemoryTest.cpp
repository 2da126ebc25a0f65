/*
 * Checks the library's heap: making, growing and freeing blocks, the use of an allocator supplied
 * by the host, behaviour when memory is short, usage counts and tables of row pointers. The Host
 * functions wrap malloc and count their calls, so a test can tell which side served a block. The
 * installed allocator and the usage counts outlive a single call, which is why the fixture resets
 * the first after each test and the counting test clears the second itself.
 */
#include "base/Memory.h"
#include "base/MemoryWatch.h"

#include "base/Buffer.h"
#include "base/Log.h"
#include "support/DebugLog.h"
#include "support/ScarceHeap.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace
{
// An allocator as a host might install it, that counts what it is asked for.
struct HostCalls {
    // Shared by the Host functions without a lock, so they suit tests that call them from one
    // thread.
    int nAllocated, nFreed, nReallocated;
    std::size_t nLastSize;
};
HostCalls calls;

void *HostAllocate(std::size_t nSize)
{
    ++calls.nAllocated;
    calls.nLastSize = nSize;
    return std::malloc(nSize);
}
void HostFree(void *pBlock)
{
    ++calls.nFreed;
    std::free(pBlock);
}
void *HostReallocate(void *pBlock, std::size_t nSize)
{
    ++calls.nReallocated;
    return std::realloc(pBlock, nSize);
}
std::size_t HostBlockSize(void *pBlock)
{
    return malloc_usable_size(pBlock);
}
void *FaultyAllocate(std::size_t)
{
    // The pointer itself is volatile, so the compiler cannot foresee the address and must perform
    // the read that faults.
    void **const volatile ppNowhere = reinterpret_cast<void **>(16);
    return *ppNowhere;
}

// While one of these lives, the process gets no more than so many bytes from the system.
class LittleMemory
{
  public:
    // The first number in statm is the size of the address space in pages. The new soft limit is
    // that size in bytes plus nMore; the hard limit stays as it was, so that the destructor may
    // raise the soft one again.
    explicit LittleMemory(std::size_t nMore)
    {
        std::size_t nPages = 0;
        std::ifstream("/proc/self/statm") >> nPages;
        getrlimit(RLIMIT_AS, &m_before);
        const rlimit now = {nPages * std::size_t(sysconf(_SC_PAGESIZE)) + nMore, m_before.rlim_max};
        setrlimit(RLIMIT_AS, &now);
    }
    LittleMemory(const LittleMemory &) = delete;
    ~LittleMemory() { setrlimit(RLIMIT_AS, &m_before); }

  private:
    rlimit m_before;
};

class Memory : public testing::Test
{
  protected:
    void SetUp() override { calls = {}; }
    // Four null pointers bring back the library's own heap. Without this the next test would still
    // allocate through the host's functions.
    void TearDown() override { SetAllocFunctions(nullptr, nullptr, nullptr, nullptr); }
};
} // namespace

TEST_F(Memory, KeepsGrowsAndClearsBlocks)
{
    auto *pBlock = static_cast<std::uint8_t *>(AllocateMemory(nullptr, 100, 0));
    std::fill_n(pBlock, 100, 7);
    // A smaller size leaves the block where it is and its contents whole, even past the new size.
    EXPECT_EQ(AllocateMemory(pBlock, 50, 0), pBlock);
    EXPECT_EQ(std::count(pBlock, pBlock + 100, 7), 100);
    // ZERO_FILLED clears just the 50 bytes asked for; bytes 50 to 99 keep their sevens, also when
    // the block grows to 1 MiB below.
    EXPECT_EQ(AllocateMemory(pBlock, 50, ZERO_FILLED), pBlock);
    EXPECT_EQ(std::count(pBlock, pBlock + 50, 0), 50);
    EXPECT_EQ(std::count(pBlock + 50, pBlock + 100, 7), 50);

    auto *pLarge = static_cast<std::uint8_t *>(AllocateMemory(pBlock, 1 << 20, ZERO_FILLED));
    EXPECT_EQ(std::count(pLarge + 50, pLarge + 100, 7), 50);
    EXPECT_EQ(std::count(pLarge + 128, pLarge + (1 << 20), 0), (1 << 20) - 128);
    EXPECT_EQ(FreeMemory(pLarge), 0);
    EXPECT_EQ(AllocateMemory(nullptr, 0, 0), nullptr);
}

// Else one would be kept for each page whose block begins small.
TEST_F(Memory, KeepsNoBlockThatHasGrown)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "no block is kept under the sanitizer";
#endif
    constexpr std::uint32_t SMALL = 1 << 20, GROWN = 48 << 20; // larger than what malloc itself keeps
    // hblkhd is the number of bytes that malloc holds in mapped blocks. Had even one grown block
    // been kept, it would have risen by at least GROWN.
    const std::size_t nBefore = mallinfo2().hblkhd;
    for (int i = 0; i < 3; ++i)
        FreeMemoryInternal(AllocateMemoryInternal(AllocateMemoryInternal(nullptr, SMALL, 0), GROWN, 0));
    EXPECT_LT(mallinfo2().hblkhd, nBefore + GROWN);
}

TEST_F(Memory, GivesUpTheBlocksThatItKeepsBeforeItRefusesOne)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "no block is kept under the sanitizer";
#endif
    constexpr std::uint32_t MB = 1 << 20, SMALL = 64 << 10;
    // The 1600 small blocks of 64 KiB add up to 100 MiB, as much as the single large ones. The
    // host's case stands last because its allocator stays installed until TearDown.
    const struct {
        const char *szName;
        std::uint32_t unFirstSize, unSize;
        int nBlocks;
        bool bFromHost = false;
    } CASES[] = {{"a large one", 0, 100 * MB, 1},
                 {"one that grows", MB, 100 * MB, 1},
                 {"small ones", 0, SMALL, 1600},
                 {"one of the host's", 0, 100 * MB, 1, true}};
    for (const auto &c : CASES) {
        if (c.bFromHost)
            SetAllocFunctions(HostAllocate, HostFree, HostReallocate, HostBlockSize);
        // AllocateMemory runs once here and its result is copied into every entry. A case with
        // several blocks therefore needs a first size of 0, which gives null.
        std::vector<void *> blocks(std::size_t(c.nBlocks), AllocateMemory(nullptr, c.unFirstSize, 0));
        // This freed block is one the library may keep. It is made before the limit is set, since
        // 200 MiB would not fit afterwards. With 20 MiB left, a request for 100 MiB can succeed
        // only if the kept memory is given up.
        FreeMemoryInternal(AllocateMemoryInternal(nullptr, 200 * MB, 0));
        {
            const LittleMemory memory(20 * MB);
            // On failure the old pointer stays in the vector, so the block is not lost and the
            // size check below reports the case.
            for (void *&pBlock : blocks)
                if (void *pMade = AllocateMemory(pBlock, c.unSize, 0))
                    pBlock = pMade;
        }
        for (void *pBlock : blocks) {
            ASSERT_GE(SizeOfBlock(pBlock, false).value_or(0), c.unSize) << c.szName;
            FreeMemoryInternal(pBlock);
        }
    }
}

TEST_F(Memory, RefusesWhatIsNoLiveBlock)
{
    int nLocal = 0;
    void *pFreed = AllocateMemory(nullptr, 64, 0), *pLargeFreed = AllocateMemoryInternal(nullptr, 64 << 20, 0);
    FreeMemory(pFreed);
    FreeMemory(pLargeFreed); // its pages are gone now
    // Freeing gives 0 for a refused pointer just as for a good one. What counts is that the calls
    // return without a fault, and that AllocateMemory answers null instead of resizing.
    for (void *pWrong : {pFreed, pLargeFreed, static_cast<void *>(&nLocal), reinterpret_cast<void *>(1),
                         reinterpret_cast<void *>(~std::uintptr_t(0))}) {
        EXPECT_EQ(FreeMemory(pWrong), 0);
        EXPECT_EQ(FreeMemoryInternal(pWrong), 0);
        EXPECT_EQ(AllocateMemory(pWrong, 10, 0), nullptr);
    }
    EXPECT_EQ(FreeMemory(nullptr), 0);
}

TEST_F(Memory, UsesACompleteTableOfTheCallerOnly)
{
    // With one function absent the table is refused, and allocation then fails rather than falling
    // back on the library's heap.
    EXPECT_EQ(SetAllocFunctions(HostAllocate, HostFree, nullptr, HostBlockSize), 0);
    EXPECT_EQ(AllocateMemory(nullptr, 10, 0), nullptr);

    EXPECT_EQ(SetAllocFunctions(HostAllocate, HostFree, HostReallocate, HostBlockSize), 1);
    void *pBlock = AllocateMemory(nullptr, 1000, 0);
    // The host is asked for exactly the caller's size, with nothing added for bookkeeping.
    EXPECT_EQ(calls.nLastSize, 1000u);
    pBlock = AllocateMemory(pBlock, 100000, 0);
    EXPECT_EQ(calls.nReallocated, 1);
    FreeMemoryInternal(AllocateMemoryInternal(nullptr, 10, 0)); // never from the caller
    // Freeing null does not reach the host: nFreed is still 0 below.
    FreeMemory(nullptr);
    EXPECT_EQ(calls.nAllocated, 1);
    EXPECT_EQ(calls.nFreed, 0);
    FreeMemory(pBlock);
    EXPECT_EQ(calls.nFreed, 1);

    // A fault inside the host's allocator is caught and comes back as a null block.
    EXPECT_EQ(SetAllocFunctions(FaultyAllocate, HostFree, HostReallocate, HostBlockSize), 1);
    EXPECT_EQ(AllocateMemory(nullptr, 10, 0), nullptr);
}

TEST_F(Memory, GivesEachBlockBackToWhatMadeIt)
{
    // The origin belongs to the block, not to the allocator in force when it is freed. So the
    // first block bypasses HostFree while the host is installed, and the second still goes there
    // after the host's table has been removed.
    void *pOfHeap = AllocateMemory(nullptr, 100, 0);
    SetAllocFunctions(HostAllocate, HostFree, HostReallocate, HostBlockSize);
    void *pOfHost = AllocateMemory(nullptr, 100, 0);
    FreeMemory(pOfHeap);
    EXPECT_EQ(calls.nFreed, 0);
    SetAllocFunctions(nullptr, nullptr, nullptr, nullptr);
    FreeMemory(pOfHost);
    EXPECT_EQ(calls.nFreed, 1);
}

TEST_F(Memory, HandsTheHostsOwnBlocksToItsAllocator)
{
    SetAllocFunctions(HostAllocate, HostFree, HostReallocate, HostBlockSize);
    // The library did not make this block, yet with a host installed it passes it to HostFree.
    FreeMemory(std::malloc(100));
    EXPECT_EQ(calls.nFreed, 1);
    void *pBlock = std::malloc(100);
    // The internal functions refuse such a block. AllocateMemory accepts it, and leaves it in
    // place because it already holds 50 bytes.
    EXPECT_EQ(AllocateMemoryInternal(pBlock, 50, 0), nullptr);
    EXPECT_EQ(AllocateMemory(pBlock, 50, 0), pBlock);
    FreeMemory(pBlock);
    FreeMemory(AllocateMemory(std::malloc(100), 100000, 0));
    EXPECT_EQ(calls.nReallocated, 1);
    EXPECT_EQ(calls.nFreed, 3);
}

TEST_F(Memory, TakesOneAllocatorAfterAnother)
{
    // Different as far as the library can tell, which calls none of them here.
    for (std::uintptr_t i = 1; i <= 300; ++i)
        ASSERT_EQ(SetAllocFunctions(HostAllocate, HostFree, reinterpret_cast<QMReallocateFunction>(i), HostBlockSize),
                  1);
    FreeMemory(AllocateMemory(nullptr, 10, 0));
    EXPECT_EQ(calls.nFreed, 1);
}

TEST_F(Memory, ServesManyThreadsAndManyBlocks)
{
    std::vector<std::thread> threads;
    // Each thread writes one element of its own, so no lock is needed.
    std::vector<void *> passedOn(12);
    for (int i = 0; i < 12; ++i) // more threads than have a column of their own
        threads.emplace_back([&passedOn, i] {
            std::vector<std::uint32_t *> blocks(8000); // more blocks than the buckets hold
            for (std::size_t n = 0; n < blocks.size(); ++n) {
                // The block holds its index; if a thread were given the same block twice, the
                // later index would overwrite the earlier one and the check below would fail.
                blocks[n] = static_cast<std::uint32_t *>(AllocateMemory(nullptr, 16, 0));
                *blocks[n] = std::uint32_t(n);
            }
            // The last block of each thread outlives it and is freed by the main thread, so a
            // block must not depend on the thread that made it.
            passedOn[std::size_t(i)] = blocks.back();
            blocks.pop_back();
            for (std::size_t n = 0; n < blocks.size(); ++n) {
                ASSERT_EQ(*blocks[n], n);
                FreeMemory(blocks[n]);
            }
        });
    for (std::thread &thread : threads)
        thread.join();
    for (void *pBlock : passedOn) {
        EXPECT_NE(OriginOfLiveBlock(pBlock), NO_ORIGIN);
        FreeMemory(pBlock);
        EXPECT_EQ(OriginOfLiveBlock(pBlock), NO_ORIGIN);
    }
}

TEST_F(Memory, CountsWhatIsInUse)
{
    const DebugLog log(DEBUG_ANALYSIS | 3);
    MemoryUsage_Clear();
    void *pBlock = AllocateMemory(nullptr, 100, 0);
    // A block is counted with 24 bytes on top: 100 + 24 = 124, later 1000 + 24 = 1024, and 76 + 24
    // = 100 for the internal one. The peak of 1124 is the sum of the last two.
    EXPECT_EQ(GetMemoryUsage(), 124u);
    pBlock = AllocateMemory(pBlock, 50, 0);
    EXPECT_EQ(GetMemoryUsage(), 124u);
    pBlock = AllocateMemory(pBlock, 1000, 0);
    EXPECT_EQ(GetMemoryUsage(), 1024u);
    void *pInternal = AllocateMemoryInternal(nullptr, 76, 0);
    EXPECT_EQ(GetInternalMemoryUsage(), 100u);
    MemoryUsage_CurrentList();
    EXPECT_NE(log.Text().find("MemoryUsage->unSize=1024, MemoryUsage->nIsForInternal=0"), std::string::npos);
    FreeMemory(pBlock);
    FreeMemoryInternal(pInternal);
    EXPECT_EQ(GetMemoryUsage(), 0u);
    EXPECT_EQ(GetPeakMemoryUsage(), 1124u);
    EXPECT_EQ(GetPeakInternalMemoryUsage(), 100u);
    MemoryUsage_Clear();
}

TEST_F(Memory, ProbesTheCallersBufferAtHighDebugLevels)
{
    std::uint8_t aBuffer[10] = {1, 2, 3};
    std::int32_t lStatus = 1;
    {
        const DebugLog log(9);
        // At level 9 the buffer is not touched: even null passes, and the status is merely set to
        // 0.
        EXPECT_EQ(MemoryAllocationTest(nullptr, 1, 100, &lStatus), 0);
        EXPECT_EQ(lStatus, 0);
        EXPECT_EQ(log.Text(), "");
    }
    const DebugLog log(10);
    // The literal lies in memory that cannot be written, so the probe has to manage with reading.
    EXPECT_EQ(MemoryAllocationTest("read-only", 1, 9, &lStatus), 0);
    EXPECT_EQ(MemoryAllocationTest(aBuffer, 1, sizeof aBuffer, &lStatus), 0);
    EXPECT_EQ(MemoryAllocationTest(reinterpret_cast<void *>(16), 1, 100, &lStatus), ERR_EXCEPTION);
    EXPECT_EQ(lStatus, SS_MODULEFAILED);
    EXPECT_EQ(MemoryAllocationTest(nullptr, 0, 0, nullptr), 0);
}

TEST_F(Memory, TriesAgainWhileMemoryIsShort)
{
    // The host's allocator has nothing for the first two tries.
    static int nTries;
    // Static, because a lambda without captures is needed to convert to a plain function pointer.
    nTries = 0;
    SetAllocFunctions([](std::size_t nSize) { return ++nTries < 3 ? nullptr : HostAllocate(nSize); }, HostFree,
                      HostReallocate, HostBlockSize);
    const MemoryWatch memory;
    void *pBlock = comAllocateRetryExt(100);
    EXPECT_NE(pBlock, nullptr);
    // A shortage that a later try overcomes does not count as running out.
    EXPECT_FALSE(memory.RanOut());
    EXPECT_EQ(nTries, 3);
    FreeMemory(pBlock);

    const DebugLog log(1);
    // Starting far below zero keeps the counter under 3, so the allocator refuses throughout and
    // the 11 tries can be counted.
    nTries = -1000;
    EXPECT_EQ(comAllocateRetryExt(4121440), nullptr);
    EXPECT_TRUE(memory.RanOut());
    EXPECT_EQ(nTries, -1000 + 11);
    EXPECT_EQ(comAllocateRetryExt(0), nullptr);
    EXPECT_EQ(nTries, -1000 + 11); // not worth a try
}

TEST_F(Memory, IsWaitedForInVainOnlyOnceACall)
{
    static int nTries;
    nTries = 0;
    SetAllocFunctions([](std::size_t) { return ++nTries, static_cast<void *>(nullptr); }, HostFree, HostReallocate,
                      HostBlockSize);
    const ScarceHeap withoutWaiting(INT32_MAX);
    // The first request of a guarded call is tried 51 times, the two after it once each. The
    // nested Guarded does not start a new call, but the next round of the loop does, which doubles
    // the total to 106.
    for (const int nExpected : {51 + 2, 2 * (51 + 2)}) {
        Guarded([] {
            comAllocateRetryExt(100);
            Guarded([] { comAllocateRetryExt(200); }); // a step of the call
            comAllocateRetryExt(4121440);
        });
        EXPECT_EQ(nTries, nExpected);
    }
}

TEST_F(Memory, MakesTablesOfRows)
{
    std::uint8_t aPage[10][100], **ppRows = nullptr;
    EXPECT_EQ(MakeRowPointers(aPage[0], 9, 100, &ppRows, 10, 100, 0), ERR_BADVALUE);
    EXPECT_EQ(MakeRowPointers(aPage[0], 10, 100, &ppRows, 9, 100, 2), ERR_BADVALUE); // would leave the buffer
    // Rows 2 to 9 just fit: 2 + 8 = 10. With 9 rows the last would be row 10, past the end of the
    // page.
    ASSERT_EQ(MakeRowPointers(aPage[0], 10, 100, &ppRows, 8, 100, 2), 0);
    EXPECT_EQ(ppRows[0], aPage[2]);
    EXPECT_EQ(ppRows[7], aPage[9]);
    FreeRowPointers(&ppRows);

    ASSERT_EQ(AllocateByteRows(3, 5, &ppRows), 0);
    // The rows lie in one piece, 5 bytes apart, and start out as zeros.
    EXPECT_EQ(ppRows[2] - ppRows[0], 10);
    EXPECT_EQ(ppRows[2][4], 0);
    FreeByteRows(&ppRows);
    // 70000 * 70000 is 4,900,000,000, more than 32 bits can hold; the product must not wrap to a
    // smaller size that would succeed.
    EXPECT_EQ(AllocateByteRows(70000, 70000, &ppRows), ERR_LOWMEMORY); // more than a block can have
}
