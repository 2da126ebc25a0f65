// The engine of the automatic dropout. A form's ink, printed thick or thin, gives the colours on the line from the
// paper to that ink. Through the line lies a plane that faces the colour to keep; the farther a pixel is from the
// nearest of these planes, the darker it is drawn. Any colour that happens to lie in a plane is dropped, not only those
// on the line.
#pragma once

#include "base/Outcome.h"
#include "color/ColorDetection.h"
#include "image/Page.h"
#include "image/Rgb.h"

#include <optional>

namespace dropout
{
constexpr int MAX_DROP_COLORS = 5;

// The channels of a colour as an array, for vector arithmetic and for access by number.
constexpr Triple ChannelsOf(Rgb color)
{
    return {color.byRed, color.byGreen, color.byBlue};
}

struct DropList {
    int nCount = 0;
    std::array<Rgb, MAX_DROP_COLORS> colors = {};
    Rgb keep = {};
};

struct ColorPlane {
    Triple normal; // 1024 long
    int nOffset;

    constexpr int DistanceOf(int nRed, int nGreen, int nBlue) const
    {
        const int nSigned = (normal[0] * nRed + normal[1] * nGreen + normal[2] * nBlue - nOffset) >> 10;
        return nSigned < 0 ? -nSigned : nSigned;
    }
};

// Nothing where the three colours lie on one line.
std::optional<ColorPlane> PlaneThrough(Rgb background, Rgb drop, Rgb keep);

// How the distances become a page.
enum class Ink {
    RAMP,     // gray: from white to black as the distance grows
    DISTANCE, // gray: the distance itself, the larger the darker
    SOLID,    // gray, but only black and white: faint pixels are ink where they are marked as print
    COLOR,    // RGB: paper is white, the rest keeps its colour with more contrast
};

constexpr int NO_LIGHT_GRAY = 254; // no mark has it

struct DropPass {
    Rgb background = {};
    Ink ink = Ink::RAMP;
    ConstPage marks = {};           // of the colour detection; needed for SOLID and for nLightGray
    int nLightGray = NO_LIGHT_GRAY; // the mark of pencil and the like: too near the planes, and kept all the same
    int nDarken = 0;                // RAMP: so many levels darker
    int nColorBias = 0;             // COLOR: the higher, the more is dropped
};

constexpr Outcome NOTHING_TO_DROP = {ERR_ENGINE, SS_NOTHINGFOUND};

// From RGB into a page of the same size. NO_MEMORY, or NOTHING_TO_DROP where no colour of the list has a plane.
Outcome DoDropColor(const ConstPage &src, const Page &dst, const DropList &list, const DropPass &pass);

// Leaves what is ink in both gray pages, in the lighter of its two levels.
void MaxMergeGray(const Page &page, const ConstPage &other);
} // namespace dropout
