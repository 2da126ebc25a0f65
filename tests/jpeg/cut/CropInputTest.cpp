/*
 * Checks how the memory for a page's rows is chosen when its first strip comes in and how it grows
 * with later strips, also when the heap refuses blocks.
 */
#include "jpeg/CropInput.h"

#include "support/Jpegs.h"
#include "support/ScarceHeap.h"

#include <gtest/gtest.h>

TEST(CropInput, GrowsWhereItLiesWhenThereIsNoMemoryForASecondBlock)
{
    constexpr int STRIP_ROWS = 16, BLOCKS_OF_FIRST_STRIP = 2;
    const DrawnPage page = JpegSample(300, 640);
    // Allows one block more each time until none is refused. It starts with what the first strip
    // needs, so every run must succeed and keep all 640 rows.
    for (int nBlocks = BLOCKS_OF_FIRST_STRIP, nRefusals = 1; nRefusals > 0; ++nBlocks) {
        const ScarceHeap heap(nBlocks);
        JpegCropRecord record;
        for (int y = 0; y < page.Height(); y += STRIP_ROWS)
            ASSERT_EQ(jpgQMSetInput(record, page.View().Region(0, y, page.Width(), STRIP_ROWS), {200, 200}, {}),
                      SUCCESS);
        EXPECT_TRUE(SamePixels(record.RowsOf(record.nodes[0]), page.View()));
        jpgQMClear(record);
        nRefusals = heap.HasRefused();
    }
}

TEST(CropInput, BeginsWithTheMemoryOfThePagesBeforeUntilThatIsForgotten)
{
    std::uint8_t byId = 0;
    ASSERT_EQ(jpgQMAssignedImageId(byId), SUCCESS);
    JpegCropRecord &record = jpgQMRecord(byId);
    const auto memoryFor = [&](int nWidth, int nHeight) {
        EXPECT_EQ(jpgQMSetInput(record, JpegSample(nWidth, nHeight, Format::GRAY).View(), {200, 200}, {}), SUCCESS);
        const int nSize = record.nodes[0].nMemorySize;
        jpgQMClear(record);
        return nSize;
    };
    // The sizes outlive a cleared record, so those of earlier pages must go first.
    jpgQMForgetUsualSizes();
    EXPECT_EQ(memoryFor(100, 1600), 100 * 1600); // a long receipt
    // This strip needs 6400 bytes but gets 180,000, an eighth more than the page before took.
    EXPECT_EQ(memoryFor(400, 16), 100 * 1800);   // the first strip of a wide page
    jpgQMForgetUsualSizes();
    EXPECT_EQ(memoryFor(400, 16), 400 * 16);
    jpgQMReset(byId);
}
