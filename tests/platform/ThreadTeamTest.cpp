/*
 * Runs numbered parts through ShareParts and counts how often each is done. The same check serves
 * for many callers at once, in a forked child and after EndThreadTeam, which must leave the team
 * usable again. Another test nests one call in a part of another.
 */
#include "platform/ThreadTeam.h"

#include <atomic>
#include <cstdlib>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace
{
template <class Body> void Share(int nParts, int nThreads, Body body)
{
    // The lambda captures nothing and so converts to a plain function pointer; body travels beside
    // it by address.
    platform::ShareParts(
        nParts, nThreads, [](const void *pBody, int n) { (*static_cast<const Body *>(pBody))(n); }, &body);
}

// Whether each part is done once, whatever the number of threads.
bool DoesEveryPartOnce(int nParts, int nThreads)
{
    std::vector<std::atomic<int>> done(static_cast<std::size_t>(nParts));
    Share(nParts, nThreads, [&](int n) { ++done[std::size_t(n)]; });
    for (const std::atomic<int> &nTimes : done)
        if (nTimes != 1)
            return false;
    return true;
}
} // namespace

TEST(ThreadTeam, DoesEveryPartOnceForManyCallers)
{
    EXPECT_TRUE(DoesEveryPartOnce(0, 4));
    std::vector<std::thread> callers;
    for (int i = 0; i < 6; ++i)
        callers.emplace_back([i] {
            for (int n = 0; n < 300; ++n)
                ASSERT_TRUE(DoesEveryPartOnce(1 + n % 40, 1 + (n + i) % 9));
        });
    for (std::thread &caller : callers)
        caller.join();
}

TEST(ThreadTeam, GetsHelpAndWorksAloneWithinAPart)
{
    std::atomic<int> nStarted{0};
    std::atomic<bool> bInnerMoved{false};
    Share(2, 2, [&](int) {
        ++nStarted;
        // A single thread doing both parts in turn would wait here forever.
        while (nStarted < 2) // both parts are at work at the same time
            std::this_thread::yield();
        const std::thread::id self = std::this_thread::get_id();
        Share(10, 4, [&](int) {
            // The inner call has to do its ten parts on the calling thread, although it asks for
            // 4.
            if (std::this_thread::get_id() != self)
                bInnerMoved = true;
        });
    });
    EXPECT_FALSE(bInnerMoved);
}

TEST(ThreadTeam, WorksOnInAForkedChildAndAfterItsEnd)
{
    ASSERT_TRUE(DoesEveryPartOnce(50, 4));
    const pid_t child = fork();
    if (child == 0) {
        const bool bRight = DoesEveryPartOnce(50, 4);
        platform::EndThreadTeam();
        std::_Exit(bRight ? 0 : 1);
    }
    int nStatus = -1;
    waitpid(child, &nStatus, 0);
    EXPECT_EQ(nStatus, 0);
    platform::EndThreadTeam();
    EXPECT_TRUE(DoesEveryPartOnce(50, 4));
}
