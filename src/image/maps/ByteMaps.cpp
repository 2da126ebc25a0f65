/*
 * Makes and reworks maps whose bytes are 0 for background and 255 for marked. A threshold turns
 * gray levels into such a map, two mirrored filters let one value spread by a pixel into the
 * other, and a last step makes a whole rectangle uniform. The caller provides the memory for all
 * results.
 */
#include "image/maps/ByteMaps.h"

#include "base/Threads.h"
#include "image/maps/Neighbours.h"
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
        const bool bNear = (pUp[xLeft] == byNew) | (pUp[x] == byNew) | (pUp[xRight] == byNew) | (pMid[xLeft] == byNew) |
                           (pMid[xRight] == byNew) | (pLow[xLeft] == byNew) | (pLow[x] == byNew) |
                           (pLow[xRight] == byNew);
        // A pixel of a third value, such as 128, is kept and does not spread.
        pDst[x] = (pMid[x] == byOld) & bNear ? byNew : pMid[x];
    });
}

void Fill(const Page &map, int nValue)
{
    // A negative width would become a huge size in memset.
    for (int y = 0; y < map.nHeight && map.nWidth > 0; ++y)
        std::memset(map.Row(y), nValue, std::size_t(map.nWidth));
}

int Spread(const ConstPage &src, const Page &dst, std::uint32_t unFill, bool bGrow)
{
    const bool bKnown = unFill == BACKGROUND || unFill == MARKED;
    if (!bKnown || dst.nWidth != src.nWidth || dst.nHeight != src.nHeight)
        Fill(dst, int(unFill & 0xFF));
    // The destination is filled even on this error, with the low byte: 300 leaves 44.
    if (!bKnown)
        return ERR_NOTSUPPORT;
    if (src.IsEmpty())
        return 0;
    ForRows(src.nHeight, [&](int y) {
        // The first and last rows stand in for their missing neighbours, which adds no new value.
        // Since rows read src while dst is written, the two must not share memory.
        SpreadRow(dst.Row(y), src.Row(std::max(y - 1, 0)), src.Row(y), src.Row(std::min(y + 1, src.nHeight - 1)),
                  src.nWidth, bGrow ? BACKGROUND : MARKED, bGrow ? MARKED : BACKGROUND);
    });
    return 0;
}
} // namespace

int ByteMapNeighbourFilter(const ConstPage &src, const Page &dst, std::uint32_t unFill)
{
    // 255 grows the marks, 0 wears them away; the second filter does the reverse.
    return Spread(src, dst, unFill, unFill == MARKED);
}

int ByteMapNeighbourFilter2(const ConstPage &src, const Page &dst, std::uint32_t unFill)
{
    return Spread(src, dst, unFill, unFill == BACKGROUND);
}

double ThresholdToByteMap(const ConstPage &gray, const Page &map, int nThreshold, bool bMarkDark)
{
    std::int64_t llMarked = 0;
    for (int y = 0, nWidth = gray.nWidth; y < gray.nHeight; ++y) {
        const std::uint8_t *pGray = gray.Row(y);
        std::uint8_t *pMap = map.Row(y);
        for (int x = 0; x < nWidth; ++x) {
            // The threshold itself counts as bright: at 100, level 100 is marked only when
            // bMarkDark is false.
            const bool bMarked = (pGray[x] < nThreshold) == bMarkDark;
            pMap[x] = bMarked ? MARKED : BACKGROUND;
            llMarked += bMarked;
        }
    }
    // Unmarked pixels per marked one: 20 marked of 100 give 80 / 20 = 4.
    return llMarked > 0 ? double(std::int64_t(gray.nWidth) * gray.nHeight - llMarked) / double(llMarked) : 1.0;
}

void CleanByteMapRect(const Page &rect, std::int32_t *plCleared, std::int32_t *plMode)
{
    constexpr std::int32_t FILL_NEUTRAL = 8, FILLED_GAPS = 1;
    *plCleared = 0;
    // The mode is input here and may be output below, so a caller has to set it before each call.
    if (*plMode == FILL_NEUTRAL)
        return Fill(rect, 128);
    std::ptrdiff_t nBackground = 0, nMarked = 0;
    for (int y = 0; y < rect.nHeight && rect.nWidth > 0; ++y) {
        nBackground += std::count(rect.Row(y), rect.Row(y) + rect.nWidth, BACKGROUND);
        nMarked += std::count(rect.Row(y), rect.Row(y) + rect.nWidth, MARKED);
    }
    // Other values count for neither side. With 97 marked, 3 background pixels are filled, but 4
    // beside 96 clear the rectangle.
    if (nMarked > 0 && double(nBackground) / double(nBackground + nMarked) <= 0.03) {
        Fill(rect, MARKED);
        if (nBackground > 0)
            *plMode = FILLED_GAPS;
    } else {
        // A rectangle without marks ends here too and is reported as cleared, with the mode
        // unchanged.
        Fill(rect, BACKGROUND);
        *plCleared = 1;
    }
}
