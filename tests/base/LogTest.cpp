/*
 * Writes debug lines and reads the log files back. A DebugLog sets the level for its lifetime and
 * gives access to the folder and text; WriteDebugLog and LogScope produce the lines. Two of the
 * checks end their process with an exit code, which EXPECT_EXIT compares in the parent.
 */
#include "base/Log.h"

#include "base/Settings.h"
#include "support/DebugLog.h"

#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>
#include <regex>

namespace
{
std::size_t Count(const std::string &text, const std::string &part)
{
    std::size_t nFound = 0;
    for (std::size_t i = text.find(part); i != std::string::npos; i = text.find(part, i + 1))
        ++nFound;
    return nFound;
}

int Doubled(int nValue)
{
    LogScope scope(LOG_ENGINE, LOG_HERE);
    // Out hands back the value that it logs, so the result and the logged nValue are both 8 for an
    // argument of 4.
    return scope.Out("nValue", nValue * 2);
}

// The table of log files belongs to the process, so these run in one of their own.
void FillTableOfLogs()
{
    const DebugLog log(3);
    for (int i = 0; i < 60; ++i)
        WriteDebugLog(LOG_PLAIN, ("log" + std::to_string(i)).c_str(), "", "first\n");
    WriteDebugLog(LOG_PLAIN, "log0", "", "second\n");
    // The names log0 to log49 fill the table, so log50 gets no text. The second write to log0 is
    // appended without another start heading.
    const bool bRight = log.Text("log49").find("first") != std::string::npos && log.Text("log50").empty() &&
                        Count(log.Text("log0"), "Start time") == 1 && log.Text("log0").ends_with("first\nsecond\n");
    std::exit(bRight ? 0 : 1);
}

void StartWithOldLogs()
{
    const DebugLog log(3);
    constexpr std::uint64_t LIMIT = 0x10000000;
    for (const auto &[szName, unSize] : {std::pair{"full", LIMIT}, std::pair{"larger", LIMIT + 1}}) {
        WriteFile(log.Folder() + "/" + szName, "");
        // Sets the size without writing 256 MiB. A log of exactly LIMIT bytes is kept and grows;
        // one byte more and it is emptied before the new line.
        std::filesystem::resize_file(log.Folder() + "/" + szName, unSize);
        WriteDebugLog(LOG_PLAIN, szName, "", "new\n");
    }
    const bool bRight = std::filesystem::file_size(log.Folder() + "/full") > LIMIT &&
                        log.Text("larger").starts_with("Delete the previous log data.\n\n") &&
                        log.Text("larger").ends_with("new\n");
    std::exit(bRight ? 0 : 1);
}
} // namespace

TEST(Log, LetsLinesThroughByLevelOrMark)
{
    // The low bits are a level: 3 lets 3 through but not 4. The bit 0x80000000 is a mark: when
    // both sides carry it, 9 passes at level 3.
    constexpr struct {
        std::uint32_t unDebug, unMessage;
        bool bPasses;
    } CASES[] = {
        {0, 0, false},          {0, 0x80000000, false}, {3, 3, true},
        {3, 0x80000003, true},  {3, 0x80000004, false}, {0x80000003, 0x80000009, true},
        {0x80000003, 9, false}, {0x40000000, 1, false}, {0x40000000, 0x80000000, true},
    };
    for (const auto &c : CASES) {
        const DebugLog log(c.unDebug);
        WriteDebugLog(c.unMessage, "", "", "a line\n");
        EXPECT_EQ(!log.Text().empty(), c.bPasses) << std::hex << c.unDebug << " " << c.unMessage;
    }
}

TEST(Log, WritesWhereWhenAndWhat)
{
    const DebugLog log(0x80000003);
    EXPECT_EQ(Doubled(4), 8);
    // The third argument is written as it stands, so its %d must turn up in the file; the fourth
    // is the format.
    WriteDebugLog(LOG_PLAIN, "", "\t\t%d ", "%s\n", std::string(3000, 'x').c_str());
    const std::string text = log.Text();
    // The start heading is optional, so the match does not depend on whether this log was begun
    // earlier in the process.
    const std::regex expected("(\n\\d+=> Start time:\t\\w{3} \\w{3} [ \\d]\\d \\d\\d:\\d\\d:\\d\\d \\d{4}\n\n)?"
                              "\\d{4}-\\d\\d-\\d\\d, \\d\\d:\\d\\d:\\d\\d:\\d{4}, [ \\d]{11} => "
                              "\\[LogTest.cpp:\\d+\\] Doubled In\n"
                              "[^\n]* => \\[LogTest.cpp:\\d+\\] Doubled Out: nValue=8\n"
                              "\t\t%d x+\n");
    EXPECT_TRUE(std::regex_match(text, expected)) << text;
}

TEST(Log, DropsNamesThatAreTooLong)
{
    const DebugLog log(3);
    // A name of 49 characters still gets its log, one of 50 gets none.
    for (std::size_t nLength : {49u, 50u}) {
        const std::string name(nLength, 'n');
        WriteDebugLog(LOG_PLAIN, name.c_str(), "", "a line\n");
        EXPECT_EQ(log.Text(name).empty(), nLength == 50);
    }
}

TEST(LogDeathTest, KeepsFiftyLogs)
{
    EXPECT_EXIT(FillTableOfLogs(), testing::ExitedWithCode(0), "");
}
TEST(LogDeathTest, EmptiesLogsThatGrewTooLarge)
{
    EXPECT_EXIT(StartWithOldLogs(), testing::ExitedWithCode(0), "");
}

TEST(Log, SurvivesAFolderThatCannotBeWritten)
{
    const DebugLog log(3);
    StoreDebugPath("/proc/no/such/folder");
    WriteDebugLog(LOG_PLAIN, "", "", "lost\n");
    StoreDebugPath(std::string(10000, 'x')); // refused, and not cut into another folder
    EXPECT_EQ(DebugPath(), "/proc/no/such/folder");
}

TEST(Log, MakesItsFolderOnlyWhileDebuggingIsOn)
{
    const DebugLog log(0);
    const std::string folder = log.Folder() + "/deeper";
    SetDebugPath(folder.c_str());
    EXPECT_EQ(DebugPath(), folder);
    EXPECT_FALSE(std::filesystem::exists(folder));

    // A null path keeps the stored one. Turning the level on is what creates the folder that
    // SetDebugPath had merely remembered.
    SetDebugLevelAndPath(2, nullptr);
    EXPECT_EQ(DebugLevel, 2u);
    EXPECT_TRUE(std::filesystem::is_directory(folder));
}
