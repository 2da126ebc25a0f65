// Pages with print that the orientation engine can read, drawn from the outlines of its own templates.
#pragma once

#include "analysis/orientation/blocks/BlockInk.h"
#include "analysis/orientation/blocks/BlockReader.h"
#include "analysis/orientation/glyphs/GlyphOutlines.h"
#include "image/scale/Rotate.h"
#include "support/Pages.h"

#include <algorithm>

using namespace orientation;

// Filled, 28 x 36 pixels. Holes are not drawn.
inline void DrawGlyph(DrawnPage &page, int xLeft, int yTop, std::string_view name, Colour ink = 30)
{
    const GlyphOutline &glyph = *std::ranges::find(GLYPH_OUTLINES, name, &GlyphOutline::name);
    for (int y = 0; y < 36; ++y)
        for (int x = 0; x < 28; ++x) {
            // The centre of the pixel in the units of the outline, which run from 0 to 99: column
            // 0 becomes 1.77 and column 27 becomes 97.23.
            const double dX = (x + 0.5) * 99 / 28, dY = (y + 0.5) * 99 / 36;
            bool bInside = false;
            // Counts the edges that lie to the right of the point; an odd number means inside. j
            // trails i and starts at the last corner, which closes the outline. A level edge fails
            // the comparison of heights, so the division never meets a zero.
            for (int i = 0, j = OUTLINE_POINTS - 1; i < OUTLINE_POINTS; j = i++)
                if ((glyph.y[i] > dY) != (glyph.y[j] > dY))
                    bInside ^=
                        dX < glyph.x[i] + (dY - glyph.y[i]) * (glyph.x[j] - glyph.x[i]) / (glyph.y[j] - glyph.y[i]);
            if (bInside)
                page.Set(xLeft + x, yTop + y, ink);
        }
}

// Lines of eight characters.
inline DrawnPage &Letter(DrawnPage &page, int xLeft, int yTop, int nLines, Colour ink = 30)
{
    // Five names for eight places in a line, so the lines differ: the second begins with NAMES[8 %
    // 5], the r.
    constexpr std::string_view NAMES[] = {"NUM_2_ARIAL", "ENG_F_ARIAL", "ENG_h_ARIAL", "ENG_r_ARIAL", "ENG_k_ARIAL"};
    for (int i = 0; i < 8 * nLines; ++i)
        DrawGlyph(page, xLeft + i % 8 * 36, yTop + i / 8 * 70, NAMES[i % std::size(NAMES)], ink);
    return page;
}

inline DrawnPage LetteredPage(Format format = Format::GRAY, Colour paper = 240, Colour ink = 30)
{
    DrawnPage page(400, 320, format, paper);
    return Letter(page, 50, 40, 4, ink);
}

inline DrawnPage TurnedClockwise(const DrawnPage &page, int nDegrees)
{
    Result result;
    Page turned;
    // The rotation is asked for the rest of the circle: 90 is passed as 270, and the remainder
    // keeps 0 from becoming 360.
    RotateImageRightAngle(page.View(), &result.pDes, (360 - nDegrees) % 360 * ANGLE_CODES_PER_DEGREE, &turned);
    return DrawnPage(turned, page.ni.InImage.XRes);
}

// The characters of one block of a page, as its own band shows them.
struct ReadBlock : BlockReader {
    bool bUsable;

    explicit ReadBlock(const DrawnPage &page, AOPBlock block = {0, 0, false, false})
    {
        const PageToRead source{page.View(), page.ni.InImage.XRes, {{0, 0, page.Width() - 1, page.Height() - 1}, {}}};
        // Has to come before Read, which gets the block as this call leaves it.
        AOPBlockThresholds(source.page, ScaleOfResolution(source.nDpi), block);
        bUsable = Prepare() && Read(source, block, block.band);
    }
};
