/*
 * Reduces a page to a lower resolution, either as one interleaved page or as separate planes for
 * colour detection. bgpGetPosition first ties every row and column of the target grid to its
 * nearest place in the source. For planes, each row is sampled and converted to LCC at once, and
 * smoothing follows when all rows are there. The planes share one buffer and live as long as
 * ColorPlanes holds it. Any failure yields an empty result.
 */
#include "color/detection/Planes.h"

#include "base/Threads.h"
#include "enhance/Filter.h"
#include "image/DebugImage.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <span>

namespace bgp
{
namespace
{
// ---- Reduction ----

// pPixels is column xFirst of a row. Returns where the output goes on.
std::uint8_t *PickPixels(const std::uint8_t *pPixels, Format format, int xFirst, std::span<const int> columns,
                         std::uint8_t *pOut)
{
    // Output is one byte a pixel for gray and otherwise R, G, B, whatever the order or pixel size
    // of the source.
    const PixelLayout layout = LayoutOf(format);
    for (const int x : columns) {
        const std::uint8_t *pPixel = pPixels + (x - xFirst) * (layout.nBits / 8);
        *pOut++ = pPixel[layout.nRed];
        if (format != Format::GRAY) {
            *pOut++ = pPixel[layout.nGreen];
            *pOut++ = pPixel[layout.nBlue];
        }
    }
    return pOut;
}

// Of the pixels xFrom to xTo - 1, in the format of the page. The nine samples lie nReach apart, and inside the page.
VECTOR_FORMS void MeansOfNine(const ConstPage &page, int y, int nReach, int xFrom, int xTo, std::uint8_t *pMeans)
{
    // Multiplying and shifting replaces a division by 9. The constant is rounded up to 7282, so a
    // sum of 18 gives 2, where 7281 would give 1. The largest sum, 9 * 255 = 2295, still gives
    // 255.
    constexpr std::uint32_t NINTH = 65536 / 9 + 1;
    const std::uint8_t *pAbove = page.Row(std::max(y - nReach, 0)), *pRow = page.Row(y);
    const std::uint8_t *pBelow = page.Row(std::min(y + nReach, page.nHeight - 1));
    const int nStep = page.PixelBytes(), nAside = nReach * nStep, nFirst = xFrom * nStep, xLast = page.nWidth - 1;
    const auto mean = [=](int nLeft, int i, int nRight) {
        const auto column = [=](int j) { return pAbove[j] + pRow[j] + pBelow[j]; };
        pMeans[i - nFirst] = std::uint8_t(std::uint16_t(column(nLeft) + column(i) + column(nRight)) * NINTH >> 16);
    };
    // Clamping is done in pixels and the channel added afterwards, so a channel is averaged only
    // with itself.
    const auto atEdge = [&](int xEdgeFrom, int xEdgeTo) {
        for (int x = xEdgeFrom; x < xEdgeTo; ++x)
            for (int k = 0; k < nStep; ++k)
                mean(std::max(x - nReach, 0) * nStep + k, x * nStep + k, std::min(x + nReach, xLast) * nStep + k);
    };
    // Only the middle part can do without clamping. With a width of 100 and a reach of 3, the
    // edges are 0 to 2 and 97 to 99. A page of 4 pixels has no middle, and both edge calls
    // together still cover each pixel once.
    const int xInnerFrom = std::clamp(nReach, xFrom, xTo), xInnerTo = std::clamp(page.nWidth - nReach, xInnerFrom, xTo);
    atEdge(xFrom, xInnerFrom);
#pragma omp simd
    for (int i = xInnerFrom * nStep; i < xInnerTo * nStep; ++i)
        mean(i - nAside, i, i + nAside);
    atEdge(xInnerTo, xTo);
}

// Smoothing every pixel of a stretch with vectors is faster than smoothing only those that are picked.
void PickMeans(const ConstPage &page, int y, int nReach, std::span<const int> columns, std::uint8_t *pOut)
{
    constexpr int STRETCH = 1024;
    std::array<std::uint8_t, 4 * STRETCH> means;
    for (auto first = columns.begin(); first != columns.end();) {
        const int xFrom = *first, xTo = std::min(xFrom + STRETCH, page.nWidth);
        // The columns must ascend for this search. With every third one wanted, the first stretch
        // covers 0 to 1023 and the next starts at 1026, so gaps between stretches are not
        // smoothed.
        const auto last = std::lower_bound(first, columns.end(), xTo);
        MeansOfNine(page, y, nReach, xFrom, xTo, means.data());
        pOut = PickPixels(means.data(), page.format, xFrom, {first, last}, pOut);
        first = last;
    }
}

// ---- Planes ----

ColorPlanes MakePlanes(const SampleGrid &grid, int nChannels)
{
    constexpr int PLANES = 7;
    ColorPlanes planes;
    // The height of all planes together must fit an int; a higher grid ends like a failed
    // allocation.
    if (grid.nHeight <= INT32_MAX / PLANES)
        planes.memory = MakeAnalysisPage(grid.nWidth, PLANES * grid.nHeight, Format::GRAY, LOG_HERE);
    if (!planes)
        return planes;
    const auto plane = [&](int n) { return planes.memory.Region(0, n * grid.nHeight, grid.nWidth, grid.nHeight); };
    planes.nChannels = nChannels;
    planes.nDpi = grid.resolution.nX;
    planes.map = plane(0);
    planes.lcc = {plane(1), plane(2), plane(3)};
    // On a gray page R, G, B and L are one and the same plane, so a write to one changes all four.
    planes.rgb = nChannels == 1 ? PlaneTriple{plane(1), plane(1), plane(1)} : PlaneTriple{plane(4), plane(5), plane(6)};
    return planes;
}

struct Sampler {
    const MaskedImage &source;
    NearestSamples inImage, inMask;
    bool bFillPrint;

    std::uint8_t MaskAt(int x, int y) const { return source.mask.Row(inMask.rows[y])[inMask.columns[x]]; }
    const std::uint8_t *PixelAt(int x, int y, int nPixelBytes) const
    {
        return source.image.Row(inImage.rows[y]) + inImage.columns[x] * nPixelBytes;
    }
};

// The first of the four neighbours that takes part, else the sample itself.
std::pair<int, int> PaperBeside(const Sampler &sampler, const ConstPage &map, int x, int y)
{
    // Beyond the border a neighbour falls back on the sample itself, which is not MASK_IN and so
    // is passed over. The source mask is asked, not the map, whose other rows may not be filled
    // yet.
    const std::pair<int, int> neighbours[] = {{std::max(x - 1, 0), y},
                                              {std::min(x + 1, map.nWidth - 1), y},
                                              {x, std::max(y - 1, 0)},
                                              {x, std::min(y + 1, map.nHeight - 1)}};
    for (const auto &neighbour : neighbours)
        if (sampler.MaskAt(neighbour.first, neighbour.second) == MASK_IN)
            return neighbour;
    return {x, y};
}

// Returns how many of the row's samples take part.
int SampleRow(const Sampler &sampler, const ColorPlanes &planes, int y)
{
    const PixelLayout layout = LayoutOf(sampler.source.image.format);
    const int nWidth = planes.map.nWidth;
    std::uint8_t *pMap = planes.map.Row(y);
    std::uint8_t *pRed = planes.rgb[0].Row(y), *pGreen = planes.rgb[1].Row(y), *pBlue = planes.rgb[2].Row(y);
    for (int x = 0; x < nWidth; ++x) {
        pMap[x] = sampler.MaskAt(x, y);
        // Only the colour is borrowed. The map keeps its value, so a filled sample is not counted
        // as background, but smoothing mixes less print into the paper beside it.
        const bool bFill = sampler.bFillPrint && pMap[x] != MASK_IN;
        const auto [xFrom, yFrom] = bFill ? PaperBeside(sampler, planes.map, x, y) : std::pair{x, y};
        const std::uint8_t *pPixel = sampler.PixelAt(xFrom, yFrom, layout.nBits / 8);
        pRed[x] = pPixel[layout.nRed];
        pGreen[x] = pPixel[layout.nGreen];
        pBlue[x] = pPixel[layout.nBlue];
    }
    return int(std::count(pMap, pMap + nWidth, MASK_IN));
}

VECTOR_FORMS void ConvertRowToLCC(const ColorPlanes &planes, int y)
{
    const std::uint8_t *pRed = planes.rgb[0].Row(y), *pGreen = planes.rgb[1].Row(y), *pBlue = planes.rgb[2].Row(y);
    std::uint8_t *pL = planes.lcc[LCC_L].Row(y), *pC1 = planes.lcc[LCC_C1].Row(y), *pC2 = planes.lcc[LCC_C2].Row(y);
    const int nWidth = planes.map.nWidth;
#pragma omp simd
    for (int x = 0; x < nWidth; ++x) {
        // All three levels are read before L is written, since on a gray page L overwrites them.
        const int nRed = pRed[x], nGreen = pGreen[x], nBlue = pBlue[x];
        pL[x] = std::uint8_t(RGBToLCC(nRed, nGreen, nBlue)[LCC_L]);
        pC1[x] = std::uint8_t(RGBToLCC(nRed, nGreen, nBlue)[LCC_C1]);
        pC2[x] = std::uint8_t(RGBToLCC(nRed, nGreen, nBlue)[LCC_C2]);
    }
}

bool SmoothPlanes(const ColorPlanes &planes)
{
    const auto smooth = [](const Page &plane) { return QMFBlur_8u_C1(plane, plane, 1, 80) == MSG_SUCCESS; };
    // One pass is enough for gray, as R, G and B would only smooth L again. In colour, LCC has
    // been made from the unsmoothed R, G and B and is smoothed by itself.
    if (planes.nChannels == 1)
        return smooth(planes.lcc[LCC_L]);
    return std::ranges::all_of(planes.rgb, smooth) && std::ranges::all_of(planes.lcc, smooth);
}

void DumpPlanes(const ColorPlanes &planes)
{
    const Resolution resolution = planes.Grid().resolution;
    for (int k = 0; k < 3; ++k) {
        char szName[32];
        std::snprintf(szName, sizeof szName, "QMBGP_C_RGBImage%d.tif", k);
        SaveDebugImage(DUMP_PLANES, planes.rgb[k], resolution, szName);
        std::snprintf(szName, sizeof szName, "QMBGP_C_LCCImage%d.tif", k);
        SaveDebugImage(DUMP_PLANES, planes.lcc[k], resolution, szName);
    }
    SaveDebugImage(DUMP_PLANES, planes.map, resolution, "QMBGP_C_BGROI.tif");
}
} // namespace

PageBuffer bgpScaleRGB(const ConstPage &page, Resolution resolution, int nDpi, Reduction reduction)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    const SampleGrid pageGrid(page, resolution), grid = pageGrid.At(nDpi);
    PageBuffer scaled =
        MakeAnalysisPage(grid.nWidth, grid.nHeight, page.IsColor() ? Format::RGB : Format::GRAY, LOG_HERE);
    if (!scaled)
        return OutWith(scope, PageBuffer{});
    const NearestSamples inPage = bgpGetPosition(grid, pageGrid);
    if (!inPage)
        return OutWith(scope, PageBuffer{});
    // The nine samples spread over about one target pixel: 600 to 100 dpi gives a reach of 3.
    // Below a ratio of 4 it is 1.
    const int nReach = std::clamp(resolution.nX / nDpi / 2, 1, 8);
    const std::span<const int> columns(inPage.columns.get(), grid.nWidth);
    // Means go straight to the output only if every pixel is wanted and the format matches,
    // because MeansOfNine keeps the page's order of channels. Otherwise PickMeans selects and
    // reorders.
    ForRows(grid.nHeight, [&](int y) {
        if (reduction == Reduction::NEAREST)
            PickPixels(page.Row(inPage.rows[y]), page.format, 0, columns, scaled.Row(y));
        else if (nDpi == resolution.nX && scaled.format == page.format)
            MeansOfNine(page, inPage.rows[y], nReach, 0, page.nWidth, scaled.Row(y));
        else
            PickMeans(page, inPage.rows[y], nReach, columns, scaled.Row(y));
    });
    return scaled;
}

ColorPlanes bgpScaleToRGBLCC(const MaskedImage &source, int nDpi, bool bFillPrint)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    // The grid follows the mask, and the image is looked up through its own resolution, so the two
    // may differ in size.
    const SampleGrid maskGrid(source.mask, source.maskResolution), grid = maskGrid.At(nDpi);
    ColorPlanes planes = MakePlanes(grid, source.image.IsColor() ? 3 : 1);
    if (!planes)
        return OutWith(scope, ColorPlanes{});
    const Sampler sampler{source, bgpGetPosition(grid, {source.image, source.imageResolution}),
                          bgpGetPosition(grid, maskGrid), bFillPrint};
    if (!sampler.inImage || !sampler.inMask)
        return OutWith(scope, ColorPlanes{});

    std::atomic<int> nBackground = 0;
    ForRows(grid.nHeight, [&](int y) {
        nBackground += SampleRow(sampler, planes, y);
        ConvertRowToLCC(planes, y);
    });
    planes.nBackground = nBackground;
    // Smoothing works on whole planes in place, so it has to wait until every row is sampled and
    // converted.
    if (!SmoothPlanes(planes))
        return OutWith(scope, ColorPlanes{});
    DumpPlanes(planes);
    return planes;
}
} // namespace bgp
