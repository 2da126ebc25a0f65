// The erosion of one side's dark border. It is planned on the page as it came, and painted once all four sides are
// planned: so no side sees the paint of another, and the page needs no copy.
#pragma once

#include "crop/cleanup/EdgeView.h"

#include <cstdlib>

namespace crop
{
// What becomes of one position along the side.
struct BorderStroke {
    int nOutside = 0; // pixels that the mask shows to lie outside the document
    int nBorder = 0;  // depth of the dark border; below 1 for none
    int nPainted = 0;
    bool bHasColor = false;
    Rgb color = {};
};

struct SideErosion {
    EdgeView<std::uint8_t> view;
    bool bTopOrBottom = false;
    int nDpiAlong = 0, nDpiInward = 0;
    double dDeepest = 0;     // inches
    bool bSeekBorder = true; // else only what lies outside the document is painted
    bool bStrong = false, bUnlimited = false;
    int nThreshold = 0; // the darkest level of paper
    Buffer<BorderStroke> strokes;

    int Along(double dInches) const { return rd(nDpiAlong * dInches); }
    int Inward(double dInches) const { return rd(nDpiInward * dInches); }
};

// How far a pixel is from gray: Cb and Cr, 0 for none.
struct PixelChroma {
    int nBlue, nRed;

    int Greater() const { return std::max(std::abs(nBlue), std::abs(nRed)); }
    int Sum() const { return std::abs(nBlue) + std::abs(nRed); }
};

constexpr PixelChroma ChromaOfPixel(const Rgb &color)
{
    const int nLevel = LevelOfPixel(color);
    return {(1155 * (color.byBlue - nLevel) + 1024) >> 11, (1460 * (color.byRed - nLevel) + 1024) >> 11};
}

// The chroma from which a dark pixel is print or coloured paper and not shadow: nSum for Cb and Cr together, nSingle
// for either of them.
struct ChromaLimits {
    int nSum, nSingle;
};

constexpr int DEEP_DARK_BELOW = 64;

constexpr ChromaLimits ChromaLimitsAt(int nLevel, bool bStrong)
{
    if (nLevel < DEEP_DARK_BELOW)
        return bStrong ? ChromaLimits{64, 48} : ChromaLimits{48, 40};
    return bStrong ? ChromaLimits{80, 64} : ChromaLimits{72, 56};
}

// How many pixels from the edge on, at most nMost, lie outside the document at a position. In a mask these are the
// pixels that equal OUT_PADDING or, for OUT_BACKING, that have its bit and are not OUT_DOCUMENT. In an infrared image
// they are at least as bright as the threshold.
int cdcDetectOutOfImage(const EdgeView<const std::uint8_t> &mask, int i, std::uint8_t byMark, int nMost);
int cdcDetectOutOfIRImage(const EdgeView<const std::uint8_t> &infrared, int i, std::uint8_t byThreshold, int nMost);

// How deep the dark pixels reach at a position, looking no further than a little beyond nLimit.
int MeasureDarkDepth(const SideErosion &side, int i, int nLimit);

// A side is planned by FindBorderDepths, which sets nBorder and is false when there is no memory, and then by one of
// the two functions that choose the colour.
bool FindBorderDepths(SideErosion &side);
void ChooseOneColor(SideErosion &side, const Rgb &color);
void ChoosePaperBeside(SideErosion &side);

// The top and the bottom border are painted before the left and the right one.
void PaintBorder(const PerBorder<SideErosion> &sides, CDCBorder which, BorderPaint paint);
} // namespace crop
