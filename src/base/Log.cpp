// Each message opens its file, appends and closes it, so that the last line before a crash is in the file.
#include "base/Log.h"

#include "platform/Clock.h"
#include "platform/Locks.h"
#include "platform/Paths.h"
#include "platform/System.h"
#include "platform/Text.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <new>
#include <vector>

// 0 turns logging off. Being atomic, it can be read without the log's lock.
std::atomic<std::uint32_t> DebugLevel{0};

namespace
{
constexpr char DEFAULT_LOG[] = "DebugLog.Log";
// Without the closing zero. WriteDebugLog drops messages with longer names, and FindLog relies on
// that when it copies the name.
constexpr std::size_t MAX_NAME_LENGTH = 49;
constexpr std::size_t MAX_LOGS = 50;
constexpr std::uint64_t MAX_OLD_LOG = 0x10000000; // bytes; what is larger at its first line is emptied

// nMessages counts the lines that reached the file, so 0 means that the start line is still due.
struct LogFile {
    char szName[MAX_NAME_LENGTH + 1];
    std::int32_t nMessages;
};

// One lock covers the table, the folder and the writing, so that the lines of two threads do not mix.
LogFile aLogs[MAX_LOGS];
// It only grows, so a name is new once in the life of the process.
std::size_t nLogs = 0;
char szDebugPath[4096] = "";
char szPrivateFolder[4096] = ""; // once it is known, since a host may change its environment between two lines

// The folder that is meant by the debug path. Empty where it should be a private one, and none can be made.
std::string DebugFolder()
{
    std::string_view path = szDebugPath;
    if (path.ends_with('/') || path.ends_with('\\'))
        path.remove_suffix(1);
    // The separator is removed for this comparison alone: "C:\temp\" stands for the private folder
    // too, while any other path is returned just as it was stored.
    if (platform::CompareNoCase(path, DEFAULT_DEBUG_PATH) != 0)
        return szDebugPath;
    if (!*szPrivateFolder) {
        const std::string folder = platform::PrivateFolder();
        // copy returns the number of characters taken, which is where the closing zero belongs. If
        // no folder could be made the text stays empty, and the next call asks again.
        szPrivateFolder[folder.copy(szPrivateFolder, sizeof szPrivateFolder - 1)] = 0;
    }
    return szPrivateFolder;
}

// Passes by level or by mark. With a debug word of 1, a message word of 0x80000002 is held back,
// as 2 is above 1; with 0x80000001 it passes, since both words have bit 31.
bool Passes(std::uint32_t unMessage, std::uint32_t unDebug)
{
    return (unMessage & DEBUG_LEVELS) <= (unDebug & DEBUG_LEVELS) || (unMessage & unDebug & DEBUG_MARKED);
}

// Null when the table is full.
LogFile *FindLog(const char *szName, bool *pbNew)
{
    // The caller holds LOCK_LOG and has set *pbNew to false, because it is written only when an
    // entry is added.
    for (std::size_t i = 0; i < nLogs; ++i)
        if (std::strcmp(aLogs[i].szName, szName) == 0)
            return &aLogs[i];
    if (nLogs == MAX_LOGS)
        return nullptr;
    LogFile &log = aLogs[nLogs++];
    std::strcpy(log.szName, szName);
    log.nMessages = 0;
    *pbNew = true;
    return &log;
}

__attribute__((format(printf, 1, 0))) std::string Format(const char *szFormat, std::va_list arguments)
{
    std::va_list again;
    // The first vsnprintf uses up its arguments, so a second pass needs a copy of its own.
    va_copy(again, arguments);
    std::string text(512, '\0');
    const int nLength = std::vsnprintf(text.data(), text.size(), szFormat, arguments);
    // The length returned leaves out the closing zero: 511 characters fit into the 512 bytes,
    // while 512 need a second pass with 513.
    if (nLength >= int(text.size())) {
        text.resize(std::size_t(nLength) + 1);
        std::vsnprintf(text.data(), text.size(), szFormat, again);
    }
    va_end(again);
    // Cuts off the zero and the unused rest. A negative length, which reports a failure, gives an
    // empty text.
    text.resize(nLength > 0 ? std::size_t(nLength) : 0);
    return text;
}

std::string Format(const char *szFormat, ...) __attribute__((format(printf, 1, 2)));
std::string Format(const char *szFormat, ...)
{
    std::va_list arguments;
    va_start(arguments, szFormat);
    // This picks the overload with a va_list, since a match through an ellipsis ranks lowest.
    std::string text = Format(szFormat, arguments);
    va_end(arguments);
    return text;
}

std::string StartLine()
{
    static constexpr const char *DAYS[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
    static constexpr const char *MONTHS[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                             "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    const platform::CalendarTime t = platform::LocalTime();
    // Months are counted from 1 and weekdays from 0, which is Sunday.
    return Format("\n%lu=> Start time:\t%s %s %2d %02d:%02d:%02d %d\n\n", (unsigned long)platform::TickCount(),
                  DAYS[t.nWeekday], MONTHS[t.nMonth - 1], t.nDay, t.nHour, t.nMinute, t.nSecond, t.nYear);
}

std::string TimePrefix()
{
    const platform::CalendarTime t = platform::LocalTime();
    return Format("%04d-%02d-%02d, %02d:%02d:%02d:%04d, %11lu => ", t.nYear, t.nMonth, t.nDay, t.nHour, t.nMinute,
                  t.nSecond, t.nMillisecond, (unsigned long)platform::TickCount());
}
} // namespace

std::string DebugPath()
{
    const platform::Hold lock(platform::LOCK_LOG);
    return szDebugPath;
}

void StoreDebugPath(const std::string &folder)
{
    const platform::Hold lock(platform::LOCK_LOG);
    if (folder.size() < sizeof szDebugPath) // cut short, it would name another folder
        std::strcpy(szDebugPath, folder.c_str());
}

// WriteDebugLog calls this while it holds LOCK_LOG, so the lock must let the same thread take it
// again.
std::string DebugFile(const std::string &name)
{
    const platform::Hold lock(platform::LOCK_LOG);
    const std::string folder = DebugFolder();
    return folder.empty() ? "" : platform::JoinPath(folder, name);
}

void OpenDebugFolder()
{
    {
        // Held for this block only, so that no other thread waits for the log while the folder is
        // made or the user is told.
        const platform::Hold lock(platform::LOCK_LOG);
        *szPrivateFolder = 0; // it may have been removed, as old files are
    }
    platform::CreateFolder(DebugFile(""));
    const std::string path = DebugFile(DEFAULT_LOG);
    if (path.empty())
        platform::TellUser("Quillmarch: nothing is logged, since no private folder can be made in " +
                           platform::TemporaryFolder());
    else if (!platform::AppendToFile(path, ""))
        platform::TellUser("Quillmarch: the debug log " + path + " cannot be written.");
}

// An exception for lack of memory ends here, so a caller need not expect one from logging.
void WriteDebugLog(std::uint32_t unLevel, const char *szName, const char *szLead, const char *szFormat, ...)
try {
    // Read once, so that both tests below see the same value even if another thread changes it.
    const std::uint32_t unDebug = DebugLevel;
    if (unDebug == 0 || std::strlen(szName) > MAX_NAME_LENGTH || !Passes(unLevel, unDebug))
        return;
    std::va_list arguments;
    va_start(arguments, szFormat);
    // Formatted before the lock is taken, which keeps the time under the lock short.
    const std::string message = szLead + Format(szFormat, arguments);
    va_end(arguments);

    const platform::Hold lock(platform::LOCK_LOG);
    bool bNew = false;
    LogFile *pLog = FindLog(*szName ? szName : DEFAULT_LOG, &bNew);
    if (!pLog)
        return;
    const std::string path = DebugFile(pLog->szName);
    std::string text;
    // The size matters only at the first message of this process to that file; later growth is not
    // checked.
    if (bNew && platform::FileSize(path) > MAX_OLD_LOG) {
        if (!platform::EmptyFile(path))
            return;
        text = "Delete the previous log data.\n";
    }
    // Asks for the count and not for bNew, so the start line is tried again until an append has
    // succeeded.
    if (pLog->nMessages == 0)
        text += StartLine();
    if (unLevel & DEBUG_MARKED)
        text += TimePrefix();
    text += message;
    if (platform::AppendToFile(path, text))
        ++pLog->nMessages;
} catch (const std::bad_alloc &) {
    // The line is lost, and nothing else.
}

namespace
{
// The function named in the form, if there is one, stands in for that of the place; the other
// heads name no function.
std::string HeadOfLine(const LogForm &form, const LogPlace &place)
{
    switch (form.head) {
    case LogHead::FUNCTION:
        return Format("[%s:%d] %s ", place.szFile, place.nLine, form.szFunction ? form.szFunction : place.szFunction);
    case LogHead::PLACE:
        return Format("[%s:%d] ", place.szFile, place.nLine);
    case LogHead::PLACE_ABOVE:
        return Format("\n[%s:%d]\n", place.szFile, place.nLine);
    case LogHead::TICKS:
        return Format("%d:[%s:%d] ", int(platform::TickCount()), place.szFile, place.nLine);
    default:
        return {};
    }
}

__attribute__((format(printf, 3, 0))) void WriteInForm(const LogForm &form, const LogPlace &place, const char *szFormat,
                                                       std::va_list arguments)
try {
    // Tested here already, to spare the formatting of a line that WriteDebugLog would drop. The
    // finished texts go through "%s%s", so a percent sign in them is not read as a format.
    if (IsLogging() && Passes(form.unLevel, DebugLevel))
        WriteDebugLog(form.unLevel, "", form.szLead, "%s%s", HeadOfLine(form, place).c_str(),
                      Format(szFormat, arguments).c_str());
} catch (const std::bad_alloc &) {
    // As above.
}
} // namespace

void WriteLogLine(const LogForm &form, const LogPlace &place, const char *szFormat, ...)
{
    std::va_list arguments;
    va_start(arguments, szFormat);
    WriteInForm(form, place, szFormat, arguments);
    va_end(arguments);
}

long LogScope::Milliseconds() const
{
    // The cast keeps the difference right when the 32-bit tick count wraps: from 0xFFFFFFF0 to
    // 0x10 are 32 ms. A start of 0 means that WriteIn has not run.
    return m_unStart != 0 ? std::uint32_t(platform::TickCount() - m_unStart) : 0;
}

void LogScope::WriteTime() const
{
    if (m_wording.pTimeLine)
        QM_LOG_FROM(*m_wording.pTimeLine, m_place, "Time= %ld ms \n", Milliseconds());
}

void LogScope::WriteIn()
{
    // Taken even when there is no text for the way in, since the time line needs it.
    m_unStart = platform::TickCount();
    if (*m_wording.szIn)
        WriteLogLine({m_unLevel, nullptr, m_wording.head, m_wording.szLeadIn}, m_place, "%s", m_wording.szIn);
}

void LogScope::WriteOut() const
{
    // Nothing is left to write after OutAs, or on a plain exit with an empty szOut. A result is
    // written even then.
    if (m_exit == Exit::WRITTEN || (m_exit == Exit::PLAIN && m_wording.szOut && !*m_wording.szOut))
        return;
    const LogForm form = {m_unLevel, nullptr, m_wording.head, m_wording.szLeadOut};
    // With the usual wording, Out("nCount", 3) gives "Out: nCount=3" and Out(3) gives "Out: 3". A
    // plain exit with a null szOut gives "Out: 0", from nUsualResult.
    if (m_exit == Exit::RESULT)
        WriteLogLine(form, m_place, "%s%s%s%lld\n", m_wording.szResult, m_szName ? m_szName : "", m_szName ? "=" : "",
                     m_llResult);
    else if (m_wording.szOut)
        WriteLogLine(form, m_place, "%s", m_wording.szOut);
    else
        WriteLogLine(form, m_place, "%s%d\n", m_wording.szResult, m_wording.nUsualResult);
    WriteTime();
}

void LogScope::OutAs(const char *szFormat, ...)
{
    // Keeps the destructor from writing a second last line; the time line therefore has to follow
    // from here.
    m_exit = Exit::WRITTEN;
    std::va_list arguments;
    va_start(arguments, szFormat);
    WriteInForm({m_unLevel, nullptr, m_wording.head, m_wording.szLeadOut}, m_place, szFormat, arguments);
    va_end(arguments);
    WriteTime();
}

// While logging is off *punTicks keeps its value, so the caller must give it one first.
void GetDebugTickCount(std::uint32_t *punTicks)
{
    if (DebugLevel != 0)
        *punTicks = platform::TickCount();
}
