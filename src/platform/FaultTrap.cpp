// Faults arrive as signals. The handler notes what happened and jumps back to the frame of the stretch; nothing else
// is safe to do there. A fault outside any stretch is the host's. Its handler is called from ours, which stays
// in for the calls on other threads; where that cannot be done, the host's is put back for it.
#include "platform/FaultTrap.h"

#include "platform/Locks.h"

#include <atomic>
#include <csetjmp>
#include <csignal>
#include <cstdlib>
#include <iterator>
#include <new>
#include <pthread.h>
#include <ucontext.h>
#include <utility>

namespace platform
{
namespace
{
struct Frame {
    sigjmp_buf jump;
    Frame *pOuter;
    Fault fault;
};

// Set in one function and read in a signal handler, hence volatile. Initial-exec, so that reading it never allocates.
thread_local Frame *volatile tpFrame __attribute__((tls_model("initial-exec"))) = nullptr;

thread_local bool tbInCall __attribute__((tls_model("initial-exec"))) = false;

// Counts up before and after the traps are put in, so it is odd meanwhile. LeaveToHost tells by it whether they were.
std::atomic<std::uint64_t> unRound{0};
thread_local std::uint64_t tunRoundOfMiss __attribute__((tls_model("initial-exec"))) = 1;

// The signal that the host's handler was last called for, and how far down the stack ours was then. It stays behind
// when that handler leaves by a jump.
struct HandedOn {
    const siginfo_t *pInfo;
    std::uintptr_t unStack;
};
thread_local HandedOn tHandedOn __attribute__((tls_model("initial-exec"))) = {};

struct Trap {
    int nSignal;
    struct sigaction host; // what stood there before
};

Trap aTraps[] = {{SIGSEGV, {}}, {SIGBUS, {}}, {SIGFPE, {}}};
int nTrapHolders = 0;

void OnFault(int nSignal, siginfo_t *pInfo, void *pContext);

constexpr unsigned ALL_TRAPS = (1u << std::size(aTraps)) - 1;

// Blocks or unblocks the faults that have their bit set, and gives the bits of those that were blocked before.
unsigned MaskFaults(int nHow, unsigned unTraps)
{
    sigset_t faults, before;
    sigemptyset(&faults);
    for (std::size_t i = 0; i < std::size(aTraps); ++i)
        if (unTraps >> i & 1)
            sigaddset(&faults, aTraps[i].nSignal);
    pthread_sigmask(nHow, &faults, &before);
    unsigned unBlocked = 0;
    for (std::size_t i = 0; i < std::size(aTraps); ++i)
        unBlocked |= unsigned(sigismember(&before, aTraps[i].nSignal) == 1) << i;
    return unBlocked;
}

bool IsOurs(const struct sigaction &action)
{
    return (action.sa_flags & SA_SIGINFO) && action.sa_sigaction == OnFault;
}

void PutTrapsIn()
{
    struct sigaction ours = {};
    ours.sa_sigaction = OnFault;
    ours.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
    sigemptyset(&ours.sa_mask);
    ++unRound;
    for (Trap &trap : aTraps) {
        struct sigaction before;
        sigaction(trap.nSignal, nullptr, &before);
        if (IsOurs(before))
            continue;
        trap.host = before; // first: a thread of the host may fault the moment that ours is in
        sigaction(trap.nSignal, &ours, nullptr);
    }
    ++unRound;
}

// False when the host has put in a handler of its own meanwhile, which stays.
bool TakeOut(const Trap &trap)
{
    struct sigaction now;
    sigaction(trap.nSignal, nullptr, &now);
    return IsOurs(now) && sigaction(trap.nSignal, &trap.host, nullptr) == 0;
}

void TakeTrapsOut()
{
    for (const Trap &trap : aTraps)
        TakeOut(trap);
}

// After a fork only the forking thread's call goes on, so the child counts the holders of the traps anew.
void CountAnewInChild()
{
    const bool bWereIn = std::exchange(nTrapHolders, tbInCall) > 0;
    if (bWereIn && !tbInCall)
        TakeTrapsOut();
}

const bool bForksWatched = pthread_atfork(nullptr, nullptr, CountAnewInChild) == 0;

// Whether the signal was sent by a process or a thread, and not raised by the processor.
bool IsSent(const siginfo_t &info)
{
    return info.si_code <= 0;
}

// Calls the host's handler with the mask and the flags that the host has set, but on our stack. False if there is no
// handler, if it has SA_RESETHAND, or if it has passed this same signal back to ours. That is told by the same siginfo
// address further down the stack; a later signal may have the same address, but not a deeper stack.
bool CallHost(const Trap &trap, siginfo_t *pInfo, void *pContext)
{
    const struct sigaction host = trap.host;
    const HandedOn now = {pInfo, std::uintptr_t(__builtin_frame_address(0))};
    const bool bHandedBack = now.pInfo == tHandedOn.pInfo && now.unStack < tHandedOn.unStack;
    if (host.sa_handler == SIG_DFL || host.sa_handler == SIG_IGN || (host.sa_flags & SA_RESETHAND) || bHandedBack)
        return false;
    sigset_t mask = host.sa_mask, maskBefore;
    if (!(host.sa_flags & SA_NODEFER))
        sigaddset(&mask, trap.nSignal);
    const HandedOn outer = std::exchange(tHandedOn, now);
    pthread_sigmask(SIG_BLOCK, &mask, &maskBefore);
    if (host.sa_flags & SA_SIGINFO)
        host.sa_sigaction(trap.nSignal, pInfo, pContext);
    else
        host.sa_handler(trap.nSignal);
    tHandedOn = outer;
    pthread_sigmask(SIG_SETMASK, &maskBefore, nullptr);
    return true;
}

// Puts the host's handler back, so that the faulting instruction runs again and its signal reaches that handler
// directly. If ours is not installed there are two causes. Another thread may have just taken it out, which is common
// in a host that uses faults routinely, such as a virtual machine. Or the host's handler passes unwanted signals on to
// ours, which would loop for ever. So the second miss restores the default action and ends the process, unless ours was
// installed again between the two.
void LeaveToHost(const Trap &trap, const siginfo_t &info)
{
    if (trap.host.sa_handler == SIG_IGN && IsSent(info))
        return;
    const std::uint64_t unBefore = unRound;
    if (!TakeOut(trap) && std::exchange(tunRoundOfMiss, unBefore) == unRound && unBefore % 2 == 0)
        std::signal(trap.nSignal, SIG_DFL);
    if (IsSent(info))
        std::raise(trap.nSignal);
}

void OnFault(int nSignal, siginfo_t *pInfo, void *pContext)
{
    Frame *pFrame = tpFrame;
    if (!pFrame || IsSent(*pInfo)) {
        for (const Trap &trap : aTraps)
            if (trap.nSignal == nSignal && !CallHost(trap, pInfo, pContext))
                LeaveToHost(trap, *pInfo);
        return;
    }
    Fault &fault = pFrame->fault;
    fault.unCode = nSignal == SIGSEGV ? FAULT_ACCESS : nSignal == SIGBUS ? FAULT_PAGE : FAULT_ARITHMETIC;
#ifdef __x86_64__
    const auto &registers = static_cast<ucontext_t *>(pContext)->uc_mcontext.gregs;
    fault.pCode = reinterpret_cast<void *>(registers[REG_RIP]);
    const auto ullPageFault = registers[REG_ERR]; // bit 1: writing, bit 4: fetching an instruction
    if (nSignal == SIGSEGV && !(ullPageFault & 16))
        fault.nAccess = (ullPageFault & 2) ? 1 : 0;
#endif
    if (nSignal != SIGFPE)
        fault.pData = pInfo->si_addr;
    tpFrame = pFrame->pOuter;
    siglongjmp(pFrame->jump, 1);
}
} // namespace

NoCancel::NoCancel()
{
    pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &m_nStateBefore);
}

NoCancel::~NoCancel()
{
    pthread_setcancelstate(m_nStateBefore, nullptr);
}

TrappedCall::TrappedCall() : m_bOutermost(!tbInCall)
{
    if (!m_bOutermost)
        return;
    // Many hosts block all signals on their worker threads, and the system then ends the process at a fault.
    m_unBlocked = MaskFaults(SIG_UNBLOCK, ALL_TRAPS);
    const Hold lock(LOCK_TRAPS);
    tbInCall = true;
    ++nTrapHolders;
    PutTrapsIn(); // also beside other calls: the host may have put in its own since they began
}

TrappedCall::~TrappedCall()
{
    if (!m_bOutermost)
        return;
    if (m_unBlocked)
        MaskFaults(SIG_BLOCK, m_unBlocked);
    const Hold lock(LOCK_TRAPS);
    tbInCall = false;
    if (--nTrapHolders == 0)
        TakeTrapsOut();
}

void ShareTrapsOfCallers()
{
    tbInCall = true;
}

// Not inlined: the compiler must not mix its caller's locals into a frame that is jumped back to.
__attribute__((noinline)) Fault RunTrapped(void (*pfnBody)(const void *), const void *pContext)
{
    const TrappedCall call;
    Frame frame;
    frame.pOuter = tpFrame;
    if (sigsetjmp(frame.jump, 0) == 0) {
        tpFrame = &frame;
        try {
            pfnBody(pContext);
        } catch (const std::bad_alloc &) {
            frame.fault.unCode = FAULT_OUT_OF_MEMORY;
        } catch (...) {
            frame.fault.unCode = FAULT_EXCEPTION;
        }
        tpFrame = frame.pOuter;
    }
    return frame.fault;
}

void PassOnFault(const Fault &fault)
{
    Frame *pFrame = tpFrame;
    if (!pFrame)
        std::abort();
    pFrame->fault = fault;
    tpFrame = pFrame->pOuter;
    siglongjmp(pFrame->jump, 1);
}
} // namespace platform
