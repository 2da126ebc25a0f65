/*
 * Checks what the library sets up and takes down between InitializeLib and TerminateLib: its call
 * count, debug log, settings, threads and environment. These are states of the whole process, so
 * the fixture ends the library, forgets the settings folder and restores the debug settings after
 * each test. Tests that change the environment, the limits or the current folder do so in a child
 * through EXPECT_EXIT, and the parent then looks at the exit code, at standard error and at the
 * files left behind.
 */
#include "base/Lifetime.h"
#include "base/DeviceGroup.h"
#include "base/Log.h"
#include "base/Settings.h"
#include "base/Threads.h"
#include "image/DebugImage.h"
#include "image/wt/WTDump.h"
#include "Quillmarch.h"
#include "support/DebugLog.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

namespace
{
class Lifetime : public testing::Test
{
  protected:
    void TearDown() override
    {
        // Tests may leave calls of InitializeLib open, so this goes on until the count is 0.
        while (nQMInitializeCount > 0)
            TerminateLib();
        SetQuillmarchINIPath(nullptr);
        // The cache has to go as well, or the next test would still see the settings of a folder
        // that no longer exists.
        ResetIniCache();
    }
    const DebugLog m_log{0}; // puts the debug settings back
};
} // namespace

TEST_F(Lifetime, CountsItsCalls)
{
    EXPECT_EQ(TerminateLib(), 0); // in the wrong order
    EXPECT_EQ(nQMInitializeCount, 0);
    // Starts as 1 to show that the call really writes its 0.
    std::uint32_t unResult = 1;
    InitializeLib("");
    InitializeLibEx2(nullptr, nullptr, 1, 2, &unResult);
    EXPECT_EQ(unResult, 0u);
    EXPECT_EQ(GetInitializeCount(), 2);
    TerminateLib();
    TerminateLib();
    // One call more than there were starts: the count stays at 0 and does not become negative.
    TerminateLib();
    EXPECT_EQ(nQMInitializeCount, 0);
}

TEST_F(Lifetime, SetDebugModeTakesAFolderOrAFileInIt)
{
    const std::string folder = m_log.Folder();
    const struct {
        std::string path, expected;
    } CASES[] = {
        {folder, folder + "/"},
        {folder + "/", folder + "/"},
        {folder + "/any.log", folder + "/"},
        {folder + "/v1.2/sub", folder + "/v1.2/sub/"}, // only the last component can be a file
        {folder + "\\any.log", folder + "\\"},
    };
    for (const auto &c : CASES) {
        SetDebugMode(0, c.path.c_str());
        EXPECT_EQ(DebugPath(), c.expected);
    }
    SetDebugMode(0, std::string(10000, 'x').c_str()); // refused, never cut into another folder
    // The refused path changes nothing, so this is still the folder from the last case of the
    // table.
    EXPECT_EQ(DebugPath(), folder + "\\");
}

TEST_F(Lifetime, RaisesLowDebugLevels)
{
    // Levels 1 and 2 become 3, and 5 also gets DEBUG_ANALYSIS. The bits above the level are kept:
    // in 0x80000011 only the last digit changes, from 1 to 3.
    constexpr struct {
        std::uint32_t unGiven, unLevel;
    } CASES[] = {{0, 0}, {1, 3}, {2, 3}, {3, 3}, {4, 4}, {5, 5 | DEBUG_ANALYSIS}, {0x80000011, 0x80000013}};
    for (const auto &c : CASES) {
        SetDebugMode(c.unGiven, m_log.Folder().c_str());
        EXPECT_EQ(DebugLevel, c.unLevel);
    }
}

TEST_F(Lifetime, TheSettingsFileWinsOverSetDebugMode)
{
    const TestFolder settings;
    SetQuillmarchINIPath(settings.Path().c_str());
    WriteFile(settings.File("Quillmarch.ini"),
              "[Quillmarch]\nDEBUGLEVEL=0x80000001\nDEBUGIMAGE=1\nDEBUGPATH=" + settings.Path() + "/logs\n");
    ResetIniCache();
    // Given before the start, level and folder both have to yield when InitializeLib reads the
    // file. The level 0x80000001 from there is raised to 0x80000003 as well.
    SetDebugMode(4, m_log.Folder().c_str());
    InitializeLib(nullptr);
    EXPECT_EQ(DebugLevel, 0x80000003 | DEBUG_IMAGES);
    EXPECT_EQ(DebugPath(), settings.Path() + "/logs/");
    EXPECT_NE(ReadFile(settings.File("logs/DebugLog.Log")).find("HasReadFromINI=1, nDebugLevel=0xC0000003"),
              std::string::npos);
}

TEST_F(Lifetime, KnowsItsDeviceGroupFromStartToEnd)
{
    const TestFolder settings;
    SetQuillmarchINIPath(settings.Path().c_str());
    WriteFile(settings.File("Quillmarch.ini"), "[Quillmarch]\nDeviceGroupFlag=1\n");
    ResetIniCache();
    InitializeLib(nullptr);
    EXPECT_TRUE(DeviceGroupFlag);
    TerminateLib();
    // The file still says 1, so the flag is reset by TerminateLib itself.
    EXPECT_FALSE(DeviceGroupFlag);
}

TEST_F(Lifetime, LeavesNoThreadAndNoVariableBehind)
{
    namespace fs = std::filesystem;
    // On Linux this folder has one entry for each thread of the process.
    const auto threads = [] { return std::distance(fs::directory_iterator("/proc/self/task"), {}); };
    InitializeLib(nullptr);
    SetTeamSize(4);
    ForRows(100, [](int) {});
    // A team of four is the calling thread and three more, so three must be gone after the end.
    const auto nWithTeam = threads();
    TerminateLib();
    // Waits at most 100 times 10 ms, about a second, before the count is judged.
    for (int i = 0; i < 100 && threads() > nWithTeam - 3; ++i) // the list lags behind
        usleep(10000);
    EXPECT_LE(threads(), nWithTeam - 3);
    EXPECT_EQ(std::getenv("OMP_STACKSIZE"), nullptr);
}

TEST_F(Lifetime, LogsIntoAPrivateFolderWhereThereIsNoDriveC)
{
    const std::string folder = m_log.Folder() + "/quillmarch-" + std::to_string(geteuid());
    // The child opens the log again after each change to its folder. Further rights to read are
    // harmless, but a folder that others can write to must not be used again. The pattern demands
    // that nothing is printed on the way.
    EXPECT_EXIT(
        {
            setenv("TMPDIR", m_log.Folder().c_str(), 1);
            SetDebugMode(3, "C:\\temp");
            std::filesystem::permissions(folder, std::filesystem::perms(0755)); // to show somebody the log
            SetDebugMode(3, nullptr);
            std::filesystem::permissions(folder, std::filesystem::perms(0777)); // anybody could plant a link there
            SetDebugMode(3, nullptr);
            SetDebugMode(0, nullptr);
            std::filesystem::remove_all(folder); // as systems do with old files
            SetDebugMode(3, nullptr);
            _exit(0);
        },
        testing::ExitedWithCode(0), "^$");
    // One entry is the folder under its usual name, made anew after its removal, and one more
    // remains from the steps before.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(m_log.Folder()), {}), 2);
    EXPECT_EQ(std::filesystem::status(folder).permissions(), std::filesystem::perms::owner_all);
    EXPECT_NE(ReadFile(folder + "/DebugLog.Log").find("Quillmarch version"), std::string::npos);
}

TEST_F(Lifetime, WritesNothingWhereNoPrivateFolderCanBeMade)
{
    // The child works in an empty folder, so a dump that fell back to a bare file name would be
    // found there. The pattern is anchored at both ends: three calls have reason to complain, but
    // the message may come only once.
    EXPECT_EXIT(
        {
            std::filesystem::current_path(m_log.Folder());
            setenv("TMPDIR", "/proc/no/such/folder", 1);
            SetDebugMode(DEBUG_IMAGES | 3, "C:\\temp");
            const std::uint8_t abyPixels[400] = {};
            SaveDebugImage(0, PackedView(abyPixels, 20, 20), {300, 300}, "page.tif");
            WTDumpImage(PackedView(abyPixels, 20, 20), 300, WT_NAMEONLY, 0, "map.tif");
            _exit(0);
        },
        testing::ExitedWithCode(0),
        "^Quillmarch: nothing is logged, since no private folder can be made in /proc/no/such/folder/\n$");
    EXPECT_TRUE(std::filesystem::is_empty(m_log.Folder()));
}

TEST_F(Lifetime, SaysSoWhenTheLogIsAPipeAndGoesOn)
{
    ASSERT_EQ(mkfifo((m_log.Folder() + "/DebugLog.Log").c_str(), 0600), 0);
    EXPECT_EXIT(
        {
            alarm(10);
            _exit(SetDebugMode(3, m_log.Folder().c_str()));
        },
        testing::ExitedWithCode(0), "^Quillmarch: the debug log [^\n]* cannot be written.\n$");
}

TEST_F(Lifetime, OutlivesALimitOnTheSizeOfFiles)
{
    const auto logBeyondLimit = [&] {
        const rlimit limit = {100, 100};
        // Writing beyond this limit raises a signal that ends a process by default, so exit code 0
        // shows that the library survives it. The limit is set in the child because an ordinary
        // process cannot raise its hard limit again.
        setrlimit(RLIMIT_FSIZE, &limit);
        SetDebugMode(DEBUG_IMAGES | 3, m_log.Folder().c_str());
        const std::uint8_t abyPixels[400] = {};
        SaveDebugImage(0, PackedView(abyPixels, 20, 20), {300, 300}, "page.tif");
        SaveDebugData(0, abyPixels, sizeof abyPixels, "page.bin");
        _exit(0);
    };
    EXPECT_EXIT(logBeyondLimit(), testing::ExitedWithCode(0), "");
    EXPECT_EQ(m_log.Text().size(), 100u);
}

TEST_F(Lifetime, IdentifiesAScannerModel)
{
    const TestFolder folder;
    std::string data = "Odvp" + std::string{1, 0, 0, 0} + "0638abcd" + std::string(229, '\1');
    WriteFile(folder.File("models.dat"), data);
    // Differs only in the fourth letter of the file's beginning, which is enough to have the whole
    // file refused.
    WriteFile(folder.File("other.dat"), "Odvq" + data.substr(4));
    // The file holds the two halves the other way round and in small letters: ABCD0638 finds
    // 0638abcd, while the same order as in the file finds nothing.
    const struct {
        const char *szID;
        std::string file;
        std::int32_t lStatus;
    } CASES[] = {{"ABCD0638", "models.dat", 0},
                 {"0638ABCD", "models.dat", SS_NOTFOUND},
                 {"ABCD", "models.dat", SS_NOTFOUND},
                 {"ABCD0638", "other.dat", SS_MODULEFAILED},
                 {"ABCD0638", "missing.dat", SS_MODULEFAILED}};
    for (const auto &c : CASES) {
        std::int32_t lStatus = 1;
        // The return value is 0 even when nothing is found; the answer stands in lStatus alone.
        EXPECT_EQ(IdentifyProductSetting(c.szID, folder.File(c.file).c_str(), &lStatus), 0);
        EXPECT_EQ(lStatus, c.lStatus) << c.szID << " " << c.file;
    }
    EXPECT_EQ(IdentifyProductSetting(nullptr, nullptr, nullptr), 0);
}

TEST_F(Lifetime, GivesItsVersion)
{
    char szVersion[sizeof QM_VERSION] = "";
    // The buffer has exactly the room for text and terminating zero, and the result counts the
    // text without the zero.
    EXPECT_EQ(GetQuillmarchVersion(sizeof szVersion, szVersion), int(sizeof QM_VERSION) - 1);
    EXPECT_STREQ(szVersion, QM_VERSION);
    EXPECT_EQ(GetQuillmarchVersion(0, szVersion), ERR_BADVALUE);
    EXPECT_EQ(GetQuillmarchVersion(8, nullptr), ERR_BADVALUE);
}
