// The threshold by regions. The paper is found, and the page is reduced to a thumbnail and to cells (Steps.h). The
// gradients of the thumbnail tell edges and text from flat areas (PixelClasses.cpp). Dark cells that touch form a
// region of print, and each region gets a threshold from the histogram of its own cells (Regions.cpp,
// PrintThreshold.cpp). At edges a pixel is also compared with the mean round it, and lone dark pixels are removed
// (Strips.cpp).
//
// A very sharp page, or one in black and white, gets one threshold for all of it. A page with too many regions, such as
// one full of specks, gets a cruder value for each flat area (FlatFill.cpp). Only cells darker than 128 form regions,
// so lighter print is kept by its edges at most.
//
// Steps that can run out of memory return false then.
#include "bilevel/regions/RegionThreshold.h"

#include "base/Guard.h"
#include "base/Log.h"
#include "base/ProductData.h"
#include "bilevel/regions/Steps.h"
#include "image/DebugImage.h"
#include "image/PixelFormats.h"
#include "image/Record.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace bilevel
{
namespace
{
struct ResolutionClass {
    int nBelow; // dots per inch
    int nReduction, nMargin;
};
constexpr ResolutionClass RESOLUTIONS[] = {{200, 1, 4}, {250, 2, 6},  {350, 3, 8},
                                           {450, 3, 9}, {750, 4, 10}, {65536, 6, 10}};

const ResolutionClass &ClassOf(int nDotsPerInch)
{
    return *std::find_if(std::begin(RESOLUTIONS), std::end(RESOLUTIONS),
                         [=](const ResolutionClass &resolution) { return nDotsPerInch < resolution.nBelow; });
}

std::int32_t SensitivityOf(const NIDATA &ni)
{
    std::uint32_t unSensitivity = ni.OutImage.BW.Sensitivity;
    if (unSensitivity == 0)
        GetProductData(nullptr, nullptr, 40, &unSensitivity);
    return std::int32_t(unSensitivity);
}

void SetSensitivity(ThresholdContext &context, std::int32_t nSensitivity)
{
    context.nSensitivity = nSensitivity;
    context.nSensitivityHalf = nSensitivity / 2;
    context.nSensitivityDouble = 2 * nSensitivity;
}

bool AllocatePlanes(PageStudy &page, bool bColour)
{
    const auto plane = [&] { // row functions work in whole vectors and may read past the last row
        return MakeRows<std::uint8_t>(page.nThumbnailHeight + 1, page.nThumbnailWidth + 16, ZERO_FILLED);
    };
    page.thumbnail = plane();
    page.classes = plane();
    page.regions = plane();
    page.cells = MakeRows<std::uint8_t>(2 * page.ver + 1, page.hor, ZERO_FILLED);
    if (bColour)
        page.converted = MakeRows<std::uint8_t>(page.nHeight, page.nWidth);
    return page.thumbnail && page.classes && page.regions && page.cells && (!bColour || page.converted);
}

// Finds where the paper is and how the backing looks. The search takes the size with the margins.
std::int32_t FindPaper(PageStudy &page, const std::uint8_t *pSrc, NIDATA ni)
{
    ni.InImage.Pixel += std::uint32_t(2 * page.nMargin);
    ni.InImage.Line += std::uint32_t(2 * page.nMargin);
    const std::int32_t nResult = DetectPaperEdge(page.context, pSrc, page.cells.get(), &ni, page.nWidth, page.nHeight,
                                                 page.nReduction, page.nMargin);
    page.byBacking = ni.InImage.BackgroundColor;
    PaperRect &area = page.context.ImageArea;
    area = {std::max(area.left, 0), std::max(area.top, 0), std::min(area.right, page.nWidth),
            std::min(area.bottom, page.nHeight)};
    return nResult;
}

bool FindRegionThresholds(PageStudy &page)
{
    BackgroundSeparation(page);
    QM_LOG_AT(LOG_PLAIN, "Background Separation, absBlack=%d\n", page.byBlack);
    bool bTooMany = page.hor * page.ver < 8; // the page is too small for regions
    if (!bTooMany) {
        const Buffer<std::uint8_t> scratch = MakeRows<std::uint8_t>(page.ver, page.hor);
        if (!scratch)
            return false;
        Connect2(page.CellMap(), scratch.get(), page.hor, page.ver);
        QM_LOG_AT(LOG_PLAIN, "pBlood\n");
        if (!RegionThresholds(page, &bTooMany))
            return false;
    }
    return !bTooMany || FlatColor(page);
}

constexpr std::uint8_t LOWEST_THRESHOLD = 65, HIGHEST_THRESHOLD = 128;

// Whether a dark shade fills a good part of the page. Print on it would be lost at the usual threshold.
bool HasDarkShade(const PageStudy &page)
{
    std::int64_t llShaded = 0;
    for (int y = 0; y < page.nHeight; ++y)
        llShaded += std::count_if(page.GrayRow(y), page.GrayRow(y) + page.nWidth, [](std::uint8_t byLevel) {
            return byLevel >= LOWEST_THRESHOLD && byLevel < HIGHEST_THRESHOLD;
        });
    return 16 * llShaded > std::int64_t(page.nWidth) * page.nHeight;
}

// bSharp: one threshold does for the whole page. The result is made in memory of its own, for the page may lie where it
// goes. Behind the page's last pixel its rows are white.
bool PackPage(const PageStudy &page, bool bSharp, std::uint8_t *pDst, int nOutBytes, std::int32_t *pStatus)
{
    const int nBytes = std::min(nOutBytes, (page.nWidth + 7) / 8);
    const Buffer<std::uint8_t> packed = MakeRows<std::uint8_t>(page.nHeight, nBytes);
    if (!packed)
        return false;
    const std::uint8_t byThreshold =
        bSharp && HasDarkShade(page) ? LOWEST_THRESHOLD : std::clamp(page.byMean, LOWEST_THRESHOLD, HIGHEST_THRESHOLD);
    if (bSharp) {
        QM_LOG_AT(LOG_PLAIN, "GraySubArea2BW,  absBlack=%d, BackgroundColor=%d\n", byThreshold, page.byBacking);
        GraySubArea2BW(page, byThreshold, packed.get(), nBytes);
    } else {
        ProcessThresholdFast(page, byThreshold, packed.get(), nBytes);
        QM_LOG_AT(LOG_PLAIN, "####################################### process gray result (std dev occupied)\n");
    }
    const auto write = [&] {
        for (std::int64_t y = 0; y < page.nHeight; ++y) {
            std::uint8_t *pRow = pDst + y * nOutBytes;
            std::memcpy(pRow, packed.get() + y * nBytes, std::size_t(nBytes));
            if (8 * nBytes > page.nWidth)
                pRow[nBytes - 1] |= std::uint8_t(0xFF >> page.nWidth % 8);
            std::memset(pRow + nBytes, 0xFF, std::size_t(nOutBytes - nBytes));
        }
    };
    if (Guarded(write))
        *pStatus = SS_CONVERSIONFAILED;
    return true;
}

// 0 or the code of what went wrong.
std::int32_t Threshold(PageStudy &page, std::uint8_t *pDst, const std::uint8_t *pSrc, NIDATA *pNi,
                       std::int32_t *pStatus)
{
    if (!AllocatePlanes(page, pNi->InImage.BitsPerPixel > 8))
        return ERR_LOWMEMORY;
    const int nOutBytes = pNi->OutImage.BW.BytesPerLine;
    bool bPacked = true;
    if (const std::int32_t nResult = FindPaper(page, pSrc, *pNi); nResult == SS_BLANKPAGE) {
        PackBlankPage(page, pDst, pSrc, *pNi);
        QM_LOG_AT(LOG_PLAIN, "DoScanEye2 out - blank paper\n\n");
    } else if (nResult != 0) {
        return nResult;
    } else {
        const std::int32_t nSensitivity = page.context.nSensitivity;
        PrepareGrayPlane(page, pSrc, *pNi);
        SetSensitivity(page.context, page.context.nSensitivity);
        bool bSharp = page.bBlackAndWhite;
        if (!bSharp && (!ClassifyPixels(page, nSensitivity, &bSharp) || (!bSharp && !FindRegionThresholds(page))))
            return ERR_LOWMEMORY;
        bPacked = bSharp || (pNi->OutImage.OutMode & BWIMAGE);
        if (bPacked && !PackPage(page, bSharp, pDst, nOutBytes, pStatus))
            return ERR_LOWMEMORY;
    }
    pNi->OutImage.ImageWidth = bPacked ? 8 * std::uint32_t(nOutBytes) : std::uint32_t(page.nWidth);
    pNi->OutImage.ImageHeight = std::uint32_t(page.nHeight);
    if (bPacked)
        SaveDebugImage(0, PackedView(pDst, 8 * nOutBytes, page.nHeight, Format::BW), ResolutionOf(*pNi),
                       "dynamic_bw.tif");
    return 0;
}
} // namespace

void PackBlankPage(const PageStudy &page, std::uint8_t *pDst, const std::uint8_t *pSrc, const NIDATA &ni)
{
    const ConstPage src = LinesAsGiven(pSrc, WithoutOffset(ni));
    const Page bw = PackedView(pDst, 8 * ni.OutImage.BW.BytesPerLine, page.nHeight, Format::BW);
    if (src.format == Format::GRAY)
        Gray2BW(src, bw, 128, 255);
    else if (src.format == Format::RGB)
        Color2BW(src, bw, 128, 255, 0);
}

Outcome DoScanEye2(std::uint8_t *pDst, const std::uint8_t *pSrc, NIDATA &ni)
{
    QM_LOG(LOG_PLAIN, "In\n");
    const NIINIMAGE in = ni.InImage;
    QM_LOG(LOG_PLAIN,
           "ScanMode=%d, BitsPerPixel=%d, BytesPerLine=%u, ImageWidth=%u, ImageHeight=%u, Background=%d, XRes=%d\n",
           in.ScanMode, in.BitsPerPixel, in.BytesPerLine, in.Pixel, in.Line, in.BackgroundColor, in.XRes);
    SaveDebugImage(0, LinesAsGiven(pSrc, WithoutOffset(ni)), ResolutionOf(ni), "dynamic_in.tif");

    const ResolutionClass &resolution = ClassOf(in.XRes);
    const std::uint32_t unLeast = std::uint32_t(2 * resolution.nMargin);
    if (in.Pixel < unLeast || in.Line < unLeast) {
        QM_LOG(LOG_PLAIN, "####################################### image too small\n");
        return {ERR_ENGINE, SS_ILLEGALDATA};
    }
    if (ni.OutImage.BW.BytesPerLine == 0)
        ni.OutImage.BW.BytesPerLine = std::uint16_t(in.Pixel / 8);

    Outcome outcome = {ERR_LOWMEMORY};
    if (std::uint64_t(in.Pixel) * in.Line <= UINT32_MAX) { // else its planes would be too large as well
        PageStudy page{int(in.Pixel), int(in.Line), resolution.nReduction, resolution.nMargin};
        SetSensitivity(page.context, SensitivityOf(ni));
        outcome.lResult = Threshold(page, pDst, pSrc, &ni, &outcome.lStatus);
    }
    if (outcome.lResult == ERR_LOWMEMORY) {
        QM_LOG(LOG_PLAIN, "####################################### failure to allocate memory\n");
        outcome = NO_MEMORY;
    }
    if (outcome.Failed())
        QM_LOG(LOG_PLAIN, "out: %d\n\n", outcome.lResult);
    else
        QM_LOG(LOG_PLAIN, "out: Success\n");
    return outcome;
}
} // namespace bilevel
