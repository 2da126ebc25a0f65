// A caller puts its work where the helpers look, and takes parts of it like them. Nobody holds a lock meanwhile: with
// one, threads that wake at the same moment would put each other back to sleep.
#include "platform/ThreadTeam.h"

#include "platform/FaultTrap.h"
#include "platform/Locks.h"

#include <algorithm>
#include <atomic>
#include <csignal>
#include <ctime>
#include <new>
#include <pthread.h>
#include <sched.h>

namespace platform
{
namespace
{
constexpr int MAX_HELPERS = 255;
constexpr std::size_t STACK_SIZE = 1 << 20;
constexpr int MAX_JOBS = 32;            // callers beyond that get no help
constexpr int SPIN_NANOSECONDS = 30000; // the next loop of a page mostly comes sooner than a sleeping thread would wake

// The state of a job: how many helpers are at work on it, and
constexpr unsigned TAKEN = 1 << 16;  // it belongs to a caller
constexpr unsigned OPEN = 1 << 17;   // helpers may join
constexpr unsigned ASLEEP = 1 << 18; // the caller sleeps until the last helper has left
constexpr unsigned HELPERS = TAKEN - 1;

struct alignas(64) Job {
    std::atomic<unsigned> unState{0};
    std::atomic<int> nTaken{0};
    std::atomic<bool> bFault{false};
    // What follows stays as it is while anybody is at work here.
    void (*pfnPart)(const void *, int) = nullptr;
    const void *pContext = nullptr;
    int nParts = 0;
    unsigned unMaxHelpers = 0;
    Fault fault;
};

struct Team {
    Job aJobs[MAX_JOBS];
    std::atomic<unsigned> unPosted{0}; // jobs so far: helpers wait for a new one
    std::atomic<int> nSleeping{0};
    std::atomic<bool> bEnding{false};
    std::atomic<int> nHelpers{0};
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
        if (!job.bFault.exchange(true))
            job.fault = fault;
    }
    job.unState &= ~OPEN;
}

// False when the job wants no more helpers.
bool HelpWith(Job &job)
{
    unsigned unState = job.unState;
    do {
        if (!(unState & OPEN))
            return false;
    } while (!job.unState.compare_exchange_weak(unState, unState + 1));
    const bool bWanted = (unState & HELPERS) < job.unMaxHelpers;
    if (bWanted)
        TakeParts(job);
    if (--job.unState == (TAKEN | ASLEEP))
        job.unState.notify_all(); // the job may be another caller's by now, who does not mind
    return bWanted;
}

void *Help(void *)
{
    ShareTrapsOfCallers();
    while (true) {
        const unsigned unSeen = team.unPosted; // before looking round, so that nothing new is missed
        if (team.bEnding)
            return nullptr;
        bool bHelped = false;
        for (Job &job : team.aJobs)
            bHelped |= HelpWith(job);
        if (bHelped || Spin([=] { return team.unPosted != unSeen; }))
            continue;
        ++team.nSleeping;
        team.unPosted.wait(unSeen);
        --team.nSleeping;
    }
}

// The host's signals are the host's: helpers take none, except for their own faults.
bool StartHelper()
{
    sigset_t all, before;
    sigfillset(&all);
    for (int nSignal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL})
        sigdelset(&all, nSignal);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    pthread_attr_t attributes; // a host may have made small stacks the usual ones
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, STACK_SIZE);
    const bool bStarted = pthread_create(&team.aHelpers[team.nHelpers], &attributes, Help, nullptr) == 0;
    pthread_attr_destroy(&attributes);
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    team.nHelpers += bStarted;
    return bStarted;
}

void StartHelpers(int nWanted)
{
    if (team.nHelpers >= nWanted)
        return;
    const Hold lock(LOCK_THREAD_TEAM);
    while (team.nHelpers < nWanted && StartHelper()) {
    }
}

Job *TakeJob()
{
    for (Job &job : team.aJobs) {
        unsigned unFree = 0;
        if (job.unState == 0 && job.unState.compare_exchange_strong(unFree, TAKEN))
            return &job;
    }
    return nullptr;
}

void Post(Job &job)
{
    job.unState |= OPEN;
    ++team.unPosted;
    if (team.nSleeping > 0)
        team.unPosted.notify_all();
}

void AwaitHelpers(Job &job)
{
    if (Spin([&] { return (job.unState & HELPERS) == 0; }))
        return;
    job.unState |= ASLEEP;
    for (unsigned unState; (unState = job.unState) & HELPERS;)
        job.unState.wait(unState);
}

const bool bForksWatched = pthread_atfork(nullptr, nullptr, [] { new (aTeam) Team; }) == 0;
} // namespace

int ProcessorCount()
{
    cpu_set_t processors;
    return sched_getaffinity(0, sizeof processors, &processors) == 0 ? std::max(CPU_COUNT(&processors), 1) : 1;
}

void ShareParts(int nParts, int nThreads, void (*pfnPart)(const void *, int), const void *pContext)
{
    const int nHelpers = std::min({nParts, nThreads, MAX_HELPERS + 1}) - 1;
    Job *pJob = nHelpers > 0 && !tbInPart ? TakeJob() : nullptr;
    if (!pJob) {
        for (int n = 0; n < nParts; ++n)
            pfnPart(pContext, n);
        return;
    }
    StartHelpers(nHelpers);
    Job &job = *pJob;
    job.nTaken = 0;
    job.bFault = false;
    job.pfnPart = pfnPart;
    job.pContext = pContext;
    job.nParts = nParts;
    job.unMaxHelpers = unsigned(nHelpers);
    job.fault = {};
    Post(job);
    TakeParts(job);
    AwaitHelpers(job);
    const Fault fault = job.fault;
    job.unState = 0;
    if (fault)
        PassOnFault(fault);
}

void EndThreadTeam()
{
    const Hold lock(LOCK_THREAD_TEAM); // a helper may be about to start
    team.bEnding = true;
    ++team.unPosted;
    team.unPosted.notify_all();
    for (; team.nHelpers > 0; --team.nHelpers)
        pthread_join(team.aHelpers[team.nHelpers - 1], nullptr);
    team.bEnding = false;
}
} // namespace platform
