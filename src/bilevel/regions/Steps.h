// The steps of the threshold by regions, in the order in which a page goes through them, and what they hand on.
// Those that answer a bool answer false when there is no memory.
#pragma once

#include "base/Buffer.h"
#include "bilevel/blocks/PaperArea.h"

#include <algorithm>
#include <cstdint>

namespace bilevel
{
// A page and what is known about it. It is looked at in three sizes: as it is; as a thumbnail of the means of
// nReduction * nReduction pixels; and as cells of 2 * 2 pixels of the thumbnail.
struct PageStudy {
    int nWidth, nHeight;
    int nReduction;
    int nMargin; // copied pixels round the thumbnail; also half the side of the square that a pixel is compared with

    ThresholdContext context{};  // the paper's place on the page, its peaks and valleys
    std::uint8_t byBacking = 0;  // level behind the paper; 0: not known
    std::uint8_t byMean = 0;     // level of the paper
    std::uint8_t byBlack = 0;    // levels up to here are print everywhere
    bool bBlackAndWhite = false; // there are no other levels on the paper

    const std::uint8_t *pGray = nullptr; // the caller's page when that is gray
    std::int64_t llGrayStride = 0;
    Buffer<std::uint8_t> converted{};
    const std::uint8_t *GrayRow(int y) const { return pGray + y * llGrayStride; }

    // Planes of the size of the thumbnail, margins included.
    int nThumbnailWidth = nWidth / nReduction + 2 * nMargin, nThumbnailHeight = nHeight / nReduction + 2 * nMargin;
    Buffer<std::uint8_t> thumbnail{};
    Buffer<std::uint8_t> classes{};
    Buffer<std::uint8_t> regions{}; // the threshold of the region that a pixel is in, or one of the cell values below
    std::int64_t ThumbnailPlace(int y, int x) const { return std::int64_t(y) * nThumbnailWidth + x; }
    PaperRect ThumbnailArea() const // the paper's
    {
        const PaperRect &area = context.ImageArea;
        return {area.left / nReduction + nMargin, area.top / nReduction + nMargin, area.right / nReduction + nMargin,
                area.bottom / nReduction + nMargin};
    }

    // cells first holds the samples and the area map of the paper search. Later the cell map, hor x ver, replaces the
    // samples, and the map of the cells' levels replaces the area map. The last row of the cell map and the first row
    // of the level map are the same memory.
    int hor = nWidth / nReduction / 2, ver = nHeight / nReduction / 2 + 1;
    Buffer<std::uint8_t> cells{};
    std::uint8_t *CellMap() const { return cells.get(); }
    std::uint8_t *LevelMap() const { return cells.get() + std::int64_t(hor) * (ver - 1); }
};

// Calls row(nFirst, nCount) for all of nColumns, in whole vectors if there are enough columns. The remainder is done as
// one more vector that overlaps the one before, so row must give the same result when it does a column twice.
template <class Row> void InVectors(int nColumns, Row row)
{
    constexpr int VECTOR = 64;
    const int nRest = nColumns % VECTOR;
    row(0, nColumns - nRest);
    if (nRest != 0)
        row(std::max(nColumns - VECTOR, 0), std::min(nColumns, VECTOR));
}

// Brings rows into the cache that will be needed after some other work. They may lie past the page's end.
inline void Prefetch(const std::uint8_t *pRow, std::int64_t llBytes)
{
    for (std::int64_t i = 0; i < llBytes; i += 64)
        __builtin_prefetch(pRow + i);
}

// The first level below nEnd up to which a histogram counts more than unCount; nEnd when there is none.
int FindShare(const std::uint32_t *pHist, int nEnd, std::uint32_t unCount);

// Cell values. The others are levels of print.
constexpr std::uint8_t CELL_OUTSIDE = 128; // not on the paper
constexpr std::uint8_t CELL_BLANK = 254;   // open paper
constexpr std::uint8_t CELL_BRIGHT = 255;  // paper enclosed by print

// Classes of the thumbnail's pixels; those of edges are odd. Off the paper there is 0.
constexpr std::uint8_t CLASS_TEXT = 77;
constexpr std::uint8_t CLASS_WEAK_EDGE = 129;
constexpr std::uint8_t CLASS_FLAT = 254;

// Makes the gray page and the thumbnail, and measures the levels. A colour page may be taken by the channel that shows
// print best; the sensitivity then grows.
void PrepareGrayPlane(PageStudy &page, const std::uint8_t *pSrc, const NIDATA &ni);

// Its parts. ChooseChannel finds 1 to 3, or 0 when no channel is better than all together. PadReduce makes the pages,
// of which the thumbnail still lacks the rows above and below, and counts the paper's levels.
int ChooseChannel(const PageStudy &page, const std::uint8_t *pPixels, std::int64_t llBytesPerLine, int nPixelBytes);
void PadReduce(PageStudy &page, const std::uint8_t *pPixels, std::int64_t llBytesPerLine, int nPixelBytes, int nChannel,
               std::uint32_t (&hist)[PEAK_HISTOGRAM]);
void AnalyseHistogramLevels(PageStudy &page, const std::uint32_t (&hist)[PEAK_HISTOGRAM], std::uint32_t unTotal);

// Classes of the thumbnail's pixels. *pbOneThreshold: the page is so sharp that one threshold will do; there are no
// classes then.
bool ClassifyPixels(PageStudy &page, int nSensitivity, bool *pbOneThreshold);

// The map of the cells.
void BackgroundSeparation(PageStudy &page);
void Connect2(std::uint8_t *pMap, std::uint8_t *pScratch, int nWidth, int nHeight);

// Thresholds of the regions, one for each region of print, or for pages with too many of these one for each flat area.
bool RegionThresholds(PageStudy &page, bool *pbTooMany);
std::uint8_t PrintThreshold(const std::uint32_t (&levels)[256], int nCells, int nLowest, int nBlankCells,
                            const ThresholdContext &context);
bool FlatColor(PageStudy &page);

// A page without print, at a fixed threshold and in the rows that the record asks for.
void PackBlankPage(const PageStudy &page, std::uint8_t *pDst, const std::uint8_t *pSrc, const NIDATA &ni);

// The page in black and white, nBytes of eight pixels each in a row: by all that is known, or by one threshold.
// byThreshold parts the levels of what is not on the paper.
void ProcessThresholdFast(const PageStudy &page, std::uint8_t byThreshold, std::uint8_t *pDst, int nBytes);
void GraySubArea2BW(const PageStudy &page, std::uint8_t byThreshold, std::uint8_t *pDst, int nBytes);
} // namespace bilevel
