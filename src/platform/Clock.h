#pragma once

#include <cstdint>

namespace platform
{
struct CalendarTime {
    int nYear, nMonth, nDay, nHour, nMinute, nSecond, nMillisecond, nWeekday; // weekday 0 is Sunday
};

std::uint32_t TickCount(); // milliseconds since the system started
CalendarTime LocalTime();
CalendarTime ProcessStartTime(); // local; the same for the whole life of the process
void SleepMilliseconds(int nMilliseconds);
} // namespace platform
