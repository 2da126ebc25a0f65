// What all steps on forms share.
#pragma once

#include "base/Log.h"
#include "base/Outcome.h"

namespace omr
{
constexpr LogForm TIMED = {LOG_API, nullptr, LogHead::TICKS};
inline constexpr LogWording TIMED_STEP = {.szOut = "out\n", .szResult = "out - return:", .head = LogHead::TICKS};

inline int LogNoMemory(const LogPlace &place)
{
    QM_LOG_FROM((LogForm{LOG_API, nullptr, LogHead::PLACE}), place, "Error! Allocate memory fail.\n");
    return ERR_LOWMEMORY;
}

// All four edges belong to the box. Coordinates are pixels of the page.
struct OMRMarkBox {
    int nLeft, nTop, nRight, nBottom;
    int nCenterX, nCenterY;
    int nPixels; // of its core in the reduced page
};

constexpr OMRMarkBox BoxBetween(int nLeft, int nTop, int nRight, int nBottom, int nPixels = 0)
{
    return {nLeft, nTop, nRight, nBottom, (nLeft + nRight) >> 1, (nTop + nBottom) >> 1, nPixels};
}

constexpr OMRRegionInfo RegionInfoOf(const OMRMarkBox &box, int nWeight, std::uint8_t byKind)
{
    return {box.nLeft,
            box.nTop,
            box.nRight,
            box.nBottom,
            box.nCenterX,
            box.nCenterY,
            nWeight,
            box.nRight - box.nLeft + 1,
            box.nBottom - box.nTop + 1,
            byKind};
}
} // namespace omr
