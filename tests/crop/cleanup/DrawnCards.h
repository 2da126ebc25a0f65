// Cards for the tests of the clean-up.
#pragma once

#include "support/Pages.h"

#include <cmath>

// An identity card of 3.14 x 1.89 inches at 200 dpi, with what the finder knows it by, in a gray pouch.
constexpr int ID_CARD_WIDTH = 628, ID_CARD_HEIGHT = 378;

inline DrawnPage IDCardInPouch(bool bFront, int x = 40, int y = 30)
{
    DrawnPage page(ID_CARD_WIDTH + 80, ID_CARD_HEIGHT + 70, Format::RGB, 130, 200);
    const auto fill = [&](int nLeft, int nTop, int nRight, int nBottom, Colour colour) { // hundredths of an inch
        page.Fill(x + 2 * nLeft, y + 2 * nTop, 2 * (nRight - nLeft), 2 * (nBottom - nTop), colour);
    };
    const Colour red(210, 40, 40), green(30, 130, 60);
    fill(0, 0, 314, 189, {235, 215, 190});
    if (bFront) {
        fill(32, 10, 58, 26, red);
        fill(106, 10, 140, 26, red);
        fill(6, 26, 58, 42, red);
        fill(220, 160, 306, 176, red);
    } else {
        fill(26, 158, 187, 184, 15);
        fill(206, 174, 280, 184, green);
    }
    return page;
}

// Clockwise, by a quarter.
inline DrawnPage TurnedPage(const DrawnPage &page)
{
    DrawnPage turned(page.Height(), page.Width(), page.View().format, {}, page.ni.InImage.XRes);
    for (int y = 0; y < page.Height(); ++y)
        for (int x = 0; x < page.Width(); ++x)
            turned.Set(page.Height() - 1 - y, x, page.At(x, y));
    return turned;
}

// Corners by their bits: 1 top left, 2 top right, 4 bottom left, 8 bottom right. isMissing gets the distances from the
// two edges, up to nSize.
template <class Shape>
void TakeCorners(DrawnPage &page, unsigned unCorners, int nSize, Shape isMissing, Colour backing = 20)
{
    for (int n = 0; n < 4; ++n)
        for (int y = 0; y < nSize && (unCorners >> n & 1); ++y)
            for (int x = 0; x < nSize; ++x)
                if (isMissing(x, y))
                    page.Set(n % 2 ? page.Width() - 1 - x : x, n / 2 ? page.Height() - 1 - y : y, backing);
}

inline void RoundCorners(DrawnPage &page, unsigned unCorners, int nRadius)
{
    TakeCorners(page, unCorners, nRadius, [&](int x, int y) { return std::hypot(nRadius - x, nRadius - y) > nRadius; });
}

inline void FoldCorners(DrawnPage &page, unsigned unCorners, int nLeg, Colour backing = 20)
{
    TakeCorners(
        page, unCorners, nLeg, [&](int x, int y) { return x + y < nLeg; }, backing);
}
