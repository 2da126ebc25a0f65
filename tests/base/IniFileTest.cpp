/*
 * Checks how INI text is searched and how its values are read. A lookup on IniFile takes a
 * section, a key and a reader such as IniNumber or IniText; the reader turns the found text into a
 * value or gives nullopt. The readers are tried alone first, then through lookups in one prepared
 * text, and last behind random bytes.
 */
#include "base/IniFile.h"

#include <gtest/gtest.h>
#include <random>

TEST(IniFile, ReadsNumbersOutOfText)
{
    // The two readers differ on signs, hex and overflow. For 99999999999 the signed one stops at
    // INT32_MAX, while the unsigned one wraps: 99999999999 - 23 * 2^32 = 1215752191.
    constexpr struct {
        const char *szValue;
        std::optional<std::int32_t> number;
        std::optional<std::uint32_t> unsignedNumber;
    } CASES[] = {
        {"31", 31, 31},
        {" -12abc", -12, 12},
        {"+-5", -5, 5},
        {"-+5", 5, 5},
        {"about 7-8", 7, 7},
        {"0x1F", 0, 0x1F},
        {"0Xc0000003", 0, 0xC0000003},
        {"0x", 0, 0},
        {"0xG", 0, std::nullopt},
        {"99999999999", INT32_MAX, 1215752191},
        {"on", std::nullopt, std::nullopt},
        {"", std::nullopt, std::nullopt},
    };
    for (const auto &c : CASES) {
        EXPECT_EQ(IniNumber(c.szValue), c.number) << c.szValue;
        EXPECT_EQ(IniUnsigned(c.szValue), c.unsignedNumber) << c.szValue;
    }
}

TEST(IniFile, FindsKeysInTheirSection)
{
    const std::string longLine(1000, 'x');
    // "Twice=no" has no number, so the search goes on to 22 and stops before 23. A blank before
    // the equals sign or inside the brackets belongs to the name.
    const IniFile ini("Above=1\n"
                      "; [First]\n"
                      "  [First]  \r\n"
                      "  Width=10\r\n"
                      "Spaced =11\n"
                      "Text= two words \t\r\n"
                      "Twice=no\nTwice=22\nTwice=23\n"
                      "Empty=\n"
                      ";Width=12\n"
                      "[ Blanks ]\nWidth=13\n"
                      "[SECOND]\nHeight=20\nLong=" +
                      longLine + "\n[first]\nHeight=30\n[last]\nEnd=99");
    constexpr struct {
        const char *szSection, *szKey;
        std::optional<std::int32_t> number;
    } CASES[] = {
        {"FIRST", "width", 10},      {"First", "Spaced", std::nullopt},
        {"First", "Twice", 22},      {"First", "Height", std::nullopt}, // the second of a name does not count
        {"second", "HEIGHT", 20},    {"Blanks", "Width", std::nullopt},
        {" Blanks ", "Width", 13},   {"Missing", "Width", std::nullopt},
        {"last", "End", 99},         {"First", "Above", std::nullopt},
        {"", "Above", std::nullopt},
    };
    for (const auto &c : CASES)
        EXPECT_EQ(ini.Find(c.szSection, c.szKey, IniNumber), c.number) << c.szSection << " " << c.szKey;
    EXPECT_EQ(ini.Find(std::nullopt, "Height", IniNumber), 20); // the first in the whole file
    EXPECT_EQ(ini.Find(std::nullopt, "Above", IniNumber), 1);
    // Trailing blanks, tab and carriage return are cut off, the leading blank stays.
    EXPECT_EQ(ini.Find("First", "Text", IniText), " two words");
    // An empty value counts as absent for Find, though HasKey still sees the key.
    EXPECT_EQ(ini.Find("First", "Empty", IniText), std::nullopt);
    EXPECT_EQ(ini.Find("Second", "Long", IniText), longLine);
    EXPECT_TRUE(ini.HasKey("First", "Empty"));
    EXPECT_TRUE(ini.HasSection("second"));
    EXPECT_FALSE(ini.HasSection("sec"));
}

TEST(IniFile, LivesWithRubbish)
{
    // The fixed seed makes a failure repeatable.
    std::mt19937 random(1);
    for (int nBytes : {0, 1, 100, 100000}) {
        std::string rubbish(std::size_t(nBytes), '\0');
        for (char &c : rubbish)
            c = "\0\n\r=[];x\xff"[random() % 9];
        const IniFile ini(rubbish + "\n[sound]\nkey=5\0garbage\n");
        EXPECT_EQ(ini.Find("sound", "key", IniNumber), 5);
        ini.HasKey("x", "x");
    }
}
