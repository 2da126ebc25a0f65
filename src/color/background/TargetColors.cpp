#include "color/background/TargetColors.h"

#include "color/detection/ColorDetect.h"
#include "color/detection/Masks.h"

#include <algorithm>

namespace bgp
{
namespace
{
void Recolor(BGPColorInfo &color, Rgb flat)
{
    color.R = flat.byRed;
    color.G = flat.byGreen;
    color.B = flat.byBlue;
}

// A group with nothing but dark shades is the scanner's backing or a picture, and is not to be filled.
void DropDarkGroups(BGPColors &colors, const Page &map)
{
    constexpr int DARK_BELOW = 64;
    const auto isOfDarkGroup = [&](const BGPColorInfo &color) {
        return std::ranges::none_of(colors, [&](const BGPColorInfo &shade) {
            return shade.lColorIndex == color.lColorIndex && shade.LCC[LCC_L] >= DARK_BELOW;
        });
    };
    for (const BGPColorInfo &color : colors)
        if (isOfDarkGroup(color))
            bgpMaskFillValue(map, std::uint8_t(color.lIndex), MASK_IN);
    RemoveColors(colors, isOfDarkGroup);
}

// 0 where there is none.
int LargestGroup(const BGPColors &colors)
{
    int nLargest = 0;
    for (int nGroup = 1; nGroup <= BGP_MAX_COLORS; ++nGroup)
        if (PercentOfGroup(colors, nGroup) > PercentOfGroup(colors, nLargest))
            nLargest = nGroup;
    return nLargest;
}

void FillAllGroups(TargetColors &targets, bool bWithLargest)
{
    const BGPColorInfo *pLargest =
        std::ranges::find(targets.colors, LargestGroup(targets.colors), &BGPColorInfo::lColorIndex);
    if (bWithLargest && pLargest != targets.colors.end())
        targets.fill = {pLargest->R, pLargest->G, pLargest->B};
    for (BGPColorInfo &color : targets.colors)
        Recolor(color, targets.fill);
}

void FillLargestGroup(TargetColors &targets, const Page &map)
{
    const int nLargest = LargestGroup(targets.colors);
    std::uint8_t byKept = 0;
    for (BGPColorInfo &color : targets.colors) {
        const bool bKeep = color.lColorIndex == nLargest;
        bgpMaskFillValue(map, std::uint8_t(color.lIndex), bKeep ? ++byKept : MASK_IN);
        color.lIndex = byKept;
        color.lColorIndex = bKeep ? 1 : 0;
        Recolor(color, targets.fill);
    }
    RemoveColors(targets.colors, [](const BGPColorInfo &color) { return color.lColorIndex == 0; });
}

// Light colours become a little lighter, dark ones darker.
void AddContrast(BGPColorInfo &color)
{
    const double dFactor = color.LCC[LCC_L] > 168 ? 1.05 : color.LCC[LCC_L] < 80 ? 0.95 : 1.0;
    const auto scaled = [=](int nLevel) { return std::uint8_t(std::min(int(nLevel * dFactor), 255)); };
    Recolor(color, {scaled(color.R), scaled(color.G), scaled(color.B)});
}

// How much the snap sensitivity is lowered on a page that is nearly all one colour. A wider tolerance is safe there,
// since it cannot take in another colour.
int EasingForPlainPaper(const BGPColors &colors)
{
    int nGroups = 0, nPercent = 0;
    for (int nGroup = 1; nGroup <= colors.nCount; ++nGroup) {
        nGroups += PercentOfGroup(colors, nGroup) > 0;
        nPercent += PercentOfGroup(colors, nGroup);
    }
    if (nGroups > 1)
        return 0;
    return nPercent > 90 ? 4 : nPercent > 80 ? 2 : 0;
}
} // namespace

TargetColors bgpSetPaddingColor(const BGPSettings &settings, const BGPColors &detected, const Page &map)
{
    const LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    TargetColors targets{detected, settings.fill, settings.byBackgroundSensitivity * 25 / MAX_BGP_SENSITIVITY};
    if (settings.mode == BackgroundMode::FLATTEN_COLORS) {
        std::ranges::for_each(targets.colors, AddContrast);
        targets.nSnapSensitivity -= EasingForPlainPaper(targets.colors);
        return targets;
    }
    DropDarkGroups(targets.colors, map);
    if (settings.mode == BackgroundMode::FILL_MAIN_COLOR) {
        targets.nSnapSensitivity -= EasingForPlainPaper(targets.colors);
        FillLargestGroup(targets, map);
    } else {
        FillAllGroups(targets, settings.bPadWithBG);
    }
    return targets;
}
} // namespace bgp
