#include "base/Lifetime.h"
#include "base/Log.h"
#include "base/Settings.h"
#include "Quillmarch.h"
#include "support/DebugLog.h"

#include <gtest/gtest.h>

namespace
{
class Lifetime : public testing::Test
{
  protected:
    void TearDown() override
    {
        while (nQMInitializeCount > 0)
            TerminateLib();
        SetQuillmarchINIPath(nullptr);
        ResetIniCache();
    }
    const DebugLog m_log{0}; // puts the debug settings back
};
} // namespace

TEST_F(Lifetime, CountsItsCalls)
{
    EXPECT_EQ(TerminateLib(), 0); // in the wrong order
    EXPECT_EQ(nQMInitializeCount, 0);
    std::uint32_t unResult = 1;
    InitializeLib("");
    InitializeLibEx2(nullptr, nullptr, 1, 2, &unResult);
    EXPECT_EQ(unResult, 0u);
    EXPECT_EQ(nQMInitializeCount, 2);
    TerminateLib();
    TerminateLib();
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
    EXPECT_EQ(DebugPath(), folder + "\\");
}

TEST_F(Lifetime, RaisesLowDebugLevels)
{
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
    SetDebugMode(4, m_log.Folder().c_str());
    InitializeLib(nullptr);
    EXPECT_EQ(DebugLevel, 0x80000003 | DEBUG_IMAGES);
    EXPECT_EQ(DebugPath(), settings.Path() + "/logs/");
    EXPECT_NE(ReadFile(settings.File("logs/DebugLog.Log")).find("HasReadFromINI=1, nDebugLevel=0xC0000003"),
              std::string::npos);
}

TEST_F(Lifetime, IdentifiesAScannerModel)
{
    const TestFolder folder;
    std::string data = "Odvp" + std::string{1, 0, 0, 0} + "0638abcd" + std::string(229, '\1');
    WriteFile(folder.File("models.dat"), data);
    WriteFile(folder.File("other.dat"), "Odvq" + data.substr(4));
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
        EXPECT_EQ(IdentifyProductSetting(c.szID, folder.File(c.file).c_str(), &lStatus), 0);
        EXPECT_EQ(lStatus, c.lStatus) << c.szID << " " << c.file;
    }
    EXPECT_EQ(IdentifyProductSetting(nullptr, nullptr, nullptr), 0);
}

TEST_F(Lifetime, GivesItsVersion)
{
    char szVersion[8] = "";
    EXPECT_EQ(GetQuillmarchVersion(sizeof szVersion, szVersion), 7);
    EXPECT_STREQ(szVersion, "1.4.4.0");
    EXPECT_EQ(GetQuillmarchVersion(0, szVersion), ERR_BADVALUE);
    EXPECT_EQ(GetQuillmarchVersion(8, nullptr), ERR_BADVALUE);
}
