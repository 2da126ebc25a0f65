// Whether a colour scan shows anything that needs colour.
#pragma once

#include "base/Log.h"
#include "base/Outcome.h"
#include "image/Record.h"
#include "platform/Clock.h"

// Judges an RGB page by OutImage.ACThreshold and the bit AUTOCOLOR_BACKGROUND of OutImage.OutMode. The status is
// SS_COLORPAGE or SS_BWPAGE; NO_MEMORY is the only failure.
Outcome AutoColor(const ConstPage &rgb, const NIDATA &ni);

// The lines of the colour detection, and of the conversion that follows it, begin with the time.
#define LOG_AUTOCOLOR(szFormat, ...)                                                                                   \
    do {                                                                                                               \
        if (IsLogging())                                                                                               \
            WriteDebugLog(LOG_PLAIN, "", "", "%d:[%s:%d] AutoColor " szFormat, int(platform::TickCount()),             \
                          __FILE_NAME__, __LINE__ __VA_OPT__(, ) __VA_ARGS__);                                         \
    } while (false)
