/*
 * Measures with mallinfo2 how much memory LargeAllocate has to take afresh and how much stays held
 * after LargeFree. Kept blocks outlive a test, so the fixture drops them before and after. A sheet
 * that kept blocks serve entirely costs 0 fresh bytes.
 */
#include "platform/Heap.h"

#include <gtest/gtest.h>
#include <vector>

using namespace platform;

namespace
{
constexpr std::size_t MB = 1 << 20;

// No block is written to, so none takes real memory.
class KeptBlocksTest : public testing::Test
{
  protected:
    void SetUp() override
    {
#ifdef __SANITIZE_ADDRESS__
        GTEST_SKIP() << "no block is kept under the sanitizer";
#endif
        DropKeptBlocks();
    }
    void TearDown() override
    {
        DropKeptBlocks();
    }

    static std::size_t BytesInUse()
    {
        // Blocks that malloc maps on their own are counted in hblkhd only, so both figures are
        // needed.
        const struct mallinfo2 heap = mallinfo2();
        return heap.uordblks + heap.hblkhd;
    }

    // Takes blocks of these sizes and gives them back. How many bytes the system had to give for them.
    static std::size_t FreshBytesOfSheet(std::initializer_list<std::size_t> sizes)
    {
        std::vector<void *> blocks;
        // Reserved before the first reading, or the vector's own memory would count as fresh.
        blocks.reserve(sizes.size());
        const std::size_t nBefore = BytesInUse();
        for (const std::size_t nSize : sizes)
            blocks.push_back(LargeAllocate(nSize, false));
        const std::size_t nFresh = BytesInUse() - nBefore;
        for (void *pBlock : blocks)
            LargeFree(pBlock);
        return nFresh;
    }
};

TEST_F(KeptBlocksTest, FollowTheSizesOfTheSheets)
{
    for (std::size_t nSize = LARGE_BLOCK; nSize < 90 * MB; nSize += nSize / 10) // more than there are slots
        FreshBytesOfSheet({nSize, nSize});
    const auto colourAt600Dpi = {104 * MB, 35 * MB, 35 * MB, 4 * MB, MB};
    EXPECT_GE(FreshBytesOfSheet(colourAt600Dpi), 104 * MB);
    EXPECT_EQ(FreshBytesOfSheet(colourAt600Dpi), 0u);
    FreshBytesOfSheet({25 * MB, 8 * MB, LARGE_BLOCK});
    // The small sheet in between must not push out the blocks of the large one.
    EXPECT_EQ(FreshBytesOfSheet(colourAt600Dpi), 0u);
}

TEST_F(KeptBlocksTest, StayWithinTheBoundThatCallersAreTold)
{
    const std::size_t nBefore = BytesInUse();
    for (const std::size_t nSize : {10 * MB, 60 * MB, 100 * MB, 255 * MB, 300 * MB, MB, 80 * MB}) {
        FreshBytesOfSheet({nSize, nSize, nSize, nSize / 2});
        EXPECT_LE(BytesInUse(), nBefore + 256 * MB) << nSize;
    }
    // Staying below the bound would also succeed if nothing were kept.
    EXPECT_GT(BytesInUse(), nBefore + 200 * MB);
    DropKeptBlocks();
    EXPECT_LT(BytesInUse(), nBefore + LARGE_BLOCK);
}
} // namespace
