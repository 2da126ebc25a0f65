/*
 * Keeps the size of the thread team in one atomic number and splits a page's rows into bands for
 * platform::ShareParts. RunRows asks TeamSize anew in each call, so a changed size takes effect
 * with the next loop; until one is set, the processor count decides.
 */
#include "base/Threads.h"

#include "base/Log.h"
#include "platform/ThreadTeam.h"

#include <algorithm>
#include <atomic>
#include <cstdint>

namespace
{
std::atomic<int> nTeamSize{0};     // 0: not set yet
std::atomic<int> nKeptThreads{-1}; // for other processes; -1: not set yet
} // namespace

int TeamSize()
{
    const int nSize = nTeamSize;
    return nSize > 0 ? nSize : std::max(platform::ProcessorCount() - 1, 1);
}

void SetTeamSize(int nThreads)
{
    nTeamSize = std::max(nThreads, 1);
}

void qmOMPSetNumThreads()
{
    // On 8 processors the first call stores 1 here, and later ones leave a size given to
    // SetTeamSize alone.
    if (nKeptThreads == 1)
        return;
    const int nProcessors = platform::ProcessorCount(), nThreads = std::max(nProcessors - 1, 1);
    nKeptThreads = std::max(nProcessors - nThreads, 0);
    SetTeamSize(nThreads);
    QM_LOG(LOG_API, "Set OpenMP with %d threads, and dynamic %d threads.\n", nThreads, std::max(nProcessors, 1));
    QM_LOG(LOG_API, "Keep %d threads for other processes.\n", nKeptThreads.load());
}

void RunRows(int nRows, void (*pfnRows)(const void *, int, int), const void *pContext)
{
    // Several bands for each thread, so that one that starts late or is interrupted holds up nobody.
    constexpr int BANDS_PER_THREAD = 4;
    const int nThreads = TeamSize();
    const int nBands = nThreads > 1 ? int(std::min<std::int64_t>(std::int64_t(nThreads) * BANDS_PER_THREAD, nRows)) : 1;
    if (nRows <= 0)
        return;
    // Each band starts where the one before ends: 100 rows in 12 bands give 0 to 8, 8 to 16, 16 to
    // 25.
    const auto band = [=](int n) {
        const std::int64_t llRows = nRows;
        pfnRows(pContext, int(llRows * n / nBands), int(llRows * (n + 1) / nBands));
    };
    platform::ShareParts(
        nBands, nThreads, [](const void *pBand, int n) { (*static_cast<const decltype(band) *>(pBand))(n); }, &band);
}
