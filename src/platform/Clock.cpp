#include "platform/Clock.h"

#include "platform/Locks.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <unistd.h>

namespace platform
{
namespace
{
CalendarTime ToLocal(const timespec &time)
{
    tm local = {};
    const Hold lock(LOCK_LOG); // a fork waits for this lock, but not for the one inside the C library
    localtime_r(&time.tv_sec, &local);
    return {local.tm_year + 1900,        local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec,
            int(time.tv_nsec / 1000000), local.tm_wday};
}
} // namespace

std::uint32_t TickCount()
{
    timespec now;
    clock_gettime(CLOCK_BOOTTIME, &now);
    return std::uint32_t(std::uint64_t(now.tv_sec) * 1000 + std::uint64_t(now.tv_nsec) / 1000000);
}

CalendarTime LocalTime()
{
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return ToLocal(now);
}

CalendarTime ProcessStartTime()
{
    // The start stands in the 22nd field, in clock ticks since the system started. The second field, the program's
    // name, may hold blanks and brackets of its own, so counting begins behind its last bracket.
    long long llTicks = 0;
    if (std::FILE *pFile = std::fopen("/proc/self/stat", "r")) {
        char szLine[1024] = "";
        if (std::fgets(szLine, sizeof szLine, pFile))
            if (const char *szRest = std::strrchr(szLine, ')'))
                std::sscanf(szRest + 1,
                            " %*c %*d %*d %*d %*d %*d %*u %*u %*u %*u %*u %*u %*u %*d %*d %*d %*d %*d %*d %lld",
                            &llTicks);
        std::fclose(pFile);
    }
    timespec now, sinceStart;
    clock_gettime(CLOCK_REALTIME, &now);
    clock_gettime(CLOCK_BOOTTIME, &sinceStart);
    const long long llTicksPerSecond = sysconf(_SC_CLK_TCK);
    const double dAge =
        double(sinceStart.tv_sec) + double(sinceStart.tv_nsec) * 1e-9 - double(llTicks) / double(llTicksPerSecond);
    const double dStart = double(now.tv_sec) + double(now.tv_nsec) * 1e-9 - dAge;
    return ToLocal({time_t(dStart), 0});
}

void SleepMilliseconds(int nMilliseconds)
{
    timespec left = {nMilliseconds / 1000, (nMilliseconds % 1000) * 1000000L};
    while (nanosleep(&left, &left) == -1 && errno == EINTR) {
    }
}
} // namespace platform
