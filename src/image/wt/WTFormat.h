#pragma once

#include <cstdint>

// As snprintf, with every percent sign of the result doubled, so that it can be a format itself. A sign whose double
// has no room is left out. Texts are cut at 255 characters before the doubling. Null for a buffer without room.
char *FormatEscapePercent(char *szBuffer, std::int32_t nSize, const char *szFormat, ...)
    __attribute__((format(printf, 3, 4)));
