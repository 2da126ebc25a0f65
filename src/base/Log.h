// The debug log. With DebugLevel 0 a log line costs one comparison.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <type_traits>

// Bits 0 to 27 are the level; the rest switch things on.
constexpr std::uint32_t DEBUG_LEVELS = 0x0FFFFFFF;
constexpr std::uint32_t DEBUG_UPLOAD = 1u << 28;   // the detect-only exports upload their logs
constexpr std::uint32_t DEBUG_ANALYSIS = 1u << 29; // memory use is recorded, modules write more
constexpr std::uint32_t DEBUG_IMAGES = 1u << 30;   // images and raw data are written
constexpr std::uint32_t DEBUG_MARKED = 1u << 31;   // lines whose level word has this bit pass at any level

extern std::atomic<std::uint32_t> DebugLevel;

std::string DebugPath(); // folder of the logs and debug images, with or without a separator at its end
void StoreDebugPath(const std::string &folder); // one that is too long for the system is not taken

// Where the files go. There is no drive C here: the usual debug path, "C:\temp", stands for a folder of the user's own
// under the system's temporary one, since debug images show people's pages.
constexpr char DEFAULT_DEBUG_PATH[] = "C:\\temp";
void OpenDebugFolder(); // makes the folder, and tells the user when no log can be written there
// The path of a file in it. Empty, so that nothing is written, where the user can have no folder of his own.
std::string DebugFile(const std::string &name);

// Level words of the log lines. Those with bit 31 get the time in front.
constexpr std::uint32_t LOG_PLAIN = 1;
constexpr std::uint32_t LOG_API = 0x80000001; // entry and exit of exports and modules, warnings, errors
constexpr std::uint32_t LOG_STEP = 0x80000002;
constexpr std::uint32_t LOG_ENGINE = 0x80000003;
constexpr std::uint32_t LOG_INNER = 0x80000004;  // entry and exit of an engine's steps
constexpr std::uint32_t LOG_VALUES = 0x80000005; // what they find, and memory
constexpr std::uint32_t LOG_COM = 0x80000006;    // shared image operations
constexpr std::uint32_t LOG_HELPERS = 0x80000007;
constexpr std::uint32_t LOG_DETAIL = 0x80000009;

inline bool IsLogging()
{
    return DebugLevel.load(std::memory_order_relaxed) != 0;
}

// The one writer. szName is the log file's name in the debug folder, "" the usual one; szLead stands in front of the
// formatted text as it is.
void WriteDebugLog(std::uint32_t unLevel, const char *szName, const char *szLead, const char *szFormat, ...)
    __attribute__((format(printf, 4, 5)));

struct LogPlace {
    const char *szFile;
    int nLine;
    const char *szFunction;
};
#define LOG_HERE (LogPlace{__FILE_NAME__, __LINE__, __func__})

// What stands between the lead of a line and its text.
enum class LogHead {
    FUNCTION,    // "[file:line] function "
    PLACE,       // "[file:line] "
    PLACE_ABOVE, // "\n[file:line]\n"
    TICKS,       // "ticks:[file:line] "
    NONE,
};

// How the lines of a function or a module look. Support searches logs for these texts, so each module keeps its own:
//     constexpr LogForm CLEANUP = {LOG_API, "INT_EdgeCleanup"};
struct LogForm {
    std::uint32_t unLevel;
    const char *szFunction = nullptr; // named in place of the function that writes the line
    LogHead head = LogHead::FUNCTION;
    const char *szLead = "";
};

constexpr LogForm LOG_BARE_TEXT = {LOG_PLAIN, nullptr, LogHead::NONE};

void WriteLogLine(const LogForm &form, const LogPlace &place, const char *szFormat, ...)
    __attribute__((format(printf, 3, 4)));

// A line in a LogForm, or with a level word in the usual form. The text ends its line itself. While logging is off the
// arguments are not evaluated.
#define QM_LOG_FROM(form, place, ...)                                                                                  \
    do {                                                                                                               \
        if (IsLogging())                                                                                               \
            WriteLogLine(LogForm{form}, place, __VA_ARGS__);                                                           \
    } while (false)
#define QM_LOG(form, ...) QM_LOG_FROM(form, LOG_HERE, __VA_ARGS__)

// For single lines: in the name of another function, and without any.
#define QM_LOG_AS(unLevel, szFunction, ...) QM_LOG((LogForm{unLevel, szFunction}), __VA_ARGS__)
#define QM_LOG_AT(unLevel, ...) QM_LOG((LogForm{unLevel, nullptr, LogHead::PLACE}), __VA_ARGS__)

// The words of a LogScope. Each text ends its line itself, but for the one in front of a result. For an
// empty text no line is written.
struct LogWording {
    const char *szIn = "In\n";
    const char *szOut = "Out\n"; // null: a way out that names no result has nUsualResult
    const char *szResult = "Out: ";
    int nUsualResult = 0;
    const char *szLeadIn = "", *szLeadOut = "";
    LogHead head = LogHead::FUNCTION;
    const LogForm *pTimeLine = nullptr; // in this form, a line with the time taken follows the last
};

inline constexpr LogWording IN_AND_OUT = {};

// Writes one line when a function begins and one on every way out of it. The wording is a constant.
class LogScope
{
  public:
    LogScope(std::uint32_t unLevel, const LogPlace &place, const LogWording &wording = IN_AND_OUT)
        : m_unLevel(unLevel), m_place(place), m_wording(wording)
    {
        if (IsLogging())
            WriteIn();
    }
    LogScope(std::uint32_t, const LogPlace &, const LogWording &&) = delete;
    LogScope(const LogScope &) = delete;
    LogScope &operator=(const LogScope &) = delete;
    ~LogScope()
    {
        if (IsLogging())
            WriteOut();
    }

    // The last line gets the value, or "name=value". It is given back, to be returned.
    template <class T> T Out(T value) { return Out(nullptr, value); }
    template <class T> T Out(const char *szName, T value)
    {
        static_assert(std::is_integral_v<T> || std::is_enum_v<T>);
        m_szName = szName;
        m_llResult = static_cast<long long>(value);
        m_exit = Exit::RESULT;
        return value;
    }

    // A last line with a text of its own, written at once.
    void OutAs(const char *szFormat, ...) __attribute__((format(printf, 2, 3)));

    const LogPlace &Place() const { return m_place; }
    long Milliseconds() const; // since it began; 0 while logging is off

  private:
    enum class Exit { PLAIN, RESULT, WRITTEN };

    void WriteIn();
    void WriteOut() const;
    void WriteTime() const;

    std::uint32_t m_unLevel;
    LogPlace m_place;
    const LogWording &m_wording;
    std::uint32_t m_unStart = 0;
    Exit m_exit = Exit::PLAIN;
    const char *m_szName = nullptr;
    long long m_llResult = 0;
};

// Time between steps, for the log: untouched while logging is off.
void GetDebugTickCount(std::uint32_t *punTicks);
