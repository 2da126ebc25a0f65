/*
 * Tests how the library finds thresholds for the regions of a page. The first test scatters random
 * blobs of cells, lets the library's RegionThresholds and the one in namespace reference work on
 * equal copies, and compares when they give up and what they write. The second feeds
 * PrintThreshold with histograms drawn through a few points. Both take their context from
 * ContextOf, which sets only the three sensitivities.
 */
#include "bilevel/regions/PlainRegionThreshold.h"
#include "support/RandomBytes.h"

#include <gtest/gtest.h>
#include <random>

namespace
{
using reference::Bytes;

ThresholdContext ContextOf(int nSensitivity)
{
    ThresholdContext context;
    context.nSensitivity = nSensitivity;
    context.nSensitivityHalf = nSensitivity / 2;
    context.nSensitivityDouble = 2 * nSensitivity;
    return context;
}
} // namespace

TEST(RegionLevelsOfPrint, ThresholdsEveryRegion)
{
    std::mt19937 random(1);
    const auto upTo = [&](int n) { return int(random() % unsigned(n + 1)); };
    int nGivenUp = 0;
    for (int i = 0; i < 200; ++i) {
        reference::Page page{40 + upTo(300), 40 + upTo(300), 1, 4};
        PageStudy steps{page.W, page.H, page.k, page.m};
        steps.context = ContextOf(20);
        steps.regions = reference::Copy(page.region);
        // Only the first hor * ver cells are set below; the rest keeps random bytes, so that no
        // code can count on zeros there.
        Bytes cells = RandomBytes(std::size_t((2 * page.ver + 1) * page.hor), unsigned(i));
        std::fill_n(cells.begin(), page.hor * page.ver, CELL_BLANK);
        // About three rounds in four have up to 30 blobs. The others have 4000, counted down, so
        // 3900 single cells come first and the last 100 may be up to 21 cells wide.
        for (int nBlobs = upTo(3) ? upTo(30) : 4000; nBlobs > 0; --nBlobs) { // of print, of blank cells, off the paper
            const int nSide = nBlobs > 100 ? 1 : 1 + upTo(20), y = upTo(page.ver), x = upTo(page.hor);
            const std::uint8_t aCells[] = {40, 90, 127, CELL_BRIGHT, CELL_BLANK, CELL_OUTSIDE},
                               byCell = aCells[upTo(5)];
            for (int n = y; n < std::min(y + nSide, page.ver); ++n)
                std::fill_n(&cells[std::size_t(n * page.hor + std::min(x, page.hor - 1))],
                            std::min(nSide, page.hor - std::min(x, page.hor - 1)), byCell);
        }
        std::fill_n(&cells[std::size_t(page.hor * (page.ver - 1))], page.hor, CELL_OUTSIDE);
        steps.cells = reference::Copy(cells);

        bool bTooMany = false;
        ASSERT_TRUE(RegionThresholds(steps, &bTooMany));
        // Giving up is a result and no failure: the library still returns true and sets the flag,
        // while the reference returns false. The regions are compared only if neither gave up.
        ASSERT_EQ(bTooMany, !reference::RegionThresholds(page, cells.data(), steps.context)) << i;
        nGivenUp += bTooMany;
        if (!bTooMany) {
            ASSERT_TRUE(std::equal(page.region.begin(), page.region.end(), steps.regions.get())) << i;
        }
    }
    EXPECT_GT(nGivenUp, 5);
    EXPECT_LT(nGivenUp, 100);
}

// The numbers of cells of each level run in straight lines between these points.
TEST(RegionLevelsOfPrint, PartsPrintFromPaper)
{
    using Points = std::vector<std::pair<int, int>>; // level, cells
    const Points onePeak{{40, 0}, {60, 200}, {80, 100}, {90, 50}, {100, 100}, {255, 2000}};
    // Below level 30 lie 450 cells, below 35 lie 1050. With that the expected threshold goes from
    // the valley at 80 to the lowest level itself, 35.
    const Points twoPeaks{{20, 0}, {40, 200}, {60, 50}, {80, 20}, {100, 50}, {130, 400}, {150, 100}, {170, 400}};
    const struct {
        const char *szName;
        Points points;
        int nCells, nLowest, nBlankCells, nThreshold;
    } REGIONS[] = {
        {"black print", {{2, 200}, {12, 300}, {22, 200}, {40, 10}, {255, 500}}, 9000, 30, 0, 22},
        {"no valley", {{60, 0}, {100, 300}, {200, 0}}, 9000, 18, 0, 18},
        {"no valley, blank cells inside", {{60, 0}, {100, 300}, {200, 0}}, 9000, 90, 2, 16},
        {"hardly any print", {{200, 0}, {220, 300}, {240, 0}}, 9000, 200, 0, 200},
        {"a valley", onePeak, 9000, 127, 0, 100},
        {"a valley, blank cells inside", onePeak, 9000, 127, 5, 90},
        {"two peaks", twoPeaks, 9000, 60, 0, 80},
        {"two peaks, few cells below the lowest", twoPeaks, 9000, 30, 0, 80},
        {"two peaks, many cells below the lowest", twoPeaks, 9000, 35, 0, 35},
    };
    for (const auto &c : REGIONS) {
        SCOPED_TRACE(c.szName);
        std::uint32_t levels[256]{};
        for (std::size_t i = 1; i < c.points.size(); ++i) {
            const auto [nFrom, nFirst] = c.points[i - 1];
            const auto [nTo, nLast] = c.points[i];
            // Halfway from 40 with 0 cells to 60 with 200, level 50 gets 0 + 200 * 10 / 20 = 100.
            // Points that join two lines are written twice with the same value.
            for (int n = nFrom; n <= nTo; ++n)
                levels[n] = std::uint32_t(nFirst + (nLast - nFirst) * (n - nFrom) / (nTo - nFrom));
        }
        ThresholdContext context = ContextOf(20);
        EXPECT_EQ(PrintThreshold(levels, c.nCells, c.nLowest, c.nBlankCells, context), c.nThreshold);
    }
}
