/*
 * Checks how a stack of image bands becomes one table of row pointers, starting at a pixel and
 * line offset. Convert passes a Request on to the function, and its defaults describe a call that
 * succeeds on two bands of 100 lines. Each case therefore names only the fields in which it
 * differs. The rows point into the static bands, so only the table itself is freed.
 */
#include "image/MultiBand.h"

#include "base/Memory.h"
#include "support/DebugLog.h"

#include <gtest/gtest.h>

namespace
{
constexpr std::uint32_t ROW = 12; // bytes
std::uint8_t abyFirst[100 * ROW], abySecond[100 * ROW];

struct Request {
    int nBands = 2;
    int nBitsPerPixel = 24, x = 1, y = 30;
    unsigned unPixel = 3, unLine = 150;
};

std::uint8_t **Convert(const Request &r, const MULTIBANDIMAGE *pBands)
{
    return ConvertMULTIBANDToImage2D_Offset(r.nBands, pBands, std::uint8_t(r.nBitsPerPixel), std::uint16_t(r.x),
                                            std::uint16_t(r.y), r.unPixel, r.unLine, ROW);
}
} // namespace

TEST(MultiBand, GivesTheRowsFromTheOffsetOn)
{
    const MULTIBANDIMAGE aBands[] = {{abyFirst, 100, {}}, {abySecond, 100, {}}};
    std::uint8_t **ppRows = Convert({}, aBands);
    ASSERT_NE(ppRows, nullptr);
    EXPECT_EQ(ppRows[0], abyFirst + 30 * ROW + 3);
    EXPECT_EQ(ppRows[69], abyFirst + 99 * ROW + 3);
    EXPECT_EQ(ppRows[70], abySecond + 3);
    EXPECT_EQ(ppRows[149], abySecond + 79 * ROW + 3);
    FreeMemoryInternal(ppRows);

    const MULTIBANDIMAGE aShortFirst[] = {{abyFirst, 10, {}}, {abySecond, 100, {}}};
    ppRows = Convert({.unLine = 80}, aShortFirst); // begins in the second band and ends with it
    ASSERT_NE(ppRows, nullptr);
    EXPECT_EQ(ppRows[0], abySecond + 20 * ROW + 3);
    EXPECT_EQ(ppRows[79], abySecond + 99 * ROW + 3);
    FreeMemoryInternal(ppRows);
}

TEST(MultiBand, SaysWhatIsWrong)
{
    const MULTIBANDIMAGE aBands[] = {{abyFirst, 100, {}}, {abySecond, 100, {}}};
    const MULTIBANDIMAGE aNoRows[] = {{abyFirst, 100, {}}, {abySecond, 0, {}}};
    const MULTIBANDIMAGE aNoPointer[] = {{abyFirst, 100, {}}, {nullptr, 100, {}}};
    // Each case breaks one condition, and the logged text tells which check refused it. The last
    // one asks for 180 lines: fewer than the 200 in the bands, but more than the 170 left after
    // the offset.
    const struct {
        const char *szText;
        Request request;
        const MULTIBANDIMAGE *pBands;
    } cases[] = {
        {"Wrong MULTIBANDIMAGE band.\n", {}, nullptr},
        {"Wrong MULTIBANDIMAGE band.\n", {.nBands = 0}, aBands},
        {"Wrong MULTIBANDIMAGE band.\n", {.nBitsPerPixel = 16}, aBands},
        {"Wrong MULTIBANDIMAGE band.\n", {.x = ROW / 3}, aBands},
        {"Wrong MULTIBANDIMAGE band.\n", {.unLine = 0}, aBands},
        {"band pointer. Issued Band No lId=1\n", {}, aNoPointer},
        {"band line number. Issued Band No lId=1\n", {}, aNoRows},
        {"lines. Total Band Line=200\n", {.y = 200, .unLine = 201}, aBands},
        {"lines. Total Band offseted Line=170\n", {.unLine = 180}, aBands},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.szText);
        const DebugLog log(1);
        EXPECT_EQ(Convert(c.request, c.pBands), nullptr);
        EXPECT_NE(log.Text().find(c.szText), std::string::npos) << log.Text();
    }
}
