// The steps that lift the shadow of a binding. All but the last work on a gray copy of the page of at most 100 dpi.
#pragma once

#include "image/maps/SketchContour.h"
#include "image/Page.h"

#include <optional>

namespace books
{
// The line nA x + nB y + nC = 0, which crosses the image from one edge to the opposite one. A step is written once for
// both directions, with places along the binding and across it.
struct BSCBindingLine {
    std::int32_t nA, nB, nC;
    bool bVertical; // from the top to the bottom: the pages lie side by side

    std::int64_t ValueAt(SCPoint point) const { return std::int64_t(nA) * point.x + std::int64_t(nB) * point.y + nC; }
    // Where the line lies across, at a place along it.
    std::int64_t Across(std::int64_t llAlong) const
    {
        return bVertical ? -((nB * llAlong + nC) / nA) : -((nA * llAlong + nC) / nB);
    }
    SCPoint PointAt(int nAlong) const { return PointOf(bVertical, nAlong, int(Across(nAlong))); }
    bool operator==(const BSCBindingLine &) const = default;

    static SCPoint PointOf(bool bVertical, int nAlong, int nAcross)
    {
        return bVertical ? SCPoint{nAcross, nAlong} : SCPoint{nAlong, nAcross};
    }
};

inline int LengthAlong(const ConstPage &page, bool bVertical)
{
    return bVertical ? page.nHeight : page.nWidth;
}

inline int LengthAcross(const ConstPage &page, bool bVertical)
{
    return bVertical ? page.nWidth : page.nHeight;
}

std::optional<BSCBindingLine> BSCFindBindingLine(const ConstPage &gray);

// A slower finder that asks for more evidence; no request uses it. Nothing also without memory.
std::optional<BSCBindingLine> BSCFindBindingLineByRuns(const ConstPage &gray);

// The bits of the mask.
constexpr std::uint8_t BEYOND_BINDING = 1; // below the line or right of it
constexpr std::uint8_t VISITED = 64;
constexpr std::uint8_t BARRIER = 128; // print, or whatever else is no open paper

// The edges of the print as BARRIER, and the side of each pixel. False without memory.
PageBuffer MakeEdgeSideMask(const ConstPage &gray, const BSCBindingLine &line);

// A factor for the brightness of each pixel.
struct GainMap {
    static constexpr std::uint32_t UNCHANGED = 1024;

    Buffer<std::uint32_t> gains; // at most 255 times UNCHANGED
    int nWidth = 0, nHeight = 0;

    explicit operator bool() const { return bool(gains); }
    std::uint32_t *Row(int y) const { return gains.get() + std::ptrdiff_t(y) * nWidth; }
};

// The mask is packed, and is changed. False without memory.
GainMap BSCBuildGainMap(const ConstPage &gray, const Page &mask, const BSCBindingLine &line);

// Enlarges the map to the page, smooths it along the binding and applies it, in place. False without memory.
bool BSCRemoveShadow(const Page &page, const GainMap &map, bool bVertical);
} // namespace books
