#include "base/Guard.h"

#include "base/CrashLog.h"
#include "base/LiveBlocks.h"
#include "base/Log.h"
#include "base/Memory.h"
#include "base/MemoryWatch.h"

#include <atomic>
#include <new>
#include <string>

namespace
{
constexpr std::uint64_t MEMORY_PAGE = 4096;

// Calls are numbered upwards on each thread, from a start that no other thread has.
std::atomic<std::uint64_t> unThreads{0};
thread_local std::uint64_t tunLastCall __attribute__((tls_model("initial-exec"))) = 0;
thread_local std::uint64_t tunCall __attribute__((tls_model("initial-exec"))) = 0;

std::atomic<FreeBlocksFunction> pfnFreeOthers{nullptr};
} // namespace

platform::Fault RunGuarded(void (*pfnBody)(const void *), const void *pContext)
{
    const platform::TrappedCall call; // also while the report is written
    if (tunLastCall == 0)
        tunLastCall = ++unThreads << 40;
    const std::uint64_t unOuter = tunCall, unThis = ++tunLastCall;
    tunCall = unThis;
    if (unOuter == 0)
        ForgetVainWait();
    const platform::Fault fault = platform::RunTrapped(pfnBody, pContext);
    tunCall = unOuter;
    if (fault) {
        FreeBlocksOfCalls(unThis, tunLastCall, FreeMemoryInternal);
        if (const FreeBlocksFunction pfnFree = pfnFreeOthers)
            pfnFree(unThis, tunLastCall);
        LogException(fault);
    }
    return fault;
}

std::uint64_t CurrentCall()
{
    return tunCall;
}

void FreeAfterFaults(FreeBlocksFunction pfnFree)
{
    pfnFreeOthers.store(pfnFree, std::memory_order_relaxed);
}

void ReportException(const char *szExport, const char *szWhere, const char *szInCrashLog)
try {
    QM_LOG_AS(LOG_API, szExport, "Exception thrown by: %s\n", szWhere);
    const std::string line = std::string("Exception thrown by: ") + (szInCrashLog ? szInCrashLog : szExport) + "\n";
    AppendCrashLog(line.c_str(), std::uint32_t(line.size() + 1));
} catch (const std::bad_alloc &) {
    // The call has failed already; only the report is lost.
}

// What lies behind a buffer that is too short is not ours, and the address sanitizer would say so.
#define BEYOND_BUFFERS __attribute__((no_sanitize("address")))

BEYOND_BUFFERS void ReadEveryPage(const void *pBuffer, std::uint64_t unSize)
{
    const volatile std::uint8_t *pBytes = static_cast<const std::uint8_t *>(pBuffer);
    for (std::uint64_t i = 0; i < unSize; i += MEMORY_PAGE)
        (void)pBytes[i];
    if (unSize)
        (void)pBytes[unSize - 1];
}

BEYOND_BUFFERS void WriteEveryPage(void *pBuffer, std::uint64_t unSize)
{
    // In one step, so that nothing another thread writes there meanwhile is lost.
    auto *pBytes = static_cast<std::uint8_t *>(pBuffer);
    const volatile std::uint8_t byNothing = 0; // clang only reads where it sees that no bit is added
    for (std::uint64_t i = 0; i < unSize; i += MEMORY_PAGE)
        __atomic_fetch_or(&pBytes[i], byNothing, __ATOMIC_RELAXED);
    if (unSize)
        __atomic_fetch_or(&pBytes[unSize - 1], byNothing, __ATOMIC_RELAXED);
}
