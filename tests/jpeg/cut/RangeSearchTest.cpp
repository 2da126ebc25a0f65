/*
 * Checks the search for the part of a page that holds content. Strips of rows are counted into
 * column and row profiles, by their difference from the backing and by edges between rows, and a
 * window over a profile then gives the span. The profiles must be prepared with the page's size
 * before the first strip is counted.
 */
#include "jpeg/cut/RangeSearch.h"

#include "support/Pages.h"
#include "support/Team.h"

#include <gtest/gtest.h>
#include <zlib.h>

using namespace jpeg;

namespace
{
Profiles ProfilesOf(const DrawnPage &page)
{
    Profiles profiles;
    EXPECT_EQ(PrepareProfiles(profiles, page.Width(), page.Height(), ResolutionOf(page.ni)), MSG_SUCCESS);
    for (int y = 0; y < page.Height(); y += 128)
        EXPECT_EQ(jpgPositionHistogram(page.View().Region(0, y, page.Width(), 128), y, profiles), MSG_SUCCESS);
    return profiles;
}
} // namespace

TEST(RangeSearch, CountsWhatDiffersFromTheBackingOrFromTheRowBelow)
{
    DrawnPage page(5, 257, Format::GRAY, 100, 100);
    // The backing is 100. An edge counts from a difference of 20 to the row below, a pixel from 40
    // to the backing. Column 3 therefore counts rows 128 to 255, while its edge between rows 127
    // and 128 falls between two strips.
    page.Fill(0, 10, 1, 300, 119).Fill(1, 10, 1, 300, 80);   // an edge of 19, and one of 20
    page.Fill(2, 128, 1, 300, 139).Fill(3, 128, 1, 300, 60); // 39 and 40, where a strip ends and no edge is seen
    const Profiles profiles = ProfilesOf(page);
    EXPECT_EQ(std::vector(profiles.columns.begin(), profiles.columns.end()), (std::vector{0, 1, 0, 128, 0}));
    EXPECT_EQ(profiles.rows[9], 1);
    EXPECT_EQ(profiles.rows[255], 1);
    EXPECT_EQ(profiles.rows[256], 0); // a strip that starts in the last rows
}

TEST(RangeSearch, TakesTheBackingFromEvenSideRegions)
{
    constexpr int NONE = Profiles::NO_REFERENCE;
    // The reference is the edge pixel's own grey or none. Sides of 20 and 42 have a mean of 31, so
    // 54 is near enough and 55 is not. A side with stripes of 24 is uneven and drops out; if both
    // do, the edge stands unchecked, as it does up to a width of 440.
    constexpr struct {
        int nWidth, nLeft, nRight, nLeftStripes, nRightStripes, nEdge, nReference;
    } CASES[] = {
        {440, 20, 20, 0, 0, 200, 200},   {441, 20, 20, 0, 0, 200, NONE},  {500, 20, 42, 0, 0, 54, 54},
        {500, 20, 42, 0, 0, 55, NONE},   {500, 20, 44, 0, 0, 44, NONE},   {500, 20, 90, 24, 0, 113, 113},
        {500, 20, 90, 22, 0, 113, NONE}, {500, 20, 90, 24, 24, 250, 250},
    };
    for (const auto &c : CASES) {
        DrawnPage page(c.nWidth, 8, Format::GRAY, c.nLeft, 100);
        page.Fill(250, 0, 250, 8, c.nRight);
        for (int x = 0; x < 250; x += 2)
            page.Fill(x, 0, 1, 8, c.nLeft + c.nLeftStripes).Fill(250 + x, 0, 1, 8, c.nRight + c.nRightStripes);
        EXPECT_EQ(ProfilesOf(page.Fill(0, 0, 1, 8, c.nEdge)).reference[0], c.nReference) << &c - CASES;
    }
}

TEST(RangeSearch, SpansTheWindowsThatReachTheThreshold)
{
    // A window holds one value more than the second argument. With 1, the sums 4 + 5 from 3 on and
    // 9 + 0 from 8 on reach 9, which gives 3 to 10. That is 7 long, so a least length of 8 falls
    // back to the whole profile, as does a threshold no window reaches. With 5, only the six
    // values from 3 to 8 make 18.
    constexpr std::int32_t PROFILE[] = {0, 0, 0, 4, 5, 0, 0, 0, 9, 0, 0, 0};
    EXPECT_EQ(jpgGetPosition(PROFILE, 1, 9, 7), (Span{3, 10}));
    EXPECT_EQ(jpgGetPosition(PROFILE, 1, 9, 8), (Span{0, 12}));
    EXPECT_EQ(jpgGetPosition(PROFILE, 1, 10, 1), (Span{0, 12}));
    EXPECT_EQ(jpgGetPosition(PROFILE, 5, 18, 1), (Span{3, 9}));
}

// Callers compare the range with others' to the pixel.
TEST(RangeSearch, GivesTheSameCountsInEveryLayoutAndOnAnyTeam)
{
    const DrawnPage scan = ScanOf(DrawnPage(900, 420, Format::RGB, {90, 60, 30}, 200).Print(50, 50, 800, 300),
                                  {.dAngle = 2, .nNoise = 14});
    for (const Format format : {Format::RGB, Format::RGBX, Format::XRGB}) {
        const OnTeam team(format == Format::RGB ? 1 : 3);
        const Profiles profiles = ProfilesOf(scan.As(format).Padded(3));
        // Chained over columns and then rows, so one changed count in either changes the sum.
        uLong ulSum = 0;
        for (const List<std::int32_t> *pList : {&profiles.columns, &profiles.rows})
            ulSum = crc32(ulSum, reinterpret_cast<const Bytef *>(pList->begin()), 4 * pList->Count());
        EXPECT_EQ(ulSum, 0x699DFA9Bu);
    }
}
