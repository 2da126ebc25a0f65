/*
 * Checks that the version and system texts respect the caller's buffer, including its size and a
 * null pointer.
 */
#include "base/Version.h"

#include <cstring>
#include <gtest/gtest.h>

TEST(Version, FillsTheCallersBuffer)
{
    char szVersion[64];
    std::memset(szVersion, 'x', sizeof szVersion);
    // A buffer of 4 is filled without a closing zero, while a larger one is closed with zeros up
    // to its last byte.
    EXPECT_EQ(GetVersionString(4, szVersion), 4);
    EXPECT_EQ(std::memcmp(szVersion, QM_VERSION, 4), 0);
    EXPECT_EQ(szVersion[4], 'x');
    EXPECT_EQ(GetVersionString(64, szVersion), int(sizeof QM_VERSION) - 1);
    EXPECT_STREQ(szVersion, QM_VERSION);
    EXPECT_EQ(szVersion[63], '\0');
    EXPECT_EQ(GetVersionString(0, szVersion), 0);
    EXPECT_EQ(GetVersionString(10, nullptr), 0);
    EXPECT_EQ(IsVersionAtLeast(), 1);
}

TEST(Version, NamesTheSystem)
{
    char szSystem[OS_TEXT_SIZE];
    ASSERT_EQ(GetOSVersionText(szSystem), szSystem);
    EXPECT_NE(std::strstr(szSystem, " (build "), nullptr);
    EXPECT_EQ(GetOSVersionText(nullptr), nullptr);
}
