/*
 * Checks when PaintOverStreaks removes a vertical line from reduced samples and when it must leave
 * it. Each case draws a backing and a sheet, keeps a copy as clean, adds the line and keeps a copy
 * as dirty. The samples, changed in place, must then equal one of the two to the last pixel, so a
 * half removed line fails as well.
 */
#include "crop/samples/Streaks.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

using namespace crop;

// What looks like a streak but may belong to a sheet.
TEST(Streaks, LeaveTheLinesOfASheetAlone)
{
    constexpr int WIDTH = 400, HEIGHT = 500;
    constexpr struct {
        const char *szName;
        int nBacking, nSheet, yFirst, nRows, nWidth;
        bool bPaintedOver;
        int nSlant = 0, nSheetHeight = 400;
        int nLighterRows = 0, xLighter = 0; // at the end of the scan, from this column on
    } LINES[] = {
        {"dirt on gray", 120, 230, 0, HEIGHT, 3, true},
        {"dirt beside a sheet that shows on white", 240, 180, 0, HEIGHT, 3, true},
        {"a rule on white paper that may fill the scan", 240, 240, 0, HEIGHT, 3, false},
        {"the edge of a sheet as gray as the backing", 120, 120, 20, HEIGHT - 40, 1, false},
        {"a narrow sheet", 20, 20, 0, HEIGHT, 80, false},
        {"the side of a sheet that fills the scan", 120, 230, 0, HEIGHT, 3, false, 4},
        {"a line on a sheet as gray as the backing", 120, 120, 0, HEIGHT, 3, false},
        {"a line beside a sheet that leaves no end free", 120, 230, 0, HEIGHT, 3, false, 0, 500},
        {"the edge of a sheet on an uneven backing", 180, 230, 20, HEIGHT - 40, 1, false, 0, 400, 10},
        {"the edge of a sheet, with some noise below it", 180, 230, 20, HEIGHT - 40, 1, false, 0, 400, 1, 60},
    };
    for (const auto &c : LINES) {
        SCOPED_TRACE(c.szName);
        CDCBacking backing;
        backing.nDoGetBackground = true;
        backing.backgroundVal = c.nBacking;
        backing.BackgroundLumDiff = 16;
        DrawnPage samples(WIDTH, HEIGHT, Format::GRAY, c.nBacking, 100);
        samples.Fill(200, (HEIGHT - c.nSheetHeight) / 2, 150, c.nSheetHeight, c.nSheet);
        // Comes before the copy, as it belongs to the clean page. The added 20 is more than the
        // BackgroundLumDiff of 16. From column 60 on the area is wider than the page, so Fill has
        // to cut it at the edge.
        samples.Fill(c.xLighter, HEIGHT - c.nLighterRows, WIDTH, c.nLighterRows, c.nBacking + 20);
        const DrawnPage clean = samples;
        for (int y = 0; y < c.nRows; ++y)
            samples.Fill(60 + c.nSlant * y / c.nRows, c.yFirst + y, c.nWidth, 1, 70);
        const DrawnPage dirty = samples;
        EXPECT_EQ(PaintOverStreaks(samples.View(), {}, backing), MSG_SUCCESS);
        EXPECT_TRUE(SamePixels(samples.View(), (c.bPaintedOver ? clean : dirty).View()));
    }
}

TEST(Streaks, OfColourAloneGoTooAndNoneSpreadsOverTheNext)
{
    CDCBacking backing;
    backing.nDoGetBackground = true;
    backing.backgroundVal = 20;
    backing.BackgroundLumDiff = 16;
    backing.BackgroundChrDiff = 20;
    DrawnPage luminance(400, 500, Format::GRAY, 20, 100), chroma(400, 500, Format::GRAY, 0, 100);
    luminance.Fill(200, 50, 150, 400, 230);
    const DrawnPage clean = chroma;
    // Just column 1 is clean between the first two streaks. If one were filled from the other, 40
    // would remain where the clean page has 0. Luminance shows none of the three.
    chroma.Fill(0, 0, 1, 500, 40).Fill(2, 0, 2, 500, 40).Fill(60, 0, 3, 500, 40);
    EXPECT_EQ(PaintOverStreaks(luminance.View(), chroma.View(), backing), MSG_SUCCESS);
    EXPECT_TRUE(SamePixels(chroma.View(), clean.View()));
}
