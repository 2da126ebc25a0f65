// The same paper in pixels of another size.
#pragma once

#include "support/Pages.h"

// Takes the nearest pixels.
inline DrawnPage AtResolution(const DrawnPage &page, int nXRes, int nYRes)
{
    const double dX = double(nXRes) / page.ni.InImage.XRes, dY = double(nYRes) / page.ni.InImage.YRes;
    DrawnPage other(int(page.Width() * dX), int(page.Height() * dY), FormatOfSource(page.ni));
    other.ni.InImage.XRes = std::uint16_t(nXRes);
    other.ni.InImage.YRes = std::uint16_t(nYRes);
    // Centres map to centres: from 300 to 200 dpi, x = 1 reads column int(1.5 / 0.667) = 2. The
    // size was rounded down, so the last centre still falls inside the page.
    for (int y = 0; y < other.Height(); ++y)
        for (int x = 0; x < other.Width(); ++x)
            other.Set(x, y, page.At(int((x + 0.5) / dX), int((y + 0.5) / dY)));
    return other;
}
