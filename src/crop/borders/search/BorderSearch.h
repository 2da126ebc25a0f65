// The searches for the four borders of a document whose skew is known. Each moves a line of that slant across the edge
// map from outside, and stops where enough marks lie on it. All lengths are samples.
#pragma once

#include "crop/borders/search/Shadow.h"
#include "crop/borders/Slant.h"
#include "crop/edges/Edges.h"

namespace crop
{
constexpr int EDGE_REACH = 3;      // cells: so near the rim of the map, a border has left the scan
constexpr double GAP_MARGIN = 0.3; // inches, added to the gap between two sheets

// Where a skewed document leaves the scan, marks run along the rim of the map in place of its border. Each border has a
// count for every column (top, bottom) or row. It is 0, except at the end of such a run where the document's corner
// lies: there it is the number of marks in the run, which the searches add to their own count.
struct FrameProfiles {
    Buffer<int> block;
    PerBorder<int *> pnCounts = {};
};

// All 0. No block when there is no memory.
FrameProfiles MakeFrameProfiles(int nWidth, int nHeight);

// Enters the runs that are longer than nMinRun and have no gaps of more than nMaxGap, unless the page is straight.
// MSG_SUCCESS, or MSG_BADPARAMETER and no entries for a map that is smaller than such a run.
int cdcCompensateRotatedBorder(const ConstPage &edges, double dAngle, int nMaxGap, int nMinRun,
                               FrameProfiles &profiles);

// What the searches on one page share. Their points go to info.nBorderPos; one that is not found is the first guess.
struct BorderSearch {
    CDCInfo &info;
    Slant slant = {};
    double SzEOPGap = 0;
    FrameProfiles frame = {};
    PerBorder<bool> nSideFound = {};
    PerBorder<int> nSideShadow = {}; // 0 or negative
};

// ---- Left and right

struct SideLimits {
    std::uint8_t byEdgeMask = CELL_ANY_MARK;
    std::uint8_t byEdgeMask2 = 0;   // marks that count three quarters, anywhere in the window
    int nBand = 0, nTouchMin = 0;   // the document touches the rim if its nBand columns have more marks than nTouchMin
    int nWindow = 0, nHitLimit = 0; // the border is reached when the last nWindow lines have more marks than nHitLimit
    bool nDoKeepShadow = false;
    ShadowLimits shadow = {};
};

// The right border is measured against the left one, which comes first. MSG_SUCCESS or MSG_LOWMEMORY.
int cdcCroppingLeft(BorderSearch &search, const SideLimits &limits);
int cdcCroppingRight(BorderSearch &search, const SideLimits &limits);

// ---- Top and bottom

// How the ends of a top or bottom border move the left and right ones out.
struct CornerLimits {
    int nCornerCount = 0;             // only a longer run of marked columns has corners
    bool bFollowOutward = false;      // the run is followed outwards from its ends while there are marks near the line
    int nCornerGap = 0;               // this many columns without a mark end that
    int nRowReach = 0;                // a mark is near the line if it is fewer rows away than this
    bool nDoDetectHorizontal = false; // the side searches can be trusted
    int nSideMargin = 0;              // a corner then moves a side only if it lies this much further out
    // When a corner moves a side, the side's shadow is dropped if it differs from that move by nCornerDiffMax or more,
    // or by an amount from nCornerDiffLow up to nCornerDiffHigh.
    int nCornerDiffMax = 0, nCornerDiffLow = 0, nCornerDiffHigh = 0;
    bool nDoKeepSideShadow = false; // without it a dropped shadow is measured again beside the corner
    int nShadowDistance = 0;        // this many rows away from the corner
    ShadowLimits shadow = {};
};

struct EndLimits {
    std::uint8_t byEdgeMask = CELL_ANY_MARK;
    int nCenterHalf = 0;                // so many columns each side of the middle are not looked at
    int nWindow = 0, nHitLimit = 0;     // as at the sides
    int nBandDepth = 0, nBandLimit = 0; // a faint border: the last 2 * nBandDepth lines have more marks than nBandLimit
    int nCornerRun = 0;                 // a line with no more marks than this counts as empty
    bool nDoKeepShadow = false;
    ShadowLimits shadow = {};
    bool nDoCropCorners = false;
    CornerLimits corners = {};
    int nTopReach = 0;            // top: the first line lies so far above the map
    bool nDoWaitTopClear = false; // top: marks at the very top are the sheet before
};

// After the sides, and the bottom after the top. MSG_SUCCESS or MSG_LOWMEMORY.
int cdcCroppingTop(BorderSearch &search, const EndLimits &limits);
int cdcCroppingBottom(BorderSearch &search, const EndLimits &limits);

// For a bottom border that is known without a search: the ends of the marks within nBandHalf rows of it move the left
// and right borders out.
void cdcDetectBottomCorner(BorderSearch &search, std::uint8_t byEdgeMask, int nBandHalf, int nCornerCount);
} // namespace crop
