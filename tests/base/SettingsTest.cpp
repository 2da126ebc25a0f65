/*
 * Checks how settings are found in an ini file, how they are cached, and how the per-user and
 * machine-wide files are read. The fixture gives each test a folder of its own and points the
 * library at it; Write replaces the file and drops the cache, and Get asks for a number by model
 * and key. Tests that need the cache to be stale write the file directly and call ResetIniCache
 * themselves. The last test covers GetCurrentPath and needs no fixture.
 */
#include "base/Settings.h"

#include "platform/Paths.h"
#include "Quillmarch.h"
#include "support/DebugLog.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <thread>
#include <vector>

namespace
{
// A Quillmarch.ini of the test's own.
class Settings : public testing::Test
{
  protected:
    Settings()
    {
        ReadIniFile("", nullptr, nullptr, nullptr, nullptr, 0); // forgets the folder of an earlier test, now gone
        SetQuillmarchINIPath(m_folder.Path().c_str());
    }
    // This body runs before m_folder is destroyed, so the library lets go of the path and the
    // cached text while the folder still exists.
    ~Settings() override
    {
        SetQuillmarchINIPath(nullptr);
        ResetIniCache();
    }
    void Write(const std::string &text)
    {
        WriteFile(m_folder.File("Quillmarch.ini"), text);
        ResetIniCache();
    }
    // A missing key and a value that is no number both come back as -1, so the tests use no
    // setting of that value.
    static std::int32_t Get(const char *szModel, const char *szKey)
    {
        return ReadScannerSettings(szModel, szKey).value_or(-1);
    }

    const TestFolder m_folder;
};

// ModelSeries links a model to a second section. For 12345678, A is found in its own section as 2,
// B in [Tall] as 3, and C only in [Quillmarch] as 1.
const char SCANNERS[] = "[Quillmarch]\nA=1\nB=1\nC=1\nD=word\n"
                        "[12345678]\nModelSeries=Tall\nA=2\n"
                        "[Tall]\nA=3\nB=3\nE=3\n"
                        "[ABCDEFGHIJKLMNOPQRSTUVWX]\nA=4\n";
} // namespace

TEST_F(Settings, ComeFromTheModelThenItsSeriesThenTheLibrary)
{
    Write(SCANNERS);
    constexpr struct {
        const char *szModel, *szKey;
        std::int32_t nValue;
    } CASES[] = {
        {"12345678", "A", 2}, {"12345678", "B", 3},  {"12345678", "C", 1}, {"12345678", "D", -1}, {"12345678", "e", 3},
        {"87654321", "A", 1}, {"87654321", "E", -1}, {"", "B", 1},         {nullptr, "B", 1},
    };
    for (const auto &c : CASES)
        EXPECT_EQ(Get(c.szModel, c.szKey), c.nValue) << (c.szModel ? c.szModel : "null") << " " << c.szKey;
}

// The copy is as long as the field and leaves no room for a closing zero, so the lookup has to
// stop at the length of the field. Any letter taken from behind it would make a name that has no
// section, and the answer would be 1 from [Quillmarch].
TEST_F(Settings, EndTheModelTextWithItsField)
{
    Write(SCANNERS);
    NIDATA ni = {};
    std::memcpy(ni.Model, "ABCDEFGHIJKLMNOPQRSTUVWX", sizeof ni.Model);
    ni.InImage.ScanType = 'Y';
    EXPECT_EQ(Get(ni.Model, "A"), 4);
}

TEST_F(Settings, AnswerEachTypeOfQuestion)
{
    Write("[S]\nnumber=-12\nhex=0x1f\ntext=abcdef\n");
    std::int32_t nNumber = 0, nSize = 0;
    // The name matches in any case, and an empty name stands for the same file. The size goes in
    // as 0 and comes back as the 4 bytes of the number.
    EXPECT_EQ(ReadIniFile("quillmarch.INI", "S", "number", &nNumber, &nSize, 'i'), 0);
    EXPECT_EQ(nNumber, -12);
    EXPECT_EQ(nSize, 4);
    EXPECT_EQ(ReadIniFile("", "S", "hex", &nNumber, &nSize, 'x'), 0);
    EXPECT_EQ(nNumber, 31);

    char szText[] = "12345678";
    // Going in, the size is the room in the buffer; coming out, it is the length without the zero.
    // Room for 4 gives "abc" and 3, and the fifth character stays untouched. No section is named,
    // yet the key under [S] is found.
    nSize = 4; // with the final zero
    EXPECT_EQ(ReadIniFile("", nullptr, "text", szText, &nSize, 's'), 0);
    EXPECT_STREQ(szText, "abc");
    EXPECT_EQ(szText[4], '5');
    EXPECT_EQ(nSize, 3);
    EXPECT_EQ(ReadIniText("Quillmarch.ini", "S", "text"), "abcdef");
    EXPECT_EQ(ReadIniText("Quillmarch.ini", "T", "text"), std::nullopt);
}

TEST_F(Settings, SayWhatIsWrongWithAQuestion)
{
    Write("[S]\nnumber=5\n");
    const std::string tooLong(260, 'x');
    // The order of the checks shows in the two questions of type '?': a missing key is reported as
    // not found before the type is looked at, while a key that exists gives a bad value. An nSize
    // of 0 passes a null pointer for the size.
    const struct {
        const char *szFile, *szSection, *szKey;
        bool bHasValue;
        std::int32_t nSize;
        char cType;
        std::int32_t lResult;
    } CASES[] = {
        {"", nullptr, nullptr, false, 0, 0, 0}, // whether the file is there
        {"missing.ini", nullptr, nullptr, false, 0, 0, ERR_ENGINE},
        {"", "S", nullptr, false, 0, 0, 0}, // whether the section is there
        {"", "T", nullptr, false, 0, 0, SS_NOTFOUND},
        {"", "S", "other", true, 4, 'i', SS_NOTFOUND},
        {"", "S", "other", true, 4, '?', SS_NOTFOUND},
        {"", "S", "number", true, 4, '?', ERR_BADVALUE},
        {"", "S", "number", true, 8, 'x', ERR_BADVALUE},
        {"", "S", "number", true, 1, 's', SS_NOTFOUND}, // no room for a character
        {"", "S", "number", false, 4, 'i', ERR_BADVALUE},
        {"", nullptr, "number", true, 4, 0, ERR_BADVALUE},
        {"", nullptr, nullptr, true, 4, 'i', ERR_BADVALUE},
        {nullptr, "S", "number", true, 4, 'i', ERR_BADVALUE},
        {tooLong.c_str(), "S", "number", true, 4, 'i', ERR_BADVALUE},
    };
    for (const auto &c : CASES) {
        std::int32_t nValue = 0, nSize = c.nSize;
        EXPECT_EQ(ReadIniFile(c.szFile, c.szSection, c.szKey, c.bHasValue ? &nValue : nullptr, nSize ? &nSize : nullptr,
                              c.cType),
                  c.lResult)
            << "case " << &c - CASES;
        // Neither a refusal nor a mere question about existence may write to the value.
        EXPECT_EQ(nValue, 0);
    }
}

TEST_F(Settings, AreReadOnceUntilTheyAreReset)
{
    Write("[Quillmarch]\nA=1\n");
    EXPECT_EQ(Get("", "A"), 1);
    // Written past the fixture's Write, which would drop the cache and hide what is tested.
    WriteFile(m_folder.File("Quillmarch.ini"), "[Quillmarch]\nA=2\n");
    EXPECT_EQ(Get("", "A"), 1);
    ResetIniCache();
    EXPECT_EQ(Get("", "A"), 2);

    SetQuillmarchINIPath(nullptr); // it is still where it was found before
    ResetIniCache();
    EXPECT_EQ(Get("", "A"), 2);
}

TEST_F(Settings, AcceptTheirFolderInEveryForm)
{
    Write("[Quillmarch]\nA=1\n");
    const std::string folder = m_folder.Path();
    std::string backslashes = folder;
    std::replace(backslashes.begin(), backslashes.end(), '/', '\\');
    const TestFolder elsewhere;
    // A trailing slash, the file name in another case, and a drive letter with backslashes all
    // have to lead to the same folder. Each round first switches to the other folder and reads 2
    // there, so the 1 that follows cannot be left over from the round before.
    for (const std::string &form : {folder + "/", folder + "/quillmarch.INI", "C:" + backslashes + "\\"}) {
        SetQuillmarchINIPath(elsewhere.Path().c_str());
        WriteFile(elsewhere.File("Quillmarch.ini"), "[Quillmarch]\nA=2\n");
        ResetIniCache();
        EXPECT_EQ(Get("", "A"), 2);
        SetQuillmarchINIPath(form.c_str());
        ResetIniCache();
        EXPECT_EQ(Get("", "A"), 1) << form;
    }
    // There is no result to check; the call just has to survive a path of this length.
    SetQuillmarchINIPath(std::string(100000, 'x').c_str());
}

TEST_F(Settings, AreMissingWhenTheFileIsNoSettingsFile)
{
    const std::string path = m_folder.File("strange.ini");
    // With nothing but a file name the call only tells whether the file can be used. The cache is
    // not reset between the steps, so each answer has to follow the file as it stands at that
    // moment.
    const auto state = [&] { return ReadIniFile(path.c_str(), nullptr, nullptr, nullptr, nullptr, 0); };
    WriteFile(path, "");
    EXPECT_EQ(state(), 0);
    // 5 GiB do not fit in 32 bits, where the length would look like 1 GiB.
    std::filesystem::resize_file(path, 5ull << 30);
    EXPECT_EQ(state(), ERR_ENGINE);
    std::filesystem::remove(path);
    std::filesystem::create_directory(path);
    EXPECT_EQ(state(), ERR_ENGINE);
    std::filesystem::remove(path);
    ASSERT_EQ(mkfifo(path.c_str(), 0600), 0); // opened like a file, it would wait for a writer
    EXPECT_EQ(state(), ERR_ENGINE);
}

// One thread drops the cache again and again while all eight read. B is found only by way of
// ModelSeries, so a reset between the two lookups must not lose the series and fall back to 1.
TEST_F(Settings, CanBeReadAndResetByManyThreads)
{
    Write(SCANNERS);
    std::atomic<int> nWrong{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&, i] {
            for (int n = 0; n < 200; ++n) {
                if (i == 0)
                    ResetIniCache();
                nWrong += Get("12345678", "B") != 3;
            }
        });
    for (std::thread &thread : threads)
        thread.join();
    EXPECT_EQ(nWrong, 0);
}

TEST_F(Settings, OfTheUserStandInAFileOfTheirOwn)
{
    const char *szBefore = std::getenv("XDG_CONFIG_HOME");
    // The text is copied because setenv may invalidate the pointer that getenv returned.
    const std::string before = szBefore ? szBefore : "";
    setenv("XDG_CONFIG_HOME", m_folder.Path().c_str(), 1);
    std::uint32_t unValue = 9;
    // A value that is not found is set to 0, not left at 9, and asking must not create the file.
    // The file written next is seen without a reset.
    EXPECT_NE(ReadRegistryValue(nullptr, "DEBUGLEVEL", &unValue), 0);
    EXPECT_EQ(unValue, 0u);
    EXPECT_TRUE(std::filesystem::is_empty(m_folder.Path()));
    // Lines before the first section answer for a null name, and section names match in any case.
    WriteFile(m_folder.File("quillmarch.conf"), "DEBUGLEVEL=0x40000003\n[1234ABCD]\nM2SSHEETTYPE=2\n");
    EXPECT_EQ(ReadRegistryValue(nullptr, "DEBUGLEVEL", &unValue), 0);
    EXPECT_EQ(unValue, 0x40000003u);
    EXPECT_EQ(ReadRegistryValue("1234abcd", "M2SSHEETTYPE", &unValue), 0);
    EXPECT_EQ(unValue, 2u);
    szBefore ? setenv("XDG_CONFIG_HOME", before.c_str(), 1) : unsetenv("XDG_CONFIG_HOME");
}

TEST_F(Settings, OfTheMachineSwitchTheDebugLogOn)
{
    const std::string file = m_folder.File("machine.conf");
    const std::string longFolder = "/" + std::string(10000, 'x');
    // Each case starts at level 4 with the folder /before. A level of 3 joins the 4 to make 7. A
    // folder gets a closing slash unless it ends in a separator, and one that is too long is
    // dropped while the level still counts.
    const struct {
        std::string values;
        std::uint32_t unLevel;
        std::string folder;
    } CASES[] = {
        {"", 4, "/before"},
        {"SAVEPATH=/logs\n", 4, "/before"}, // means nothing without a level
        {"DEBUGLEVEL=3\n", 7, "/before"},
        {"DEBUGLEVEL=3\nSAVEPATH=/logs\n", 7, "/logs/"},
        {"DEBUGLEVEL=3\nSAVEPATH=C:\\logs\\\n", 7, "C:\\logs\\"},
        {"DEBUGLEVEL=3\nSAVEPATH=" + longFolder, 7, "/before"},
    };
    for (const auto &c : CASES) {
        const DebugLog log(0);
        StoreDebugPath("/before");
        DebugLevel = 4;
        WriteFile(file, c.values);
        EXPECT_EQ(ReadRegistryDebugSettings(file), 0);
        EXPECT_EQ(DebugLevel, c.unLevel) << c.values;
        EXPECT_EQ(DebugPath(), c.folder);
    }
}

TEST(CurrentPath, IsWholeOrEmpty)
{
    const std::string folder = platform::LibraryFolder();
    const std::int32_t nLength = std::int32_t(folder.size());
    std::string buffer(folder.size() + 1, 'x');
    // The size includes the closing zero: a folder of 8 characters needs 9. With one less the call
    // returns 0 and an empty text, not a shortened path.
    EXPECT_EQ(GetCurrentPath(nLength + 1, buffer.data()), nLength);
    EXPECT_EQ(buffer.c_str(), folder);
    EXPECT_EQ(GetCurrentPath(nLength, buffer.data()), 0);
    EXPECT_STREQ(buffer.c_str(), "");
    EXPECT_EQ(GetCurrentPath(0, buffer.data()), 0);
    EXPECT_EQ(GetCurrentPath(260, nullptr), 0);
}
