// The log lines of the engines, which answer with a MSG_ code, and of their entries.
#pragma once

#include "base/Log.h"
#include "base/Outcome.h"

#include <initializer_list>

// "In" when a step begins and "MSGOut: n" on every way out of it: MSG_SUCCESS, unless Out has been told another.
//     LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
inline constexpr LogWording MESSAGES = {.szOut = nullptr, .szResult = "MSGOut: ", .nUsualResult = MSG_SUCCESS};

// For a step that answers with what it has made, which is false when there was no memory.
template <class Made> Made OutWith(LogScope &scope, Made made)
{
    scope.Out(made ? MSG_SUCCESS : MSG_LOWMEMORY);
    return made;
}

struct LoggedValue {
    const char *szName;
    double dValue;
    bool bWhole;

    LoggedValue(const char *szValueName, int nGiven) : szName(szValueName), dValue(nGiven), bWhole(true) {}
    LoggedValue(const char *szValueName, double dGiven) : szName(szValueName), dValue(dGiven), bWhole(false) {}
};

// Settings and results, one to a line: "In: name=value", with "In" the lead.
inline void LogValues(std::uint32_t unLevel, const LogPlace &place, const char *szLead,
                      std::initializer_list<LoggedValue> values)
{
    for (const LoggedValue &value : values)
        QM_LOG_FROM(unLevel, place, "%s: %s=%.*f\n", szLead, value.szName, value.bWhole ? 0 : 6, value.dValue);
}

// The same at the cost of one comparison while logging is off:
//     QM_LOG_VALUES(LOG_STEP, __func__, "Out", {"nWidth", nWidth}, LOGGED_FIELD(settings, DoCrop));
#define QM_LOG_VALUES(unLevel, szFunction, szLead, ...)                                                                \
    do {                                                                                                               \
        if (IsLogging())                                                                                               \
            LogValues(unLevel, {__FILE_NAME__, __LINE__, szFunction}, szLead, {__VA_ARGS__});                          \
    } while (false)
#define LOGGED_FIELD(record, field) LoggedValue(#field, (record).field)

// The last two lines of an entry. The outcome is given back, to be returned.
inline Outcome LogEntryOutcome(Outcome outcome, const LogPlace &entry)
{
    QM_LOG_FROM(LOG_STEP, entry, "Out: *pStatus=%d\n", outcome.lStatus);
    QM_LOG_FROM(LOG_STEP, entry, "MSGOut: %d\n", outcome.lResult);
    return outcome;
}
