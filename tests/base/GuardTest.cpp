#include "base/Guard.h"

#include "base/Buffer.h"
#include "base/CrashLog.h"
#include "base/Threads.h"
#include "support/Files.h"
#include "support/ShortBuffer.h"

#include <csetjmp>
#include <csignal>
#include <cstring>
#include <gtest/gtest.h>
#include <new>
#include <stdexcept>
#include <sys/wait.h>
#include <thread>

namespace
{
#define FAULTY __attribute__((noinline, no_sanitize("undefined")))

volatile int nZero = 0;
volatile int *volatile pNowhere = nullptr;

FAULTY void Divide()
{
    nZero = 7 / nZero;
}
FAULTY void WriteNowhere()
{
    *pNowhere = 1;
}
FAULTY void CopyFromNowhere()
{
    static void *(*const volatile pfnCopy)(void *, const void *, std::size_t) = std::memcpy; // a call, not inline code
    char aTarget[64];
    pfnCopy(aTarget, const_cast<const int *>(pNowhere), sizeof aTarget);
}
void RunOutOfMemory()
{
    throw std::bad_alloc();
}
void Throw()
{
    throw std::runtime_error("lost");
}

constexpr struct {
    const char *szName;
    void (*pfnBody)();
    std::uint32_t unCode;
} FAULTS[] = {
    {"division by zero", Divide, platform::FAULT_ARITHMETIC},
    {"write", WriteNowhere, platform::FAULT_ACCESS},
    {"inside memcpy", CopyFromNowhere, platform::FAULT_ACCESS},
    {"no memory", RunOutOfMemory, platform::FAULT_OUT_OF_MEMORY},
    {"exception", Throw, platform::FAULT_EXCEPTION},
};

int nHostFaults = 0;
sigjmp_buf hostJump;
void HostHandler(int)
{
    ++nHostFaults;
    siglongjmp(hostJump, 1);
}

class CallOnAnotherThread
{
  public:
    CallOnAnotherThread() { m_bInside.wait(false); }
    ~CallOnAnotherThread()
    {
        m_bInside = false;
        m_bInside.notify_all();
    }

  private:
    std::atomic<bool> m_bInside{false};
    std::jthread m_thread{[this] {
        Guarded([this] {
            m_bInside = true;
            m_bInside.notify_all();
            m_bInside.wait(true);
        });
    }};
};

sighandler_t HandlerOf(int nSignal)
{
    struct sigaction action;
    sigaction(nSignal, nullptr, &action);
    return action.sa_handler;
}
} // namespace

TEST(Guard, TurnsEveryFaultIntoAnAnswerAndReportsIt)
{
    for (const auto &c : FAULTS) {
        SCOPED_TRACE(c.szName);
        std::remove(CrashLogPath());
        volatile int nReached = 0;
        const platform::Fault fault = Guarded([&] {
            nReached = 1;
            c.pfnBody();
            nReached = 2;
        });
        EXPECT_EQ(fault.unCode, c.unCode);
        EXPECT_EQ(nReached, 1);
        const std::string report = ReadFile(CrashLogPath());
        EXPECT_EQ(report.find("********************\nEXCEPTION OCCURS\n********************\nTime("), 0u);
        EXPECT_NE(report.find("\nQuillmarch version: " QM_VERSION ", OpenMP=1\nOS: "), std::string::npos);
        EXPECT_EQ(report.find("Reason: Attempt to write data at address") != std::string::npos,
                  std::strcmp(c.szName, "write") == 0);
    }
    EXPECT_FALSE(Guarded([] {}));
}

TEST(Guard, FreesTheBuffersOfTheFailedCallOnly)
{
    Buffer<int> before = MakeBuffer<int>(10);
    int *pHandedOver = nullptr;
    void *pLost = nullptr, *pLostDeeper = nullptr;
    ASSERT_TRUE(Guarded([&] {
        pHandedOver = MakeBuffer<int>(10).release();
        const Buffer<int> lost = MakeBuffer<int>(10);
        pLost = lost.get();
        alignas(Buffer<int>) char aOpen[sizeof(Buffer<int>)]; // no destructor runs, as after a fault
        Guarded([&] { pLostDeeper = (new (aOpen) Buffer<int>(MakeBuffer<int>(10)))->get(); });
        WriteNowhere();
    }));
    EXPECT_NE(OriginOfLiveBlock(before.get()), NO_ORIGIN);
    EXPECT_NE(OriginOfLiveBlock(pHandedOver), NO_ORIGIN);
    EXPECT_EQ(OriginOfLiveBlock(pLost), NO_ORIGIN);
    EXPECT_EQ(OriginOfLiveBlock(pLostDeeper), NO_ORIGIN);
    FreeMemory(pHandedOver);
}

TEST(Guard, ABufferMayOutliveTheCallThatMadeIt)
{
    Buffer<int> buffer;
    EXPECT_FALSE(Guarded([&] { buffer = MakeBuffer<int>(10); }));
    int *const pHandedOver = buffer.get();
    FreeMemory(pHandedOver); // not the caller's yet
    EXPECT_NE(OriginOfLiveBlock(pHandedOver), NO_ORIGIN);
    buffer.release();
    FreeMemory(pHandedOver);
    EXPECT_EQ(OriginOfLiveBlock(pHandedOver), NO_ORIGIN);
}

TEST(Guard, AFaultOnTheTeamEndsTheCallAndTheTeamWorksOn)
{
    SetTeamSize(4);
    for (int nBadRow : {0, 50, 99}) {
        const platform::Fault fault = Guarded([&] {
            ForRows(100, [&](int y) {
                if (y == nBadRow)
                    WriteNowhere();
            });
        });
        EXPECT_EQ(fault.unCode, platform::FAULT_ACCESS);
        std::atomic<int> nRows{0};
        ForRows(100, [&](int) { ++nRows; });
        EXPECT_EQ(nRows, 100);
    }
}

TEST(Guard, LeavesTheHostItsOwnFaults)
{
    struct sigaction host = {}, before, after;
    host.sa_handler = HostHandler;
    host.sa_flags = SA_NODEFER;
    sigaction(SIGSEGV, &host, &before);
    EXPECT_TRUE(Guarded(WriteNowhere));
    sigaction(SIGSEGV, nullptr, &after);
    EXPECT_EQ(after.sa_handler, HostHandler);

    // Also while another thread is in a guarded call, and our handler in place: with the flags that the host meant.
    host.sa_flags = SA_NODEFER | SA_RESETHAND;
    sigaction(SIGSEGV, &host, nullptr);
    nHostFaults = 0;
    {
        const CallOnAnotherThread other;
        if (sigsetjmp(hostJump, 0) == 0)
            WriteNowhere();
    }
    EXPECT_EQ(nHostFaults, 1);
    sigaction(SIGSEGV, nullptr, &after);
    EXPECT_EQ(after.sa_handler, SIG_DFL);
    sigaction(SIGSEGV, &before, nullptr);
}

// The call was under way when the host faulted, so it does not put our handler in anew.
TEST(Guard, StaysArmedWhenTheHostRecoversFromAFaultOfItsOwn)
{
    static thread_local sigjmp_buf jump;
    static thread_local bool bHostsThread = false;
    const auto host = [](int nFlags) {
        static bool bMasked, bDeferred;
        struct sigaction action = {};
        action.sa_handler = [](int) {
            if (!bHostsThread)
                _exit(1);
            sigset_t blocked;
            pthread_sigmask(SIG_SETMASK, nullptr, &blocked);
            bMasked = sigismember(&blocked, SIGUSR1);
            bDeferred = sigismember(&blocked, SIGSEGV);
            siglongjmp(jump, 1);
        };
        action.sa_flags = nFlags;
        sigaddset(&action.sa_mask, SIGUSR1);
        sigaction(SIGSEGV, &action, nullptr);
        const platform::Fault fault = Guarded([] {
            std::thread([] {
                bHostsThread = true;
                for (nHostFaults = 0; nHostFaults < 3; ++nHostFaults)
                    if (sigsetjmp(jump, 1) == 0)
                        WriteNowhere();
            }).join();
            WriteNowhere();
        });
        _exit(fault && bMasked && bDeferred == !(nFlags & SA_NODEFER) ? 0 : 2);
    };
    EXPECT_EXIT(host(0), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(host(SA_NODEFER), testing::ExitedWithCode(0), "");
}

// As a virtual machine does, whose threads then take our handler out from under one another.
TEST(Guard, LeavesAliveAHostThatFaultsAllTheTime)
{
    static thread_local sigjmp_buf jump;
    struct sigaction host = {}, before;
    host.sa_handler = [](int) { siglongjmp(jump, 1); };
    host.sa_flags = SA_NODEFER;
    sigaction(SIGSEGV, &host, &before);
    std::atomic<int> nFaults{0};
    const auto goOn = [&] { return nFaults < 20000; };
    const auto fault = [&] {
        for (; goOn(); ++nFaults)
            if (sigsetjmp(jump, 0) == 0)
                WriteNowhere();
    };
    for (const std::jthread first(fault), second(fault); goOn();)
        Guarded([] {});
    EXPECT_EQ(HandlerOf(SIGSEGV), host.sa_handler);
    sigaction(SIGSEGV, &before, nullptr);
}

TEST(Guard, DoesNotGoRoundForEverWithAHostThatHandsOnToOurHandler)
{
    const auto handOn = [] {
        alarm(5);
        std::signal(SIGSEGV, SIG_DFL); // ours would hand on to the sanitizer's, which stood there before
        static struct sigaction ours;
        struct sigaction host = {};
        host.sa_sigaction = [](int nSignal, siginfo_t *pInfo, void *p) { ours.sa_sigaction(nSignal, pInfo, p); };
        host.sa_flags = SA_SIGINFO;
        Guarded([&] { sigaction(SIGSEGV, &host, &ours); });
        WriteNowhere();
    };
    EXPECT_EXIT(handOn(), testing::KilledBySignal(SIGSEGV), "");
}

TEST(Guard, DoesNotGoRoundForEverWithAHostThatHandsBackDuringACall)
{
    const auto handBack = [] {
        alarm(5);
        static struct sigaction ours;
        struct sigaction host = {};
        host.sa_sigaction = [](int nSignal, siginfo_t *pInfo, void *p) { ours.sa_sigaction(nSignal, pInfo, p); };
        host.sa_flags = SA_SIGINFO;
        Guarded([&] { sigaction(SIGSEGV, &host, &ours); });
        const CallOnAnotherThread other;
        WriteNowhere();
    };
    EXPECT_EXIT(handBack(), testing::KilledBySignal(SIGSEGV), "");
}

TEST(Guard, CatchesFaultsRightAfterTheHostHasPutInAHandler)
{
    InitializeLib(nullptr);
    const CallOnAnotherThread other;
    std::signal(SIGFPE, [](int) { std::abort(); });
    EXPECT_TRUE(Guarded(Divide));
    std::signal(SIGFPE, SIG_DFL);
    TerminateLib();
}

TEST(Guard, LeavesAThreadItsBlockedSignals)
{
    std::jthread([] {
        Guarded([] {});
        sigset_t signals;
        sigfillset(&signals);
        pthread_sigmask(SIG_SETMASK, &signals, nullptr);
        EXPECT_TRUE(Guarded(WriteNowhere));
        pthread_sigmask(SIG_SETMASK, nullptr, &signals);
        EXPECT_TRUE(sigismember(&signals, SIGSEGV));
    });
}

TEST(Guard, LeavesNoHandlerInAForkedChild)
{
    const sighandler_t pfnHosts = HandlerOf(SIGSEGV);
    const CallOnAnotherThread other;
    ASSERT_NE(HandlerOf(SIGSEGV), pfnHosts);
    const pid_t child = fork();
    if (child == 0)
        _exit(HandlerOf(SIGSEGV) != pfnHosts);
    int nStatus = -1;
    waitpid(child, &nStatus, 0);
    EXPECT_EQ(nStatus, 0);
}

TEST(Guard, LetsAThreadBeCancelledOnlyAfterItsCall)
{
    bool bFinished = false;
    // The address sanitizer would leave its marks on the stack of a cancelled thread, and stumble over them.
    const auto work = [](void *pbFinished) __attribute__((no_sanitize("address")))->void *
    {
        Guarded([&] {
            pthread_cancel(pthread_self());
            pthread_testcancel();
            *static_cast<bool *>(pbFinished) = true;
        });
        pthread_testcancel();
        return nullptr;
    };
    pthread_t thread;
    void *pResult = nullptr;
    ASSERT_EQ(pthread_create(&thread, nullptr, work, &bFinished), 0);
    pthread_join(thread, &pResult);
    EXPECT_TRUE(bFinished);
    EXPECT_EQ(pResult, PTHREAD_CANCELED);
}

TEST(Guard, FreesABlockThatHasGrownInTheCallAndNoLaterOne)
{
    void *pGrown = nullptr;
    ASSERT_TRUE(Guarded([&] {
        const Buffer<int> small = MakeBuffer<int>(10);
        pGrown = AllocateMemory(small.get(), 100000, 0);
        WriteNowhere();
    }));
    EXPECT_EQ(OriginOfLiveBlock(pGrown), NO_ORIGIN);
    void *pNext = AllocateMemory(nullptr, 10 * sizeof(int), 0); // most likely where the small one was
    FreeMemory(pNext);
    EXPECT_EQ(OriginOfLiveBlock(pNext), NO_ORIGIN);
}

TEST(Guard, FindsAShortOrReadOnlyBufferBeforeTheWork)
{
    const ShortBuffer buffer(true);
    constexpr std::size_t SIZE = ShortBuffer::SIZE;
    EXPECT_FALSE(Guarded([&] { ReadEveryPage(buffer.get() + 1, 2 * SIZE - 1); }));
    EXPECT_TRUE(Guarded([&] { ReadEveryPage(buffer.get() + 1, 2 * SIZE); }));
    EXPECT_FALSE(Guarded([&] { WriteEveryPage(buffer.get(), SIZE); }));
    EXPECT_TRUE(Guarded([&] { WriteEveryPage(buffer.get(), SIZE + 1); }));
}
