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
constexpr std::uint32_t DEBUG_MARKED = 1u << 31;   // all lines of marked level words pass

extern std::atomic<std::uint32_t> DebugLevel;

std::string DebugPath(); // folder of the logs and debug images, with or without a separator at its end
void StoreDebugPath(const std::string &folder); // one that is too long for the system is not taken

// Where the files go. There is no drive C here: the usual debug path, "C:\temp", stands for a folder of the user's own
// under the system's temporary one, since debug images show people's pages.
constexpr char DEFAULT_DEBUG_PATH[] = "C:\\temp";
std::string DebugFolder();
void OpenDebugFolder(); // makes it, and tells the user when no log can be written there

// Level words of the log lines. Those with bit 31 get the time in front.
constexpr std::uint32_t LOG_PLAIN = 1;
constexpr std::uint32_t LOG_API = 0x80000001; // entry and exit of exports and modules, warnings, errors
constexpr std::uint32_t LOG_STEP = 0x80000002;
constexpr std::uint32_t LOG_ENGINE = 0x80000003;
constexpr std::uint32_t LOG_MEMORY = 0x80000005;
constexpr std::uint32_t LOG_COM = 0x80000006; // shared image operations
constexpr std::uint32_t LOG_DETAIL = 0x80000009;

// The one writer. szName is the log file's name in the debug folder, "" the usual one; szLead stands in front of the
// formatted text as it is.
void WriteDebugLog(std::uint32_t unLevel, const char *szName, const char *szLead, const char *szFormat, ...)
    __attribute__((format(printf, 4, 5)));

// "[file:line] function " and a text of one's own. The text ends its line itself.
#define QM_LOG(unLevel, szFormat, ...) QM_LOG_AS(unLevel, __func__, szFormat __VA_OPT__(, ) __VA_ARGS__)

// The same in the name of another function, or from another LogPlace, for code that many share.
#define QM_LOG_AS(unLevel, szName, ...) QM_LOG_FROM(unLevel, (LogPlace{__FILE_NAME__, __LINE__, szName}), __VA_ARGS__)
#define QM_LOG_FROM(unLevel, place, szFormat, ...)                                                                     \
    do {                                                                                                               \
        if (DebugLevel.load(std::memory_order_relaxed) != 0)                                                           \
            WriteDebugLog(unLevel, "", "", "[%s:%d] %s " szFormat, place.szFile, place.nLine,                          \
                          place.szFunction __VA_OPT__(, ) __VA_ARGS__);                                                \
    } while (false)

// Without a function, as some lines have it.
#define QM_LOG_AT(unLevel, szFormat, ...)                                                                              \
    do {                                                                                                               \
        if (DebugLevel.load(std::memory_order_relaxed) != 0)                                                           \
            WriteDebugLog(unLevel, "", "", "[%s:%d] " szFormat, __FILE_NAME__, __LINE__ __VA_OPT__(, ) __VA_ARGS__);   \
    } while (false)

struct LogPlace {
    const char *szFile;
    int nLine;
    const char *szFunction;
};
#define LOG_HERE (LogPlace{__FILE_NAME__, __LINE__, __func__})

// Writes "In" when a function begins and "Out" on every way out of it.
class LogScope
{
  public:
    LogScope(std::uint32_t unLevel, const LogPlace &place) : m_unLevel(unLevel), m_place(place)
    {
        if (DebugLevel.load(std::memory_order_relaxed) != 0)
            Write("In\n");
    }
    LogScope(const LogScope &) = delete;
    LogScope &operator=(const LogScope &) = delete;
    ~LogScope()
    {
        if (!m_bOut && DebugLevel.load(std::memory_order_relaxed) != 0)
            Write("Out\n");
    }

    // Writes "Out: name=value" and gives the value back, to be returned.
    template <class T> T Out(const char *szName, T value)
    {
        static_assert(std::is_integral_v<T> || std::is_enum_v<T>);
        m_bOut = true;
        if (DebugLevel.load(std::memory_order_relaxed) != 0)
            WriteResult(szName, static_cast<long long>(value));
        return value;
    }

  private:
    void Write(const char *szText) const;
    void WriteResult(const char *szName, long long llValue) const;

    std::uint32_t m_unLevel;
    LogPlace m_place;
    bool m_bOut = false;
};

// Time between steps, for the log: untouched while logging is off.
void GetDebugTickCount(std::uint32_t *punTicks);
