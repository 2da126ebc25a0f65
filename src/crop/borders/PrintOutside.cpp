// White paper on a backing that is as light has no edge to be found. The searches then stop at print, mostly at the
// outermost lines or columns of a text, and a page number may stand further out still. But a light backing holds no
// print. So every patch of ink outside the borders belongs to the sheet.
//
// Ink is a third darker than the backing, and near a border, where the sheet's own shadow may lie, half as light. Less
// than a square millimetre of it is dust. What is dark without a gap to the rim of the scan is the end of the backing,
// a stripe or a streak. And where the edge map has no marks, the sheet before or the next one was wiped from it. A hair
// passes for print, and the page then keeps the backing up to it.
#include "crop/borders/PrintOutside.h"

#include "crop/edges/Edges.h"

#include <cstdlib>

namespace crop
{
namespace
{

constexpr int PATCH_REACH = 4, LEAST_PATCH = 12; // samples: round one of them, and of ink among these
constexpr int SHADOW_REACH = 10;                 // samples outside a border

// How far ink reaches in from the rim of the scan without a gap: at the top and bottom for each column, at the sides
// for each row. Measured once, since it would take seconds to look from every sample of a long stripe.
using InkAtRim = PerBorder<Buffer<int>>;

bool MeasureInkAtRim(const ConstPage &luminance, int nInkBelow, InkAtRim &ink)
{
    const int nWidth = luminance.nWidth, nHeight = luminance.nHeight, nStride = luminance.nBytesPerLine;
    for (const CDCBorder border : CDC_BORDERS) {
        const bool bColumns = IsTopOrBottom(border), bFromEnd = border == CDC_RIGHT || border == CDC_BOTTOM;
        const int nLines = bColumns ? nWidth : nHeight, nLength = bColumns ? nHeight : nWidth;
        const std::ptrdiff_t nToNextLine = bColumns ? 1 : nStride, nStep = bColumns ? nStride : 1;
        if (!(ink[border] = MakeBufferRetry<int>(nLines)))
            return false;
        for (int i = 0; i < nLines; ++i) {
            const std::uint8_t *pLine = luminance.pPixels + i * nToNextLine;
            int n = 0;
            while (n < nLength && pLine[(bFromEnd ? nLength - 1 - n : n) * nStep] < nInkBelow)
                ++n;
            ink[border][i] = n;
        }
    }
    return true;
}

struct OutsideSearch {
    ConstPage luminance, edges;
    const PerBorder<SamplePoint> &borders;
    LineShift shift;
    int nInkBelow, nBlackBelow; // levels
    InkAtRim inkAtRim = {};

    bool Holds(SamplePoint at) const
    {
        return at.x >= 0 && at.x < luminance.nWidth && at.y >= 0 && at.y < luminance.nHeight;
    }
    bool IsInk(SamplePoint at) const { return luminance.Row(at.y)[at.x] < nInkBelow; }

    // How far it lies outside each border. Negative inside.
    PerBorder<int> Beyond(SamplePoint at) const
    {
        const auto below = [&](SamplePoint point) { return at.y - point.y - shift(at.x - point.x); };
        const auto rightOf = [&](SamplePoint point) { return at.x - point.x + shift(at.y - point.y); };
        return {-below(borders[CDC_TOP]), -rightOf(borders[CDC_LEFT]), rightOf(borders[CDC_RIGHT]),
                below(borders[CDC_BOTTOM])};
    }

    bool IsDust(SamplePoint at) const
    {
        int nInk = 0;
        for (int dy = -PATCH_REACH; dy <= PATCH_REACH; ++dy)
            for (int dx = -PATCH_REACH; dx <= PATCH_REACH; ++dx)
                nInk += Holds({at.x + dx, at.y + dy}) && IsInk({at.x + dx, at.y + dy});
        return nInk < LEAST_PATCH;
    }

    // Looks straight up, left, right and down, but not across the page.
    bool IsJoinedToRim(SamplePoint at, const PerBorder<int> &beyond) const
    {
        const PerBorder<int> toRim = {at.y, at.x, luminance.nWidth - 1 - at.x, luminance.nHeight - 1 - at.y};
        return std::ranges::any_of(CDC_BORDERS, [&](CDCBorder border) {
            const CDCBorder opposite = CDC_BORDERS[CDC_BOTTOM - border]; // as they are numbered
            return beyond[opposite] <= 0 && toRim[border] < inkAtRim[border][IsTopOrBottom(border) ? at.x : at.y];
        });
    }

    // Extends the reach to the print in a part of a row.
    void LookAt(int y, int xFrom, int xTo, PerBorder<int> &reach) const
    {
        const std::uint8_t *pRow = luminance.Row(y);
        if (std::none_of(pRow + xFrom, pRow + xTo, [&](int nLevel) { return nLevel < nInkBelow; }))
            return;
        for (int x = xFrom; x < xTo; ++x) {
            if (pRow[x] >= nInkBelow || !(edges.Row(y)[x] & CELL_ANY_MARK))
                continue;
            const PerBorder<int> beyond = Beyond({x, y});
            if (pRow[x] >= nBlackBelow && *std::ranges::max_element(beyond) <= SHADOW_REACH)
                continue;
            const auto isFurther = [&](CDCBorder border) { return beyond[border] > reach[border]; };
            if (std::ranges::any_of(CDC_BORDERS, isFurther) && !IsDust({x, y}) && !IsJoinedToRim({x, y}, beyond))
                for (const CDCBorder border : CDC_BORDERS)
                    reach[border] = std::max(reach[border], beyond[border]);
        }
    }
};

// The level of the lightest quarter between the borders, which is bare paper also under much print.
int LevelOfPaper(const ConstPage &luminance, const PerBorder<SamplePoint> &borders)
{
    constexpr int STEP = 8;
    const int yEnd = std::min(borders[CDC_BOTTOM].y, luminance.nHeight);
    const int xEnd = std::min(borders[CDC_RIGHT].x, luminance.nWidth);
    std::array<int, 256> histogram = {};
    int nCount = 0;
    for (int y = std::max(borders[CDC_TOP].y, 0); y < yEnd; y += STEP)
        for (int x = std::max(borders[CDC_LEFT].x, 0); x < xEnd; x += STEP, ++nCount)
            ++histogram[luminance.Row(y)[x]];
    int nLevel = 255;
    for (int nLighter = histogram[nLevel]; nLevel > 0 && nLighter <= nCount / 4; nLighter += histogram[nLevel])
        --nLevel;
    return nLevel;
}

} // namespace

bool cdcIsPaperHidden(const CDCSamples &samples, const CDCBacking &backing, const PerBorder<SamplePoint> &borders)
{
    return std::abs(LevelOfPaper(samples.Luminance(), borders) - backing.backgroundVal) < backing.BackgroundLumVDiff;
}

PerBorder<int> cdcReachOfPrint(const CDCSamples &samples, const CDCBacking &backing,
                               const PerBorder<SamplePoint> &borders, const Slant &slant)
{
    const ConstPage luminance = samples.Luminance();
    OutsideSearch search = {luminance,
                            samples.Edges(),
                            borders,
                            LineShift(slant.dSlope),
                            backing.backgroundVal * 2 / 3,
                            backing.backgroundVal / 2};
    PerBorder<int> reach = {};
    if (!MeasureInkAtRim(luminance, search.nInkBelow, search.inkAtRim)) // the analysis fails for want of memory
        return reach;
    // The upright box between the slanted borders is left out.
    const int nWidth = luminance.nWidth, nHeight = luminance.nHeight;
    const int dx = std::abs(search.shift(nHeight)), dy = std::abs(search.shift(nWidth));
    const int xFrom = std::clamp(borders[CDC_LEFT].x + dx, 0, nWidth);
    const int xTo = std::clamp(borders[CDC_RIGHT].x - dx, xFrom, nWidth);
    for (int y = 0; y < nHeight; ++y)
        if (y <= borders[CDC_TOP].y + dy || y >= borders[CDC_BOTTOM].y - dy) {
            search.LookAt(y, 0, nWidth, reach);
        } else {
            search.LookAt(y, 0, xFrom, reach);
            search.LookAt(y, xTo, nWidth, reach);
        }
    for (int &nReach : reach)
        nReach += nReach > 0 ? CDC_PRINT_ROOM : 0;
    return reach;
}
} // namespace crop
