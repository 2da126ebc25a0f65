/*
 * Checks the debug output: texts with doubled percent signs, file names, and images, maps and
 * profile charts written as TIFF files. Most tests make a DebugLog, let a dump function write into
 * its folder, and read the file back through Pixels, which cuts off the header and leaves the bare
 * pixel bytes to compare. The cases that must write nothing are checked by return code or by
 * counting files.
 */
#include "image/wt/WTDump.h"

#include "image/wt/WTCodes.h"
#include "image/wt/WTFormat.h"
#include "image/wt/WTPool.h"
#include "support/DebugLog.h"
#include "support/ScarceMemory.h"

#include <cstring>
#include <filesystem>
#include <gtest/gtest.h>
#include <string>

namespace
{
// What stands behind the header of a TIFF file in the debug folder.
std::string Pixels(const DebugLog &log, const std::string &name)
{
    const std::string file = log.Text(name);
    // The header takes 168 bytes. A shorter text has no pixels, and substr would throw on it.
    return file.size() < 168 ? "" : file.substr(168);
}

std::size_t CountFiles(const DebugLog &log)
{
    // The empty braces make the end iterator. Folders within the folder count as one entry each.
    return std::size_t(std::distance(std::filesystem::directory_iterator(log.Folder()), {}));
}
} // namespace

// A doubled sign is written whole or not at all. "50%" needs five bytes with its final zero, so a
// size of four gives "50" and not "50%".
TEST(FormatEscapePercent, DoublesThePercentSignsThatFit)
{
    constexpr struct {
        int nSize;
        const char *szText, *szResult;
    } TEXTS[] = {
        {1, "50%", ""},   {4, "50%", "50"}, {5, "50%", "50%%"},  {256, "_Result.tif", "_Result.tif"},
        {3, "abc", "ab"}, {4, "%%", "%%"},  {6, "%a%", "%%a%%"},
    };
    for (const auto &c : TEXTS) {
        char szBuffer[256];
        std::memset(szBuffer, '#', sizeof szBuffer);
        EXPECT_EQ(FormatEscapePercent(szBuffer, c.nSize, "%s", c.szText), szBuffer);
        EXPECT_STREQ(szBuffer, c.szResult);
        // The byte behind the final zero must still hold the filling, so the function may not
        // clear or use the rest of the buffer.
        EXPECT_EQ(szBuffer[std::min<std::size_t>(255, std::strlen(c.szResult) + 1)], '#');
    }
    char cUntouched = '#', szLong[600];
    // With a size of zero there is no room even for the final zero, so the result is null and the
    // byte stays.
    EXPECT_EQ(FormatEscapePercent(&cUntouched, 0, "text"), nullptr);
    EXPECT_EQ(cUntouched, '#');
    FormatEscapePercent(szLong, sizeof szLong, "%s", std::string(500, '%').c_str());
    // 510 signs are 255 doubled ones. The text is cut at 255 characters before the doubling,
    // although the buffer would have room for more.
    EXPECT_EQ(std::string(szLong), std::string(510, '%'));
}

TEST(WTDump, NamesFilesInTheDebugFolder)
{
    const DebugLog log(0);
    const std::string folder = log.Folder() + "/";
    // Modes 4 and 8 put the number in front, filled up to four digits; mode 2 puts just the
    // underscore there.
    constexpr struct {
        std::uint32_t unMode;
        const char *szFront;
    } MODES[] = {{1, ""}, {2, "_"}, {4, "0007_"}, {8, "0007_"}};
    // The folder may be stored with or without its final slash; the names must come out the same.
    for (const char *szEnd : {"", "/"}) {
        StoreDebugPath(log.Folder() + szEnd);
        for (const auto &c : MODES) {
            char szName[WT_NAMESIZE] = "";
            wchar_t szWide[WT_NAMESIZE] = L"";
            EXPECT_EQ(WTDebugFileName(szName, c.unMode, 7, "page.tif"), szName);
            EXPECT_EQ(szName, folder + c.szFront + "page.tif");
            WTDebugFileNameW(szWide, c.unMode, 7, L"page.tif");
            // Narrows character by character, which is enough because these names are plain ASCII.
            EXPECT_EQ(std::string(szWide, szWide + std::wcslen(szWide)), szName);
        }
    }
    char szName[WT_NAMESIZE] = "before";
    // Mode 3 joins two flags and isn't a mode of its own, so the name keeps what it held before.
    EXPECT_STREQ(WTDebugFileName(szName, 3, 7, "page.tif"), "before");
    // The 255 characters include the folder, so a long name loses its end.
    EXPECT_EQ(std::strlen(WTDebugFileName(szName, 1, 7, std::string(300, 'x').c_str())), 255u);
}

TEST(WTDump, WritesTheDepthsThatTiffFilesHave)
{
    const DebugLog log(0);
    const std::uint8_t abyPixels[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
    // Two by two pixels: in black and white each row of two bits still takes a whole byte, which
    // makes 2 bytes, against 4 in gray and 12 in color.
    constexpr struct {
        std::uint32_t unBits;
        std::size_t nBytes;
    } DEPTHS[] = {{1, 2}, {8, 4}, {24, 12}};
    for (const auto &c : DEPTHS) {
        SCOPED_TRACE(c.unBits);
        const std::string expected(abyPixels, abyPixels + c.nBytes);
        WTDumpImage(PackedView(abyPixels, 2, 2,
                               c.unBits == 1   ? Format::BW
                               : c.unBits == 8 ? Format::GRAY
                                               : Format::RGB),
                    300, WT_NAMEONLY, 0, "narrow");
        WTDumpImageW(PackedView(abyPixels, 2, 2,
                                c.unBits == 1   ? Format::BW
                                : c.unBits == 8 ? Format::GRAY
                                                : Format::RGB),
                     300, WT_NAMEONLY, 0, L"w\u00EFde");
        EXPECT_EQ(Pixels(log, "narrow"), expected);
        EXPECT_EQ(Pixels(log, "w\u00EFde"), expected);
    }
    WTDumpImage(PackedView(abyPixels, 2, 2, Format::RGBX), 300, WT_NAMEONLY, 0, "other");
    WTDumpImage(PackedView(abyPixels, 2, 2, Format::GRAY), 300, 3, 0, "other");
    // Each depth writes over the same two files. A third one would come from the RGBX page or the
    // unknown mode, which must both be passed over without a file.
    EXPECT_EQ(CountFiles(log), 2u);
}

TEST(WTDump, ShowsTheFlagsOfAMap)
{
    const DebugLog log(0);
    const std::uint8_t abyMap[] = {128, 64, 16, 0, 33, 255};
    std::uint8_t *pCopy = nullptr;
    const auto dump = [&] { return WTDumpGrayMap(PackedView(abyMap, 3, 2), &pCopy, 300, "_Result.tif"); };
    EXPECT_EQ(dump(), WT_SUCCESS);
    // Values are halved, 33 to 16 and 255 to 127, except for 64, which becomes 255 instead of 32
    // and so stands out. The length is given because the fourth byte is zero and would end the
    // string.
    EXPECT_EQ(Pixels(log, "0000__Result.tif"), std::string("\x40\xFF\x08\0\x10\x7F", 6));
    // The first copy is freed and the pointer cleared, so that the second call has to ask for
    // memory again and meets the shortage.
    PoolFreeOwner(1, OWNER_FLRmain);
    pCopy = nullptr;
    const ScarceMemory memory(0);
    EXPECT_EQ(dump(), WT_LOWMEMORY);
}

TEST(WTDump, DrawsAProfile)
{
    const DebugLog log(0);
    const std::int32_t aiProfile[] = {0, 2, 4, 9, -3};
    // Fixes the height at four rows and the lowest level at 0, so that with nHigh = 3 one row
    // stands for one level.
    const auto draw = [&](std::uint32_t unWidth, std::uint32_t unSizeFlags, int nCount, int nLast, int nHigh,
                          std::uint32_t unStep) {
        return WTDumpProfileChartW(1, 0, unWidth, 4, unSizeFlags, unStep, unStep, 0, 100, aiProfile, nCount, 0, nLast,
                                   0, 0, nHigh, 0, L"chart");
    };
    // Columns from the left, rows from the top: bars of 0, 2, 4 and, cut, 9 pixels, and of nothing below 0.
    const std::string chart = "..##."
                              "..##."
                              ".###."
                              ".###.";
    std::string expected(20, '\xFF');
    for (std::size_t i = 0; i < 20; ++i)
        expected[i] = chart[i] == '#' ? '\0' : '\xFF';
    // The width is given as 0 and comes from the values 0 to 4, five columns.
    EXPECT_EQ(draw(0, WT_CHARTFITTEDX, 5, 4, 3, 0), WT_SUCCESS);
    EXPECT_EQ(Pixels(log, "0000_chart"), expected);

    EXPECT_EQ(draw(5, 0, 0, 4, 3, 2), WT_SUCCESS); // no values, only the grid
    // With a step of 2 the lines stand in columns 0, 2 and 4, and in rows 1 and 3, as levels are
    // counted from the bottom. The letter d is 100 in ASCII, the gray value that draw passes.
    const std::string grid = "d.d.dddddd"
                             "d.d.dddddd";
    for (std::size_t i = 0; i < 20; ++i)
        expected[i] = grid[i] == 'd' ? 'd' : '\xFF';
    EXPECT_EQ(Pixels(log, "0000_chart"), expected);

    EXPECT_EQ(draw(10, 0, 5, 400, 3, 0), WT_SUCCESS); // asks for more than there is
    // A width of 0 is accepted with WT_CHARTFITTEDX but not without it.
    EXPECT_EQ(draw(0, 0, 5, 4, 3, 0), WT_BADVALUE);
    // The highest level lies below the lowest, which is 0.
    EXPECT_EQ(draw(5, 0, 5, 4, -1, 0), WT_BADVALUE);
    // With 0 as its first argument the call draws nothing and says so.
    EXPECT_EQ(WTDumpProfileChartW(0, 0, 5, 5, 0, 0, 0, 0, 0, aiProfile, 5, 0, 4, 0, 0, 4, 0, L""), WT_SWITCHEDOFF);
    const ScarceMemory memory(0);
    EXPECT_EQ(draw(5, 0, 5, 4, 3, 0), WT_LOWMEMORY);
}

TEST(WTDump, KnowsThatLittleTimeHasPassed)
{
    // The first call just sets the starting point, and its result depends on what ran before, so
    // it is ignored.
    WTDebugIntervalElapsed();
    EXPECT_EQ(WTDebugIntervalElapsed(), 0);
}
