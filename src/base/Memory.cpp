// The life of a block of memory.
//
// Made:  by AllocateMemory, from the host's allocator where one is installed and else from the library's heap, or by
//        AllocateMemoryInternal, always from that heap. The table of live blocks (base/LiveBlocks.h) notes its origin.
// Held:  mostly by a Buffer, which hangs it on the guarded call that made it. When a fault ends the call no destructor
//        runs, and the guard (base/Guard.cpp) frees what hangs on it. A block that outlives its call or goes to the
//        caller is taken off.
// Grown: where it came from. It stays on its call.
// Freed: to its origin, whoever frees it. A large block of the library's heap is kept for the next page
//        (platform/Heap.cpp), unless it has grown: a page that begins with a small block would never take it, and one
//        such block would pile up for each page.
#include "base/Memory.h"

#include "base/Guard.h"
#include "base/Lifetime.h"
#include "base/LiveBlocks.h"
#include "base/Log.h"
#include "base/MemoryUsage.h"
#include "base/MemoryWatch.h"
#include "platform/Clock.h"
#include "platform/Heap.h"
#include "platform/Locks.h"

#include <cstring>

namespace
{
struct AllocFunctions {
    QMAllocateFunction pfnAllocate = nullptr;
    QMFreeFunction pfnFree = nullptr;
    QMReallocateFunction pfnReallocate = nullptr;
    QMBlockSizeFunction pfnBlockSize = nullptr;

    bool operator==(const AllocFunctions &) const = default;
    bool IsComplete() const { return pfnAllocate && pfnFree && pfnReallocate && pfnBlockSize; }
};

// Origins of live blocks, beside NO_ORIGIN.
constexpr int LIBRARY_HEAP = 0;
constexpr int KEPT_ON_HEAP = 1;                          // from the library's heap, and kept when it is freed
constexpr int FIRST_ALLOCATOR = 2;                       // those that hosts have installed follow, in their order
constexpr int MAX_ALLOCATORS = 0xFFFF - FIRST_ALLOCATOR; // an origin has 16 bits

// In place of an origin: the host gave only some of the four functions, and nothing is allocated.
constexpr int PARTIAL_TABLE = -1;

// Every allocator that a caller has installed, so that a block goes back to the one that made it. Entries
// that are never used take no memory.
AllocFunctions aAllocators[MAX_ALLOCATORS];
std::atomic<int> nAllocators{0};
std::atomic<int> nOriginInForce{LIBRARY_HEAP};

// The fast path of nearly every call: no caller has ever installed an allocator, and nothing is logged.
std::atomic<bool> bAllocatorsUsed{false};
bool IsPlain()
{
    return !bAllocatorsUsed.load(std::memory_order_relaxed) && DebugLevel.load(std::memory_order_relaxed) == 0;
}

thread_local unsigned tunRefusals __attribute__((tls_model("initial-exec"))) = 0;

// One vain wait for memory is enough for a call, which may try many other ways before it gives up.
thread_local bool tbWaitedInVain __attribute__((tls_model("initial-exec"))) = false;

const AllocFunctions &AllocatorOf(int nOrigin)
{
    return aAllocators[nOrigin - FIRST_ALLOCATOR];
}

// Sets the origin of the block that it gives.
void *AllocateOnHeap(void *pBlock, std::uint32_t unSize, bool bZeroFilled, int &nOrigin)
{
    if (!pBlock) {
        nOrigin = unSize >= platform::LARGE_BLOCK ? KEPT_ON_HEAP : LIBRARY_HEAP;
        if (nOrigin == KEPT_ON_HEAP)
            return platform::LargeAllocate(unSize, bZeroFilled);
        return unSize ? platform::HeapAllocate(unSize, bZeroFilled) : nullptr;
    }
    const std::size_t nOldSize = platform::HeapBlockSize(pBlock);
    if (nOldSize >= unSize) {
        if (bZeroFilled)
            std::memset(pBlock, 0, unSize);
        return pBlock;
    }
    nOrigin = LIBRARY_HEAP; // a block that has grown is not kept
    void *pMoved = platform::HeapResize(pBlock, unSize);
    if (pMoved && bZeroFilled)
        std::memset(static_cast<std::uint8_t *>(pMoved) + nOldSize, 0, unSize - nOldSize);
    return pMoved;
}

void *AllocateFromCaller(const AllocFunctions &functions, void *pBlock, std::uint32_t unSize, bool bZeroFilled)
{
    void *pResult = pBlock;
    if (!pBlock) {
        QM_LOG_AS(LOG_VALUES, "AllocateMemory", "Allocate buffer with external user provided functions.\n");
        pResult = functions.pfnAllocate(unSize);
    } else if (functions.pfnBlockSize(pBlock) < unSize) {
        QM_LOG_AS(LOG_VALUES, "AllocateMemory", "Re-allocate buffer with external user provided functions.\n");
        pResult = functions.pfnReallocate(pBlock, unSize);
    }
    if (pResult && bZeroFilled)
        std::memset(pResult, 0, unSize);
    return pResult;
}

void FreeToOrigin(void *pBlock, int nOrigin)
{
    if (nOrigin == LIBRARY_HEAP)
        return platform::HeapFree(pBlock);
    if (nOrigin == KEPT_ON_HEAP)
        return platform::LargeFree(pBlock);
    QM_LOG_AS(LOG_VALUES, "FreeMemory", "Free buffer with external user provided functions.\n");
    platform::RunTrapped([&] { AllocatorOf(nOrigin).pfnFree(pBlock); });
}

void *AllocateFromOrigin(void *pBlock, std::uint32_t unSize, bool bZeroFilled, int &nOrigin)
{
    if (nOrigin == NO_ORIGIN)
        return nullptr;
    if (nOrigin < FIRST_ALLOCATOR)
        return AllocateOnHeap(pBlock, unSize, bZeroFilled, nOrigin);
    void *pResult = nullptr;
    const auto allocate = [&] { pResult = AllocateFromCaller(AllocatorOf(nOrigin), pBlock, unSize, bZeroFilled); };
    return platform::RunTrapped(allocate) ? nullptr : pResult;
}

// A new block from the origin given, or pBlock made large enough where it came from.
void *Allocate(void *pBlock, std::uint32_t unSize, std::uint16_t unFlags, int nOrigin, bool bInternal)
{
    const std::uint64_t unCall = pBlock ? CallOfLiveBlock(pBlock) : 0;
    const int nLiveOrigin = TakeLiveBlock(pBlock); // nobody else can free it while it moves
    if (nLiveOrigin != NO_ORIGIN || (pBlock && nOrigin < FIRST_ALLOCATOR))
        nOrigin = nLiveOrigin; // else it is new, or the host has made it with the allocator in force
    void *pResult = AllocateFromOrigin(pBlock, unSize, unFlags & ZERO_FILLED, nOrigin);
    // The kept blocks may be what uses up the memory. Our own heap is asked once more in any case, since another thread
    // may have just dropped them.
    if (!pResult && unSize > 0 && nOrigin != NO_ORIGIN && (platform::DropKeptBlocks() || nOrigin < FIRST_ALLOCATOR))
        pResult = AllocateFromOrigin(pBlock, unSize, unFlags & ZERO_FILLED, nOrigin);
    if (pResult) {
        // A host that frees our blocks with its own allocator leaves their entries behind.
        while (nAllocators.load(std::memory_order_relaxed) > 0 && TakeLiveBlock(pResult) != NO_ORIGIN) {
        }
        AddLiveBlock(pResult, nOrigin);
    } else if (nLiveOrigin != NO_ORIGIN) {
        AddLiveBlock(pBlock, nLiveOrigin); // it could not grow and stays as it was
    }
    if (unCall != 0)
        HangLiveBlock(pResult ? pResult : pBlock, unCall);
    tunRefusals += !pResult && unSize > 0;
    if (IsLogging()) {
        MemoryUsage_Add(pBlock, pResult, unSize, bInternal);
        QM_LOG_AS(LOG_DETAIL, bInternal ? "AllocateMemoryInternal" : "AllocateMemory", "Output pointer=%p\n", pResult);
    }
    return pResult;
}

// Not inlined, to keep the fast path for small blocks short.
__attribute__((noinline)) void *AllocateAny(void *pBlock, std::uint32_t unSize, std::uint16_t unFlags)
{
    const int nOrigin = nOriginInForce.load(std::memory_order_relaxed);
    if (nOrigin != PARTIAL_TABLE)
        return Allocate(pBlock, unSize, unFlags, nOrigin, false);
    ++tunRefusals;
    QM_LOG_AS(LOG_DETAIL, "AllocateMemory", "Output pointer=%p\n", nullptr);
    return nullptr;
}

int Free(void *pBlock)
{
    const int nOrigin = TakeLiveBlock(pBlock);
    if (nOrigin == NO_ORIGIN)
        return 0;
    if (IsLogging())
        MemoryUsage_Remove(pBlock);
    FreeToOrigin(pBlock, nOrigin);
    return 0;
}

template <class Try> void *Retry(std::uint32_t unSize, Try tryOnce)
{
    if (unSize == 0)
        return nullptr;
    const bool bLarge = unSize >= 4121440;
    for (int i = tbWaitedInVain ? 0 : bLarge ? 10 : 50; i > 0; --i) {
        if (void *pBlock = tryOnce())
            return pBlock;
        --tunRefusals; // MemoryWatch counts only the last try
        QM_LOG_AS(LOG_API, "comAllocateRetry", "Sleep waiting for memory allocation, MemorySize = %u.\n", unSize);
        platform::SleepMilliseconds(bLarge ? 200 : 50);
    }
    void *pBlock = tryOnce();
    tbWaitedInVain |= !pBlock && CurrentCall() != 0;
    return pBlock;
}

template <class T> int AllocateTable(std::uint64_t unSize, T **ppTable)
{
    void *pTable = unSize <= UINT32_MAX ? AllocateMemory(nullptr, std::uint32_t(unSize), ZERO_FILLED) : nullptr;
    if (!pTable)
        return ERR_LOWMEMORY;
    *ppTable = static_cast<T *>(pTable);
    return 0;
}
} // namespace

void *AllocateMemory(void *pBlock, std::uint32_t unSize, std::uint16_t unFlags)
{
    // The fast path for a small new block. A size of 0 wraps round in the test and takes the slow path.
    if (!pBlock && unSize - 1 < platform::LARGE_BLOCK - 1 && IsPlain()) {
        if (void *pNew = platform::HeapAllocate(unSize, unFlags & ZERO_FILLED)) {
            AddLiveBlock(pNew, LIBRARY_HEAP);
            return pNew;
        }
    }
    return AllocateAny(pBlock, unSize, unFlags);
}

void *AllocateMemoryInternal(void *pBlock, std::uint32_t unSize, std::uint16_t unFlags)
{
    return Allocate(pBlock, unSize, unFlags, LIBRARY_HEAP, true);
}

int32_t FreeMemory(void *pBlock)
{
    if (IsPlain() && TakeOwnLiveBlock(pBlock)) {
        platform::HeapFree(pBlock);
        return 0;
    }
    const int nOrigin = nOriginInForce;
    // A block that belongs to a guarded call is not freed: the caller may be freeing an old pointer a second time,
    // whose address another thread's call has got since.
    if (!pBlock || nOrigin == PARTIAL_TABLE || CallOfLiveBlock(pBlock) != 0)
        return 0;
    if (nOrigin < FIRST_ALLOCATOR || OriginOfLiveBlock(pBlock) != NO_ORIGIN)
        return Free(pBlock);
    FreeToOrigin(pBlock, nOrigin); // the host has made it itself
    return 0;
}

MemoryWatch::MemoryWatch() : m_unRefusalsBefore(tunRefusals) {}

bool MemoryWatch::RanOut() const
{
    return tunRefusals != m_unRefusalsBefore;
}

void ForgetVainWait()
{
    tbWaitedInVain = false;
}

int FreeMemoryInternal(void *pBlock)
{
    return Free(pBlock);
}

std::optional<std::size_t> SizeOfBlock(const void *pBlock, bool bHostsToo)
{
    int nOrigin = OriginOfLiveBlock(pBlock);
    if (const int nInForce = nOriginInForce; nOrigin == NO_ORIGIN && bHostsToo && nInForce >= FIRST_ALLOCATOR)
        nOrigin = nInForce;
    if (nOrigin == NO_ORIGIN)
        return std::nullopt;
    const auto pfnSize = nOrigin < FIRST_ALLOCATOR ? platform::HeapBlockSize : AllocatorOf(nOrigin).pfnBlockSize;
    return pfnSize(const_cast<void *>(pBlock));
}

int32_t SetAllocFunctions(QMAllocateFunction pfnAllocate, QMFreeFunction pfnFree, QMReallocateFunction pfnReallocate,
                          QMBlockSizeFunction pfnBlockSize)
{
    if (nQMInitializeCount > 0)
        QM_LOG(LOG_API, "Warning!!Should be called before InitializeLib() and after TerminateLib().\n");
    const AllocFunctions functions{pfnAllocate, pfnFree, pfnReallocate, pfnBlockSize};
    const platform::Hold lock(platform::LOCK_ALLOCATORS);
    bAllocatorsUsed = bAllocatorsUsed || !(functions == AllocFunctions());
    if (functions == AllocFunctions()) {
        nOriginInForce = LIBRARY_HEAP;
        return 0;
    }
    int nKnown = 0;
    while (nKnown < nAllocators && !(aAllocators[nKnown] == functions))
        ++nKnown;
    if (!functions.IsComplete() || nKnown == MAX_ALLOCATORS) {
        nOriginInForce = PARTIAL_TABLE;
        return 0;
    }
    if (nKnown == nAllocators) {
        aAllocators[nKnown] = functions;
        ++nAllocators;
    }
    nOriginInForce = nKnown + FIRST_ALLOCATOR;
    return 1;
}

std::int32_t MemoryAllocationTest(const void *pBuffer, std::uint32_t unCount, std::uint32_t unSize,
                                  std::int32_t *plStatus)
{
    std::int32_t lResult = 0, lStatus = 0;
    const auto test = [&] {
        const std::uint64_t unBytes = std::uint64_t(unCount) * unSize;
        if (pBuffer && unBytes > 0) {
            QM_LOG_AS(LOG_API, "MemoryAllocationTest",
                      "In: Testing to read from pBuffer, pBuffer=%p, at position=%llu\n", pBuffer,
                      (unsigned long long)unBytes - 1);
            ReadEveryPage(reinterpret_cast<const void *>(std::uintptr_t(pBuffer) + (unBytes - 1)), 1);
        }
        QM_LOG_AS(LOG_API, "MemoryAllocationTest", "In: Memory allocation testing...\n");
        void *pBlock = AllocateMemoryInternal(nullptr, 4096, 0);
        if (!pBlock) {
            QM_LOG_AS(LOG_API, "MemoryAllocationTest", ": Exception!!Critical issue!!Memory Test - Failed!!\n");
            lResult = ERR_EXCEPTION;
            lStatus = SS_CONVERSIONFAILED;
        }
        FreeMemoryInternal(pBlock);
    };
    if ((DebugLevel & DEBUG_LEVELS) > 9) {
        QM_LOG_AS(LOG_API, "MemoryAllocationTest", "In\n");
        if (Guarded(test)) {
            ReportException("MemoryAllocationTest", "MemoryAllocationTest");
            lResult = lResult < 0 ? lResult : ERR_EXCEPTION;
            lStatus = lStatus < 0 ? lStatus : SS_MODULEFAILED;
        }
        QM_LOG_AS(LOG_API, "MemoryAllocationTest", "Out: Memory Test - Msg=%d, Status=%d\n", lResult, lStatus);
    }
    if (plStatus)
        *plStatus = lStatus;
    return lResult;
}

void *comAllocateRetry(void *pBlock, std::uint32_t unSize)
{
    return Retry(unSize, [=] { return AllocateMemoryInternal(pBlock, unSize, 0); });
}

void *comAllocateRetryExt(std::uint32_t unSize)
{
    return Retry(unSize, [=] { return AllocateMemory(nullptr, unSize, 0); });
}

int AllocateByteRows(std::uint32_t unRows, std::uint32_t unBytesPerRow, std::uint8_t ***pppRows)
{
    std::uint8_t **ppRows = nullptr;
    if (AllocateTable(std::uint64_t(unRows) * (std::uint64_t(unBytesPerRow) + sizeof *ppRows), &ppRows) != 0)
        return ERR_LOWMEMORY;
    auto *pFirst = reinterpret_cast<std::uint8_t *>(ppRows + unRows);
    for (std::uint32_t i = 0; i < unRows; ++i)
        ppRows[i] = pFirst + std::size_t(i) * unBytesPerRow;
    *pppRows = ppRows;
    return 0;
}

int AllocateIntArray(std::uint32_t unCount, std::int32_t **ppArray)
{
    return AllocateTable(std::uint64_t(unCount) * sizeof **ppArray, ppArray);
}

int AllocateByteArray(std::uint32_t unCount, std::uint8_t **ppArray)
{
    return AllocateTable(unCount, ppArray);
}

int MakeRowPointers(std::uint8_t *pBase, std::uint32_t unBufferLines, std::uint32_t unBytesPerLine,
                    std::uint8_t ***pppRows, std::uint32_t unRows, std::uint32_t unBytesPerRow,
                    std::uint32_t unFirstRow)
{
    std::uint8_t **ppRows = nullptr;
    if (std::uint64_t(unRows) * unBytesPerRow > std::uint64_t(unBufferLines) * unBytesPerLine ||
        std::uint64_t(unFirstRow) + unRows > unBufferLines)
        return ERR_BADVALUE;
    if (AllocateTable(std::uint64_t(unRows) * sizeof *ppRows, &ppRows) != 0)
        return ERR_LOWMEMORY;
    for (std::uint32_t i = 0; i < unRows; ++i)
        ppRows[i] = pBase + (std::size_t(unFirstRow) + i) * unBytesPerLine;
    *pppRows = ppRows;
    return 0;
}

void FreeByteRows(std::uint8_t ***pppRows)
{
    FreeMemory(*pppRows);
}

void FreeIntArray(std::int32_t **ppArray)
{
    FreeMemory(*ppArray);
}

void FreeRowPointers(std::uint8_t ***pppRows)
{
    FreeMemory(*pppRows);
}
