/*
 * Forks 30 times while a second thread keeps calling LocalTime, and checks that each child can
 * still call it.
 */
#include "platform/Clock.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

TEST(Clock, TellsTheTimeInAChildForkedWhileAnotherThreadAsksForIt)
{
    platform::LocalTime(); // the first call reads the time zone
    const std::jthread asking([](std::stop_token stop) {
        while (!stop.stop_requested())
            platform::LocalTime();
    });
    for (int nFork = 0; nFork < 30; ++nFork) {
        const pid_t child = fork();
        if (child == 0) {
            // A child stuck on a lock held during the fork is killed after five seconds, making
            // its status nonzero.
            alarm(5);
            platform::LocalTime();
            _exit(0);
        }
        int nStatus = -1;
        ASSERT_EQ(waitpid(child, &nStatus, 0), child);
        ASSERT_EQ(nStatus, 0);
    }
}
