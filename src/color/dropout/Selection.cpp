// Shades of a coloured paper are set aside as gray, the other colours are sorted into families by where they lie in the
// plane of C1 and C2, and the members of one family make the list.
#include "color/dropout/Selection.h"

#include "color/dropout/Pixels.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace dropout
{
namespace
{
constexpr Family CHANNEL_FAMILIES[] = {Family::RED, Family::GREEN, Family::BLUE};

constexpr int ChannelOf(Family family)
{
    return int(family) - int(Family::RED);
}

constexpr DropList REFERENCE_COLORS[] = {
    {5, {{{255, 29, 19}, {226, 158, 143}, {162, 44, 31}, {192, 59, 40}, {120, 20, 15}}}, {0, 0, 0}},
    {5, {{{10, 80, 10}, {47, 120, 30}, {30, 160, 40}, {30, 100, 35}, {190, 200, 25}}}, {10, 0, 30}},
    {5, {{{100, 170, 180}, {10, 41, 110}, {34, 106, 168}, {8, 30, 80}, {19, 70, 140}}}, {10, 30, 0}},
};

struct Range {
    int nLow, nHigh;

    constexpr bool Holds(int n) const { return n >= nLow && n <= nHigh; }
};

struct ChromaWindow {
    Range c1, c2;

    constexpr bool Holds(const Triple &lcc) const { return c1.Holds(lcc[LCC_C1]) && c2.Holds(lcc[LCC_C2]); }
};

constexpr ChromaWindow FAMILY_WINDOWS[] = {{{143, 250}, {16, 130}}, {{83, 210}, {136, 194}}, {{1, 118}, {47, 143}}};
constexpr ChromaWindow NEAR_NEUTRAL = {{121, 145}, {121, 145}};

constexpr int NEUTRAL_SPREAD = 20;
constexpr int DARK_CHANNEL = 60;  // below it a channel gives no family
constexpr int SMALLEST_SHARE = 2; // percent of the print

Rgb RgbOf(const BGPColorInfo &color)
{
    return {color.R, color.G, color.B};
}

// The largest difference between two channels.
int SpreadOf(Rgb color)
{
    const Triple rgb = ChannelsOf(color);
    return std::ranges::max(rgb) - std::ranges::min(rgb);
}

// ---- The paper ----

struct Paper {
    Rgb color;
    Triple lcc;
    bool bLight;
    Family tint; // only of a light one
};

bool IsLight(Triple rgb)
{
    std::ranges::sort(rgb);
    return rgb[0] >= 150 || (rgb[1] >= 150 && rgb[1] - rgb[0] <= 50);
}

Paper PaperOf(Rgb color)
{
    const Triple rgb = ChannelsOf(color);
    Paper paper{color, RGBToLCC(rgb[0], rgb[1], rgb[2]), IsLight(rgb), Family::NONE};
    for (const Family family : CHANNEL_FAMILIES) {
        const int i = ChannelOf(family);
        if (paper.bLight && rgb[i] - std::max(rgb[(i + 1) % 3], rgb[(i + 2) % 3]) > NEUTRAL_SPREAD)
            paper.tint = family;
    }
    return paper;
}

double ChromaRatio(int nC1, int nC2)
{
    return std::abs(nC2 ? double(nC1) / nC2 : nC1);
}

// Whether the paper's chroma lies in the colour's box, widened by nMargin.
bool BoxHolds(const BGPColorInfo &color, const Paper &paper, int nMargin)
{
    const auto range = [&](LCCChannel i) {
        return Range{color.lLCCRangeL[i] - nMargin, color.lLCCRangeH[i] + nMargin};
    };
    return ChromaWindow{range(LCC_C1), range(LCC_C2)}.Holds(paper.lcc);
}

bool IsShadeOfDarkPaper(const BGPColorInfo &color, const Paper &paper)
{
    const auto [nRed, nGreen, nBlue] = paper.color;
    const double dOfPaper = ChromaRatio(2 * (nRed - nBlue), 2 * nGreen - nRed - nBlue);
    const double dOfColor = ChromaRatio(color.LCC[LCC_C1] - 128, color.LCC[LCC_C2] - 128);
    const bool bSameCast = dOfColor > dOfPaper - 2 && dOfColor < dOfPaper + 2 && SpreadOf(RgbOf(color)) < 50;
    return color.LCC[LCC_L] <= 125 && (bSameCast || BoxHolds(color, paper, 0));
}

// From the line through the paper and the colour. Dropping a colour takes the writing too where this is short.
int DistanceOfBlack(const BGPColorInfo &color, const Paper &paper)
{
    const std::optional<ColorPlane> plane = PlaneThrough(paper.color, RgbOf(color), {0, 0, 0});
    return plane ? std::abs(plane->nOffset >> 10) : 0;
}

// Thin or thick, black print lies near the line from the paper to black.
bool IsBlackPrint(const BGPColorInfo &color, const Paper &paper)
{
    return DistanceOfBlack(color, paper) < 30;
}

// Black print on coloured paper has the paper's cast.
bool IsShadeOfPaper(const BGPColorInfo &color, const Paper &paper)
{
    return (paper.bLight ? BoxHolds(color, paper, 2) : IsShadeOfDarkPaper(color, paper)) || IsBlackPrint(color, paper);
}

void Neutralise(BGPColorInfo &color)
{
    color.R = color.G = color.B = std::uint8_t((color.R + color.G + color.B) * (1.0 / 3));
    color.LCC[LCC_C1] = color.LCC[LCC_C2] = 128;
    color.lC1C2Ratio = 100;
}

// ---- Families ----

bool IsNearNeutral(const BGPColorInfo &color)
{
    return NEAR_NEUTRAL.Holds(color.LCC) && Range{93, 109}.Holds(color.lC1C2Ratio);
}

bool IsLightGray(const BGPColorInfo &color, const Paper &paper)
{
    const Triple rgb = ChannelsOf(RgbOf(color));
    const bool bLikePaper =
        std::ranges::equal(rgb, ChannelsOf(paper.color), [](int n, int nPaper) { return std::abs(n - nPaper) < 20; });
    return IsNearNeutral(color) && color.lRegionSizeRatio < 80 && !bLikePaper && color.G >= 160 &&
           SpreadOf(RgbOf(color)) <= NEUTRAL_SPREAD;
}

Family FamilyOf(const BGPColorInfo &color, const Paper &paper)
{
    if (paper.bLight && IsBlackPrint(color, paper)) // it is often a little brown or blue
        return Family::NONE;
    const Triple rgb = ChannelsOf(RgbOf(color));
    if (IsNearNeutral(color)) {
        const auto brightest = std::ranges::max_element(rgb);
        const bool bColored = SpreadOf(RgbOf(color)) >= NEUTRAL_SPREAD && *brightest >= DARK_CHANNEL;
        return bColored ? CHANNEL_FAMILIES[brightest - rgb.begin()] : Family::NONE;
    }
    for (const Family family : CHANNEL_FAMILIES)
        if (rgb[ChannelOf(family)] >= DARK_CHANNEL && FAMILY_WINDOWS[ChannelOf(family)].Holds(color.LCC))
            return family == paper.tint ? Family::NONE : family;
    return color.R < 60 && color.G < 80 && color.B < 80 ? Family::NONE : Family::OTHER;
}

// Whether the ink has the hue itself, and not only from coloured paper: it takes least of that channel.
bool HasHueOf(Family family, const BGPColorInfo &color, const Paper &paper)
{
    const int i = ChannelOf(family);
    const Triple rgb = ChannelsOf(RgbOf(color)), ofPaper = ChannelsOf(paper.color);
    const auto takesLessThanOf = [&](int k) { return rgb[i] * ofPaper[k] > rgb[k] * ofPaper[i]; };
    return SpreadOf(paper.color) <= NEUTRAL_SPREAD || (takesLessThanOf((i + 1) % 3) && takesLessThanOf((i + 2) % 3));
}

// The family of the largest colour, unless red, green or blue covers more in total. If the largest colour is of
// Family::OTHER, it gives way only to a red, green or blue one that is nearly as large.
Family MainFamily(const BGPColors &colors, const Paper &paper)
{
    Family first = Family::NONE;
    int nShareOfFirst = 0, nShareOfTint = 0;
    Triple shares = {};
    for (const BGPColorInfo &color : colors) {
        const Family family = FamilyOf(color, paper);
        if (first == Family::NONE) {
            first = family;
            nShareOfFirst = color.lRegionSizeRatio;
        }
        if (family == Family::NONE && paper.tint != Family::NONE && HasHueOf(paper.tint, color, paper))
            nShareOfTint += color.lRegionSizeRatio;
        if (family == Family::NONE || family == Family::OTHER)
            continue;
        shares[ChannelOf(family)] += color.lRegionSizeRatio;
        if (first == Family::OTHER && !IsNearNeutral(color) && nShareOfFirst - color.lRegionSizeRatio < 5)
            first = family;
    }
    // Most of the coloured print has the hue of the paper, such as red on pink: that is the form, and the other colours
    // are the writing. Blue print on blue paper is left alone, since it is often a pen.
    const auto largest = std::ranges::max_element(shares);
    if (first != Family::NONE && paper.tint != Family::BLUE && nShareOfTint > *largest)
        return paper.tint;
    const bool bAlone = std::ranges::count(shares, *largest) == 1;
    return first != Family::OTHER && bAlone ? CHANNEL_FAMILIES[largest - shares.begin()] : first;
}

template <class Test> DropList ListOf(const BGPColors &colors, int nMost, Test isMember)
{
    DropList list;
    for (const BGPColorInfo &color : colors)
        if (list.nCount < nMost && isMember(color))
            list.colors[list.nCount++] = RgbOf(color);
    return list;
}

// Whether it stays visible where the family's typical inks are dropped: more than a seventh as far off as black is.
bool OutlastsTypicalInks(const BGPColorInfo &color, Family family, const Paper &paper)
{
    const DropList &typical = ReferenceColors(family);
    int nDistance = WHITE, nOfBlack = WHITE;
    for (const Rgb ink : typical.colors)
        if (const std::optional<ColorPlane> plane = PlaneThrough(paper.color, ink, typical.keep)) {
            nDistance = std::min(nDistance, plane->DistanceOf(color.R, color.G, color.B));
            nOfBlack = std::min(nOfBlack, plane->DistanceOf(BLACK, BLACK, BLACK));
        }
    return 7 * nDistance > nOfBlack;
}

// An ink that neither the family's window nor its typical inks take, such as cyan or a very bright green.
bool IsMissedInk(const BGPColorInfo &color, Family family, const Paper &paper)
{
    constexpr int FAR_FROM_BLACK = 160; // nearer ones would take some of the writing with them
    const ChannelLead lead = LeadOf(int(family), color.R, color.G, color.B);
    return lead.nLeast > 0 && lead.nMost > NEUTRAL_SPREAD && DistanceOfBlack(color, paper) >= FAR_FROM_BLACK &&
           OutlastsTypicalInks(color, family, paper);
}

// Dark members count only where there are no others: their planes would take the writing with them. So would those of a
// blue pen, which looks brown or green on yellow paper: behind a colour that has the hue itself, others need it too.
DropList MembersOf(Family family, const BGPColors &colors, const Paper &paper)
{
    const auto isMember = [&](const BGPColorInfo &color) { return FamilyOf(color, paper) == family; };
    if (family == Family::OTHER)
        return ListOf(colors, 1, isMember);
    const auto isBright = [&](const BGPColorInfo &color) {
        return isMember(color) && ChannelsOf(RgbOf(color))[ChannelOf(family)] >= 80;
    };
    const auto isOfForm = [&](const BGPColorInfo &color) { return isBright(color) && HasHueOf(family, color, paper); };
    const BGPColorInfo *pForm = std::ranges::find_if(colors, isOfForm);
    DropList list = ListOf(colors, MAX_DROP_COLORS, [&](const BGPColorInfo &color) {
        return isOfForm(color) || (&color < pForm && isBright(color));
    });
    if (list.nCount == 0)
        list = ListOf(colors, MAX_DROP_COLORS,
                      [&](const BGPColorInfo &color) { return IsMissedInk(color, family, paper); });
    if (list.nCount == 0)
        list = ListOf(colors, MAX_DROP_COLORS, isMember);
    list.keep = ReferenceColors(family).keep;
    return list;
}
} // namespace

const DropList &ReferenceColors(Family family)
{
    return REFERENCE_COLORS[ChannelOf(family)];
}

Selection SelectDropColors(BGPColors found, Rgb background, Family wanted)
{
    const auto isSmall = [](const BGPColorInfo &color) { return color.lRegionSizeRatio < SMALLEST_SHARE; };
    found.nCount = int(std::ranges::find_if(found, isSmall) - found.begin());
    const Paper paper = PaperOf(background);
    for (BGPColorInfo &color : found)
        if (SpreadOf(background) > NEUTRAL_SPREAD && IsShadeOfPaper(color, paper))
            Neutralise(color);

    Selection selection;
    const auto lightGray = std::ranges::find_if(found, [&](const BGPColorInfo &c) { return IsLightGray(c, paper); });
    if (lightGray != found.end())
        selection.nLightGray = lightGray->lIndex;
    selection.family = wanted != Family::NONE ? wanted : MainFamily(found, paper);
    if (selection.family != Family::NONE)
        selection.list = MembersOf(selection.family, found, paper);
    return selection;
}
} // namespace dropout
