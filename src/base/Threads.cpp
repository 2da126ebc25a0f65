#include "base/Threads.h"

#include "platform/FaultTrap.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <omp.h>

namespace
{
std::atomic<int> nTeamSize{0}; // 0: not set yet
}

int TeamSize()
{
    const int nSize = nTeamSize;
    return nSize > 0 ? nSize : std::max(omp_get_num_procs() - 1, 1);
}

void SetTeamSize(int nThreads)
{
    nTeamSize = std::max(nThreads, 1);
}

void RunRows(int nRows, void (*pfnRows)(const void *, int, int), const void *pContext)
{
    const int nThreads = std::min(TeamSize(), nRows);
    if (nThreads <= 1) {
        if (nRows > 0)
            pfnRows(pContext, 0, nRows);
        return;
    }
    platform::Fault fault;
#pragma omp parallel num_threads(nThreads)
    {
        const std::int64_t n = omp_get_thread_num(), nAll = omp_get_num_threads();
        const platform::Fault own =
            platform::RunTrapped([&] { pfnRows(pContext, int(nRows * n / nAll), int(nRows * (n + 1) / nAll)); });
        if (own) {
#pragma omp critical(QuillmarchTeamFault)
            fault = own;
        }
    }
    if (fault)
        platform::PassOnFault(fault);
}
