/*
 * Runs comGetRGBChannelSequence over a table of channel counts and sequences, and checks both its
 * answer and which offsets it wrote.
 */
#include "image/ChannelSequence.h"

#include "Quillmarch.h"

#include <array>
#include <gtest/gtest.h>

TEST(ChannelSequence, GivesTheOffsetsOrLeavesThemAlone)
{
    using Offsets = std::array<std::int32_t, 4>;
    // With three channels the fourth offset becomes 0, and with one channel only the first is
    // written.
    constexpr struct {
        std::int32_t nChannels, nSequence, nResult;
        Offsets offsets;
    } CASES[] = {
        {3, 0, 0, {0, 1, 2, 0}},
        {3, 1, 0, {0, 1, 2, 0}},
        {4, 2, 0, {0, 1, 2, 3}},
        {3, 3, 0, {2, 1, 0, 0}},
        {4, 4, 0, {2, 1, 0, 3}},
        {4, 5, 0, {1, 2, 3, 0}},
        {1, 5, 0, {0, -1, -1, -1}},
        {2, 0, ERR_BADVALUE, {-1, -1, -1, -1}},
        {5, 0, ERR_BADVALUE, {-1, -1, -1, -1}},
        {3, 6, ERR_BADVALUE, {-1, -1, -1, -1}},
        {3, -1, ERR_BADVALUE, {-1, -1, -1, -1}},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(testing::Message() << c.nChannels << " channels, sequence " << c.nSequence);
        // No valid offset is -1, so a value still at -1 was left alone, as it has to be after an
        // error.
        Offsets offsets = {-1, -1, -1, -1};
        EXPECT_EQ(comGetRGBChannelSequence(c.nChannels, c.nSequence, offsets.data()), c.nResult);
        EXPECT_EQ(offsets, c.offsets);
    }
    EXPECT_EQ(comGetRGBChannelSequence(3, 1, nullptr), ERR_BADVALUE);
}
