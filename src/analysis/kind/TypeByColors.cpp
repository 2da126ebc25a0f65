// The type of a document by how many of its main colours are dark, light or chromatic, and how much they cover. Shapes
// and letters are not looked at. The first rule that fits decides, and a page that meets none, as plain print on white
// does, gets QMDTType_None.
#include "analysis/kind/TypeSteps.h"

#include <cstdlib>

namespace pagekind
{
namespace
{
// The page size as the given resolution implies it: 2550 by 3300 pixels at 300 dpi are 8.5 by 11
// inches, neither small nor large. Both resolutions must be above 0.
struct Inches {
    double dWidth, dHeight;

    Inches(const ConstPage &page, Resolution resolution)
        : dWidth(double(page.nWidth) / resolution.nX), dHeight(double(page.nHeight) / resolution.nY)
    {
    }
    bool IsCard() const { return dWidth < 4 && dHeight < 4 && dWidth * dHeight < 12; }
    bool IsSmall() const { return dWidth < 6 || dHeight < 6 || dWidth * dHeight < 40; }
    bool IsLarge() const { return dWidth >= 8.6 && dHeight >= 8.6; }
};

// Rounds to the nearest whole dpi, so 225 times 0.75, which is 168.75, becomes 169.
Resolution Times(Resolution resolution, double dFactor)
{
    return {int(resolution.nX * dFactor + 0.5), int(resolution.nY * dFactor + 0.5)};
}

// Fewer dpi make the page count as larger. 1200 by 1800 pixels at 300 dpi are 4 by 6 inches; after
// 225 dpi the loop stops at 169, where they are about 7.1 by 10.7.
Resolution Lowered(const ConstPage &page, Resolution resolution)
{
    constexpr int LOWEST_DPI = 50; // that the colour detection takes
    while (Inches(page, resolution).IsSmall()) {
        const Resolution next = Times(resolution, 0.75);
        // Tested before the step is taken, so the result is the last resolution with both axes at
        // 50 or more, even if the page is still small there.
        if (next.nX < LOWEST_DPI || next.nY < LOWEST_DPI)
            break;
        resolution = next;
    }
    return resolution;
}

Resolution Raised(const ConstPage &page, Resolution resolution)
{
    while (Inches(page, resolution).IsLarge() && (resolution.nX > 1 || resolution.nY > 1)) // 1 dpi never grows
        resolution = Times(resolution, 1.25);
    return resolution;
}

struct ColorClass {
    int nColors = 0;
    int nArea = 0; // percent of the page
};

// A colour may be in several.
struct ColorClasses {
    ColorClass light, dark, black, chromatic;
};

ColorClasses Classify(const BGPColors &colors)
{
    ColorClasses classes;
    for (const BGPColorInfo &color : colors) {
        const auto addIf = [&](bool bBelongs, ColorClass &to) {
            to.nColors += bBelongs;
            to.nArea += bBelongs ? color.lRegionSizeRatio : 0;
        };
        // The weights add up to 1024, so a neutral colour keeps its level and white gives 255.
        const int nLuminance = (306 * color.R + 601 * color.G + 117 * color.B) / 1024;
        // Ratios from 89 to 111 count as neutral.
        const bool bNeutral = std::abs(color.lC1C2Ratio - 100) < 12;
        addIf(nLuminance >= 192, classes.light);
        addIf(nLuminance < 96, classes.dark);
        addIf(nLuminance < 64 && bNeutral, classes.black);
        addIf(!bNeutral, classes.chromatic);
    }
    return classes;
}
} // namespace

Resolution NominalResolution(const ConstPage &page, Resolution resolution)
{
    return Inches(page, resolution).IsSmall() ? Lowered(page, resolution) : Raised(page, resolution);
}

// The order matters, since a page may fit several rules: one with 60 % black is mixed however many
// chromatic colours it has, unless the text rule has already taken it.
DocType TypeOfColors(const BGPColors &colors, bool bSmall)
{
    const auto [light, dark, black, chromatic] = Classify(colors);
    if (dark.nColors >= 4 && dark.nArea >= 60 && black.nArea >= 30)
        return QMDTType_Text;
    if (black.nArea >= 60)
        return QMDTType_Mixed;
    if (chromatic.nColors >= (bSmall ? 3 : 6) && chromatic.nArea >= (bSmall ? 15 : 25))
        return QMDTType_Photo;
    if (chromatic.nColors >= (bSmall ? 2 : 4) && chromatic.nArea + dark.nArea >= (bSmall ? 25 : 60))
        return QMDTType_Mixed;
    // What is neither black nor light. The two classes can't overlap, being below 64 and from 192
    // up, so no colour is subtracted twice: 9 colours with 1 black and 3 light leave 5, just
    // enough.
    if (colors.nCount - black.nColors - light.nColors >= 5 && 100 - black.nArea - light.nArea >= 35)
        return QMDTType_Photo;
    return QMDTType_None;
}

TypeVerdict TypeByColors(const ConstPage &page, Resolution resolution, const LogPlace &entry)
{
    const Inches size(page, resolution);
    if (size.IsCard()) {
        QM_LOG_FROM(LOG_API, entry, "Warning!!Don't process card size docs, finish. nIsCardDoc=%d\n", 1);
        return {QMDTType_Card};
    }
    const Resolution nominal = NominalResolution(page, resolution);
    QM_LOG_FROM(LOG_ENGINE, entry, "Run bgpColorDetection with lBGPResX=%d, lBGPResY=%d.\n", nominal.nX, nominal.nY);
    BGPColors colors;
    const Outcome detected = bgpColorDetection(page, nominal, {}, colors);
    if (detected.Failed()) {
        QM_LOG_FROM(LOG_API, entry,
                    "Error!! bgpColorDetection failed!! Using the fixed threshold, lOut=%d, lStatus=%d.\n",
                    detected.lResult, detected.lStatus);
        return {QMDTType_None, detected};
    }
    if (colors.nCount < 1) {
        QM_LOG_FROM(LOG_API, entry, "Warning! Can't detect any color. It high probably is belong to photo type.\n");
        return {QMDTType_Photo, detected};
    }
    // Smallness is judged at the real resolution, because the nominal one has been chosen to make
    // small pages count as larger.
    const DocType type = TypeOfColors(colors, size.IsSmall());
    QM_LOG_FROM(LOG_ENGINE, entry, "Check what doc type is it. nIsPhoto=%d, nIsMixedDoc=%d.\n", type == QMDTType_Photo,
                type != QMDTType_None);
    return {type, detected};
}
} // namespace pagekind
