#include "LabelMap.h"
#include "lines/analysis/Analysis.h"

#include <gtest/gtest.h>

using namespace lines;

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

    FLRBlockList shortLines;
    FLRAnalysis analysis(map.page, shortLines);
    analysis.object = map.ObjectAt(50, 20);
    analysis.object.iNumOfAngles = 3;
    analysis.work.iSavedA = 3;
    drawLines(REMOVED_LINE);
    const long nOfLines = map.Count(REMOVED_LINE);

    FLRAnalysePartialObject(analysis);
    EXPECT_EQ(map.Count(REMOVED_LINE), nOfLines + 3 * 100 + 3 * 7);
    EXPECT_EQ(map.Count(KEPT_LINE), 0);
}
