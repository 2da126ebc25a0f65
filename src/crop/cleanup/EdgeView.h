// A page as seen from one of its edges or corners, so that one piece of code serves all four; and the ways in which
// the clean-up weighs a colour.
#pragma once

#include "crop/cleanup/Cleanup.h"
#include "crop/engine/Common.h"
#include "crop/samples/Pixels.h"

namespace crop
{
constexpr int LOWEST_CLEANUP_DPI = 50;

// Positions run along an edge, depths from it into the page.
template <class Byte> struct EdgeView {
    Byte *pOrigin = nullptr;
    std::ptrdiff_t nAlongStep = 0, nInwardStep = 0;
    int nLength = 0, nDepth = 0;
    PixelLayout layout = {};

    Byte *At(int i, int k) const { return pOrigin + i * nAlongStep + k * nInwardStep; }
    bool IsColor() const { return layout.nBits > 8; }
    // A gray pixel gives its level in all three channels.
    Rgb ColorAt(int i, int k) const
    {
        const Byte *p = At(i, k);
        return {p[layout.nRed], p[layout.nGreen], p[layout.nBlue]};
    }

    // From the other end of the same edge, and from the opposite edge.
    EdgeView Reversed() const { return {At(nLength - 1, 0), -nAlongStep, nInwardStep, nLength, nDepth, layout}; }
    EdgeView Opposite() const { return {At(0, nDepth - 1), nAlongStep, -nInwardStep, nLength, nDepth, layout}; }
};

// Left to right, or top to bottom.
template <class Byte> EdgeView<Byte> ViewFromSide(const PageView<Byte> &page, CDCBorder side)
{
    const PixelLayout layout = LayoutOf(page.format);
    const int nPixel = page.PixelBytes(), nLine = page.nBytesPerLine;
    const auto near = IsTopOrBottom(side)
                          ? EdgeView<Byte>{page.pPixels, nPixel, nLine, page.nWidth, page.nHeight, layout}
                          : EdgeView<Byte>{page.pPixels, nLine, nPixel, page.nHeight, page.nWidth, layout};
    return side == CDC_TOP || side == CDC_LEFT ? near : near.Opposite();
}

enum PageCorner { CORNER_TOP_LEFT, CORNER_TOP_RIGHT, CORNER_BOTTOM_LEFT, CORNER_BOTTOM_RIGHT, PAGE_CORNERS };

// Along the top or the bottom edge, away from the corner.
template <class Byte> EdgeView<Byte> ViewFromCorner(const PageView<Byte> &page, int nCorner)
{
    const EdgeView<Byte> view = ViewFromSide(page, nCorner < CORNER_BOTTOM_LEFT ? CDC_TOP : CDC_BOTTOM);
    return nCorner % 2 ? view.Reversed() : view;
}

template <class Length> constexpr Length BandAt(const EdgeBands<Length> &bands, CDCBorder side)
{
    return side == CDC_TOP ? bands.top : side == CDC_LEFT ? bands.left : side == CDC_RIGHT ? bands.right : bands.bottom;
}

// The gray level of a colour that a caller has named.
constexpr int GrayOfPaint(const Rgb &color)
{
    return cdcGrayOfFill(color.byRed, color.byGreen, color.byBlue);
}

// The luminance of a pixel. A gray pixel keeps its level.
constexpr int LevelOfPixel(const Rgb &color)
{
    return (612 * color.byRed + 1202 * color.byGreen + 233 * color.byBlue + 1024) >> 11;
}

template <class Byte> int LevelAt(const EdgeView<Byte> &view, int i, int k)
{
    return view.IsColor() ? LevelOfPixel(view.ColorAt(i, k)) : *view.At(i, k);
}

// The bytes of one pixel in that colour; a fourth byte is 0.
inline std::array<std::uint8_t, 4> PixelOfPaint(const Rgb &color, Format format)
{
    const PixelLayout layout = LayoutOf(format);
    std::array<std::uint8_t, 4> abyPixel = {};
    if (layout.nBits <= 8) {
        abyPixel[0] = std::uint8_t(GrayOfPaint(color));
    } else {
        abyPixel[layout.nRed] = color.byRed;
        abyPixel[layout.nGreen] = color.byGreen;
        abyPixel[layout.nBlue] = color.byBlue;
    }
    return abyPixel;
}

struct ColorSum {
    std::int64_t allSum[3] = {};
    std::int64_t llCount = 0;

    void Add(const Rgb &color)
    {
        allSum[0] += color.byRed;
        allSum[1] += color.byGreen;
        allSum[2] += color.byBlue;
        ++llCount;
    }
    Rgb Mean() const
    {
        const auto mean = [&](int c) { return std::uint8_t(RoundedMean(allSum[c], llCount)); };
        return {mean(0), mean(1), mean(2)};
    }
};

// Sums the pixels whose luminance is at least nLeastLevel.
inline ColorSum SumOfPixels(const ConstPage &page, int nLeastLevel = 0)
{
    const EdgeView<const std::uint8_t> view = ViewFromSide(page, CDC_TOP);
    ColorSum sum;
    for (int y = 0; y < page.nHeight; ++y)
        for (int x = 0; x < page.nWidth; ++x)
            if (LevelAt(view, x, y) >= nLeastLevel)
                sum.Add(view.ColorAt(x, y));
    return sum;
}
} // namespace crop
