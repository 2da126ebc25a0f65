#include "crop/borders/search/Shadow.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

using namespace crop;

namespace
{

constexpr ShadowLimits LIMITS = {
    .nShadowRows = 8, .nProfileIn = 8, .nProfileOut = 2, .nPhaseEnd = 8, .nRunCount = 4, .nFlatCount = 4, .nRunMax = 6};

using Levels = std::array<int, 10>; // from two cells outside the border inwards

int ShadowOf(const Levels &levels, CDCBorder border, bool bCorner = false, int nLines = 8)
{
    const bool bSide = border == CDC_LEFT || border == CDC_RIGHT, bFromFirst = border == CDC_TOP || border == CDC_LEFT;
    const auto Cell = [&](int nAlong, int nDepth) {
        const int nAcross = bFromFirst ? nDepth : 9 - nDepth;
        return bSide ? SamplePoint{nAcross, nAlong} : SamplePoint{nAlong, nAcross};
    };
    DrawnPage sample(10, 10);
    std::vector<SamplePoint> cells;
    for (int i = 0; i < nLines; ++i) {
        cells.push_back(Cell(i, 2));
        for (int nDepth = 0; nDepth < 10; ++nDepth)
            sample.Set(Cell(i, nDepth).x, Cell(i, nDepth).y, levels[nDepth]);
    }
    return bSide ? cdcDetectShadowLR(sample.View(), border, cells, LIMITS, bCorner)
                 : cdcDetectShadowTB(sample.View(), border, cells, LIMITS);
}

TEST(BorderShadow, EndsWhereThePaperBegins)
{
    constexpr struct {
        const char *szName;
        Levels levels;
        int nSide, nCorner, nEnd;
    } PROFILES[] = {
        {"even paper", {200, 200, 200, 200, 200, 200, 200, 200, 200, 200}, 0, 0, 0},
        {"steep rise", {50, 50, 50, 50, 200, 200, 200, 200, 200, 200}, -2, 0, -2},
        {"jump into the shadow", {200, 200, 200, 100, 110, 200, 200, 200, 200, 200}, -2, 0, -2},
        {"steep fall, then a steep rise", {200, 200, 180, 182, 182, 182, 220, 220, 220, 220}, -3, 0, -3},
        {"dark level stretch", {64, 63, 62, 61, 60, 65, 66, 67, 68, 69}, -2, -2, -3},
        {"light level stretch", {164, 163, 162, 161, 160, 165, 166, 167, 168, 169}, 0, -2, -3},
        {"slow rise", {100, 99, 98, 97, 103, 109, 115, 121, 127, 133}, -1, 0, -5},
        {"sinking all the way", {90, 89, 88, 87, 86, 85, 84, 83, 82, 81}, -8, -8, 0},
    };
    for (const auto &c : PROFILES) {
        SCOPED_TRACE(c.szName);
        for (const CDCBorder side : {CDC_LEFT, CDC_RIGHT}) {
            EXPECT_EQ(ShadowOf(c.levels, side), c.nSide);
            EXPECT_EQ(ShadowOf(c.levels, side, true), c.nCorner);
        }
        for (const CDCBorder end : {CDC_TOP, CDC_BOTTOM})
            EXPECT_EQ(ShadowOf(c.levels, end), c.nEnd);
    }
}

TEST(BorderShadow, NeedsEnoughLinesAndABorderWithinTheImage)
{
    EXPECT_EQ(ShadowOf({50, 50, 50, 50, 200, 200, 200, 200, 200, 200}, CDC_LEFT, false, 7), 0);
    const DrawnPage sample = DrawnPage(10, 10).Fill(0, 0, 2, 10, 50);
    const std::vector<SamplePoint> outside(8, {-1, 4});
    EXPECT_EQ(cdcDetectShadowLR(sample.View(), CDC_LEFT, outside, LIMITS), 0);
}

} // namespace
