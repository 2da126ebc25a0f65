// The short form of BM_LongBatch, which also reports bytes and times.
#include "support/Batch.h"
#include "support/ScarceHeap.h"

#include <gtest/gtest.h>

TEST(LongBatch, HoldsNoMoreBlocksAtItsEndThanAfterItsFirstPages)
{
    constexpr int ROUNDS = 3;
    const int nLiveBefore = ScarceHeap::LiveBlocks();
    {
        const StartedLibrary library;
        Batch batch;
        batch.SendRound();
        const int nLive = ScarceHeap::LiveBlocks();
        for (int nRound = 1; nRound < ROUNDS; ++nRound) {
            batch.SendRound();
            EXPECT_LE(ScarceHeap::LiveBlocks(), nLive) << nRound;
        }
        EXPECT_EQ(batch.tally.nFailed, 0);
        EXPECT_EQ(batch.tally.nBlank, 2 * ROUNDS);
        EXPECT_EQ(batch.tally.nPatchSheets, ROUNDS);
        EXPECT_EQ(batch.tally.nJpeg, ROUNDS);
        EXPECT_EQ(batch.tally.nGroup4, 8 * ROUNDS); // three of them from the flatbed
    }
    EXPECT_LE(ScarceHeap::LiveBlocks(), nLiveBefore);
}
