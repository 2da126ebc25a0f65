// What the files of the fan-fold cutter share.
#pragma once

#include "base/EngineLog.h"
#include "image/Page.h"

#include <algorithm>
#include <cstdlib>

namespace formpaper
{
constexpr int Rounded(double dValue)
{
    return int(dValue + 0.5);
}

constexpr int Dots(double dInches, int nResolution)
{
    return Rounded(dInches * nResolution);
}

constexpr int SomeDots(double dInches, int nResolution)
{
    return std::max(Dots(dInches, nResolution), 1);
}

// Rows or columns, without the last.
struct Span {
    int nBegin = 0, nEnd = 0;

    int Length() const { return nEnd - nBegin; }
    bool operator==(const Span &) const = default;
};

struct Backing {
    int nLum = 0, nLumDiff = 0; // 0 to 255

    bool IsPaper(int nLevel) const { return std::abs(nLevel - nLum) >= nLumDiff; }
    bool operator==(const Backing &) const = default;
};

// A part of a stream with its luminance, which of a gray one is the same memory.
struct Area {
    ConstPage pixels, lum;

    Area Part(Span columns, Span rows) const
    {
        return {pixels.Region(columns.nBegin, rows.nBegin, columns.Length(), rows.Length()),
                lum.Region(columns.nBegin, rows.nBegin, columns.Length(), rows.Length())};
    }
    // The colours are the three bytes from here on, in the order of the format.
    const std::uint8_t *Colors(int x, int y) const
    {
        return pixels.Row(y) + std::ptrdiff_t(x) * pixels.PixelBytes() + (pixels.format == Format::XRGB);
    }
};

// Whether two pixels are so many levels apart in red, green or blue.
inline bool ColorsDiffer(const std::uint8_t *pFirst, const std::uint8_t *pSecond, int nLevels)
{
    return std::abs(pFirst[0] - pSecond[0]) >= nLevels || std::abs(pFirst[1] - pSecond[1]) >= nLevels ||
           std::abs(pFirst[2] - pSecond[2]) >= nLevels;
}

// The lines of the engine's steps stand in its name.
constexpr LogForm ENGINE_WARNING = {LOG_API, "QMCFPContFormPaper"},
                  ENGINE_DECISION = {LOG_ENGINE, "QMCFPContFormPaper"}, ENGINE_STEP = {LOG_INNER, "QMCFPContFormPaper"};

// Writes its line, and gives false back.
inline bool LackOfMemory(const LogPlace &place, std::uint64_t unBytes)
{
    QM_LOG_FROM(LOG_API, place, "Error!! - Memory allocated. AllocatedSize=%u\n", unsigned(unBytes));
    return false;
}
} // namespace formpaper
