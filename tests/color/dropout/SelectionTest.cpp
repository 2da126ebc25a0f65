/*
 * Checks which colours of a page are chosen to be dropped. Found colours are grouped into
 * families, their shares are added up, and the strongest family, or the one the caller wants,
 * supplies the list. Writing, shades of the paper and dark members can be held back from it. The
 * samples are therefore tuned to lie close to these decisions, and changing one may move it into
 * another family. A separate result notes the light gray that stands for pencil.
 */
#include "color/dropout/Selection.h"

#include <gtest/gtest.h>
#include <vector>

using namespace dropout;

namespace
{
constexpr Rgb WHITE_PAPER = {240, 240, 240}, BLACK_INK = {40, 40, 40}, PENCIL = {170, 170, 175};
constexpr Rgb RED_INK = {210, 60, 60}, DARK_RED = {70, 10, 10}, ORANGE = {230, 120, 60};
constexpr Rgb GREEN_INK = {60, 170, 70}, BLUE_INK = {50, 80, 200}, VIOLET = {160, 50, 160};
constexpr Rgb CYAN = {50, 190, 240}, BRIGHT_GREEN = {60, 230, 60}, MAGENTA = {200, 40, 130};
constexpr Rgb BROWNISH_BLACK = {125, 114, 105}, BLUISH_BLACK = {90, 95, 112};
constexpr Rgb YELLOW_PAPER = {250, 240, 165}, PEN_ON_YELLOW = {155, 151, 127}, BLUE_ON_YELLOW = {155, 180, 145};

struct Found {
    Rgb rgb;
    int nPercent;
};

// Fills in what detection would deliver. Indices start at 1 in the order of the list, and the
// ratio has to follow the LCC values it is computed from. Each range is 6 to either side.
BGPColors ColorsOf(const std::vector<Found> &list)
{
    BGPColors colors;
    for (const auto &[rgb, nPercent] : list) {
        BGPColorInfo &color = colors[colors.nCount++];
        color.lIndex = colors.nCount;
        color.lRegionSizeRatio = nPercent;
        color.R = rgb.byRed, color.G = rgb.byGreen, color.B = rgb.byBlue;
        color.LCC = RGBToLCC(rgb.byRed, rgb.byGreen, rgb.byBlue);
        color.lC1C2Ratio = C1C2RatioOf(color.LCC);
        for (int i = 0; i < 3; ++i)
            color.lLCCRangeL[i] = color.LCC[i] - 6, color.lLCCRangeH[i] = color.LCC[i] + 6;
    }
    return colors;
}
} // namespace

TEST(DropColorSelection, FindsTheColorsOfTheForm)
{
    using enum Family;
    // RED_INK and ORANGE make 45 together and beat 40 of green. A family of no channel needs a
    // clear lead: 45 against 40 is enough, 44 is not. A wanted family is taken even at 2 percent
    // against 60. The family can also be named while the list is empty, as with red on pink paper,
    // so callers cannot take one for the other.
    const struct {
        const char *szName;
        Rgb paper;
        Family wanted;
        std::vector<Found> found;
        Family family;
        std::vector<Rgb> list;
    } CASES[] = {
        {"only writing", WHITE_PAPER, NONE, {{BLACK_INK, 90}, {RED_INK, 1}}, NONE, {}},
        {"the sum counts", WHITE_PAPER, NONE, {{GREEN_INK, 40}, {RED_INK, 25}, {ORANGE, 20}}, RED, {RED_INK, ORANGE}},
        {"a tie goes to the first", WHITE_PAPER, NONE, {{BLUE_INK, 40}, {RED_INK, 40}}, BLUE, {BLUE_INK}},
        {"no channel's family", WHITE_PAPER, NONE, {{VIOLET, 45}, {RED_INK, 40}}, OTHER, {VIOLET}},
        {"which gives way", WHITE_PAPER, NONE, {{VIOLET, 44}, {RED_INK, 40}}, RED, {RED_INK}},
        {"the wanted one", WHITE_PAPER, GREEN, {{RED_INK, 60}, {GREEN_INK, 2}}, GREEN, {GREEN_INK}},
        {"dark members stand back", WHITE_PAPER, RED, {{DARK_RED, 60}, {RED_INK, 20}}, RED, {RED_INK}},
        {"unless they are alone", WHITE_PAPER, RED, {{DARK_RED, 60}}, RED, {DARK_RED}},
        {"cyan is a blue", WHITE_PAPER, BLUE, {{BLUISH_BLACK, 40}, {CYAN, 30}, {MAGENTA, 9}}, BLUE, {CYAN}},
        {"gray is no green", {254, 254, 187}, GREEN, {{{179, 189, 181}, 24}, {BRIGHT_GREEN, 9}}, GREEN, {BRIGHT_GREEN}},
        {"brownish writing is no red", WHITE_PAPER, NONE, {{BROWNISH_BLACK, 60}, {RED_INK, 20}}, RED, {RED_INK}},
        {"red on pink paper", {250, 200, 200}, RED, {{RED_INK, 60}}, RED, {}},
        {"and filled in in blue", {250, 200, 200}, NONE, {{RED_INK, 45}, {{130, 110, 150}, 40}}, RED, {}},
        {"a blue pen on blue paper", {185, 212, 240}, NONE, {{BLUE_INK, 75}, {RED_INK, 9}}, RED, {RED_INK}},
        {"a blue pen is no red", YELLOW_PAPER, RED, {{RED_INK, 60}, {PEN_ON_YELLOW, 15}}, RED, {RED_INK}},
        {"a blue form alone is green", YELLOW_PAPER, NONE, {{BLUE_ON_YELLOW, 60}}, GREEN, {BLUE_ON_YELLOW}},
        {"a shade of yellow paper", {240, 230, 150}, NONE, {{{120, 115, 75}, 60}}, NONE, {}},
        {"a shade of dark paper", {60, 90, 170}, NONE, {{{40, 50, 85}, 60}, {RED_INK, 9}}, RED, {RED_INK}},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        const Selection selection = SelectDropColors(ColorsOf(c.found), c.paper, c.wanted);
        EXPECT_EQ(selection.family, c.family);
        // Only the first nCount entries are in use. The comparison includes their order.
        EXPECT_EQ(std::vector(selection.list.colors.begin(), selection.list.colors.begin() + selection.list.nCount),
                  c.list);
    }
}

TEST(DropColorSelection, NotesPencilButNotThePaper)
{
    const auto lightGray = [](const std::vector<Found> &found) {
        return SelectDropColors(ColorsOf(found), WHITE_PAPER, Family::RED).nLightGray;
    };
    // The result is the index of the colour, here the third. 230 is too close to the paper's 240
    // to be noted, and the note is made although there is no red to drop.
    EXPECT_EQ(lightGray({{{230, 230, 230}, 50}, {BLACK_INK, 30}, {PENCIL, 20}}), 3);
    EXPECT_EQ(lightGray({{PENCIL, 80}}), NO_LIGHT_GRAY);
}
