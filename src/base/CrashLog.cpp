/*
 * Turns a trapped fault into a text report and appends it to the crash log of this run.
 * LogException checks the room left, has MakeReport gather time, versions, fault, loaded modules
 * and code bytes into one string, and appends that in a single step. AppendCrashLog adds ready
 * text under the same size limit. Both take the file's name from CrashLogPath, which settles it on
 * the first call and keeps it from then on.
 */
#include "base/CrashLog.h"

#include "base/Log.h"
#include "base/Version.h"
#include "platform/Clock.h"
#include "platform/Paths.h"
#include "platform/System.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <new>

namespace
{
constexpr int CODE_BYTES = 32; // shown from the faulting instruction on

struct Report {
    std::string text;

    // The format is argument 2, because a method's hidden this counts as the first.
    __attribute__((format(printf, 2, 3))) void Add(const char *szFormat, ...)
    {
        // A longer line is cut at 4223 characters, and its newline is lost with the rest.
        char szLine[4096 + 128]; // a module's path and what stands before it
        std::va_list arguments;
        va_start(arguments, szFormat);
        std::vsnprintf(szLine, sizeof szLine, szFormat, arguments);
        va_end(arguments);
        text += szLine;
    }
};

const char *Describe(std::uint32_t unCode)
{
    switch (unCode) {
    case platform::FAULT_ACCESS:
        return "The memory could not be read or written.";
    case platform::FAULT_PAGE:
        return "A page of a mapped file or of broken memory could not be read.";
    case platform::FAULT_ARITHMETIC:
        return "A number was divided by zero.";
    case platform::FAULT_OUT_OF_MEMORY:
        return "There was not enough memory.";
    // Any code without a case of its own ends up here, so a new kind of fault needs one to be
    // described rightly.
    default:
        return "A C++ exception was not caught.";
    }
}

void AddModules(Report &report)
{
    report.Add("%20s%18s%6s%s\n", "Memory Address(0x)", "MODULE SIZE(0x)", "", "MODULE PATH");
    for (const platform::LoadedModule &module : platform::LoadedModules())
        report.Add("%20p%18llX%6s%s\n", module.pBase, (unsigned long long)module.unSize, "", module.path.c_str());
    report.Add("\n");
}

// The code may be what could not be read: then the bytes end there.
void AddCodeBytes(Report &report, const void *pCode)
{
    const auto *pBytes = static_cast<const std::uint8_t *>(pCode);
    // The report lives outside the trapped body, so what was added before a second fault is kept.
    platform::RunTrapped([&] {
        for (int i = 0; i < CODE_BYTES; ++i) {
            // Two lines of 16 bytes, each led by its address and split into groups of four: i = 0
            // and 16 open a line, i = 15 and 31 close it.
            if (i % 16 == 0)
                report.Add("%p:\t", static_cast<const void *>(pBytes + i));
            // Volatile makes this a real read of one byte, so that the bytes before an unreadable
            // one are already in the text.
            const volatile std::uint8_t *pByte = pBytes + i;
            report.Add("%02X", *pByte);
            if (i % 4 == 3)
                report.Add("    ");
            if (i % 16 == 15)
                report.Add("\n");
        }
        report.Add("\n");
    });
}

std::string MakeReport(const platform::Fault &fault)
{
    Report report;
    report.Add("********************\nEXCEPTION OCCURS\n********************\n");
    const platform::CalendarTime now = platform::LocalTime();
    report.Add("Time(yy/mm/dd h:m:s): %d/%d/%d %d:%d:%d\n", now.nYear, now.nMonth, now.nDay, now.nHour, now.nMinute,
               now.nSecond);
    char szVersion[65] = "", szSystem[OS_TEXT_SIZE] = "";
    GetVersionString(sizeof szVersion, szVersion);
    GetOSVersionText(szSystem);
    report.Add("Quillmarch version: %s, OpenMP=%d\n", szVersion, 1);
    report.Add("OS: %s\n", szSystem);
    report.Add("Exception Code:    0x%X\nException Description:    %s\n", fault.unCode, Describe(fault.unCode));
    report.Add("Exception Address:    %p\n", fault.pCode);
    // A negative nAccess leaves the reason out; 0 is a read and anything above it a write.
    if (fault.unCode == platform::FAULT_ACCESS && fault.nAccess >= 0)
        report.Add("Reason: Attempt to %s data at address %p\n", fault.nAccess == 0 ? "read" : "write", fault.pData);
    AddModules(report);
    if (fault.pCode)
        AddCodeBytes(report, fault.pCode);
    return report.text;
}

// The crash log stops growing at 1 MB: a host may hand over bad pages for days.
bool HasRoom()
{
    // The size is looked at before the append, so the last report may carry the file past 1048576
    // bytes.
    return platform::FileSize(CrashLogPath()) < 1 << 20;
}
} // namespace

const char *CrashLogPath()
{
    static char szPath[4096]; // no string: a host may call when the library's objects have been destroyed
    // The initializer of a local static runs once, even when several threads come first together.
    // The name is built from the start of the process, not from the current time, so it does not
    // depend on when the first fault occurs. Numbers are not padded: minute 7 gives _7.
    [[maybe_unused]] static const bool bMade = [] {
        const platform::CalendarTime start = platform::ProcessStartTime();
        return std::snprintf(szPath, sizeof szPath, "%sQMCrash_%d_%d_%d_%d_%d_%d.txt",
                             platform::TemporaryFolder().c_str(), start.nYear, start.nMonth, start.nDay, start.nHour,
                             start.nMinute, start.nSecond) > 0;
    }();
    return szPath;
}

std::int32_t LogException(const platform::Fault &fault)
try {
    // The room is tested first, so that a full log costs no report. bWritten is false both for a
    // full log and for a failed append.
    const bool bWritten = HasRoom() && platform::AppendToPrivateFile(CrashLogPath(), MakeReport(fault));
    if (DebugLevel != 0) {
        Report notice;
        // Both texts share one argument list and must keep its order: code, address, path.
        notice.Add(bWritten ? "A Message From Quillmarch.dll:\nException  0x%X  occurs at address  %p!  A text log "
                              "file will be produced and saved as:\n%s."
                            : "Exception  0x%X  occurs at address  %p!  A text log file, %s, can not be produced.",
                   fault.unCode, fault.pCode, CrashLogPath());
        platform::TellUser(notice.text);
    }
    return 1;
} catch (const std::bad_alloc &) { // without memory there is no report
    return 1;
}

std::uint32_t AppendCrashLog(const char *szText, std::uint32_t unSize)
{
    // The closing zero counts: a text of 10 characters with unSize 10 returns 11 and is not
    // written.
    const std::size_t nNeeded = std::strlen(szText) + 1;
    if (nNeeded > unSize)
        return std::uint32_t(nNeeded);
    // A full log or a failed append also ends in 0; the result speaks only of the size.
    if (HasRoom())
        platform::AppendToPrivateFile(CrashLogPath(), szText);
    return 0;
}
