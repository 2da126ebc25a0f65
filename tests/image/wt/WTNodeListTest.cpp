/*
 * Checks the node list and the growing array, the two containers that take their storage in a
 * chosen allocation mode. Nodes are numbered as they are added, so that a later walk can prove
 * their order and content. A count of live memory blocks shows when storage is taken, used again
 * and given back through the pool owner.
 */
#include "image/wt/WTNodeList.h"

#include "image/wt/WTPool.h"
#include "support/ScarceMemory.h"

#include <cstring>
#include <gtest/gtest.h>
#include <vector>

namespace
{
constexpr std::uint64_t MINE = 1000;

// Stops at the first failure and leaves that null as the last entry, so callers that expect a
// shortage must remove it before comparing.
std::vector<WTNode *> AddNodes(WTNodeList &list, int nNodes)
{
    std::vector<WTNode *> nodes;
    for (int i = 0; i < nNodes; ++i) {
        nodes.push_back(WTNodeNew(nullptr, &list));
        if (!nodes.back())
            break;
        // A node must come back cleared even when its storage held other numbers before the reset.
        EXPECT_EQ(nodes.back()->iFirst, 0);
        EXPECT_EQ(nodes.back()->iLast, 0);
        nodes.back()->iFirst = nodes.back()->iLast = i + 1;
    }
    return nodes;
}

void ExpectList(const WTNodeList &list, const std::vector<WTNode *> &nodes)
{
    EXPECT_EQ(list.uCount, nodes.size());
    const WTNode *pNode = list.pHead;
    for (std::size_t i = 0; i < nodes.size(); ++i, pNode = pNode->pNext) {
        ASSERT_EQ(pNode, nodes[i]);
        EXPECT_EQ(pNode->iFirst, int(i) + 1);
    }
    // After the last expected node the chain must end, or stale links from an earlier use would
    // remain.
    EXPECT_EQ(pNode, nullptr);
}
} // namespace

TEST(WTNodeList, KeepsItsNodesAndUsesTheirStorageAgain)
{
    const ScarceMemory memory(100);
    WTNodeList list;
    WTNodeListInit(&list, MINE);
    const std::vector<WTNode *> firstTen = AddNodes(list, 10);
    ExpectList(list, firstTen);
    // The first ten nodes fit without a memory block; the 25 below don't.
    EXPECT_EQ(ScarceMemory::Live(), 0);

    WTNodeReset(&list);
    ExpectList(list, {});
    const std::vector<WTNode *> nodes = AddNodes(list, 25);
    ExpectList(list, nodes);
    const int nBlocks = ScarceMemory::Live();
    EXPECT_GT(nBlocks, 0);

    WTNodeReset(&list);
    // After a reset the same addresses come back in the same order, and no further block is taken.
    EXPECT_EQ(AddNodes(list, 25), nodes);
    ExpectList(list, nodes);
    EXPECT_EQ(ScarceMemory::Live(), nBlocks);
    PoolFreeOwner(1, MINE);
    EXPECT_EQ(ScarceMemory::Live(), 0);
}

TEST(WTNodeList, EndsWhereNoStorageIsLeft)
{
    const ScarceMemory memory(0);
    for (std::uint32_t unMode : {WT_POOLBLOCK, WT_PLAINBLOCK, 3u}) {
        SCOPED_TRACE(unMode);
        WTNodeList list;
        WTNodeListInit(&list, MINE);
        list.iAllocMode = unMode;
        // The eleventh node is the first to need a block, and no mode can supply one here. A
        // failed call must leave the ten nodes linked and counted.
        std::vector<WTNode *> nodes = AddNodes(list, 11);
        ASSERT_EQ(nodes.back(), nullptr);
        nodes.pop_back();
        EXPECT_EQ(WTNodeNew(nullptr, &list), nullptr);
        ExpectList(list, nodes);
    }
    // This list was never initialized, so the call is refused with a status of its own.
    WTNodeList list;
    int nStatus = 0;
    EXPECT_EQ(WTNodeNew(&nStatus, &list), nullptr);
    EXPECT_EQ(nStatus, WT_NOTSUPPORT);
}

TEST(WTArray, GrowsToWhatIsNeededAndKeepsItsContent)
{
    for (std::uint32_t unMode : {WT_POOLBLOCK, WT_PLAINBLOCK}) {
        SCOPED_TRACE(unMode);
        WTArray array;
        WTArrayInit(&array, MINE);
        array.iAllocMode = unMode;
        std::int32_t iKept = 0;
        // Growing keeps the old bytes, marked with 7, and clears just the new ones: from 10 to 12,
        // bytes 10 and 11 are 0.
        for (std::int32_t iBytes : {10, 12, 3000}) {
            ASSERT_EQ(WTArrayReserve(0, &array, iBytes, ZERO_FILLED), WT_SUCCESS);
            EXPECT_EQ(array.iCapacity, iBytes);
            for (std::int32_t i = 0; i < iBytes; ++i)
                ASSERT_EQ(array.cpBuf[i], i < iKept ? 7 : 0) << i;
            std::memset(array.cpBuf, 7, std::size_t(iBytes));
            iKept = iBytes;
        }
        EXPECT_EQ(WTArrayReserve(0, &array, 100, ZERO_FILLED), WT_SUCCESS);
        EXPECT_EQ(array.iCapacity, 3000);
        // 2147483648 bytes is one more than the 32-bit capacity can express.
        EXPECT_EQ(WTArrayReserve(0, &array, std::int64_t(1) << 31, 0), WT_LOWMEMORY);
        const WTArray before = array;
        array.iAllocMode = 3;
        EXPECT_EQ(WTArrayReserve(0, &array, 4000, 0), WT_BADVALUE);
        EXPECT_EQ(array.cpBuf, before.cpBuf);
        EXPECT_EQ(array.iCapacity, before.iCapacity);
        // Plain blocks don't belong to the pool owner, so they're freed by hand. The test asks
        // unMode because the array's own mode is now 3.
        if (unMode == WT_PLAINBLOCK)
            FreeMemory(array.cpBuf);
    }
    PoolFreeOwner(0, MINE);
}
