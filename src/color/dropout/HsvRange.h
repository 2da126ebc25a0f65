// A colour of the caller's list as a box of hue, saturation and value. The scales are finer than those of image/Hsv.h:
// 1536 hues to the turn, saturation and value from 0 to 255.
#pragma once

#include "base/Log.h"
#include "image/Hsv.h"
#include "Quillmarch.h"

#include <cstdint>

namespace dropout
{
constexpr int HUE_STEPS = 1536;
constexpr int FULL_TURN = 3600; // in tenths of a degree

constexpr int StepsOfTenths(int nTenths)
{
    return SmallQuotient(HUE_STEPS * nTenths, FULL_TURN);
}

constexpr int PerMilleOfLevel(int nLevel)
{
    return SmallQuotient(1000 * nLevel, 255);
}

constexpr int LevelOfPerMille(int nPerMille)
{
    return SmallQuotient(255 * nPerMille, 1000);
}

// The conversion goes through tenths of a degree and per mille, and truncates at every step. The value therefore mostly
// comes out one below the brightest channel.
constexpr Hsv RGBToHSV(int nRed, int nGreen, int nBlue)
{
    const int nMax = std::max(nRed, std::max(nGreen, nBlue));
    const int nChroma = nMax - std::min(nRed, std::min(nGreen, nBlue));
    const int nSector = nRed == nMax ? 0 : nGreen == nMax ? 1200 : 2400;
    const int nLean = nRed == nMax ? nGreen - nBlue : nGreen == nMax ? nBlue - nRed : nRed - nGreen;
    const int nTenths = nSector + SmallQuotient(600 * nLean, nChroma + (nChroma == 0));
    return {StepsOfTenths(nTenths + (nTenths >> 31 & FULL_TURN)),
            LevelOfPerMille(SmallQuotient(1000 * nChroma, nMax + (nMax == 0))), LevelOfPerMille(PerMilleOfLevel(nMax))};
}

struct hsvRange {
    std::uint16_t wHueStart, wHueEnd; // end below start: the range wraps round 0 and excludes both
    std::uint8_t bySatStart, bySatEnd;
    std::uint8_t byValueStart, byValueEnd;

    constexpr bool Holds(int nRed, int nGreen, int nBlue) const
    {
        const auto [nHue, nSaturation, nValue] = RGBToHSV(nRed, nGreen, nBlue);
        const bool bHue = ((wHueEnd < wHueStart) & ((nHue < wHueEnd) | (nHue > wHueStart))) |
                          ((wHueStart < wHueEnd) & (nHue >= wHueStart) & (nHue <= wHueEnd));
        return bHue & (nSaturation >= bySatStart) & (nSaturation <= bySatEnd) & (nValue >= byValueStart) &
               (nValue <= byValueEnd);
    }
    bool operator==(const hsvRange &) const = default;
};

hsvRange ConvertRGBToHSVRange(const CustomColor &color);

void LogRange(const LogPlace &user, const hsvRange &range);
} // namespace dropout
