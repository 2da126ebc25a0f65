// How the lines of this module look.
#pragma once

#include "base/Log.h"

namespace multicrop
{
// The levels of the driver, of its steps, of the fit of a document and of the fit of a line. They carry no time.
constexpr std::uint32_t LEVEL_DRIVER = LOG_PLAIN, LEVEL_STEP = 2, LEVEL_FIT = 3, LEVEL_LINE = 4;

constexpr LogForm DRIVER = {LEVEL_DRIVER, nullptr, LogHead::PLACE, "\n"};
constexpr LogForm DRIVER_BARE = {LEVEL_DRIVER, nullptr, LogHead::NONE};
constexpr LogForm DRIVER_MESSAGE = {LEVEL_DRIVER, nullptr, LogHead::PLACE_ABOVE};
constexpr LogForm STEP = {LEVEL_STEP, nullptr, LogHead::PLACE, "\n "};
constexpr LogForm FIT = {LEVEL_FIT, nullptr, LogHead::PLACE, "\n  "};
constexpr LogForm TIMED = {DEBUG_MARKED, nullptr, LogHead::PLACE, "\n"};

// The first and the last line of a step, which name it in front of the place.
constexpr LogWording Tagged(const char *szLeadIn, const char *szLeadOut)
{
    return {.szIn = " \n", .szOut = " \n", .szLeadIn = szLeadIn, .szLeadOut = szLeadOut, .head = LogHead::PLACE};
}

// Milliseconds; 0 while logging is off.
inline std::uint32_t Ticks()
{
    std::uint32_t unTicks = 0;
    GetDebugTickCount(&unTicks);
    return unTicks;
}

inline void LogTime(const LogPlace &place, std::uint32_t unStart)
{
    QM_LOG_FROM(TIMED, place, "Time=%ld ms\n", long(Ticks() - unStart));
}

inline void LogOutAndTime(LogScope &scope, std::uint32_t unStart)
{
    scope.OutAs(" \n");
    LogTime(scope.Place(), unStart);
}

// Returns false, for the step that has failed to pass on.
inline bool LogNoMemory(const LogPlace &place, const char *szBuffer)
{
    QM_LOG_FROM(DRIVER_MESSAGE, place, "Memory allocate fail (%s) !\n", szBuffer);
    return false;
}
} // namespace multicrop
