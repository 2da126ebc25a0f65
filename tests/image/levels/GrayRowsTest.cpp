// Rows of every length, so that the wide forms meet all their ends. The buffers end with the rows.
#include "image/levels/GrayRows.h"

#include "support/RandomBytes.h"

#include <gtest/gtest.h>

namespace
{
using Bytes = std::vector<std::uint8_t>;

// Compares LuminanceRow with the weights 3, 6 and 1 in tenths, cut to a whole number. With four
// bytes a pixel the last one must not count. Both buffers have exactly the size of the row, so
// that a memory checker can notice an access beyond it.
template <int PIXEL_BYTES> void ExpectLuminance(int nPixels)
{
    const Bytes row = RandomBytes(std::size_t(nPixels * PIXEL_BYTES), unsigned(nPixels));
    Bytes expected;
    for (auto p = row.begin(); p < row.end(); p += PIXEL_BYTES)
        expected.push_back(std::uint8_t((3 * p[0] + 6 * p[1] + p[2]) / 10));
    Bytes gray(expected.size());
    LuminanceRow<PIXEL_BYTES>(gray.data(), row.data(), nPixels);
    ASSERT_EQ(gray, expected) << nPixels << " pixels of " << PIXEL_BYTES << " bytes";
}
} // namespace

TEST(GrayRows, WeighsTheBytesOfAPixel)
{
    // Zero pixels are included: an empty row must be accepted and nothing written.
    for (int nPixels = 0; nPixels < 110; ++nPixels) {
        ExpectLuminance<3>(nPixels);
        ExpectLuminance<4>(nPixels);
    }
}

TEST(GrayRows, MapsLevelsInPlace)
{
    // A random table has no order to rely on, so a level that is skipped, or mapped twice, is
    // likely to show.
    const Bytes table = RandomBytes(256, 1);
    for (int nCount = 0; nCount < 300; ++nCount) {
        Bytes row = RandomBytes(std::size_t(nCount), unsigned(nCount)), expected;
        for (const std::uint8_t byLevel : row)
            expected.push_back(table[byLevel]);
        // Target and source are the same row, so each level has to be read before its place is
        // overwritten.
        MapLevels(row.data(), row.data(), nCount, table.data());
        ASSERT_EQ(row, expected) << nCount << " levels";
    }
}
