#include "jpeg/CropInput.h"

#include "support/Jpegs.h"
#include "support/ScarceHeap.h"

#include <gtest/gtest.h>

TEST(CropInput, GrowsWhereItLiesWhenThereIsNoMemoryForASecondBlock)
{
    constexpr int STRIP_ROWS = 16, BLOCKS_OF_FIRST_STRIP = 2;
    const DrawnPage page = JpegSample(300, 640);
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
