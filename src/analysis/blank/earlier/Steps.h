// The steps of the earlier method. Its pages are gray or RGB, of 200 x 100 pixels at least.
#pragma once

#include "analysis/blank/Job.h"

#include <algorithm>
#include <optional>
#include <span>

namespace blank
{
// Includes its right and bottom.
struct Bounds {
    int nLeft, nTop, nRight, nBottom;

    Bounds operator&(const Bounds &other) const
    {
        return {std::max(nLeft, other.nLeft), std::max(nTop, other.nTop), std::min(nRight, other.nRight),
                std::min(nBottom, other.nBottom)};
    }
    bool operator==(const Bounds &) const = default;
};

inline Bounds BoundsOf(const ConstPage &page)
{
    return {0, 0, page.nWidth - 1, page.nHeight - 1};
}

// The bounds of what is brighter than a dark backing, exact to a thirtieth of the page.
Bounds crop(const ConstPage &page);

// The level that most of the page has.
struct Ground {
    int nLevel;         // -1 where there is no such level
    int nRows;          // above the band of backing that the page ends in
    int nPeakWidth = 0; // 0 where it was not measured
};

Ground find_ground(const ConstPage &page);

// How a page is searched for transitions: drops of brightness, counted in windows.
struct Search {
    ConstPage page;
    Bounds content;
    Ground ground;
    bool bBlackBacking;
    int nWindowWidth, nWindowHeight;
    int nBorder;        // pixels round the page in which the quadrants count nothing
    int nJump;          // from a pixel to the one that it is compared with
    int nDrop;          // that pixel must be darker by more than this, in the sum of its colours
    int nWhitePoint;    // a window of a band is counted when it begins with a darker pixel
    int nLimitPoint;    // paper is brighter
    int nQuadrantLimit; // the densities that mean content
    int nBandLimit;
    int nVerticalLines; // of a quadrant; none when negative

    // In 65536ths of a window.
    std::int64_t Density(std::int64_t llCount) const
    {
        return llCount * 65536 / (std::int64_t(nWindowWidth) * nWindowHeight);
    }
    int Darkest(int x, int y) const { return std::ranges::min(Colours(x, y)); }
    int Brightest(int x, int y) const { return std::ranges::max(Colours(x, y)); }
    bool IsPaper(int x, int y) const { return Brightest(x, y) > nLimitPoint; }
    std::span<const std::uint8_t> Colours(int x, int y) const
    {
        return page.format == Format::GRAY ? std::span(page.Row(y) + x, 1) : std::span(page.Row(y) + 3 * x, 3);
    }
};

template <int BYTES> int SumOfColours(const std::uint8_t *pPixel)
{
    return BYTES == 1 ? pPixel[0] : pPixel[0] + pPixel[1] + pPixel[2];
}

Search PlanSearch(const ConstPage &page, int nDpi, double dUser, int nBacking);

// Searches a band near the bottom and one near the top, from both sides towards the middle.
BlankVerdict SearchBands(const Search &search);

// A quadrant is searched along lines that close in on its corner of the page.
enum class Quadrant { BOTTOM_RIGHT, BOTTOM_LEFT, TOP_LEFT, TOP_RIGHT };
BlankVerdict CountTransitionNumber(const Search &search, Quadrant quadrant);

// What stands out of its surroundings on a gray page, by a measure like the bits of its Group 4 code. Nothing without
// memory.
std::optional<std::int64_t> ContentScore(const ConstPage &gray, int nGroundLevel);
BlankVerdict statistics(const ConstPage &gray, int nGroundLevel);
} // namespace blank
