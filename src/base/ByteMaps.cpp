/*
 * Steps on byte maps: a gray image is thresholded into one, marked areas grow or shrink by a
 * pixel, and rectangles are made uniform. Both neighbour filters are the same routine, Spread,
 * told by a flag which of the two values advances; it hands SpreadRow each row together with the
 * rows above and below. Source and destination must not overlap, since the destination is filled
 * before the source is read. Nothing is kept between calls.
 */
#include "base/ByteMaps.h"

#include "base/Neighbours.h"
#include "base/Threads.h"
#include "Quillmarch.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace
{
constexpr std::uint8_t BACKGROUND = 0, MARKED = 255;

// Pixels of value byOld next to one of value byNew take that over.
void SpreadRow(std::uint8_t *pDst, const std::uint8_t *pUp, const std::uint8_t *pMid, const std::uint8_t *pLow,
               int nWidth, std::uint8_t byOld, std::uint8_t byNew)
{
    ForNeighbours(nWidth, [=](int xLeft, int x, int xRight) {
        // With | in place of || all eight comparisons are made, so no branch depends on the
        // pixels.
        const bool bNear = (pUp[xLeft] == byNew) | (pUp[x] == byNew) | (pUp[xRight] == byNew) | (pMid[xLeft] == byNew) |
                           (pMid[xRight] == byNew) | (pLow[xLeft] == byNew) | (pLow[x] == byNew) |
                           (pLow[xRight] == byNew);
        // Growing, a 0 beside a 255 becomes 255, while a 7 in the same place stays 7.
        pDst[x] = (pMid[x] == byOld) & bNear ? byNew : pMid[x];
    });
}

int Spread(const std::uint8_t *pSrc, int nWidth, int nHeight, std::uint8_t *pDst, int nDstWidth, int nDstHeight,
           std::uint32_t unFill, bool bGrow)
{
    // The fill uses the destination's size, but the rows below are packed by nWidth: with a map 10
    // wide and a destination 12 wide, the second row still starts at byte 10.
    if (nDstWidth > 0 && nDstHeight > 0)
        std::memset(pDst, int(unFill & 0xFF), std::size_t(nDstWidth) * nDstHeight);
    if (unFill != BACKGROUND && unFill != MARKED)
        return ERR_NOTSUPPORT;
    if (nWidth < 1)
        return 0;
    ForRows(nHeight, [&](int y) {
        // Rows outside the map repeat the edge row: row(-1) is row 0. Marked areas that touch the
        // top or bottom are therefore not shrunk from that side.
        const auto row = [&](int yRow) { return pSrc + std::size_t(std::clamp(yRow, 0, nHeight - 1)) * nWidth; };
        SpreadRow(pDst + std::size_t(y) * nWidth, row(y - 1), row(y), row(y + 1), nWidth, bGrow ? BACKGROUND : MARKED,
                  bGrow ? MARKED : BACKGROUND);
    });
    return 0;
}
} // namespace

int ByteMapNeighbourFilter(const std::uint8_t *pSrc, int nWidth, int nHeight, std::uint8_t *pDst, int nDstWidth,
                           int nDstHeight, std::uint32_t unFill)
{
    return Spread(pSrc, nWidth, nHeight, pDst, nDstWidth, nDstHeight, unFill, unFill == MARKED);
}

int ByteMapNeighbourFilter2(const std::uint8_t *pSrc, int nWidth, int nHeight, std::uint8_t *pDst, int nDstWidth,
                            int nDstHeight, std::uint32_t unFill)
{
    return Spread(pSrc, nWidth, nHeight, pDst, nDstWidth, nDstHeight, unFill, unFill == BACKGROUND);
}

int ThresholdToByteMap(const std::uint8_t *pGray, int nWidth, int nHeight, std::uint8_t *pMap, int, int, int nThreshold,
                       int bMarkDark, double *pdRatio)
{
    const std::size_t nPixels = nWidth > 0 && nHeight > 0 ? std::size_t(nWidth) * nHeight : 0;
    std::size_t nMarked = 0;
    for (std::size_t i = 0; i < nPixels; ++i) {
        // With a threshold of 128, level 127 is marked when bMarkDark is set and level 128 when it
        // is not.
        const bool bMarked = (pGray[i] < nThreshold) == (bMarkDark != 0);
        pMap[i] = bMarked ? MARKED : BACKGROUND;
        nMarked += bMarked;
    }
    *pdRatio = nMarked > 0 ? double(nPixels - nMarked) / double(nMarked) : 1.0;
    return 0;
}

int CleanByteMapRect(std::uint8_t *pMap, int nBytesPerLine, int, int nLeft, int nTop, int nRight, int nBottom,
                     std::int32_t *plCleared, std::int32_t *plMode)
{
    constexpr std::int32_t FILL_NEUTRAL = 8, FILLED_GAPS = 1;
    // A rectangle with its sides swapped has no columns. It is not compared with the map's size,
    // so the caller must keep it inside.
    const std::size_t nColumns = std::size_t(std::max(nRight - nLeft, 0));
    const auto row = [&](int y) { return pMap + std::ptrdiff_t(y) * nBytesPerLine + nLeft; };
    const auto fill = [&](int nValue) {
        for (int y = nTop; y < nBottom; ++y)
            std::memset(row(y), nValue, nColumns);
    };
    *plCleared = 0;
    // This mode leaves *plMode at 8 and the flag at 0.
    if (*plMode == FILL_NEUTRAL) {
        fill(128);
        return 0;
    }
    std::ptrdiff_t nBackground = 0, nMarked = 0;
    for (int y = nTop; y < nBottom; ++y) {
        nBackground += std::count(row(y), row(y) + nColumns, BACKGROUND);
        nMarked += std::count(row(y), row(y) + nColumns, MARKED);
    }
    // 3 zeros among 97 marked pixels give 0.03 and are filled; 4 among 96 give 0.04 and all is
    // cleared. Other values do not count, but are overwritten too. Testing nMarked first keeps an
    // empty rectangle from dividing by zero.
    if (nMarked > 0 && double(nBackground) / double(nBackground + nMarked) <= 0.03) {
        fill(MARKED);
        if (nBackground > 0)
            *plMode = FILLED_GAPS;
    } else {
        fill(BACKGROUND);
        *plCleared = 1;
    }
    return 0;
}
