// The few colours that a page is made of: its paper, coloured fields and bands, or the inks of its print.
#pragma once

#include "base/Outcome.h"
#include "image/Page.h"

#include <array>
#include <cstdint>

// ---- The colour space LCC: lightness, red against blue, green against both. 128 is no chroma. ----

using Triple = std::array<int, 3>; // R, G, B or L, C1, C2
enum LCCChannel { LCC_L, LCC_C1, LCC_C2 };

constexpr Triple RGBToLCC(int nRed, int nGreen, int nBlue)
{
    return {(nRed + nGreen + nBlue) / 3, ((nRed - nBlue) >> 1) + 128, ((2 * nGreen - nRed - nBlue) >> 2) + 128};
}

// Not clamped.
constexpr Triple LCCToRGB(const Triple &lcc)
{
    const int nC1 = lcc[LCC_C1] - 128, nC2 = lcc[LCC_C2] - 128;
    return {lcc[LCC_L] + nC1 - 2 * nC2 / 3, lcc[LCC_L] + 4 * nC2 / 3, lcc[LCC_L] - nC1 - 2 * nC2 / 3};
}

constexpr int NO_RATIO = 9999; // where C2 is 0

// 100 for a neutral colour.
constexpr int C1C2RatioOf(const Triple &lcc)
{
    return lcc[LCC_C2] ? 100 * lcc[LCC_C1] / lcc[LCC_C2] : NO_RATIO;
}

// ---- What is found ----

constexpr int BGP_MAX_COLORS = 16;

// lFeatureType. Where a page has several neutral groups, none of them is called neutral.
constexpr int BGP_INBETWEEN = 0, BGP_CHROMATIC = 1, BGP_NEUTRAL = 2;

struct BGPColorInfo {
    int lIndex = 0;      // from 1, in the order of finding: the mark of its pixels
    int lColorIndex = 0; // its group: lIndex, or that of an earlier colour of which it is a shade
    int lFeatureType = 0;
    int lRegionSizeRatio = 0; // percent of the pixels that take part
    int lC1C2Ratio = 0;
    std::uint8_t R = 0, G = 0, B = 0;
    Triple LCC = {};
    Triple lLCCRangeL = {}, lLCCRangeH = {}; // its box in LCC: the first level inside, the first behind it
};

// Entries from nCount on are all 0.
struct BGPColors {
    int nCount = 0;
    std::array<BGPColorInfo, BGP_MAX_COLORS> list = {};

    BGPColorInfo &operator[](int i) { return list[i]; }
    const BGPColorInfo &operator[](int i) const { return list[i]; }
    BGPColorInfo *begin() { return list.data(); }
    BGPColorInfo *end() { return list.data() + nCount; }
    const BGPColorInfo *begin() const { return list.data(); }
    const BGPColorInfo *end() const { return list.data() + nCount; }
};

// ---- What is asked for ----

// Which pixels are of interest, by lColorDetectRange.
enum class ColorFilter {
    ALL,
    RED, // the channel is more than the range away from both others
    GREEN,
    BLUE,
    NOT_GRAY, // some two channels are more than the range apart
    NOT_DARK, // some channel is above the range
};

// The performance modes 0 to 2: how print is told from paper.
enum class PrintFinder { DYNAMIC_THRESHOLD, FIXED_THRESHOLD, DOCUMENT_THRESHOLD };

constexpr std::uint8_t MASK_OUT = 0, MASK_IN = 0xFF; // whether a pixel takes part

// With the default values all pixels of the page take part.
struct ColorSearch {
    int nMaxColorCount = BGP_MAX_COLORS; // more count as BGP_MAX_COLORS
    int nDetectResolution = 50;          // dots per inch at which the page is looked at, 50 or more
    int lRegionSize100In2 = 0;           // the smallest colour, in hundredths of a square inch

    ColorFilter filter = ColorFilter::ALL;
    int lColorDetectRange = 0; // 0 to 255

    ConstPage mask = {}; // gray, of the page's size: only its pixels MASK_IN take part
    int lErosionIterations = 0;

    // Only without a mask: a threshold parts print from paper. The print takes part if maskROI is given, else the
    // paper.
    bool bDetectForegroundOnly = false;
    PrintFinder lPerformanceMode = PrintFinder::DOCUMENT_THRESHOLD;
    std::uint8_t byThreshold = 0;             // the fixed one, also where no document threshold is found
    std::uint8_t byForegroundSensitivity = 0; // 0 to 20, of the dynamic threshold
    bool bHasColorCorrection = false;
    // Gray, of the page's size, written: MASK_OUT on paper; on print the lIndex of its colour, or MASK_IN for none.
    Page maskROI = {};
};

// The colours of a gray or colour page, the largest first. MSG_SUCCESS, also when there are none; MSG_NOTHINGFOUND for
// a page under an inch or over 65,535 pixels either way; MSG_NOTSUPPORT for black and white and below 50 dpi;
// MSG_BADPARAMETER, MSG_LOWMEMORY, or another negative code where the dynamic threshold fails.
int QMBGPColorDetection(const ConstPage &page, Resolution resolution, const ColorSearch &search, BGPColors &colors);

// The same for those who answer the library's caller: a resolution of 0 stands for 200 dpi, and a page that is too
// small is a success with the status SS_NOTHINGFOUND.
Outcome bgpColorDetection(const ConstPage &page, Resolution resolution, const ColorSearch &search, BGPColors &colors);
