/*
 * Checks the tables in which comGetPosition gives the source position of each destination pixel.
 * The ratio comes from the two resolutions if both are given and from the lengths otherwise, and
 * positions stop at the last source pixel.
 */
#include "image/scale/PositionTables.h"

#include "Quillmarch.h"

#include <gtest/gtest.h>

TEST(comGetPosition, FollowsResolutionsBeforeLengths)
{
    // Ten pixels on four lie 2.5 apart: 0, 2.5, 5 and 7.5 become 0, 3, 5 and 8. At 100 to 300 the
    // step is 3, although the lengths alone would make it 250.
    const struct {
        const char *szName;
        int nDstResolution, nSrcResolution, nSrcLength;
        std::vector<std::int32_t> expected;
    } cases[] = {
        {"reduced by length", 0, 0, 10, {0, 3, 5, 8}},
        {"enlarged by length", 0, 300, 4, {0, 0, 1, 1, 2, 2, 2, 3, 3, 3}},
        {"same size", 300, 300, 5, {0, 1, 2, 3, 4}},
        {"same resolution, cut off", 300, 300, 3, {0, 1, 2, 2, 2}},
        {"reduced by resolution", 100, 300, 1000, {0, 3, 6, 9}},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.szName);
        constexpr int BORDER = 2;
        const std::size_t nLength = c.expected.size();
        // The call gets a pointer past the front border and must fill the borders on both sides
        // with the first and last position.
        std::vector<std::int32_t> table(nLength + 2 * BORDER, -1);
        EXPECT_EQ(comGetPosition(table.data() + BORDER, c.nDstResolution, c.nSrcResolution, int(nLength), c.nSrcLength,
                                 BORDER, 12),
                  0);
        std::vector<std::int32_t> expected = c.expected;
        expected.insert(expected.begin(), BORDER, c.expected.front());
        expected.insert(expected.end(), BORDER, c.expected.back());
        EXPECT_EQ(table, expected);
    }
}

TEST(comGetPosition, RefusesWhatIsNoTable)
{
    std::int32_t n = 7;
    EXPECT_EQ(comGetPosition(nullptr, 0, 0, 1, 1, 0, 12), ERR_BADVALUE);
    EXPECT_EQ(comGetPosition(&n, 0, 0, 0, 1, 0, 12), ERR_BADVALUE);
    EXPECT_EQ(comGetPosition(&n, 0, 0, 1, 0, 0, 12), ERR_BADVALUE);
    EXPECT_EQ(comGetPosition(&n, 0, 0, 1, 1, -1, 12), ERR_BADVALUE);
    // A refused call must leave the table as it was.
    EXPECT_EQ(n, 7);
}
