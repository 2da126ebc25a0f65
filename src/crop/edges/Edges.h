// Edge maps: one cell for each pixel of a sample image, in which detectors mark where the level or the colour changes
// and where the page differs from the backing. Samples and maps are gray pages, or regions of them. A detector takes a
// sample and a map of the same size, and only adds marks; a window of less than 3 by 2 cells gets none. Results are
// the crop engine's messages.
#pragma once

#include "image/Page.h"

#include <cstdint>

namespace crop
{
constexpr std::uint8_t CELL_EDGE = 0x80;
constexpr std::uint8_t CELL_STRONG_EDGE = 0x40;
constexpr std::uint8_t CELL_OFF_BACKING = 0x20;
constexpr std::uint8_t CELL_COLORFUL = 0x10;
constexpr std::uint8_t CELL_ANY_EDGE = CELL_EDGE | CELL_STRONG_EDGE;
constexpr std::uint8_t CELL_ANY_REGION = CELL_OFF_BACKING | CELL_COLORFUL;
constexpr std::uint8_t CELL_ANY_MARK = CELL_ANY_EDGE | CELL_ANY_REGION;

// ---- Detectors ----

// What the luminance detectors know of the backing. As it stands it asks for plain edges in both directions.
struct EdgeSearch {
    int nLumDiff = 0, nLumVDiff = 0; // steps that make an edge, from row to row and from column to column
    bool bDetectHorizontal = true;   // steps from column to column count too
    int nSideRange = 0;              // at each side so many columns get row-to-row edges only; 0 with nDoDetectSideDiff
    bool bBackingKnown = false;      // nDoGetBackground
    bool bUseBackingLevel = false;   // nDoUseBackgroundLum
    int nBacking = 0;
    // Of a line-pair backing, else null: its measured and its compensated level in each column of the window.
    const int *pnLineBg = nullptr, *pnLineComBg = nullptr;
};

void cdcGetDocEdges(const ConstPage &sample, const Page &map, const EdgeSearch &search);
// A simpler detector, for when neither the backing's level nor steps from column to column can be used.
void cdcGetDocEdgesV(const ConstPage &sample, const Page &map, const EdgeSearch &search);
void cdcGetDocEdgesChrominance(const ConstPage &chroma, const Page &map, int nChrDiff);

// Takes the edge marks from all cells that have no long run of region marks beside, above or below them.
int cdcGetDocBGRegionEdgesOnly(const Page &map);

// Marks what lies below the threshold (its low byte) in an infrared sample, and the edges of that.
int cdcGetDocIREdges(const ConstPage &sample, const Page &irMap, int nThreshold);
// Only cells that are marked in the infrared map keep their marks, and get its marks too.
void cdcMergeIREdges(const ConstPage &irMap, const Page &map);

// Marks with byCode what differs from a dark backing (search.nBacking, nLumDiff, nSideRange), except where the region
// of interest, if there is one, is 0.
void cdcGetBlackBackgroundEdge(const ConstPage &sample, const ConstPage &roi, const Page &map, const EdgeSearch &search,
                               std::uint8_t byCode);

// Two detectors for a strip of pure backing. The number of their marks tells how rough it is.
struct BackingEdgeSearch {
    int nLumDiff = 0;
    bool bDetectHorizontal = true;
    bool bCheckEnds = false; // marks the first and the last column where they are far from these levels
    int nLeft = 0, nRight = 0;
};

void cdcGetEdges(const ConstPage &sample, const Page &map, const BackingEdgeSearch &search);
void cdcGetEdgesChrominance(const ConstPage &chroma, const Page &map, int nChrDiff);

// Marks the pixels of an RGB sample in which channel 1, 2 or 3 lies nThreshold above the two others together. Channel
// 0: those whose channels lie so far apart, and those with a channel of byBrightLimit or more.
void cdcGetRGBChEdges(const ConstPage &rgb, const Page &map, int nChannel, std::uint8_t byCode, int nThreshold,
                      std::uint8_t byBrightLimit = 0);

// ---- Clearing what would mislead; angles are degrees, positive where the top edge rises to the right ----

// Clears what the sheet before has left at the top of the map: down to dMargin inches below its bottom edge, which
// meets column 0 in nLeftBottomRow and has its lowest point in nBottomRow.
void cdcRemoveLastEdgeBottom(const Page &map, double dAngle, int nLeftBottomRow, int nBottomRow, double dMargin);

struct GapSearch {
    double dAngle = 0;
    int nCentreX = 0;     // the rows below count in this column
    int nFallbackRow = 0; // where to cut when there is no gap
    int nSearchRows = 0;  // from the bottom
    int nWindowRows = 0;  // height of a gap
    int nMaxBusyRows = 0; // of these, so many may hold marks
};

// Finds the gap between this sheet and the next one, and clears all below it.
void cdcSeekAndRemoveEdgeBottom(const Page &map, const GapSearch &search);

// Clears all to the left (positive angle) or right of the slanted line through this cell.
void cdcRemoveEdgeSide(const Page &map, double dAngle, int nPosX, int nPosY);

// Clears the runs of CELL_STRONG_EDGE that begin at the border of the map.
void cdcRemoveImageBorder(const Page &map);

// One bit of the cells grows or shrinks by 3 x 3, nTimes over. Source and destination may be the same.
int cdcDilateMask(const ConstPage &src, const Page &dst, std::uint8_t byMask, int nTimes);
int cdcErodeMask(const ConstPage &src, const Page &dst, std::uint8_t byMask, int nTimes);

// ---- What a map tells ----

struct DocPosition {
    int nTop = 0, nLeft = 0, nRight = 0, nBottom = 0;
};

// A rough first idea of where the document lies. Without edges (CDC_NOEDGE) it is all of the map but its rim.
int cdcFindInitPositions(const ConstPage &map, DocPosition *pPosition);

struct SkewSearch {
    std::uint8_t byEdgeMask = CELL_ANY_MARK; // the marks that count
    DocPosition position = {};
    bool bHasJunction = false; // rows kept from the page before meet this page's own in nJunctionRow
    int nJunctionRow = 0;
    int nSeamHalf = 5;   // so many rows above and below the junction are passed over
    int nMinSupport = 0; // length of edge, in cells, that must agree on the angle
};

// To a tenth of a degree, up to 45. False, and the angle untouched, when the edges agree on none.
bool cdcGetSkewedAngle(const ConstPage &map, const SkewSearch &search, double *pdAngle);
} // namespace crop
