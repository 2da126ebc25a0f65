// The images on which holes are looked for: a gray copy at 200 dpi, its edges, and in the band along the sides of the
// page the pixels that have the backing's colour or another strong one. An edge is a gradient well above the page's
// most frequent one, which is that of its grain. On a dark backing all paper counts as edge too, so that a hole is a
// gap in it; on a white one a hole shows only by its shadow.
#include "base/Threads.h"
#include "image/maps/Morphology.h"
#include "image/PixelFormats.h"
#include "image/scale/Resize.h"
#include "platform/Vectors.h"
#include "repair/holes/Steps.h"
#include "repair/Pixels.h"

namespace holes
{
namespace
{
constexpr int EDGE_ABOVE_GRAIN = 5000; // in squared gradients
constexpr int EXTEND_UP_TO = 10;

// Calls span(y, xFrom, xTo) on the team for the parts of each row that lie in the band, xTo not included.
template <class Span> void ForBandSpans(const PHRInfo &info, Span span)
{
    ForRows(info.gray.nHeight, [&](int y) {
        if (y <= BAND || y >= info.Bottom() || info.Right() <= BAND + 1) {
            span(y, 0, info.gray.nWidth);
        } else {
            span(y, 0, BAND + 1);
            span(y, info.Right(), info.gray.nWidth);
        }
    });
}

bool ErodeBand(const PHRInfo &info, const Page &map, std::uint8_t byBits)
{
    return MaskBitErode(map, byBits, BAND, info.Bottom(), BAND, info.Right()) == 0;
}

bool DilateBand(const PHRInfo &info, const Page &map, std::uint8_t byBits)
{
    return MaskBitDilate(map, byBits, BAND, info.Bottom(), BAND, info.Right()) == 0;
}

PageBuffer MakeMap(const PHRInfo &info)
{
    return MakePage(info.gray.nWidth, info.gray.nHeight, Format::GRAY, ZERO_FILLED);
}

// The levels strictly between the two.
struct Levels {
    int nAbove, nBelow;

    bool Hold(int nLevel) const { return (nLevel > nAbove) & (nLevel < nBelow); }
};

VECTOR_FORMS void MarkLevels(std::uint8_t *pMap, const std::uint8_t *pGray, int nCount, Levels levels)
{
#pragma omp simd
    for (int x = 0; x < nCount; ++x)
        pMap[x] = levels.Hold(pGray[x]) ? MARKED : 0;
}

VECTOR_FORMS void MarkColors(std::uint8_t *pMap, const std::uint8_t *pRgb, int nCount, Levels red, Levels green,
                             Levels blue)
{
#pragma omp simd
    for (std::ptrdiff_t x = 0; x < nCount; ++x)
        pMap[x] = red.Hold(pRgb[3 * x]) & green.Hold(pRgb[3 * x + 1]) & blue.Hold(pRgb[3 * x + 2]) ? MARKED : 0;
}

// In the shadow of the paper the backing is much darker than elsewhere, most of all in blue. It is hardly lighter.
bool PHRMarkBackgroundColor(const ConstPage &work, PHRInfo &info)
{
    info.backgroundMap = MakeMap(info);
    const Page map = info.backgroundMap;
    if (!map)
        return false;
    const int nLighter = info.IsSensitive() ? 40 : 20;
    const auto near = [=](int nLevel, int nDarker) { return Levels{nLevel - nDarker, nLevel + nLighter}; };
    ForBandSpans(info, [&](int y, int xFrom, int xTo) {
        if (work.IsColor())
            MarkColors(map.Row(y) + xFrom, work.Row(y) + 3 * xFrom, xTo - xFrom, near(info.backing.byRed, 100),
                       near(info.backing.byGreen, 100), near(info.backing.byBlue, 115));
        else
            MarkLevels(map.Row(y) + xFrom, work.Row(y) + xFrom, xTo - xFrom, near(info.BGGray, 100));
    });
    return (info.IsSensitive() || ErodeBand(info, map, MARKED)) && DilateBand(info, map, MARKED);
}

// Strong is a colour whose two largest differences between channels come to more than 55.
VECTOR_FORMS void MarkStrongColors(std::uint8_t *pMap, const std::uint8_t *pBackground, const std::uint8_t *pRgb,
                                   int nCount)
{
#pragma omp simd
    for (std::ptrdiff_t x = 0; x < nCount; ++x) {
        const int nRed = pRgb[3 * x], nGreen = pRgb[3 * x + 1], nBlue = pRgb[3 * x + 2];
        const int d1 = std::abs(nRed - nGreen), d2 = std::abs(nRed - nBlue), d3 = std::abs(nGreen - nBlue);
        const int nLargestTwo = d1 + d2 + d3 - std::min(d1, std::min(d2, d3));
        pMap[x] = (nLargestTwo > 55) & (pBackground[x] != MARKED) ? MARKED : 0;
    }
}

bool PHRRGB2GrayMarkColor(const ConstPage &rgb, PHRInfo &info)
{
    RGB2Gray(rgb, info.gray);
    if (info.IsDark())
        return true;
    info.colorMap = MakeMap(info);
    if (info.colorMap)
        ForBandSpans(info, [&](int y, int xFrom, int xTo) {
            MarkStrongColors(info.colorMap.Row(y) + xFrom, info.backgroundMap.Row(y) + xFrom, rgb.Row(y) + 3 * xFrom,
                             xTo - xFrom);
        });
    return bool(info.colorMap);
}

bool FillGrayAndColorMaps(const ConstPage &src, PHRInfo &info)
{
    if (!src.IsColor() || !info.IsColorBackground())
        return ResizeNearestConvert(src, info.gray) == 0 &&
               (!info.IsColorBackground() || PHRMarkBackgroundColor(info.gray, info));
    const PageBuffer rgb = MakePage(info.gray.nWidth, info.gray.nHeight, Format::RGB);
    return rgb && ResizeNearestConvert(src, rgb) == 0 && PHRMarkBackgroundColor(rgb, info) &&
           PHRRGB2GrayMarkColor(rgb, info);
}

VECTOR_FORMS void GradientRow(int *pnGradients, const std::uint8_t *pRow, int nWidth)
{
#pragma omp simd
    for (int x = 1; x < nWidth - 1; ++x)
        pnGradients[x] = repair::SquaredGradient(pRow - nWidth, pRow, pRow + nWidth, x);
}

// The most frequent squared gradient, the smallest of equally frequent ones. Negative without memory.
int GrainOf(const ConstPage &gray)
{
    const Buffer<std::uint32_t> counts = MakeBuffer<std::uint32_t>(repair::SQUARED_GRADIENTS, ZERO_FILLED);
    const Buffer<int> gradients = MakeBuffer<int>(gray.nWidth);
    if (!counts || !gradients)
        return -1;
    for (int y = 1, nWidth = gray.nWidth; y < gray.nHeight - 1; ++y) {
        GradientRow(gradients.get(), gray.Row(y), nWidth);
        for (int x = 1; x < nWidth - 1; ++x)
            ++counts[gradients[x]];
    }
    std::uint32_t unMost = 0;
    for (int i = 0; i < repair::SQUARED_GRADIENTS; ++i)
        unMost = std::max(unMost, counts[i]);
    return int(std::find(counts.get(), counts.get() + repair::SQUARED_GRADIENTS, unMost) - counts.get());
}

// The outermost pixels of the page have no gradient.
VECTOR_FORMS void EdgeRow(std::uint8_t *pMask, const std::uint8_t *pRow, int nWidth, bool bInnerRow, int nGradientAbove,
                          std::uint8_t byLevelAbove)
{
#pragma omp simd
    for (int x = 0; x < nWidth; ++x)
        pMask[x] = pRow[x] > byLevelAbove;
    if (!bInnerRow)
        return;
#pragma omp simd
    for (int x = 1; x < nWidth - 1; ++x)
        pMask[x] |= repair::SquaredGradient(pRow - nWidth, pRow, pRow + nWidth, x) > nGradientAbove;
}

bool MakeEdgeMask(PHRInfo &info)
{
    const ConstPage gray = info.gray;
    const int nGrain = GrainOf(gray);
    info.edgeMask = MakePage(gray.nWidth, gray.nHeight);
    if (nGrain < 0 || !info.edgeMask)
        return false;
    const std::uint8_t byPaperAbove = info.IsDark() && !info.IsSensitive() ? PHRInfo::DARK : 255;
    ForRows(gray.nHeight, [&](int y) {
        EdgeRow(info.edgeMask.Row(y), gray.Row(y), gray.nWidth, y > 0 && y < gray.nHeight - 1,
                nGrain + EDGE_ABOVE_GRAIN, byPaperAbove);
    });
    return DilateBand(info, info.edgeMask, PHR_MASK_EDGE) && ErodeBand(info, info.edgeMask, PHR_MASK_EDGE);
}

// Marks from (x, y) in one direction up to the first edge pixel, if one is near.
void ExtendToEdge(const PHRInfo &info, int x, int y, int dx, int dy)
{
    const ConstPage mask = info.edgeMask;
    for (int n = 0; n <= EXTEND_UP_TO; ++n, x += dx, y += dy) {
        if (x < 0 || x >= mask.nWidth || y < 0 || y >= mask.nHeight)
            return;
        if (mask.Row(y)[x] == 0)
            continue;
        for (int i = 0; i <= n; ++i)
            info.extendedMap.Row(y - i * dy)[x - i * dx] = MARKED;
        return;
    }
}

// A mid-tone backing makes weak edges, so its own areas are traced too. They end short of the rim of a hole.
bool PHRExtendBackgroundToEdges(PHRInfo &info)
{
    constexpr SCPoint NEIGHBOURS[] = {{0, -1}, {0, 1}, {-1, 0}, {1, 0}};
    const ConstPage map = info.backgroundMap;
    info.extendedMap = CopyOfPage(map);
    if (!info.extendedMap)
        return false;
    for (int y = 1; y < map.nHeight - 1; ++y)
        for (int x = 1; x < map.nWidth - 1; ++x)
            if (map.Row(y)[x] == MARKED)
                for (const auto [dx, dy] : NEIGHBOURS)
                    if (map.Row(y + dy)[x + dx] != MARKED)
                        ExtendToEdge(info, x, y, dx, dy);
    return true;
}
} // namespace

int PrepareWorkMaps(const ConstPage &src, int nResolution, PHRInfo &info)
{
    const auto atWorkDpi = [=](std::int64_t llPixels) { return int(llPixels * WORK_DPI / nResolution); };
    info.gray = MakePage(atWorkDpi(src.nWidth), atWorkDpi(src.nHeight));
    const bool bMade = info.gray && FillGrayAndColorMaps(src, info) && MakeEdgeMask(info) &&
                       (!info.IsMidTone() || PHRExtendBackgroundToEdges(info));
    return bMade ? 0 : repair::NoMemory(LOG_HERE);
}
} // namespace holes
