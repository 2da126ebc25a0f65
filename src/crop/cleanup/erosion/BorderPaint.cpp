// The colour that goes over a border, and the painting. Where none is given each position takes the paper just behind
// the border, from a small window whose pixels are sorted into two kinds, so that print in it does not tint the paint.
#include "base/Threads.h"
#include "crop/cleanup/erosion/SideErosion.h"
#include "crop/Grain.h"

namespace crop
{
namespace
{
constexpr int SAME_PAPER_WITHIN = 48; // levels, in each channel
constexpr int LEAST_PAPER_PERCENT = 20;

struct PaperKind : ColorSum {
    Rgb first = {};

    bool Takes(const Rgb &color)
    {
        if (llCount == 0)
            first = color;
        if (std::max({std::abs(color.byRed - first.byRed), std::abs(color.byGreen - first.byGreen),
                      std::abs(color.byBlue - first.byBlue)}) >= SAME_PAPER_WITHIN)
            return false;
        Add(color);
        return true;
    }
};

struct Samples {
    PaperKind first, second;
    ColorSum dark;
    std::int64_t llCount = 0;
};

// A shadow is dark and has no colour. A dark pixel with colour counts as paper.
bool IsShadow(const SideErosion &side, const Rgb &color)
{
    const int nLevel = LevelOfPixel(color);
    return nLevel < side.nThreshold && ChromaOfPixel(color).Greater() < ChromaLimitsAt(nLevel, side.bStrong).nSingle;
}

// One pixel more than the border, for its soft edge.
int DepthToPaint(const SideErosion &side, int i)
{
    return std::min(side.strokes[i].nBorder + 1, side.view.nDepth);
}

template <bool bColor>
void TakeSamples(const SideErosion &side, int i, int nFrom, int nTo, bool bCountDark, Samples &samples)
{
    const int nMostChroma = ChromaLimitsAt(DEEP_DARK_BELOW, side.bStrong).nSum; // of a second kind of paper
    for (int k = nFrom; k <= nTo; ++k) {
        const int nByte = *side.view.At(i, k);
        const Rgb color = bColor ? side.view.ColorAt(i, k) : RgbOfLevel(nByte);
        ++samples.llCount;
        if (bColor ? IsShadow(side, color) : nByte < side.nThreshold) {
            if (bCountDark)
                samples.dark.Add(color);
        } else if (!samples.first.Takes(color) &&
                   (samples.second.llCount > 0 || ChromaOfPixel(color).Sum() < nMostChroma)) {
            samples.second.Takes(color);
        }
    }
}

template <bool bColor> Samples SampleBehindBorder(const SideErosion &side, int i)
{
    const int nPainted = DepthToPaint(side, i), nReach = side.Along(0.04) - 1, nLastDepth = side.view.nDepth - 1;
    const int nFrom = std::min(nPainted + side.Inward(0.01), nLastDepth);
    const int nTo = std::min(nFrom + side.Inward(0.04), nLastDepth);
    Samples samples;
    TakeSamples<bColor>(side, i, nFrom, nTo, true, samples);
    for (int j = std::max(i - nReach, 0); j <= std::min(i + nReach, side.view.nLength - 1); ++j)
        if (j != i && side.strokes[j].nBorder > 0)
            TakeSamples<bColor>(side, j, nFrom + std::max(side.strokes[j].nBorder - nPainted, 0), nTo, bColor, samples);
    return samples;
}

void ChooseFromSamples(const SideErosion &side, int i)
{
    BorderStroke &stroke = side.strokes[i];
    const Samples samples =
        side.view.IsColor() ? SampleBehindBorder<true>(side, i) : SampleBehindBorder<false>(side, i);
    const ColorSum &paper = samples.first.llCount >= samples.second.llCount ? samples.first : samples.second;
    const bool bPaper = paper.llCount >= std::max<std::int64_t>(samples.llCount * LEAST_PAPER_PERCENT / 100, 1);
    stroke.bHasColor = bPaper || (samples.dark.llCount > 0 && (i == 0 || stroke.nOutside > 0));
    if (stroke.bHasColor)
        stroke.color = bPaper ? paper.Mean() : samples.dark.Mean();
}

// Where print covers the window, the paint of the positions before goes on.
void ChooseFromBefore(const SideErosion &side, int i)
{
    if (i == 0 || side.strokes[i - 1].nBorder < 1)
        return;
    Rgb color = side.strokes[i - 1].color;
    if (!side.view.IsColor())
        for (int j = std::max(i - side.Along(0.02), 0); j < i; ++j)
            color = RgbOfLevel(std::max(color.byRed, side.strokes[j].color.byRed));
    if (IsShadow(side, color))
        return;
    side.strokes[i].color = color;
    side.strokes[i].bHasColor = true;
}

// Whether the top or the bottom border covers this pixel of a left or right one, and is the shallower of the two there.
// Then it has found the edge of the paper, while the other runs along in the dark and has no paper beside it.
bool IsPaintedByShallower(const PerBorder<SideErosion> &sides, CDCBorder which, int i, int k)
{
    const SideErosion &side = sides[which];
    const int x = which == CDC_LEFT ? k : side.view.nDepth - 1 - k, nPainted = side.strokes[i].nPainted;
    const auto isPaintedBy = [&](CDCBorder end, int nDepth) {
        const int nPaintedThere = sides[end].strokes[x].nPainted;
        return nDepth < nPaintedThere && nPaintedThere < nPainted;
    };
    return isPaintedBy(CDC_TOP, i) || isPaintedBy(CDC_BOTTOM, side.view.nLength - 1 - i);
}
} // namespace

void ChooseOneColor(SideErosion &side, const Rgb &color)
{
    for (int i = 0; i < side.view.nLength; ++i) {
        BorderStroke &stroke = side.strokes[i];
        stroke.color = color;
        stroke.nPainted = stroke.nBorder > 0 ? DepthToPaint(side, i) : 0;
    }
}

void ChoosePaperBeside(SideErosion &side)
{
    ForRows(side.view.nLength, [&](int i) {
        if (side.strokes[i].nBorder > 0)
            ChooseFromSamples(side, i);
    });
    for (int i = 0; i < side.view.nLength; ++i) {
        BorderStroke &stroke = side.strokes[i];
        if (stroke.nBorder > 0 && !stroke.bHasColor)
            ChooseFromBefore(side, i);
        // A dark colour would be no better than the border: it only replaces what is no part of the scan.
        if (stroke.bHasColor)
            stroke.nPainted = LevelOfPixel(stroke.color) < side.nThreshold ? stroke.nOutside : DepthToPaint(side, i);
    }
}

void PaintBorder(const PerBorder<SideErosion> &sides, CDCBorder which, BorderPaint paint)
{
    const SideErosion &side = sides[which];
    const bool bGrain = paint != BorderPaint::GIVEN_COLOR;
    const bool bMayYield = paint == BorderPaint::PAPER_BESIDE && !side.bTopOrBottom; // else it is all one colour
    ForRows(side.view.nLength, [&](int i) {
        const EdgeView<std::uint8_t> view = side.view;
        const BorderStroke stroke = side.strokes[i];
        for (int k = 0; k < stroke.nPainted; ++k) {
            if (bMayYield && IsPaintedByShallower(sides, which, i, k))
                continue;
            const int nGrain = bGrain ? GrainAt(i, k, which) : 0;
            std::uint8_t *pPixel = view.At(i, k);
            pPixel[view.layout.nRed] = WithGrain(stroke.color.byRed, nGrain);
            pPixel[view.layout.nGreen] = WithGrain(stroke.color.byGreen, nGrain);
            pPixel[view.layout.nBlue] = WithGrain(stroke.color.byBlue, nGrain);
        }
    });
}
} // namespace crop
