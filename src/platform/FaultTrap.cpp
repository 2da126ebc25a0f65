// Faults arrive as signals. The handler notes what happened and jumps back to the frame of the stretch; nothing else
// is safe to do there. A fault outside any stretch is the host's, and goes to the handler that the host had.
#include "platform/FaultTrap.h"

#include "platform/Locks.h"

#include <csetjmp>
#include <csignal>
#include <cstdlib>
#include <ctime>
#include <cxxabi.h>
#include <new>
#include <ucontext.h>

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

// Its address marks the context of a signal that the host has been shown already. The system writes the context anew
// with every signal, so a host that jumps out of its handler leaves nothing behind.
ucontext_t passedOn;

thread_local bool tbOpen __attribute__((tls_model("initial-exec"))) = false; // faults reach the handler

struct Trap {
    int nSignal;
    struct sigaction host; // what stood there before
};

Trap aTraps[] = {{SIGSEGV, {}}, {SIGBUS, {}}, {SIGFPE, {}}};
int nTrapHolders = 0;
std::int64_t llCheckedAt = 0; // when the handlers were last seen in place, in milliseconds

void OnFault(int nSignal, siginfo_t *pInfo, void *pContext);

std::int64_t CoarseMilliseconds()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
    return std::int64_t(now.tv_sec) * 1000 + now.tv_nsec / 1000000;
}

// Many hosts block all signals on their worker threads, and the system then ends the process at a fault. Faults stay
// unblocked: nobody can wait for them.
void OpenThread()
{
    sigset_t faults;
    sigemptyset(&faults);
    for (const Trap &trap : aTraps)
        sigaddset(&faults, trap.nSignal);
    tbOpen = pthread_sigmask(SIG_UNBLOCK, &faults, nullptr) == 0;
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
    for (Trap &trap : aTraps) {
        struct sigaction before;
        sigaction(trap.nSignal, &ours, &before);
        if (!IsOurs(before))
            trap.host = before;
    }
    llCheckedAt = CoarseMilliseconds();
}

void TakeTrapsOut()
{
    for (const Trap &trap : aTraps) {
        struct sigaction now;
        sigaction(trap.nSignal, nullptr, &now);
        if (IsOurs(now)) // else the host has put in its own meanwhile
            sigaction(trap.nSignal, &trap.host, nullptr);
    }
}

// By a process or a thread, and not by the processor.
bool IsSent(const siginfo_t &info)
{
    return info.si_code <= 0;
}

void UseHostHandler(int nSignal, siginfo_t *pInfo, void *pContext)
{
    auto &context = *static_cast<ucontext_t *>(pContext);
    struct sigaction host = {};
    for (const Trap &trap : aTraps)
        if (trap.nSignal == nSignal)
            host = trap.host;
    const bool bHasHandler = (host.sa_flags & SA_SIGINFO) || (host.sa_handler != SIG_DFL && host.sa_handler != SIG_IGN);
    if (host.sa_handler == SIG_IGN && IsSent(*pInfo))
        return;
    // A host handler that hands on what it does not want may hand it on to us.
    if (!bHasHandler || context.uc_link == &passedOn) {
        std::signal(nSignal, SIG_DFL);
        std::raise(nSignal);
        return;
    }
    context.uc_link = &passedOn;
    if (host.sa_flags & SA_SIGINFO)
        host.sa_sigaction(nSignal, pInfo, pContext);
    else
        host.sa_handler(nSignal);
}

void OnFault(int nSignal, siginfo_t *pInfo, void *pContext)
{
    Frame *pFrame = tpFrame;
    if (!pFrame || IsSent(*pInfo)) {
        UseHostHandler(nSignal, pInfo, pContext);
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

// A host may put in handlers of its own at any time, and the next page would be without a trap. Looking costs a system
// call, so it is done at most every ten milliseconds.
void HoldTraps()
{
    const Hold lock(LOCK_TRAPS);
    if (nTrapHolders++ == 0 || CoarseMilliseconds() - llCheckedAt >= 10)
        PutTrapsIn();
}

void ReleaseTraps()
{
    const Hold lock(LOCK_TRAPS);
    if (--nTrapHolders == 0)
        TakeTrapsOut();
}

// Not inlined: the compiler must not mix its caller's locals into a frame that is jumped back to.
__attribute__((noinline)) Fault RunTrapped(void (*pfnBody)(const void *), const void *pContext)
{
    Frame frame;
    frame.pOuter = tpFrame;
    if (!tbOpen)
        OpenThread();
    if (!frame.pOuter)
        HoldTraps();
    if (sigsetjmp(frame.jump, 0) == 0) {
        tpFrame = &frame;
        try {
            pfnBody(pContext);
        } catch (const abi::__forced_unwind &) { // the thread is being cancelled
            tpFrame = frame.pOuter;
            if (!frame.pOuter)
                ReleaseTraps();
            throw;
        } catch (const std::bad_alloc &) {
            frame.fault.unCode = FAULT_OUT_OF_MEMORY;
        } catch (...) {
            frame.fault.unCode = FAULT_EXCEPTION;
        }
        tpFrame = frame.pOuter;
    }
    if (!frame.pOuter)
        ReleaseTraps();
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
