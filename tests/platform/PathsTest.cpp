/*
 * Checks how paths are joined, how much of a file is read and how folders are listed, using real
 * files in a TestFolder.
 */
#include "platform/Paths.h"

#include "support/Files.h"

#include <gtest/gtest.h>

TEST(Paths, FromOtherSystemsNameFilesHere)
{
    // The drive letter goes and backslashes become slashes. One separator joins the parts, but an
    // empty folder gets none, so the name stays relative.
    constexpr struct {
        const char *szFolder, *szName, *szPath;
    } CASES[] = {
        {"C:\\temp", "log.txt", "/temp/log.txt"},
        {"C:\\temp\\", "log.txt", "/temp/log.txt"},
        {"/tmp/", "a\\b.txt", "/tmp/a/b.txt"},
        {"", "log.txt", "log.txt"},
        {"scans", "", "scans/"},
    };
    for (const auto &c : CASES)
        EXPECT_EQ(platform::JoinPath(c.szFolder, c.szName), c.szPath);
}

TEST(Paths, ReadNoMoreOfAFileThanAsked)
{
    const TestFolder folder;
    const std::string path = folder.File("text");
    EXPECT_EQ(platform::ReadFile(path, 10), std::nullopt);
    WriteFile(path, "0123456789");
    EXPECT_EQ(platform::ReadFile(path, 20), "0123456789");
    EXPECT_EQ(platform::ReadFile(path, 3), "012");
    EXPECT_EQ(platform::ReadFile(folder.Path(), 3), std::nullopt);
    // A device that never ends is refused even for 3 bytes, as are folders and missing files.
    EXPECT_EQ(platform::ReadFile("/dev/zero", 3), std::nullopt);
}

TEST(Paths, ListAFolderInTheOrderOfItsNames)
{
    const TestFolder folder;
    for (const char *szName : {"b", "c", "B", "a"})
        WriteFile(folder.File(szName), "");
    // Names are ordered by byte value, so the capital comes first.
    EXPECT_EQ(platform::ListFolder(folder.Path()), (std::vector<std::string>{"B", "a", "b", "c"}));
    EXPECT_TRUE(platform::ListFolder(folder.File("a")).empty());
    EXPECT_TRUE(platform::IsFolder(folder.Path()));
    EXPECT_FALSE(platform::IsFolder(folder.File("a")));
    EXPECT_FALSE(platform::IsFolder(folder.File("none")));
}
