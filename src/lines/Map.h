// What all steps of the module share: the map and its labels, the two directions, and ranges.
#pragma once

#include "base/List.h"
#include "image/wt/WTGeometry.h"
#include "image/wt/WTImage.h"
#include "image/wt/WTOwners.h"

#include <new>

namespace lines
{
// The values of the map. Only the object under analysis has labels in the low four bits.
constexpr std::uint8_t UNVISITED = 0;
constexpr std::uint8_t OBJECT = 1;          // its pieces are 2, and the pieces of those 4
constexpr std::uint8_t UNDER_ANALYSIS = 15; // any of these
constexpr std::uint8_t KEPT_INK = 16;       // no line, or too short a one
constexpr std::uint8_t KEPT_LINE = 32;
constexpr std::uint8_t REMOVED_LINE = 64; // comes out white
constexpr std::uint8_t ANY_LINE = KEPT_LINE | REMOVED_LINE;
constexpr std::uint8_t ANY_MARK = KEPT_INK | ANY_LINE;

// The direction of a line, and the axis that runs along it.
enum Axis { HORIZONTAL, VERTICAL };
constexpr Axis AXES[] = {HORIZONTAL, VERTICAL};

constexpr Axis Other(Axis axis)
{
    return axis == HORIZONTAL ? VERTICAL : HORIZONTAL;
}

// Positions or bins, both ends included.
struct FLRRange {
    int iStart, iEnd;

    int Length() const { return iEnd - iStart + 1; }
    bool Holds(int i) const { return iStart <= i && i <= iEnd; }
    FLRRange Within(FLRRange other) const { return {std::max(iStart, other.iStart), std::min(iEnd, other.iEnd)}; }
    bool operator==(const FLRRange &) const = default;
};
using FLRRangeList = List<FLRRange>;

inline FLRRange RangeOf(const WTBox &box, Axis axis)
{
    return axis == HORIZONTAL ? FLRRange{box.iLeft, box.iRight} : FLRRange{box.iTop, box.iBottom};
}

inline WTBox BoxOf(FLRRange along, FLRRange across, Axis axis)
{
    return axis == HORIZONTAL ? WTBox{along.iStart, along.iEnd, across.iStart, across.iEnd}
                              : WTBox{across.iStart, across.iEnd, along.iStart, along.iEnd};
}

inline WTBox BoxOfMap(const WTImage &map)
{
    return {0, map.iWidth - 1, 0, map.iHeight - 1};
}

inline WTBox Intersection(const WTBox &a, const WTBox &b)
{
    return {std::max(a.iLeft, b.iLeft), std::min(a.iRight, b.iRight), std::max(a.iTop, b.iTop),
            std::min(a.iBottom, b.iBottom)};
}

// From along and across to x and y, and just as well back.
inline WTPoint PointOf(int iAlong, int iAcross, Axis axis)
{
    return axis == HORIZONTAL ? WTPoint{iAlong, iAcross} : WTPoint{iAcross, iAlong};
}

// The map as a line of one direction sees it: a position along the line, and a coordinate across it.
class DirectedMap
{
  public:
    DirectedMap(const WTImage &map, Axis axis)
        : along{0, (axis == HORIZONTAL ? map.iWidth : map.iHeight) - 1}, across{0, (axis == HORIZONTAL ? map.iHeight
                                                                                                       : map.iWidth) -
                                                                                       1},
          m_pPixels(map.pPixels), m_nAlongStep(axis == HORIZONTAL ? 1 : map.iBytesPerLine),
          m_nAcrossStep(axis == HORIZONTAL ? map.iBytesPerLine : 1)
    {
    }

    const FLRRange along, across; // the whole page

    std::uint8_t &At(int iAlong, int iAcross) const
    {
        return m_pPixels[iAlong * m_nAlongStep + iAcross * m_nAcrossStep];
    }

    // Whether a pixel of the span has a bit of the mask. What lies outside the page has none.
    bool HasAny(int iAlong, FLRRange span, std::uint8_t byMask) const
    {
        if (!along.Holds(iAlong))
            return false;
        span = span.Within(across);
        for (int i = span.iStart; i <= span.iEnd; ++i)
            if (At(iAlong, i) & byMask)
                return true;
        return false;
    }

  private:
    std::uint8_t *const m_pPixels;
    const std::ptrdiff_t m_nAlongStep, m_nAcrossStep;
};

// Without memory for any one step the page would come out different, so the whole call ends: FLRmain catches this.
inline void Need(bool bGotMemory)
{
    if (!bGotMemory)
        throw std::bad_alloc();
}

template <class T> void Refill(List<T> &list, std::int64_t llCount, T value = {})
{
    list.Clear();
    Need(list.Resize(llCount, value));
}

// What the toolkit's own operations need comes from this pool, and goes when FLRmain returns.
constexpr int POOL = 1;
constexpr WTArray POOL_ARRAY = {.ullOwner = OWNER_FLRmain, .iAllocMode = WT_POOLBLOCK};
} // namespace lines
