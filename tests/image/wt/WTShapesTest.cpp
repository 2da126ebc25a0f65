/*
 * Checks how outer outlines and hole outlines are joined into shapes, each with the holes that lie
 * within it. Build turns the corner pairs into outlines that point into m_outer and m_inner and
 * passes size limits with them; TearDown frees whatever shapes the members then hold.
 */
#include "image/wt/WTShapes.h"

#include "support/ScarceMemory.h"

#include <gtest/gtest.h>
#include <vector>

namespace
{
// An outline of two opposite corners.
struct Corners {
    std::int32_t aX[2], aY[2];
};

class WTShapes : public testing::Test
{
  protected:
    std::vector<Corners> m_outer{{{0, 99}, {0, 99}}, {{10, 59}, {10, 59}}, {{0, 500}, {0, 9}}};
    // The first hole lies in two outlines and goes to both. The third is 50 wide, above the limit
    // of 20, and is left out.
    std::vector<Corners> m_inner{
        {{20, 29}, {20, 29}}, {{70, 79}, {20, 29}}, {{10, 59}, {10, 59}}, {{200, 209}, {1, 2}}};
    WTShape *m_pShapes = nullptr;
    std::uint32_t m_unShapes = 0;

    int Build()
    {
        // Both lists end with this call, so the shapes must own what the tests read later.
        const std::vector<WTOutline> outer = Outlines(m_outer), inner = Outlines(m_inner);
        return WTBuildOutlineShapes(&m_pShapes, &m_unShapes, outer.data(), int(outer.size()), 99, 99, inner.data(),
                                    int(inner.size()), 20, 20);
    }

    void TearDown() override { WTFreeOutlineShapes(m_pShapes, m_unShapes); }

  private:
    // Taken by reference, since the outlines keep pointers to aX and aY.
    static std::vector<WTOutline> Outlines(std::vector<Corners> &corners)
    {
        std::vector<WTOutline> outlines;
        for (auto &[aX, aY] : corners)
            outlines.push_back({aX[0], aY[0], aX[1], aY[1], 0, aX[1] - aX[0] + 1, aY[1] - aY[0] + 1, 2, aX, aY});
        return outlines;
    }
};
} // namespace

TEST_F(WTShapes, PutsAHoleIntoEveryShapeRoundIt)
{
    ASSERT_EQ(Build(), WT_SUCCESS);
    ASSERT_EQ(m_unShapes, 2u); // the third is too wide
    ASSERT_EQ(m_pShapes[0].uHoles, 2u);
    ASSERT_EQ(m_pShapes[1].uHoles, 1u);
    EXPECT_EQ(m_pShapes[0].apHoles[1]->iMinX, 70);
    EXPECT_EQ(m_pShapes[1].apHoles[0]->pPoints[1].x, 29);
    EXPECT_EQ(m_pShapes[1].pOutline->pPoints[0].y, 10);

    m_outer.clear();
    // Clears the members, or TearDown would free the same shapes again.
    WTFreeOutlineShapes(std::exchange(m_pShapes, nullptr), std::exchange(m_unShapes, 0));
    EXPECT_EQ(Build(), WT_PARAERROR);
}

TEST_F(WTShapes, HoldsMoreHolesThanItHasPointers)
{
    m_inner.assign(50, {{20, 29}, {20, 29}});
    m_inner.back().aX[0] = 25;
    ASSERT_EQ(Build(), WT_SUCCESS);
    EXPECT_EQ(m_pShapes[0].uHolesFilled, 50u);
    // The holes stand in one array, so the first pointer reaches the last of the 50.
    EXPECT_EQ(m_pShapes[0].apHoles[0][49].iMinX, 25);
}

TEST_F(WTShapes, GivesBackEverythingWhenMemoryRunsOut)
{
    for (int nBlocks = 0, nResult = WT_LOWMEMORY; nResult != WT_SUCCESS; ++nBlocks) {
        const ScarceMemory memory(nBlocks);
        nResult = Build();
        if (nResult != WT_SUCCESS) {
            ASSERT_EQ(nResult, WT_LOWMEMORY);
            ASSERT_EQ(ScarceMemory::Live(), 0);
        }
    }
}
