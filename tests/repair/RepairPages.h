// Pages that need repair, for the tests and the benchmarks.
#pragma once

#include "support/Pages.h"

#include <algorithm>
#include <cmath>

// A slot whose round ends lie dx and dy from each other; with neither, a round hole. (x, y) is its top left corner.
inline void Punch(DrawnPage &page, int x, int y, int nDiameter, Colour backing, int dx = 0, int dy = 0)
{
    const double dRadius = nDiameter / 2.0;
    for (int j = 0; j < nDiameter + dy; ++j)
        for (int i = 0; i < nDiameter + dx; ++i) {
            const double dX = i + 0.5 - dRadius, dY = j + 0.5 - dRadius;
            if (std::hypot(dX - std::clamp<double>(dX, 0, dx), dY - std::clamp<double>(dY, 0, dy)) <= dRadius)
                page.Set(x + i, y + j, backing);
        }
}

// Darkens the page towards a line through its middle, to 45 % on it.
inline DrawnPage WithBindingShadow(DrawnPage page, bool bVertical, double dSlope = 0)
{
    const double dReach = 0.4 * page.ni.InImage.XRes;
    for (int y = 0; y < page.Height(); ++y)
        for (int x = 0; x < page.Width(); ++x) {
            const double dX = x - page.Width() / 2, dY = y - page.Height() / 2;
            const double dLight =
                1 - 0.55 * std::exp(-std::abs(bVertical ? dX - dSlope * dY : dY - dSlope * dX) / dReach);
            const Colour c = page.At(x, y);
            page.Set(x, y, {int(c.byRed * dLight), int(c.byGreen * dLight), int(c.byBlue * dLight)});
        }
    return page;
}

// Red lies half a pixel to the right, and blue half a pixel to the left.
inline DrawnPage OutOfRegister(const DrawnPage &page)
{
    DrawnPage shifted = page;
    for (int y = 0; y < page.Height(); ++y)
        for (int x = 1; x < page.Width() - 1; ++x) {
            const Colour c = page.At(x, y);
            shifted.Set(
                x, y, {(c.byRed + page.At(x - 1, y).byRed) / 2, c.byGreen, (c.byBlue + page.At(x + 1, y).byBlue) / 2});
        }
    return shifted;
}
