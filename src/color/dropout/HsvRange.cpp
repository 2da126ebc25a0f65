/*
 * Turns a colour and its tolerance into the box that hsvRange::Holds tests pixels against, and
 * logs such a box for a caller. The limits are worked out in tenths of a degree and per mille;
 * only the finished ones become hue steps and levels.
 */
#include "color/dropout/HsvRange.h"

namespace dropout
{
hsvRange ConvertRGBToHSVRange(const CustomColor &color)
{
    QM_LOG(LOG_PLAIN, "In: \n");
    const Hsv hsv = RGBToHSV(color.Drop_R, color.Drop_G, color.Drop_B);
    const auto [byMin, byMax] = std::minmax({color.Drop_R, color.Drop_G, color.Drop_B});
    const int nChroma = byMax - byMin;

    // A gray has no hue to go by: it takes nearly all of them, and fewer values in return.
    const int nHueReach = nChroma ? 540 * color.Tolerance / 100 : 1790;
    const int nValueReach = nChroma ? 5 * color.Tolerance : 333 * color.Tolerance / 100;
    const int nLeastSaturation = nChroma <= 30 ? nChroma / 10 * 10 : 100;

    // A gray has hue 0, so its ends become 1810 and 1790, and only steps 763 to 772 are left out.
    const int nCentre = FULL_TURN * hsv.nHue / HUE_STEPS;
    int nStart = nCentre - nHueReach, nEnd = nCentre + nHueReach;
    // Hue is a circle: centre 100 with reach 270 starts at -170, which becomes 3430. The end, 370,
    // is then below the start, which Holds reads as wrapping.
    if (nStart < 0)
        nStart += FULL_TURN;
    if (nEnd > FULL_TURN)
        nEnd -= FULL_TURN;
    if (nStart == nEnd)
        ++nStart;

    // A brightest channel of 200 gives 784; a coloured entry of tolerance 20 then spans 684 to
    // 884, levels 174 to 225.
    const int nValue = PerMilleOfLevel(byMax);
    const hsvRange range = {std::uint16_t(StepsOfTenths(nStart)),
                            std::uint16_t(StepsOfTenths(nEnd)),
                            std::uint8_t(std::min(LevelOfPerMille(nLeastSaturation), hsv.nSaturation)),
                            255,
                            std::uint8_t(LevelOfPerMille(std::max(nValue - nValueReach, 0))),
                            std::uint8_t(LevelOfPerMille(std::min(nValue + nValueReach, 1000)))};
    QM_LOG(LOG_PLAIN, "Out: \n");
    return range;
}

void LogRange(const LogPlace &user, const hsvRange &range)
{
    QM_LOG_FROM(LOG_PLAIN, user,
                "In:\n hsvRange.wHueStart=%d\n hsvRange.wHueEnd=%d\n hsvRange.bySatStart=%d\n hsvRange.bySatEnd=%d\n "
                "hsvRange.byValueStart=%d\n hsvRange.byValueEnd=%d\n",
                range.wHueStart, range.wHueEnd, range.bySatStart, range.bySatEnd, range.byValueStart, range.byValueEnd);
}
} // namespace dropout
