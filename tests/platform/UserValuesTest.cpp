/*
 * Reads entries back from one small file of values, by subkey and name regardless of case, and
 * expects nullopt for each miss and for a missing file.
 */
#include "platform/UserValues.h"

#include "support/Files.h"

#include <gtest/gtest.h>

TEST(UserValues, BelongToTheirSubkeyOrToNone)
{
    const TestFolder folder;
    const std::string file = folder.File("values");
    // The carriage return goes but the trailing blank stays, and entries under [] do not belong to
    // the empty subkey.
    WriteFile(file, "Level=1\r\nwords mean nothing\nPath=/a=b \n[0abc]\nlevel=2\nOther=3\n[]\nHidden=4\n");
    const struct {
        const char *szSubkey, *szName;
        std::optional<std::string> value;
    } CASES[] = {
        {"", "LEVEL", "1"},           {"", "path", "/a=b "},          {"0ABC", "Level", "2"},
        {"", "Other", std::nullopt},  {"0ABC", "Path", std::nullopt}, {"", "Hidden", std::nullopt},
        {"x", "Level", std::nullopt},
    };
    for (const auto &c : CASES)
        EXPECT_EQ(platform::ReadValue(file, c.szSubkey, c.szName), c.value) << c.szSubkey << " " << c.szName;
    EXPECT_EQ(platform::ReadValue(folder.File("missing"), "", "Level"), std::nullopt);
}
