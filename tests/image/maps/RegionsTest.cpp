/*
 * Checks RegionLabel against a plain flood fill that works out the same labels and records on its
 * own. Regions are made of zero pixels, joined also across corners, and are numbered from 1 in the
 * order in which a row-by-row scan first meets them. Two more tests fill maps with as many
 * separate regions as fit, and grant too few memory blocks to see the error returned and no block
 * left over.
 */
#include "image/maps/Regions.h"

#include "support/RandomBytes.h"
#include "support/ScarceMemory.h"

#include <cstring>
#include <gtest/gtest.h>

namespace
{
using Bytes = std::vector<std::uint8_t>;

struct Regions {
    // The record of label n sits at index n - 1 here.
    std::vector<RegionRecord> records;
    std::vector<std::uint32_t> labels;
};

// Floods each region from its first pixel.
Regions LabelPlainly(const Bytes &map, int nWidth, int nHeight)
{
    Regions result{{}, std::vector<std::uint32_t>(map.size())};
    for (int nStart = 0; nStart < int(map.size()); ++nStart) {
        if (map[std::size_t(nStart)] != 0 || result.labels[std::size_t(nStart)] != 0)
            continue;
        // The box starts inside out, so the first pixel popped sets all four sides.
        RegionRecord r{
            int(result.records.size()) + 1, nWidth, nHeight, -1, -1, 0, 0, 0, nStart % nWidth, nStart / nWidth};
        std::vector<int> open = {nStart};
        // A pixel is labelled when it is pushed, not when it is popped. Otherwise several
        // neighbours could push it and it would be counted more than once.
        result.labels[std::size_t(nStart)] = std::uint32_t(r.label);
        while (!open.empty()) {
            const int x = open.back() % nWidth, y = open.back() / nWidth;
            open.pop_back();
            ++r.pixels;
            r.minX = std::min(r.minX, x);
            r.maxX = std::max(r.maxX, x);
            r.minY = std::min(r.minY, y);
            r.maxY = std::max(r.maxY, y);
            // The clamping keeps a region from wrapping from the end of one row to the start of
            // the next.
            for (int j = std::max(y - 1, 0); j <= std::min(y + 1, nHeight - 1); ++j)
                for (int i = std::max(x - 1, 0); i <= std::min(x + 1, nWidth - 1); ++i) {
                    const std::size_t n = std::size_t(j) * nWidth + i;
                    if (map[n] == 0 && result.labels[n] == 0) {
                        result.labels[n] = std::uint32_t(r.label);
                        open.push_back(int(n));
                    }
                }
        }
        r.width = r.maxX - r.minX + 1;
        r.height = r.maxY - r.minY + 1;
        result.records.push_back(r);
    }
    return result;
}
} // namespace

TEST(Regions, MatchAFloodFillOnAnyMap)
{
    RegionList list; // one for all: the maps grow and shrink
    for (const Bytes &values : {Bytes{0, 255}, Bytes{0, 1, 2, 3}, Bytes{0, 0, 0, 7}, Bytes{0}, Bytes{9}})
        for (const auto &[nWidth, nHeight] :
             {std::pair{40, 30}, {1, 1}, {1, 50}, {50, 1}, {2, 2}, {97, 61}, {300, 3}, {3, 300}, {64, 64}}) {
            SCOPED_TRACE(testing::Message() << nWidth << "x" << nHeight << ", " << values.size() << " values");
            const Bytes map = RandomBytes(std::size_t(nWidth) * nHeight, 1, values);
            const Regions expected = LabelPlainly(map, nWidth, nHeight);
            ASSERT_EQ(RegionLabel(PackedView(map.data(), nWidth, nHeight), &list), 0);
            ASSERT_EQ(list.count, expected.records.size());
            EXPECT_TRUE(std::equal(expected.labels.begin(), expected.labels.end(), list.labels.get()));
            // The list's records begin at index 1, the expected ones at 0. All bytes of a record
            // are compared, so a field added to it has to be filled in by LabelPlainly too.
            for (std::uint32_t i = 1; i <= list.count; ++i)
                EXPECT_EQ(std::memcmp(&list.records[i], &expected.records[i - 1], sizeof(RegionRecord)), 0) << i;
        }
}

// The most regions that a map can hold fill the room made for them.
TEST(Regions, HaveRoomForEverySecondPixel)
{
    for (const auto &[nWidth, nHeight] : {std::pair{101, 1}, {1, 101}, {101, 101}, {100, 100}}) {
        Bytes map(std::size_t(nWidth) * nHeight, 1);
        for (int y = 0; y < nHeight; y += 2)
            for (int x = 0; x < nWidth; x += 2)
                map[std::size_t(y) * nWidth + x] = 0;
        RegionList list;
        EXPECT_EQ(RegionLabel(PackedView(map.data(), nWidth, nHeight), &list), 0);
        // 101 x 101 gives 51 * 51 = 2601 regions, 100 x 100 gives 50 * 50 = 2500.
        EXPECT_EQ(list.count, std::uint32_t((nWidth + 1) / 2 * ((nHeight + 1) / 2)));
        // The last region's record sits at index count, so count itself must be below the
        // capacity.
        EXPECT_LT(list.count, list.capacity);
    }
}

TEST(Regions, SayWhenMemoryRunsOut)
{
    const Bytes map(100 * 100, 0);
    for (int nBlocks = 0; nBlocks < 3; ++nBlocks) {
        const ScarceMemory scarce(nBlocks);
        {
            // The inner block destroys the list before Live() counts what is still held.
            RegionList list;
            EXPECT_EQ(RegionLabel(PackedView(map.data(), 100, 100), &list), ERR_LOWMEMORY);
        }
        EXPECT_EQ(ScarceMemory::Live(), 0);
    }
    RegionList list;
    EXPECT_EQ(RegionListInit(&list, 100000, 100000), ERR_LOWMEMORY); // more than 32 bits can say
    // A map without extent gets the same answer as one that is too large.
    EXPECT_EQ(RegionListInit(&list, 0, 5), ERR_LOWMEMORY);
    EXPECT_EQ(RegionLabel(PackedView(map.data(), 5, 0), &list), ERR_LOWMEMORY);
    EXPECT_FALSE(list.records);
}
