/*
 * Checks the contents of List after growing and editing, after a refused resize and after a fault.
 * Elements copies a list into a vector for comparison. Lists made inside Guarded are freed when a
 * fault ends it; LastingList keeps its block.
 */
#include "base/List.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

namespace
{
template <class Block> std::vector<int> Elements(const List<int, Block> &list)
{
    return {list.begin(), list.end()};
}

TEST(List, KeepsItsElementsInOrderWhileItGrows)
{
    List<int> list;
    std::vector<int> expected(1000);
    std::iota(expected.begin(), expected.end(), 0);
    for (const int n : expected)
        ASSERT_TRUE(list.Add(n));
    EXPECT_EQ(Elements(list), expected);

    // From 0, 1, 2 the steps give 0 7 1 2, then 7 1 2, then 7 1 2 10 11, and Resize fills up with
    // -1.
    list.Shorten(3);
    ASSERT_TRUE(list.Insert(1, 7));
    list.Remove(0);
    ASSERT_TRUE(list.Append(std::span(expected).subspan(10, 2)));
    ASSERT_TRUE(list.Resize(6, -1));
    EXPECT_EQ(Elements(list), (std::vector{7, 1, 2, 10, 11, -1}));
}

TEST(List, StaysAsItWasWhenItCannotGrow)
{
    List<int> list;
    ASSERT_TRUE(list.Add(5));
    EXPECT_FALSE(list.Resize(std::int64_t(1) << 30));
    EXPECT_FALSE(list.Resize(-1));
    EXPECT_EQ(Elements(list), std::vector{5});
}

TEST(List, IsFreedAfterAFaultUnlessItIsALastingOne)
{
    LastingList<int> lasting;
    const int *pElements = nullptr;
    const platform::Fault happened = Guarded([&] {
        List<int> list;
        if (list.Resize(100) && lasting.Add(3))
            pElements = list.begin();
        ReadEveryPage(reinterpret_cast<const void *>(8), 1);
    });
    ASSERT_TRUE(happened && pElements);
    // The address is just looked up here, never read, since its block is gone.
    EXPECT_EQ(OriginOfLiveBlock(pElements), NO_ORIGIN);
    ASSERT_NE(OriginOfLiveBlock(lasting.begin()), NO_ORIGIN);
    EXPECT_EQ(Elements(lasting), std::vector{3});
}
} // namespace
