#include "platform/ThreadTeam.h"

#include "platform/FaultTrap.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <csignal>
#include <ctime>
#include <mutex>
#include <new>
#include <pthread.h>
#include <sched.h>

namespace platform
{
namespace
{
constexpr int MAX_HELPERS = 255;
constexpr int SPIN_NANOSECONDS = 30000; // the next loop of a page mostly comes sooner than a sleeping thread would wake

// What one caller has to do. It lies on the caller's stack and is in the list until no part is left to take.
struct Job {
    void (*pfnPart)(const void *, int);
    const void *pContext;
    int nParts;
    int nMaxHelpers;
    Job *pNext = nullptr;
    std::atomic<int> nTaken{0};
    std::atomic<int> nHelpers{0}; // at work on it now; goes up only under the lock
    Fault fault = {};             // under the lock

    bool HasParts() const { return nTaken.load(std::memory_order_relaxed) < nParts; }
};

struct Team {
    std::mutex mutex;
    std::condition_variable work, done;
    Job *pJobs = nullptr;
    std::atomic<unsigned> unPosted{0}; // jobs so far: tells a spinning thread that there is a new one
    int nSleeping = 0;
    int nHelpers = 0;
    bool bEnding = false;
    pthread_t aHelpers[MAX_HELPERS];
};

// Without a destructor, since a host's other threads may still be at work while the process ends. A forked child makes
// a new one in the same place.
alignas(Team) unsigned char aTeam[sizeof(Team)];
Team &team = *new (aTeam) Team;

thread_local bool tbInPart __attribute__((tls_model("initial-exec"))) = false;

std::int64_t Nanoseconds()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return std::int64_t(now.tv_sec) * 1000000000 + now.tv_nsec;
}

void Pause()
{
#ifdef __x86_64__
    __builtin_ia32_pause();
#endif
}

// Waits a moment without sleeping; true when the condition came true.
template <class Condition> bool Spin(Condition isTrue)
{
    for (const std::int64_t llEnd = Nanoseconds() + SPIN_NANOSECONDS; Nanoseconds() < llEnd;)
        for (int i = 0; i < 20; ++i) {
            if (isTrue())
                return true;
            Pause();
        }
    return false;
}

void TakeParts(Job &job)
{
    tbInPart = true;
    const Fault fault = RunTrapped([&] {
        for (int n; (n = job.nTaken.fetch_add(1, std::memory_order_relaxed)) < job.nParts;)
            job.pfnPart(job.pContext, n);
    });
    tbInPart = false;
    if (fault) {
        job.nTaken = job.nParts; // the rest is not worth doing
        const std::lock_guard lock(team.mutex);
        job.fault = fault;
    }
}

Job *FindJob()
{
    for (Job *pJob = team.pJobs; pJob; pJob = pJob->pNext)
        if (pJob->HasParts() && pJob->nHelpers < pJob->nMaxHelpers)
            return pJob;
    return nullptr;
}

void *Help(void *)
{
    std::unique_lock lock(team.mutex);
    while (!team.bEnding) {
        if (Job *pJob = FindJob()) {
            ++pJob->nHelpers;
            lock.unlock();
            TakeParts(*pJob);
            lock.lock();
            if (--pJob->nHelpers == 0)
                team.done.notify_all(); // the job may be gone from here on
            continue;
        }
        const unsigned unSeen = team.unPosted;
        lock.unlock();
        const bool bMore = Spin([=] { return team.unPosted.load(std::memory_order_relaxed) != unSeen; });
        lock.lock();
        if (bMore || team.unPosted != unSeen || team.bEnding)
            continue;
        ++team.nSleeping;
        team.work.wait(lock);
        --team.nSleeping;
    }
    return nullptr;
}

// The host's signals are the host's: helpers take none, except for their own faults.
bool StartHelper()
{
    sigset_t all, before;
    sigfillset(&all);
    for (int nSignal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL})
        sigdelset(&all, nSignal);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    const bool bStarted = pthread_create(&team.aHelpers[team.nHelpers], nullptr, Help, nullptr) == 0;
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    team.nHelpers += bStarted;
    return bStarted;
}

void Post(Job &job)
{
    const std::lock_guard lock(team.mutex);
    while (team.nHelpers < job.nMaxHelpers && StartHelper()) {
    }
    job.pNext = team.pJobs;
    team.pJobs = &job;
    ++team.unPosted;
    if (team.nSleeping > 0)
        team.work.notify_all();
}

// When no helper is left at work on it, the job is the caller's alone again.
void Withdraw(Job &job)
{
    std::unique_lock lock(team.mutex);
    Job **ppLink = &team.pJobs;
    while (*ppLink != &job)
        ppLink = &(*ppLink)->pNext;
    *ppLink = job.pNext;
    lock.unlock();
    const auto isAlone = [&] { return job.nHelpers == 0; };
    if (Spin(isAlone))
        return;
    lock.lock();
    team.done.wait(lock, isAlone);
}

// A fork in the middle of a change would leave the child with a lock that nobody opens.
const bool bForksWatched =
    pthread_atfork([] { team.mutex.lock(); }, [] { team.mutex.unlock(); }, [] { new (aTeam) Team; }) == 0;
} // namespace

int ProcessorCount()
{
    cpu_set_t processors;
    return sched_getaffinity(0, sizeof processors, &processors) == 0 ? std::max(CPU_COUNT(&processors), 1) : 1;
}

void ShareParts(int nParts, int nThreads, void (*pfnPart)(const void *, int), const void *pContext)
{
    const int nHelpers = std::min({nParts, nThreads, MAX_HELPERS + 1}) - 1;
    if (nHelpers <= 0 || tbInPart) {
        for (int n = 0; n < nParts; ++n)
            pfnPart(pContext, n);
        return;
    }
    Job job{pfnPart, pContext, nParts, nHelpers};
    Post(job);
    TakeParts(job);
    Withdraw(job);
    if (job.fault)
        PassOnFault(job.fault);
}

void EndThreadTeam()
{
    {
        const std::lock_guard lock(team.mutex);
        team.bEnding = true;
        team.work.notify_all();
    }
    for (; team.nHelpers > 0; --team.nHelpers)
        pthread_join(team.aHelpers[team.nHelpers - 1], nullptr);
    team.bEnding = false;
}
} // namespace platform
