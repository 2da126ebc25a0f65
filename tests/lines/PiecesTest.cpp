#include "LabelMap.h"
#include "lines/analysis/Analysis.h"

#include <gtest/gtest.h>

using namespace lines;

namespace
{
// Makes an object of all that hangs on the seed, marks its lines, and tells how many more pixels the pieces remove.
template <class DrawLines> long RemovedWithPieces(LabelMap &map, WTPoint seed, int nAngles, DrawLines drawLines)
{
    FLRBlockList shortLines;
    FLRAnalysis analysis(map.page, shortLines);
    analysis.object = map.ObjectAt(seed.x, seed.y);
    analysis.object.iNumOfAngles = nAngles;
    analysis.work.iSavedA = 3;
    drawLines(REMOVED_LINE);
    const long nOfLines = map.Count(REMOVED_LINE);
    FLRAnalysePartialObject(analysis);
    return map.Count(REMOVED_LINE) - nOfLines;
}
} // namespace

// A thin piece between two removed lines is removed too. At the next direction only a speck is left in its box, and
// passes for a bit of a line that stays. That label must not run from the piece's seed through all that was removed.
TEST(FormLinePieces, AreRelabelledOnlyOnce)
{
    LabelMap map(220, 220, {.byRemoveMode = REMOVE_HORIZONTAL_LINES});
    const auto drawLines = [&](std::uint8_t byLabel) {
        map.Fill(50, 20, 3, 180, byLabel)
            .Fill(153, 20, 3, 180, byLabel)
            .Fill(73, 93, 1, 7, byLabel)
            .Fill(70, 99, 3, 1, byLabel);
    };
    drawLines(UNVISITED);
    map.Fill(53, 100, 100, 3).Fill(53, 93, 3, 7); // the piece, with a hook that makes its box higher
    map.Fill(70, 92, 3, 7);                       // the speck, in a corner of removed pixels
    map.Fill(70, 85, 1, 1, KEPT_INK);             // ink near it, so that it is left alone

    EXPECT_EQ(RemovedWithPieces(map, {50, 20}, 3, drawLines), 3 * 100 + 3 * 7);
    EXPECT_EQ(map.Count(KEPT_LINE), 0);
}

// Each hangs on the upper of two level lines, 100 pixels apart, that are marked already and joined at their left.
TEST(FormLinePieces, GoWhereTheyAreLineAndStayWhereTheyAreWriting)
{
    struct Bar {
        int x, y, nWidth, nHeight;
    };
    const struct {
        const char *szName;
        std::vector<Bar> bars;
        bool bGoes, bInkNearby = false;
    } CASES[] = {
        {"a bump of the line", {{100, 53, 5, 4}}, true},
        {"a dot of the writing beside it", {{100, 53, 5, 4}}, false, true},
        {"a stroke from line to line", {{100, 53, 3, 100}}, true},
        {"a bar from line to line", {{100, 53, 16, 100}}, false},
        {"a stroke that ends between them", {{100, 53, 3, 90}}, false},
        {"a letter", {{90, 53, 4, 40}, {120, 53, 4, 40}, {90, 70, 34, 4}}, false},
        {"a ladder", {{60, 53, 3, 100}, {100, 53, 3, 100}, {140, 53, 3, 100}, {60, 100, 83, 3}}, true},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        LabelMap map(220, 220);
        const auto drawLines = [&](std::uint8_t byLabel) {
            map.Fill(20, 50, 180, 3, byLabel).Fill(20, 153, 180, 3, byLabel).Fill(20, 53, 3, 100, byLabel);
        };
        drawLines(UNVISITED);
        const long nOfLines = map.Count(UNVISITED);
        for (const Bar &bar : c.bars)
            map.Fill(bar.x, bar.y, bar.nWidth, bar.nHeight);
        const long nOfPiece = map.Count(UNVISITED) - nOfLines;
        if (c.bInkNearby)
            map.Fill(100, 60, 4, 4, KEPT_INK);
        EXPECT_EQ(RemovedWithPieces(map, {20, 50}, 2, drawLines), c.bGoes ? nOfPiece : 0);
    }
}
